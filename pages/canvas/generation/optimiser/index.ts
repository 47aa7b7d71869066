import type { CanvasModule } from "../../core/canvas";
import { installOptimizeButton } from "./button";
import { installOptimizeMenu } from "./menu";
import { installOptimizeRuns } from "./run";

/** Has the prompt of a picture or a film rewritten by a language model. */
export const optimiserModules: CanvasModule[] = [
  installOptimizeRuns,
  installOptimizeButton,
  installOptimizeMenu,
];
