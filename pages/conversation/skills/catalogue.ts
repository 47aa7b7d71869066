import type { SkillCard } from "../../../common/channels/agent";
import type { Shell } from "../../shell/shell";
import { writeText } from "../composer/text";

declare module "../../shell/shell" {
  interface Shell {
    selectedSkill(): SkillEntry | undefined;
    skillsMatching(query: string): SkillEntry[];
  }
}

/** A skill of the library, as the pickers and the skills page show it. */
export interface SkillEntry extends SkillCard {
  /** What kind of skill it is, in a word. */
  tag: string;
  summary: string;
}

/** Whether a typed text finds the skill. */
export function matchesSkill(skill: SkillEntry, query: string): boolean {
  const { id, name, tag, summary, categories } = skill;
  return [id, name, tag, summary, ...categories]
    .join("\n")
    .toLowerCase()
    .includes(query.trim().toLowerCase());
}

/** The skills that the user can choose, and the chosen one. */
export function installSkillCatalogue(shell: Shell): void {
  const { state } = shell;
  const skills: SkillEntry[] = [];

  async function loadSkills(): Promise<boolean> {
    const answer = await window.kelvoDesktop?.skills.list().catch(() => undefined);
    if (!answer?.ok) return false;
    const entries = answer.data.map((card) => ({
      ...card,
      tag: card.categories[0] ?? "技能",
      summary: card.description,
    }));
    skills.splice(0, skills.length, ...entries);
    return true;
  }

  function trySkillInChat(id: string, { silent = false } = {}): boolean {
    const skill = skills.find((one) => one.id === id);
    if (!skill) return false;
    const input = document.getElementById("chatInput") as HTMLTextAreaElement | null;
    // A message goes out with the skill that its text names: that would be the one chosen before.
    if (input && shell.skillCommandRanges(input.value).length > 0) {
      writeText(input, shell.stripSkillCommand(input.value));
    }
    Object.assign(state, { skillId: id, skillScope: "chatInput", skillFromComposer: false });
    shell.renderComposerControls();
    if (!silent) shell.showToast(`已选择技能：${skill.name}`);
    // In a small window the composer steps aside once the canvas knows its size.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => {
        shell.openChatPane();
        input?.focus();
      }),
    );
    return true;
  }

  Object.assign(shell, {
    selectedSkill: () => skills.find(({ id }) => id === state.skillId),
    skillsMatching: (query: string) => skills.filter((skill) => matchesSkill(skill, query)),
  });
  Object.assign(shell.replica, { skills, loadSkills, trySkillInChat });
  void loadSkills().then(() => shell.renderComposerControls());
}
