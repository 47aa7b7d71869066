// One state of the figure, drawn and ordered by the runtime that the page runs, and as shapes in space.
import { type AuditRecorder, type AuditShape, mountsOf } from "../audit";
import type { SceneRecord, TurnGroup } from "../compiler/records";
import type { Projection } from "../geometry/camera";
import { TURN } from "../turn";
import type { Values } from "../turning/data";
import type { OrderStats } from "../turning/order";
import { type CameraSet, cameraFor } from "../turning/poses";
import type { PreparedScene, TurnFrame } from "../turning/records";
import { type Pose, posed, poseFor } from "./posing";
import type { OrbitResult } from "./result";

export interface Audit {
  T: SceneRecord;
  R: AuditRecorder | null;
  P: Projection;
  scene: PreparedScene;
  quick: boolean;
  result: OrbitResult;
  say: (line: string) => void;
}

/** What each tube's ends sit on. The kit names the likeliest mount even for an end that hangs in the air. */
export function seatsOf(R: AuditRecorder | null) {
  const mounts = [...mountsOf(R?.tubes ?? [], R?.solids ?? [])];
  return new Map(
    mounts.map(([tube, ends]) => [tube, ends.map((mount) => (mount && mount.d <= 0.15 ? mount : null))]),
  );
}

/** It owns its frames, so two states can be compared. */
export interface DrawnState {
  cams: CameraSet;
  frames: TurnFrame[];
  /** By layer. */
  orders: Int32Array[];
  counts: OrderStats[];
}

export function drawState(scene: PreparedScene, values: Values, previous?: DrawnState | null): DrawnState {
  const cams = TURN.cams(scene, values);
  const frames = scene.runs.map((run) => TURN.emit(run, cameraFor(cams, run.group)));
  const counts = scene.layers.map((): OrderStats => ({}));
  const orders = scene.layers.map((layer, at) =>
    TURN.order(layer, frames, cams, previous?.orders[at] ?? null, counts[at], scene),
  );
  return { cams, frames, orders, counts };
}

/** A part or a static item, as the kit's audit takes it. */
export interface PosedItem {
  name: string;
  layer?: string;
  route?: string;
  chunk?: number;
  /** The part's index; -1 for a static item. */
  index: number;
  group: TurnGroup | null;
  pose: Pose;
  shapes: AuditShape[];
  atRest: AuditShape[];
}

export interface PosedState extends DrawnState {
  tag: string;
  parts: PosedItem[];
  statics: PosedItem[];
}

export function poseState({ T, R }: Audit, drawn: DrawnState, tag: string): PosedState {
  const parts = T.parts.map((part): PosedItem => {
    const { name, id: index, group, shapes: atRest } = part;
    const pose = poseFor(drawn.cams, group);
    const chunk = part.kind === "tube" && { route: part.route, chunk: part.chunk };
    return {
      name,
      layer: part.layer.name,
      ...chunk,
      index,
      group,
      pose,
      shapes: atRest.map((shape) => posed(shape, pose)),
      atRest,
    };
  });
  const moving = new Set(parts.flatMap(({ atRest }) => atRest));
  const statics = (R?.items ?? []).map(({ name, layer, route, chunk, shapes: all }): PosedItem => {
    const shapes = all.filter((shape) => !moving.has(shape));
    return {
      name,
      layer,
      route,
      chunk,
      index: -1,
      group: null,
      pose: poseFor(drawn.cams, null),
      shapes,
      atRest: shapes,
    };
  });
  return { ...drawn, tag, parts, statics };
}
