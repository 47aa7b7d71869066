import type { CanvasApi } from "../canvas/api";

/** The canvas, as far as it is there: its script runs after the shell's. */
export const canvas = (): Partial<CanvasApi> | undefined => window.canvasDemo;

/** The gateway and the agent; nothing when the page runs outside the desktop application. */
export const miraboBridge = () => window.kelvoDesktop?.mirabo;
