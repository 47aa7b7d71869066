// Holds a figure against simple shapes that stand for what it draws: order of painting, clearances, supports.
export { type Bounds, boundsOf, type CameraBasis, cameraBasis, overlaps, screenBox } from "./audits/bounds";
export { type ClashEntry, clearances, worstOf } from "./audits/clearances";
export { type CoverageEntry, coverage, footprintOf, markupBox } from "./audits/coverage";
export { type CrowdingEntry, crowding } from "./audits/crowding";
export { BIG, sdf, segmentPoint } from "./audits/distance";
export { type AuditOptions, audit, auditOrExit } from "./audits/driver";
export {
  type ExplodePlan,
  type ExplodeState,
  explodeStates,
  keyAt,
  labelOf,
  offsetOf,
  prefixStates,
  reversalsOf,
  type SpringOptions,
  shareOf,
  springStates,
  uniformStates,
} from "./audits/explode";
export { type FoldEntry, folds, type SelfOverlap, selfOverlaps } from "./audits/folds";
export { looseEnds, seats, supports, terminals } from "./audits/holding";
export { mountsOf, samplesOf, type TipMount } from "./audits/mounts";
export { type AllowPair, excused, matches, type NamePattern } from "./audits/names";
export {
  type DepthCheck,
  type DepthEntry,
  depthOrder,
  orderKeys,
  type SettledOrder,
  settle,
} from "./audits/order";
export { type FrontRegion, type OverlapPair, type OverlapSet, overlapsOf } from "./audits/overlaps";
export { rayDepth } from "./audits/raster";
export {
  type AuditItem,
  type AuditRecorder,
  grounded,
  type ItemInput,
  type RouteOptions,
  type RouteRecord,
  recorder,
  sameRun,
} from "./audits/recorder";
export { type AuditResult, failures, report } from "./audits/report";
export { entriesOf, frontEntry, linksOf, slenderOf } from "./audits/screen";
export {
  type AuditShape,
  type BallShape,
  type BodyShape,
  type BoxShape,
  ball,
  body,
  box,
  cylinder,
  disc,
  extruded,
  FLOOR,
  lathe,
  moved,
  orientedBox,
  type PrismShape,
  prism,
  ring,
  type ShapeMeta,
  slab,
  slide,
  solid,
  type TubeShape,
  traced,
  tube,
} from "./audits/shapes";
export { seatedOn, solidClearances } from "./audits/solid-clearances";
export { surfaceOf, surfaceWithin } from "./audits/surface-points";
export { wobble } from "./audits/wobble";
