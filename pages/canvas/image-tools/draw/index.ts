import type { CanvasModule } from "../../core/canvas";
import { installAnnotateTool } from "./annotate/annotate";

/** Tools by which the user draws on a picture. */
export const drawTools: CanvasModule[] = [installAnnotateTool];
