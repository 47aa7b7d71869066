import type { WorkspaceManager } from "../workspace/guard";
import type { CodeAgent } from "./types";

export interface FolderLocksOptions {
  workspace: Pick<WorkspaceManager, "resolve">;
  isLive(runId: string): boolean;
}

/** Keeps the coding tasks of different runs out of each other's folders. */
export function createFolderLocks({ workspace, isLive }: FolderLocksOptions) {
  /** Folder → the run that works in it, and when it has done so. */
  const held = new Map<string, { runId: string; done: Promise<unknown> }>();
  const holderOf = (root: string, runId: string) => {
    const holder = held.get(root);
    return holder && holder.runId !== runId && isLive(holder.runId) ? holder : undefined;
  };

  /** With nobody at the window (`waits`) there is nobody to try again. */
  return (runId: string, inner: CodeAgent, waits = false): CodeAgent => ({
    async run(task) {
      const resolved = workspace.resolve(task.workspaceRoot);
      if (!resolved.ok) return { ok: false, error: resolved.error, status: "denied" };
      const { root } = resolved;
      const { signal = new AbortController().signal } = task;
      const stopped = new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
      for (let holder = holderOf(root, runId); holder; holder = holderOf(root, runId)) {
        if (!waits || signal.aborted) {
          return { ok: false, error: "这个目录上还有任务在跑，等它结束再试", status: "busy" };
        }
        await Promise.race([holder.done, stopped]);
      }
      const work = inner.run({ ...task, workspaceRoot: root });
      const own = { runId, done: work.catch(() => undefined) };
      held.set(root, own);
      try {
        return await work;
      } finally {
        if (held.get(root) === own) held.delete(root);
      }
    },
  });
}
