// One render: emit the parts whose group moved, write what changed, and put each layer in order.
import type { Values } from "./data";
import type { bindElements } from "./elements";
import { emit } from "./emit";
import { type OrderStats, orderOf } from "./order";
import { setHull } from "./outline";
import { switches } from "./paths";
import { type CameraSet, cameraFor, camerasOf, type TurnCamera } from "./poses";
import { frameOf, type PreparedScene, type TurnFrame, type TurnRun } from "./records";

/**
 * `ms` spans the whole render, emission and ordering included. `emitted` leaves out the parts that
 * were only slid.
 */
export interface TurnStats {
  ms: number;
  writes: number;
  moved: number;
  forced: number;
  refined: number;
  unseparated: number;
  emitted: number;
  /** These three only in the full runtime. */
  emitMs?: number;
  orderMs?: number;
  shifted?: number;
}

export interface OrderEvent {
  layer: string;
  /** Part names, the frontmost first. */
  moved: string[];
}

export interface RenderSettings {
  /** By layer index: a canvas painter draws it, so its markup is left alone. */
  onCanvas: boolean[];
  numeric: boolean;
  /** Slide the last drawing of a part whose group only moved, instead of emitting it again. */
  shift: boolean;
}

export interface RenderRequest {
  scene: PreparedScene;
  values: Values;
  detail: number;
  /** Emit every part. */
  fresh: boolean;
  /** Write the markup of the canvas layers too. */
  snapshot: boolean;
}

/** A part as it was last really emitted. */
interface Emission {
  /**
   * Box and hull are copies, since the frame they come from is overwritten by later slides and
   * emissions.
   */
  cam: TurnCamera;
  box: Float64Array;
  hull: Float64Array;
}

/**
 * Sliding moves only the box and the hull of a frame, so a tube, which has pieces instead of a
 * hull, must be emitted again.
 */
const SHIFTABLE = new Set(["prism", "round", "ball", "lathe"]);

/**
 * Only the length of `a` is looked at, so both lists must be equally long. A NaN never equals
 * itself and therefore counts as a change.
 */
const same = (a: ArrayLike<number>, b: ArrayLike<number>) => {
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
};

/**
 * Offsets are measured from the last real emission, not from the last slide, so errors do not add
 * up. Emitted at ox 100 and now at 112.5, a part has sx 12.5 and a hull x of 40 becomes 52.5. Even
 * places hold x, odd places y.
 */
function slideFrame(frame: TurnFrame, last: Emission, cam: TurnCamera) {
  frame.sx = cam.ox - last.cam.ox;
  frame.sy = cam.oy - last.cam.oy;
  setHull(frame, last.hull, last.hull.length / 2);
  for (let i = 0; i < last.hull.length; i++) frame.hull[i] += i % 2 ? frame.sy : frame.sx;
  for (let i = 0; i < 4; i++) frame.box[i] = last.box[i] + (i % 2 ? frame.sy : frame.sx);
}

/**
 * Frames, orders and emissions live as long as the renderer and are found by index. The scene of
 * each later request must therefore keep the parts and layers of `first` in the same order.
 */
export function rendererOf(
  first: PreparedScene,
  elements: ReturnType<typeof bindElements>,
  { onCanvas, numeric, shift }: RenderSettings,
) {
  const frames = first.runs.map(frameOf);
  const orders = first.layers.map(({ rest }): Int32Array => rest.slice());
  const emissions: (Emission | undefined)[] = [];
  const changed: number[] = [];
  const events: OrderEvent[] = [];
  let cams: CameraSet | null = null;

  /** True when the last drawing could be slid. */
  function draw(run: TurnRun, cam: TurnCamera, { fresh, snapshot }: RenderRequest): boolean {
    const { index } = run;
    const frame = frames[index];
    const written = snapshot || !onCanvas[run.layer];
    const last = emissions[index];
    // With an equal `m` the screen image differs only by an offset, so the old drawing still fits.
    // A turn that changes `m` leads to a new emission, as does a fresh request.
    if (last && !fresh && same(last.cam.m, cam.m)) {
      slideFrame(frame, last, cam);
      if (written) elements.slide(index, frame.sx, frame.sy);
      return true;
    }
    // Must be set before `emit`, because the path functions read it to choose between text and
    // arena. A snapshot writes markup and so needs text even for a canvas layer.
    switches.numeric = numeric && !written ? frame : null;
    emit(run, cam, frame);
    frame.sx = frame.sy = 0;
    if (written) elements.write(index, frame);
    if (shift && SHIFTABLE.has(run.kind)) {
      emissions[index] = { cam, box: frame.box.slice(), hull: frame.hull.slice(0, 2 * frame.hullN) };
      // New markup already stands at its true position, so a slide left over from before has to be
      // cleared.
      if (written) elements.slide(index, 0, 0);
    }
    return false;
  }

  function render(request: RenderRequest): Required<TurnStats> {
    const { scene, fresh, snapshot } = request;
    const start = performance.now();
    const before = cams;
    const now = (cams = camerasOf(scene, request.values));
    // On the first render there is nothing to compare with, and all groups count as moved.
    const moved = now.map(
      ({ R, t }, group) => !before || !same(R, before[group].R) || !same(t, before[group].t),
    );
    // The list is emptied in place, so a caller that holds `changed` sees the parts of the latest
    // render. `events` is not cleared here.
    elements.counts.writes = elements.counts.moved = changed.length = 0;
    let shifted = 0;
    switches.detail = request.detail;
    try {
      for (const run of scene.runs) {
        // World parts have group -1, for which `moved` has no entry, so only a fresh render emits
        // them.
        if (!fresh && !moved[run.group]) continue;
        if (draw(run, cameraFor(now, run.group), request)) shifted++;
        changed.push(run.index);
      }
    } finally {
      // These switches are shared by the whole page and must be put back even when `emit` throws.
      switches.detail = 1;
      switches.numeric = null;
    }
    const emitMs = performance.now() - start;

    const counts: OrderStats = {};
    let orderMs = 0;
    for (const layer of scene.layers) {
      const previous = orders[layer.index];
      const began = performance.now();
      const order = orderOf(layer, frames, now, previous, counts, scene);
      orderMs += performance.now() - began;
      // Comes before the test for an unchanged order: the markup of a canvas layer does not follow
      // along between snapshots, so it is arranged each time.
      if (snapshot && onCanvas[layer.index]) elements.arrange(layer.index, order);
      if (same(order, previous)) continue;
      orders[layer.index] = order;
      const parts = onCanvas[layer.index] ? [] : elements.reorder(layer.index, previous, order);
      if (parts.length) events.push({ layer: layer.name, moved: parts.map((part) => scene.runs[part].name) });
    }
    const { forced = 0, refined = 0, unseparated = 0 } = counts;
    // With 12 changed parts of which 5 were slid, 7 were emitted.
    const emitted = changed.length - shifted;
    const ms = performance.now() - start;
    return { ms, ...elements.counts, forced, refined, unseparated, emitted, emitMs, orderMs, shifted };
  }

  // Call `cams` only after the first render, since there is no camera set before it. Read `orders`
  // afresh by layer, as a changed order replaces its entry.
  return { frames, orders, changed, events, cams: () => cams!, render };
}
