// Cables, hoses and thin pipes.
export type { RingOptions } from "./geometry/ring-stations";
export { runsBetween as runsOf, type Stretch } from "./geometry/spans";
export {
  crossingsOf,
  type Radius,
  type TubeOptions,
  type TubePiece,
  tubePieces,
  tubeSvg,
} from "./tubes/pieces";
export { ringsSvg } from "./tubes/rings";
