import { miraboBridge } from "../../shell/neighbours";
import type { Shell } from "../../shell/shell";
import type { Outcome } from "./ending";

declare module "../../shell/shell" {
  interface Shell {
    /** Adds to a conversation how runs ended while no page was there. */
    hearMissedRuns(projectName: string): Promise<void>;
    /** How a run ended whose answer did not arrive: it is never sent again by itself. */
    outcomeOfLostRun(runId: string, error: any): Promise<Outcome>;
  }
}

/** A lost connection comes back within seconds, or not at all. */
const TRIES = 6;
const PAUSE = 1500;

export function installMissedRuns(shell: Shell): void {
  /** The runs whose page still waits for them, by id. */
  const awaited = new Map<string, (outcome: Outcome) => void>();

  async function hearMissedRuns(projectName: string): Promise<void> {
    const endings = (await miraboBridge()?.missedRuns?.({ workspace: projectName })) ?? [];
    for (const ending of endings) {
      const tell = awaited.get(ending.runId);
      if (tell) tell(ending);
      else shell.finishRun(ending.runId, ending, projectName);
    }
  }

  async function outcomeOfLostRun(runId: string, error: any): Promise<Outcome> {
    let found: Outcome | undefined;
    awaited.set(runId, (outcome) => {
      found = outcome;
    });
    for (let left = TRIES; left > 0 && !found; left -= 1) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE));
      await hearMissedRuns(shell.projectOfRun(runId)).catch(() => {});
    }
    awaited.delete(runId);
    return found ?? { ok: false, runId, error: error?.message || "未知错误", stopReason: "error" };
  }

  Object.assign(shell, { hearMissedRuns, outcomeOfLostRun });
}
