/*
 * Turns a question, a confirmation or a stage break into the title and body of a desktop
 * notification. For a question, the shared answer form decides which line tells how to answer, and
 * the idle choice decides what is said of the waiting; empty parts leave no blank line. Callers
 * get plain text and do the showing themselves.
 */
import { type AnswerForm, answerForm } from "../../../common/questions";
import type { AgentRunSummary, QuestionCard } from "../../../common/records/agent";
import { isRecord, trimmedText } from "../../../common/values";
import type { IdleChoice } from "./idle-choice";

export interface NoticeText {
  title: string;
  body: string;
}

const SHOWN_OPTIONS = 3;
const QUESTION_CHARS = 100;
const WRITE = "请在对话选择框中确认或回复，点击通知切回窗口";

const labelOf = (option: unknown) => trimmedText(isRecord(option) ? option.label : option);

/**
 * The hint is not used everywhere: free text drops it, and a slider shows it only when a choice
 * will be made for the user.
 */
function offered(form: AnswerForm, hint: string, isPicked: boolean): string {
  switch (form.kind) {
    case "slider": {
      const { min, max, unit = "s" } = form.slider;
      return `滑杆调节：${min}${unit} – ${max}${unit}${isPicked ? hint : "，拖动后点击确认即可继续"}`;
    }
    case "options": {
      const labels = form.options.map(labelOf).filter(Boolean);
      if (labels.length === 0) return WRITE;
      // The count is of all labels, not of those left out: five options show three and then 等 5 项.
      const more = labels.length > SHOWN_OPTIONS ? ` 等 ${labels.length} 项` : "";
      return `选项：${labels.slice(0, SHOWN_OPTIONS).join(" / ")}${more}${hint}`;
    }
    case "words":
      return WRITE;
  }
}

/** How a desktop notification tells of a question. */
export function formatQuestionNotice(
  request: Partial<QuestionCard>,
  options: readonly unknown[],
  autoPick: IdleChoice | null,
  idleMs: number,
): NoticeText {
  const header = trimmedText(request.header);
  const question = trimmedText(request.question).replace(/\s+/g, " ").slice(0, QUESTION_CHARS);
  // Below half a second the rounding would give 0: 400 ms is told as 1 秒, 90000 ms as 90.
  const seconds = Math.max(1, Math.round(idleMs / 1000));
  const hint = autoPick
    ? `（${seconds} 秒无人操作将自动选择「${autoPick.displayLabel}」继续执行）`
    : "（等待你的选择，点击通知切回窗口）";
  return {
    title: header ? `Kelvo Design · ${header}` : "Kelvo Design 需要你选择",
    body: [question, offered(answerForm({ ...request, options }), hint, !!autoPick)]
      .filter(Boolean)
      .join("\n"),
  };
}

export const confirmNotice = (title: string): NoticeText => ({
  title: "Kelvo Design 等待确认",
  body: `${title || "操作确认"}（请在窗口中确认，超时未操作将自动取消，不会扣费）`,
});

export const stagePauseNotice = (
  result: Partial<Pick<AgentRunSummary, "stageLabel" | "stageDoneLabel">>,
): NoticeText => ({
  title: `Kelvo Design · ${trimmedText(result.stageDoneLabel) || "当前阶段已完成"}`,
  body: `分步模式已自动换段清理上下文。点击通知切回窗口，继续「${trimmedText(result.stageLabel) || "下一阶段"}」。`,
});
