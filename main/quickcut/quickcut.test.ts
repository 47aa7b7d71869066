/*
 * Exports small timelines and analyses small films with the real ffmpeg and ffprobe, then reads
 * the results back as runs of colour, stream facts, silences and raw pixels. The exporter and the
 * analyzer are built once, on the same materials, ffmpeg and pictures, and work on one media
 * folder below a temporary root. The setup before the tests fills that folder with generated films
 * and pictures and moves the system's temporary folder to one below the root, so tests can see
 * whether an export left work files behind. Tests add films of their own to the same folder, so
 * those that compare its content list it just before they export.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { createPictures } from "../../host/pictures";
import { colourFilm, coloursOf, streamsOf, turnFilm } from "../../tests/support/colour-films";
import { createMediaFolder } from "../gateway/media-folder";
import { createFfmpeg, type Ffmpeg } from "../media/ffmpeg";
import { createMaterials } from "../media/material";
import { createMediaAnalyzer, extractWaveformPeaks } from "./analyzer";
import { pickEncoder } from "./encoders";
import { createTimelineExporter } from "./exporter";

/**
 * Made while the module loads, before the setup changes TMPDIR, so the root lies in the system's
 * own temporary folder.
 */
const root = mkdtempSync(join(tmpdir(), "kelvo-cut-"));
const dir = join(root, "media");
/**
 * Takes a bare name as well as an address with slashes: the part after the last slash is looked up
 * in the media folder. Tests pass the mediaUrl of an export straight in.
 */
const file = (name: string) => join(dir, name.split("/").at(-1)!);
const at = (name: string) => `kelvo-media://media/${name}`;
/**
 * Throws when ffmpeg exits with an error, so a fixture that cannot be made stops the test at once.
 * What it returns is standard output as a Buffer, which the pixel tests read byte by byte.
 */
const ffmpeg = (...args: string[]) => execFileSync("ffmpeg", ["-v", "error", ...args]);
const shared = {
  materials: createMaterials({ mediaDir: () => dir, galleryFile: async () => "" }),
  ffmpeg: createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" }),
  pictures: createPictures(),
  log() {},
};
const { exportTimeline } = createTimelineExporter({ ...shared, folder: createMediaFolder(dir) });
const { analyzeMedia } = createMediaAnalyzer({ ...shared, mediaDir: () => dir });

beforeAll(async () => {
  mkdirSync(dir);
  // An apostrophe in the path of the work folder must not break the captions.
  process.env.TMPDIR = join(root, "it's work");
  // On POSIX systems os.tmpdir() reads TMPDIR anew at each call, so the later checks of tmpdir()
  // list this folder. It has to exist before the first export makes its work files there.
  mkdirSync(process.env.TMPDIR);
  // Red has sound and blue has none, which is why the export cases expect one sound stream as soon
  // as red is heard.
  colourFilm(file("red.mp4"), "red", 5.04, { rate: 25, sound: true });
  colourFilm(file("blue.mp4"), "blue", 5.04, { rate: 25 });
  // Two pictures in 0.4 s, much shorter than the 2 s for which a test shows this GIF.
  ffmpeg("-f", "lavfi", "-i", "color=lime:s=64x36:d=0.4:r=5", file("lime.gif"));
  // The noise changes over time, so the pictures of the WebP differ from one another and it is
  // really animated.
  ffmpeg("-i", file("lime.gif"), "-vf", "noise=alls=9:allf=t", "-c:v", "libwebp_anim", file("moving.webp"));
  await sharp(file("lime.gif")).avif().toFile(file("lime.avif"));
  turnFilm(file("blue.mp4"), file("upright.mp4"));
  // A text in ffmpeg's playlist format under a film's name. ffmpeg can tell formats by content, so
  // the ending alone would not keep it from opening red.mp4 through this list.
  writeFileSync(file("list.mp4"), "ffconcat version 1.0\nfile red.mp4\n");
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Here "out" is a position in the source and not a length: the two agree only while "in" is 0.
 * What is passed as "more" is spread last and so replaces the defaults, as { in: 6 } with an out
 * of 7 makes a clip of one second.
 */
const clip = (name: string, start: number, out: number, more = {}) => ({
  src: at(name),
  name,
  kind: /gif|avif|webp/.test(name) ? "image" : "video",
  start,
  in: 0,
  out,
  ...more,
});
const cut = (video: object[], text: object[] = []) => ({
  timeline: {
    tracks: [
      { id: "v1", clips: video },
      { id: "t1", clips: text },
    ],
  },
});

describe("an export", () => {
  // A run is a colour with its number of pictures, at 30 a second: 5.04 s are 151.2 pictures and
  // count as 151. In the case with five clips, blue covers red from 0.5 s, so red keeps 15
  // pictures. The clip at 3 s asks for seconds 6 to 7 of a film that ends at 5.04, so it stays
  // dark for 30 pictures and blue still starts at 4 s.
  test.each([
    {
      what: "clips of 5.04 s meet without a dark frame",
      clips: [clip("red.mp4", 0, 5.04), clip("blue.mp4", 5.04, 5.04), clip("red.mp4", 10.08, 5.04)],
      runs: "red 151, blue 151, red 151",
    },
    {
      what: "a gap is dark",
      clips: [clip("red.mp4", 0, 1), clip("blue.mp4", 1.5, 1)],
      runs: "red 30, dark 15, blue 30",
    },
    {
      what: "the later clip covers the earlier",
      clips: [clip("red.mp4", 0, 3), clip("blue.mp4", 1, 1)],
      runs: "red 30, blue 30, red 30",
    },
    {
      what: "what follows a covered clip, a gap or a film's end stands in its place",
      clips: [
        clip("red.mp4", 0, 1),
        clip("blue.mp4", 0.5, 1),
        clip("red.mp4", 2, 1),
        clip("red.mp4", 3, 7, { in: 6 }),
        clip("blue.mp4", 4, 1),
      ],
      runs: "red 15, blue 30, dark 15, red 30, dark 30, blue 30",
    },
    {
      what: "pictures that ffmpeg cannot read are shown",
      clips: [clip("lime.avif", 0, 1), clip("moving.webp", 1, 1)],
      runs: "green 60",
      sounds: 0,
    },
    { what: "a GIF is held", clips: [clip("lime.gif", 0, 2)], runs: "green 60", sounds: 0 },
    {
      what: "an upright phone film stays upright",
      clips: [clip("upright.mp4", 0, 1)],
      runs: "blue 30",
      size: "36x64",
      sounds: 0,
    },
    {
      what: "a muted clip is silent",
      clips: [clip("red.mp4", 0, 1, { muted: true })],
      runs: "red 30",
      sounds: 0,
    },
  ])("$what", async ({ clips, runs, size = "64x36", sounds = 1 }) => {
    const film = file((await exportTimeline(cut(clips))).mediaUrl);
    expect(coloursOf(film)).toBe(runs);
    expect(streamsOf(film)).toMatchObject({ size, sounds });
  });

  // The expected text is a part of the message, so naming the file at fault is enough. The missing
  // file stands second, behind a clip that can be read.
  test.each([
    ["an empty timeline", [], "时间线还是空的"],
    ["a missing file", [clip("red.mp4", 0, 1), clip("gone.mp4", 1, 1)], "「gone.mp4」"],
    ["a playlist under a film's name", [clip("list.mp4", 0, 1)], "「list.mp4」"],
  ])("%s fails with a clear text and leaves nothing", async (_, clips, text) => {
    // Listed before the export, as earlier tests have left their films here.
    const before = readdirSync(dir);
    await expect(exportTimeline(cut(clips))).rejects.toThrow(text);
    expect(readdirSync(dir)).toEqual(before);
    expect(readdirSync(tmpdir())).toEqual([]);
  });

  // Music fills the first second in two clips that meet at 0.5 s, and the film's own tone sounds
  // from 2 s to 3 s. The one silence must therefore last from 1 s to 2 s.
  test("keeps picture and sound of a film together, and what is cut in two whole", async () => {
    // The offset applies to the input that follows it, so the tone starts two seconds after the
    // picture. It is mono at 24,000 Hz, poorer than the music in both respects.
    const lateSound = ["-itsoffset", "2", "-f", "lavfi", "-i", "sine=r=24000:d=1"];
    ffmpeg("-i", file("blue.mp4"), ...lateSound, "-c:v", "copy", file("late-sound.mp4"));
    ffmpeg("-f", "lavfi", "-i", "sine=r=48000:d=2", "-ac", "2", file("music.mp3"));
    const music = (from: number, out: number) => clip("music.mp3", from, out, { in: from, kind: "audio" });
    const timeline = {
      tracks: [
        { id: "v1", clips: [clip("late-sound.mp4", 0, 3)] },
        { id: "a1", clips: [music(0, 0.5), music(0.5, 1)] },
      ],
    };
    const film = file((await exportTimeline({ timeline })).mediaUrl);
    // A pause of 0.03 s already counts, so a hole where the two music clips meet would show up as
    // another silence.
    const listen = ["-i", film, "-af", "silencedetect=n=-40dB:d=0.03", "-vn", "-f", "null", "-"];
    // The helper above does not serve here: it returns standard output and its "-v error" would
    // hide the lines that silencedetect writes to standard error.
    const heard = spawnSync("ffmpeg", listen, { encoding: "utf8" }).stderr;
    // A voice came first, which must not take the music its second channel and its brightness.
    expect(heard).toContain("48000 Hz, stereo");
    // Tenths of a second absorb the small shifts that sound coding causes: a start at 1.02 becomes
    // 10.
    const silence = [...heard.matchAll(/silence_(?:start|end): ([\d.]+)/g)].map(([, at]) =>
      Math.round(+at * 10),
    );
    expect(silence).toEqual([10, 20]);
  });

  test("a picture keeps its colours", async () => {
    const background = { r: 200, g: 30, b: 40 };
    await sharp({ create: { width: 64, height: 64, channels: 3, background } }).toFile(file("brand.png"));
    const clips = [clip("brand.png", 0, 0.2, { kind: "image" })];
    // A square frame for a square picture, so the corner that is read below belongs to the picture
    // and not to a margin.
    const timeline = { ...cut(clips).timeline, ratio: { w: 1, h: 1 } };
    const film = file((await exportTimeline({ timeline })).mediaUrl);
    // Without subsampling, a crop of 2 by 2 gives four bytes for each of Y, U and V, so plane * 4
    // is the first byte of a plane.
    const pixel = ["-vf", "crop=2:2:0:0", "-frames:v", "1", "-pix_fmt", "yuv444p", "-f", "rawvideo", "-"];
    const planes = ffmpeg("-i", film, ...pixel);
    // What players read as this red.
    const isNear = [73, 115, 202].map((wanted, plane) => Math.abs(planes[plane * 4] - wanted) < 3);
    // The wanted values follow BT.709 in limited range: luma is 16 + 219 * 66.9 / 255, about 73.
    // With the BT.601 weights it would be about 86 and miss the tolerance.
    expect(isNear).toEqual([true, true, true]);
  });

  describe("a caption", () => {
    /** The film's first picture, one plane after the other. */
    async function frameOf(text: string, { size = "640x360", colour = "blue", pixels = "gray", ...look }) {
      // The ground film is named by colour and size and made once, then shared by the captions
      // that ask for the same pair.
      const film = `${colour}-${size}.mp4`;
      if (!existsSync(file(film))) colourFilm(file(film), colour, 0.1, { size });
      // The look comes last, so a test can replace the font size of 120. One tenth of a second is
      // enough, as just the first picture is read.
      const caption = { kind: "text", text, start: 0, in: 0, out: 0.1, fontSize: 120, ...look };
      const made = file((await exportTimeline(cut([clip(film, 0, 0.1)], [caption]))).mediaUrl);
      // In "gray" a pixel is one byte, so the pixel at x, y is found at y * width + x.
      return ffmpeg("-i", made, "-frames:v", "1", "-pix_fmt", pixels, "-f", "rawvideo", "-");
    }

    test("that looks like an order is drawn as it is written", async () => {
      // The blue ground is far darker than 200 in gray, so the count measures the caption's bright
      // strokes.
      const inkOf = async (text: string) => (await frameOf(text, {})).filter((value) => value > 200).length;
      // Expanded, the frame's number would be one figure.
      expect(await inkOf("%{frame_num} 50%")).toBeGreaterThan(5 * (await inkOf("0")));
    });

    test("of a long sentence is shown whole, and signs that the font lacks as what they are", async () => {
      // A narrow upright frame, in which the sentence has to be wrapped to fit.
      const look = { size: "180x320", fontSize: 52 };
      const sentence = await frameOf("今年的第一锅茶，北门桥头第二家，来喝一碗吧", look);
      // The remainder by 180 is the column. Ink in columns 0 to 4 or 175 to 179 would mean a line
      // that runs to the edge or past it.
      const sides = sentence.filter((value, at) => value > 100 && (at % 180 < 5 || at % 180 > 174));
      // The second value guards against passing with no caption drawn at all.
      expect([sides.length, sentence.some((value) => value > 100)]).toEqual([0, true]);
      // If the font's sign for missing characters were drawn, both frames would be the same.
      expect((await frameOf("✈", look)).equals(await frameOf("⚓", look))).toBe(false);
    });

    test("has each line in the middle of one box", async () => {
      const [width, height] = [640, 360];
      // A lime ground is brighter than 120 and darker than 200, so the thresholds below can tell
      // box, ground and ink apart. The lines differ much in width to show how they are aligned.
      const frame = await frameOf("WWWWWWWW\nW", { colour: "lime", bg: true, align: "center" });
      // Each line's row of the frame: where its ink and its box begin and end.
      const rows = [0.46, 0.54].map((at) => [
        ...frame.subarray(Math.round(height * at) * width).subarray(0, width),
      ]);
      const span = (row: number[], is: (value: number) => boolean) => [
        row.findIndex(is),
        row.findLastIndex(is),
      ];
      // Columns of the first and last bright pixel: left and right for the line of eight letters,
      // from and to for the single one.
      const [[left, right], [from, to]] = rows.map((row) => span(row, (value) => value > 200));
      expect(to - from).toBeLessThan((right - left) / 4);
      // A centred span has ends that add up to the width, as 300 and 340 do for 640.
      expect(Math.abs(from + to - width)).toBeLessThan(4);
      const [upper, lower] = rows.map((row) => span(row, (value) => value < 120));
      // A box drawn for each line by itself would be narrower behind the single letter.
      expect(lower).toEqual(upper);
    });

    test("is whole also where a pasted sign ends its lines", async () => {
      // The frames are compared byte by byte, so the line separator U+2028 has to give the very
      // layout of a plain line break.
      const look = { bg: true, align: "center" };
      expect((await frameOf("茶\u2028汤", look)).equals(await frameOf("茶\n汤", look))).toBe(true);
    });

    test("has no line for a last Enter, and may be blank", async () => {
      const look = { bg: true, align: "top" };
      const [plain, entered, signs] = [
        await frameOf("茶", look),
        await frameOf("茶\n", look),
        await frameOf("茶\v\0", look),
      ];
      expect([entered.equals(plain), signs.equals(plain)]).toEqual([true, true]);
      // The blank Braille sign survives trim() yet draws nothing. The export just has to succeed.
      await frameOf("\u2800", look);
    });

    test("has the colour that was chosen", async () => {
      // A full block covers the middle of the frame with ink, so one pixel there shows the chosen
      // colour.
      const frame = await frameOf("█", { color: "#ff3b30", align: "center", pixels: "yuv444p" });
      const middle = 640 * 180 + 320;
      // What players read as this red at this size.
      const isNear = [116, 94, 215].map((wanted, plane) => {
        // A plane has 640 * 360 = 230,400 bytes, so the middle is byte 115,520 of Y and byte
        // 345,920 for U.
        return Math.abs(frame[plane * 640 * 360 + middle] - wanted) < 4;
      });
      expect(isNear).toEqual([true, true, true]);
    });
  });

  test("asks for no longer line than Windows takes, however many clips there are", async () => {
    let length = 0;
    // Records the longest argument line and writes no film, which is why the export below is
    // expected to end with the complaint about an empty file.
    const convert: Ffmpeg["convert"] = async (args) => {
      length = Math.max(length, args.join(" ").length);
      return "";
    };
    const { exportTimeline } = createTimelineExporter({
      ...shared,
      ffmpeg: { ...shared.ffmpeg, convert },
      folder: createMediaFolder(dir),
    });
    const clips = Array.from({ length: 500 }, (_, at) => clip("red.mp4", at, 1));
    await expect(exportTimeline(cut(clips))).rejects.toThrow("空文件");
    // Windows allows 32,767 characters for a command line; the lower limit leaves room for the
    // program's path and for quotes.
    expect(length).toBeLessThan(32_000);
  });

  test("stopped, it leaves nothing", async () => {
    const before = readdirSync(dir);
    const stop = new AbortController();
    // Fifty minutes of film, so the export is still at work when its first progress report stops
    // it.
    const long = { timeline: { ...cut([clip("lime.gif", 0, 3000)]).timeline, ratio: { w: 1, h: 1 } } };
    await expect(
      exportTimeline(long, { signal: stop.signal, onProgress: () => stop.abort() }),
    ).rejects.toThrow();
    expect(readdirSync(dir)).toEqual(before);
    expect(readdirSync(tmpdir())).toEqual([]);
  });
});

test.each([
  [["h264_qsv", "h264_amf"], "h264_qsv"],
  [[], "libx264"],
])("of the working encoders %j, %s is taken", async (working: string[], name) => {
  // Fails unless the arguments name a working encoder. In the second case that includes libx264
  // itself, so the fallback must not depend on a successful trial.
  const convert = async (args: string[]) => {
    if (!working.some((one) => args.includes(one))) throw new Error("Unknown encoder");
    return "";
  };
  expect((await pickEncoder({ convert } as never)).name).toBe(name);
});

describe("an analysis", () => {
  test("gives length, strip and loudness, and is kept until the file changes", async () => {
    const request = { src: at("red.mp4"), kind: "video" };
    // Expects cached to be false, so no earlier test may analyse red.mp4 with this analyzer.
    const first = await analyzeMedia(request);
    expect(first).toMatchObject({ width: 64, height: 36, hasAudio: true, cached: false });
    expect(first.duration).toBeCloseTo(5.04, 1);
    // Twelve peaks a second: 5.04 s give 60.
    expect(first.peaks).toHaveLength(Math.round(first.duration * 12));
    const { cols, frameW, frameH, dataUrl } = first.sprite!;
    const strip = await sharp(Buffer.from(dataUrl!.split(",")[1], "base64")).metadata();
    // The strip is a single row of cols frames side by side.
    expect([strip.width, strip.height]).toEqual([cols * frameW, frameH]);

    expect(await analyzeMedia(request)).toEqual({ ...first, cached: true });
    // Changes the file's times and not its content, which must be enough to make the kept result
    // stale.
    utimesSync(file("red.mp4"), 1, 1);
    expect((await analyzeMedia(request)).cached).toBe(false);
  });

  test("shows a sound that ends before its picture as long as it is", async () => {
    const sound = ["-f", "lavfi", "-i", "sine=duration=2"];
    ffmpeg("-i", file("blue.mp4"), ...sound, "-map", "0:v", "-map", "1:a", "-c:v", "copy", file("early.mp4"));
    const { peaks } = await analyzeMedia({ src: at("early.mp4"), kind: "video" });
    // Two seconds of sound end near peak 24 of 60. A precision of -1 accepts a distance below 5;
    // peaks stretched over the whole picture would end near 59.
    expect([peaks.length, peaks.findLastIndex((peak) => peak > 0)]).toEqual([60, expect.closeTo(24, -1)]);
  });

  test("of an unreadable file is empty, and is tried again", async () => {
    // The second round shows that a failed analysis is not kept.
    for (const _ of ["first", "second"]) {
      expect(await analyzeMedia({ src: at("list.mp4") })).toMatchObject({ duration: 0, cached: false });
    }
  });

  // Four samples give two peaks, each from the largest magnitude of its pair. 8192 is half of
  // 16,384, hence 50 beside 100. The quiet 983 reads 20, so the loudest sample does not always
  // fill the scale.
  test.each([
    [
      [0, 8192, -16_384, 0],
      [50, 100],
    ],
    [
      [983, 0, 0, 0],
      [20, 0],
    ],
    [[], []],
  ])("the samples %j have the peaks %j", (samples, peaks) => {
    expect(extractWaveformPeaks(Buffer.from(new Int16Array(samples).buffer), 2)).toEqual(peaks);
  });
});
