/*
 * Creates the canvas, lets every module install itself, core modules first, and only then
 * publishes and starts its API.
 */
import { createCanvasApi } from "./api";
import { createCanvas } from "./core/canvas";
import { coreModules, fields, modules } from "./modules";

const canvas = createCanvas(fields);
for (const install of [...coreModules, ...modules]) install(canvas);

window.canvasDemo = createCanvasApi(canvas);
window.canvasDemo.init();
void window.canvasDemo.loadCatalog();
