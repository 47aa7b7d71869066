// A project's page in a headless browser.
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { Page } from "puppeteer-core";
import { bytesOfDataUrl, callPage, loadDriver, openPage, withBrowser } from "../../_shared/film/browser";
import { CommandError } from "../../_shared/front";
import { findBrowser, startFlags } from "../../_shared/programs";

/** The page reads its files from the disk, and draws its 3-D layer also where there is no GPU. */
export const FILM_FLAGS = ["--allow-file-access-from-files", "--enable-unsafe-swiftshader"];

export const grab = async (page: Page, t: number, quality = 0.93) =>
  bytesOfDataUrl(await callPage(page, "grabFrame", t, quality));

/** `work` opens as many pages as it needs. */
export async function withFilm(
  root: string,
  query: string,
  work: (open: () => Promise<Page>) => Promise<void>,
): Promise<void> {
  const executable = findBrowser();
  if (!executable) throw new CommandError("Chrome, Edge or Chromium not found; set CHROME_PATH", 2);
  const driverFile = fileURLToPath(new URL("../vendor/browser-driver.mjs", import.meta.url));
  const driver = await loadDriver(driverFile);
  if (!driver) throw new CommandError(`${driverFile} is missing`, 2);
  const address = `${pathToFileURL(join(root, "src/index.html"))}?${query}`;
  await withBrowser(driver, { executable, flags: [...startFlags(), ...FILM_FLAGS] }, (browser) =>
    work(async () => {
      const page = await openPage(browser, address, { ready: "window.filmReady || window.filmFailed" });
      const failure = await page.evaluate("window.filmFailed");
      if (failure) throw new CommandError(`the film did not load: ${failure}`);
      return page;
    }),
  );
}
