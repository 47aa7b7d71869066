/*
 * Opens the project's studio.html in a browser page and wraps it in an object that holds the
 * film's facts and draws its pictures. A loop has to be selected before the facts are read,
 * because the length depends on it. Pictures come back from the page as data URLs; single frames
 * are decoded to bytes here, while a sheet is handed on with its timings.
 */
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { Browser } from "puppeteer-core";
import { bytesOfDataUrl, callPage, openPage } from "../../_shared/film/browser";
import { CommandError } from "../../_shared/front";

export const STUDIO = "studio.html";

/**
 * The shape that FACTS answers. The cast in openStudio hides a mismatch from the compiler, so
 * change both together.
 */
interface Facts {
  length: number;
  audio?: string;
  starts: number[];
}

/**
 * Source text that runs inside the page, where these names exist. typeof keeps a page without
 * SHOTS from throwing.
 */
const FACTS = `({
  length: LOOP ? LOOP.len : DUR,
  audio: PROJECT.audio,
  starts: typeof SHOTS === "undefined" ? [] : SHOTS.map(([start]) => start),
})`;

export async function openStudio(browser: Browser, loop: string | undefined, tag = "") {
  // The query is added after the conversion, which would escape a "?" in a path.
  const address = `${pathToFileURL(resolve(STUDIO))}?render`;
  const page = await openPage(browser, address, { ready: "ready", tag, strict: true });
  if (loop && !(await callPage<boolean>(page, "selectLoop", loop)))
    throw new CommandError(`no loop named "${loop}"`);
  const facts = (await page.evaluate(FACTS)) as Facts;
  // Written as a negation so that NaN and a missing length are refused as well.
  if (!(facts.length > 0))
    throw new CommandError(`error: ${loop ? "the loop's len" : "PROJECT.duration"} must be a number above 0`);
  const frame = async (...args: unknown[]) => bytesOfDataUrl(await callPage(page, "renderAt", ...args));
  return {
    ...facts,
    png: (t: number) => frame(t, "image/png"),
    jpeg: (t: number, quality: number) => frame(t, "image/jpeg", quality),
    sheet: (...args: unknown[]) => callPage<{ url: string; ms: number[] }>(page, "renderSheet", ...args),
    gpuInfo: () => callPage<string>(page, "gpuInfo"),
    close: () => page.close(),
  };
}

export type OpenStudio = (tag?: string) => ReturnType<typeof openStudio>;
/** A mode reads its options first, so that a wrong one costs no browser; what it answers does the work. */
export type PageWork = (open: OpenStudio) => Promise<void>;
