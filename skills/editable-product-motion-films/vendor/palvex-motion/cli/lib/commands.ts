/*
 * Carries out the engine's commands: serving the studio, taking stills, rendering an MP4, mixing
 * the sound and checking a finished file. All but the studio borrow the film from withCamera,
 * whose page is gone once the callback ends, so pictures are taken inside it while mixing or
 * encoding may follow later. Rendering and checking both rest on the same facts and sound list
 * from the page, which is what makes their comparison meaningful. Failures are thrown as
 * CommandError; a returned number is an exit code.
 */
import { writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isFile } from "../../../../../_shared/files";
import { encodeFolder, replacing } from "../../../../../_shared/film/encode";
import { framesFolder, prepareFrameCache } from "../../../../../_shared/film/frame-cache";
import { renderMissingFrames } from "../../../../../_shared/film/frames";
import { CommandError, printJson } from "../../../../../_shared/front";
import { listenFrom } from "../../../../../_shared/loopback";
import type { Options } from "../../../../../_shared/options";
import { withCamera } from "./camera";
import { LIVE } from "./composition";
import { filmServer, type Project } from "./server";
import { mix, needTool, probe, soundsOf } from "./sound";

const STUDIO_PORT = 4720;
/** The last frame, and the sound's last packet, may reach past the film's end. */
const LENGTH_SLACK = 0.15;

export type Command = (project: Project, options: Options) => Promise<number | void>;

/**
 * A path from the user counts from the current folder, the default from the film's `out` folder.
 */
const outputPath = ({ root }: Project, given: string | undefined, name: string) =>
  resolve(given ?? join(root, "out", name));

export const studio: Command = async (project, options) => {
  // open-project finds the address by matching this line in the log, so its form, `studio` and
  // then the address, must stay.
  console.log(`studio ${await listenFrom(filmServer(project, LIVE), options.number("port", STUDIO_PORT))}`);
};

export const still: Command = async (project, options) => {
  // Number would read an empty string as 0, so empty parts become NaN and fail the test below.
  // That refuses `1,,2` as well as a missing `--at`.
  const times = (options.text("at") ?? "").split(",").map((text) => Number(text.trim() || Number.NaN));
  if (!times.every((t) => t >= 0)) throw new CommandError("--at needs seconds, such as 0.5,2,4");
  await withCamera(project, async ({ shoot, duration }) => {
    // All times are checked before the first picture, so a bad one leaves no partial set of
    // stills.
    if (times.some((t) => t > duration)) throw new CommandError(`the film ends at ${duration} s`);
    for (const t of times) {
      const out = outputPath(project, undefined, `still-${t}s.png`);
      await replacing(out, async (draft) => writeFile(draft, await shoot(t, "png")));
      console.log(`wrote ${out}`);
    }
  });
};

export const render: Command = async (project, options) => {
  const fps = options.number("fps", 30);
  // Written as a negated range so that NaN, which fails both comparisons, is refused too.
  if (!(fps >= 1 && fps <= 120)) throw new CommandError("--fps needs a number from 1 to 120");
  const ffmpeg = needTool("ffmpeg");
  const out = outputPath(project, options.text("out"), "film.mp4");
  const folder = framesFolder(project.root);
  const film = await withCamera(project, async (camera) => {
    if (camera.width % 2 || camera.height % 2)
      throw new CommandError("an MP4 needs even data-width and data-height");
    const sounds = await soundsOf(project.root, camera);
    // A film of 2.5 s at 30 fps has 75 frames, the last being number 74 at about 2.47 s. A very
    // short film still gets one.
    const count = Math.max(1, Math.round(camera.duration * fps));
    // The cache is told the rate because a frame number alone does not fix a moment: frame 30 is
    // second 1 at 30 fps but second 0.5 at 60.
    prepareFrameCache(project.root, { fps });
    const draw = (index: number) => camera.shoot(index / fps, "jpeg");
    // One worker, since the camera has one page and overlapping seeks would mix up the frames.
    await renderMissingFrames({ folder, first: 0, last: count - 1, workers: 1, open: async () => draw });
    // Without `music`, the encoder is given the frames alone.
    if (sounds.length === 0) return { count };
    const file = join(folder, "mix.wav");
    await mix(sounds, camera.duration, file);
    return { count, music: { file } };
  });
  // Runs after the browser has closed; it needs only the frames and the mix on disk.
  await encodeFolder(folder, { ...film, ffmpeg, out, fps });
  console.log(`wrote ${out}`);
};

/**
 * The facts remain usable after the browser closes, but the `shoot` that comes with them does not.
 */
const factsAndSounds = (project: Project) =>
  withCamera(project, async (facts) => ({ facts, sounds: await soundsOf(project.root, facts) }));

export const sound: Command = async (project, options) => {
  const out = outputPath(project, options.text("out"), "sound.wav");
  const { facts, sounds } = await factsAndSounds(project);
  if (sounds.length === 0) throw new CommandError("the film has no sound");
  await mix(sounds, facts.duration, out);
  console.log(`wrote ${out}`);
};

export const qa: Command = async (project, options) => {
  const file = outputPath(project, options.text("file"), "film.mp4");
  if (!isFile(file)) throw new CommandError(`${file} is missing; run om render first`);
  // The file is probed before the browser starts, so a failure there costs no film load.
  const found = await probe(file);
  const { facts, sounds } = await factsAndSounds(project);
  // Passes on strict equality unless the caller supplies its own verdict. The size is compared as
  // text, such as `1920x1080`, because two objects would never be equal.
  const check = <Value>(name: string, page: Value, file: Value, ok = page === file) => ({
    name,
    page,
    file,
    ok,
  });
  // With the slack of 0.15 s, a 10 s film passes with a file of 10.1 s and fails with one of 10.2
  // s. Sound is compared by presence only, not by content.
  const checks = [
    check("size", `${facts.width}x${facts.height}`, `${found.width}x${found.height}`),
    check("seconds", facts.duration, found.seconds, Math.abs(facts.duration - found.seconds) <= LENGTH_SLACK),
    check("sound", sounds.length > 0, found.hasSound),
  ];
  const ok = checks.every((one) => one.ok);
  printJson({ file, ok, checks });
  // A mismatch is a result, not an error: the report is printed in both cases, and the exit code
  // tells a script which it was.
  return ok ? 0 : 1;
};
