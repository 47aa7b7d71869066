import type { CanvasModule } from "./core/canvas";
import { installDrawing } from "./core/draw";
import { installEdges } from "./core/edges";
import { installHistory } from "./core/history";
import { installLookups } from "./core/lookups";
import { installMediaSize } from "./core/media-size";
import { installModel } from "./core/model";
import { installWash } from "./core/wash";
import { installGroupGeometry } from "./groups/geometry";
import { installLabelNodes } from "./nodes/label";
import { installMediaNodes } from "./nodes/media";
import { installTableNodes } from "./nodes/table";
import { installTextNodes } from "./nodes/text";
import { installBackgroundProjects } from "./project/background";
import { installProjectDocument } from "./project/document";
import { installProjectNames } from "./project/names";
import { installOpening } from "./project/opening";
import { installOrphanCheck } from "./project/orphans";
import { installSaving } from "./project/saving";
import { installSwitching } from "./project/switching";
import { installAddMenu } from "./view/add-menu";
import { installView } from "./view/view";

/** What every canvas needs, also one in a module's test. */
export const coreModules: CanvasModule[] = [
  installLookups,
  installHistory,
  installMediaSize,
  installModel,
  installEdges,
  installWash,
  installDrawing,
  installView,
  installAddMenu,
  installGroupGeometry,
  installMediaNodes,
  installTextNodes,
  installTableNodes,
  installLabelNodes,
  // The life of a project
  installProjectNames,
  installProjectDocument,
  installSaving,
  installBackgroundProjects,
  installOpening,
  installSwitching,
];

/** The rest of the canvas, in the order in which it is installed. A new subsystem adds its line here. */
export const modules: CanvasModule[] = [installOrphanCheck];
