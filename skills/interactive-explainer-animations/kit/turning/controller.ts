/*
 * Mounts a prepared turning scene on a page element and returns the controller that drives it. New
 * values pass through the page's follow function and a finiteness check, are stored, and are then
 * drawn by the renderer, after which the page's frame callback runs. The scene, values, detail and
 * last statistics live in the closure of mount, so every controller method sees the current ones.
 * A change of screen unit prepares the scene again and gives the page's own item shapes back to
 * it. The controller is also published on the global object through a hook.
 */
import { type Point3, sub3 } from "../geometry/vectors";
import { anchorOf, poseOf } from "./anchors";
import { type CoverOptions, type CoverTargets, coverOf } from "./cover";
import type { GroupData, TurnData, Values } from "./data";
import { bindElements } from "./elements";
import { emit } from "./emit";
import { firstTurnGroup, pointerAngles, unitOf } from "./pointer";
import { type CameraSet, isFreeValue, posesOf } from "./poses";
import { prepare } from "./prepare";
import { centroidOf, type PreparedScene, type TurnFrame } from "./records";
import { type OrderEvent, rendererOf, type TurnStats } from "./renderer";

export interface MountOptions {
  /** Called before every call through `__isoTurn`: a page stops its tour here. */
  onHold?: () => void;
  /**
   * Runs at the end of each render, the first one inside mount included, so it can fire before the
   * caller holds the controller. Calling set or render from it enters it again.
   */
  onFrame?: (controller: TurnController) => void;
  /** Derives further values from those that were set. */
  follow?: (values: Values) => Values | undefined;
  painter?: "svg" | "canvas";
  numeric?: boolean;
  canvasLayers?: string[];
  shift?: boolean;
}

/** The shape of a part that the page draws itself: group-local triples, its screen box and outline. */
export interface ItemShape {
  cloud: ArrayLike<number>;
  box: ArrayLike<number>;
  hull: ArrayLike<number>;
}

export interface TurnController {
  /** A number goes to the first turn group. */
  set(next?: number | Values | null, options?: { detail?: number }): TurnStats;
  render(): TurnStats;
  painter: string;
  /** The parts that the last render emitted or slid. */
  emitted(): number[];
  /** Brings the markup of the canvas layers up to date too. */
  snapshot(): Element[];
  numeric: boolean;
  canvasLayers: string[];
  setUnit(unit: number): TurnStats | null;
  angleAt(clientX: number, clientY: number, z?: number, group?: string): number;
  readonly values: Values;
  cover(names: CoverTargets, options?: CoverOptions): ReturnType<typeof coverOf>;
  order(layer?: string): string[];
  orderIndex(layer?: string): Int32Array | null;
  events(): OrderEvent[];
  stats(): TurnStats;
  frames(): TurnFrame[];
  cams(): CameraSet;
  scene(): PreparedScene;
  pose(group: string): { R: number[]; t: Point3 };
  /** The value that keeps a free group where it now is, whatever its parent does. */
  detach(group: string): { world: true; R: number[]; t: Point3 };
  anchor(group: string | null, point: Point3, direction?: Point3): ReturnType<typeof anchorOf>;
  item(part: string, shape: ItemShape): SVGElement | null;
  node(part: string): SVGElement | null;
  destroy(): void;
}

/**
 * Methods such as order are captured when the hook is built, while set looks up controller.set at
 * each call and passes the value alone, without a detail.
 */
function hookOf(controller: TurnController, onHold?: () => void) {
  const held =
    <Args extends unknown[], Result>(work: (...args: Args) => Result) =>
    (...args: Args) => {
      onHold?.();
      return work(...args);
    };
  return {
    controller,
    set: held((next: number | Values) => controller.set(next)),
    get: held(() => controller.values),
    order: held(controller.order),
    events: held(controller.events),
    stats: held(controller.stats),
    layers: held(() => controller.scene().layers.map(({ name }) => name)),
  };
}

/** What the checking tools reach as `__isoTurn`. */
export type TurnHook = ReturnType<typeof hookOf>;

const page = globalThis as { __isoTurn?: TurnHook };

/**
 * Relies on posesOf giving one pose per group in group order, since the pose's index picks the
 * group. A missing value counts as 0. A free group may leave out q, but its resulting pose must
 * still be nine finite numbers and a finite shift.
 */
function checked(caller: string, groups: GroupData[], values: Values): Values {
  for (const [at, { R, t }] of posesOf(groups, values).entries()) {
    const { name, kind } = groups[at];
    const value = values[name] ?? 0;
    const sound =
      kind === "free" && isFreeValue(value)
        ? (value.q ?? []).every(Number.isFinite)
        : Number.isFinite(Number(value));
    if (!sound || R.length !== 9 || ![...R, ...t].every(Number.isFinite)) {
      throw new Error(`${caller}: the value of group ${name} is not finite`);
    }
  }
  return values;
}

/** With `svgOnly` the canvas options are ignored and the statistics are the short ones. */
export function mount(
  stage: Element,
  data: TurnData,
  options: MountOptions = {},
  svgOnly = false,
): TurnController {
  const { onHold, onFrame, follow } = options;
  const {
    painter = "svg",
    numeric = painter === "canvas",
    shift = false,
  } = svgOnly ? ({} as MountOptions) : options;
  // Stays empty unless the painter is canvas; with canvas and no list, every layer goes there.
  const canvasLayers =
    painter === "canvas" ? [...(options.canvasLayers ?? data.layers.map(({ name }) => name))] : [];
  const onCanvas = data.layers.map(({ name }) => canvasLayers.includes(name));
  // follow gets a shallow copy, and what it returns wins: from {a: 1}, a result of {a: 2, b: 3}
  // gives {a: 2, b: 3}.
  const followed = (caller: string, next: Values) =>
    checked(caller, data.groups, { ...next, ...follow?.({ ...next }) });

  const reference = stage.querySelector<SVGSVGElement>("svg[data-live]");
  let scene = prepare(data, { unit: unitOf(reference) });
  let values = followed(
    "TURN.mount",
    Object.fromEntries(data.groups.map(({ name }) => [name, data.values?.[name] ?? 0])),
  );
  let detail = 1;
  // Handed to the renderer and cleared once it returns, so a render that throws leaves it set for
  // the next one.
  let fresh = true;
  let stats: TurnStats;
  const elements = bindElements(stage, scene);
  const renderer = rendererOf(scene, elements, { onCanvas, numeric, shift });
  /** What each item was last given; a new preparation forgets it. */
  const itemShapes = new Map<number, ItemShape>();
  // Later entries overwrite earlier ones in a Map, so reversing lets the first run win when names
  // repeat. The indices outlive a new preparation, which must therefore keep the order of the
  // runs.
  const partAt = new Map(scene.runs.map(({ name, index }) => [name, index] as const).reverse());

  function render(snapshot = false): TurnStats {
    const { emitMs, orderMs, shifted, ...short } = renderer.render({
      scene,
      values,
      detail,
      fresh,
      snapshot,
    });
    stats = svgOnly ? short : { ...short, emitMs, orderMs, shifted };
    fresh = false;
    onFrame?.(controller);
    return { ...stats };
  }

  function renderFresh(snapshot = false) {
    fresh = true;
    return render(snapshot);
  }

  // Copies the cloud, so the caller may reuse its buffer. A part that is not an item stops after
  // the cloud and is not remembered in itemShapes. For an item, the box and hull must be in place
  // before emit fills its frame; no render is started here.
  function giveShape(part: number, { cloud, box, hull }: ItemShape) {
    const run = scene.runs[part];
    run.cloud = Float64Array.from(cloud);
    run.centroid = centroidOf(run.cloud);
    run.version++;
    if (run.kind !== "item") return;
    Object.assign(run, { itemBox: Array.from(box), itemHull: Array.from(hull) });
    itemShapes.set(part, { cloud: run.cloud, box: run.itemBox, hull: run.itemHull });
    emit(run, renderer.cams().world, renderer.frames[part]);
  }

  function prepareAgain(unit: number) {
    scene = prepare(data, { unit });
    // Needs the new scene in place, because giveShape writes to its runs. Setting a key that the
    // Map already holds adds no entry, so the loop ends.
    for (const [part, shape] of itemShapes) giveShape(part, shape);
    return renderFresh();
  }

  const watch =
    reference && typeof ResizeObserver !== "undefined"
      ? new ResizeObserver(() => {
          if (!onCanvas.includes(false) || !(svgOnly || reference.isConnected)) return;
          const unit = unitOf(reference);
          // Compares with the unit of the last preparation, so small steps add up: from 1, a
          // change to 1.03 is ignored, but a further one to 1.06 prepares again.
          if (Math.abs(unit - scene.unit) >= 0.05) prepareAgain(unit);
        })
      : null;

  const controller: TurnController = {
    set(next, { detail: wanted = detail } = {}) {
      if (Number.isNaN(Number(wanted))) throw new Error("set: detail is not a number");
      const turn = firstTurnGroup(data.groups);
      // A number without a turn group, or null, adds nothing, and the stored values are drawn
      // again.
      const given =
        typeof next === "number" ? turn && { [turn.name]: next } : typeof next === "object" && next;
      // Merges over the stored values, including those follow derived earlier. If the check
      // throws, values and detail both keep their old state.
      values = followed("set", { ...values, ...given });
      const level = Math.min(1, Math.max(0, wanted));
      fresh ||= level !== detail;
      detail = level;
      return render();
    },
    render: () => render(),
    painter,
    emitted: () => renderer.changed,
    // Renders twice, so onFrame also runs twice; the second pass leaves the renderer drawn without
    // the snapshot flag.
    snapshot() {
      renderFresh(true);
      renderFresh();
      return elements.containers;
    },
    numeric: numeric && canvasLayers.length > 0,
    canvasLayers,
    setUnit: (unit) => (Math.abs(unit - scene.unit) >= 1e-6 ? prepareAgain(unit) : null),
    angleAt: pointerAngles(stage, reference, scene),
    get values() {
      return { ...values };
    },
    cover: (names, coverOptions) => coverOf(controller, names, coverOptions),
    order: (layer) => Array.from(controller.orderIndex(layer) ?? [], (part) => scene.runs[part].name),
    // No layer means the first one. An unknown name gives index -1 and so null, which order turns
    // into an empty list.
    orderIndex: (layer) =>
      renderer.orders[layer == null ? 0 : scene.layers.findIndex(({ name }) => name === layer)] ?? null,
    // Empties the renderer's list, so each event is handed out once, whether here or through the
    // hook.
    events: () => renderer.events.splice(0),
    stats: () => ({ ...stats }),
    frames: () => renderer.frames,
    cams: renderer.cams,
    scene: () => scene,
    pose: (group) => poseOf(scene, renderer.cams(), group),
    detach(name) {
      const group = data.groups.find((other) => other.name === name);
      if (!group) throw new Error(`detach: no group is named ${name}`);
      const { R, t } = controller.pose(name);
      // The pose places the group's origin in the world, and a free value holds the shift from
      // rest: origin [10, 0, 0] now at [14, 0, 0] gives [4, 0, 0].
      return { world: true, R, t: sub3(t, group.origin) };
    },
    anchor: (group, point, direction) => anchorOf(scene, renderer.cams(), group, point, direction),
    item(name, shape) {
      if (partAt.has(name)) giveShape(partAt.get(name)!, shape);
      return controller.node(name);
    },
    node: (name) => elements.nodes[partAt.get(name) ?? -1] ?? null,
    destroy() {
      watch?.disconnect();
      // A later mount may have replaced the hook, and that one must stay.
      if (page.__isoTurn?.controller === controller) delete page.__isoTurn;
    },
  };

  if (reference) watch?.observe(reference);
  // Published before the first render, so that onFrame can already reach it.
  page.__isoTurn = hookOf(controller, onHold);
  render();
  return controller;
}
