import { isRunning } from "../../../common/records/node-status";
import { startWatch } from "../../../common/steady-time";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

/**
 * One generation in progress. While it waits, undo may replace its node and the user may show another project, so it
 * holds neither: it knows their names and finds them again at every step.
 */
export interface Run {
  readonly id: string;
  readonly nodeId: string;
  /** Where the node is now. */
  readonly project: string;
  /** False once another run has taken the node over; this one then ends without a word. */
  isCurrent(): boolean;
  /** Whether no other window has a run for the node. */
  isOnlyOne(): Promise<boolean>;
  /** Waits; answers whether the run may go on, soon after it may not. */
  wait(ms: number): Promise<boolean>;
  /** The node as it is now. */
  node(): CanvasNode | undefined;
  /**
   * Reads the node with its project around it. Of a node that has been deleted it answers what the same reader found
   * last: an undo may bring the node back, and then it wants its result. Nothing when the project is gone.
   */
  read<T>(reader: (node: CanvasNode, canvas: Canvas) => T): Promise<T | undefined>;
  /** Passing news such as progress; not worth a write. */
  show(patch: Partial<CanvasNode>): void;
  /**
   * Changes the node and saves its project; `saved` is called once it is on disk. Nothing when the node is gone, but an
   * undo that brings it back makes up for that.
   */
  land<T>(
    reason: string,
    work: (node: CanvasNode) => T,
    saved?: () => void,
  ): Promise<{ value: T } | undefined>;
  end(): void;
}

declare module "../core/canvas" {
  interface Canvas {
    /** The generations that this page runs: node id → run id. A node has at most one. */
    readonly generationTasks: ReadonlyMap<string, string>;
  }
}

/** Nobody waits for the result any more, so nothing is sent. */
export const PROJECT_GONE = { message: "卡片或项目已删除，没有提交", code: "CANCELLED" };

const SLICE_MS = 500;

/** Waits in slices, so that whoever is cancelled hears of it soon; answers whether it was not. */
export async function sleepCancellableSlice(ms: number, isCancelled: () => boolean): Promise<boolean> {
  const waited = startWatch();
  for (let left = ms; left > 0; left = ms - waited()) {
    if (isCancelled()) return false;
    await new Promise((resolve) => setTimeout(resolve, Math.min(SLICE_MS, Math.max(50, left))));
  }
  return !isCancelled();
}

/** Held by the first window that runs the node, until that run or its page ends. */
function claim(nodeId: string) {
  let release = () => undefined as void;
  const ended = new Promise<void>((resolve) => (release = resolve));
  const isFirst = new Promise<boolean>((resolve) => {
    if (!navigator.locks) return resolve(true);
    const take = (lock: Lock | null) => {
      resolve(lock !== null);
      return lock ? ended : undefined;
    };
    navigator.locks.request(`kelvo-run:${nodeId}`, { ifAvailable: true }, take).catch(() => resolve(true));
  });
  return { isFirst, release };
}

export function installRuns(canvas: Canvas) {
  const { state, projectStates } = canvas;
  const generationTasks = new Map<string, string>();
  /** What has become of nodes that were deleted meanwhile. It is paid for, and nobody should pay for it again. */
  const missed = new Map<string, ((node: CanvasNode) => unknown)[]>();

  function startRun(kind: string, nodeId: string, begunIn: string): Run {
    const id = `${kind}-${Date.now().toString(36)}`;
    generationTasks.set(nodeId, id);
    missed.delete(nodeId);
    const { isFirst, release } = claim(nodeId);
    const read = new Map<unknown, unknown>();
    const isCurrent = () => generationTasks.get(nodeId) === id;
    const project = () => canvas.projectOfNode(begunIn, nodeId);
    const isShown = () => project() === state.projectName;
    const node = () =>
      isShown()
        ? canvas.nodeById(nodeId)
        : projectStates.get(project())?.nodes.find((one) => one.id === nodeId);

    return {
      id,
      nodeId,
      get project() {
        return project();
      },
      isCurrent,
      isOnlyOne: () => isFirst,
      wait: (ms) => sleepCancellableSlice(ms, () => !isCurrent()),
      node,
      read: <T>(reader: (node: CanvasNode, canvas: Canvas) => T) =>
        canvas.workIn(project(), () => {
          const found = canvas.nodeById(nodeId);
          if (found) read.set(reader, reader(found, canvas));
          return read.get(reader) as T | undefined;
        }),
      show(patch) {
        const found = isCurrent() ? node() : undefined;
        if (!found) return;
        setFields(found, patch);
        if (isShown()) canvas.renderNode(found);
      },
      land: (reason, work, saved) =>
        canvas.landIn(
          project(),
          reason,
          () => {
            if (!isCurrent()) return undefined;
            const found = canvas.nodeById(nodeId);
            if (found) return { value: work(found) };
            missed.set(nodeId, [...(missed.get(nodeId) ?? []), work]);
            return undefined;
          },
          (landed) => landed && saved?.(),
        ),
      end() {
        release();
        if (!isCurrent()) return;
        generationTasks.delete(nodeId);
        const found = node();
        if (found && isShown()) canvas.renderAll();
      },
    };
  }

  extend(canvas, { generationTasks });
  extend(inner(canvas), { startRun });
  canvas.hooks.changed.add(() => {
    for (const [nodeId, works] of missed) {
      const node = canvas.nodeById(nodeId);
      if (!node) continue;
      missed.delete(nodeId);
      if (!isRunning(node)) continue;
      for (const work of works) work(node);
      canvas.renderAll();
    }
  });
  canvas.hooks.followed.add((node) => (generationTasks.has(node.id) ? true : undefined));
}
