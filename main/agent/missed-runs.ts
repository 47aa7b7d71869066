import type { AgentRefusal, AgentRunSummary } from "../../common/records/agent";
import { asText, isRecord } from "../../common/values";
import { createProjectMoves, type ProjectMoves } from "../stores/project-moves";
import type { Checkpoint, RunStore } from "./run/state";
import { nodesOfCalls } from "./run/truth";

export interface MissedRunsOptions {
  runStore: RunStore;
  isLive(runId: string): boolean;
  projectMoves?: ProjectMoves;
}

function broken(steps: number, unclear: unknown): string {
  const paid = isRecord(unclear) ? Object.values(unclear) : [];
  const head = `上次做到第 ${steps} 步时中断了，`;
  if (paid.length === 0) return `${head}已完成的内容都还在，可以接着做。`;
  return `${head}「${paid.join("」「")}」的结果未知，可能已经完成并计费。先看看画布，再决定要不要接着做。`;
}

/** What a run that the program's own end cut off can still tell. */
function cutOff(record: Checkpoint): AgentRunSummary {
  const {
    runId,
    steps,
    toolCredits = 0,
    modelCredits = 0,
    toolCalls = [],
    questions = [],
    subtasks = [],
  } = record;
  return {
    ok: true,
    runId,
    reply: broken(steps, record.unclear),
    record: "",
    inVain: false,
    isFree: false,
    isForbidden: false,
    steps,
    credits: toolCredits,
    modelCredits,
    toolCalls,
    refusedCalls: [],
    generatedMedia: [],
    nodes: nodesOfCalls(toolCalls.filter(({ ok, sideEffect }) => ok && sideEffect !== "none")),
    skillId: asText(record.skillId),
    workspace: asText(record.workspace),
    questions,
    subtasks,
    stopReason: "cancelled",
    stepByStep: record.stepByStep === true,
    isStagePause: false,
    waitsForWord: false,
    nextStage: 0,
    stageLabel: "",
    stageDoneLabel: "",
    resumable: true,
    checkpointId: runId,
    streamed: true,
    notice: "",
    model: asText(record.actualModel),
    requestedModel: asText(record.model),
    resumed: false,
    resumeStep: 0,
    elapsedMs: 0,
  };
}

/** The ends of runs whose page had gone: they wait here, on the disk, until the project's conversation is back. */
export function createMissedRuns(options: MissedRunsOptions) {
  const { runStore, isLive, projectMoves = createProjectMoves() } = options;
  const running = new Set<{ project(): string; isGone(): boolean; kept: Promise<unknown> }>();

  function keep(ending: AgentRunSummary | AgentRefusal) {
    if (!("reply" in ending)) return;
    const { runId, steps, workspace, stopReason } = ending;
    const kept = runStore.load(runId);
    // The user stopped nothing: the page went away.
    const reply = stopReason === "cancelled" ? broken(steps, kept?.unclear) : ending.reply;
    const record = kept ?? { runId, steps, conversation: [{ role: "assistant", content: reply }] };
    runStore.save(runId, { ...record, workspace, ending: { ...ending, reply } });
  }

  return {
    /** Keeps the run's end when nobody is left to hear it. */
    async follow<Ending extends AgentRunSummary | AgentRefusal>(
      ended: Promise<Ending>,
      { workspace = "", isGone }: { workspace?: string; isGone(): boolean },
    ): Promise<Ending> {
      const kept = ended.then((ending) => isGone() && keep(ending));
      const entry = { project: projectMoves.follow(workspace), isGone, kept };
      running.add(entry);
      await kept.finally(() => running.delete(entry));
      return ended;
    },

    /** What can still be told or continued goes with its project; of a deleted one nothing is left. */
    projectMoved(from: string, to: string) {
      for (const record of runStore.list()) {
        if (record.workspace !== from) continue;
        if (to) runStore.save(record.runId, { ...record, workspace: to });
        else runStore.drop(record.runId);
      }
    },

    /** What a run has spent and done that the program's end cut off; undefined when it had ended by itself, or not begun. */
    leftBy(runId: string): Pick<AgentRunSummary, "credits" | "modelCredits" | "record"> | undefined {
      const kept = runStore.load(runId);
      return kept ? { ...cutOff(kept), record: asText(kept.record) } : undefined;
    },

    /** Each is told once; one that is still ending is waited for. */
    async take(workspace: string): Promise<AgentRunSummary[]> {
      const ending = [...running].filter((run) => run.project() === workspace && run.isGone());
      await Promise.all(ending.map(({ kept }) => kept));
      const missed = runStore
        .list()
        .filter((record) => record.workspace === workspace && !record.unattended && !isLive(record.runId))
        .filter(({ ending, stopReason }) => ending || stopReason === "interrupted");
      return missed.map((record) => {
        const { ending, ...kept } = record;
        if (ending && !ending.resumable) runStore.drop(record.runId);
        else runStore.save(record.runId, { ...kept, stopReason: ending?.stopReason ?? "cancelled" });
        return ending ?? cutOff(record);
      });
    },
  };
}
