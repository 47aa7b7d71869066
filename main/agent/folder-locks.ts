import type { WorkspaceManager } from "../workspace/guard";
import type { CodeAgent } from "./types";

export interface FolderLocksOptions {
  workspace: Pick<WorkspaceManager, "resolve">;
  isLive(runId: string): boolean;
}

/** Keeps the coding tasks of different runs out of each other's folders. */
export function createFolderLocks({ workspace, isLive }: FolderLocksOptions) {
  /** Folder → the run that works in it. */
  const held = new Map<string, string>();

  return (runId: string, inner: CodeAgent): CodeAgent => ({
    async run(task) {
      const resolved = workspace.resolve(task.workspaceRoot);
      if (!resolved.ok) return { ok: false, error: resolved.error, status: "denied" };
      const { root } = resolved;
      const holder = held.get(root);
      if (holder !== undefined && holder !== runId && isLive(holder)) {
        return { ok: false, error: "这个目录上还有任务在跑，等它结束再试", status: "busy" };
      }
      held.set(root, runId);
      try {
        return await inner.run({ ...task, workspaceRoot: root });
      } finally {
        if (held.get(root) === runId) held.delete(root);
      }
    },
  });
}
