// The analysis engine, a program of its own: decompose, review, apply-review and motion-probe.
import { readFile, writeFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { reasonOf } from "../../../common/values";
import { removeWork } from "../../base/work-files";
import { createFfmpeg } from "../../media/ffmpeg";
import { rounded } from "../words";
import { type Breakdown, placeOf, shotRecord, summaryOf, trackRecords } from "./breakdown";
import { reportOf } from "./report";
import { shotsOf } from "./shots";
import { type ReviewAnswer, withReview } from "./verdicts";
import { watch } from "./watch";

/**
 * What target means depends on the command: decompose and motion-probe take a film there, while
 * review and apply-review take the folder that an earlier decompose filled.
 */
const [command, target = "", ...rest] = process.argv.slice(2);
/**
 * The value is simply the word after the flag, so a flag and its value must be two separate
 * arguments.
 */
const option = (name: string) => (rest.includes(name) ? rest[rest.indexOf(name) + 1] : "");
const log = (text: string) => console.log(`${new Date().toTimeString().slice(0, 8)} INFO ${text}`);
/**
 * Counted from the start of the process, so loading the modules is part of it.
 */
const elapsed = () => rounded(process.uptime(), 2);

/**
 * Content is only what the caller claims: the JSON is parsed but not checked against the type.
 */
const read = async <Content>(name: string): Promise<Content> =>
  JSON.parse(await readFile(join(target, name), "utf8"));
const write = (folder: string, name: string, content: unknown) =>
  writeFile(join(folder, name), JSON.stringify(content, null, 2));

/**
 * An environment variable that is unset or empty gives way to the bare command name.
 */
const ffmpeg = createFfmpeg({
  ffmpegPath: () => process.env.KELVO_ENGINE_FFMPEG || "ffmpeg",
  ffprobePath: () => process.env.KELVO_ENGINE_FFPROBE || "ffprobe",
});

/** Loaded while the film is being watched. */
const drawing = () => import("./pictures");

/**
 * The half that decompose and motion-probe share: inspect the film, watch it, cut it into shots
 * and prepare the drawing. Without an argument the infinite limit falls away in Math.min and the
 * whole film is watched.
 */
async function measure(most = Number.POSITIVE_INFINITY) {
  const [file, folder] = [resolve(target), resolve(option("-o"))];
  const film = { ...(await ffmpeg.inspect(file)), file };
  if (!film.width || !film.seconds) throw new Error("这个文件里没有画面");
  const stills = join(folder, "stills");
  const onSecond = (second: number) => log(`read ${Math.round(second)}s`);
  // Loading the drawing module can run beside watching, but createPictures itself has to wait,
  // because it counts the stills that watching leaves behind.
  const [watched, { createPictures }] = await Promise.all([
    watch(ffmpeg, film, { seconds: Math.min(most, film.seconds), stills, onSecond }),
    drawing(),
  ]);
  const shots = shotsOf(watched, film);
  log(`detected ${shots.length} shots`);
  // Handed to the caller instead of being run here, since every sheet is still to be drawn from
  // the stills.
  const tidy = () => removeWork(stills);
  return { film, folder, shots, tidy, pictures: await createPictures(stills, folder) };
}

async function publish(folder: string, breakdown: Breakdown) {
  log("writing report");
  await write(folder, "breakdown.json", breakdown);
  await writeFile(join(folder, "report.html"), reportOf(breakdown));
}

/**
 * Shots are taken one after another, with only the two sheets of one shot drawn side by side, so
 * the log follows the order of the film.
 */
async function decompose() {
  const { film, folder, shots, pictures, tidy } = await measure();
  const records = [];
  for (const shot of shots) {
    const [sheet, motion_sheet] = await Promise.all([pictures.sheet(shot), pictures.motionSheet(shot)]);
    const record = shotRecord(shot, { sheet, motion_sheet });
    records.push(record);
    log(`${shot.id} det=${record.base.label} camera=${shot.camera.primitive}`);
  }
  const [storyboard, motion_storyboard] = await Promise.all([
    pictures.storyboard(shots),
    pictures.motionStoryboard(shots),
  ]);
  // Not before the storyboards are done: they read the same stills as the sheets.
  await tidy();
  const { seconds: duration, width, height, fps, hasSound: has_audio } = film;
  await publish(folder, {
    source: { filename: basename(film.file), duration, width, height, fps, has_audio },
    analysis: { seconds: elapsed(), vlm: { used: false, status: "off" } },
    audio: { has_audio },
    assets: { storyboard, motion_storyboard },
    summary: summaryOf(records),
    shots: records,
  });
}

async function motionProbe() {
  // A limit that is missing, zero or not a number becomes 60 seconds.
  const { folder, shots, pictures, tidy } = await measure(Number(option("--max-seconds")) || 60);
  // Promise.all keeps the order of its inputs, so after the storyboard is split off, sheets[at]
  // belongs to shots[at].
  const [motion_storyboard, ...sheets] = await Promise.all([
    pictures.motionStoryboard(shots),
    ...shots.map(pictures.motionSheet),
  ]);
  await tidy();
  // The first shot begins at the start of the film and not at a cut, so it is left out of the
  // cuts: shots starting at 0, 2.5 and 4 give 2.5 and 4.
  await write(folder, "motion_probe.json", {
    elapsed: elapsed(),
    sbd_engine: "kelvo_scene_flow",
    cuts: shots.slice(1).map(({ start }) => start),
    motion_storyboard,
    shots: shots.map((shot, at) => ({
      ...placeOf(shot),
      camera: shot.camera,
      trajectories: trackRecords(shot),
      motion_sheet: sheets[at],
    })),
  });
}

/**
 * Turns breakdown.json into a list of questions. Each shot goes in, also those already labelled by
 * measurement; only the unknown ones are marked as urgent.
 */
async function review() {
  const { shots } = await read<Breakdown>("breakdown.json");
  await write(target, "review_tasks.json", {
    shots: shots.map(({ id, index, duration, base, assets }) => ({
      id,
      index,
      duration,
      priority: base.label === "unknown" ? "high" : "normal",
      images: { sheet: assets.sheet },
      tool: { label_zh: base.label_zh, confidence: base.confidence, evidence: base.measured },
    })),
  });
}

async function applyReview() {
  const breakdown = await read<Breakdown>("breakdown.json");
  const answers = await read<{ shots: ReviewAnswer[] }>("review_answers.json");
  // Answers are matched by id and not by position. A shot without an answer keeps its verdict, and
  // an answer for an id that is not in the breakdown has no effect.
  const shots = breakdown.shots.map((shot) => {
    const answer = answers.shots.find(({ id }) => id === shot.id);
    return answer ? { ...shot, base: withReview(shot.base, answer, option("--by")) } : shot;
  });
  const analysis = { ...breakdown.analysis, vlm: { used: true, status: "reviewed" } };
  // Writes over the breakdown.json that was read, so a second run starts from the merged verdicts.
  // The summary is made again because the labels it rests on may have changed.
  await publish(target, { ...breakdown, analysis, shots, summary: summaryOf(shots) });
}

const COMMANDS = new Map([
  ["decompose", decompose],
  ["motion-probe", motionProbe],
  ["review", review],
  ["apply-review", applyReview],
]);

try {
  // A missing or unknown command finds nothing in the map, and its usage text, built from the same
  // keys, takes the same way out as any other failure.
  const run = COMMANDS.get(command);
  if (!run) throw new Error(`用法：${[...COMMANDS.keys()].join(" | ")}`);
  await run();
  console.log(`done in ${elapsed()}s`);
} catch (error) {
  console.error(`Error: ${reasonOf(error)}`);
  // After apply-review, 1 still means that the answers were merged.
  process.exitCode = 2;
}
