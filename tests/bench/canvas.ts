/*
 * Measures a canvas of 1000 nodes twice, once with empty cards and once with picture and film
 * files, and sets the figures side by side. A visit starts its own program, saves the project,
 * opens it cold, opens it again warm, and takes frame times and memory from the warm page. Between
 * the two openings the previews seen in the cold one are made outside the program, as a measure
 * for the time it took to fill in. The functions inside the page pass their figures through
 * `window`.
 */
import { execFile, execFileSync } from "node:child_process";
import { linkSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Frame, Page } from "puppeteer-core";
import sharp from "sharp";
import { sum } from "../../common/values";
import { type Program, startProgram } from "../support/rig";
import { type Row, timed } from "./rows";

const NODES = 1000;
const EDGES = 1500;
const PROJECT = "大画布";
/**
 * Used for the files and for the sizes noted in the nodes, so that both agree.
 */
const PICTURE = { width: 1536, height: 1024 };
const FILM = { width: 1280, height: 720 };

/**
 * Gives the extra fields of a node that shows a file: index 1 as an image points to `1.png`, index
 * 3 as a video to `3.mp4`. Other kinds get nothing.
 */
function mediumOf(kind: string, index: number) {
  if (kind !== "image" && kind !== "video") return {};
  const [{ width, height }, ending] = kind === "image" ? [PICTURE, "png"] : [FILM, "mp4"];
  return {
    src: `kelvo-media://media/${index}.${ending}`,
    status: "ready",
    mediaWidth: width,
    mediaHeight: height,
  };
}

/** Every node has a file of its own. */
async function layMedia(folder: string, nodes: { id: string; src?: string }[]) {
  mkdirSync(folder, { recursive: true });
  // Plain gray would compress to almost nothing; noise gives the file a weight worth decoding.
  const noise = { type: "gaussian", mean: 128, sigma: 30 } as const;
  await sharp({ create: { ...PICTURE, channels: 3, background: "gray", noise } }).toFile(
    join(folder, "png.png"),
  );
  const film = `testsrc2=s=${FILM.width}x${FILM.height}:d=5`;
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-f",
    "lavfi",
    "-i",
    film,
    "-pix_fmt",
    "yuv420p",
    join(folder, "mp4.mp4"),
  ]);
  // The files are hard links to one picture and one film, so they take up the space of two while
  // having separate names. For `1.png` the last three letters give the source `png.png`. Nodes
  // without a source drop out.
  for (const name of nodes.flatMap(({ src }) => src?.split("/").at(-1) ?? []))
    linkSync(join(folder, `${name.slice(-3)}.${name.slice(-3)}`), join(folder, name));
}

/** A project as a busy week leaves it: texts, tables, pictures and films, wired across. */
function largeProject(hasMedia: boolean) {
  const kinds = ["text", "image", "table", "video", "image"];
  // Forty nodes to a row: index 41 lies at x 460, y 420. Kinds repeat every five nodes, three of
  // which show a file, which makes 600 files in all. Spreading `false` adds no fields.
  const nodes = Array.from({ length: NODES }, (_, index) => ({
    id: `node-${index + 1}-b`,
    type: kinds[index % kinds.length],
    title: `节点 ${index + 1}`,
    x: (index % 40) * 460,
    y: Math.floor(index / 40) * 420,
    width: 300,
    height: 240,
    text: "雨夜街头，一只橘猫抬起头。".repeat(6),
    references: [],
    columns: ["镜头", "画面"],
    rows: [["1", "雨夜街头"]],
    ...(hasMedia && mediumOf(kinds[index % kinds.length], index)),
  }));
  // The two factors scatter the wires over the canvas: edge 1 runs from index 7 to index 14. Since
  // 6 times the index plus 1 is odd, it is no multiple of 1000, and so no edge joins a node to
  // itself.
  const edges = Array.from({ length: EDGES }, (_, index) => ({
    id: `edge-${index}`,
    from: nodes[(index * 7) % NODES].id,
    to: nodes[(index * 13 + 1) % NODES].id,
  }));
  return { nodes, edges, counter: NODES };
}

/** The 95th percentile of the times between frames while something goes on. */
export async function frameTime(page: Page | Frame, during: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    // Kept on `window` so that the second evaluation can stop the loop and fetch the times.
    const bench = { times: [] as number[], last: performance.now(), on: true };
    const tick = (now: number) => {
      bench.times.push(now - bench.last);
      bench.last = now;
      if (bench.on) requestAnimationFrame(tick);
    };
    requestAnimationFrame(tick);
    Object.assign(window, { bench });
  });
  await during();
  const times: number[] = await page.evaluate(() => {
    const { bench } = window as unknown as { bench: { on: boolean; times: number[] } };
    bench.on = false;
    // The first entry runs from the setup to the first frame, not from frame to frame, so the
    // start is cut off.
    return bench.times.slice(2);
  });
  times.sort((a, b) => a - b);
  // Of 200 sorted times this takes index 190. With no times at all the answer is 0.
  return times[Math.floor(times.length * 0.95)] ?? 0;
}

/**
 * Moves 270 pixels to the right in 90 steps, swinging up to 60 pixels up and down, so that both
 * directions are exercised.
 */
export async function drag(page: Page, from: { x: number; y: number }, button: "left" | "middle" = "left") {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down({ button });
  for (let step = 1; step <= 90; step += 1)
    await page.mouse.move(from.x + step * 3, from.y + Math.sin(step / 8) * 60);
  await page.mouse.up({ button });
}

async function wheel(page: Page) {
  await page.keyboard.down("Control");
  // Ten turns one way and ten back, three times over, keep the zoom near where it began.
  for (let step = 0; step < 60; step += 1) await page.mouse.wheel({ deltaY: step % 20 < 10 ? -40 : 40 });
  await page.keyboard.up("Control");
}

/** Where a node's heading lies on the screen now. */
const heading = (page: Page) =>
  page.evaluate(() => {
    const boxes = [...document.querySelectorAll(".node-heading")].map((one) => one.getBoundingClientRect());
    // A heading counts if its middle lies below the top 200 pixels and nothing covers it there, as
    // the mouse would otherwise grab something else. Without one the answer is null.
    const free = boxes
      .map(({ x, y, width, height }) => ({ x: x + width / 2, y: y + height / 2 }))
      .filter(({ x, y }) => y > 200 && document.elementFromPoint(x, y)?.closest(".node-heading"));
    return free[0] ?? null;
  });

/** Of all the browser's processes, each shared page counted once; Linux alone tells that. */
async function memoryOf(page: Page): Promise<number> {
  const session = await page.browser().target().createCDPSession();
  const { processInfo } = await session.send("SystemInfo.getProcessInfo");
  // Pss splits a shared page among the processes that use it, so the figures can be added up. They
  // are in kilobytes, hence the division by 1024.
  const kilobytes = processInfo.map(
    ({ id }) => /^Pss: +(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, "utf8"))?.[1],
  );
  return sum(kilobytes.map(Number)) / 1024;
}

/** Until the nodes are drawn, and until the last picture in view is. */
async function open(program: Program) {
  const page = await program.page();
  const started = await page.evaluate((name) => {
    // The project is shown from far away, where one drawing holds all pictures.
    const drawn = new Map<unknown, number>();
    const { drawImage } = CanvasRenderingContext2D.prototype;
    // Put in place before the project is opened, or the earliest pictures would be missed.
    CanvasRenderingContext2D.prototype.drawImage = function (
      this: CanvasRenderingContext2D,
      ...given: never
    ) {
      const [picture] = given as [unknown];
      // Just the first drawing of a bitmap is noted. A map keeps the order of insertion, so the
      // times come out from earliest to latest.
      if (picture instanceof ImageBitmap && !drawn.has(picture)) drawn.set(picture, performance.now());
      return drawImage.apply(this, given);
    };
    Object.assign(window, { drawn });
    const now = performance.now();
    window.replica?.openWorkspace(name);
    return now;
  }, PROJECT);
  await page.waitForFunction((count) => window.canvasDemo?.getState().nodes.length === count, {}, NODES);
  const usable = await page.evaluate(() => {
    window.canvasDemo?.fit();
    // The second callback runs after the first frame has been handled, so its time stamp means
    // that the fitted canvas has been through a frame.
    return new Promise<number>((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  });
  const names = await page.evaluate(() => {
    const { nodes, zoom, panX, panY } = window.canvasDemo!.getState();
    const view = document.querySelector("#canvasViewport")!.getBoundingClientRect();
    // Tells whether a stretch overlaps the view: at zoom 0.1 and pan 50, a node at x 460 with
    // width 300 covers 96 to 126.
    const meets = (start: number, length: number, size: number) => start < size && start + length > 0;
    return nodes
      .filter(({ x, width }) => meets(x * zoom + panX, width * zoom, view.width))
      .filter(({ y, height }) => meets(y * zoom + panY, height * zoom, view.height))
      .flatMap(({ src }) => src?.slice(src.lastIndexOf("/")) ?? []);
  });
  // Its source text is put into the waiting expression below, so it may use nothing but what the
  // page itself has.
  const drawn = () => [...(window as unknown as { drawn: Map<unknown, number> }).drawn.values()];
  // With empty cards there are no names, so this holds at once and `seen` becomes equal to
  // `usable`.
  await page.waitForFunction(`(${drawn})().length >= ${names.length}`, { timeout: 120_000 });
  await page.waitForNetworkIdle({ idleTime: 1500 });
  const times = await page.evaluate(drawn);
  // What is in view comes first.
  const seen = Math.max(usable, ...times.slice(0, names.length));
  return { page, usable: usable - started, seen: seen - started, names };
}

/** The same previews, made four at a time with nothing around them. */
const makeBare = (folder: string, names: string[]) =>
  timed(() =>
    Promise.all(
      [0, 1, 2, 3].map(async () => {
        // The four loops take names from one shared list until it is empty. Nothing is awaited
        // between taking and checking, so no name is taken twice. The caller's list is used up by
        // this.
        for (let name = names.pop(); name; name = names.pop()) {
          const file = join(folder, name);
          const frame = [
            "-v",
            "error",
            "-i",
            file,
            "-vf",
            "scale=128:-2",
            "-frames:v",
            "1",
            "-f",
            "mjpeg",
            "-",
          ];
          await (name.endsWith("png")
            ? sharp(file).resize(128).webp().toBuffer()
            : promisify(execFile)("ffmpeg", frame));
        }
      }),
    ),
  );

async function walk(page: Page): Promise<Record<string, number>> {
  const figures: Record<string, number> = {};
  // Zoom, horizontal pan and all x positions in one string, so that panning, zooming and dragging
  // a node each change it.
  const where = () =>
    page.evaluate(() => {
      const { nodes, zoom, panX } = window.canvasDemo!.getState();
      return `${zoom} ${panX} ${nodes.map(({ x }) => x)}`;
    });
  async function frames(what: string, gesture: () => Promise<void>) {
    // Loading that is still going on would lengthen the frames, so the network has to be quiet
    // first.
    await page.waitForNetworkIdle({ idleTime: 500 });
    const before = await where();
    figures[what] = await frameTime(page, gesture);
    // A gesture that missed its target would give fine frame times for a canvas at rest; this
    // stops the run instead.
    if ((await where()) === before) throw new Error(`${what} moved nothing`);
  }
  // The value is set by script, which fires no event, so the change is announced by hand.
  const zoomTo = (percent: number) =>
    page.$eval(
      "#zoomInput",
      (input, value) => Object.assign(input, { value }).dispatchEvent(new Event("change", { bubbles: true })),
      String(percent),
    );

  await page.keyboard.press("v");
  for (const percent of [10, 34, 100]) {
    await zoomTo(percent);
    await frames(`panning at ${percent} %`, () => drag(page, { x: 540, y: 420 }, "middle"));
    await frames(`zooming at ${percent} %`, () => wheel(page));
  }
  await zoomTo(50);
  // The heading is looked up at the time of the drag, as earlier gestures move things. If there is
  // none, nothing moves and `frames` throws.
  const dragNode = async () => {
    const node = await heading(page);
    if (node) await drag(page, node);
  };
  await frames("dragging one node", dragNode);
  await page.evaluate(() => {
    const { nodes, zoom, panX, panY } = window.canvasDemo!.getState();
    const distance = ({ x, y }: { x: number; y: number }) =>
      Math.hypot(x * zoom + panX - 200, y * zoom + panY - 450);
    // Nearest to the point 200, 450 of the canvas view. `toSorted` makes a copy, so the order of
    // the nodes in the state is left alone.
    const nearest = nodes.toSorted((a, b) => distance(a) - distance(b));
    window.canvasDemo!.select(nearest.slice(0, 50).map(({ id }) => id));
  });
  await frames("dragging 50 nodes", dragNode);
  return figures;
}

async function visit(hasMedia: boolean) {
  const program = await startProgram();
  try {
    const [doc, folder] = [largeProject(hasMedia), join(program.userData, "media")];
    // The files must lie in the media folder before the project that points to them is opened.
    if (hasMedia) await layMedia(folder, doc.nodes);
    const first = await program.page();
    await first.evaluate(
      (doc, name) => window.kelvoDesktop?.projects.save({ projectName: name, doc } as never),
      doc as object,
      PROJECT,
    );
    // The saving page is closed, so that the cold opening reads the project from what was saved.
    await first.close();
    const cold = await open(program);
    await cold.page.close();
    // Uses up the names from the cold opening. Without media the list is empty and the missing
    // folder is not touched.
    const bare = await makeBare(folder, cold.names);
    const warm = await open(program);
    const frames = await walk(warm.page);
    // Memory is read from `/proc`, so other systems report 0.
    return { cold, warm, bare, frames, memory: process.platform === "linux" ? await memoryOf(warm.page) : 0 };
  } finally {
    await program.dispose();
  }
}

/** Each figure with real media beside the same canvas with empty cards. */
export async function measureCanvas(): Promise<Row[]> {
  // One visit ends before the next begins, so the two programs do not compete for the machine.
  const [empty, real] = [await visit(false), await visit(true)];
  const row = (name: string, value: number, beside: number, unit = "ms") => ({
    name: `canvas: ${name}`,
    value,
    beside,
    unit,
  });
  // Both visits make the same gestures, so every name among the real figures is found among the
  // empty ones. The row about filling in is the exception to the pairing: it stands beside the
  // bare making of previews.
  return [
    row(`open ${NODES} nodes, until the pictures are seen`, real.warm.seen, empty.warm.seen),
    row("open without previews, until usable", real.cold.usable, empty.cold.usable),
    row("open without previews, until filled in", real.cold.seen, real.bare),
    ...Object.entries(real.frames).map(([what, time]) =>
      row(`frame while ${what} (95th percentile)`, time, empty.frames[what]),
    ),
    row("the browser's memory", real.memory, empty.memory, "MB"),
  ];
}
