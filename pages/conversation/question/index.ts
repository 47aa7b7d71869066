import { canvas, miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { ensureCountdownTicker } from "../choice/countdown";
import { attachmentRow } from "../messages/attachments";
import { chatList } from "../messages/pinning";
import type { QuestionEntry } from "../records";
import { untoldOf } from "../run/request";
import { questionCard } from "./card";
import { UNANSWERED } from "./over";

declare module "../../shell/shell" {
  interface Shell {
    /** `onCanvas`: on a decision card of the canvas, with room for outlines. */
    questionCardElement(item: QuestionEntry, projectName: string, onCanvas?: boolean): HTMLElement;
    /** Sends an answer to the run that waits for it; the question stays open until it has arrived. */
    submitAgentQuestion(
      item: QuestionEntry | null | undefined,
      value: string | string[],
      projectName?: string,
      given?: Pick<QuestionEntry, "mentions" | "attachments">,
    ): Promise<boolean>;
  }
}

/** Questions of the agent in the conversation, and the way of every answer. */
export function installQuestionCard(shell: Shell): void {
  /** Half-written answers: the conversation may be drawn anew at any moment. */
  const drafts = new WeakMap<QuestionEntry, string>();
  const isMirrored = ({ canvasSkillId }: QuestionEntry) =>
    Boolean(canvasSkillId && shell.isCanvasDramaSkill(canvasSkillId));

  function questionCardElement(item: QuestionEntry, projectName: string, onCanvas = false): HTMLElement {
    const isOver = isMirrored(item) && !item.answered && shell.getPendingQuestion(projectName) !== item;
    const shown = isOver ? { ...item, answered: true, answer: UNANSWERED } : item;
    const card = questionCard(shown, {
      onCanvas,
      draft: drafts.get(item),
      keepDraft: (text) => drafts.set(item, text),
      submit: (answer) => void submitAgentQuestion(item, answer, projectName),
    });
    const row = attachmentRow(item);
    if (row) card.append(row);
    if (card.querySelector("[data-countdown]:not(:empty)")) ensureCountdownTicker(shell);
    return card;
  }

  async function submitAgentQuestion(
    item: QuestionEntry | null | undefined,
    value: string | string[],
    projectName = item?.projectName || shell.currentChatProject(),
    given: Pick<QuestionEntry, "mentions" | "attachments"> = {},
  ): Promise<boolean> {
    if (!item || item.answered || item.submitting) return false;
    const { id, runId = "" } = item;
    const isShown = projectName === shell.currentChatProject();
    const seen = untoldOf(shell.chatHistoryFor(projectName), (isShown && canvas()?.selection()) || {});
    const { attachments } = given;
    const { pressed = [] } = seen;
    const said = typeof value === "string" ? { answer: value } : { selected: value };
    const answer = attachments || pressed.length > 0 ? { ...said, attachments, pressed } : value;
    // A card on the canvas outlives its question, and may be another project's.
    const isCurrent = () =>
      shell.getPendingQuestion(projectName) === item && projectName === shell.currentChatProject();
    if (isMirrored(item) && !isCurrent()) return false;

    item.submitting = true;
    const reply = await miraboBridge()
      ?.answerQuestion({ id, runId, answer })
      .catch(() => undefined);
    item.submitting = false;
    if (!reply?.ok) {
      if (!item.answered) shell.showToast("答复未送达，请再点一次", "alert");
      return false;
    }
    // The time ran out in between, and the run has gone on without this answer.
    if (item.answered && (reply.early || item.autoSelected)) return false;

    Object.assign(item, { answered: true, answer: value, ...given, ...seen });
    drafts.delete(item);
    shell.resumeThinkingTimer(shell.thinkingForRun(runId, projectName), `question:${id}`);
    if (shell.getPendingQuestion(projectName) === item) shell.setPendingQuestion(projectName, null);
    const held = document.activeElement;
    const wasWriting = chatList()?.contains(held);
    shell.renderChatSession(projectName);
    // Its field goes away with the keyboard, which then is the text box's.
    if (wasWriting && !held?.isConnected) document.getElementById("chatInput")?.focus();
    void shell.persistChatSessionSave(projectName, "chat");
    const running = shell.runRecord(projectName)?.runId;
    if (running) {
      const status = { project: projectName, stoppable: true, runId: running };
      shell.updateAgentStatus("收到你的答复，继续处理…", status);
    }
    return true;
  }

  function takesWords(projectName?: string): boolean {
    const asked = shell.getPendingQuestion(projectName);
    return !!asked && !asked.answered && asked.allowCustom !== false;
  }

  Object.assign(shell, { questionCardElement, submitAgentQuestion });
  Object.assign(shell.replica, { takesWords });
}
