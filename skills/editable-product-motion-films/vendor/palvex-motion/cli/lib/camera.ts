// A film in a headless browser.
import { join } from "node:path";
import type { Browser } from "puppeteer-core";
import { callPage, loadDriver, openPage, withBrowser } from "../../../../../_shared/film/browser";
import { CommandError } from "../../../../../_shared/front";
import { listenFrom } from "../../../../../_shared/loopback";
import { startFlags } from "../../../../../_shared/programs";
import type { FilmFacts } from "../../runtime/contract";
import { findChrome } from "./chrome";
import { headingOf, readComposition } from "./composition";
import { FILM_PAGE, filmServer, type Project } from "./server";

/**
 * The film's facts together with a way to photograph it; `shoot` works only while withCamera's
 * callback runs.
 */
export interface Camera extends FilmFacts {
  shoot(t: number, type: "png" | "jpeg"): Promise<Buffer>;
}

async function openCamera(browser: Browser, address: string): Promise<Camera> {
  // Waits for either flag, so that a film that fails to start ends in its own message instead of a
  // timeout.
  const page = await openPage(browser, address, { ready: "window.__omReady || window.__omBootFailed" });
  const failure = await page.evaluate("window.__omBootFailed");
  if (failure) throw new CommandError(`the film did not start: ${failure}`);
  const facts = await callPage<FilmFacts>(page, "__omEngine.facts");
  return {
    ...facts,
    async shoot(t, type) {
      // Seek and screenshot share one page, so calls to `shoot` must not overlap: a second seek
      // would move the film before the first picture is taken.
      await callPage(page, "__omEngine.seek", t);
      // `quality` is passed for JPEG alone, as Puppeteer refuses it for PNG.
      return Buffer.from(await page.screenshot({ type, ...(type === "jpeg" && { quality: 95 }) }));
    },
  };
}

/**
 * Lends a camera to `work` and gives back its result. Browser and driver are checked before the
 * server starts, and a missing one ends with code 2.
 */
export async function withCamera<Result>(
  project: Project,
  work: (camera: Camera) => Promise<Result>,
): Promise<Result> {
  const executable = findChrome();
  if (!executable) throw new CommandError("Chrome, Edge or Chromium not found; set OM_CHROME", 2);
  const driverFile = join(project.engine, "cli/lib/browser-driver.mjs");
  const driver = await loadDriver(driverFile);
  if (!driver) throw new CommandError(`${driverFile} is missing`, 2);
  // The film's scripts may measure the window while they load.
  const { width, height } = headingOf(project.root, readComposition(project.root));
  // Wraps the driver so that the window has the film's size from launch on, before the page opens.
  // The viewport comes after the spread and so overrides one set by the caller.
  const sized: typeof driver = {
    launch: (options) => driver.launch({ ...options, defaultViewport: { width, height } }),
  };
  const server = filmServer(project, {});
  const address = (await listenFrom(server)) + FILM_PAGE;
  try {
    // The fixed sRGB profile keeps colours from depending on the machine's display.
    const flags = [...startFlags(), "--force-color-profile=srgb", "--enable-unsafe-swiftshader"];
    return await withBrowser(sized, { executable, flags }, async (browser) =>
      work(await openCamera(browser, address)),
    );
  } finally {
    // close alone would wait for connections that the browser kept open, and those could hold the
    // process; the second call ends them, also when `work` has thrown.
    server.close().closeAllConnections();
  }
}
