/*
 * Joins a video and its scrolling shot panel into one picture through a single ffmpeg filter
 * graph. The command checks that the panel files exist and match the study, plans the motion,
 * writes it to a command file and then encodes. While ffmpeg runs, sendcmd reads that file and
 * steers filters by name, so the names given to the crops and overlays in the graph must agree
 * with those in the commands.
 */
import { existsSync, writeFileSync } from "node:fs";
import { parse, resolve } from "node:path";
import { messageOf } from "../../_shared/front";
import { commandWords } from "../study/arguments";
import { shotsOf } from "../study/document";
import { readStudy } from "../study/files";
import { probe } from "../study/measure";
import {
  baseChain,
  type Composition,
  encode,
  ffmpegArgs,
  refuseOwnSource,
  SOUND,
  stackChain,
  videoChain,
} from "./encode";
import { type PanelMeasure, panelFiles, readPanels } from "./layout";
import { commandFile, type MotionPlan, motionPlan } from "./motion";

interface Order extends Composition {
  motion: MotionPlan;
  view: PanelMeasure["view"];
  /** The path of the command file. */
  commands: string;
  hasAudio: boolean;
}

/** ffmpeg unescapes twice: once the graph, once the filter's options. */
const inGraph = (path: string) => `'${path.replace(/[\\:']/g, "\\$&").replaceAll("'", "'\\''")}'`;

export function composeArgs(order: Order): string[] {
  const { layout, view, commands } = order;
  const { bands, initial, parkY } = order.motion;
  const lits = bands.map((_, band) => `[lit${band}]`).join("");
  // The tall images are as wide as the panel, so each piece is cut where it is laid back.
  const crop = (name: string, height: number, y: number) =>
    `crop@${name}=w=${view.width}:h=${height}:x=${view.x}:y=${y}[${name}]`;
  // With two bands the labels run from [base] and [win] to [p0], then over [band0] to [p1] and
  // over [band1] to [p2], and stackChain gets the count 2. A labelled output can be used just
  // once, so the image of input 3 is split into one copy per band.
  const graph = [
    videoChain(layout),
    `${baseChain(layout)},sendcmd=f=${inGraph(commands)}[base]`,
    `[2:v]fps=${layout.fps},${crop("win", view.height, initial.offset)}`,
    `[3:v]fps=${layout.fps}${bands.length > 1 ? `,split=${bands.length}${lits}` : "[lit0]"}`,
    ...bands.map((height, band) => `[lit${band}]${crop(`band${band}`, height, initial.top)}`),
    `[base][win]overlay@win=x=${view.x}:y=${view.y}[p0]`,
    ...bands.map((_, band) => {
      // The initial band starts at its place on the screen; the others start at parkY.
      const y = band === initial.band ? initial.screenY : parkY;
      return `[p${band}][band${band}]overlay@band${band}=x=${view.x}:y=${y}[p${band + 1}]`;
    }),
    stackChain(layout, bands.length),
  ];
  return ffmpegArgs(order, graph, order.hasAudio ? SOUND : undefined);
}

export async function cmdCompose(args: string[]): Promise<void> {
  const words = commandWords(args);
  const shots = shotsOf(readStudy(words.file));
  const video = words.text("--video");
  if (!video) throw new Error("compose 要 --video <片>");
  const { hasAudio } = await probe(video);
  const folder = words.text("--panels") ?? "panels";
  const out = words.text("-o") ?? words.text("--out") ?? `${parse(video).name}-sync.mp4`;
  refuseOwnSource({ video, out });
  const files = panelFiles(folder);
  const missing = Object.values(files).find((file) => !existsSync(file));
  if (missing) throw new Error(`${missing} 不在，先跑 panels`);
  const { layout, rows, view, content, panel } = readPanels(folder);
  const idsOf = (list: { id: string }[]) => list.map(({ id }) => id).join();
  // The ids are compared in order as one string, so a missing, added or moved shot stops the run
  // before anything is written.
  if (idsOf(rows) !== idsOf(shots)) throw new Error("面板里的镜头和底稿对不上，先重跑 panels");

  // An option that was not given is undefined here. The report at the end prints the values held
  // by the motion plan, not these.
  const asked = { easeSeconds: words.number("--ease"), anchorRow: words.number("--anchor") };
  const motion = motionPlan({ shots, rows, view, content, panelHeight: panel.height, ...asked });
  const commands = resolve(folder, "motion.cmd");
  // Must be written before encoding starts, since the graph holds only the path of this file.
  writeFileSync(commands, `${commandFile(motion.commands)}\n`);
  await encode(composeArgs({ video, ...files, out, layout, motion, view, commands, hasAudio })).catch(
    (error) => {
      // This tool's failures all end with 1, whatever ffmpeg ended with.
      throw new Error(messageOf(error));
    },
  );

  const { width, height, durationSeconds } = await probe(out);
  console.error(
    `[compose] ${out} — ${width}×${height} / ${durationSeconds}s / ${layout.stack === "hstack" ? "画面在左" : "画面在上"}`,
  );
  // anchorRow counts from 0, so the message adds 1.
  console.error(
    `[compose] 当前镜头钉在第 ${motion.anchorRow + 1} 行，切点处滚 ${motion.easeSeconds}s 到位后停住（全表 ${content}px，行高 ${motion.bands.join("/")}px）`,
  );
}
