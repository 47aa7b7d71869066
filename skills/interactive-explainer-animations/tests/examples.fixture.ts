// The examples as a user has them, and their pages in Chromium on a clock that only the test moves.
import { cpSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Browser, KeyInput } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, expect, onTestFinished } from "vitest";
import { launchBrowser } from "../../../tests/support/rig";
import { BUILT, kitFolder } from "./folder.fixture";

const STEPPED_CLOCK = `(() => {
  let now = 0, ids = 0, frames = new Map();
  const timers = new Map();
  const nextFrame = requestAnimationFrame.bind(window);
  performance.now = () => now;
  window.requestAnimationFrame = (call) => (frames.set(++ids, call), ids);
  window.cancelAnimationFrame = (id) => frames.delete(id);
  window.setTimeout = (call, ms = 0, ...args) => (timers.set(++ids, { at: now + ms, call, args }), ids);
  window.setInterval = (call, ms = 0, ...args) => (timers.set(++ids, { at: now + ms, call, args, every: Math.max(1, ms) }), ids);
  window.clearTimeout = window.clearInterval = (id) => timers.delete(id);
  function pass(ms) {
    const end = now + ms;
    for (;;) {
      const [id, timer] = [...timers].sort((a, b) => a[1].at - b[1].at)[0] ?? [];
      if (!timer || timer.at > end + 1e-6) break;
      now = Math.max(now, timer.at);
      if (timer.every) timer.at += timer.every;
      else timers.delete(id);
      timer.call(...timer.args);
    }
    now = end;
    for (const id of [...frames.keys()]) {
      const call = frames.get(id);
      frames.delete(id);
      call?.(now);
    }
  }
  window.testClock = {
    step(seconds, fps) {
      for (let frame = 0; frame < Math.round(seconds * fps); frame++) pass(1000 / fps);
    },
    awake: () => frames.size > 0,
    // Observers and pointer moves are delivered with the browser's own frames.
    delivered: () => new Promise((resolve) => nextFrame(() => nextFrame(() => nextFrame(resolve)))),
  };
})()`;

const NO_WEBGL = `(() => {
  const getContext = HTMLCanvasElement.prototype.getContext;
  HTMLCanvasElement.prototype.getContext = function (kind, ...rest) {
    return /webgl/.test(kind) ? null : getContext.call(this, kind, ...rest);
  };
})()`;

/** In a page: the boxes of drawings that reach beyond their view box. */
export const OUTSIDE_THE_VIEW = `[...document.querySelectorAll(".iso-plate svg[viewBox]:not(.iso-swatch)")].filter((svg) => {
  const [box, view] = [svg.getBBox(), svg.viewBox.baseVal];
  return box.width > 0 && (box.x < view.x - 1 || box.y < view.y - 1
    || box.x + box.width > view.x + view.width + 1 || box.y + box.height > view.y + view.height + 1);
}).map((svg) => { const { x, y, width, height } = svg.getBBox(); return [x, y, width, height].map(Math.round).join(); })`;

export interface OpenOptions {
  /** Reduced motion. */
  calm?: boolean;
  /** Off unless asked for: without a GPU every frame of a shader is slow. */
  webgl?: boolean;
  width?: number;
  height?: number;
  /** The figure's stage. */
  stage?: string;
}

/** Call it at the top of a test file. */
export function examples() {
  const folder = kitFolder();
  cpSync(join(BUILT, "examples"), folder.path("examples"), { recursive: true });
  let browser: Promise<Browser> | undefined;
  afterAll(async () => (await browser)?.close());

  /** Runs `examples/<script>.mjs`, for example "dial-indicator/build", from another working folder. */
  const build = (script: string, ...flags: string[]) =>
    folder.node([folder.path(`examples/${script}.mjs`), ...flags], { cwd: tmpdir() });

  /** Opens a page of the folder, such as "examples/dial-indicator/dial-indicator.html". A complaint fails the test. */
  async function open(name: string, options: OpenOptions = {}) {
    const {
      calm = false,
      webgl = false,
      width = 1100,
      height = 1300,
      stage = ".iso-plate [tabindex]",
    } = options;
    browser ??= launchBrowser();
    const page = await (await browser).newPage();
    const address = pathToFileURL(folder.path(name)).href;
    const problems: string[] = [];
    onTestFinished(async () => {
      await page.close();
      expect(problems).toEqual([]);
    });
    page.on("pageerror", (error) => problems.push(String(error)));
    page.on("console", (line) => {
      // The software renderer remarks on itself.
      if (!/GL Driver Message|software WebGL/.test(line.text())) problems.push(line.text());
    });
    page.on("request", (request) => {
      if (request.url() !== address && !request.url().startsWith("data:")) problems.push(request.url());
    });
    const setCalm = (on: boolean) =>
      page.emulateMediaFeatures([{ name: "prefers-reduced-motion", value: on ? "reduce" : "no-preference" }]);
    await page.setViewport({ width, height });
    await setCalm(calm);
    await page.evaluateOnNewDocument(STEPPED_CLOCK);
    if (!webgl) await page.evaluateOnNewDocument(NO_WEBGL);
    await page.goto(address);

    /** The value of an expression in the page. */
    const ask = (expression: string): Promise<any> => page.evaluate(expression);
    const delivered = () => ask("testClock.delivered()");
    await delivered();

    /** The window's point at these shares of an element's box. */
    async function pointIn(selector: string, fx = 0.5, fy = 0.5): Promise<[number, number]> {
      const box = await page.$eval(selector, (one) => one.getBoundingClientRect().toJSON());
      return [box.left + fx * box.width, box.top + fy * box.height];
    }

    return {
      page,
      ask,
      delivered,
      pointIn,
      setCalm,
      /** Lets time pass: timers fire, and a frame comes every 1/fps s. */
      step: (seconds: number, fps = 30) => ask(`testClock.step(${seconds}, ${fps})`),
      /** Whether a frame is asked for. */
      awake: (): Promise<boolean> => ask("testClock.awake()"),
      readout: (): Promise<string> => ask('document.querySelector("[data-readout]").textContent'),
      attribute: (selector: string, key: string) =>
        page.$eval(selector, (one, k) => one.getAttribute(k), key),
      async press(...keys: KeyInput[]) {
        await page.focus(stage);
        for (const key of keys) await page.keyboard.press(key);
      },
      async hover(fx: number, fy: number, selector = stage) {
        await page.mouse.move(...(await pointIn(selector, fx, fy)));
        await delivered();
      },
      /** What the window shows of an element; `at` takes shares of its box and answers red, green and blue. */
      async shot(selector = stage) {
        const [[x, y], [right, bottom]] = [await pointIn(selector, 0, 0), await pointIn(selector, 1, 1)];
        const clip = { x, y, width: right - x, height: bottom - y };
        const picture = await page.screenshot({ clip, captureBeyondViewport: false });
        const { data, info } = await sharp(picture).removeAlpha().raw().toBuffer({ resolveWithObject: true });
        const at = (fx: number, fy: number) => {
          const start = (Math.floor(fy * info.height) * info.width + Math.floor(fx * info.width)) * 3;
          return [...data.subarray(start, start + 3)];
        };
        return { data, width: info.width, height: info.height, at };
      },
    };
  }

  return { folder, build, open };
}
