import type { ConfirmAnswer, ConfirmRequest } from "../../../common/records/agent";
import { type Fields, isRecord, listOf } from "../../../common/values";
import { miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { watchActivity } from "./activity";
import { confirmDialog } from "./dialog";
import { dialogLine, type Waiting } from "./line";
import { isPromptEditable, timedOutMarkup, toolTitle, warningOf } from "./markup";

interface ConfirmQuestion extends ConfirmRequest {
  projectName?: string;
  /** Stops the call's own clock. */
  onPauseChange?(paused: boolean): void;
  timeoutMs?: number;
}

/** A confirmation that waits for the user; called, it is settled without them. */
export interface PendingConfirm {
  /** `silent`: the main process has given up waiting. Otherwise the call is rejected. */
  (options?: { silent?: boolean; defaultApproved?: boolean }): void;
  id: string;
  runId: string;
  /** Its run's project: that may get another name while it waits. */
  readonly projectName: string;
  title: string;
  /** The user is active: they have until then. */
  extend(until: number): void;
  extended: boolean;
}

declare module "../../shell/shell" {
  interface Shell {
    /** Asks the user before a tool spends or acts outside; the main process gets the answer too. */
    openToolConfirm(question: ConfirmQuestion): Promise<ConfirmAnswer>;
    /** By run and call: what is on screen or waits for its turn. */
    pendingConfirmUi: Map<string, PendingConfirm>;
  }
}

const WAIT_MS = 120_000;
const TICK = 500;

export function installToolConfirm(shell: Shell): void {
  const pendingConfirmUi = new Map<string, PendingConfirm>();
  const ticks = new Set<() => void>();
  /** Tools that the user does not want to be asked about until the page is loaded again. */
  const agentTrust = new Set<string>();
  /** Whoever signs in next pays for themselves, and is asked. */
  const trusted = (tool: string) => `${shell.accountSession.user?.username ?? ""}:${tool}`;
  const line = dialogLine(shell);
  watchActivity(shell, pendingConfirmUi);
  const shownProject = () => shell.currentChatProject();

  let ticker: ReturnType<typeof setInterval> | undefined;
  /** Looks after the confirmations as long as there are any. */
  function keepTicking(): void {
    if (ticks.size > 0) ticker ??= setInterval(() => ticks.forEach((tick) => void tick()), TICK);
    else ticker = void clearInterval(ticker);
  }

  function answer(request: ConfirmRequest, approve: boolean, args?: Fields): void {
    const { id, runId } = request;
    const sent = miraboBridge()?.answerConfirm({ id, runId, approve, ...(args && { args }) });
    if (!approve) return void sent?.catch(() => {});
    const title = toolTitle(request);
    sent?.then(
      ({ approved }) =>
        approved || shell.showToast(`「${title}」已经取消，这次确认来晚了，没有执行`, "alert"),
      () => shell.showToast(`「${title}」的确认可能没有送达，请以对话里的结果为准`, "alert"),
    );
  }

  function openToolConfirm(question: ConfirmQuestion): Promise<ConfirmAnswer> {
    const request = { ...question, args: isRecord(question.args) ? question.args : {} };
    const { id, runId, tool, onPauseChange } = request;
    const title = toolTitle(request);
    const editable = isPromptEditable(request);
    if (agentTrust.has(trusted(tool)) && !editable && !request.each && !warningOf(request)) {
      answer(request, true);
      shell.showToast(`已按上次允许执行「${title}」`);
      return Promise.resolve(true);
    }

    const key = runId ? `${runId}:${id}` : id;
    const askedIn = request.projectName || shownProject();
    const projectName = () => shell.projectOfRun(runId) || askedIn;
    const thinking = shell.thinkingForRun(runId, projectName());
    const waitMs = Math.max(1000, Number(request.timeoutMs) || WAIT_MS);
    // The main process waits from now on, also while the dialog has to stand in line.
    let deadline = Date.now() + waitMs;
    let settle: (answer: ConfirmAnswer) => void = () => {};

    const dialog = confirmDialog(shell, request, {
      prefix: () => (projectName() === shownProject() ? "" : `项目「${projectName()}」`),
      waitMs,
      deadline: () => deadline,
      extended: () => entry.extended,
      decide,
    });
    const turn: Waiting = { show: dialog.show, dismissed: () => decide(false) };

    /** Answers whether the dialog was on screen. The first answer counts; whatever follows finds nothing to settle. */
    function end(given: ConfirmAnswer): boolean {
      pendingConfirmUi.delete(key);
      ticks.delete(tick);
      keepTicking();
      const wasShown = line.remove(turn);
      onPauseChange?.(false);
      shell.resumeThinkingTimer(thinking, `confirm:${id}`);
      shell.renderRecentProjects();
      settle(given);
      return wasShown;
    }

    function decide(approve: boolean): void {
      if (pendingConfirmUi.get(key) !== entry) return;
      const args = { ...request.args, ...(editable && { prompt: dialog.prompt() }) };
      // A reference may say all that is to be drawn.
      const mayBeEmpty = !request.args.prompt && listOf(request.args.reference_node_ids).length > 0;
      if (approve && editable && !args.prompt && !mayBeEmpty) {
        shell.showToast("提示词不能为空", "alert");
        dialog.focusPrompt();
        return;
      }
      if (approve && dialog.remember()) agentTrust.add(trusted(tool));
      answer(request, approve, approve && editable ? args : undefined);
      end(approve && { approve: true, args });
    }

    const confirmEntry = ({ silent = false, defaultApproved = false } = {}) => {
      if (pendingConfirmUi.get(key) !== entry) return;
      if (!silent) return decide(false);
      if (defaultApproved === true) return void end({ approve: true, args: request.args });
      const wasShown = end(false);
      if (wasShown && line.tell(timedOutMarkup(request))) return;
      shell.showToast(`「${title}」没有等到确认，已自动取消`, "clock");
    };
    const entry = Object.assign(confirmEntry, {
      id,
      runId,
      title: title.trim() || "等待你确认",
      extended: false,
      extend(until: number) {
        deadline = until;
        entry.extended = true;
        dialog.paint();
      },
    }) as PendingConfirm;
    Object.defineProperty(entry, "projectName", { get: projectName });

    function tick(): void {
      // A run that has ended asks for nothing any more.
      if (runId && shell.projectOfRun(runId) === "") end(false);
      else dialog.paint();
    }

    return new Promise((resolve) => {
      settle = resolve;
      pendingConfirmUi.get(key)?.({ silent: true });
      pendingConfirmUi.set(key, entry);
      ticks.add(tick);
      keepTicking();
      shell.pauseThinkingTimer(thinking, `confirm:${id}`);
      onPauseChange?.(true);
      shell.renderRecentProjects();
      if (line.add(turn) || !projectName()) return;
      shell.showToast(`项目「${projectName()}」有操作等待确认，将在当前弹窗处理后显示`, "clock");
    });
  }

  Object.assign(shell, { openToolConfirm, pendingConfirmUi });
}
