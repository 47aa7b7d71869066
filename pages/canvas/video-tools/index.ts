import type { CanvasModule } from "../core/canvas";
import { installVideoBusy } from "./busy";
import { installVideoJobs } from "./jobs";
import { installLookTools } from "./looks";
import { installPieceTools } from "./pieces";
import { installFilmPlaying } from "./playing";
import { installRatioTool } from "./ratio";
import { installReversePromptTool } from "./reverse/tool";
import { installRecreationChatTool } from "./to-chat";
import { installWhiteModelTool } from "./white-model";

/** The tools of finished films. They stand on the toolbar of the pictures' tools; a new one is one more line here. */
export const videoToolModules: CanvasModule[] = [
  installVideoBusy,
  installVideoJobs,
  installFilmPlaying,
  installPieceTools,
  installRatioTool,
  installLookTools,
  installWhiteModelTool,
  installReversePromptTool,
  installRecreationChatTool,
];
