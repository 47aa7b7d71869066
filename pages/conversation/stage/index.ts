import { isGuidedSkill } from "../../../common/skill-groups";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { ensureCountdownTicker } from "../choice/countdown";
import type { AssistantEntry } from "../records";
import { latestStep } from "../suggestions/rules";
import { installDramaDecisions } from "./drama";
import { stagePauseOptionsFor } from "./panel";

declare module "../../shell/shell" {
  interface Shell {
    /** The finished stage after which the project's run waits; null once anything else has happened. */
    activeStagePause(projectName?: string): AssistantEntry | null;
    /** Counts down to the next stage; `extended`: the user has been active. */
    armStagePauseAutoTimer(
      projectName: string,
      entry: AssistantEntry,
      waitMs?: number,
      extended?: boolean,
    ): void;
    clearStagePauseAutoTimer(projectName: string, options?: { clearBadge?: boolean }): void;
    /** A stage of the project has ended: its decision is offered, and taken when nobody is there, unless it waits for a word. */
    openStagePause(projectName: string, entry: AssistantEntry, waitsForWord: boolean): void;
    /** The two answers to a stage pause, in the panel above the input and on the canvas. */
    bindStagePanel(host: HTMLElement): void;
  }
}

const WAIT_IDLE_TIMEOUT_MS = 30_000;
const SHORTEST = 1000;

/** A production that stops after each stage goes on when the user says so, or when nobody is there. */
export function installStagePauses(shell: Shell): void {
  const timers = new WeakMap<AssistantEntry, ReturnType<typeof setTimeout>>();
  const named = (projectName = "") => projectName || shell.currentChatProject();

  function activeStagePause(projectName?: string): AssistantEntry | null {
    const history = shell.state.chatSessions[named(projectName)] ?? [];
    const last = history.at(-1);
    if (!last || shell.isChatBusy(named(projectName))) return null;
    if (!last.kind && last.role === "user") return null;
    const latest = latestStep(history);
    if (!latest || latest.kind) return null;
    return latest.stagePause && latest.resumeRunId ? latest : null;
  }

  function clearStagePauseAutoTimer(projectName: string, { clearBadge = false } = {}): void {
    const entry = activeStagePause(projectName);
    if (!entry) return;
    clearTimeout(timers.get(entry));
    if (clearBadge) Object.assign(entry, { autoResumeDeadline: 0, extendedTo3Min: false });
  }

  function goOn(entry: AssistantEntry, account: string): void {
    entry.autoResumeDeadline = 0;
    // Whoever has signed in since decides for themselves what they pay for.
    if (shell.accountId() !== account) return;
    // Its project may have got a new name since.
    const sessions = shell.state.chatSessions;
    const project = Object.keys(sessions).find((name) => sessions[name].includes(entry));
    if (!project || activeStagePause(project) !== entry) return;
    const isShown = project === shell.currentChatProject();
    if (isShown && shell.hasDraft()) return;
    const prefix = isShown ? "" : `「${project}」`;
    shell.showToast(`${prefix}30 秒无人操作，已自动继续下一阶段`, "sparkles");
    void shell.resumeChatRun(entry.resumeRunId!, "", project);
  }

  function armStagePauseAutoTimer(
    _: string,
    entry: AssistantEntry,
    waitMs = WAIT_IDLE_TIMEOUT_MS,
    extended = false,
  ): void {
    if (!entry?.stagePause || !entry.resumeRunId) return;
    clearTimeout(timers.get(entry));
    const wait = Math.max(SHORTEST, waitMs || WAIT_IDLE_TIMEOUT_MS);
    Object.assign(entry, { autoResumeDeadline: Date.now() + wait, extendedTo3Min: extended });
    const account = shell.accountId();
    timers.set(
      entry,
      setTimeout(() => goOn(entry, account), wait),
    );
    ensureCountdownTicker(shell);
  }

  function openStagePause(projectName: string, entry: AssistantEntry, waitsForWord: boolean): void {
    shell.syncDramaStage(projectName, entry, true);
    if (!waitsForWord && isGuidedSkill(entry.stageSkillId ?? "")) armStagePauseAutoTimer(projectName, entry);
  }

  function bindStagePanel(host: HTMLElement): void {
    host.addEventListener("click", ({ target }) => {
      const button = (target as Element).closest<HTMLElement>("[data-stage-resume], [data-stage-revise]");
      const project = shell.currentChatProject();
      const entry = button && activeStagePause(project);
      if (!entry) return;
      clearStagePauseAutoTimer(project, { clearBadge: true });
      if (button.matches("[data-stage-resume]")) {
        void shell.resumeChatRun(entry.resumeRunId!);
        return;
      }
      shell.openChatPane();
      const typed = (document.getElementById("chatInput") as HTMLTextAreaElement | null)?.value ?? "";
      const { reviseText } = stagePauseOptionsFor(entry);
      // The card on the canvas can be pressed again.
      canvas()?.setDraft(typed.startsWith(reviseText) ? typed : reviseText + typed);
    });
  }

  Object.assign(shell, {
    activeStagePause,
    clearStagePauseAutoTimer,
    armStagePauseAutoTimer,
    openStagePause,
    bindStagePanel,
  } satisfies Partial<Shell>);
  installDramaDecisions(shell);
}
