import type { Run } from "./state";

const ALLOWED = "";
const READS_FIRST = /stages\/|references\/|stage[-_]?0?1|分区\s*1|阶段\s*1/i;
const ASKS_FIRST = /第\s*1\s*步|步骤\s*1|阶段\s*1|分区\s*1|先问|确认|选择/;
const LATER_STAGE =
  /第\s*[2-9二三四五六七八九]\s*(?:步|阶段)|(?:步骤|阶段|分区)\s*[2-9二三四五六七八九]|跳过|直接(?:生成|出图|出片)|全流程|一次性?(?:做完|完成|出完|生成)/;

const ASKED = "再?(?:跟我|向我|找我|一步步)?(?:确认|问|停|暂停|分步)";
/** Neither denied nor asked about. 不锈钢 and 不粘锅 are products, and 不用确认 says the same once more. */
const IS_MEANT = new RegExp(
  `^(?!.*(?:不(?!锈钢|粘|(?:需要?|[用要必])?${ASKED})|(?<!特)别(?!等|${ASKED})|没|无[需须](?!${ASKED})|勿|取消|吗|呢|什么|怎么|如何|是否|[?？]))`,
);

/** The user wants the whole work in one go, without being asked at each stage. */
export const isOneShot = (text: string) =>
  text
    .split(/[，,。.！!；;：:\n]|(?<=[?？])/)
    .some((clause) => clause.includes("一键直出") && IS_MEANT.test(clause));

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
