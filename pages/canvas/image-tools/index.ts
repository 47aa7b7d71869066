import type { CanvasModule } from "../core/canvas";
import { installAngleTool } from "./camera/angle-tool";
import { installRelightTool } from "./camera/relight-tool";
import { installBeside } from "./derived/beside";
import { installCropTool } from "./derived/crop";
import { installEnlargeTool } from "./derived/enlarge";
import { installToolModels } from "./derived/models";
import { installRotateTool } from "./derived/rotate";
import { installToolRun } from "./derived/run";
import { installWishTools } from "./derived/wishes";
import { drawTools } from "./draw";
import { layerTools } from "./layers";
import { lookTools } from "./looks";
import { installNineGridTool } from "./sheets/nine-grid";
import { installSixViewTool } from "./sheets/six-view";

/** The tools of finished pictures. Each adds itself; a new one is one more line here. */
export const imageToolModules: CanvasModule[] = [
  installBeside,
  installToolModels,
  installToolRun,
  installCropTool,
  installRotateTool,
  installEnlargeTool,
  installWishTools,
  ...drawTools,
  ...layerTools,
  ...lookTools,
  installAngleTool,
  installRelightTool,
  installSixViewTool,
  installNineGridTool,
];
