import type { CanvasModule } from "../../core/canvas";
import { installAnnotateTool } from "./annotate/annotate";
import { installEraseTool } from "./erase";
import { installWatermarkTool } from "./watermark";

/** Tools by which the user draws on a picture. */
export const drawTools: CanvasModule[] = [installAnnotateTool, installEraseTool, installWatermarkTool];
