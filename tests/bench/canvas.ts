import type { Frame, Page } from "puppeteer-core";
import { startProgram } from "../support/rig";
import type { Row } from "./rows";

const NODES = 1000;
const EDGES = 1500;
const PROJECT = "大画布";

/** A project as a busy week leaves it: texts, tables and empty cards, wired across. */
function largeProject() {
  const kinds = ["text", "image", "table", "video", "text"];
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
  }));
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
    return bench.times.slice(2);
  });
  times.sort((a, b) => a - b);
  return times[Math.floor(times.length * 0.95)] ?? 0;
}

export async function drag(page: Page, from: { x: number; y: number }, button: "left" | "middle" = "left") {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down({ button });
  for (let step = 1; step <= 90; step += 1)
    await page.mouse.move(from.x + step * 3, from.y + Math.sin(step / 8) * 60);
  await page.mouse.up({ button });
}

async function wheel(page: Page) {
  await page.keyboard.down("Control");
  for (let step = 0; step < 60; step += 1) await page.mouse.wheel({ deltaY: step % 20 < 10 ? -40 : 40 });
  await page.keyboard.up("Control");
}

/** Where a text node's heading lies on the screen now. */
const heading = (page: Page) =>
  page.evaluate(() => {
    const boxes = [...document.querySelectorAll('[data-node-type="text"] .node-heading')].map((one) =>
      one.getBoundingClientRect(),
    );
    const box = boxes.find(({ x, y }) => x > 350 && x < 700 && y > 250 && y < 700);
    return box ? { x: box.x + 4, y: box.y + 4 } : null;
  });

export async function measureCanvas(): Promise<Row[]> {
  const program = await startProgram();
  try {
    const page = await program.page();
    await page.evaluate(
      (doc, name) => window.kelvoDesktop?.projects.save({ projectName: name, doc } as never),
      largeProject() as object,
      PROJECT,
    );
    const started = performance.now();
    await page.evaluate((name) => window.replica?.openWorkspace(name), PROJECT);
    await page.waitForFunction((count) => window.canvasDemo?.getState().nodes.length === count, {}, NODES);
    await page.evaluate(
      () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
    const opening = performance.now() - started;

    const bare = await frameTime(page, () => new Promise((done) => setTimeout(done, 1000)));
    const rows: Row[] = [{ name: `canvas: open ${NODES} nodes, ${EDGES} edges`, value: opening, unit: "ms" }];
    const frames = async (what: string, work: () => Promise<void>) =>
      void rows.push({
        name: `canvas: frame while ${what} (95th percentile)`,
        value: await frameTime(page, work),
        unit: "ms",
        beside: bare,
      });

    await page.keyboard.press("v");
    await page.mouse.move(700, 500);
    await frames("zooming", () => wheel(page));
    await frames("panning", () => drag(page, { x: 640, y: 420 }, "middle"));
    for (let tries = 0; tries < 4; tries += 1) if (!(await heading(page))) await wheel(page);
    const node = await heading(page);
    if (node) await frames("dragging one node", () => drag(page, node));
    await page.evaluate(() => {
      const nodes = window.canvasDemo?.getState().nodes.slice(0, 50) ?? [];
      window.canvasDemo?.select?.(nodes.map((one) => one.id));
    });
    const again = await heading(page);
    if (again) await frames("dragging 50 nodes", () => drag(page, again));
    return rows;
  } finally {
    await program.dispose();
  }
}
