import "./members";
import type { CanvasModule } from "../core/canvas";
import { installPlannerCopies } from "./copies";
import { installLongVideos } from "./long";
import { installMasters } from "./masters";
import { installStitchProgress } from "./stitch-progress";
import { installStoryboards } from "./storyboards";
import { installWorkbench } from "./workbench";

/** What turns a film or an idea into a group of shots, and drives that group. */
export const plannerModules: CanvasModule[] = [
  installPlannerCopies,
  installMasters,
  installLongVideos,
  installStitchProgress,
  installStoryboards,
  installWorkbench,
];
