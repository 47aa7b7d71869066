/*
 * Checks a measured study together with its video and keyframes, renders it as a page and packs
 * everything into a new folder. The checks and the rendering come first, so a refused study leaves
 * no output behind. The files are then gathered in a temporary sibling folder that takes its final
 * name in one rename. The page refers to its video and frames by relative names, and these must
 * match the names under which the files are copied.
 */
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { readJson } from "../../_shared/files";
import { buildPlan } from "../plan/plan";
import type { AnalysisState } from "../plan/state";
import type { StudyContext } from "../study/document";
import { readSkillFile, readStudy } from "../study/files";
import { validate } from "../study/validate";
import { renderHtml } from "./html";

export interface ReportOrder {
  input: string;
  stateFile: string;
  video: string;
  frames: string;
  trackFile?: string;
  out: string;
}

/**
 * Marks in checks.json what this build does not try out, so that passing data checks are not read
 * as proof that playback works.
 */
const UNTESTED = "not-tested-by-builder";

/**
 * The replacements are functions because a plain replacement string gives "$&" and "$1" a special
 * meaning, and the inserted style or script may contain such sequences.
 */
const withFollowing = (page: string) =>
  page
    .replace("</head>", () => `<style>\n${readSkillFile("scripts/report-follow.css")}\n</style>\n</head>`)
    .replace("</body>", () => `<script>\n${readSkillFile("scripts/report-follow.js")}\n</script>\n</body>`);

/** A folder that appears whole or not at all. */
function writeFolder(folder: string, fill: (draft: string) => void) {
  // The draft lies beside its target so that the rename stays within one file system, and the
  // process id keeps two simultaneous builds out of each other's draft.
  const draft = join(dirname(folder), `.${basename(folder)}.${process.pid}.tmp`);
  try {
    mkdirSync(draft, { recursive: true });
    fill(draft);
    renameSync(draft, folder);
  } finally {
    // After a successful rename the draft path no longer exists, and force lets that pass; after a
    // failure this clears the half-filled folder.
    rmSync(draft, { recursive: true, force: true });
  }
}

/** Packs a finished study into a new folder that opens anywhere. */
export function buildReport({ input, stateFile, video, frames, trackFile, out }: ReportOrder) {
  const doc = readStudy(input);
  const state = readJson<AnalysisState>(stateFile);
  if (state?.timing?.status !== "measured")
    throw new Error("Interactive synchronization requires measured timing");
  buildPlan(doc, state);
  if (!statSync(video).isFile()) throw new Error("Video is not a readable file");
  // "Clip.MOV" yields ".mov". Without a match the empty array leaves extension undefined, which
  // the next line turns into an error.
  const [extension] = video.toLowerCase().match(/\.(?:mp4|webm|mov|m4v)$/) ?? [];
  if (!extension)
    throw new Error("Use a browser-playable MP4/WebM/MOV/M4V input; validate its codec separately");
  // Each shot needs two pictures: S01 calls for S01a.jpg and S01b.jpg.
  const keyframes = doc.shots.flatMap(({ id }) => [`${id}a`, `${id}b`]);
  const missing = keyframes.find((name) => !existsSync(join(frames, `${name}.jpg`)));
  if (missing) throw new Error(`Missing keyframe: ${missing}.jpg`);

  const source = `source${extension}`;
  // Every keyframe can be marked as present because a missing one has already thrown. The track
  // may be null, as trackFile is optional.
  const context: StudyContext = {
    track: trackFile ? readJson(trackFile) : null,
    frameExists: Object.fromEntries(keyframes.map((name) => [name, true])),
    frameDir: frames,
    frameRel: "frames",
    video: source,
  };
  const dataValidation = validate(doc, context);
  if (!dataValidation.ok)
    throw new Error(`Shot validation failed: ${dataValidation.failed.map(({ id }) => id).join(", ")}`);
  const folder = resolve(out);
  if (existsSync(folder)) throw new Error("Output directory already exists; choose a new revision");

  // Rendered before the folder is begun, so an error in rendering writes nothing.
  const page = withFollowing(renderHtml(doc, context));
  const checks = {
    dataValidation,
    browserPlayback: UNTESTED,
    highlightSeekAndFollow: UNTESTED,
    designEmbedding: UNTESTED,
  };
  writeFolder(folder, (draft) => {
    mkdirSync(join(draft, "frames"));
    for (const name of keyframes)
      copyFileSync(join(frames, `${name}.jpg`), join(draft, "frames", `${name}.jpg`));
    copyFileSync(video, join(draft, source));
    copyFileSync(input, join(draft, "shots.json"));
    copyFileSync(stateFile, join(draft, "analysis-state.json"));
    writeFileSync(join(draft, "index.html"), page);
    writeFileSync(join(draft, "checks.json"), JSON.stringify(checks, null, 2));
  });
  return {
    entry: join(folder, "index.html"),
    video: source,
    shots: doc.shots.length,
    frameCount: keyframes.length,
  };
}
