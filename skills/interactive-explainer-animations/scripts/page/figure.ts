// What the turn check asks of a figure beside its pictures.
import { median, quantile } from "../median";
import { SVG } from "./flatten";
import { figureOf } from "./stage";

export async function describe() {
  // A page may mount its figure a moment after it has loaded.
  for (let tries = 0; tries < 30 && !("__isoTurn" in window); tries++)
    await new Promise((done) => setTimeout(done, 50));
  const { W, H, svgs, theme } = figureOf();
  return { W, H, theme, layers: svgs.map((svg) => svg.dataset.live ?? null) };
}

/** The control of the line check: a line that ends on nothing. */
export function plantLine(): void {
  const line = document.createElementNS(SVG, "path");
  for (const [name, value] of Object.entries({
    class: "iso-line",
    "data-tone": "lo",
    d: "M5 5L25 9",
    "data-plant": "",
  }))
    line.setAttribute(name, value);
  figureOf().live[0]?.querySelector("[data-p]")?.append(line);
}

export function removeLine(): void {
  document.querySelector("[data-plant]")?.remove();
}

function inNextFrame<Result>(work: (time: number) => Result): Promise<Result> {
  return new Promise((resolve, reject) => {
    requestAnimationFrame((time) => {
      try {
        resolve(work(time));
      } catch (error) {
        reject(error);
      }
    });
  });
}

/** Turns a group on by one step on every frame of the page. */
async function turnOn(frames: number, step: number) {
  const { C, live } = figureOf();
  const name = C.scene().groups.find(({ kind }) => kind === "turn")?.name;
  if (!name) throw new Error("this figure has no turn group");
  const start = Number(C.values[name] ?? 0);
  const records = [];
  for (let i = 0; i < frames; i++) {
    // In the callback itself: what runs after an await is not counted as the page's script time.
    records.push(await inNextFrame((time) => ({ time, ...C.set({ [name]: start + i * step }) })));
  }
  const times = records.map(({ time }) => time);
  const gaps = times.slice(1).map((time, i) => time - times[i]);
  const costs = records.map(({ ms }) => ms);
  return {
    frames,
    setMedian: median(costs),
    setP95: quantile(costs, 0.95),
    writes: median(records.map(({ writes }) => writes)),
    moved: median(records.map(({ moved }) => moved)),
    gapMedian: median(gaps),
    gapP95: quantile(gaps, 0.95),
    live: live.reduce((count, svg) => count + svg.querySelectorAll("*").length, 0),
  };
}

let run: ReturnType<typeof turnOn> | undefined;

/** Hundreds of throttled frames outlast the time that one request may take: ask for the `outcome` until it is there. */
export function drive(frames: number, step: number): void {
  run = turnOn(frames, step);
  // Whoever asks for the outcome hears of it.
  run.catch(() => {});
}

export const outcome = () => Promise.race([run, new Promise<undefined>((late) => setTimeout(late, 20_000))]);
