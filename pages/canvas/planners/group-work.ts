import { friendlyMessage } from "../../friendly-message";
import type { Canvas } from "../core/canvas";
import type { CanvasNode, Step } from "../core/types";

/*
 * A planner's group takes one long operation at a time: a second would pay for the same things again. What holds it is
 * known to the page only, so nothing stays busy after a reload.
 */

export const BUSY_TOAST = "这条视频还有任务在跑，等它结束再点";

/** While it waits, undo may replace the group and the user may show another project; so it finds its group anew. */
export interface GroupWork<Group = CanvasNode> {
  /** A mark, as `landIn` takes it. */
  readonly project: string;
  /** Of a long work that is one undo step: what it orders and lands belongs to that. */
  readonly step?: Step;
  isOver(): boolean;
  /** The busy line of the source film. */
  tell(label: string): void;
  /** Both answer nothing once the group is gone. */
  read<T>(reader: (group: Group) => T): Promise<T | undefined>;
  land<T>(change: (group: Group) => T, saved?: (result: T | undefined) => unknown): Promise<T | undefined>;
}

/** The rest of the work is one undo step, however long it takes, and cannot be undone before it ends. */
export const asOneStep = <Group>(
  canvas: Canvas,
  work: GroupWork<Group>,
  step: Step | undefined,
): GroupWork<Group> => {
  if (step) step.refusal = () => (work.isOver() ? undefined : BUSY_TOAST);
  return {
    ...work,
    step,
    land: (change, saved) => work.land((group) => canvas.inStep(step, () => change(group)), saved),
  };
};

export interface Holding {
  /** What the bar knows it by: "synthesizing", "stitching". */
  kind: string;
  label: string;
  /** The film that shows the busy line. It may be gone, or taken by another group's work. */
  sourceId?: string;
}

const held = new WeakMap<Canvas, Map<string, string>>();

/** Ids are a project's own. */
export const groupKey = (canvas: Canvas, { id }: Pick<CanvasNode, "id">) => `${canvas.projectMark()} ${id}`;

/** The kind of work that holds a group of the project that is worked on. */
export const groupWorkOf = (canvas: Canvas, group: Pick<CanvasNode, "id">) =>
  held.get(canvas)?.get(groupKey(canvas, group));

/** Whether the group is held, which the user has then been told. */
export function refusesAsBusy(canvas: Canvas, group: Pick<CanvasNode, "id">): boolean {
  const isBusy = groupWorkOf(canvas, group) !== undefined;
  if (isBusy) canvas.toast(BUSY_TOAST, "alert");
  return isBusy;
}

/** Work that is too short to hold its group. */
export function workOn<Group extends CanvasNode>(
  canvas: Canvas,
  { id }: Group,
  { project, isOver, tell }: Pick<GroupWork, "project" | "isOver" | "tell">,
): GroupWork<Group> {
  const withGroup =
    <Answer>(use: (group: Group) => Answer) =>
    () => {
      const present = canvas.nodeById(id) as Group | undefined;
      return present && use(present);
    };
  return {
    project,
    isOver,
    tell,
    read: (reader) => canvas.workIn(project, withGroup(reader)),
    land: (change, saved) => canvas.landIn(project, "planner", withGroup(change), saved),
  };
}

/** Answers nothing when the group is taken or the work fails; the user has been told either. */
export async function holdGroup<Group extends CanvasNode, T>(
  canvas: Canvas,
  group: Group,
  { kind, label, sourceId }: Holding,
  run: (work: GroupWork<Group>) => Promise<T>,
): Promise<T | undefined> {
  if (refusesAsBusy(canvas, group)) return undefined;
  const [project, key] = [canvas.projectMark(), groupKey(canvas, group)];
  const works = held.get(canvas) ?? new Map<string, string>();
  held.set(canvas, works.set(key, kind));
  const busy = canvas.beginVideoBusy(canvas.nodeById(sourceId) ?? group, label);
  canvas.renderAll();
  let isOver = false;

  const tell = (next: string) => busy?.tell(undefined, next);
  try {
    return await run(workOn(canvas, group, { project, tell, isOver: () => isOver }));
  } catch (error) {
    canvas.toast(friendlyMessage(error), "alert");
    return undefined;
  } finally {
    isOver = true;
    works.delete(key);
    busy?.end();
    canvas.renderAll();
  }
}

/** Holds a film that has no group yet; otherwise as `holdGroup`. */
export async function holdSource<T>(
  canvas: Canvas,
  source: CanvasNode,
  label: string,
  run: (work: Pick<GroupWork, "project" | "tell">) => Promise<T>,
): Promise<T | undefined> {
  const busy = canvas.beginVideoBusy(source, label);
  if (!busy) return void canvas.toast(BUSY_TOAST, "alert");
  try {
    return await run({ project: canvas.projectMark(), tell: (next) => busy.tell(undefined, next) });
  } catch (error) {
    return void canvas.toast(friendlyMessage(error), "alert");
  } finally {
    busy.end();
  }
}
