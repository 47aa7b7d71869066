/*
 * Takes one or more pictures of an element on a page and prints what its readout said. The options
 * are read and refused before the browser opens. In the page the order is fixed: settle, scroll
 * through, hover, press keys, first picture, later pictures, report. Hover and keys come first so
 * that the pictures show the state they lead to.
 */
import { setTimeout as pause } from "node:timers/promises";
import { CommandError, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { hover, picture, press } from "./browser/hands";
import { withPage, writeFile } from "./browser/tab";
import { numbersOf, positive, textOf, usageStatus, viewportOf } from "./command-line";

export { chromePath } from "./browser/places";

const USAGE = `node scripts/capture.mjs <page.html | figure.svg | address> [options]

  --out <png>           where the picture goes (capture.png)
  --width <px>          viewport width (1440; 390 for a phone)
  --height <px>         viewport height (1000)
  --scale <n>           device pixel ratio (2)
  --wait <ms>           time for the page to settle (2500)
  --select <css>        element to clip to (.iso-plate)
  --zoom <x,y,w,h>      close-up, in CSS px from the element's top-left corner
  --zoom-scale <n>      pixel ratio of a close-up (4)
  --hover <fx,fy>       first move the mouse to these fractions of the element
  --key <keys>          first press these keys, separated by commas. A comma is written Comma, a blank Space.
                        Tab is skipped: the tool focuses the figure itself.
  --times <ms,...>      further pictures this long after the first, saved as the output name with -<ms> added.
                        A picture takes 60 to 200 ms, so delays closer together than that are taken late.
  --reduced             emulate prefers-reduced-motion
  --theme <dark|light>  emulate prefers-color-scheme`;

const TOOL = { profile: "iso-capture-", consoleLimit: 400, exceptionLimit: 600 };
const SPELLED = new Map([
  ["Comma", ","],
  ["Space", " "],
]);

async function capture(args: string[]) {
  const options = readOptions(args, ["reduced", "help"]);
  const [page] = options.words;
  const status = usageStatus(args, USAGE, !page);
  if (status !== undefined) return status;

  const [out = "capture.png", select, keys, theme] = ["out", "select", "key", "theme"].map((name) =>
    textOf(options, name),
  );
  const viewport = viewportOf(options, 1000, 2);
  // A negative wait counts as 0.
  const wait = Math.max(0, options.number("wait", 2500));
  const zoom = numbersOf(options, "zoom", 4);
  // The clip scale multiplies the device pixel ratio, so it is divided out here: a zoom scale of 4
  // at a ratio of 2 gives 2. Without a zoom it stays 1.
  const clipScale = zoom ? positive(options, "zoom-scale", 4) / viewport.scale : 1;
  const pointer = numbersOf(options, "hover", 2);
  // The loop below can only wait forwards, so the delays must ascend. Without the comparator they
  // would sort as text, with 1000 before 200.
  const delays = numbersOf(options, "times")?.sort((a, b) => a - b) ?? [];

  await withPage(TOOL, { page, ...viewport, theme, reduced: options.has("reduced") }, async (tab) => {
    const probe = tab.inPage("probe");
    const measure = async () => {
      const box = await probe.boxOf(select);
      if (!box) throw new CommandError(`Capture target not found: ${select ?? ".iso-plate"}`);
      return box;
    };
    // The wait is split around the scroll: 2500 ms become 1500 before it and 1000 after, while 800
    // ms are all spent before it.
    await pause(Math.min(wait, 1500));
    await probe.scrollThrough();
    await pause(Math.max(0, wait - 1500));
    // Each save replaces this box, so the clip reported at the end is that of the last picture.
    let box = await measure();

    if (pointer) {
      await pause(300);
      await hover(tab, await measure(), pointer[0], pointer[1]);
      await pause(1200);
    }
    if (keys) {
      await probe.focus(select);
      // The list is split at commas, which is why a comma as a key must be spelled out. Empty
      // entries from doubled commas fall away.
      for (const key of keys.split(",").filter((one) => one && one !== "Tab")) {
        await press(tab, SPELLED.get(key) ?? key);
        await pause(250);
      }
      await pause(1200);
    }

    // The element is measured again for each picture, since a hover, a key or an animation may
    // have moved or resized it.
    const save = async (path: string) =>
      writeFile(path, await picture(tab, (box = await measure()), 6, clipScale, zoom), "base64");
    const saved = await save(out);
    // Every delay counts from here, not from the picture before, so the time a picture takes does
    // not add up. With delays of 100 and 200 and pictures of 150 ms, the second starts at once, at
    // about 250.
    const began = Date.now();
    const later = [];
    for (const delay of delays) {
      await pause(Math.max(0, began + delay - Date.now()));
      // With the output a.png and a delay of 300 this gives a-300.png.
      await save(`${out.replace(/\.png$/, "")}-${delay}.png`);
      later.push(`+${delay}ms "${await probe.readout(select)}"`);
    }

    const [x, y, w, h] = [box.x, box.y, box.w, box.h].map(Math.round);
    const sideways = (await probe.scrollsSideways()) ? "YES" : "no";
    console.log(`saved ${saved}`);
    console.log(
      `clip ${x},${y} ${w}x${h} · readout "${await probe.readout(select)}" · scrolls sideways: ${sideways}`,
    );
    if (later.length) console.log(`readout over time: ${later.join(" · ")}`);
    tab.printProblems();
  });
}

await runAsProgram(import.meta.url, capture);
