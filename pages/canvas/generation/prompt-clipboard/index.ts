import type { CanvasModule } from "../../core/canvas";
import { installPromptCopy } from "./copy";
import { installPromptPaste } from "./paste";

/** Prompts travel with their pictures, between projects and to other programs. */
export const promptClipboardModules: CanvasModule[] = [installPromptCopy, installPromptPaste];
