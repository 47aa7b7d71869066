import type { CanvasApi } from "../canvas/api";

/** The canvas; nothing until its script has run, which comes after the shell's. */
export const canvas = (): CanvasApi | undefined => window.canvasDemo;

/** The gateway and the agent; nothing when the page runs outside the desktop application. */
export const miraboBridge = () => window.kelvoDesktop?.mirabo;
