// Describes a mechanism as groups and parts, and compiles it for the turning runtime.
export type { BuildReport, TurnBuild } from "./compiler/build";
export { pack, type VerifyData } from "./compiler/packing";
export { gjk, separate } from "./compiler/planes";
export { roundedPolygon } from "./compiler/prisms";
export type { TurnGroup, TurnPart, TurnRoute } from "./compiler/records";
export { sampleShape } from "./compiler/samples";
export { type TurnScene, turning } from "./compiler/scene";
