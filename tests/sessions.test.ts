/*
 * Opens pages in real browsers through `sessions` and checks them from three sides: the state and
 * frames they report, what their scripts answer, and what the local web site has noted in `visits`
 * and `told`. Most tests get their page from `visit`, which shares one space and so one set of
 * site data. Input goes in as raw mouse, key and text events at fixed places, and the outcome is
 * polled, since the browser answers in its own time. The scale of 2 set here holds until the last
 * test sets it to 1.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createSessions, type PageEvents, type PageFrame, type WebPage } from "../host/sessions";
import { removeFolder } from "./support/folders";
import { DESK_PLACES, startWebSite, type WebSite } from "./support/web-site";

const dir = mkdtempSync(join(tmpdir(), "kelvo-spaces-"));
const sessions = createSessions({
  dir,
  browser: process.env.KELVO_BROWSER,
  browserSetting: "",
  idleLimit: 300,
});
// Set before a page is opened; with it a page 640 wide gives pictures 1280 pixels wide.
sessions.setScale(2);
const space = sessions.space("one");
const SIZE = { width: 640, height: 480 };
let site: WebSite;

beforeAll(async () => {
  site = await startWebSite();
});
afterAll(async () => {
  await sessions.closeAll();
  site.close();
  removeFolder(dir);
});

/**
 * A path is put behind the site's origin, anything else is taken as a whole address. It returns
 * only when the state says that loading is over, so callers can evaluate or click at once.
 */
async function visit(path: string, events: PageEvents = {}) {
  const page = await space.open(SIZE, events);
  await page.load(path.startsWith("/") ? site.origin + path : path);
  await expect.poll(() => page.state.loading).toBe(false);
  return page;
}

test("an idle browser ends, and its next start still has the cookies without a date", async () => {
  const page = await visit("/");
  await page.evaluate("localStorage.kept = 1");
  // The browser does not take this one back.
  await page.evaluate("document.cookie = 'local=1; Secure'");
  page.close();
  // Without this wait the second visit could still meet the running browser and would prove
  // nothing about a new start.
  await expect.poll(() => space.running).toBe(false);
  const again = await visit("/second");
  // The newest request for this path is the one that the second browser sent; its header shows
  // what it had kept.
  expect(site.visits.findLast(({ path }) => path === "/second")?.headers.cookie).toContain("visitor=1");
  expect(await again.evaluate("localStorage.kept")).toBe("1");

  await space.clearSiteData();
  expect(await space.cookies()).toEqual([]);
  // The page is still open while its data are cleared, so its own view of the storage has to
  // become empty too.
  await expect.poll(() => again.evaluate("localStorage.length")).toBe(0);
});

test("on a dense screen a still page ends with one sharp frame, and sends no more", async () => {
  const page = await visit("/second");
  const frames: PageFrame[] = [];
  const stop = page.watch(SIZE, (frame) => frames.push(frame));
  // While no frame has come the length 0 is the answer, which is not 1280, so the poll goes on
  // without handing `sharp` nothing to read.
  await expect
    .poll(async () => frames.length && (await sharp(frames.at(-1)!.bytes).metadata()).width)
    .toBe(1280);
  // A busy browser may still have been drawing when the first one was taken.
  await expect
    .poll(async () => {
      // Each round counts the frames that arrive within one second. The poll ends with the first
      // second in which there were none.
      const before = frames.length;
      await sleep(1000);
      return frames.length - before;
    })
    .toBe(0);
  // The frame names its size in page units, 640 by 480, while its picture is twice as wide.
  const { bytes, ...size } = frames.at(-1)!;
  expect([size, (await sharp(bytes).metadata()).width]).toEqual([SIZE, 1280]);
  const count = frames.length;
  stop();
  // A load and a screenshot both make the browser draw, so a watcher that was still attached would
  // get frames here.
  await page.load(site.origin);
  await page.send("Page.captureScreenshot");
  expect(frames).toHaveLength(count);
});

test("a guarded page is stopped before another host is asked, and so is a window that nobody takes", async () => {
  const blocked: string[] = [];
  // The same server under another host name: a request that got through would show up in
  // `site.visits`.
  const elsewhere = `${site.origin.replace("127.0.0.1", "other.localhost")}/secret`;
  const events = {
    allows: (url: string) => url.startsWith(site.origin),
    blocked: (url: string) => blocked.push(url),
  };
  const page = await visit(`/away?to=${elsewhere}`, events);
  expect(blocked).toEqual([elsewhere]);

  await page.load(site.origin);
  await expect.poll(() => page.state.loading).toBe(false);
  // Emptied before the clicks, so that the check below sees only requests which they caused.
  site.visits.length = 0;
  for (const y of [DESK_PLACES.popup, DESK_PLACES.ask]) {
    for (const action of ["down", "up"] as const) await page.input({ type: "mouse", action, x: 100, y });
  }
  // The control that asks is clicked last. Once its answer has been told, both clicks have had
  // their turn, and only then does a missing request mean something.
  await expect.poll(() => site.told).toContain("confirm false");
  expect(site.visits.filter(({ path }) => path === "/secret" || path === "/second")).toEqual([]);
});

test("nothing in a page opens a dialog of the browser, which nobody would see and which would take all input", async () => {
  const blocked: string[] = [];
  const page = await visit(site.origin.replace("127.0.0.1", "localhost"), {
    blocked: (url) => blocked.push(url),
  });
  // Sets up several things that could bring up a dialog: frames with an address of a foreign
  // scheme, one directly, one by a redirect and one inside a shadow root, then a request for
  // `/closed` and one for a credential. The outcomes are kept in globals, to be polled later.
  await page.evaluate(`{
    const frame = (src) => Object.assign(document.createElement("iframe"), { src });
    document.body.append(frame("weird://seen"), frame("/away?to=weird://moved"));
    const hidden = document.body.appendChild(document.createElement("div")).attachShadow({ mode: "open" });
    globalThis.unseen = hidden.appendChild(frame("weird://unseen"));
    fetch("/closed").then(({ status }) => (globalThis.answered = status));
    navigator.credentials
      .get({ publicKey: { challenge: new Uint8Array(16), timeout: 1 } })
      .catch(({ name }) => (globalThis.key = name));
  }`);
  // The frames may be stopped in either order, so a sorted copy is compared. The one in the shadow
  // root is not in this list; the next check finds it by its `contentDocument`, which is null.
  await expect.poll(() => blocked.toSorted()).toEqual(["weird://moved", "weird://seen"]);
  // What was stopped shows an error, into which the page cannot look.
  await expect
    .poll(() => page.evaluate("[unseen.contentDocument, globalThis.answered, globalThis.key]"))
    .toEqual([null, 401, "NotAllowedError"]);
  // Emptied first, so that the report must come from this click. A dialog that was still open
  // would have swallowed it.
  site.told.length = 0;
  for (const action of ["down", "up"] as const)
    await page.input({ type: "mouse", action, x: 100, y: DESK_PLACES.red });
  await expect.poll(() => site.told).toContain("click red");
});

test("history leaves out the blank beginning, a failed load keeps its address, and the tools take no room from their page", async () => {
  const page = await visit("/");
  await page.load("http://127.0.0.1:2/");
  await expect
    .poll(() => page.state)
    .toMatchObject({ url: "http://127.0.0.1:2/", failure: "ERR_CONNECTION_REFUSED (-102)", canGoBack: true });
  // One step back reaches the first page that was loaded. `canGoBack` must then be false, though a
  // new page begins with a blank entry.
  await page.go(-1);
  await expect
    .poll(() => page.state)
    .toMatchObject({ title: "书桌", failure: "", loading: false, canGoBack: false, canGoForward: true });
  const tools = await page.openTools({});
  await expect.poll(() => tools.evaluate("document.querySelector('.root-view') !== null")).toBe(true);
  await tools.resize({ width: 900, height: 600 });
  await expect.poll(() => tools.evaluate("innerWidth")).toBe(900);
  // The tools are 900 wide by now; the page they belong to must still measure 640.
  expect(await page.evaluate("innerWidth")).toBe(SIZE.width);
});

test("a page that could not be loaded stays failed while the browser tries it again by itself", async () => {
  let tries = 0;
  // Takes each connection, counts it and drops it at once, so every load fails while the number of
  // tries stays known.
  const silent = createServer((socket) => {
    tries += 1;
    socket.destroy();
  });
  await new Promise<void>((listening) => silent.listen(0, "127.0.0.1", listening));
  const events: PageEvents = {};
  const page = await space.open(SIZE, events);
  await page.load(`http://127.0.0.1:${(silent.address() as AddressInfo).port}/`);
  const first = tries;
  const told: string[] = [];
  // Set on the object that the page was opened with, and only after the first load, so `told`
  // holds just what is reported during the later tries.
  events.changed = () => told.push(page.state.failure);
  // With one try by the load itself this asks for at least three, so the browser has come back
  // twice on its own.
  await expect.poll(() => tries).toBeGreaterThan(first + 1);
  expect(page.state.failure).toContain("ERR_");
  expect(told).not.toContain("");
  silent.close();
});

test("a frame of another site takes clicks and text, and a list is drawn in the page", async () => {
  const page = await visit("/second");
  const other = site.origin.replace("127.0.0.1", "other.localhost");
  // The promise resolves when the frame has loaded, so the clicks do not begin before its document
  // is there.
  await page.evaluate(`new Promise((loaded) => {
    document.body.innerHTML = '<select style="position:fixed;left:400px;top:0"><option>一<option>二</select>' +
      '<iframe src="${other}" style="position:fixed;left:0;top:0;border:0"></iframe>';
    document.querySelector("iframe").onload = () => loaded();
  })`);
  const click = async (x: number, y: number) => {
    for (const action of ["down", "up"] as const) await page.input({ type: "mouse", action, x, y });
  };
  // The browser finds the frame under the pointer only once it has drawn it.
  await expect
    .poll(async () => {
      // Click and text are repeated in each round, because an early click may miss the frame; one
      // that lands is enough.
      await click(100, DESK_PLACES.field);
      await page.input({ type: "text", text: "框" });
      return site.told;
    })
    .toContain("input 框");
  // The list starts at 400, and a frame without a given width is 300 wide, so this point can only
  // hit the list.
  await click(410, 10);
  // A list in a window of the system's own would leave its options without height in the page.
  await expect.poll(() => page.evaluate("document.querySelector('option').offsetHeight")).toBeGreaterThan(0);
});

/**
 * `buttons` is the mask of what is held down: 1 while pressing and 0 once released. With
 * `byWatcher` false the same press counts as another hand's.
 */
const press = async (page: WebPage, y: number, byWatcher = true) => {
  for (const action of ["down", "up"] as const) {
    const buttons = action === "down" ? 1 : 0;
    await page.input({ type: "mouse", action, x: 100, y, buttons }, byWatcher);
  }
};
/**
 * Puts control number n at 50 × n pixels from the top, so a press at n × 50 + 10 hits it: the
 * third one is at 110. `JSON.stringify` turns the markup into a string literal whatever quotes it
 * holds, and the closing 0 is the script's plain result.
 */
const stack = (...controls: string[]) =>
  `document.body.innerHTML = ${JSON.stringify(
    controls
      .map(
        (one, at) =>
          `<div style="position:absolute;left:0;top:${at * 50}px;display:flex;align-items:start">${one}</div>`,
      )
      .join(""),
  )}; document.body.style.height = "auto"; 0`;

test("what a page copies at its watcher's press is told, and nothing that another hand presses", async () => {
  const page = await visit("/second");
  const copied: string[] = [];
  const PICTURE = "data:image/png;base64,";
  // The kinds of news are told apart by their keys. Cursor and copying news are skipped, and a
  // picture is cut to the head of its data URL, so that it can be compared with `PICTURE`.
  page.watch(
    SIZE,
    () => undefined,
    (news) =>
      "cursor" in news ||
      "copying" in news ||
      copied.push("copied" in news ? news.copied : news.copiedPicture.slice(0, PICTURE.length)),
  );
  // The textarea has to follow its button without a space between them, or `nextSibling` would be
  // a text node.
  const select = "this.nextSibling.select();";
  const setData = `event.clipboardData.setData("text/plain", "另写的"); event.preventDefault()`;
  // Pairs of a script and what its copy must be told as. The scripts are placed in an attribute
  // with single quotes, so they may contain only double ones.
  const roads = [
    [`navigator.clipboard.writeText("链接").then(() => (document.title = "copied"))`, "链接"],
    [
      `navigator.clipboard.write([new ClipboardItem({ "text/plain": new Blob(["口令"], { type: "text/plain" }) })])`,
      "口令",
    ],
    [
      `document.createElement("canvas").toBlob((blob) => navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]))`,
      PICTURE,
    ],
    // A large one is ready when the press is long over.
    [
      `navigator.clipboard.write([new ClipboardItem({ "image/png": new Promise((ready) => document.createElement("canvas").toBlob((blob) => setInterval(() => navigator.userActivation.isActive || ready(blob), 50))) })])`,
      PICTURE,
    ],
    [`${select} document.execCommand("copy")`, "选中的"],
    // The page's own script decides what a copy holds.
    [
      `${select} document.oncopy = (event) => { ${setData}; event.stopPropagation() }; document.execCommand("copy")`,
      "另写的",
    ],
  ];
  const buttons = roads.map(
    ([road]) => `<button onclick='${road}'>复制，复制，复制</button><textarea>选中的</textarea>`,
  );
  await page.evaluate(stack(...buttons));
  // The title proves that this copy went through in the page. Had it been told as well, a second
  // "链接" would spoil the lists compared below.
  await press(page, 10, false);
  await expect.poll(() => page.evaluate("document.title")).toBe("copied");
  for (const [at] of roads.entries()) {
    await press(page, at * 50 + 10);
    await expect.poll(() => copied).toEqual(roads.slice(0, at + 1).map(([, text]) => text));
  }
});

test("a click chooses from a list, however its site has styled it", async () => {
  const page = await visit("/second");
  const options = "<option>一</option><option>二</option><option>三</option>";
  // Styled by a rule of the site, by its own attribute, and not at all.
  const looks = [`class="own"`, `style="appearance: none; display: block"`, ""];
  const lists = looks.map((look) => `<select ${look}>${options}</select>`);
  await page.evaluate(
    `document.head.insertAdjacentHTML("beforeend", "<style>select { width: 200px } select.own { appearance: none }</style>"); ${stack(...lists)}`,
  );
  const second = (at: number) =>
    `document.querySelectorAll("select")[${at}].options[1].getBoundingClientRect().bottom`;
  const values = () =>
    page.evaluate("[...document.querySelectorAll('select')].map(({ value }) => value).join('')");
  const height = () => page.evaluate("document.querySelector('select').offsetHeight");
  const closed = await height();
  for (const [at] of looks.entries()) {
    await press(page, at * 50 + 5);
    await expect.poll(() => page.evaluate(second(at))).toBeGreaterThan(0);
    // Five pixels above the lower edge of the second option, and so inside it.
    await press(page, (await page.evaluate<number>(second(at))) - 5);
    // Lists not yet used keep their first option: "二一一" after the first round, "二二一" after the
    // second.
    await expect.poll(values).toBe("二".repeat(at + 1).padEnd(3, "一"));
    await expect.poll(height).toBe(closed);
  }
});

test("Escape leaves the full screen, and a page gets the files that fall where it takes them", async () => {
  const popup = vi.fn();
  const page = await visit("/second", { popup });
  const take = `event.preventDefault(); document.title = event.dataTransfer.files[0]?.name`;
  // The rows lie 50 pixels apart: the button is hit at 10, the drop field at 60, the paragraph at
  // 120. The field accepts a drag only 20 ms after it entered, so asking it once on entry would
  // get a refusal. The paragraph cancels the event but sets the effect to none, which is a refusal
  // too.
  await page.evaluate(
    stack(
      `<button onclick="document.body.requestFullscreen()">放大，放大，放大</button>`,
      `<div ondragenter="setTimeout(() => (this.ondragover = (event) => event.preventDefault()), 20)" ondrop="${take}">将视频拖入此区域，拖入此区域</div>`,
      `<p ondragover="event.preventDefault(); event.dataTransfer.dropEffect = 'none'">别的文字，别的文字，别的文字</p>`,
    ),
  );
  const isFull = () => page.evaluate("document.fullscreenElement !== null");
  await press(page, 10);
  await expect.poll(isFull).toBe(true);
  await page.input({ type: "key", action: "down", key: "Escape", code: "Escape", keyCode: 27 });
  await expect.poll(isFull).toBe(false);

  const film = join(dir, "成片.mp4");
  writeFileSync(film, "x");
  expect(await page.drop([film], { x: 100, y: 120 })).toBe(false);
  expect(await page.drop([film], { x: 100, y: 60 })).toBe(true);
  await expect.poll(() => page.evaluate("document.title")).toBe("成片.mp4");
  // After both drops an ordinary press must still work, which a drag left unfinished would
  // prevent.
  await press(page, 10);
  await expect.poll(isFull).toBe(true);
  expect(popup).not.toHaveBeenCalled();
});

test("a window that a script opens can answer its opener and close itself", async () => {
  const heard: string[] = [];
  let popup: WebPage | undefined;
  const page = await visit("/second", {
    popup(url, opened) {
      popup = opened;
      heard.push(url);
      return { closed: () => heard.push("closed") };
    },
  });
  const expression =
    'onmessage = ({ data }) => (document.title = data); void open("/sign-in", "", "width=300,height=300")';
  // `userGesture` makes the script count as run by a user's action, without which the browser may
  // block the new window. `void` keeps the window object from becoming the result.
  await page.send("Runtime.evaluate", { expression, userGesture: true });
  await expect.poll(() => popup?.state.title).toBe("/sign-in");
  await popup!.resize(SIZE);
  await expect.poll(() => popup!.evaluate("[innerWidth, innerHeight]")).toEqual([SIZE.width, SIZE.height]);
  // The timer closes the window only after this script has ended, so the message is posted and the
  // evaluation can answer first.
  await popup!.evaluate('opener.postMessage("已登录"); void setTimeout(close)');
  await expect
    .poll(() => [page.state.title, ...heard])
    .toEqual(["已登录", `${site.origin}/sign-in`, "closed"]);
});

test("the last look of a motion arrives, although the program was too busy for its frames", async () => {
  sessions.setScale(1);
  const page = await sessions.space("plain").open(SIZE, {});
  let last: Uint8Array | undefined;
  page.watch(SIZE, ({ bytes }) => (last = bytes));
  await expect.poll(() => last).toBeDefined();
  // The index is also the colour channel that must be bright. "lime" is full green, whereas the
  // CSS "green" is only about half as bright.
  for (const [channel, colour] of ["red", "lime", "blue"].entries()) {
    // `void` lets the evaluation return while the motion runs on. Its first 29 steps are greys up
    // to 28 %, about 71 of 255, so only the final colour can lift a channel above 200.
    await page.evaluate(`void (async () => {
      for (let step = 0; step < 30; step += 1) {
        document.body.style.background = step < 29 ? "hsl(0 0% " + step + "%)" : "${colour}";
        await new Promise(requestAnimationFrame);
      }
    })()`);
    // Blocks this whole thread for a second, which an awaited timer would not do: no frame can be
    // handled here while the motion goes on in the browser.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
    await expect.poll(async () => (await sharp(last).stats()).channels[channel].mean).toBeGreaterThan(200);
  }
});
