// Walks a built turning scene through its motions and names each wrong order, collision and jump.
export type { OrbitFamily } from "./orbit/families";
export { type OrbitOptions, orbit } from "./orbit/orbit";
export { eventsOf, posed } from "./orbit/posing";
export { orbitFailures, orbitOrExit, orbitReport } from "./orbit/report";
export { ORBIT_CHECKS, ORBIT_LINES, type OrbitResult } from "./orbit/result";
