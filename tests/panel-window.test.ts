/*
 * Runs the program with a real screen and browser, to check a panel that lives in a window of its
 * own. A copy of the built plugins is altered, the browser is started through a script and then
 * connected to, and the pages are told apart by the start of their address. The agent first
 * generates through the panel, then its Run button does, then a picture is picked on the canvas
 * for it, and closing the window must leave no panel open.
 */
import { cpSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Target } from "puppeteer-core";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../host/browser/find";
import { signIn } from "./support/account";
import { removeFolder } from "./support/folders";
import { decide, hears, say } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { frameIn, pressIn, projectWithPicture } from "./support/panels";
import { startProgram } from "./support/rig";
import { openBrowser, openScreen } from "./support/screen";

/**
 * Awaited at the top level because skipIf needs the answer while the tests are still being
 * collected.
 */
const screen = await openScreen();

test.skipIf(!screen)(
  "with a screen the agent opens a window, whose launcher card gives way and whose Run button generates",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
    const [userData, pluginDir] = ["data", "plugins"].map((name) => join(folder, name));
    cpSync(resolve("dist/plugins"), pluginDir, { recursive: true });
    const manifest = join(pluginDir, "multi-shot/manifest.json");
    // Only the copy in the temporary folder gets the launcher mode, so dist stays as built for
    // other tests.
    writeFileSync(
      manifest,
      JSON.stringify({ ...JSON.parse(readFileSync(manifest, "utf8")), displayMode: "launcher" }),
    );
    const { script, connect } = openBrowser(
      findBrowser(process.env.KELVO_BROWSER) ?? "",
      folder,
      join(userData, "host/browser"),
    );
    const program = await startProgram(
      {
        KELVO_HEADLESS: "",
        DISPLAY: screen!.display,
        KELVO_BROWSER: script,
        KELVO_PLUGIN_DIR: pluginDir,
        KELVO_PANEL_OPEN_MS: "90000",
      },
      { userData, started: /renderer loaded/ },
    );
    const browser = await connect();
    // The folder holds the program's data and plugins, so it goes last, once the program has
    // ended.
    onTestFinished(async () => {
      await browser.disconnect();
      await program.quit();
      await program.dispose();
      screen?.close();
      removeFolder(folder);
    });
    async function pageAt(origin: string) {
      const isThere = (one: Target) => one.url().startsWith(`http://${origin}.`);
      const page = (await (await browser.waitForTarget(isThere, { timeout: PATIENCE })).page())!;
      page.setDefaultTimeout(PATIENCE);
      return page;
    }
    const page = await pageAt("main");
    await page.waitForFunction(() => window.canvasDemo);
    await signIn(program, page);
    await projectWithPicture(page, "窗口");
    // The source picture has a src too, hence the one taken off: two loaded nodes count as one
    // result.
    const ready = () =>
      page.evaluate(() => window.canvasDemo!.getState().nodes.filter(({ src }) => src).length - 1);

    await say(page, "用多角度面板生成一张图片");
    const holder = await pageAt("panel");
    await frameIn(holder);
    await expect.poll(() => holder.title()).toBe("多角度工作室");
    // Consent is given on the main page, which the new window may cover.
    await page.bringToFront();
    await decide(page);
    await hears(page, "图片会陆续出现在画布上");
    await expect.poll(ready).toBe(1);

    await holder.bringToFront();
    const before = (await program.practice.paid()).image ?? 0;
    // Two clicks may bring one order: the ready count goes from 1 to 2, and the paid count below
    // rises by one.
    await holder.locator("#panelRun").click({ count: 2 });
    await expect.poll(ready).toBe(2);
    // What is chosen on the canvas goes to the panel, in its own window.
    const panel = await frameIn(holder);
    await panel.locator('[aria-label="新建创作"]').click();
    await pressIn(panel, "上传");
    await page.locator("[data-pick]").click();
    await panel.waitForSelector('.is-loaded > [alt="tracking-multiview-uploaded"]');
    // The catch turns the refusal into its message. If the call succeeded, its result would fail
    // the match below.
    const refusal = await holder.evaluate(() =>
      window.hostWire!.call("kelvo:plugin:list").catch(({ message }) => message),
    );
    expect(refusal).toMatch(/没有.*这项服务/);
    expect((await program.practice.paid()).image).toBe(before + 1);

    await holder.close();
    const open = () =>
      page.evaluate(async () => (await window.kelvoDesktop!.plugins.list()).data.filter((one) => one.open));
    await expect.poll(open).toEqual([]);
  },
);
