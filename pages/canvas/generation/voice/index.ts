import type { CanvasModule } from "../../core/canvas";
import { installVoiceCloning } from "./clone";
import { installRecorder } from "./recorder";
import { installRecordingReview } from "./review";

/** Recording on the card of a speech node, and voices made out of recordings. */
export const voiceModules: CanvasModule[] = [installRecorder, installRecordingReview, installVoiceCloning];
