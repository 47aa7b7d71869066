import { pathToFileURL } from "node:url";
import type { Browser, Page } from "puppeteer-core";
import { isFile } from "../files";
import { messageOf } from "../front";

export type Driver = typeof import("./browser-driver");

/** The built `browser-driver`; undefined when that file is not there. */
export const loadDriver = async (file: string): Promise<Driver | undefined> =>
  isFile(file) ? import(pathToFileURL(file).href) : undefined;

/** Runs `work` in a headless browser, which is closed however that ends. */
export async function withBrowser<Result>(
  driver: Driver,
  { executable, flags }: { executable: string; flags: string[] },
  work: (browser: Browser) => Promise<Result>,
): Promise<Result> {
  // Over a port the browser would outlive a killed script; a closed pipe ends it.
  const browser = await driver.launch({
    executablePath: executable,
    args: flags,
    headless: true,
    pipe: true,
    protocolTimeout: 0,
  });
  try {
    return await work(browser);
  } finally {
    await browser.close().catch(() => {});
  }
}

/**
 * A page that has loaded and whose expression `ready` holds. Its complaints are printed, marked with `tag`.
 * With `strict`, a script that is missing or throws while loading fails it: its shots would silently be left out.
 */
export async function openPage(
  browser: Browser,
  address: string,
  { ready, tag = "", strict }: { ready: string; tag?: string; strict?: boolean },
): Promise<Page> {
  const page = await browser.newPage();
  page.on("console", (message) => {
    // Reading a frame back is the job, and no cause for a warning.
    if (message.text().includes("GPU stall due to ReadPixels")) return;
    if (["error", "warn"].includes(message.type())) console.log(`[page${tag}]`, message.text());
  });
  const faults: string[] = [];
  page.on("pageerror", (error) => {
    console.log(`[page error${tag}]`, messageOf(error));
    faults.push(messageOf(error));
  });
  page.on("requestfailed", (request) => {
    if (request.resourceType() === "script") faults.push(`${request.url()} is missing`);
  });
  await page.goto(address, { waitUntil: "networkidle0", timeout: 180_000 });
  if (strict && faults.length > 0) throw new Error(`the page did not load: ${faults[0]}`);
  // A page in the background gets no animation frames, by which the driver would poll.
  await page.waitForFunction(ready, { timeout: 60_000, polling: 50 });
  return page;
}

/** Calls a function of the page by its bare name: what a script declares with `const` is not on `window`. */
export const callPage = <Answer>(page: Page, name: string, ...args: unknown[]) =>
  page.evaluate(`${name}(...${JSON.stringify(args)})`) as Promise<Answer>;

export const bytesOfDataUrl = (url: string) => Buffer.from(url.slice(url.indexOf(",") + 1), "base64");
