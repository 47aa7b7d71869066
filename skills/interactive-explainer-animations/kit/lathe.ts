// Vectors and frames, round parts on any axis, the marks on them, and routes.
export { scaleOf, viewOf } from "./geometry/camera";
export {
  type AxisFrame,
  angleToward,
  facingOf,
  frameAlong,
  frameOf,
  pointOf,
  radialOf,
  tangentOf,
} from "./geometry/frames";
export { bandOf, lightOf, toneOf } from "./geometry/light";
export { fadeOf } from "./geometry/numbers";
export { hullOf, runsOf } from "./geometry/polygons";
export { cut, fillet, pathLength, pointAlong, resample, tangentAlong } from "./geometry/polylines";
export { add3, cross3, dot3, len3, lerp3, mul3, sub3, unit3 } from "./geometry/vectors";
export { type Band, type Bands, bandsOf } from "./surface/bands";
export {
  type ArcOptions,
  arcOf,
  arcPoints,
  circleOf,
  dotsOf,
  type FadedLine,
  type RibOptions,
  ribsOf,
  rodOut,
  spiral,
  spokesOf,
} from "./surface/marks";
export {
  curveRuns,
  type Knot,
  type Meridian,
  type ProfileCurve,
  profileCurve,
  type Smooth,
  softOf,
} from "./surface/meridian";
export { silhouetteOf, silhouettePoints } from "./surface/outline";
export {
  bandOfProfile,
  disc,
  type LatheOptions,
  lathe,
  outlineOf,
  ringBand,
  solidOf,
} from "./surface/revolve";
export { prismOf, saddleOf, saddleStart, sphereOf, stadium } from "./surface/solids";
export { stepsFor } from "./surface/stage";
