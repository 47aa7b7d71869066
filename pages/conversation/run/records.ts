import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { RunRecord } from "../records";

declare module "../../shell/shell" {
  interface Shell {
    /** The project on the canvas: its conversation is the one in the pane. */
    currentChatProject(): string;
    runRecord(projectName?: string): RunRecord | undefined;
    isChatBusy(projectName?: string): boolean;
    /** Empty for a run that is over, or whose project is gone. */
    projectOfRun(runId: string): string;
    /** The project's record, made when there is none. */
    ensureRunRecord(projectName: string): RunRecord;
    beginRun(projectName: string, runId: string, options?: { stoppable?: boolean }): RunRecord;
    endRun(projectName: string, runId: string): void;
  }
}

/** Which project is at work, and on what. Runs of several projects go on side by side. */
export function installRunRecords(shell: Shell): void {
  const { state } = shell;
  const currentChatProject = () => (canvas()?.getProjectName() ?? "").trim();
  const runRecord = (projectName = currentChatProject()): RunRecord | undefined => state.runs[projectName];

  const projectOfRun = (runId: string) =>
    (runId && Object.keys(state.runs).find((name) => state.runs[name].runId === runId)) || "";

  const ensureRunRecord = (projectName: string): RunRecord =>
    (state.runs[projectName] ??= {
      runId: "",
      cancelRequested: false,
      stoppable: true,
      status: null,
      streamText: "",
      queued: [],
    });

  function beginRun(projectName: string, runId: string, { stoppable = true } = {}): RunRecord {
    const idle = { cancelRequested: false, status: null, streamText: "" };
    return Object.assign(ensureRunRecord(projectName), idle, { runId, stoppable });
  }

  function endRun(projectName: string, runId: string): void {
    // The project may have a new name since.
    const name = state.runs[projectName]?.runId === runId ? projectName : projectOfRun(runId);
    const record = state.runs[name];
    if (!record) return;
    Object.assign(record, { runId: "", cancelRequested: false, status: null, streamText: "" });
    if (record.queued.length === 0) delete state.runs[name];
  }

  Object.assign(shell, { currentChatProject, runRecord, projectOfRun, ensureRunRecord, beginRun, endRun });
  Object.assign(shell.replica, {
    isChatBusy: (projectName?: string) => Boolean(runRecord(projectName)?.runId),
  });
}
