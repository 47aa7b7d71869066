import type { CanvasModule } from "../core/canvas";
import { installAngleTool } from "./camera/angle-tool";
import { installRelightTool } from "./camera/relight-tool";
import { installChosenPicture } from "./chosen";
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
import { installToolInput } from "./panel/input";
import { installToolPanel } from "./panel/panel";
import { installNineGridTool } from "./sheets/nine-grid";
import { installSixViewTool } from "./sheets/six-view";
import { installImageToolbar } from "./toolbar/toolbar";
import { installImageToolTable } from "./tools";

/** The tools of finished pictures. Each adds itself; a new one is one more line here. */
export const imageToolModules: CanvasModule[] = [
  installImageToolTable,
  installChosenPicture,
  installBeside,
  installToolModels,
  installToolRun,
  installToolPanel,
  installToolInput,
  installImageToolbar,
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
