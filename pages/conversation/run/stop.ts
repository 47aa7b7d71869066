import type { Shell } from "../../shell/shell";
import { chatStopButton } from "./status";

declare module "../../shell/shell" {
  interface Shell {
    /** Without an id the shown project's run is stopped. */
    requestAgentCancel(runId: string): void;
    /** The user has asked, and the run has had no time to end yet. */
    isStopping(projectName: string): boolean;
    clearStopTimer(projectName: string): void;
  }
}

/** After this time the user may press again. */
const STOP_TIMEOUT_MS = 3000;

function label(stopping: boolean): void {
  const button = chatStopButton();
  if (!button) return;
  // It cannot be pressed now, and is gone a moment later.
  if (stopping && document.activeElement === button) document.getElementById("chatInput")?.focus();
  button.disabled = stopping;
  button.classList.toggle("is-stopping", stopping);
  button.title = stopping ? "正在停止…" : "再点一次停止";
  button.setAttribute("aria-label", stopping ? "正在停止" : "再点一次停止");
}

export function installRunStop(shell: Shell): void {
  /** By run: its project may get another name. */
  const stopTimers = new Map<string, ReturnType<typeof setTimeout>>();
  const runOf = (projectName: string) => shell.runRecord(projectName)?.runId ?? "";

  function clearStopTimer(projectName: string): void {
    clearTimeout(stopTimers.get(runOf(projectName)));
    stopTimers.delete(runOf(projectName));
  }

  function requestAgentCancel(givenRun: string): void {
    const runId = givenRun.trim() || runOf(shell.currentChatProject());
    // A line that outlived its run.
    const project = shell.projectOfRun(runId);
    if (!project) {
      shell.syncChatBusyUi();
      return;
    }
    shell.runRecord(project)!.cancelRequested = true;
    shell.updateAgentStatus("正在停止…", { project, stoppable: false, runId });
    const isShown = () => shell.projectOfRun(runId) === shell.currentChatProject();
    if (isShown()) label(true);
    void shell.stopRun(runId);
    clearStopTimer(project);
    stopTimers.set(
      runId,
      setTimeout(() => {
        stopTimers.delete(runId);
        if (isShown()) label(false);
      }, STOP_TIMEOUT_MS),
    );
  }

  Object.assign(shell, {
    requestAgentCancel,
    clearStopTimer,
    isStopping: (projectName: string) => stopTimers.has(runOf(projectName)),
  });
}
