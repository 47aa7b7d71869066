/*
 * Looks up a subcommand by name, parses the words after it and awaits its handler, whose number
 * becomes the exit status. Results go to standard output as JSON, a report or a rendered page,
 * while progress and failures go to standard error, so a redirect captures the result alone.
 * `seed` measures a film and prints a new document; the other commands start from a document read
 * from disk. `frames` writes the keyframes that `sheet` later tiles, so it has to run first.
 * `recut` prints a changed document and leaves saving it to the caller.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { readJson } from "../../../../_shared/files";
import { printJson } from "../../../../_shared/front";
import { renderHtml } from "../../../report/html";
import { renderMd } from "../../../report/markdown";
import { commandWords, type Words } from "../../../study/arguments";
import { buildSeed, recut } from "../../../study/cuts";
import {
  DEFAULT_PARAMS,
  type MotionTrack,
  paramsOf,
  type ShotsDoc,
  type StudyContext,
  shotsOf,
} from "../../../study/document";
import { isSameFile, isShotId, keyframesIn, readStudy } from "../../../study/files";
import { entryOf } from "../../../study/markup";
import { detectCuts, motionTrack, probe } from "../../../study/measure";
import { msgs, type Say } from "../../../study/messages";
import { twoDigits } from "../../../study/numbers";
import { stats } from "../../../study/stats";
import { extractKeyframe, tileSheet } from "../../../study/stills";
import { markOf, validate } from "../../../study/validate";
import { USAGE } from "./usage";

/** Answers the exit status, when it is not 0. `say` follows `--lang` alone, never the document. */
type Command = (words: Words, say: Say) => Promise<number | void> | number | void;

const FRAMES_AT_ONCE = 6;

function trackOf(words: Words): MotionTrack | null {
  const file = words.text("--track");
  return file ? readJson(file) : null;
}

/**
 * `lang` is null when `--lang` is absent; "zh" fills in only when the flag stands without a value.
 * `--frames` wins over the folder recorded in the document.
 */
function contextOf(words: Words, doc: ShotsDoc): StudyContext {
  const frameDir = words.text("--frames") ?? paramsOf(doc).frameDir;
  return {
    lang: words.has("--lang") ? (words.text("--lang") ?? "zh") : null,
    video: words.text("--video"),
    track: trackOf(words),
    frameDir,
    frameRel: frameDir,
    frameExists: keyframesIn(frameDir),
  };
}

/**
 * `??` replaces only a missing count, so an explicit 0 reaches the check and is refused, as is
 * 2.5.
 */
function countOf(words: Words, name: string, fallback: number): number {
  const count = words.number(name) ?? fallback;
  if (!Number.isInteger(count) || count < 1) throw new Error(`${name} 要一个正整数`);
  return count;
}

const COMMANDS: Record<string, Command> = {
  async seed(words, say) {
    const video = words.file;
    if (!video) throw new Error("seed 要一个视频文件");
    const params = {
      sceneThreshold: words.number("--threshold") ?? DEFAULT_PARAMS.sceneThreshold,
      minShotSeconds: words.number("--min") ?? DEFAULT_PARAMS.minShotSeconds,
    };
    const trackFile = words.text("--track");
    // The track is written to this path at the end, so naming the film here would overwrite it.
    // The check comes before any measuring.
    if (trackFile && isSameFile(trackFile, video)) throw new Error("--track 不能是原片");
    const meta = await probe(video);
    // Cut detection and motion tracking run side by side. With `--no-motion` the track is null and
    // no track file is written below, even if `--track` names one.
    const [cuts, track] = await Promise.all([
      detectCuts(video, params.sceneThreshold),
      words.has("--no-motion") ? null : motionTrack(video, DEFAULT_PARAMS.trackHz),
    ]);
    const about = {
      source: basename(video),
      title: words.text("--title"),
      lang: words.text("--lang"),
      params,
    };
    const doc = buildSeed(meta, cuts, track, about);
    if (track && trackFile) writeFileSync(trackFile, JSON.stringify(track));
    console.error(
      say("cliSeed", meta.durationSeconds, meta.fps, meta.width, meta.height, cuts.length, doc.shots.length),
    );
    if (track && trackFile) console.error(say("cliTrack", trackFile, track.values.length, track.hz));
    printJson(doc);
  },

  async frames(words, say) {
    const doc = readStudy(words.file);
    const video = words.text("--video");
    if (!video) throw new Error("frames 要 --video <视频文件>");
    const width = countOf(words, "--width", 480);
    const folder = words.text("--dir") ?? paramsOf(doc).frameDir;
    // Each keyframe is removed before it is taken anew; a mistyped film must not cost them all.
    await probe(video);
    mkdirSync(folder, { recursive: true });
    // Picture a is taken 15% into the shot and b at 85%. For a shot from 10 s to 14 s that is 10.6
    // s and 13.4 s.
    const shares = Object.entries(words.isOn("--single") ? { a: 0.15 } : { a: 0.15, b: 0.85 });
    let written = 0;
    const due = shotsOf(doc).flatMap(({ id, start, end }) =>
      shares.map(([letter, share]) => ({ id, letter, start, end, at: start + share * (end - start) })),
    );
    // Several of these loops drain the one `due` list. `shift` runs without a pause between
    // reading and removing, so no two loops get the same picture.
    const takeSome = async () => {
      for (let one = due.shift(); one; one = due.shift()) {
        const { id, letter, ...moment } = one;
        const file = join(folder, `${id}${letter}.jpg`);
        // The id becomes part of a file name, so it is checked before anything is extracted; a
        // refused id is reported like a failed picture.
        if (isShotId(id) && (await extractKeyframe({ video, ...moment, width, file }))) written += 1;
        else console.error(say("cliFrameFail", `${id}${letter}`));
      }
    };
    // One picture alone leaves most of the processor idle, and a command may not run for long.
    await Promise.all(Array.from({ length: FRAMES_AT_ONCE }, takeSome));
    console.error(say("cliFrames", written, folder));
  },

  async sheet(words, say) {
    const doc = readStudy(words.file);
    const folder = words.text("--dir") ?? paramsOf(doc).frameDir;
    const [cols, rows] = [countOf(words, "--cols", 5), countOf(words, "--rows", 5)];
    const out = words.text("--out") ?? "sheets";
    // Anything but "b", a missing value included, means the a pictures.
    const pick = words.text("--pick") === "b" ? "b" : "a";
    mkdirSync(out, { recursive: true });
    const pictureOf = (id: string) => join(folder, `${id}${pick}.jpg`);
    // Shots without a picture on disk drop out here, so the later ones move up and leave no gap in
    // the sheet.
    const ids = shotsOf(doc)
      .map(({ id }) => id)
      .filter((id) => isShotId(id) && existsSync(pictureOf(id)));
    const made: string[] = [];
    // With 5 by 5 and 30 pictures, `first` is 0 and then 25: sheet 1 holds 25 pictures and sheet 2
    // the last 5.
    for (let first = 0; first < ids.length; first += cols * rows) {
      const batch = ids.slice(first, first + cols * rows);
      const file = join(out, `sheet-${pick}${twoDigits(first / (cols * rows) + 1)}.jpg`);
      const sheet = {
        pictures: batch.map(pictureOf),
        cols,
        rows,
        list: join(out, `.sheet-${first}.txt`),
        file,
      };
      if (await tileSheet(sheet)) made.push(say("cliSheet", file, batch[0], batch.at(-1)));
      else console.error(say("cliSheetFail", file));
    }
    // With no sheet made the joined text is empty, and the message for "none" is printed instead.
    console.error(made.join("\n") || say("cliSheetNone", pick));
  },

  recut(words, say) {
    const doc = readStudy(words.file);
    const track = trackOf(words);
    const [splits, merges] = [words.numbers("--split"), words.numbers("--merge")];
    if (splits.length + merges.length === 0) throw new Error("recut 至少要一个 --split 或 --merge");
    const next = recut(doc, { splits, merges, track });
    console.error(say("cliRecut", shotsOf(doc).length, next.shots.length, splits.length, merges.length));
    if (!track) console.error(say("cliRecutNoTrack"));
    printJson(next);
  },

  validate(words, say) {
    const doc = readStudy(words.file);
    const { gates, hints, failed } = validate(doc, contextOf(words, doc));
    const { count, totalSeconds, avgSeconds, cutsPerMinute } = stats(doc);
    const points = (texts: string[]) => texts.map((text) => `   · ${text}`);
    // Each gate gives one line, with the reason in brackets if it was skipped, followed by its
    // issues as points.
    const lines = gates.flatMap((gate) => [
      `${markOf(gate)} ${gate.label}${gate.skipped ? `\u3000（${gate.skipped}）` : ""}`,
      ...points(gate.issues),
    ]);
    if (hints.length > 0) lines.push("", say("cliHints"), ...points(hints));
    lines.push("", say("cliSummary", count, totalSeconds, avgSeconds, cutsPerMinute));
    if (failed.length > 0) lines.push("", say("cliFailed", failed.length));
    console.log(lines.join("\n"));
    // Hints are printed but do not count; only failed gates turn the status to 1.
    return failed.length > 0 ? 1 : 0;
  },

  render(words) {
    const doc = readStudy(words.file);
    // `--html` alone decides the format; without it the answer is Markdown, whether or not `--md`
    // is given.
    console.log((words.isOn("--html") ? renderHtml : renderMd)(doc, contextOf(words, doc)));
  },
};

export async function main([name, ...args]: string[]): Promise<number> {
  // A reader such as `head` may close the pipe early. That counts as a normal end, while another
  // write error ends with 1.
  process.stdout.on("error", (error: NodeJS.ErrnoException) => process.exit(error.code === "EPIPE" ? 0 : 1));
  // Node throws on a stream error that has no listener, so this empty one keeps a closed standard
  // error from ending the run.
  process.stderr.on("error", () => {});
  const command = entryOf(COMMANDS, name);
  if (!command) {
    console.log(USAGE);
    // Asking for help, or giving no command, succeeds; an unknown name gets the same text with
    // status 1.
    return [undefined, "--help", "-h"].includes(name) ? 0 : 1;
  }
  const words = commandWords(args);
  return (await command(words, msgs(words.text("--lang")))) ?? 0;
}
