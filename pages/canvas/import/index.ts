import type { Canvas } from "../core/canvas";
import { installFileDrop } from "./drop";
import { installMediaExport } from "./export";
import { installImport } from "./import";
import { installLivePhotoHover } from "./live-photo";
import { installFilePicker } from "./picker";
import { installReferencePicker } from "./references";

/** How files come onto the canvas and leave it. */
export const importModules: ((canvas: Canvas) => void)[] = [
  installImport,
  installFilePicker,
  installReferencePicker,
  installFileDrop,
  installMediaExport,
  installLivePhotoHover,
];
