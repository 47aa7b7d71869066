import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { expect, vi } from "vitest";
import type { KelvoDesktop } from "../../common/channels";
import type { Program } from "./rig";

const at = (top: number, markup: string) =>
  `<div style="position:absolute;left:0;top:${top}px">${markup}</div>`;
const BIG = 'style="display:block;box-sizing:border-box;width:200px;height:40px"';

/** Its controls lie 50 pixels apart, from the upper left corner down. */
const DESK = `<title>书桌</title><body style="margin:0;height:6000px;background:linear-gradient(#fff,#36c)">
  ${at(0, `<input type="search" ${BIG} oninput="event.isComposing || tell('input', value)" onkeydown="event.key == 'Enter' && tell('enter', value)">`)}
  ${at(50, `<button ${BIG} onclick="tell('click', 'red'); document.body.style.background = 'red'">变红</button>`)}
  ${at(100, `<a ${BIG} href="/second" target="_blank">第二个页面</a>`)}
  ${at(150, `<a ${BIG} href="weird://open">打开应用</a>`)}
  ${at(200, `<button ${BIG} onclick="tell('confirm', confirm('真的吗'))">问一问</button>`)}
  ${at(250, `<input type="file" ${BIG} onchange="tell('file', files[0].name)">`)}
  ${at(300, `<a ${BIG} href="/picture" download>下载</a>`)}
  ${at(350, `<img src="/moved" alt="<b>海边</b>"><img src="/picture?small" width="0" height="0" srcset="/dot">`)}
  <script>
    const tell = (what, value) => fetch("/tell?" + new URLSearchParams({ [what]: value }));
    addEventListener("scrollend", () => tell("scroll", scrollY));
  </script>`;

export const DESK_PLACES = { field: 20, red: 70, popup: 120, app: 170, ask: 220, file: 270, download: 320 };

export type WebSite = Awaited<ReturnType<typeof startWebSite>>;

/** A stranger's site, which notes what its page tells it. */
export async function startWebSite() {
  const square = (size: number) =>
    sharp({ create: { width: size, height: size, channels: 3, background: "#3a7" } })
      .png()
      .toBuffer();
  const [picture, dot] = await Promise.all([square(160), square(8)]);
  const told: string[] = [];
  const visits: { path: string; headers: IncomingHttpHeaders }[] = [];
  const server = createServer(({ url = "", headers }, response) => {
    const { pathname: path, searchParams } = new URL(url, "http://site");
    const html = (body: string, more = {}) =>
      response
        .writeHead(200, { "content-type": "text/html; charset=utf-8", ...more })
        .end(`<!doctype html>${body}`);
    visits.push({ path, headers });
    const isOwnVisitor = headers.cookie?.includes("visitor=1") && headers.referer?.startsWith(origin);
    if (path === "/tell") {
      for (const [what, value] of searchParams) told.push(`${what} ${value}`);
      response.end();
    } else if (path === "/") html(DESK, { "set-cookie": "visitor=1; Path=/" });
    else if (path === "/moved") response.writeHead(302, { location: "/picture" }).end();
    else if (path === "/away") response.writeHead(302, { location: searchParams.get("to")! }).end();
    else if (path === "/picture" && isOwnVisitor) response.end(picture);
    else if (path === "/dot") response.end(dot);
    else if (path === "/declared") response.writeHead(200, { "content-length": 60 * 1024 ** 2 }).write("x");
    else if (path === "/endless") response.write(Buffer.alloc(51 * 1024 ** 2));
    else html(`<title>${path}</title>请先登录`);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    ...{ origin, told, visits, picture },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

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

export const toastSays = (page: Page, text: string) =>
  page.waitForFunction(
    (text) => document.querySelector(".toast")?.textContent?.includes(text),
    { timeout: 90_000 },
    text,
  );

/** Waits until the pane shows a loaded page whose address has these words. */
export async function paneShows(page: Page, address: string) {
  const loaded = { isLoading: false, activeUrl: expect.stringContaining(address) };
  await vi.waitFor(async () => expect(await stateOf(page)).toMatchObject(loaded), 60_000);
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
  await vi.waitFor(async () => expect((await stateOf(page)).activeUrl).not.toContain("/login"), 60_000);
}

/** A space's browser writes into the data folder until it has ended. */
export async function leave(program?: Program) {
  await program?.quit();
  await program?.dispose();
}
