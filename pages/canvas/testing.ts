import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type Canvas, type CanvasModule, createCanvas } from "./core/canvas";
import { coreModules } from "./modules";

/**
 * A canvas with its core and basic node kinds over the real markup, for module tests (they run with
 * `// @vitest-environment happy-dom`). `toasts` gathers what the user would read.
 */
export function testCanvas(...modules: CanvasModule[]): { canvas: Canvas; toasts: string[] } {
  document.body.innerHTML = readFileSync(join(import.meta.dirname, "markup.html"), "utf8");
  const toasts: string[] = [];
  window.replica = { showToast: (message: string) => void toasts.push(message) } as never;
  const canvas = createCanvas();
  for (const install of [...coreModules, ...modules]) install(canvas);
  return { canvas, toasts };
}
