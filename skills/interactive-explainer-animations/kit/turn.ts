// The turning runtime for pages whose live layers all stay SVG; also the one that build scripts load.
import { runtimeOf } from "./turning/runtime";

export const TURN = runtimeOf({ svgOnly: true });
export const TURN_CSS = TURN.css();
