/*
 * Measures what a frame costs while the figure turns. Each run reads the browser's counters, lets
 * the page drive the figure, waits for its outcome and reads the counters again. The medians over
 * the runs are printed, and the raw runs are saved if a folder is given.
 */
import { join } from "node:path";
import { type Tab, writeFile } from "../browser/tab";
import { median } from "../median";
import type { Mode } from "./mode";

const [RUNS, FRAMES, STEP] = [3, 240, 1.1];

async function secondsSpent(tab: Tab): Promise<Record<string, number>> {
  const { metrics } = await tab.send<{ metrics: { name: string; value: number }[] }>(
    "Performance.getMetrics",
  );
  return Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
}

/**
 * The counters only grow, so a run's share is the difference between two readings. They are in
 * seconds: 0.48 s more over 240 frames comes to 2 ms per frame.
 */
async function timedRun(tab: Tab) {
  const before = await secondsSpent(tab);
  const figure = tab.inPage("figure");
  await figure.drive(FRAMES, STEP);
  let run = await figure.outcome();
  // The outcome stays empty until the run is over, so it is asked for again until there is one.
  while (!run) run = await figure.outcome();
  const after = await secondsSpent(tab);
  const perFrame = (name: string) => ((after[`${name}Duration`] - before[`${name}Duration`]) * 1000) / FRAMES;
  return {
    ...run,
    task: perFrame("Task"),
    script: perFrame("Script"),
    style: perFrame("RecalcStyle"),
    layout: perFrame("Layout"),
  };
}

/** A measurement: it never fails the run. */
export const perf: Mode = async (tab, { throttle, out }) => {
  // The browser collects these metrics only once the domain is enabled, so this must come before
  // the first run.
  await tab.send("Performance.enable");
  const runs: Awaited<ReturnType<typeof timedRun>>[] = [];
  while (runs.length < RUNS) runs.push(await timedRun(tab));
  // Each figure gets its own median, so one printed line may mix values from different runs.
  const of = (what: keyof (typeof runs)[number], decimals = 2) =>
    median(runs.map((run) => run[what])).toFixed(decimals);
  const { width, scale } = tab.viewport;
  const figures = [
    `set() ${of("setMedian")} ms (p95 ${of("setP95")})`,
    `task ${of("task")} ms · script ${of("script")} ms · style ${of("style")} ms · layout ${of("layout")} ms per frame`,
    `frame interval ${of("gapMedian", 1)} ms (p95 ${of("gapP95", 1)})`,
    `${runs[0].live} live elements · ${of("writes", 0)} writes and ${of("moved", 0)} moves per frame`,
  ];
  console.log(
    `perf at ${width} px, DPR ${scale}, ${throttle}× CPU, median of ${RUNS} runs of ${FRAMES} frames at ${STEP}°: ${figures.join(" · ")}`,
  );
  if (out) writeFile(join(out, `perf-${width}-${throttle}x.json`), JSON.stringify(runs, null, 1), "utf8");
};
