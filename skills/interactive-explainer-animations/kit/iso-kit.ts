// The camera, upright solids, texture lines, and the markup of figures and pages.
export {
  AZIMUTH,
  cameraOf,
  depthOf,
  ELEVATION,
  iso,
  type Projection,
  pointsAt,
  towardViewer,
} from "./geometry/camera";
export { joinPaths, pathOf, type SolidPaths } from "./geometry/path-text";
export type { Flat, Plane, Point3 } from "./geometry/vectors";
export {
  coil,
  knurl,
  radialTicks,
  ringSeam,
  sideArc,
  sideRing,
  sideSeam,
  sideTicks,
  type Ticks,
  topTicks,
} from "./iso/details";
export {
  dotsSvg,
  type Faded,
  type FigureOptions,
  faceTextSvg,
  fadedSvg,
  figureSvg,
  groupSvg,
  lineSvg,
  solidSvg,
  wireSvg,
} from "./iso/emitters";
export { cylinder, type ExtrudeOptions, extrude, haloOf, SHADES, slabOf } from "./iso/extrude";
export { type FadeLineStyle, fadeLineSvg } from "./iso/fade-line";
export {
  axisVector,
  type FitOptions,
  fitProjection,
  holdStill,
  lineOnTop,
  onTop,
  rise,
  screenRise,
  segment,
  sideMatrix,
  topMatrix,
  translateAlong,
} from "./iso/placing";
export {
  boxCorners,
  circleRing,
  corners,
  dotGrid,
  insetPlan,
  type Plan,
  planOutline,
  ring,
  ringOf,
  roundedPlan,
} from "./iso/plans";
export {
  type KeyMark,
  type LegendKey,
  type PageOptions,
  type PlateOptions,
  pageHtml,
  plateHtml,
} from "./iso/plate";
export type { Dot, LineStyle, LineTone, SolidStyle, Theme, Tone, WireStyle } from "./iso/styles";
export { ISO_CSS } from "./iso/theme";
