import type { CanvasModule } from "../core/canvas";
import { installChosenPicture } from "./chosen";
import { installToolInput } from "./panel/input";
import { installToolPanel } from "./panel/panel";
import { installImageToolbar } from "./toolbar";
import { installImageToolTable } from "./tools";

/** The toolbar of a finished picture or film, and the frame of its tools' panels. It has no tool of its own. */
export const toolbarModules: CanvasModule[] = [
  installImageToolTable,
  installChosenPicture,
  installToolPanel,
  installToolInput,
  installImageToolbar,
];
