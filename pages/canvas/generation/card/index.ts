import type { CanvasModule } from "../../core/canvas";
import { installCardActions } from "./actions";
import { installAudioSheet } from "./audio-sheet";
import { installCardControls } from "./controls";
import { installDuration } from "./duration";
import { installVideoGuard } from "./guard";
import { installImageSheet } from "./image-sheet";
import { installCardKeys } from "./keys";
import { installModelMenu } from "./model-menu";
import { installCardPlacement } from "./overlay";
import { installCardPanel } from "./panel";
import { installPrompt } from "./prompt";
import { installReferenceRemoval } from "./removal";
import { installSlots } from "./slots";
import { installVideoSheet } from "./video-sheet";

/** The card under a selected picture, film or sound, in which the user says what it shall become. */
export const cardModules: CanvasModule[] = [
  installCardControls,
  installCardPanel,
  installPrompt,
  installCardKeys,
  installCardActions,
  installReferenceRemoval,
  installModelMenu,
  installImageSheet,
  installVideoSheet,
  installAudioSheet,
  installDuration,
  installSlots,
  installVideoGuard,
  installCardPlacement,
];
