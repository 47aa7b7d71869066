// Joins a storyboard's takes, and lays music and a voice-over under them.
import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fieldsIn, isFile, readJson } from "../../_shared/files";
import { replacing } from "../../_shared/film/encode";
import { CommandError, messageOf, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { runProcess } from "../../_shared/process";
import { findFfmpeg, mediaInput } from "../../_shared/programs";

/**
 * Exit status for a manifest or clip that is missing or cannot be read.
 */
const BAD_INPUT = 2;
/**
 * Exit status when the output exists already, the length is unusable or ffmpeg fails.
 */
const NOT_MADE = 3;

/**
 * The values come straight from JSON, so they are typed as unknown and checked or converted where
 * they are used.
 */
interface Manifest {
  version?: unknown;
  takes?: ({ index?: unknown; clip_file?: unknown } | null)[];
  music?: { file?: unknown };
  total_duration_sec?: unknown;
}

function readManifest(file: string): Manifest {
  if (!isFile(file)) throw new CommandError(`manifest not found: ${file}`, BAD_INPUT);
  let manifest: Manifest | null;
  try {
    manifest = readJson(file);
  } catch (error) {
    throw new CommandError(`manifest malformed JSON: ${messageOf(error)}`, BAD_INPUT);
  }
  // The comparison is strict, so the string "4" is refused. The `?.` covers a file that holds just
  // `null`.
  if (manifest?.version === 4) return manifest;
  throw new CommandError(
    `unsupported manifest version: ${manifest?.version} (this script supports v4)`,
    BAD_INPUT,
  );
}

function clipAt(path: string, kind: string): string {
  if (!isFile(path)) throw new CommandError(`${kind} clip not found: ${path}`, BAD_INPUT);
  return path;
}

/**
 * For optional sound: a missing file costs a warning, not the run, unlike `clipAt`, which throws.
 */
function unlessMissing(path: string | undefined, name: string): string | undefined {
  if (!path || isFile(path)) return path;
  console.error(`stitch: ${name} ignored, not found: ${path}`);
  return undefined;
}

/** The last run's label, and its arguments between the video and the output. */
function muxing(music: string | undefined, voice: string | undefined, seconds: unknown) {
  // Without music the voice-over is dropped and the length is not looked at. No `-map` is given
  // here, so ffmpeg also carries over the video's own sound, if it has any.
  if (!music) {
    if (voice) console.error("stitch: voice-over ignored, it is used only together with music");
    return { label: "copying video (no audio)", args: ["-c:v", "copy"] };
  }
  // It goes into the filter's text, where anything but a number could be an order.
  const length = typeof seconds === "string" ? Number(seconds) : seconds;
  // A numeric string such as "12.5" passes as 12.5; zero, negatives, infinity and text that is no
  // number are refused.
  if (typeof length !== "number" || !(length > 0 && Number.isFinite(length))) {
    throw new CommandError("total_duration_sec must be a positive number when there is music", NOT_MADE);
  }
  // The video is input 0, so the music is input 1 and the voice input 2. A length of 2 gives
  // `[1:a]volume=0.25,atrim=0:2[a1]`, which is the music about 12 dB lower and cut at two seconds.
  const lowered = `[1:a]volume=0.25,atrim=0:${length}[a1]`;
  // `normalize=0` stops amix from scaling its inputs down, which would undo the levels set here.
  // `duration=longest` lets the music play on after a short voice, and `-t` below cuts a voice
  // that runs over.
  const mixed = `${lowered};[2:a]volume=1.0[vo];[a1][vo]amix=inputs=2:duration=longest:normalize=0[aout]`;
  return {
    label: voice ? "muxing video + BGM (ducked) + VO" : "muxing video + BGM",
    args: [
      ...mediaInput(music),
      ...(voice ? mediaInput(voice) : []),
      "-filter_complex",
      voice ? mixed : lowered,
      ...["-map", "0:v", "-map", voice ? "[aout]" : "[a1]", "-c:v", "copy", "-c:a", "aac", "-b:a", "128k"],
      ...["-t", String(length)],
    ],
  };
}

function write(ffmpeg: string, label: string, args: string[], out: string) {
  console.log(`stitch: ${label}…`);
  return replacing(out, async (draft) => {
    const { code, signal } = await runProcess(ffmpeg, ["-v", "warning", ...args, draft], { inherit: true });
    // A process ended by a signal has a null code, so the signal's name is shown instead. Throwing
    // inside the callback lets `replacing` see that the draft failed.
    if (code !== 0) throw new CommandError(`${label} failed with exit code ${code ?? signal}`, NOT_MADE);
  });
}

interface Stream {
  codec_type?: string;
  width?: number;
  height?: number;
  side_data_list?: { rotation?: number }[];
}

async function streamsOf(clip: string): Promise<{ picture: Stream; hasSound: boolean }> {
  const asked = "stream=codec_type,width,height:stream_side_data=rotation";
  const { stdout, stderr, error } = await runProcess(findFfmpeg("ffprobe") ?? "ffprobe", [
    ...["-v", "error", "-show_entries", asked, "-of", "json", ...mediaInput(clip)],
  ]);
  // Output without streams becomes `[undefined]` here, which is why the lookups use `?.`.
  const streams = [fieldsIn(stdout).streams].flat() as (Stream | undefined)[];
  const picture = streams.find((stream) => stream?.codec_type === "video");
  if (!picture) {
    // The reason is the error of the process itself if there is one, then what ffprobe wrote, then
    // the plain lack of a picture.
    const why = error?.message ?? (stderr.trim() || "it has no picture");
    throw new CommandError(`take clip cannot be read: ${clip}: ${why}`, BAD_INPUT);
  }
  return { picture, hasSound: streams.some((stream) => stream?.codec_type === "audio") };
}

/** Takes of several models differ in frame rate, size and sound, so each is first made like the others. */
async function joinTakes(ffmpeg: string, workspace: string, clips: string[]): Promise<string> {
  // `Promise.all` keeps the order of `clips`, so index i below is also ffmpeg's input i.
  const takes = await Promise.all(clips.map(streamsOf));
  // The first take sets the size of the whole film.
  const { width = 0, height = 0, side_data_list } = takes[0].picture;
  // ffprobe gives the stored size, but ffmpeg turns the picture while decoding. A 1920x1080 take
  // with a rotation of -90 therefore counts as 1080x1920.
  const isTurned = side_data_list?.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  // H.264 takes no odd side.
  const size = (isTurned ? [height, width] : [width, height])
    .map((side) => 2 * Math.ceil(side / 2))
    .join(":");
  const hasSound = takes.some((take) => take.hasSound);
  // concat needs equal sizes and pixel shapes. Each picture is scaled to fit inside the frame, and
  // `-1:-1` centres it on the padding.
  const pictures = takes.map(
    (_, i) =>
      `[${i}:v:0]fps=30,scale=${size}:force_original_aspect_ratio=decrease,pad=${size}:-1:-1,setsar=1,format=yuv420p[v${i}]`,
  );
  const sounds = takes.map((take, i) => {
    // Joining pads what is shorter than its picture.
    const source = take.hasSound ? `[${i}:a:0]` : "anullsrc,atrim=0:0.1,";
    return `${source}aresample=48000,aformat=sample_fmts=fltp:channel_layouts=stereo[a${i}]`;
  });
  // concat wants its inputs grouped by take: two takes with sound give `[v0][a0][v1][a1]`. If a
  // single take has sound, the silent ones must supply a sound stream too.
  const inputs = takes.map((_, i) => (hasSound ? `[v${i}][a${i}]` : `[v${i}]`)).join("");
  const graph = hasSound
    ? [...pictures, ...sounds, `${inputs}concat=n=${takes.length}:a=1[v][a]`]
    : [...pictures, `${inputs}concat=n=${takes.length}[v]`];
  const joined = join(workspace, "clips/concat.mp4");
  await write(
    ffmpeg,
    "concatenating takes",
    [
      ...clips.flatMap(mediaInput),
      ...["-filter_complex", graph.join(";")],
      ...["-map", "[v]", ...(hasSound ? ["-map", "[a]"] : [])],
      ...["-c:v", "libx264", "-preset", "medium", "-crf", "20"],
    ],
    joined,
  );
  return joined;
}

async function stitch(args: string[]) {
  const options = readOptions(args);
  const [manifestFile, out] = ["manifest", "out"].map((name) => {
    const value = options.text(name);
    if (!value) throw new CommandError(`missing --${name}`);
    return resolve(value);
  });
  const manifest = readManifest(manifestFile);
  const ffmpeg = findFfmpeg();
  if (!ffmpeg) {
    throw new CommandError(
      "ffmpeg is not on PATH. Install ffmpeg and retry. Raw clips are still in your workspace and can be assembled manually.",
    );
  }
  // Checked before any encoding, so an existing film is neither replaced nor waited for in vain.
  if (existsSync(out)) throw new CommandError(`output exists already: ${out}`, NOT_MADE);

  const workspace = dirname(manifestFile);
  const inWorkspace = (path: unknown) => resolve(workspace, String(path));
  const takes = Array.isArray(manifest.takes) ? manifest.takes : [];
  // A given `clip_file` wins; otherwise index 3 means `clips/take-3.mp4`. Both are resolved from
  // the manifest's folder, not the current one.
  const clips = takes.map((take) =>
    clipAt(inWorkspace(take?.clip_file || `clips/take-${take?.index}.mp4`), "take"),
  );
  // Without takes, the film is `clips/take-1.mp4` itself. With takes this is false, and the joined
  // file is used below.
  const single = clips.length === 0 && clipAt(inWorkspace("clips/take-1.mp4"), "single-take");
  const vo = options.text("vo");
  const music = unlessMissing(manifest.music?.file ? inWorkspace(manifest.music.file) : undefined, "music");
  // The length is checked here, ahead of the join, so a bad one fails before a long encode. The
  // voice-over's path is relative to the current folder, unlike the music's.
  const mux = muxing(music, unlessMissing(vo && resolve(vo), "voice-over"), manifest.total_duration_sec);

  const video = single || (await joinTakes(ffmpeg, workspace, clips));
  // `+faststart` moves the index to the front of the file, so that playback can start before all
  // of it has loaded.
  await write(ffmpeg, mux.label, [...mediaInput(video), ...mux.args, "-movflags", "+faststart"], out);
  console.log(`stitch: wrote ${out}`);
}

await runAsProgram(import.meta.url, stitch, (error) => console.error(`stitch: ${messageOf(error)}`));
