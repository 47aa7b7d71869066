import type {
  AgentEvent,
  AgentRefusal,
  AgentRunSummary,
  ConfirmAnswer,
  QuestionAnswer,
} from "../../../common/records/agent";
import { isRecord, trimmedText } from "../../../common/values";
import type { AskConfirm, AskQuestion } from "../types";
import {
  AUTO_SELECT_ACTIVE_MS,
  AUTO_SELECT_IDLE_MS,
  isAutoSelectSkill,
  pickRecommendedOption,
} from "./idle-choice";
import { confirmNotice, formatQuestionNotice, type NoticeText, stagePauseNotice } from "./question-notice";
import { createWaitTable } from "./wait-table";

const CONFIRM_TIMEOUT = 120_000;
const QUESTION_TIMEOUT = 600_000;
const ACTIVE_WAIT_TIMEOUT = AUTO_SELECT_ACTIVE_MS;
/** An approval that the page gives by itself comes sooner, and disturbs nobody. */
const CONFIRM_NOTIFY_DELAY_MS = 150;

/** How a user is reached who looks elsewhere. */
export interface Desk {
  /** Whether the main window is before the user. */
  watched(): boolean;
  /** Makes the window's frame flash, or ends that. */
  flash(on: boolean): void;
  /** Null when the system shows no notifications. */
  notify(notice: NoticeText): { close?(): void } | null;
}

export interface WaitsOptions {
  emit(event: AgentEvent): void;
  desk: Desk;
  log(line: string): void;
  /** How long a question of a guided skill waits before it is answered with its recommended option. */
  idleMs?: number;
}

export type Waits = ReturnType<typeof createWaits>;

/** Where attended runs wait for the user: for the approval of a call, and for the answer to a question. */
export function createWaits({ emit, desk, log, idleMs = 0 }: WaitsOptions) {
  const confirmations = createWaitTable<ConfirmAnswer>();
  const questions = createWaitTable<QuestionAnswer>();
  const idle = idleMs > 0 ? idleMs : AUTO_SELECT_IDLE_MS;
  let stageNotice: ReturnType<Desk["notify"]> = null;

  /** A notification with a flashing window; answers how both end. */
  function call(notice: NoticeText): () => void {
    desk.flash(true);
    const shown = desk.notify(notice);
    return () => {
      try {
        shown?.close?.();
      } catch {
        // It has gone already.
      }
      desk.flash(false);
    };
  }

  /** Resolves null when nobody answers: then nothing runs and nothing is charged. */
  const askConfirm: AskConfirm = async (request) => {
    const id = trimmedText(request.id);
    const runId = trimmedText(request.runId);
    const given = confirmations.takeEarly(runId, id);
    if (given) return given.answer;

    return new Promise((resolve) => {
      let dismiss: (() => void) | undefined;
      const notifying = setTimeout(() => {
        if (!desk.watched()) dismiss = call(confirmNotice(request.title || request.tool));
      }, CONFIRM_NOTIFY_DELAY_MS);
      confirmations.open(
        {
          id,
          runId,
          timeoutMs: CONFIRM_TIMEOUT,
          timedOut(timeoutMs) {
            const { tool } = request;
            emit({ type: "agent:confirm_timeout", id, tool, runId, defaultApproved: false, timeoutMs });
            return null;
          },
          ended() {
            clearTimeout(notifying);
            dismiss?.();
          },
        },
        resolve,
      );
    });
  };

  /** Resolves null when nobody answers, or with the recommended option where the skill allows it. */
  const askQuestion: AskQuestion = async (request) => {
    const id = trimmedText(request.id);
    const runId = trimmedText(request.runId);
    const skillId = trimmedText(request.skillId);
    const given = questions.takeEarly(runId, id);
    if (given) return given.answer;

    const pick = isAutoSelectSkill(skillId) ? pickRecommendedOption(request) : null;
    return new Promise((resolve) => {
      const dismiss = call(formatQuestionNotice(request, request.options ?? [], pick, idle));
      const { deadline, timeoutMs } = questions.open(
        {
          id,
          runId,
          timeoutMs: pick ? idle : QUESTION_TIMEOUT,
          timedOut(timeoutMs) {
            if (!pick) {
              emit({ type: "agent:question_timeout", id, runId, timeoutMs });
              return null;
            }
            const { answer, displayLabel } = pick;
            log(`[agent] 无人操作自动选推荐项 (${skillId || "unknown"} / ${id}): ${answer}`);
            emit({
              type: "agent:question_auto_selected",
              id,
              runId,
              skillId,
              answer,
              displayLabel,
              timeoutMs,
            });
            return answer;
          },
          ended: dismiss,
        },
        resolve,
      );
      if (!pick) return;
      const autoSelectLabel = pick.displayLabel;
      emit({
        type: "agent:question_deadline",
        id,
        runId,
        skillId,
        deadline,
        timeoutMs,
        extended: false,
        autoSelectLabel,
      });
    });
  };

  function closeStageNotice() {
    try {
      stageNotice?.close?.();
    } catch {
      // It has gone already.
    }
    stageNotice = null;
    desk.flash(false);
  }

  return {
    askConfirm,
    askQuestion,

    answerConfirm(request: { id?: unknown; runId?: unknown; approve?: unknown; args?: unknown }) {
      const approved = Boolean(request?.approve);
      const answer: ConfirmAnswer =
        approved && isRecord(request.args) ? { approve: true, args: request.args } : approved;
      const fate = confirmations.answer(trimmedText(request?.runId), trimmedText(request?.id), answer);
      if (fate === "taken") return { ok: true, approved } as const;
      // What came too late approves nothing.
      return { ok: true, approved: approved && fate === "early", early: true } as const;
    },

    answerQuestion(request: { id?: unknown; runId?: unknown; answer?: QuestionAnswer }) {
      const { id, runId, answer = null } = request ?? {};
      const fate = questions.answer(trimmedText(runId), trimmedText(id), answer);
      return fate === "taken" ? ({ ok: true } as const) : ({ ok: true, early: true } as const);
    },

    /** The user is at work on an answer. */
    extendWait(request: { kind?: unknown; id?: unknown; runId?: unknown } = {}) {
      const kind = trimmedText(request.kind);
      const which = { id: trimmedText(request.id), runId: trimmedText(request.runId) };
      const tables = { question: questions, confirm: confirmations };
      const results = Object.entries(tables)
        .filter(([name]) => kind === "" || kind === name)
        .map(([, table]) => table.extend(which, ACTIVE_WAIT_TIMEOUT));
      return {
        ok: true,
        extended: results.reduce((sum, { extended }) => sum + extended, 0),
        timeoutMs: ACTIVE_WAIT_TIMEOUT,
        deadline: Math.max(0, ...results.map(({ deadline }) => deadline)),
      } as const;
    },

    /** A run was stopped or has ended, or, without one, nobody can answer any more: nothing is approved. */
    release(runId?: string) {
      confirmations.release(runId, false);
      questions.release(runId, null);
    },

    /** Tells of a finished stage; of every other end the page tells itself. */
    notifyStagePause(result: AgentRunSummary | AgentRefusal) {
      if (result.stopReason !== "stage_pause") return;
      closeStageNotice();
      desk.flash(true);
      stageNotice = desk.notify(stagePauseNotice(result));
    },
    /** For the start of the next run. */
    closeStageNotice,
  };
}
