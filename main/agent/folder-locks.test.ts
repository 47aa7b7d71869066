/*
 * Plays several runs against one folder to see who is refused, who waits and when the folder is
 * free again. `slow` holds the folder until `finish` is called, while `quick` ends at once and
 * returns the folder it was given as its status.
 */
import { expect, test } from "vitest";
import { createFolderLocks } from "./folder-locks";
import type { CodeAgent } from "./types";

test("two runs do not work in one folder; a run that is over holds nothing", async () => {
  const live = new Set(["a", "b", "c"]);
  const lock = createFolderLocks({
    workspace: {
      // Each path below /ours leads to the same root, so a task in /ours/sub locks the whole
      // folder.
      resolve: (root) =>
        root.startsWith("/ours") ? { ok: true, root: "/ours" } : { ok: false, error: "未授权" },
    },
    isLive: (runId) => live.has(runId),
  });
  let finish = () => {};
  const slow: CodeAgent = {
    run: () => new Promise((resolve) => (finish = () => resolve({ ok: true, status: "completed" }))),
  };
  const quick: CodeAgent = { run: async ({ workspaceRoot }) => ({ ok: true, status: workspaceRoot }) };
  const task = { runId: "", taskId: "t", brief: "", workspaceRoot: "/ours/sub" };

  const working = lock("a", slow).run(task);
  expect(await lock("b", quick).run(task)).toMatchObject({ ok: false, status: "busy" });
  expect(await lock("b", quick).run({ ...task, workspaceRoot: "/theirs" })).toMatchObject({
    status: "denied",
  });
  // With nobody at the window it waits for its turn, until it is stopped.
  const stop = new AbortController();
  // The third argument makes it wait for the holder instead of being refused at once.
  const stopped = lock("b", quick, true).run({ ...task, signal: stop.signal });
  const waiting = ["b", "c"].map((runId) => lock(runId, quick, true).run(task));
  stop.abort();
  expect(await stopped).toMatchObject({ status: "busy" });
  finish();
  await working;
  // Both had waited on the same holder; each gets its turn, one after the other.
  expect(await Promise.all(waiting)).toMatchObject([{ ok: true }, { ok: true }]);

  const left = lock("a", slow).run(task);
  // The run is over though its work has not ended, so its hold no longer counts. The status below
  // also shows that the inner agent gets the resolved root, not /ours/sub.
  live.delete("a");
  expect(await lock("b", quick).run(task)).toEqual({ ok: true, status: "/ours" });
  finish();
  await left;
});
