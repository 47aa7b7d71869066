/*
 * Times single frames of the watercolor studio in a real browser and sets two painted loops beside
 * one that paints nothing. The page is opened once and then asked, for each moment and each loop,
 * to select the loop and render the frame.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { launch } from "puppeteer-core";
import { callPage, openPage, withBrowser } from "../../skills/_shared/film/browser";
import { chromeFor, launchFlags } from "../../skills/watercolor-ink-animation/renderer/tools";
import { type Row, timed, usual } from "./rows";

const STUDIO = "dist/skills/watercolor-ink-animation/template/studio.html";

export const measureWatercolor = (): Promise<Row[]> =>
  withBrowser({ launch }, { executable: chromeFor(undefined), flags: launchFlags({}) }, async (browser) => {
    const page = await openPage(browser, `${pathToFileURL(resolve(STUDIO))}?render`, { ready: "ready" });
    // Adds a loop under the name that times uses below. Its frames cost all that a frame costs
    // apart from the painting.
    await page.evaluate("LOOPS.unpainted = () => {}");
    const times: Record<string, number[]> = { demo: [], emotions: [], unpainted: [] };
    // Twelve moments from 0.6 to 9.4, so the lower quartile is index 12 >> 2 = 3. Selecting the
    // loop stays outside the timed call.
    for (let t = 0.6; t < 10; t += 0.8) {
      for (const [loop, taken] of Object.entries(times)) {
        await callPage(page, "selectLoop", loop);
        taken.push(await timed(() => callPage(page, "renderAt", t, "image/jpeg", 0.94)));
      }
    }
    const beside = usual(times.unpainted);
    return [
      {
        name: "watercolor: a frame of the demo, beside bare paper",
        value: usual(times.demo),
        beside,
        unit: "ms",
      },
      {
        name: "watercolor: a frame of 31 mascots, beside bare paper",
        value: usual(times.emotions),
        beside,
        unit: "ms",
      },
    ];
  });
