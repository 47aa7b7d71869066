/*
 * Lists the quick cut's installers, the workspace before the agents' tool.
 */
import type { CanvasModule } from "../core/canvas";
import { installEditorTool } from "./operation";
import { installQuickCutWorkspace } from "./workspace";

export const quickCutModules: CanvasModule[] = [installQuickCutWorkspace, installEditorTool];
