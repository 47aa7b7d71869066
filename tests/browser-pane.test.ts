/*
 * Drives the program's browser pane from outside, as a user would, against a small web site that
 * the tests start themselves. The site notes what happens in its pages in site.told, so most steps
 * act through the pane and then poll that list, the pane's state or the program's short messages.
 * The cases under "without a screen" share one program and one page and must run in order: the
 * first needs that no browser has run yet, and later ones count on nodes, tabs and sign-ins left
 * by those before. The same walk by hand, useByHand, is done there and once more in a real window.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { findBrowser } from "../host/browser/find";
import { choosePath, pressButton } from "./support/boxes";
import { removeFolder } from "./support/folders";
import { mediaFile, newCanvas, toast } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";
import { openBrowser, openScreen } from "./support/screen";
import {
  browserOf,
  clickWeb,
  leave,
  paneShows,
  SIGN_IN_BUTTON,
  signInAt,
  stateOf,
} from "./support/web.fixture";
import { DESK_PLACES, startWebSite, type WebSite } from "./support/web-site";

let site: WebSite;
/**
 * Holds the files that are offered for upload, the path of a browser that does not exist, and the
 * user data of the program in the real window. It is removed only after the last case.
 */
let folder: string;
beforeAll(async () => {
  site = await startWebSite();
  folder = mkdtempSync(join(tmpdir(), "kelvo-web-"));
});
afterAll(() => {
  site.close();
  removeFolder(folder);
});

/**
 * Polls, because input reaches the site some time after the press. On a list toContain compares
 * whole entries, so "input " is met only by a field that has become empty, not by "input 2". Old
 * entries count too, which is why callers empty the list before they wait for a line that may
 * already be there.
 */
const siteHears = (text: string) => expect.poll(() => site.told).toContain(text);
const nodes = (page: Page) => page.evaluate(() => window.canvasDemo!.getState().nodes);

/** The colour that the pane shows near its upper right corner. */
const colourOf = (page: Page) =>
  page.$eval("#browserBody > canvas", (shown) => {
    // One pixel, 60 left of the right edge and 10 down, is copied onto a canvas of its own and
    // read there. Each of red, green and blue is then rounded to 0 or 1, so white (255, 255, 255)
    // gives "111", pure red gives "100", and a slightly changed level such as 250 still counts as
    // 1.
    const probe = new OffscreenCanvas(1, 1).getContext("2d")!;
    probe.drawImage(shown, shown.width - 60, 10, 1, 1, 0, 0, 1, 1);
    return [...probe.getImageData(0, 0, 1, 1).data.slice(0, 3)]
      .map((level) => Math.round(level / 255))
      .join("");
  });

async function useByHand(page: Page) {
  // Emptied in place and not replaced, so that whoever holds this list sees it empty.
  site.told.length = 0;
  await newCanvas(page);
  // A selected node lies on the canvas during the whole walk. Should a Backspace or Delete meant
  // for the web page reach the canvas, the node would be gone at the count on the last line.
  await page.evaluate(() => void window.canvasDemo!.addNode("text"));
  await page.evaluate(() =>
    window.canvasDemo!.select(window.canvasDemo!.getState().nodes.map(({ id }) => id)),
  );
  await page.click("#chatBrowserButton");
  await paneShows(page, site.origin);
  // White shows that the page has been painted. Its address alone could be there earlier, and the
  // clicks below need the page itself.
  await expect.poll(() => colourOf(page)).toBe("111");

  await clickWeb(page, 100, DESK_PLACES.field);
  // Puppeteer's keyboard has no call for an unfinished composition, so the steps of an input
  // method go through the DevTools protocol: two drafts in Latin letters, then the text that takes
  // their place.
  const ime = await page.createCDPSession();
  for (const text of ["ni", "nihao"])
    await ime.send("Input.imeSetComposition", { text, selectionStart: 2, selectionEnd: 2 });
  await ime.send("Input.insertText", { text: "你好" });
  await page.keyboard.type("ab");
  // After "你好" and "ab" the Backspace takes the b, the Delete finds nothing behind the caret, and
  // Enter sends what is left: "你好a". A draft that had stayed in the field would show up in this
  // line.
  for (const key of ["Backspace", "Delete", "Enter"] as const) await page.keyboard.press(key);
  await siteHears("enter 你好a");
  const withControl = async (key: "a" | "x" | "v") => {
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  };
  site.told.length = 0;
  await withControl("a");
  await withControl("x");
  // The cut has left the field empty.
  await siteHears("input ");
  await page.keyboard.type("2");
  await withControl("v");
  // The "2" is typed first, so this line can come only from a paste behind it, and it shows that
  // the cut text went to the clipboard and back.
  await siteHears("input 2你好a");
  await clickWeb(page, 100, DESK_PLACES.copy);
  await clickWeb(page, 100, DESK_PLACES.field);
  await expect
    .poll(async () => {
      // The copy may reach the clipboard later than the first paste, so each round pastes again.
      // Selecting everything first makes a round replace what the one before has put in; otherwise
      // the texts would pile up and the exact line would not come.
      await withControl("a");
      await withControl("v");
      return site.told;
    })
    .toContain("input https://v.example.com/abc");
  await clickWeb(page, 300, DESK_PLACES.copy);
  const held = () => page.evaluate(() => window.kelvoDesktop!.clipboard.read());
  // The same row, pressed further right, copies a picture. The empty text shows that the link
  // copied before is no longer held beside it.
  await expect.poll(held).toMatchObject({ ok: true, data: { text: "", image: { mime: "image/png" } } });
  await clickWeb(page, 100, DESK_PLACES.red);
  await siteHears("click red");
  await expect.poll(() => colourOf(page)).toBe("100");
  await page.mouse.wheel({ deltaY: 300 });
  // The page has scrolled by the same 300 that the wheel was turned, so the distance is not scaled
  // on its way.
  await siteHears("scroll 300");

  // Also a key that has no place: the canvas lies below, with its node selected.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press("Delete");
  expect(await nodes(page)).toHaveLength(1);
}

describe("without a screen", () => {
  let program: Program;
  let page: Page;
  // A function, because program gets its value only in beforeAll, after this line has run.
  const spaces = () => join(program.userData, "host", "spaces");
  const goHome = async () => {
    // The time in the query gives an address that no earlier case has opened.
    await browserOf(page).open({ url: `${site.origin}/?${Date.now()}`, waitLoad: true });
    await paneShows(page, site.origin);
  };
  const signedIn = async () => {
    // Gives one list for each profile, with the ids of the platforms it is signed in to. A single
    // profile without sign-ins gives [[]], and two profiles may give [["kuaishou"],
    // ["xiaohongshu"]].
    const { profiles } = (await browserOf(page).profilesCookieStatus()).data;
    return profiles.map(({ cookieStatus }: any) =>
      Object.keys(cookieStatus).filter((id) => cookieStatus[id].loggedIn),
    );
  };

  beforeAll(async () => {
    program = await startProgram({ KELVO_BROWSER_HOME: `${site.origin}/` });
    page = await program.page();
  });
  afterAll(() => leave(program));

  test("the page in the pane is clicked, scrolled and typed into, and no browser runs before", async () => {
    expect(await signedIn()).toEqual([[]]);
    // Looked at after the sign-ins were asked for and before the pane is opened, so it also shows
    // that the question alone creates no space on disk.
    expect(existsSync(spaces())).toBe(false);
    await useByHand(page);
    // The blank before Chrome matters: a browser without a window calls itself HeadlessChrome by
    // default, and that would not match.
    expect(site.visits[0].headers["user-agent"]).toMatch(/ Chrome\/\d/);
    expect(await stateOf(page)).toMatchObject({ activeTitle: "书桌", canGoBack: false });
  });

  test("the pointer tells a link from a field, and beside a dialog the page still fills its place", async () => {
    await goHome();
    const picture = (await page.$("#browserBody > canvas"))!;
    const { x, y } = (await picture.boundingBox())!;
    for (const [place, cursor] of [
      [DESK_PLACES.field, "text"],
      [DESK_PLACES.popup, "pointer"],
    ] as const) {
      // The places are heights within the page, so the canvas's own corner is added to get a point
      // in the window.
      await page.mouse.move(x + 100, y + place);
      await expect.poll(() => picture.evaluate(({ style }) => style.cursor)).toBe(cursor);
    }
    await page.click(".browser-rail [data-subnav='publish']");
    const widths = () => picture.evaluate((shown) => [shown.width, shown.parentElement!.clientWidth]);
    // The picture's width and that of its place go into a set, which has one member only when they
    // are equal: 400 and 400 give size 1, 400 and 520 give size 2.
    const fills = () => expect.poll(async () => new Set(await widths()).size).toBe(1);
    await fills();
    // Measured only after the picture has settled, since a width from the middle of the change
    // would spoil the comparison further down.
    const [narrow] = await widths();
    await page.locator("[data-pop-out]").click();
    await page.waitForSelector(".modal [data-submit]");
    await fills();
    expect((await widths())[0]).toBeGreaterThan(narrow);
    // The state calls the pane not visible while the dialog is open, and yet the picture has just
    // been seen to grow with its place.
    await expect.poll(async () => (await stateOf(page)).visible).toBe(false);
    // The next case uses the same page and could not click the pane through an open dialog.
    await page.evaluate(() => window.replica!.closeModal());
  });

  test("a page's wishes: a window, an application, an answer, a file, a download", async () => {
    await goHome();
    await clickWeb(page, 100, DESK_PLACES.app);
    // The foreign scheme opens no application; the only sign of it is this line in the program's
    // output.
    await program.waitForOutput(/拦截不安全导航：weird:\/\/open/);
    await clickWeb(page, 100, DESK_PLACES.ask);
    await pressButton(page, "确定");
    // The page's confirm() waits for the program's own button, and the answer goes back into the
    // page as true.
    await siteHears("confirm true");
    // Both names go through the same field and the same dialog. The first is refused with a
    // message, and the second reaches the page, so a refusal does not leave the field blocked.
    for (const name of [".env", "封面.png"]) {
      writeFileSync(join(folder, name), "x");
      await clickWeb(page, 50, DESK_PLACES.file);
      await choosePath(page, join(folder, name), "打开");
      await (name === ".env" ? toast(page, "禁止上传敏感配置文件（.env）") : siteHears("file 封面.png"));
    }
    // Checked after the later file has arrived, so an entry for the refused one would have had its
    // time to appear.
    expect(site.told).not.toContain("file .env");
    // As a file manager lets them fall.
    const letFall = (name: string, y: number) =>
      page.$eval(
        "#browserBody > canvas",
        (canvas, name, y) => {
          const dataTransfer = new DataTransfer();
          dataTransfer.items.add(new File(["x"], name));
          const { left, top } = canvas.getBoundingClientRect();
          // Event positions count from the window's corner, so the canvas's corner is added to the
          // place in the page. The event has to be cancelable for a handler to be able to claim
          // the drop.
          const place = { clientX: left + 100, clientY: top + y, bubbles: true, cancelable: true };
          canvas.dispatchEvent(new DragEvent("drop", { dataTransfer, ...place }));
        },
        name,
        y,
      );
    await letFall("成片.mp4", DESK_PLACES.file);
    await siteHears("file 成片.mp4");
    await letFall("id_rsa", DESK_PLACES.file);
    await toast(page, "禁止上传敏感配置文件（id_rsa）");
    // The same film that the file field took is now dropped at another place of the page, and the
    // program answers with a hint.
    await letFall("成片.mp4", DESK_PLACES.red);
    await toast(page, "请用左侧的「传素材」");
    await clickWeb(page, 100, DESK_PLACES.download);
    await toast(page, "抓素材");

    await clickWeb(page, 100, DESK_PLACES.popup);
    await paneShows(page, "/second");
    const titles = async () => (await stateOf(page)).tabs.map(({ title }: any) => title);
    await expect.poll(titles).toEqual(["书桌", "/second"]);
    // The close button is the element right after the one that carries the title, so this closes
    // the second tab whichever tab is active.
    await page.locator(`.browser-tab [title="/second"] + [data-close-tab]`).click();
    await expect.poll(async () => (await stateOf(page)).activeTitle).toBe("书桌");

    await page.locator("#browserAddress").fill("file:///etc/passwd");
    await page.keyboard.press("Enter");
    await toast(page, "已拦截协议 file:");
    // After the refusal the address field must go back to the page that is still shown and not
    // keep the refused address.
    await page.waitForFunction(
      (site) => document.querySelector<HTMLInputElement>("#browserAddress")!.value.startsWith(site),
      {},
      site.origin,
    );
  });

  test("刷新 sends an order again only when the user says so, also after a clear", async () => {
    await browserOf(page).open({ url: `${site.origin}/order`, waitLoad: true });
    await paneShows(page, "/order");
    const orders = () => site.told.filter((line) => line === "POST /order").length;
    await clickWeb(page, 100, 20);
    await expect.poll(orders).toBe(1);
    const press = () => page.click("#browserReload");
    const clear = () => browserOf(page).clearProfile({ origin: site.origin });
    // The rows run on one page, and the last column is the total so far: the first click has sent
    // 1, two refusals leave it at 1, and the consent makes it 2. A clear of the site's data loads
    // the page again and so leads to the same question.
    for (const [reload, answer, sent] of [
      [press, "取消", 1],
      [clear, "取消", 1],
      [press, "重新提交", 2],
    ] as const) {
      await paneShows(page, "/order");
      // Neither call may wait for the answer, since the answer is given only on the next line.
      await reload();
      await pressButton(page, answer);
      await expect.poll(orders).toBe(sent);
    }
  });

  test("a picture that needs cookie and referrer, and the page itself, come onto the canvas", async () => {
    await goHome();
    await page.click(".browser-rail [data-subnav='grab']");
    await page.locator("[data-import]").click();
    await toast(page, "已导入「<b>海边</b>」到画布");
    expect(await page.$$("[data-import]")).toHaveLength(1);
    await page.click("#browserCapture");
    await toast(page, "网页截图已加入画布");
    // The first node is the text node left by useByHand, so this case depends on the first one.
    // The import and the screenshot follow in the order in which they were made.
    const [, picture, shot] = await nodes(page);
    expect(picture.src).toMatch(/\.png$/);
    // Byte for byte the site's own picture, so it was fetched as a file and not taken from the
    // screen.
    expect(readFileSync(mediaFile(program, picture.src))).toEqual(site.picture);
    const { width, height } = (await (await page.$("#browserBody"))!.boundingBox())!;
    expect((await browserOf(page).captureToCanvas()).data).toMatchObject({
      width: Math.round(width),
      height,
    });
    expect(shot.prompt).toContain(`网页截图：${site.origin}`);

    // Counted after the captures, so that only the imports below matter: four are refused and one
    // succeeds, which must make exactly one file more. A refused import may leave no half-written
    // file behind.
    const before = readdirSync(join(program.userData, "media"));
    for (const [path, error] of [
      ["/login", "下载到的不是图片或视频"],
      ["/declared", "素材体积过大（60MB），超过上限"],
      ["/endless", "素材体积过大（50MB），超过上限"],
      ["/tell", "下载到的素材内容为空"],
    ]) {
      // A failed import comes back as a value with its message and does not throw.
      expect(await browserOf(page).importMedia({ url: site.origin + path })).toEqual({ ok: false, error });
    }
    // Another host name that still leads to this computer. For cookies it is a different site,
    // though the same server answers.
    const elsewhere = `${site.origin.replace("127.0.0.1", "other.localhost")}/dot`;
    expect((await browserOf(page).importMedia({ url: `${site.origin}/away?to=${elsewhere}` })).ok).toBe(true);
    // The last two visits are the address asked for and the one it led to. The cookie belongs to
    // the first host and must not follow to the second.
    expect(site.visits.slice(-2).map(({ headers }) => headers.cookie)).toEqual(["visitor=1", undefined]);
    expect(readdirSync(join(program.userData, "media"))).toHaveLength(before.length + 1);
    await page.click(".browser-rail [data-subnav='grab']");
  });

  test("a space whose browser dies keeps its tabs, and starts again at its next use", async () => {
    // Chromium on Linux keeps this lock as a link whose target is the host name, a dash and the
    // process id. Host names may contain dashes themselves, so the last part is taken:
    // "my-desk-4711" gives 4711.
    const pid = Number(
      readlinkSync(join(spaces(), "default", "SingletonLock"))
        .split("-")
        .at(-1),
    );
    process.kill(pid, "SIGKILL");
    await page.waitForSelector("#browserFailure::-p-text(网页进程异常退出)");
    await page.click("#browserReload");
    // A list in toMatchObject must also agree in length, so this asks for exactly one tab, loaded
    // and without an error.
    await expect
      .poll(async () => (await stateOf(page)).tabs)
      .toMatchObject([{ isLoading: false, lastError: "" }]);
    // "click red" is still in the list from the first case, and without this the wait below would
    // be over at once.
    site.told.length = 0;
    await clickWeb(page, 100, DESK_PLACES.red);
    await siteHears("click red");
  });

  test("the login window lies above an open dialog, and the check tells who is signed in", async () => {
    await page.evaluate(() => window.kelvoBrowserPane!.openProfilesModal());
    // Not awaited here, because the promise is fulfilled only when the login window closes.
    // Awaiting it would stop the case before it could click anything.
    const login = browserOf(page).openPlatformLogin({ platform: "ks", windowed: true });
    await page.waitForSelector(".browser-sheet[open] ::-p-text(快手创作者登录 · 默认账号)");
    expect((await browserOf(page).openPlatformLogin({ windowed: true })).error).toBe("请先关闭当前登录窗口");
    await expect
      .poll(
        async () => {
          // Pressed again in each round, as a press before the login page is ready has no effect.
          await clickWeb(page, ...SIGN_IN_BUTTON, ".browser-sheet");
          return signedIn();
        },
        { interval: 500 },
      )
      .toEqual([["kuaishou"]]);
    await page.click(".browser-sheet header button");
    expect(await login).toMatchObject({ ok: true, platform: "kuaishou" });
    await page.locator(".modal .primary[data-close-modal]").click();
    expect(
      (await browserOf(page).openPlatformLogin({ windowed: true, targetUrl: site.origin })).error,
    ).toContain("官方 HTTPS");

    // The second request finds the first at work, however late the test is.
    const checkTwice = () =>
      page.evaluate(() => {
        // Both requests are made within one call in the page, so no trip between test and page
        // lies between them. The newer one ends the older, which reports that it was cancelled.
        const { checkCreatorLogins } = window.kelvoDesktop!.browser;
        return Promise.all([checkCreatorLogins({}), checkCreatorLogins({})]);
      });
    const statuses = {
      xiaohongshu: "signed-out",
      douyin: "signed-out",
      kuaishou: "signed-in",
      shipinhao: "signed-out",
    };
    // A site that does not answer in time has no status.
    await expect
      .poll(checkTwice)
      .toMatchObject([{ ok: false, error: "登录态检查已取消" }, { data: { statuses } }]);
    // The check has looked at several platforms, and no tab of its own may be left in the pane.
    expect((await stateOf(page)).tabs).toHaveLength(1);
  });

  test("each space keeps its own sign-ins over a restart, and a clear takes only what it names", async () => {
    await signInAt(page, "douyin");
    await page.click("#browserAccount");
    await page.type("#browserSubnav [name='name']", "小号");
    // The reload comes while the name is being typed. It may take neither the focus nor the words,
    // because the Enter that follows has to create the space.
    await browserOf(page).action({ action: "reload" });
    await page.keyboard.press("Enter");
    await toast(page, "已新建并切换到「小号」");
    await page.click("#browserAccount");
    await signInAt(page, "xiaohongshu");
    await page.waitForSelector("#browserAccountDot.is-online");

    await program.quit();
    await page.close();
    await program.restart();
    // Put into the shared variable, since the helpers above read page at each call and would
    // otherwise ask the closed one.
    page = await program.page();
    const browser = browserOf(page);
    // The default space comes first. Its kuaishou sign-in was made in the case before.
    expect(await signedIn()).toEqual([["douyin", "kuaishou"], ["xiaohongshu"]]);
    // Opens the platform's login address in the given space. A site that knows its visitor leads
    // on from there, so an address without "/login" after loading means signed in. The calls show
    // their page in the pane's active tab and must therefore run one after another.
    const isKnownAt = async (profileId: string, platform: string) => {
      await browser.openPlatformLogin({ profileId, platform });
      await expect.poll(async () => (await stateOf(page)).isLoading).toBe(false);
      return !(await stateOf(page)).activeUrl.includes("/login");
    };
    expect([await isKnownAt("小号", "xhs"), await isKnownAt("小号", "dy")]).toEqual([true, false]);
    expect([await isKnownAt("default", "xhs"), await isKnownAt("default", "dy")]).toEqual([false, true]);

    expect((await browser.clearProfile({ platform: "微博" })).error).toContain("暂不支持发布平台「微博」");
    expect(await browser.clearProfile({ platform: "dy" })).toMatchObject({ ok: true, platform: "douyin" });
    // Only the named platform is gone, and only from the default space. The refused call with an
    // unknown platform has cleared nothing either.
    expect(await signedIn()).toEqual([["kuaishou"], ["xiaohongshu"]]);
    expect([await isKnownAt("default", "ks"), await isKnownAt("default", "dy")]).toEqual([true, false]);

    const { id } = (await stateOf(page)).profiles[1];
    expect((await browser.deleteProfile({ id })).ok).toBe(true);
    // The folders of a space begin with its id, and none may outlast the deletion.
    expect(readdirSync(spaces()).filter((name) => name.startsWith(id))).toEqual([]);
  });
});

test("without a browser on the computer, opening says what to install", async () => {
  const program = await startProgram({ KELVO_BROWSER: join(folder, "none") });
  try {
    const page = await program.page();
    await page.evaluate(() => window.kelvoBrowserPane!.open());
    await toast(page, "没有找到 Chrome、Edge 或 Chromium");
    expect((await browserOf(page).checkCreatorLogins()).error).toBe("登录态检查不可用");
  } finally {
    await program.dispose();
  }
});

test("the same by hand in a real window", async ({ skip }) => {
  const screen = await openScreen();
  if (!screen) return skip();
  // Lies inside the user data that the program is given below.
  const profile = join(folder, "data", "host", "browser");
  // The program starts its browser through this object's script, which is what lets the test
  // connect to that browser afterwards.
  const browser = openBrowser(findBrowser(process.env.KELVO_BROWSER)!, folder, profile);
  const program = await startProgram(
    {
      DISPLAY: screen.display,
      KELVO_HEADLESS: "",
      KELVO_BROWSER: browser.script,
      KELVO_BROWSER_HOME: `${site.origin}/`,
    },
    { userData: join(folder, "data"), started: /renderer loaded/ },
  );
  try {
    const looking = await browser.connect();
    // Several pages may be open in this browser; the one with this address is the program's own
    // window.
    const page = (await (await looking.waitForTarget((one) => one.url().includes("main.kelvo"))).page())!;
    // Before its scripts have run, a press of its buttons is lost.
    page.setDefaultTimeout(PATIENCE);
    await page.waitForFunction("window.canvasDemo");
    await useByHand(page);
    // Lets go of the browser without closing it, as ending the program is left to the lines below.
    await looking.disconnect();
  } finally {
    // The program goes first, while the screen that its window lies on still exists.
    await leave(program);
    screen.close();
  }
});
