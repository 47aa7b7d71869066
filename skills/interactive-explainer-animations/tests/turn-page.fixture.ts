// A page that carries everything a figure can inline, and the turntable of the references in a bare stage.
import { pathToFileURL } from "node:url";
import type { Browser } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, onTestFinished } from "vitest";
import { launchBrowser } from "../../../tests/support/rig";
import { kitFolder } from "./folder.fixture";

/** Page pixels in one view-box unit. */
export const ZOOM = 2;
/**
 * In view-box units, so the stage covers 960 × 640 page pixels.
 */
export const VIEW = { width: 480, height: 320 };

/**
 * The source of a module that writes table.html and items.html. Plain placeholders are filled in
 * here, while the escaped ones and the escaped backticks are left for the module itself. On the
 * table page the live layer lies between the still items of the back and the front, as the order
 * of the markup decides what covers what. The other page has a sliding wall with a plane on it,
 * and a free cloud.
 */
const SCRIPT = `
import { writeFileSync } from "node:fs";
import * as K from "./kit/iso-kit.mjs";
import { turning } from "./kit/turn-build.mjs";
import { P, T, follow, out } from "./references/turntable.mjs";
import { fixedScript, glSharedScript, kitScript } from "./scripts/inline-kit.mjs";

const size = ${JSON.stringify(VIEW)};
const still = (layer) => K.figureSvg({ ...size, label: layer, className: layer === "front" ? "iso-layer" : "", body:
  T.R.items.filter((item) => item.layer === layer && item.name !== "stand.base").map(({ name, svg }) => K.groupSvg(svg, { "data-name": name })) });

const small = turning(P);
small.layer("works");
small.group("lift", { slide: { direction: [0, 0, 1], travel: 20 } });
const wall = small.prism({ name: "wall", group: "lift", plan: { x: 0, y: -10, w: 2, d: 20, r: 0 }, h: 20, details: { dots: [{ at: [10, 2, 0], size: 2 }] } });
small.plane({ part: wall, o: [2, 8, 8], u: [0, -1, 0], v: [0, 0, -1], normal: [1, 0, 0], svg: '<text style="font-size:5px;fill:#f00">A\\u00a0B</text><rect y="2" width="9" height="3" fill="#00f" opacity="0.5"/><path d=""/><image/>' });
small.group("drift", { free: {} });
small.item({ name: "smoke", group: "drift", cloud: [[-20, 0, 5]] });
const items = small.build();

const stages = { table: still("back") + out.layerSvg("works", size) + still("front"), items: still("none") + items.layerSvg("works", size) };
const script = kitScript() + fixedScript() + glSharedScript() + \`
  const stage = document.querySelector(".iso-turn");
  Object.assign(globalThis, { TURN, CANVAS2D, GLSL_TURN, glslPose, glLayer, glCamera, iso, stage, follow: \${follow} });\`;
for (const [name, body] of Object.entries(stages)) {
  const css = out.css + ".iso-turn{position:fixed;left:0;top:0;width:${VIEW.width * ZOOM}px}/* a & b */";
  writeFileSync(name + ".html", K.pageHtml({ title: name, theme: "light", body: \`<style>\${css}</style><div class="iso-turn">\${body}</div>\`,
    script: script + "globalThis.data = " + JSON.stringify(name === "table" ? out.data : items.data) }));
}`;

/** Call it at the top of a test file. */
export function turnPages() {
  const folder = kitFolder();
  let browser: Browser;
  beforeAll(async () => {
    folder.write("pages.mjs", SCRIPT);
    // Anything on stderr fails the setup, even if the pages were written.
    expect(await folder.node(["pages.mjs"])).toMatchObject({ code: 0, stderr: "" });
    browser = await launchBrowser();
  });
  // The browser is missing if the setup failed before its launch.
  afterAll(() => browser?.close());

  async function open(name: string) {
    const page = await browser.newPage();
    // This ties the page to the running test, so open has to be called inside one.
    onTestFinished(() => page.close());
    // The list keeps filling while the page lives, so a test should read it after its last action.
    // The listeners are set before the page is loaded, to catch what goes wrong during loading.
    const problems: string[] = [];
    page.on("pageerror", (error) => problems.push(String(error)));
    page.on("console", (line) => line.type() === "error" && problems.push(line.text()));
    // Only local HTML files and data URLs may be requested; any other address is noted as a
    // problem, since the page has to carry all it needs.
    page.on(
      "request",
      (request) => /^(file:.*\.html$|data:)/.test(request.url()) || problems.push(request.url()),
    );
    await page.goto(pathToFileURL(folder.path(name)).href);
    const shot = async () =>
      pixelsOf(
        await page.screenshot({ clip: { x: 0, y: 0, width: VIEW.width * ZOOM, height: VIEW.height * ZOOM } }),
      );
    /** Runs the body of a function in the page, where the kit and `stage` and `data` are globals. */
    const run = (body: string): Promise<any> => page.evaluate(`(async () => { ${body} })()`);
    return { page, problems, run, shot };
  }
  return { folder, open };
}

/**
 * Flattening onto white removes the alpha channel, so see-through pixels read as they would look
 * on a white page.
 */
export async function pixelsOf(picture: Uint8Array) {
  const { data, info } = await sharp(picture)
    .flatten({ background: "#fff" })
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Takes view-box units and gives red, green and blue. In a picture 960 wide with three channels,
  // at(10.5, 3) reads column 21 of row 6, from byte (6 × 960 + 21) × 3 = 17343. An x at or past
  // the right edge would read from the next row.
  const at = (x: number, y: number) => {
    const start = (Math.floor(y * ZOOM) * info.width + Math.floor(x * ZOOM)) * info.channels;
    return [...data.subarray(start, start + 3)];
  };
  return { data, at };
}

export type Pixels = Awaited<ReturnType<typeof pixelsOf>>;
