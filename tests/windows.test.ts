/*
 * Opens real browser windows through a host and checks what their pages may do, when they close or
 * reload, what the clipboard carries and how a crashed page returns. One host with two origins
 * serves all tests, and pages report to it over the "saved" channel into one shared list. A test
 * opens a window through the host, then takes hold of the same page over a second connection. That
 * connection is made on first need and has to be dropped whenever the browser ends with its last
 * window.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page, Target } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Host, PageWindow } from "../host";
import { findBrowser } from "../host/browser/find";
import { removeFolder } from "./support/folders";
import { startBareHost } from "./support/host";
import { PATIENCE } from "./support/limits";
import { openBrowser, openScreen } from "./support/screen";

/** Real windows need a screen; where the system has none that a test can open, this file is skipped. */
const screen = await openScreen();
if (!screen) console.log("No Xvfb here: real windows are not tested");
const withScreen = test.skipIf(!screen);

/**
 * The title doubles as the page's state. Before closing, the page sends it to the host, so a test
 * can set a title and later find it in `received`; a fresh load sets it back to "Test".
 */
const PAGE = `<!doctype html><html><head><title>Test</title></head><body><input type="file"><script>
  hostWire.beforeClose(() => hostWire.call("saved", document.title));
</script></body></html>`;

let folder: string;
let host: Host;
/**
 * Outlives a single test. Whoever closes the last window has to clear it, or the next `pageOf`
 * would use a connection to a browser that has ended.
 */
let looking: Browser | undefined;
let connect: () => Promise<Browser>;
const received: string[] = [];
const size = { title: "Test", width: 800, height: 600 };
const until = (condition: () => unknown) => expect.poll(async () => Boolean(await condition())).toBe(true);

/** The page of a window, as a person sees it. */
async function pageOf(window: PageWindow): Promise<Page> {
  // Only once the host lists a page is there surely a running browser to connect to.
  await until(() => window.pages().length > 0);
  looking ??= await connect();
  // Comparing the end of the address keeps ids apart when one begins another: `window=12` does not
  // end with `window=1`.
  const isShown = (one: Target) => one.url().endsWith(`window=${window.id}`);
  const page = (await (await looking.waitForTarget(isShown, { timeout: PATIENCE })).page())!;
  page.setDefaultTimeout(PATIENCE);
  return page;
}

beforeAll(async () => {
  if (!screen) return;
  // Set before the host starts, so that the processes it starts can inherit the screen.
  process.env.DISPLAY = screen.display;
  folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  const browser = openBrowser(
    findBrowser(process.env.KELVO_BROWSER) ?? "",
    folder,
    join(folder, "host", "browser"),
  );
  connect = browser.connect;
  host = await startBareHost({ dataDir: folder, browser: browser.script, headless: false });
  const html = { headers: { "content-type": "text/html; charset=utf-8" } };
  for (const origin of ["main", "second"]) {
    host.server.handleOrigin(origin, () => new Response(PAGE, html));
    // Both origins write into the same list, so an entry does not tell which window sent it.
    // `void` keeps the new length of the array from becoming the reply.
    host.channels.handle(origin, "saved", (text) => void received.push(text));
  }
});
// The folder goes last, since host and browser keep their data in it. Without a screen none of
// these were ever set, hence the optional calls and the check.
afterAll(async () => {
  await looking?.disconnect();
  await host?.windows.destroyAll();
  await host?.server.close();
  screen?.close();
  if (folder) removeFolder(folder);
});

withScreen("a window has no more than its rights, can be kept, and closes after its last saves", async () => {
  let keep = true;
  let asked = 0;
  // Returning `true` keeps the window open. The counter lets the test wait until the question was
  // really put before it checks that nothing closed.
  const closing = () => {
    asked += 1;
    return keep;
  };
  const window = host.windows.open({ origin: "main", ...size }, { closing });
  // Stays open beside the first window, so that the browser does not end when that one closes.
  const second = host.windows.open({ origin: "second", ...size });
  const page = await pageOf(window);
  await pageOf(second);

  const rights = await page.evaluate(() => {
    const names = ["microphone", "camera", "geolocation"] as PermissionName[];
    return Promise.all(names.map(async (name) => (await navigator.permissions.query({ name })).state));
  });
  expect(rights).toEqual(["granted", "denied", "denied"]);
  expect(await page.evaluate(() => globalThis.open("https://example.invalid/"))).toBeNull();
  // Whether the page stayed is checked further down, after the close was asked about, which gives
  // a navigation time to show.
  await page.evaluate(() => void (location.href = "http://elsewhere.invalid/"));

  // The timer lets `evaluate` return before the page begins to close. Inside `evaluate`, `window`
  // is the page's own global object, not the constant of that name in this test.
  await page.evaluate(() => void setTimeout(() => window.close()));
  await until(() => asked === 1);
  expect(new URL(await page.evaluate(() => location.href)).hostname).toBe("main.kelvo.localhost");
  expect(window.closed).toBe(false);

  keep = false;
  await page.evaluate(() => {
    document.title = "last words";
    setTimeout(() => window.close());
  });
  await until(() => window.closed);
  expect(received).toContain("last words");
  second.close();
  await until(() => second.closed);
  // With its last window the browser ends; the next window starts it again.
  looking?.disconnect();
  looking = undefined;
});

withScreen("a page comes anew only when nothing needs it as it is", async () => {
  let keep = true;
  let asked = 0;
  const reloading = async () => {
    asked += 1;
    return keep;
  };
  const window = host.windows.open({ origin: "main", ...size }, { reloading });
  const page = await pageOf(window);
  const reload = () => page.evaluate(() => void setTimeout(() => location.reload()));
  // Reading the title can fail in the middle of a reload; the empty string then counts as "not
  // yet" and the polling goes on.
  const title = () => page.title().catch(() => "");
  await page.evaluate(() => void (document.title = "at work"));
  // One refusal must not settle the matter for good: `asked` goes to 1, then 2, and the title
  // stays both times.
  for (const times of [1, 2]) {
    await reload();
    await until(() => asked === times);
    expect(await title()).toBe("at work");
  }
  keep = false;
  await reload();
  await until(async () => (await title()) === "Test");
  window.close();
  await until(() => window.closed);
  looking?.disconnect();
  looking = undefined;
});

withScreen("a window whose last save failed asks before it is closed or comes anew", async () => {
  // Each question takes one answer from the front. The reload uses the first `true` and leaves
  // two, the first close uses the second and leaves one, and the last close gets `false` and goes
  // through.
  const answers = [true, true, false];
  const given = answers.length;
  const window = host.windows.open(
    { origin: "main", ...size },
    { reloading: async () => false, unsaved: async () => answers.shift()! },
  );
  const page = await pageOf(window);
  await page.evaluate(() => {
    document.title = "unsaved";
    setTimeout(() => location.reload());
  });
  await until(() => answers.length === given - 1);
  await page.evaluate(() => void setTimeout(() => window.close()));
  await until(() => answers.length === given - 2);
  expect([await page.title(), window.closed]).toEqual(["unsaved", false]);
  await page.evaluate(() => void setTimeout(() => window.close()));
  await until(() => window.closed);
  looking?.disconnect();
  looking = undefined;
});

withScreen("what one program copies the other pastes", async () => {
  const window = host.windows.open({ origin: "main", ...size });
  // Called for its wait alone: the clipboard is used once the window has a page.
  await pageOf(window);
  const image = readFileSync(join(import.meta.dirname, "../assets/kelvo-icon-1024.png"));
  await host.clipboard.write({ text: "文字", html: "<b>文字</b>" });
  // Just the start of the tag is compared, because a browser may add styles or a wrapper to copied
  // markup.
  expect(await host.clipboard.read()).toMatchObject({
    text: "文字",
    html: expect.stringContaining("<b"),
    image: null,
  });
  await host.clipboard.write({ image });
  const { image: pasted, text } = await host.clipboard.read();
  // The empty text shows that writing a picture replaced the earlier text instead of joining it.
  expect([await host.pictures.measure(pasted!), text]).toEqual([
    { width: 1024, height: 1024, format: "png" },
    "",
  ]);
});

withScreen("a picked file keeps its own path, and a page that crashes comes back", async () => {
  const window = host.windows.open({ origin: "main", ...size });
  const page = await pageOf(window);
  // Chinese characters, a space and quotes would expose a path that is encoded or quoted wrongly
  // on its way.
  const file = join(folder, '片 "段".txt');
  writeFileSync(file, "");
  const input = await page.waitForSelector("input");
  await (input as any).uploadFile(file);
  await page.evaluate(() => {
    const picked = document.querySelector("input")!.files![0];
    const wire = (globalThis as any).hostWire;
    return wire.call("saved", wire.pathForFile(picked));
  });
  // Earlier tests left their titles in the list, so only the newest entry counts.
  expect(received.at(-1)).toBe(file);

  const [before] = window.pages();
  const session = await page.createCDPSession();
  // Not awaited, since a crashing page may never answer; the `catch` keeps a late failure from
  // ending the run as an unhandled rejection.
  session.send("Page.crash").catch(() => undefined);
  await until(() => before.gone && window.pages().length > 0);
});
