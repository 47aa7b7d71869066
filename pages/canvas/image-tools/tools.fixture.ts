/*
 * Starts the canvas fixture and installs gestures and the tool modules on it, so that tests can
 * work the panels through real clicks. The result adds a `press` helper and the image tool panel
 * to what the fixture returns.
 */
import { startCanvas } from "../generation/canvas.fixture";
import { installGestures } from "../gestures/gesture";
import { operationModules } from "../operations";
import { toolbarModules } from "../toolbar";
import { videoToolModules } from "../video-tools";
import { imageToolModules } from ".";
import { panoramaModules } from "./panorama";

/** A canvas with every tool of finished pictures and films, as the page has them. */
export async function startTools(gateway: Parameters<typeof startCanvas>[0] = {}) {
  const started = await startCanvas(gateway);
  const { canvas } = started;
  const modules = [
    ...panoramaModules,
    ...operationModules,
    ...toolbarModules,
    ...imageToolModules,
    ...videoToolModules,
  ];
  // Installed in sequence, with gestures ahead of all the modules.
  for (const install of [installGestures, ...modules]) install(canvas);
  // A selector that matches nothing throws here, so a missing button fails the test at once.
  const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
  return { ...started, press, panel: canvas.element("imageToolPanel") };
}
