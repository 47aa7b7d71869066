import type { Turn } from "./asked";
import { fieldOf, hasFailed } from "./results";
import { studyStep } from "./study";

/** A wish that names a skill, and what has happened since. */
export interface SkillWish {
  id: string;
  wish: string;
  after: Turn[];
  canDelegate: boolean;
}

/** The `node` lines of the first code block that has any. */
function firstCommands(instructions: string): string[] {
  const blocks = [...instructions.matchAll(/```\w*\n([\s\S]*?)```/g)];
  return blocks.map(([, block]) => block.match(/^node .+$/gm)).find(Boolean) ?? [];
}

/** Loads the skill, has its first commands run, and tells what came of them. */
export function skillStep({ id, wish, after, canDelegate }: SkillWish): object {
  const resultOf = (tool: string) => after.findLast(({ text }) => text.startsWith(`[tool:${tool}]`))?.text;
  const say = (reply: string) => ({ thought: "可以收尾了", reply });

  const loaded = resultOf("load_skill");
  if (!loaded) return { thought: `先读技能 ${id} 的说明`, tool: "load_skill", args: { id } };
  if (hasFailed(loaded)) return say(`技能没有加载：${fieldOf(loaded, "error")}`);
  const name = fieldOf(loaded, "name");
  const commands = firstCommands(fieldOf(loaded, "instructions"));
  if (commands.length === 0) return say(`已加载技能「${name}」。告诉我要用它做什么。`);
  if (!canDelegate) return say(`技能「${name}」要在文件夹里运行脚本。请先把画布绑定到一个文件夹。`);

  const film = wish.match(/[^\s，。、："给]+\.(?:mp4|mov|m4v|webm)/i)?.[0];
  if (id === "shot-by-shot-study" && film) return studyStep(film, fieldOf(loaded, "instructions"), after);

  const coded = resultOf("code-agent");
  if (coded) return say(`技能「${name}」的第一步：${fieldOf(coded, "summary")}`);
  return { kind: "delegate", thought: "运行技能的第一步", brief: ["依次运行：", ...commands].join("\n") };
}
