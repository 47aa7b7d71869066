/*
 * Gathers the installers that together give a canvas its panoramas, from drawing and the node kind
 * to looking around and the full view.
 */
import type { CanvasModule } from "../../core/canvas";
import { installPanoramaActions } from "./actions";
import { installFullViews } from "./full-view";
import { installPanoramaLooking } from "./looking";
import { installPanoramaNodes } from "./node";
import { installPanoramaPainter } from "./painter";
import { installPanoramaViewer } from "./viewer";

export const panoramaModules: CanvasModule[] = [
  installPanoramaPainter,
  installPanoramaNodes,
  installPanoramaViewer,
  installPanoramaLooking,
  installFullViews,
  installPanoramaActions,
];
