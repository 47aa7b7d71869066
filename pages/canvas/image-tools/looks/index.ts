import type { CanvasModule } from "../../core/canvas";
import { installLiveTool } from "./live";
import { installPromptView } from "./prompt-view";
import { installRealismTool } from "./realism";

/** Tools that look at a picture closely, or let it look taken. */
export const lookTools: CanvasModule[] = [installRealismTool, installPromptView, installLiveTool];
