import type { Page } from "puppeteer-core";
import { expect, vi } from "vitest";
import type { KelvoDesktop } from "../../common/channels";
import type { Program } from "./rig";

/** The page's `browser` group, from outside. */
export const browserOf = (page: Page) =>
  new Proxy({} as Record<keyof KelvoDesktop["browser"], (request?: unknown) => Promise<any>>, {
    get: (_, name) => (request: unknown) =>
      page.evaluate(
        (name, request) => (window.kelvoDesktop!.browser as any)[name](request),
        String(name),
        request,
      ),
  });

export const stateOf = async (page: Page) => (await browserOf(page).state()).data;

/** Waits until the pane shows a loaded page whose address has these words. */
export async function paneShows(page: Page, address: string) {
  const loaded = { isLoading: false, activeUrl: expect.stringContaining(address) };
  await vi.waitFor(async () => expect(await stateOf(page)).toMatchObject(loaded));
  await page.waitForSelector("#browserBody > canvas:not([hidden])");
}

/** A click at a place of the shown web page. */
export async function clickWeb(page: Page, x: number, y: number, surface = "#browserBody") {
  const box = (await (await page.waitForSelector(`${surface} canvas:not([hidden])`))!.boundingBox())!;
  await page.mouse.click(box.x + x, box.y + y);
}

/** Where the practice sites have their sign-in button. */
export const SIGN_IN_BUTTON = [70, 172] as const;

/** Signs the active space in at a practice site, by hand. */
export async function signInAt(page: Page, platform: string) {
  await browserOf(page).openPlatformLogin({ platform });
  await paneShows(page, `${platform}.localhost`);
  expect((await stateOf(page)).activeUrl).toContain("/login");
  await clickWeb(page, ...SIGN_IN_BUTTON);
  await vi.waitFor(async () => expect((await stateOf(page)).activeUrl).not.toContain("/login"));
}

/** A space's browser writes into the data folder until it has ended. */
export async function leave(program?: Program) {
  await program?.quit();
  await program?.dispose();
}
