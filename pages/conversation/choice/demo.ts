/*
 * Puts a function on the window that builds a question from a few given fields and makes it the
 * pending one, so that the panel draws it as it would a real question. The entry has an empty run
 * id.
 */
import { type AnswerForm, answerForm } from "../../../common/questions";
import type { Shell } from "../../shell/shell";
import type { QuestionEntry } from "../records";

interface Demo extends Partial<Pick<QuestionEntry, "header" | "question" | "options" | "slider">> {
  timeoutMs?: number;
}

declare global {
  interface Window {
    /** Shows a question panel without a run, to look at its layouts. */
    __kelvoChoiceDemo?(demo: Demo): QuestionEntry;
  }
}

const WAIT = 30_000;
const HINTS: Record<Exclude<AnswerForm["kind"], "words">, string> = {
  slider: "拖动滑杆后点击确定",
  options: "点一项就能继续",
};

export function installChoiceDemo(shell: Shell): void {
  window.__kelvoChoiceDemo = ({
    header = "等你选一个",
    question = "",
    options = [],
    slider,
    timeoutMs = 0,
  }) => {
    // The countdown needs options: with them, a timeoutMs of 5000 gives five seconds, and zero or
    // less gives the 30-second default. Without options the deadline is 0, which shows no badge.
    const entry: QuestionEntry = {
      kind: "question",
      id: `demo-${Date.now()}`,
      runId: "",
      projectName: shell.currentChatProject(),
      header,
      question,
      options,
      slider,
      multiple: false,
      allowCustom: true,
      autoSelectDeadline: options.length > 0 ? Date.now() + (timeoutMs > 0 ? timeoutMs : WAIT) : 0,
    };
    // A question that can be answered only in words clears the pending one and shows no toast, yet
    // the entry is still returned.
    const { kind } = answerForm(entry);
    shell.setPendingQuestion("", kind === "words" ? null : entry);
    shell.updateChatSuggestion();
    if (kind !== "words") shell.showToast(`${header} · ${HINTS[kind]}`, "sparkles");
    return entry;
  };
}
