// Holds what the turning runtime draws against the static kit's drawing of the same solids.
export { identity } from "./fidelity/prisms";
export { rounds } from "./fidelity/rounds";
export { tubes } from "./fidelity/tubes";
export type { FidelityResult } from "./fidelity/turned";
