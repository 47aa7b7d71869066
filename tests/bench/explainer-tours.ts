/*
 * Measures the frame time of a built page while its tour runs, and again on the same page once the
 * tour has ended. The difference is what the tour costs, as page and browser stay the same. Each
 * scene gets its own page in one shared browser.
 */
import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { launchBrowser } from "../support/rig";
import { type Row, usual } from "./rows";

const SKILL = new URL("../skills/interactive-explainer-animations/", import.meta.url);
const TOURS = [
  { script: "build.mjs", page: "turning-dial.html", name: "the dial" },
  { script: "stress.mjs", page: "turning-stress.html", name: "the stress scene" },
];

/** Without a GPU the shaders would be all that is measured. */
const NO_WEBGL = "HTMLCanvasElement.prototype.getContext = () => null";
/** In pairs, because a slow tour leaves out every other frame. */
const FRAME_TIMES = `(async () => {
  const times = [];
  for (let last = await new Promise(requestAnimationFrame); times.length < 40; ) {
    await new Promise(requestAnimationFrame);
    const now = await new Promise(requestAnimationFrame);
    times.push((now - last) / 2);
    last = now;
  }
  return times;
})()`;

export async function measureExplainerTours(): Promise<Row[]> {
  const root = mkdtempSync(join(tmpdir(), "kelvo-tours-"));
  const browser = await launchBrowser();
  try {
    // The build scripts run inside this copy, so the pages they write go away with the folder and
    // the skill stays as it was.
    cpSync(SKILL, root, { recursive: true });
    const folder = join(root, "examples/turning-dial");
    const rows: Row[] = [];
    for (const { script, page: file, name } of TOURS) {
      execFileSync(process.execPath, [join(folder, script)]);
      const page = await browser.newPage();
      // Has to be set before the page loads, or its scripts could get a context first. It answers
      // null for every kind of context, 2D included.
      await page.evaluateOnNewDocument(NO_WEBGL);
      await page.goto(pathToFileURL(join(folder, file)).href);
      // Forty pairs, so about 80 frames: a pair that takes 40 ms counts as 20 a frame.
      const frame = async () => usual((await page.evaluate(FRAME_TIMES)) as number[]);
      const value = await frame();
      // Any call of a checking tool ends the tour.
      await page.evaluate("__isoTurn.stats()");
      rows.push({ name: `explainer: a frame while ${name} tours`, value, beside: await frame(), unit: "ms" });
      await page.close();
    }
    return rows;
  } finally {
    await browser.close();
    rmSync(root, { recursive: true, force: true });
  }
}
