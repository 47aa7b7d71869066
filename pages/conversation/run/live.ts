import type { AgentEvent, AgentEventOf } from "../../../common/records/agent";
import { miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { endQuestion } from "../question/over";
import type { ChatEntry, ThinkingEntry } from "../records";

/** What the page keeps of a run while it goes on. */
export interface LiveRun {
  runId: string;
  thinking: ThinkingEntry;
  /** How long each call has taken, by its id; waiting for the user does not count. */
  started: Map<string, ToolClock>;
}

export interface ToolClock {
  startedAt: number;
  pausedMs: number;
  /** 0 while it runs. */
  pauseAt: number;
}

declare module "../../shell/shell" {
  interface Shell {
    /** Opens the rail of a run that is filed under its project. */
    openLiveRun(runId: string): LiveRun;
    /** A short remark on the run's way, shown in its rail. */
    noteThinking(
      run: LiveRun,
      label: string,
      text: string,
      options?: { sub?: boolean; state?: string },
    ): void;
    /** Ends everything of the run that still looks alive. */
    closeLiveRun(runId: string): void;
  }
}

/** Where the news of one run goes. */
export interface RunNews {
  run: LiveRun;
  /** The project's name at this moment. */
  project: string;
  history: ChatEntry[];
}

export type Handlers = {
  [Type in AgentEvent["type"]]?: (event: AgentEventOf<Type>, news: RunNews) => void;
};

/** The runs in progress, and the way of their events into the conversations. */
export function installLiveRuns(shell: Shell, handlers: Handlers): void {
  const runs = new Map<string, LiveRun>();
  const runThinkingByRunId = new Map<string, ThinkingEntry>();

  function openLiveRun(runId: string): LiveRun {
    const thinking: ThinkingEntry = {
      kind: "thinking",
      runId,
      steps: [],
      running: true,
      open: false,
      startedAt: Date.now(),
      finishedAt: 0,
      pauseStartedAt: 0,
      pausedMs: 0,
    };
    const run = { runId, thinking, started: new Map() };
    shell.chatHistoryFor(shell.projectOfRun(runId)).push(thinking);
    runThinkingByRunId.set(runId, thinking);
    runs.set(runId, run);
    return run;
  }

  function closeLiveRun(runId: string): void {
    const run = runs.get(runId);
    if (!run) return;
    const { thinking } = run;
    shell.finalizeThinkingTimer(thinking);
    Object.assign(thinking, { running: false, finishedAt: Date.now() });
    const history = shell.state.chatSessions[shell.projectOfRun(runId)] ?? [];
    for (const entry of history.slice(history.indexOf(thinking))) {
      if (entry.kind === "reasoning") entry.streaming = false;
      else if (entry.kind === "tool" && ["running", "waiting"].includes(entry.status)) {
        entry.status = "interrupted";
      } else if (entry.kind === "subtask" && entry.status === "running") entry.status = "cancelled";
      else if (entry.kind === "question") endQuestion(entry);
    }
    runs.delete(runId);
    runThinkingByRunId.delete(runId);
  }

  function noteThinking({ runId, thinking }: LiveRun, label: string, text: string, options = {}): void {
    const note = text.trim().slice(0, 400);
    if (!label && !note) return;
    thinking.steps.push({ label, text: note, sub: false, state: "", fromTool: false, ...options });
    shell.renderChatSession(shell.projectOfRun(runId));
  }

  miraboBridge()?.onAgentEvent?.((event) => {
    const project = shell.projectOfRun(event.runId);
    const run = runs.get(event.runId);
    if (!project || !run) return;
    const handle = handlers[event.type] as ((event: AgentEvent, news: RunNews) => void) | undefined;
    handle?.(event, { run, project, history: shell.chatHistoryFor(project) });
  });

  Object.assign(shell, { runThinkingByRunId, openLiveRun, closeLiveRun, noteThinking });
}
