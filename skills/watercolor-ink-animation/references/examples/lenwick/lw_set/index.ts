// The one world of the film: a station below a hill town in three lights, its cast, its props and its screen devices.
// This file only defines. Load it before lw_shots.js.
export * from "./cast";
export * from "./devices";
export * from "./looks";
export * from "./props";
export * from "./scenery";
export * from "./train";
