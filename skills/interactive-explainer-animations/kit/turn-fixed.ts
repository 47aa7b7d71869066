// The full turning runtime: it can leave live layers to the canvas painter.
import { runtimeOf } from "./turning/runtime";

export const TURN = runtimeOf({ svgOnly: false });
export const TURN_CSS = TURN.css();
