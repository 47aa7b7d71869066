import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { PROJECT_GONE, type Run } from "./runs";

const MAX_WAITS = 24;

export interface AcceptedTask {
  taskId: string;
  pollUrl?: string;
}

/**
 * Submits a task and has its key on disk before anything else: after a crash the key brings the result back, without it
 * the result would be paid for twice. Only a busy gateway is asked again; after any other failure the task may exist.
 * Answers nothing when the run was replaced; the ledger still knows the task.
 */
export async function submitTask<Answer extends AcceptedTask>(
  canvas: Canvas,
  run: Run,
  {
    submit,
    busyText,
    progress,
    marks,
  }: { submit(): Promise<Answer>; busyText: string; progress: number; marks?: Partial<CanvasNode> },
): Promise<Answer | undefined> {
  for (let waits = 0; run.isCurrent(); waits += 1) {
    if (canvas.projectNames.isForgotten(run.project)) throw PROJECT_GONE;
    // Should the program end before the answer comes, nobody can know whether there is a task.
    await run.land("submitting", (node) => setFields(node, { awaitingTask: true, ...marks }));
    try {
      const answer = await submit();
      // A deleted node may come back by an undo; its task is followed all the same.
      await run.land("task-submitted", (node) => {
        setFields(node, {
          status: "queued",
          progress,
          remoteTaskId: answer.taskId,
          remotePollUrl: answer.pollUrl ?? "",
          awaitingTask: false,
          resumed: false,
        });
        canvas.hooks.taskTaken.run(node);
      });
      return run.isCurrent() ? answer : undefined;
    } catch (error) {
      if (!isVideoRateLimitError(error) || waits >= MAX_WAITS) throw error;
      // Whoever closes the program now has bought nothing, and the next start sends it by itself.
      await run.land("refused", (node) =>
        setFields(node, { status: "queued", progress: 1, error: "", awaitingTask: false }),
      );
      if (waits === 0) canvas.toast(busyText, "clock");
      if (!(await run.wait(rateLimitRetryDelayMs(error, { max: 20_000 })))) return undefined;
    }
  }
  return undefined;
}
