// No script can foresee how text breaks, so a browser lays the table out, is asked where its rows lie, and is photographed.
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { outputOf } from "../../_shared/process";
import { findBrowser, startFlags } from "../../_shared/programs";
import { commandWords } from "../study/arguments";
import type { ShotsDoc } from "../study/document";
import { keyframesIn, readStudy } from "../study/files";
import { probe } from "../study/measure";
import { type PanelMeasure, panelFiles, paramsOf, plan, type Size } from "./layout";
import { panelHtml } from "./panel-data";

/**
 * Checked before any picture is taken, so that a table too long for one fails with advice.
 */
const TALLEST_SCREENSHOT = 16_000;
const BROWSER_LIMIT_MS = 120_000;

/**
 * Settles the layout from three sources: a number on the command line beats the study's
 * parameters, and those beat the defaults. With a video its size is probed; otherwise the size
 * noted in the study is used.
 */
export async function geometryOf(args: string[], doc: ShotsDoc, video?: string) {
  const words = commandWords(args);
  const meta = video ? await probe(video) : doc.meta;
  // The same test as in `plan`, so that `--panel` sets the ratio that will really be used.
  const isPortrait = !!meta && meta.height > meta.width;
  const options = Object.entries({
    [isPortrait ? "panelRatioTall" : "panelRatioWide"]: words.number("--panel"),
    maxVideoWidth: words.number("--width"),
    maxVideoHeight: words.number("--height"),
    videoScale: words.number("--scale"),
    crf: words.number("--crf"),
  });
  // Options not given are dropped, because spreading an undefined value would wipe out the
  // parameter beneath it.
  const given = Object.fromEntries(options.filter(([, value]) => value !== undefined));
  return { meta, layout: plan(meta, { ...paramsOf(doc), ...given }) };
}

export function frameCtx(args: string[]) {
  const folder = resolve(commandWords(args).text("--frames") ?? "frames");
  // A missing folder gives null, and the table is then drawn without thumbnails.
  return { frameDir: existsSync(folder) ? folder : null, frameExists: keyframesIn(folder) };
}

export function findChrome(named?: string): string {
  // A wrong path is an error and does not fall back to a search, so no other browser is used
  // unnoticed.
  if (named && !existsSync(named)) throw new Error(`--chrome ${named} 不存在`);
  const found = named ? resolve(named) : findBrowser();
  if (!found)
    throw new Error("没找到无头浏览器（面板是 HTML 渲的）。装 Chrome/Chromium，或用 --chrome 指路径");
  return found;
}

/**
 * Ties one browser and one page together. Each call starts the browser anew, with the mode in the
 * address's fragment, so nothing carries over between measuring and the pictures.
 */
function panelBrowser(chrome: string, page: string) {
  const flags = [
    "--headless",
    "--disable-gpu",
    "--hide-scrollbars",
    "--force-device-scale-factor=1",
    ...startFlags(),
  ];
  const run = (mode: string, { width, height }: Size, task: string) => {
    // The scale factor of 1 above makes this size in CSS pixels also the size of the image. The
    // virtual time lets the page settle before the task is done.
    const args = [...flags, `--window-size=${width},${height}`, "--virtual-time-budget=3000", task];
    return outputOf(chrome, [...args, `${pathToFileURL(page).href}#${mode}`], {
      timeoutMs: BROWSER_LIMIT_MS,
    });
  };
  return {
    async measure(size: Size): Promise<PanelMeasure> {
      // The pattern may stop at the first "<", since the dump writes any such sign in the JSON as
      // an entity.
      const [, json] =
        (await run("measure", size, "--dump-dom")).match(/<pre id="measure"[^>]*>([^<]*)<\/pre>/) ?? [];
      if (!json) throw new Error("量不到行的位置——面板页面没渲出来，先用浏览器打开 panel.html 看看");
      const signs: Record<string, string> = { lt: "<", gt: ">", quot: '"', amp: "&" };
      // One pass over all four entities: "&amp;lt;" becomes "&lt;" and is not decoded a second
      // time.
      return JSON.parse(json.replace(/&(lt|gt|quot|amp);/g, (_, name) => signs[name]));
    },
    /** The browser ends well also when it has written nothing. */
    async shoot(mode: string, size: Size, file: string) {
      // With the old picture gone, the check below can only find one written by this run.
      rmSync(file, { force: true });
      await run(mode, size, `--screenshot=${resolve(file)}`);
      if (!existsSync(file)) throw new Error(`浏览器没有写出 ${file}`);
    },
  };
}

/**
 * Writes the page, has it measured, then photographs it three times. The order matters: the height
 * of the long pictures comes from the measurement, and the measurement needs the page on disk.
 */
export async function cmdPanels(args: string[]): Promise<void> {
  const words = commandWords(args);
  const doc = readStudy(words.file);
  const video = words.text("--video");
  if (!video) throw new Error("panels 要 --video <片>");
  const { layout } = await geometryOf(args, doc, video);
  const folder = words.text("--out") ?? words.text("--panels") ?? "panels";
  const page = join(folder, "panel.html");
  const browser = panelBrowser(findChrome(words.text("--chrome")), page);
  mkdirSync(folder, { recursive: true });
  writeFileSync(page, panelHtml(doc, layout, { lang: words.text("--lang"), ...frameCtx(args) }));

  const { width, height } = layout.panel;
  const measure = await browser.measure(layout.panel);
  // A short table still fills the panel: content of 531 in a panel of 864 gives 864.
  const tallHeight = Math.max(height, measure.content);
  if (tallHeight > TALLEST_SCREENSHOT) {
    throw new Error(`镜头表铺开有 ${tallHeight}px，超过浏览器的截图上限——把 --panel 调大一点，或者分段拉片`);
  }
  const files = panelFiles(folder);
  await browser.shoot("static", layout.panel, files.still);
  // Both long pictures get the same size and differ only in mode, so a bar cut from the lit one
  // fits the dim one at the same place.
  await browser.shoot("tall", { width, height: tallHeight }, files.listDim);
  await browser.shoot("tall-lit", { width, height: tallHeight }, files.listLit);
  // Written last, so a run that fails on the way does not record sizes for pictures it never took.
  writeFileSync(files.record, `${JSON.stringify({ ...measure, tallHeight, layout }, null, 2)}\n`);
  console.error(
    `[panels] 底板 ${width}×${height} + 长图 ×2（暗底/亮条）${width}×${tallHeight}，共 ${measure.rows.length} 行 → ${folder}/`,
  );
  console.error(`[panels] 面板页面 → ${page}（浏览器打开它调样式，改 panel.css 重跑即可）`);
}
