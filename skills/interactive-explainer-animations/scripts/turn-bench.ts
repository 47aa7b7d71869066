/*
 * Measures how much CPU time a turning scene takes per frame. The scene, one frame per run and the
 * cameras of 360 poses are made once, outside the timed part. Each round then emits the runs into
 * those shared frames and puts the layers in order from them, so emit has to come first in a pose.
 * A short round warms up the code, and the medians of the later rounds are printed by kind, for
 * the slowest parts and for the whole frame.
 */
import { CommandError, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { times } from "../kit/geometry/numbers";
import { TURN } from "../kit/turn";
import type { CameraSet } from "../kit/turning/poses";
import type { PreparedScene, TurnFrame } from "../kit/turning/records";
import { loadBuild } from "./build-module";
import { positive, usageStatus } from "./command-line";
import { median } from "./median";

const USAGE = `node scripts/turn-bench.mjs <build.mjs> [--rounds 7] [--unit 1]

Times the runtime's emit and order over 360 angles as CPU time, without a browser, and takes the median of 7 rounds.
The build module must export T, a turning scene that is built, and may export follow.`;

const ANGLES = 360;
const WARM_UP = 20;

/** One turn. All times are milliseconds a frame. */
function timedRound(scene: PreparedScene, frames: TurnFrame[], poses: CameraSet[]) {
  const parts = new Float64Array(scene.runs.length);
  // The order found for one pose is handed to the next, so only the first pose of a round starts
  // from rest.
  let orders = scene.layers.map(({ rest }) => rest);
  let order = 0;
  const [cpuBefore, began] = [process.cpuUsage(), performance.now()];
  for (const cams of poses) {
    for (const run of scene.runs) {
      const start = performance.now();
      // A run whose group has no camera of its own takes the world's.
      TURN.emit(run, cams[run.group] ?? cams.world, frames[run.index]);
      parts[run.index] += performance.now() - start;
    }
    const start = performance.now();
    orders = scene.layers.map((layer, i) => TURN.order(layer, frames, cams, orders[i], {}, scene));
    order += performance.now() - start;
  }
  // cpuUsage counts microseconds, hence the division by 1000 below: 720000 over 360 poses is 2 ms
  // a frame.
  const { user, system } = process.cpuUsage(cpuBefore);
  const each = (ms: number) => ms / poses.length;
  return {
    parts: parts.map(each),
    order: each(order),
    wall: each(performance.now() - began),
    cpu: each((user + system) / 1000),
  };
}

/**
 * Kinds come out dearest first, by their total and not by their cost per part.
 */
function kindLines(parts: { kind: string; ms: number }[]): string[] {
  return [...new Set(parts.map(({ kind }) => kind))]
    .map((kind) => ({ kind, costs: parts.filter((part) => part.kind === kind).map(({ ms }) => ms) }))
    .map((entry) => ({ ...entry, total: entry.costs.reduce((sum, ms) => sum + ms) }))
    .sort((a, b) => b.total - a.total)
    .map(
      ({ kind, costs, total }) =>
        `${kind.padEnd(11)} ${String(costs.length).padStart(4)} parts · ${(total / costs.length).toFixed(4)} ms per part · ` +
        `${total.toFixed(3)} ms per frame · slowest ${Math.max(...costs).toFixed(4)} ms`,
    );
}

async function turnBench(args: string[]) {
  const options = readOptions(args, ["help"]);
  const [path] = options.words;
  const status = usageStatus(args, USAGE, !path);
  if (status !== undefined) return status;
  const count = options.number("rounds", 7);
  if (!Number.isInteger(count) || count < 1)
    throw new CommandError("--rounds must be a whole number above 0");
  const unit = positive(options, "unit", 1);
  const { T, follow = (values) => values } = await loadBuild(path);
  const group = T.groups.find(({ kind }) => kind === "turn");
  if (!group) throw new CommandError(`${path} has no turn group`);

  const scene = TURN.prepare(T.data, { unit });
  const frames = scene.runs.map((run) => TURN.frame(run));
  // Off the whole degrees, where faces stand exactly edge-on.
  const poses = times(ANGLES, (i) => TURN.cams(scene, follow({ [group.name]: i + 0.37 })));
  // The result is dropped: this run gives the engine time to compile the hot code before the
  // rounds count.
  timedRound(scene, frames, poses.slice(0, WARM_UP));
  const rounds = times(count, () => timedRound(scene, frames, poses));

  // Each figure has its own median, so the ones printed together needn't stem from the same round.
  const of = (what: "order" | "wall" | "cpu") => median(rounds.map((round) => round[what])).toFixed(3);
  const parts = scene.runs.map(({ name, kind, index }) => ({
    name,
    kind: kind === "tube" ? "tube chunk" : kind,
    ms: median(rounds.map((round) => round.parts[index])),
  }));
  const slowest = [...parts].sort((a, b) => b.ms - a.ms).slice(0, 6);
  // The divisions turn flat lists into counts: 5 numbers to a plane, 2 to a dynamic entry.
  const layers = scene.layers.map(
    ({ name, parts: { length }, planar, dynamic }) =>
      `${name}: ${length} parts, ${planar.length / 5} planes, ${dynamic.length / 2} dynamic`,
  );
  const lines = [
    `turn-bench ${path} · ${parts.length} parts · ${ANGLES} angles · median of ${count} rounds · unit ${unit}`,
    ...kindLines(parts),
    `slowest parts: ${slowest.map(({ name, ms }) => `${name} ${ms.toFixed(3)}`).join(" · ")}`,
    `order ${of("order")} ms per frame (${layers.join("; ")})`,
    `frame ${of("wall")} ms wall · ${of("cpu")} ms CPU`,
  ];
  console.log(lines.join("\n  "));
}

await runAsProgram(import.meta.url, turnBench);
