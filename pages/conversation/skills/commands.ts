/*
 * Ties the chosen skill to the command that stands for it in a composer's text. Choosing a skill
 * writes its command into the text, and each change of the text is read back by
 * followSkillCommand, which updates the shared state. That state holds the skill's id, the
 * composer it came from, whether a text named it, and the ghost, a guide text offered after the
 * input's end. After these steps the chips and the ghost are painted anew from the text and the
 * state.
 */
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { writeText } from "../composer/text";
import type { SkillEntry } from "./catalogue";
import { paintFlair } from "./flair";
import { commandRanges, withCommand, withoutCommands } from "./ranges";

declare module "../../shell/shell" {
  interface Shell {
    chooseSkill(id: string): void;
    /** Runs first whenever a composer's text changes: the skill follows the command in the text. */
    followSkillCommand(input: HTMLTextAreaElement): void;
    dropComposerGhost(input: HTMLTextAreaElement): void;
    /** The skill with which a message goes out: the one that its text names, else the one chosen beside it. Without words it goes on with the last one. */
    skillOfMessage(text: string, from?: "chatInput" | "homePrompt"): string;
  }
}

/**
 * Spread over the state to forget a choice. The three fields belong together, so they are reset in
 * one go.
 */
const NO_SKILL = { skillId: "", skillFromComposer: false, skillScope: "" } as const;
type Scope = "chatInput" | "homePrompt";

/** The skill of the next message as a command in its text. */
export function installSkillCommands(shell: Shell): void {
  const { state } = shell;
  let writing = false;

  const skillCommandRanges = (text: string) => commandRanges(text, shell.skills);
  const byId = (id: string) => document.getElementById(id) as HTMLTextAreaElement | null;

  function renderComposerFlair(input: HTMLTextAreaElement | null): void {
    if (!input?.closest(".composer")) return;
    const ghost = state.composerGhost?.inputId === input.id ? state.composerGhost.text : "";
    paintFlair(input, skillCommandRanges(input.value), ghost);
  }

  /** The program's own writing keeps the ghost; the user's next letter ends it. */
  function write(input: HTMLTextAreaElement, text: string, caret?: number): void {
    // followSkillCommand reads this flag, so it covers just what runs while writeText is at work.
    writing = true;
    writeText(input, text, caret);
    writing = false;
  }

  function dropComposerGhost(input: HTMLTextAreaElement): void {
    if (state.composerGhost?.inputId === input.id) state.composerGhost = null;
    renderComposerFlair(input);
  }

  function followSkillCommand(input: HTMLTextAreaElement): void {
    if (!writing && state.composerGhost?.inputId === input.id) state.composerGhost = null;
    // With several commands in the text, the first one decides.
    const [first] = skillCommandRanges(input.value);
    if (first) {
      // The controls are redrawn just when the skill changes or was so far chosen beside the text,
      // not at every letter.
      if (first.skill.id !== state.skillId || !state.skillFromComposer) {
        const scope = input.id as Scope;
        Object.assign(state, { skillId: first.skill.id, skillFromComposer: true, skillScope: scope });
        shell.renderComposerControls();
      }
    } else if (state.skillFromComposer && state.skillId) {
      Object.assign(state, NO_SKILL);
      shell.renderComposerControls();
    }
    renderComposerFlair(input);
  }

  function inputForPicker(): HTMLTextAreaElement | null {
    const { pickerTrigger, composerInsertion } = state;
    const focused = document.activeElement;
    // The composer whose button opened the picker comes first, then a focused text area, then the
    // one where a command was being typed, and at last the chat input.
    return (
      pickerTrigger?.closest(".composer")?.querySelector("textarea") ??
      (focused instanceof HTMLTextAreaElement ? focused : null) ??
      byId(composerInsertion?.inputId ?? "chatInput")
    );
  }

  function deselect(input: HTMLTextAreaElement | null, skill: SkillEntry): void {
    if (input) {
      // Commands of other skills stay in the text.
      const own = skillCommandRanges(input.value).filter((range) => range.skill.id === skill.id);
      if (own.length > 0) write(input, withoutCommands(input.value, own));
    }
    Object.assign(state, NO_SKILL, { composerGhost: null });
    shell.renderComposerControls();
    renderComposerFlair(byId("homePrompt"));
    renderComposerFlair(byId("chatInput"));
    shell.showToast("已取消技能选择");
  }

  function chooseSkill(id: string): void {
    const skill = shell.skills.find((one) => one.id === id);
    // The input and the insertion are read before the picker closes, since closing may change the
    // focus and the picker's state.
    const input = inputForPicker();
    const insertion = state.composerInsertion;
    shell.closeComposerPicker();
    if (!skill) return;
    // Choosing the chosen skill again takes it back. With an input the first command in its text
    // counts; without one, the state does.
    const isChosen = input
      ? skillCommandRanges(input.value)[0]?.skill.id === id
      : state.skillId === id && !state.skillFromComposer;
    if (isChosen) {
      deselect(input, skill);
      return;
    }

    if (input) {
      // Set before the write, which keeps the ghost and repaints. A skill without a guide also
      // removes the ghost of the skill before it.
      state.composerGhost = skill.guide ? { inputId: input.id, text: skill.guide } : null;
      // What was typed to open the picker counts only if it stands in this same input.
      const typed = insertion?.inputId === input.id ? insertion : null;
      write(input, ...withCommand(input.value, id, typed));
    }
    const scope = (input?.id ?? "") as Scope;
    Object.assign(state, { skillId: id, skillFromComposer: !!input, skillScope: scope });
    shell.renderComposerControls();
    renderComposerFlair(input);
    shell.showToast(`已选择技能：${skill.name}`);
  }

  function acceptComposerGhost(input: HTMLTextAreaElement): boolean {
    const ghost = state.composerGhost;
    if (!ghost?.text || ghost.inputId !== input.id) return false;
    const { value } = input;
    // Cleared by hand, because write would keep the ghost and offer it again after the text that
    // now contains it.
    state.composerGhost = null;
    // A space is put between the two where none stands: "draw" and "a cat" give "draw a cat", and
    // so does "draw ". An empty input gets the ghost alone.
    write(input, `${value}${value === "" || /\s$/.test(value) ? "" : " "}${ghost.text}`);
    if (input.id === "chatInput") canvas()?.setDraft(input.value);
    return true;
  }

  function resetChatComposerState(): void {
    if (state.composerGhost?.inputId === "chatInput") state.composerGhost = null;
    // A skill that was chosen for the home prompt outlives the change of conversation.
    if (state.skillScope === "chatInput") Object.assign(state, NO_SKILL);
    shell.renderComposerControls();
    const input = byId("chatInput")!;
    // What was begun in the other conversation may name a skill.
    if (skillCommandRanges(input.value).length > 0) followSkillCommand(input);
    else renderComposerFlair(input);
  }

  Object.assign(shell, {
    chooseSkill,
    followSkillCommand,
    dropComposerGhost,
    skillOfMessage(text, from = "chatInput") {
      // A skill that came from a text holds for that text. If it was set by a command in
      // chatInput, a later message there with words but no command gets an empty id, while an
      // empty message there still gets the skill. One from homePrompt gets none either way.
      const isOthers = state.skillFromComposer && (text !== "" || state.skillScope !== from);
      return skillCommandRanges(text)[0]?.skill.id ?? (isOthers ? "" : state.skillId);
    },
  } satisfies Partial<Shell>);
  Object.assign(shell.replica, {
    skillCommandRanges,
    stripSkillCommand: (text) => withoutCommands(text, skillCommandRanges(text)),
    renderComposerFlair,
    acceptComposerGhost,
    resetChatComposerState,
  } satisfies Partial<Shell>);
}
