import type { AgentRunSummary } from "../../../common/records/agent";
import { failureOf } from "../../../common/values";
import { miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { Outcome } from "./ending";

declare module "../../shell/shell" {
  interface Shell {
    /** Adds to a conversation how runs ended while no page was there. */
    hearMissedRuns(projectName: string): Promise<void>;
    /** How a run ended whose answer did not arrive: it is never sent again by itself. */
    outcomeOfLostRun(runId: string, error: unknown): Promise<Outcome>;
  }
}

/** A lost connection comes back within seconds, or not at all. */
const TRIES = 6;
const PAUSE = 1500;

export function installMissedRuns(shell: Shell): void {
  /** The runs whose page still waits for them, by id. */
  const awaited = new Map<string, (outcome: Outcome) => void>();

  function isTold(projectName: string, { runId, reply, resumable }: AgentRunSummary): boolean {
    const last = shell.chatHistoryFor(projectName).at(-1);
    if (!last || last.kind || last.role !== "assistant") return false;
    // An entry that was continued already speaks of an earlier end.
    return resumable
      ? last.resumeRunId === runId && Boolean(last.canResume || last.failed || last.stagePause)
      : last.content === reply;
  }

  async function hearMissedRuns(projectName: string): Promise<void> {
    const endings = (await miraboBridge()?.missedRuns({ workspace: projectName })) ?? [];
    for (const ending of endings) {
      const tell = awaited.get(ending.runId);
      if (tell) tell(ending);
      // A page that was closing may have heard it in its last moment.
      else if (!isTold(projectName, ending)) shell.finishRun(ending.runId, ending, projectName);
    }
  }

  async function outcomeOfLostRun(runId: string, error: unknown): Promise<Outcome> {
    let found: Outcome | undefined;
    awaited.set(runId, (outcome) => {
      found = outcome;
    });
    for (let left = TRIES; left > 0 && !found; left -= 1) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE));
      await hearMissedRuns(shell.projectOfRun(runId)).catch(() => {});
    }
    awaited.delete(runId);
    return found ?? { ok: false, runId, error: failureOf(error).message || "未知错误", stopReason: "error" };
  }

  Object.assign(shell, { hearMissedRuns, outcomeOfLostRun });
}
