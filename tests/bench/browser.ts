/*
 * Measures how quickly the program's browser pane shows a page, beside a bare browser window of
 * the same size showing the same page. Clicks are timed inside the page until a pixel changes, and
 * scrolling is judged by frames counted over a fixed time. The pane and the bare window run
 * through the same two functions, which find out for themselves where they are. A last figure
 * counts the frames of a pane that nobody scrolls.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { launchBrowser, startProgram } from "../support/rig";
import { startWebSite } from "../support/web-site";
import { median, type Row } from "./rows";

const SECONDS = 3;
/**
 * An odd number, so that the median is one of the measured times.
 */
const CLICKS = 9;

/** The frames that a page counts while the wheel turns as fast as the screen is drawn. */
async function framesWhileScrolling(page: Page, x: number, y: number, turning = true) {
  const input = await page.createCDPSession();
  const wheel = { type: "mouseWheel", x, y, deltaX: 0, deltaY: 40 } as const;
  // A turn every 16 ms makes about 60 a second. The sends are not awaited, so a slow page does not
  // slow the wheel down. With `turning` off the timer sends nothing.
  const timer = setInterval(() => turning && input.send("Input.dispatchMouseEvent", wheel), 16);
  const frames = await page.evaluate(async (seconds) => {
    let count = 0;
    // In the program, the frames handed to the pane are counted. A bare window has no such signal,
    // so scroll events stand in, which browsers fire at most once per drawn frame. 180 in 3
    // seconds make 60.
    if (window.kelvoDesktop) window.kelvoDesktop.browser.onFrame(() => count++);
    else addEventListener("scroll", () => count++);
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    return count;
  }, SECONDS);
  clearInterval(timer);
  // Lets the scrolling run out before the next measurement.
  await sleep(1000);
  return frames / SECONDS;
}

/** From the button going down until the changed corner has been drawn. */
async function clickToFrame(page: Page, x: number, y: number) {
  const times: number[] = [];
  for (let click = 0; click < CLICKS; click += 1) {
    const watch = await page.evaluateHandle(() => {
      const shown = document.querySelector<HTMLCanvasElement>("#browserBody > canvas");
      const probe = new OffscreenCanvas(1, 1).getContext("2d")!;
      // In the pane one pixel near the corner is copied to a 1 by 1 canvas, and a red value above
      // 128 counts as light. The bare page has no such canvas and is asked for its own variable.
      const isLight = () => {
        if (!shown) return "on" in window && window.on === true;
        probe.drawImage(shown, 50, 50, 1, 1, 0, 0, 1, 1);
        return probe.getImageData(0, 0, 1, 1).data[0] > 128;
      };
      const before = isLight();
      const taken = new Promise<number>((resolve) => {
        // The event's time stamp and `performance.now` use the same clock, so their difference is
        // the delay. At least one frame passes before the pixel is looked at, and `capture` lets
        // this run ahead of handlers further down the page.
        const measure = async ({ timeStamp }: Event) => {
          do await new Promise(requestAnimationFrame);
          while (isLight() === before);
          resolve(performance.now() - timeStamp);
        };
        addEventListener("mousedown", measure, { once: true, capture: true });
      });
      // The promise is wrapped in an object because a bare one would be awaited here, before the
      // click that fulfils it.
      return { taken };
    });
    await page.mouse.click(x, y);
    times.push(await watch.evaluate(({ taken }) => taken));
    await sleep(200);
  }
  return median(times);
}

/** A long page in the browser pane, beside the same page in a bare window of the same size. */
export async function measureBrowser(): Promise<Row[]> {
  const site = await startWebSite();
  const url = `${site.origin}/long`;
  const program = await startProgram();
  const bareBrowser = await launchBrowser();
  try {
    const page = await program.page();
    await page.evaluate((url) => window.kelvoBrowserPane!.open({ url, waitLoad: true }), url);
    const box = (await (await page.waitForSelector("#browserBody > canvas:not([hidden])"))!.boundingBox())!;
    // 100 pixels in from the canvas's corner, which is the same spot of the page as 100, 100 in
    // the bare window.
    const [x, y] = [box.x + 100, box.y + 100];
    const bare = await bareBrowser.newPage();
    await bare.setViewport({ width: Math.round(box.width), height: Math.round(box.height) });
    await bare.goto(url);
    // The entries are awaited one after another, so no measurement disturbs the next.
    return [
      {
        name: "browser pane: click to drawn frame",
        value: await clickToFrame(page, x, y),
        beside: await clickToFrame(bare, 100, 100),
        unit: "ms",
      },
      {
        name: "browser pane: scrolling a long page",
        value: await framesWhileScrolling(page, x + 300, y),
        beside: await framesWhileScrolling(bare, 400, 100),
        unit: "frames/s",
      },
      {
        name: "browser pane: a still page",
        value: await framesWhileScrolling(page, x, y, false),
        unit: "frames/s",
      },
    ];
  } finally {
    // The site is closed last, as both browsers still show its page until then.
    await bareBrowser.close();
    await program.quit();
    await program.dispose();
    site.close();
  }
}
