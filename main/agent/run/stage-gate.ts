import type { Run } from "./state";

const ALLOWED = "";
const READS_FIRST = /stages\/|references\/|stage[-_]?0?1|分区\s*1|阶段\s*1/i;
const ASKS_FIRST = /第\s*1\s*步|步骤\s*1|阶段\s*1|分区\s*1|先问|确认|选择/;
const LATER_STAGE =
  /第\s*[2-9二三四五六七八九]\s*(?:步|阶段)|(?:步骤|阶段|分区)\s*[2-9二三四五六七八九]|跳过|直接(?:生成|出图|出片)|全流程|一次性?(?:做完|完成|出完|生成)/;

const UNASKED = "(?:(?:不用|无需|不需要|别)再?(?:一步步)?(?:跟我|问我?|确认|停)+)?";
const ONE_SHOT = new RegExp(
  `^(?:/\\S+\\s+)?(?:⚡\\uFE0F?\\s*)?${UNASKED}${[
    "(?:好的?|那就?|请|麻烦|帮我|我?[想要]|确认并|可以|继续|剩下的?|后面|接下来|全程|全部|都|就|直接)*",
    "一键直出",
    "(?:剩余全流程|一?[条部个支][^，。]{2,24}的?(?:短剧|视频|片子))?",
    "(?:就行|就好|吧)?",
  ].join("")}${UNASKED}$`,
  "u",
);

/**
 * The user wants the whole work in one go, without being asked at each stage. Who only speaks of it is asked: that costs
 * a click, and a film that nobody wanted costs all of it.
 */
export const isOneShot = (text: string) =>
  (text.match(/[^。！!？?\n]+[？?]?/g) ?? [])
    .filter((sentence) => !/[？?]$/.test(sentence))
    .flatMap((sentence) => sentence.split(/[，,.；;：:\s]/))
    .some((clause) => ONE_SHOT.test(clause.trim()));

/** Nothing stands beside it that it might depend on: 分镜没问题的话. */
export const saysOnlyOneShot = (text: string) => ONE_SHOT.test(text.trim());

const readsFirst = (prompt: string) => /read_skill_file/i.test(prompt) && READS_FIRST.test(prompt);
const asksFirst = (prompt: string) => /question/i.test(prompt) && ASKS_FIRST.test(prompt);

/** Whether the skill in force begins with reading its papers or asking the user. */
export const isStaged = ({ skillPrompt }: Run) => readsFirst(skillPrompt) || asksFirst(skillPrompt);

/**
 * Nothing is made before the first step that the skill prescribes: it would be paid for and thrown away. Answers why
 * a call is refused, or an empty text.
 */
export function generalSkillStageGuard(run: Run, tool: string): string {
  const { skillPrompt, input, state, flow } = run;
  if (flow?.leads() || (tool !== "generate_image" && tool !== "generate_video")) return ALLOWED;
  if (LATER_STAGE.test(input.message) || isOneShot(input.message)) return ALLOWED;
  const hasRead = state.toolCalls.some((call) => call.tool === "read_skill_file" && call.ok);
  if (readsFirst(skillPrompt) && !hasRead) {
    return "拦截：当前技能要求先调用 read_skill_file 读取阶段/规范文档并从第 1 步开始，严禁跳过前置阅读直接调用生成工具。";
  }
  const wasAnswered = input.history?.some(({ role }) => role === "assistant") ?? false;
  // A run without a user at the window is told not to ask.
  const mustAsk = state.questions.length === 0 && !wasAnswered && !input.unattended;
  if (asksFirst(skillPrompt) && mustAsk) {
    return '拦截：当前技能在第 1 阶段要求先通过 {"kind":"question",...} 向用户确认需求/方案后再生成，请先发起提问。';
  }
  return ALLOWED;
}
