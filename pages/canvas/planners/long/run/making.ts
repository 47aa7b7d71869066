import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { Step } from "../../../core/types";
import { GENERATION_LIMIT_MAX, runConcurrentPool } from "../../../generation/pool";
import { isShotPending, isShotReady, isShotRunning } from "../../shot-runs";

/* Having nodes made in the course of a longer work. Whoever calls has asked for sign-in and quota. */

/** Reads the canvas with the work's project around it; nothing once what it works on is gone. */
export interface Reading {
  readonly step?: Step;
  read<T>(reader: () => T): Promise<T | undefined>;
}

const LOOK_AGAIN_MS = 300;

const test = (canvas: Canvas, work: Reading, id: string, holds: typeof isShotRunning) =>
  work.read(() => {
    const node = canvas.nodeById(id);
    return node !== undefined && holds(canvas, node);
  });

/** Makes a node that is neither finished nor under way at this very moment. Answers whether it is finished then. */
export async function makeNode(
  canvas: Canvas,
  work: Reading,
  id: string,
  takesLateFilm = true,
): Promise<boolean> {
  await work
    .read(() => {
      const node = canvas.nodeById(id);
      if (!node || !isShotPending(canvas, node)) return undefined;
      return node.type === "image" && node.recoveryId
        ? canvas.recoverFailedImageNode(node)
        : canvas.submitGeneration(node, {
            originProject: canvas.ownerProject(),
            isPrepared: true,
            step: work.step,
            takesLateFilm,
          });
    })
    .catch((error) => canvas.toast(friendlyMessage(error), "alert"));
  return Boolean(await test(canvas, work, id, (_, node) => isShotReady(node)));
}

export async function until(isSo: () => unknown): Promise<void> {
  while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
}

/** Answers whether there was anything to wait for. */
export async function whileRunning(canvas: Canvas, work: Reading, id: string): Promise<boolean> {
  const isRunning = () => test(canvas, work, id, isShotRunning);
  if (!(await isRunning())) return false;
  await until(async () => !(await isRunning()));
  return true;
}

/** The same, but one that somebody else is having made is waited for, and not tried again. */
export async function finishNode(canvas: Canvas, work: Reading, id: string): Promise<void> {
  if (!(await whileRunning(canvas, work, id))) await makeNode(canvas, work, id);
}

export const finishNodes = (canvas: Canvas, work: Reading, nodes: { id: string }[], staggerMs: number) =>
  runConcurrentPool(nodes, GENERATION_LIMIT_MAX, ({ id }) => finishNode(canvas, work, id), staggerMs);
