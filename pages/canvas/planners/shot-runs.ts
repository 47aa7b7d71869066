import { isRunning } from "../../../common/records/node-status";
import { friendlyMessage } from "../../friendly-message";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { mayPay } from "../generation/access";
import type { SubmitOptions } from "../generation/submit";

/* Sending a group's shots off. */

export const isShotRunning = (canvas: Canvas, node: CanvasNode) =>
  isRunning(node) || canvas.generationTasks.has(node.id);

export const isShotReady = ({ status, src }: CanvasNode) => status === "ready" && Boolean(src);

export const isShotPending = (canvas: Canvas, shot: CanvasNode) =>
  shot.status !== "ready" && !isShotRunning(canvas, shot);

export interface ShotBatch {
  /** Runs in the group's project once the user is known to be able to pay, inside the batch's one undo step. */
  prepare?(): void;
  /** The options of a shot that is still to be made; nothing for one that is not. By default: those that are pending. */
  optionsOf?(shot: CanvasNode): SubmitOptions | undefined;
}

/** Asks for sign-in and quota once and submits all at the same time. Answers, when all are over, how many the gateway took. */
export async function submitShots(
  canvas: Canvas,
  shots: CanvasNode[],
  batch: ShotBatch = {},
): Promise<number> {
  const { prepare, optionsOf = (shot) => (isShotPending(canvas, shot) ? {} : undefined) } = batch;
  const originProject = canvas.projectMark();
  if (!(await mayPay(canvas, "video", originProject))) return 0;
  const due = await canvas.landIn(originProject, "planner", () => {
    const step = canvas.pushHistory();
    prepare?.();
    return shots.flatMap(({ id }) => {
      const shot = canvas.nodeById(id);
      const options: SubmitOptions | undefined = shot && optionsOf(shot);
      return shot && options ? [{ shot, options: { ...options, step } }] : [];
    });
  });

  const taken = await Promise.all(
    (due ?? []).map(async ({ shot, options }) => {
      const { id, taskId } = shot;
      await canvas
        .submitGeneration(shot, {
          // An older order does not say what it was for.
          takesLateFilm: shot.orderedAs ? undefined : true,
          ...options,
          originProject: canvas.resolveProjectName(originProject),
          isPrepared: true,
        })
        .catch((error) => canvas.toast(friendlyMessage(error), "alert"));
      const now = await canvas.workIn(originProject, () => canvas.nodeById(id));
      // An earlier task keeps its names.
      return now?.remoteTaskId && now.taskId !== taskId;
    }),
  );
  return taken.filter(Boolean).length;
}
