import type { CanvasModule } from "../../core/canvas";
import { installCutOutTool } from "./cut-out";
import { installLayerTool } from "./layers";

/** Tools that take a picture apart. */
export const layerTools: CanvasModule[] = [installCutOutTool, installLayerTool];
