// A part whose look no motion of its group can change is drawn once, by the static kit, and only carried along.
import { type AuditShape, markupBox } from "../audit";
import { iso, pointsAt } from "../geometry/camera";
import type { AxisFrame } from "../geometry/frames";
import { boxOf, hullOf } from "../geometry/polygons";
import type { Flat, Point3 } from "../geometry/vectors";
import { addDetails } from "./details";
import { addPart, frameFor, localFrame, localOf, newPart, whoIs } from "./part";
import type { GivenFrame, PartBase, PartOfKind, PartOptions, SceneRecord } from "./records";
import { mustBeGiven } from "./refusals";
import { sampleShape } from "./samples";

interface Drawn {
  /** The part at rest. */
  svg: string;
  anchor: Point3;
  shapes?: AuditShape[];
  hull?: Flat[];
}

export interface FixedOptions extends PartOptions, Drawn {
  F?: GivenFrame;
  skipDetails?: boolean;
}

/** The part, not yet in the scene. */
export function asFixed(
  scene: SceneRecord,
  part: PartBase,
  drawn: Drawn,
  F: AxisFrame | null,
): PartOfKind<"fixed"> {
  const { svg, anchor, shapes = [] } = drawn;
  const cloud = shapes.flatMap((shape) => sampleShape(shape));
  const marked = markupBox(svg);
  const hull = drawn.hull ?? hullOf(pointsAt(cloud, scene.P));
  const box = (marked ?? boxOf(hull)).map((edge, i) => edge + (i < 2 ? -0.5 : 0.5));
  return {
    ...part,
    kind: "fixed",
    svg,
    shapes: [...shapes],
    // Without a shape the anchor alone stands for it; a cloud without a point could not be ordered.
    samples: (cloud.length ? cloud : [anchor]).map((point) => localOf(part, point)),
    hints: F ? [F.a] : [],
    spec: {
      anchor: localOf(part, anchor),
      home: iso(anchor, scene.P),
      box,
      hull: hull.flat(),
      F: F && localFrame(part, F),
    },
  };
}

export function addFixed(scene: SceneRecord, options: FixedOptions): PartOfKind<"fixed"> {
  const part = newPart(scene, options, "fixed");
  mustBeGiven(whoIs(part), { svg: options.svg, anchor: options.anchor });
  const F = options.F ? frameFor(part, options.F) : null;
  if (F && !options.skipDetails) addDetails(scene.P, part, F);
  return addPart(scene, asFixed(scene, part, options, F));
}
