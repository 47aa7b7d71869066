/*
 * Runs the film tools with the real ffmpeg on small films of plain colours and pure tones, then
 * decodes the results and compares what is seen and heard at chosen times. Colour tells which clip
 * is on screen, and pitch or level tells which sound is playing. The tests share one media folder,
 * one working folder and one transcription mock, so files made early are used again later and the
 * order of the tests matters in places. Rules that need no film, such as crop sizes and the choice
 * of cuts, are checked on bare numbers.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import sharp from "sharp";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { turnFilm } from "../../tests/support/colour-films";
import { refuseRemovals } from "../base/held.fixture";
import { runProgram } from "../base/run-program";
import { MediaError } from "../media/errors";
import { createLanes } from "../media/ffmpeg";
import { type CropRequest, cropPlan } from "./edits";
import { sheetPlan } from "./second-frames";
import { pickSceneCuts, representativeTime, sceneReader } from "./split/scan";
import { createStitch } from "./stitch";
import { filmTools } from "./video.fixture";

/**
 * Called before TMPDIR is changed below, so root lies in the system's own temporary directory and
 * workDir can be made inside it.
 */
const { root, mediaDir, tools, transcribeAudio, at } = filmTools();
// Account names have signs that mean something in addresses.
const workDir = join(root, "work #1");
// It must exist before anything is told to put temporary files in it.
mkdirSync(workDir);
// On systems where tmpdir reads TMPDIR, it does so at each call, so temporary folders made from
// here on land in workDir. That lets tests list workDir to see that a tool has removed what it
// needed only for a while.
vi.stubEnv("TMPDIR", workDir);

/**
 * Hands back stderr because ffmpeg writes its log there, along with what filters such as
 * volumedetect measure. With another exit code than 0 the same text becomes the error, so a broken
 * command fails the test with ffmpeg's own words.
 */
async function run(...args: string[]) {
  const { code, stderr } = await runProgram("ffmpeg", args);
  if (code !== 0) throw new Error(stderr);
  return stderr;
}

/** A film whose picture has one colour after another, each for a second. */
function film(name: string, look: { colours: string[]; size: string; rate?: number }, ...more: string[]) {
  // What is in more stands after the inputs and just before the file name, so ffmpeg takes it as
  // options of the output.
  const { colours, size, rate = 25 } = look;
  const parts = colours.map((colour) => `color=${colour}:size=${size}:rate=${rate}:duration=1`);
  // The tone comes after the colours, so its input number equals their count: two colours are
  // inputs 0 and 1, and the tone is input 2. It lasts a second for each colour, as long as the
  // picture.
  const inputs = [...parts, `sine=duration=${colours.length}`].flatMap((part) => ["-f", "lavfi", "-i", part]);
  const joined = ["-filter_complex", `concat=n=${colours.length}[v]`, "-map", "[v]"];
  // With -an nothing is mapped from the tone, and the film has no sound stream at all, which is
  // not the same as a silent one.
  const sound = more.includes("-an") ? [] : ["-map", `${colours.length}:a`];
  return run(...inputs, ...joined, ...sound, ...more, join(mediaDir, name));
}

/**
 * Keys are red, green and blue, each rounded to 0 or 1; lime is the name ffmpeg has for full
 * green. A mixture that is not listed shows up as "undefined" in the result, which fails the
 * comparison.
 */
const COLOURS: Record<string, string> = { "100": "red", "010": "lime", "001": "blue", "000": "black" };

/** The colour of the middle of the picture at some times, and whether anything is heard there. */
async function moments({ filePath, mediaUrl }: { filePath: string; mediaUrl: string }, ...times: number[]) {
  // Both files are written anew by each call, hence the -y below. Two calls must therefore not run
  // at the same time, and the tests await them one by one.
  const [seen, heard] = ["seen", "heard"].map((name) => join(root, name));
  // Ten pictures a second, each cut to the 2 by 2 pixels in its middle. At three bytes a pixel a
  // picture takes 12 bytes, which is the step used to find one below.
  const picture = ["-vf", "fps=10:eof_action=pass,crop=2:2", "-pix_fmt", "rgb24", "-f", "rawvideo", seen];
  // An output that asks only for sound makes ffmpeg fail when the film has none, so the second
  // output is added only when there is a sound stream.
  const { hasAudio } = await tools.probe({ url: mediaUrl });
  const sound = hasAudio ? ["-ac", "1", "-ar", "1000", "-f", "s16le", heard] : [];
  await run("-y", "-i", filePath, ...picture, ...sound);
  // Without sound the file called heard may still hold that of an earlier call, so an empty buffer
  // stands in for it.
  const [pixels, waves] = [readFileSync(seen), hasAudio ? readFileSync(heard) : Buffer.alloc(0)];
  const said = times.map((time) => {
    // At 2.1 s this is picture 21, which begins at byte 252. The three bytes read there are one
    // pixel, and rounding takes up the small errors of lossy coding: 254, 0, 0 becomes "100".
    const start = Math.round(time * 10) * 12;
    const colour = [...pixels.subarray(start, start + 3)].map((level) => Math.round(level / 255)).join("");
    // One channel at 1000 samples a second with two bytes each: for 1.9 s the bytes 3800 to 3900
    // are taken, 50 samples or 50 ms.
    const wave = waves.subarray(Math.round(time * 1000) * 2, Math.round(time * 1000 + 50) * 2);
    const loud = Array.from({ length: wave.length >> 1 }, (_, index) => wave.readInt16LE(index * 2));
    // The 0 keeps the maximum a number when there are no samples. Above 300 of 32767 counts as
    // heard, so the faint noise of lossy coding does not.
    return `${COLOURS[colour]}${Math.max(0, ...loud) > 300 ? "+" : "-"}`;
  });
  return said.join(" ");
}

/**
 * The format follows from the ending of the name, as ffmpeg chooses it.
 */
const sound = (name: string, source: string) => run("-f", "lavfi", "-i", source, join(mediaDir, name));

/** In dB, over half a second. */
async function level({ filePath }: { filePath: string }, time: number, filter = "anull") {
  // The filter runs over the film from its beginning and the half second is cut out afterwards, so
  // that a filter has settled by then. If nothing is measured the result is NaN, which no
  // comparison in these tests accepts.
  const part = `${filter},atrim=${time}:${time + 0.5},volumedetect`;
  return Number(
    /mean_volume: (\S+)/.exec(await run("-i", filePath, "-vn", "-af", part, "-f", "null", "-"))?.[1],
  );
}

// The three clips stitched most differ in size, shape, frame rate, container and codec, and one
// lacks sound. None of them can simply be joined to another. They last 2, 1 and 2 seconds, and
// two.mp4 changes from red to blue at 1 s.
beforeAll(async () => {
  await film("two.mp4", { colours: ["red", "blue"], size: "64x64" });
  await film("red.mp4", { colours: ["red", "red"], size: "320x180", rate: 24 });
  await film("blue.webm", { colours: ["blue"], size: "180x320", rate: 30 }, "-an");
  await film(
    "lime.mov",
    { colours: ["lime", "lime"], size: "640x361" },
    "-c:v",
    "mpeg4",
    "-c:a",
    "pcm_s16le",
  );
});

describe("a stitched film", () => {
  // Red for 2 s, blue without sound for 1 s, lime for 2 s.
  const clips = ["red.mp4", "blue.webm", "lime.mov"].map((name) => ({ url: at(name) }));

  it("plays clips of any kind one after another, with the sound that each has", async () => {
    const before = readFileSync(join(mediaDir, "red.mp4"));
    const told: number[] = [];
    const made = await tools.stitchClips({ clips }, { onProgress: (share) => told.push(share) });
    // The size is what frameSize gives: 640x361 differs from the shape of 320x180 by about 0.3
    // percent and counts as alike, while 180x320 does not. The widest of the alike is 640, and 640
    // / (320 / 180) is 360.
    expect(made).toMatchObject({ durationSec: 5, width: 640, height: 360, audioMuxed: true });
    // The times lie close to both sides of the joins at 2 and 3 s, so that a clip which came early
    // or late would show.
    expect(await moments(made, 0, 1.9, 2.1, 2.8, 3.1, 4.8)).toBe("red+ red+ blue- blue- lime+ lime+");
    expect(told.at(-1)).toBeGreaterThan(0.8);
    // Equal to its own sorted copy, the list of shares never goes down.
    expect(told).toEqual([...told].sort((a, b) => a - b));
    expect(readFileSync(join(mediaDir, "red.mp4")).equals(before)).toBe(true);
    // At this log level ffmpeg prints only warnings and worse, so an empty text means that the
    // whole film was decoded without complaint.
    expect(await run("-v", "warning", "-i", made.filePath, "-f", "null", "-")).toBe("");
  });

  it("has the very pictures of clips that are alike, not what one of them hides", async () => {
    const look = { size: "64x64", rate: 24 };
    // Without scene detection the encoder puts no key picture where red turns to blue. A copy that
    // starts there must then reach back to the beginning of the film for one.
    await film("one.mp4", { ...look, colours: ["red", "blue"] }, "-sc_threshold", "0");
    await film("other.mp4", { ...look, colours: ["lime"] }, "-sc_threshold", "0");
    const place = (name: string) => join(mediaDir, name);
    // Copied from its middle, a film keeps what lies before, and players leave it out.
    await run("-ss", "1", "-i", place("one.mp4"), "-c", "copy", place("half.mp4"));
    // One hash for each decoded picture. Equal lists mean the same pixels in the same order, which
    // coding the film once more with loss would not give.
    const pictures = async (file: string) => {
      await run("-y", "-i", file, "-map", "0:v", "-f", "framemd5", join(root, "pictures"));
      // Takes the hash at the end of each line; the header lines have none there.
      return readFileSync(join(root, "pictures"), "utf8").match(/\b[0-9a-f]{32}$/gm)!;
    };
    const [one, other] = [await pictures(place("one.mp4")), await pictures(place("other.mp4"))];
    const whole = await tools.stitchClips({ clips: [{ url: at("one.mp4") }, { url: at("other.mp4") }] });
    expect(await pictures(whole.filePath)).toEqual([...one, ...other]);
    // All sources run at 24 pictures a second, so rateOf keeps that rate and does not fall back to
    // 30.
    expect(await tools.probe({ url: whole.mediaUrl })).toMatchObject({ fps: 24, durationSec: 3 });
    expect(await moments(whole, 0.5, 1.5, 2.5)).toBe("red+ blue+ lime+");

    // Only the blue second of half.mp4 is to be seen, and the span asks for two. At 24 pictures a
    // second that is 48, and the lime second adds 24: 72 in all.
    const late = await tools.stitchClips({
      clips: [{ url: at("half.mp4"), span: 2 }, { url: at("other.mp4") }],
    });
    expect(await pictures(late.filePath)).toHaveLength(72);
  });

  it("has no line of black beside a clip whose sides were rounded", async () => {
    // Against 180x320 the shape is off by about 1.1 percent, within the 2 percent that isOfShape
    // allows.
    await film("narrow.mp4", { colours: ["red"], size: "178x320" });
    const request = { clips: [{ url: at("narrow.mp4") }], width: 180, height: 320 };
    const { filePath } = await tools.stitchClips(request);
    // Takes the columns 178 and 179 of 180, halfway down: just the two that 178 pixels of picture
    // would leave bare.
    const edge = ["-frames:v", "1", "-vf", "crop=2:2:178:160", "-pix_fmt", "rgb24", "-f", "rawvideo"];
    await run("-y", "-i", filePath, ...edge, join(root, "edge"));
    // The first byte is the red of the first pixel; a black edge would have it near 0.
    expect(readFileSync(join(root, "edge"))[0]).toBeGreaterThan(200);
  });

  it("fades, and has a track under the whole of it that is as long as the picture", async () => {
    const request = { clips, transition: 0.5, audioUrl: at("red.mp4"), keepClipAudio: false };
    const made = await tools.stitchClips(request);
    // Each of the two fades has neighbours share half a second: 2 + 1 + 2 - 2 * 0.5 = 4. In frames
    // at 30 a second the places are 45, 15 and 60, together 120.
    expect(made.durationSec).toBe(4);
    // At 2.1 s the fade from blue to lime is a fifth done, so the mixture still rounds to blue.
    // The track lasts 2 s and the clips' own sound is off, hence the silence from there on.
    expect(await moments(made, 0.5, 1.4, 2.1, 2.7, 3.8)).toBe("red+ red+ blue- lime- lime-");
    // Now the clips are heard as well, so there is sound at 3.8 s, long after the track has ended.
    const mixed = await tools.stitchClips({ ...request, keepClipAudio: true });
    expect(await moments(mixed, 0.5, 3.8)).toBe("red+ lime+");
  });

  // The clip of 2 s must fill 5 s. Held, it turns blue at 1 s and falls silent at 2 s. Slowed, it
  // would need a speed of 2 / 5 = 0.4 but gets no less than 0.5: blue comes at 2 s, the sound ends
  // at 4 s, and the last picture is held for the fifth second.
  it.each([
    ["holds a short clip's last picture", {}, "red+ blue+ blue- blue- lime+"],
    [
      "slows a short clip, to half its speed at most",
      { avoidFreezePad: true },
      "red+ red+ blue+ blue- lime+",
    ],
    ["takes no time for a fade", { transition: 0.4 }, "red+ blue+ blue- blue- lime+"],
  ])("fills each span exactly, and %s", async (_, more, seen) => {
    // Lengths come from rounded sums: 50.2 frames become 50, and 60.4 become 60, which leaves 10
    // for the second clip. At 10 frames a second that is 5 s and 1 s.
    const spans = [
      { url: at("two.mp4"), span: 5.02 },
      { url: at("lime.mov"), span: 1.02 },
    ];
    const made = await tools.stitchClips({
      clips: spans,
      width: 64,
      height: 64,
      fps: 10,
      audioCrossfadeMs: 25,
      ...more,
    });
    // The same in all three rows: a clip with a span keeps its place whole, and its fade runs
    // during the span of the next, so a transition does not shorten the film.
    expect(made).toMatchObject({ durationSec: 6, shotDurations: [5, 1], audioSec: 6, segments: 2 });
    expect(await moments(made, 0.5, 1.5, 3, 4.6, 5.7)).toBe(seen);
  });

  it("loses the stretch of the track whose clip was taken out, and is a mere picture with a silent one", async () => {
    // The tone is muted from 1 to 2 s, just the stretch that belongs to no clip below.
    await sound("gap.wav", "sine=duration=4,volume=0:enable='between(t,1,2)'");
    // The second place, 2, is more than a frame away from 1, where the first stretch ends. So
    // stretchesOf begins a new stretch and gives 0 to 1 and 2 to 3.
    const places = [0, 2].map((trackAt) => ({ url: at("two.mp4"), span: 1, trackAt }));
    const made = await tools.stitchClips({ clips: places, audioUrl: at("gap.wav"), keepClipAudio: false });
    // At 1.5 s the film has reached 2.5 s of the track, where the tone is back; a track played
    // straight through would be silent here. Both clips start at the beginning of two.mp4, so both
    // are red.
    expect([made.audioSec, await moments(made, 0.5, 1.5)]).toEqual([3, "red+ red+"]);
    // This track is a film without a sound stream, so there is nothing to mix and the result is
    // told to have no sound.
    const silent = await tools.stitchClips({
      clips: places,
      audioUrl: at("blue.webm"),
      keepClipAudio: false,
    });
    expect([silent.audioMuxed, await moments(silent, 0.5)]).toEqual([false, "red-"]);
  });

  it("counts no sound for a clip in which somebody speaks and nothing is heard", async () => {
    // The second clip has no sound stream and lasts 1 s. Only when it is marked as spoken is its
    // second left out, 2 instead of 3; a clip that is not marked counts like one that is marked as
    // not spoken.
    const lasting = async (isSpoken?: boolean) => {
      const silent = { url: at("blue.webm"), span: 1, isSpoken };
      return (await tools.stitchClips({ clips: [{ url: at("two.mp4"), span: 2 }, silent] })).audioSec;
    };
    expect([await lasting(true), await lasting(false), await lasting()]).toEqual([2, 3, 3]);
  });

  it("lets each line of one reading be heard in its own shot; one that is longer moves the next", async () => {
    // Three lines of 0.8, 1.5 and 0.5 s, each with a pitch of its own; in the second the reader takes a breath.
    const words = [
      [300, 0.2, 1],
      [900, 1.4, 2],
      [900, 2.1, 2.8],
      [2700, 3.2, 3.7],
    ];
    // Each row is a pitch, a beginning and an end. The gates do not overlap, so the sum never
    // holds more than one tone.
    const tones = words.map(([hertz, from, to]) => `0.5*sin(2*PI*${hertz}*t)*between(t,${from},${to})`);
    // A bare comma would end the filter for ffmpeg, so those inside the expression are escaped.
    await sound("reading.wav", `aevalsrc=${tones.join("+").replaceAll(",", "\\,")}:duration=4`);
    const request = {
      clips: [2, 1, 3].map((span) => ({ url: at("two.mp4"), span })),
      audioUrl: at("reading.wav"),
      keepClipAudio: false,
    };
    // The times match the spans of 2, 1 and 3 s: the lines belong to the shots that begin at 0, 2
    // and 3 s.
    const trackLines = [
      { at: 0, text: "你回来了" },
      { at: 2, text: "天冷，快进屋" },
      { at: 3, text: "好" },
    ];
    const { starts } = await tools.lineTimes({
      url: request.audioUrl,
      lines: trackLines.map(({ text }) => text),
    });
    // The tone at 2.1 s is no start: it follows a breath inside the second line.
    expect(starts.map((start) => Math.round(start * 10) / 10)).toEqual([0.2, 1.4, 3.2]);
    const made = await tools.stitchClips({ ...request, trackLines });
    expect(made.audioSec).toBe(6);
    // Rows of a time and a pitch. The second line starts at 2 s and lasts about 1.4 s, so it runs
    // past 3 s, where the third was due. The third is therefore looked for at 3.8 s. The first
    // line must be over by 1.2 s.
    const heard = [
      [0.2, 300],
      [1.2, 300],
      [2.1, 900],
      [3.8, 2700],
    ];
    const levels = [];
    // The narrow band lets through only the pitch asked for, so another line sounding at that
    // moment does not count.
    for (const [time, hertz] of heard) levels.push(await level(made, time, `bandpass=f=${hertz}:w=100`));
    expect(levels.map((one) => one > -30)).toEqual([true, false, true, true]);
    // The film lasts only a second and its line begins at 0.9 s, yet more than 3.5 s of sound are
    // told: audioSec is not cut to the length of the picture.
    const cut = { clips: [{ url: at("two.mp4"), span: 1 }], trackLines: [{ at: 0.9, text: "好" }] };
    expect((await tools.stitchClips({ ...request, ...cut })).audioSec).toBeGreaterThan(3.5);
    // Each at its place, the last would be lost; all of them fit the film.
    const late = trackLines.map((line, index) => ({ ...line, at: [0, 2.5, 3.5][index] }));
    // Started at 2.5 s the second line ends at about 3.9, and the third, half a second long, would
    // run to 4.4 in a film of 4 s. Its pitch must still be heard in the last half second.
    const short = { clips: [{ url: at("two.mp4"), span: 4 }], trackLines: late };
    const whole = await tools.stitchClips({ ...request, ...short });
    expect([whole.audioSec, (await level(whole, 3.5, "bandpass=f=2700:w=100")) > -30]).toEqual([4, true]);
  });

  it.each([
    ["long sentences, then short paragraphs", ["长", "短"]],
    ["short paragraphs, then long sentences", ["短", "长"]],
    ["a mix of both", ["长", "短", "长", "短"]],
  ])("a reading of %s is taken apart between its lines", async (_, kinds) => {
    const LONG = "这个夏天的雨下了很久很久，街上的人都撑着伞慢慢走过。".repeat(3);
    // Five paragraphs of two very short phrases each, against three sentences of two phrases with
    // 12 signs each in the long text.
    const SHORT = ["雨停了，一。", "灯亮了，二。", "他笑了，三。", "她走了，四。", "门关了，五。"].join(
      "\n\n",
    );
    const lines = kinds.map((kind) => (kind === "长" ? LONG : SHORT));
    const spoken: string[] = [];
    // Where each line really begins in the sound, noted while it is laid out, as the measure for
    // what lineTimes finds.
    const starts: number[] = [];
    let time = 0.3;
    for (const line of lines) {
      starts.push(time);
      // The added line break ends the last phrase of a line with one break, while paragraphs
      // inside a line are parted by two.
      for (const [, words, mark] of `${line}\n`.matchAll(/([^，。\n]+)([，。]\n*)/g)) {
        spoken.push(`between(t,${time.toFixed(2)},${(time + words.length * 0.05).toFixed(2)})`);
        // A sign takes 0.05 s. The pause is 0.1 s after a comma, 0.9 s between paragraphs, and 0.3
        // s after other sentences. As the end of a line gets 0.3 s too, the longest pauses lie
        // inside the short text and not between lines, so length of pause alone cannot tell the
        // lines apart.
        time += words.length * 0.05 + (mark === "，" ? 0.1 : mark.length > 2 ? 0.9 : 0.3);
      }
    }
    // One tone that is switched on while a phrase is spoken, with 0.2 s added after the last
    // pause.
    const wave = `aevalsrc=0.5*sin(2000*t)*(${spoken.join("+")}):duration=${(time + 0.2).toFixed(2)}`;
    await sound(`${kinds.join("")}.wav`, wave.replaceAll(",", "\\,"));
    const heard = await tools.lineTimes({ url: at(`${kinds.join("")}.wav`), lines });
    // Compared line by line, so that a failure shows which of the lines was found in the wrong
    // place.
    expect(heard.starts.map((start, line) => Math.abs(start - starts[line]) < 0.05)).toEqual(
      lines.map(() => true),
    );
  });

  it("has music to its end, which is lower while somebody speaks", async () => {
    // Only half a second long: to be heard at 3.5 s it must have been repeated.
    await sound("music.wav", "sine=frequency=3000:duration=0.5,volume=4");
    await sound("voice.wav", "sine=frequency=200:duration=2,volume=3");
    const request = {
      clips: [{ url: at("two.mp4"), span: 5 }],
      bgmUrl: at("music.wav"),
      keepClipAudio: false,
    };
    const ducked = await tools.stitchClips({ ...request, audioUrl: at("voice.wav") });
    const even = await tools.stitchClips({ ...request, audioUrl: at("voice.wav"), bgmDucking: false });
    const alone = await tools.stitchClips(request);
    // The voice is at 200 Hz and the music at 3000. Two high passes in a row leave practically
    // nothing of the voice in what is measured.
    const music = (made: { filePath: string }, time: number) =>
      level(made, time, "highpass=2000,highpass=2000");
    const free = await music(alone, 3.5);
    expect(free).toBeGreaterThan(-30);
    // The voice ends at 2 s, so by 3.5 s the music must be back at its full level. With 0 digits
    // toBeCloseTo allows a difference of less than half a dB.
    expect(await music(ducked, 3.5)).toBeCloseTo(free, 0);
    expect(await music(even, 1)).toBeCloseTo(free, 0);
    // Sets the ducked music against the same music without a voice, not against the voice.
    expect(await music(ducked, 1)).toBeLessThan(free - 8);
  });

  it("is heard over a track that is music, and the track alone as loud as it is", async () => {
    await sound("loud.wav", "sine=frequency=3000:duration=6,volume=4");
    const request = { clips: [{ url: at("two.mp4") }], audioUrl: at("loud.wav"), bgmVolume: 0.5 };
    const [voice, music] = ["lowpass=1000", "highpass=2000,highpass=2000"];
    const beside = await tools.stitchClips({ ...request, trackYields: true });
    // The clip's own tone is at 440 Hz, the default of sine, so the low pass keeps the clip and
    // the high passes keep the track.
    expect((await level(beside, 1, voice)) - (await level(beside, 1, music))).toBeGreaterThan(5);
    // Here, too, audioSec is not the length of the film: it equals the 6 s of the track under 2 s
    // of picture.
    expect(beside).toMatchObject({ durationSec: 2, audioSec: 6 });
    const alone = await tools.stitchClips({ ...request, trackYields: true, keepClipAudio: false });
    // Half the volume accounts for about 6 dB only. A difference of more than 13 shows that the
    // track was also lowered because of the clip's sound, and that alone it is not halved.
    expect((await level(alone, 1, music)) - (await level(beside, 1, music))).toBeGreaterThan(13);
  });

  it("is heard over music also where somebody speaks softly, and is as loud as without it", async () => {
    await sound("song.wav", "sine=frequency=3000:duration=3,volume=6dB");
    // The clip is made softer and the song louder, so that the voice would go under if the music
    // took no notice of its level.
    await film("soft.mp4", { colours: ["red", "red"], size: "64x64" }, "-af", "volume=-5dB");
    const clips = [{ url: at("soft.mp4") }];
    const made = await tools.stitchClips({
      clips,
      audioUrl: at("song.wav"),
      trackYields: true,
      bgmVolume: 0.5,
    });
    const [voice, music] = ["lowpass=1000", "highpass=2000,highpass=2000"];
    const said = await level(made, 1, voice);
    expect(said - (await level(made, 1, music))).toBeGreaterThan(8);
    // Compared with a film without music, so that the room made for the voice comes from lowering
    // the music and not from raising the voice.
    expect(said).toBeCloseTo(await level(await tools.stitchClips({ clips }), 1, voice), 0);
  });

  it("leaves music as it is over the sea, and lowers it for a voice of which its prompt tells nothing", async () => {
    await sound("surf.wav", "sine=frequency=3000:duration=4,volume=4");
    // The two films differ only in level, by 13 dB, and both are marked as not spoken below. So
    // the different treatment must come from what is heard in them.
    for (const [name, volume] of Object.entries({ "sea.mp4": -8, "talk.mp4": 5 }))
      await film(name, { colours: ["red", "red"], size: "64x64" }, "-af", `volume=${volume}dB`);
    const clips = ["sea.mp4", "talk.mp4"].map((name) => ({ url: at(name), isSpoken: false }));
    const request = { clips, audioUrl: at("surf.wav"), trackYields: true, bgmVolume: 0.5 };
    const made = await tools.stitchClips(request);
    const alone = await tools.stitchClips({ ...request, keepClipAudio: false });
    const lowered = async (time: number) =>
      (await level(alone, time, "highpass=2000")) - (await level(made, time, "highpass=2000"));
    // The first clip fills 0 to 2 s, the second 2 to 4. Over the first the music loses only the 6
    // dB of its half volume, while over the second it loses more than 8, so there it is ducked as
    // well.
    expect([await lowered(1), (await lowered(3)) > 8]).toEqual([expect.closeTo(6, 0), true]);
  });

  it("leaves a quiet wind as it is, and lowers the music only where somebody speaks", async () => {
    await sound("tune.wav", "sine=frequency=3000:duration=0.5,volume=4");
    await film("wind.mp4", { colours: ["red", "red"], size: "64x64" }, "-af", "volume=0.1");
    const clips = [
      { url: at("wind.mp4"), isSpoken: false },
      { url: at("two.mp4"), isSpoken: true },
    ];
    const request = { clips, normalizeAudio: true, bgmUrl: at("tune.wav") };
    const made = await tools.stitchClips(request);
    // Has the same music at the same volume, so the difference between the two films is the
    // ducking alone.
    const even = await tools.stitchClips({ ...request, bgmDucking: false });
    const [music, wind] = ["highpass=2000,highpass=2000", "lowpass=1000"];
    const lowered = async (time: number) =>
      (await level(even, time, music)) - (await level(made, time, music));
    // The clip at 1 s is marked as not spoken and leaves the music alone; the one at 3 s is marked
    // as spoken and lowers it.
    expect([await lowered(1), (await lowered(3)) > 6]).toEqual([expect.closeTo(0, 0), true]);
    // Though loudness is evened out here, gainOf never raises a clip marked as not spoken. One at
    // -41 LUFS would need 25 dB to reach -16 and gets min(0, 25) = 0.
    expect(await level(made, 1, wind)).toBeCloseTo(
      await level({ filePath: join(mediaDir, "wind.mp4") }, 1, wind),
      0,
    );
  });

  it("takes a browser's recording, which does not say how long it is", async () => {
    // In live mode the container is written without a duration, so the length has to be found in
    // another way than by reading it there.
    await film("recording.webm", { colours: ["red", "blue"], size: "64x64" }, "-live", "1");
    const url = at("recording.webm");
    expect((await tools.probe({ url })).durationSec).toBeCloseTo(2, 1);
    const made = await tools.stitchClips({ clips: [{ url }, { url: at("lime.mov"), span: 1 }] });
    expect(await moments(made, 0.5, 1.5, 2.5)).toBe("red+ blue+ lime+");
  });

  it("is evened out in loudness", async () => {
    // A quarter of the volume is 12 dB less than the other clip has.
    await film("quiet.mp4", { colours: ["red", "red"], size: "64x64" }, "-af", "volume=0.25");
    const uneven = ["quiet.mp4", "two.mp4"].map((name) => ({ url: at(name) }));
    const made = await tools.stitchClips({ clips: uneven, normalizeAudio: true });
    // The two times lie in different clips. Each clip gets a gain of its own towards -16 LUFS: one
    // at -33 would get 17 dB and one at -21 would get 5.
    expect(Math.abs((await level(made, 0.5)) - (await level(made, 2.5)))).toBeLessThan(1.5);
  });

  it("names the clip that is gone", async () => {
    const making = tools.stitchClips({ clips: [...clips, { url: at("gone.mp4") }] });
    // The number counts from one, so the clip at index 3 is called the fourth.
    await expect(making).rejects.toMatchObject({
      message: "第 4 段：媒体文件已被移动或删除",
      code: "NOT_FOUND",
    });
  });

  it("names the first of two clips that fail at once, and draws no more", async () => {
    const drawn: string[] = [];
    // Does nothing until the first call to convert puts its own reject here.
    let failLater = (_: Error) => {};
    const convert = (args: string[]) => {
      drawn.push(basename(args.at(-1)!));
      // The first drawing stays open until another has failed. So the errors arrive in the wrong
      // order, that of a later clip before that of the first.
      if (drawn.length === 1) return new Promise<string>((_, reject) => (failLater = reject));
      // Put off until the rejection returned below has been passed on; otherwise the first clip
      // could fail first, and the test would prove nothing.
      setImmediate(failLater, new Error("first"));
      return Promise.reject(new Error("second"));
    };
    const colours = { standard: "bt709", filter: "null" };
    // Without sound in the sources there is no sound to measure or prepare beside the pictures.
    const source = { file: "film", seconds: 1, width: 64, height: 64, hasSound: false, colours };
    const stitch = createStitch({ ffmpeg: { convert }, openFilm: async () => source } as never);
    const making = stitch({ clips: [...clips, ...clips] });
    await expect(making).rejects.toMatchObject({ message: "第 1 段视频处理失败", hint: "first" });
    // Six clips are given. The last two must not be begun once the others have failed.
    expect(drawn).toHaveLength(4);
  });

  it("whose sound fails does not wait for its picture", async () => {
    const convert = (args: string[], { signal }: { signal: AbortSignal }) =>
      new Promise<string>((_, reject) => {
        // This codec in the arguments marks the work on sound, which fails at once. Any other work
        // ends only when its signal is aborted, so without that abort the stitch would never
        // settle and the test would run out of time.
        if (args.includes("pcm_s16le")) reject(new Error("no sound"));
        signal.addEventListener("abort", () => reject(new MediaError("已停止", "CANCELLED")));
      });
    const colours = { standard: "bt709", filter: "null" };
    const source = { file: "film", seconds: 1, width: 64, height: 64, hasSound: true, colours };
    const failed = (error: unknown) => Promise.reject(error);
    const stitch = createStitch({ ffmpeg: { convert }, failed, openFilm: async () => source } as never);
    // The pictures fail as well, with CANCELLED, but only as a result. The cause must be what is
    // told.
    await expect(stitch({ clips })).rejects.toMatchObject({ hint: "no sound" });
  });

  it("that is stopped leaves nothing behind", async () => {
    const stored = readdirSync(mediaDir);
    const stop = new AbortController();
    // Stopped at the first sign of progress, when work is surely under way and files may already
    // lie in both folders.
    const making = tools.stitchClips({ clips }, { signal: stop.signal, onProgress: () => stop.abort() });
    await expect(making).rejects.toMatchObject({ code: "CANCELLED" });
    expect([readdirSync(mediaDir), readdirSync(workDir)]).toEqual([stored, []]);
  });
});

describe("pieces of a film", () => {
  // Each row gives the time asked for, the colour seen and the time told. A time before the film
  // becomes 0, and one after it becomes its length, 2, with the last picture shown.
  it.each([
    [-1, "red", 0],
    [1.2, "blue", 1.2],
    [99, "blue", 2],
  ])("the picture at %i s is one that the film has", async (time, colour, told) => {
    const made = await tools.extractFrame({ url: at("two.mp4"), time });
    expect([await moments(made, 0), made.time]).toEqual([`${colour}-`, told]);
  });

  it("are cut to the frame and silent unless their sound is asked for, or none is made", async () => {
    await film("three.mp4", { colours: ["red", "blue", "lime"], size: "64x64" });
    const url = at("three.mp4");
    // The second segment asks for 7 s, but only one is left of the 3 s film, so it is cut off at
    // the end and not refused.
    const segments = [
      { start: 1, end: 2 },
      { start: 2, end: 9 },
    ];
    const { clips } = await tools.sliceSegments({ url, segments, keepAudio: true });
    expect(clips.map(({ start, end, durationSec }) => [start, end, durationSec])).toEqual([
      [1, 2, 1],
      [2, 3, 1],
    ]);
    expect([await moments(clips[0], 0, 0.9), await moments(clips[1], 0, 0.9)]).toEqual([
      "blue+ blue+",
      "lime+ lime+",
    ]);

    const silent = await tools.sliceSegments({ url, segments });
    // Here total equals the lengths as they were asked for, 1 + 7, while span tells that the
    // second clip really lasts 1 s.
    expect(silent).toMatchObject({
      total: 8,
      clips: [{ index: 0 }, { index: 1, span: 1 }],
      source: { durationSec: 3 },
    });
    expect(await moments(silent.clips[0], 0)).toBe("blue-");

    const stored = readdirSync(mediaDir);
    // The last segment begins after the end of the film. The request is then refused as a whole:
    // no file may be left of the two segments that could be cut.
    const beyond = tools.sliceSegments({ url, segments: [...segments, { start: 5, end: 6 }] });
    await expect(beyond).rejects.toMatchObject({ code: "OUT_OF_RANGE" });
    expect(readdirSync(mediaDir)).toEqual(stored);
  });

  it("show what was seen at the time, also where a recording has no new picture for long", async () => {
    // One picture at 0, the next at 4; the sound goes on to 8.
    const parts = ["red", "blue"].flatMap((colour) => [
      "-f",
      "lavfi",
      "-i",
      `color=${colour}:size=64x64:d=0.04`,
    ]);
    // Gives picture N the time of 4 * N seconds, so the two pictures stand at 0 and 4.
    const held = "[0][1]concat=n=2,setpts=4*N/TB[v]";
    // The inputs 0 and 1 are the colours, and 2 is the tone. With a variable frame rate ffmpeg
    // keeps the long gap and does not fill it with repeated pictures.
    await run(
      ...[
        ...parts,
        "-f",
        "lavfi",
        "-i",
        "sine=duration=8",
        "-filter_complex",
        held,
        "-map",
        "[v]",
        "-map",
        "2",
      ],
      ...["-fps_mode", "vfr", join(mediaDir, "still.mp4")],
    );
    const url = at("still.mp4");
    const frames = [];
    // The picture wanted is the last one at or before the time: 3.9 s still shows red, and 4 s
    // already shows blue.
    for (const time of [2, 3.9, 4, 7]) frames.push(await moments(await tools.extractFrame({ url, time }), 0));
    expect(frames).toEqual(["red-", "red-", "blue-", "blue-"]);
    const segments = [
      { start: 1, end: 3 },
      { start: 3, end: 5 },
      { start: 6, end: 8 },
    ];
    const { clips } = await tools.sliceSegments({ url, segments, keepAudio: true });
    expect(clips.map(({ durationSec }) => durationSec)).toEqual([2, 2, 2]);
    const seen = [];
    for (const clip of clips) seen.push(await moments(clip, 0, 0.8, 1.2, 1.8));
    // The second clip starts at 3 s, so its change at 4 s is seen 1 s into it. In the first and
    // the third no new picture begins at all, and they must show the one that was already
    // standing.
    expect(seen).toEqual(["red+ red+ red+ red+", "red+ red+ blue+ blue+", "blue+ blue+ blue+ blue+"]);
    const tail = await tools.extractTailClip({ url });
    expect([tail.durationSec, await moments(tail, 0, 1.9)]).toEqual([2.1, "blue- blue-"]);
  });

  it("that others follow are silent and long enough", async () => {
    // Asked for 30 s, it gives the 2 s that there are, and silent, though red.mp4 has sound.
    const made = await tools.whiteModelRef({ url: at("red.mp4"), seconds: 30 });
    expect([made.durationSec, await moments(made, 1)]).toEqual([2, "red-"]);
    const short = tools.whiteModelRef({ url: at("red.mp4"), seconds: 5, start: 0.5 });
    // From 0.5 s only 1.5 of the 2 s remain, which is refused; the hint names that rest.
    await expect(short).rejects.toMatchObject({ code: "TOO_SHORT", hint: "可用 1.5 秒，换一段长一点的" });
  });

  it("end with the last picture, also where the sound goes on", async () => {
    // More is asked for than the film has, so the tail starts at 0 and not before it.
    const tail = await tools.extractTailClip({ url: at("two.mp4"), seconds: 10 });
    expect([tail.startSec, await moments(tail, 0, 1.9)]).toEqual([0, "red- blue-"]);
    expect(
      await moments({ filePath: join(mediaDir, tail.lastFrameName), mediaUrl: tail.lastFrameUrl }, 0),
    ).toBe("blue-");
    // The picture ends at 2 s and the sound at 5. Looking for the last picture near the end of the
    // file would find none.
    await run(
      "-i",
      join(mediaDir, "two.mp4"),
      "-c:v",
      "copy",
      "-af",
      "apad=pad_dur=3",
      join(mediaDir, "echo.mp4"),
    );
    expect(await moments(await tools.extractFrame({ url: at("echo.mp4"), lastFrame: true }), 0)).toBe(
      "blue-",
    );
  });

  it("are sound alone, when there is any", async () => {
    const sound = await tools.extractAudio({ url: at("lime.mov") });
    expect(sound).toMatchObject({ name: expect.stringMatching(/^audio-.*\.m4a$/), durationSec: 2 });
    // Three ways to have nothing to take sound from, each with a code of its own: a film without a
    // sound stream, an address that names no local file, and a file that is gone.
    for (const [url, code] of [
      [at("blue.webm"), "NO_AUDIO"],
      ["blob:http://page/1", "NOT_LOCAL"],
      [at("gone.mp4"), "NOT_FOUND"],
    ]) {
      await expect(tools.extractAudio({ url })).rejects.toMatchObject({ code });
    }
  });
});

it("takes the others in turn when one is stopped while it waits", async () => {
  // There is one lane only, and the first task holds it until finish is called. The second and the
  // third are surely still waiting when stop is used.
  const inLane = createLanes(1);
  const done: string[] = [];
  let finish = () => undefined as unknown;
  const first = inLane(() => new Promise((resolve) => (finish = () => resolve(done.push("first")))));
  const stop = new AbortController();
  const second = inLane(async () => done.push("second"), stop.signal);
  const third = inLane(async () => done.push("third"));
  stop.abort();
  // Awaited before finish, which proves that a waiting task is refused at once and not when its
  // turn comes.
  await expect(second).rejects.toMatchObject({ code: "CANCELLED" });
  finish();
  await Promise.all([first, third]);
  expect(done).toEqual(["first", "third"]);
});

describe("a sheet of one picture for each second", () => {
  it("shows them in order, beside each other", async () => {
    const sheet = await tools.extractSecondFrames({ url: at("two.mp4") });
    // Two pictures of 64 pixels with margins of 6 around and between them: 2 * 64 + 3 * 6 = 146
    // wide, and 64 + 2 * 6 = 76 high.
    expect(sheet).toMatchObject({ frames: 2, cols: 2, rows: 1, intervalSec: 1, width: 146, height: 76 });
    const { data } = await sharp(sheet.filePath).raw().toBuffer({ resolveWithObject: true });
    // Three bytes a pixel in rows of 146. Row 38 is the middle of the pictures, 6 + 32.
    const colour = (x: number) => [...data.subarray((38 * 146 + x) * 3, (38 * 146 + x) * 3 + 3)];
    // Column 2 lies in the left margin, 38 in the middle of the first picture, and 108 in the
    // middle of the second, which begins at 76.
    const [white, red, blue] = [2, 38, 108].map((x) => colour(x).map((level) => Math.round(level / 255)));
    expect([white, red, blue]).toEqual([
      [1, 1, 1],
      [1, 0, 0],
      [0, 0, 1],
    ]);
  });

  // In the first row pictures of 720x404 with margins of 6 give 3 * 720 + 4 * 6 = 2184 by 404 + 12
  // = 416. No more than 300 pictures are taken, so 600 s fill 300 of the 22 * 14 = 308 places.
  it.each([
    [3, "1920x1080", 3, "3x1", "2184x416"],
    [15, "1080x1920", 15, "5x3", "2056x2184"],
    [600, "1920x1080", 300, "22x14", "3568x1292"],
  ])("of %d seconds of %s holds %d", (seconds, source, frames, grid, sheet) => {
    const [width, height] = source.split("x").map(Number);
    const plan = sheetPlan({ seconds, width, height });
    expect([plan.frames, `${plan.cols}x${plan.rows}`, `${plan.width}x${plan.height}`]).toEqual([
      frames,
      grid,
      sheet,
    ]);
    // Beyond 300 s one picture for each second is too many; the step grows and the plan says so.
    expect(plan.stepAdjusted).toBe(seconds > 300);
  });
});

describe("an edited film", () => {
  it("shows the words as they were written, and can be played whatever it was", async () => {
    // The percent sign, the colon, the braces and the quotes all have a meaning in ffmpeg's filter
    // texts, and here they must come out as plain signs.
    const made = await tools.watermark({
      url: at("lime.mov"),
      text: "100% 原创: %{pts} 'a'",
      position: "center",
      size: 60,
    });
    expect(made).toMatchObject({ width: 640, height: 360 });
    const picture = join(root, "words.png");
    await run("-i", made.filePath, "-frames:v", "1", picture);
    const { channels } = await sharp(picture).stats();
    // Lime has no red in it, so a high level in the red channel can only come from the words.
    expect(channels[0].max).toBeGreaterThan(200);
    expect((await tools.probe({ url: made.mediaUrl })).hasAudio).toBe(true);
    expect(readdirSync(workDir)).toEqual([]);
  });

  it("is marked with signs that its font lacks", async () => {
    const mark = async (text: string) => {
      const { filePath } = await tools.watermark({ url: at("lime.mov"), text, position: "center", size: 60 });
      const picture = join(root, `${text}.png`);
      await run("-i", filePath, "-frames:v", "1", picture);
      return sharp(picture).raw().toBuffer();
    };
    // If both signs were drawn as the same empty box, the two pictures would be equal.
    expect((await mark("✈")).equals(await mark("⚓"))).toBe(false);
  });

  it.each([
    ["记得带上你的好心情", "bottom-right", 28],
    ["2026 年会倒计时三天，全体同事不见不散，记得带上家人一起来", "bottom-right", 28],
    ["Only three days left until our party, bring your family", "center", 40],
  ])("shows all of its words within its edges: %s", async (text, position, size) => {
    const { filePath } = await tools.watermark({ url: at("lime.mov"), text, position, size });
    const picture = join(root, "edges.png");
    await run("-y", "-i", filePath, "-frames:v", "1", picture);
    const brightest = async (left: number, width: number) => {
      // The statistics of sharp are taken from its input and not from the steps set on it, so the
      // strip is first written out and then opened again.
      const part = await sharp(picture).extract({ left, top: 0, width, height: 360 }).toBuffer();
      return (await sharp(part).stats()).channels[0].max;
    };
    expect(await brightest(16, 608)).toBeGreaterThan(200);
    // Strips of 16 pixels at both sides of the 640 must stay free of the words, while the 608
    // between them hold some. Words that ran over an edge would brighten a strip.
    for (const left of [0, 624]) expect(await brightest(left, 16)).toBeLessThan(100);
  });

  it("is cut as it is seen, not as it is stored", async () => {
    turnFilm(join(mediaDir, "red.mp4"), join(mediaDir, "turned.mp4"));
    const url = at("turned.mp4");
    // The film it is made from is 320x180. Its sides are told as a viewer sees them, with the turn
    // applied.
    expect(await tools.probe({ url })).toMatchObject({ width: 180, height: 320 });
    // With a short side of 0 the cut keeps its own size: the largest square of 180x320 is 180x180.
    // Cut by the stored sides, the numbers would be the other way round.
    expect(await tools.cropRatio({ url, ratioW: 1, ratioH: 1, shortSide: 0 })).toMatchObject({
      width: 180,
      height: 180,
      cropH: 180,
      sourceHeight: 320,
    });
  });

  const wide = { width: 1920, height: 1080 };
  // The cut is the largest of the wanted shape, with even sides. For 9:16 that is 1080 * 9 / 16 =
  // 607.5, taken as 606, and (1920 - 606) / 2 = 657 centres it. Anchored right, a square begins at
  // 1920 - 1080 = 840. For 21:9 the height is 1920 * 9 / 21, taken as 822, which leaves 129 above.
  it.each<[Partial<CropRequest>, object, string]>([
    [{ ratioW: 9, ratioH: 16, shortSide: 1080 }, { width: 1080, height: 1920 }, "crop=606:1080:657:0"],
    [{ ratioW: 9, ratioH: 16 }, { width: 606, height: 1078 }, "crop=606:1080:657:0"],
    [{ ratioW: 1, ratioH: 1, anchor: "right" }, { width: 1080, height: 1080 }, "crop=1080:1080:840:0"],
    [
      { ratioW: 9, ratioH: 16, mode: "pad" },
      { width: 1080, height: 1920 },
      "pad=1080:1920:(ow-iw)/2:(oh-ih)/2",
    ],
    [{ ratioW: 21, ratioH: 9, shortSide: 1080 }, { width: 2520, height: 1080 }, "crop=1920:822:0:129"],
  ])("%j", (request, size, filter) => {
    // The row is spread last, so its ratio replaces the 1:1 that only fills the required fields.
    const plan = cropPlan(wide, { url: "", ratioW: 1, ratioH: 1, ...request });
    expect(plan).toMatchObject({ ...size, filter: expect.stringContaining(filter) });
  });
});

describe("cuts", () => {
  it("are found where the picture changes", async () => {
    await film("shots.mp4", { colours: ["red", "red", "red", "blue", "blue", "blue"], size: "64x64" });
    // Four samples a second over 6 s make the 24.
    expect(await tools.scanShots({ url: at("shots.mp4") })).toMatchObject({
      durationSec: 6,
      cuts: [3],
      strategy: "scene",
      threshold: 0.18,
      sampleCount: 24,
    });
    // With detail the times come back as cutCandidates, and cuts is left undefined.
    const detail = await tools.scanShots({ url: at("shots.mp4"), detail: true, maxShots: 0 });
    expect([detail.cutCandidates, detail.cuts]).toEqual([[3], undefined]);
    await expect(tools.scanShots({ url: at("gone.mp4") })).rejects.toMatchObject({ code: "EMPTY_MEDIA" });
    // A film of one colour gives an empty list and no error.
    expect((await tools.scanShots({ url: at("red.mp4") })).cuts).toEqual([]);
  });

  it("are the first picture of the new shot, wherever it lies", async () => {
    // At 25 pictures a second the shots begin with pictures 77 and 155, at 3.08 and 6.2 s. Neither
    // is a multiple of a quarter second, so the times cannot be mere sampling points.
    const parts = ["red:d=3.08", "blue:d=3.12", "red:d=3"].flatMap((look) => [
      "-f",
      "lavfi",
      "-i",
      `color=${look}:size=64x64:rate=25`,
    ]);
    await run(...parts, "-filter_complex", "concat=n=3", join(mediaDir, "between.mp4"));
    const url = at("between.mp4");
    const { cuts = [] } = await tools.scanShots({ url });
    expect(cuts).toEqual([3.08, 6.2]);
    // The time of a cut can be handed straight to extractFrame: it shows the first blue picture,
    // not the last red one.
    const first = await tools.extractFrame({ url, time: cuts[0] });
    expect(await moments(first, 0)).toBe("blue-");
  });

  it("are told from a picture that moves all the time", async () => {
    const wave = (way: string) => `sin(2*PI*(${way}+8*N)/48)`;
    // A wave 48 pixels long moves by 8 with each picture, sideways for the first 74 pictures and
    // downwards from then on. The only true cut is at 74 / 24 = 3.08 s, though no picture is like
    // the one before it.
    const look = `if(lt(N,74),128+90*${wave("X")},110+90*${wave("Y")})`;
    const source = `color=size=96x96:rate=24:duration=6,geq='${look}:128:128'`;
    await run("-f", "lavfi", "-i", source, join(mediaDir, "moving.mp4"));
    expect((await tools.scanShots({ url: at("moving.mp4") })).cuts).toEqual([3.08]);
  });

  it("are not looked for in vain: a machine that is too busy to read the film says so", async () => {
    const late = new MediaError("处理超时，视频可能太长", "TOOL_TIMEOUT");
    const busy = filmTools({ inspect: () => Promise.reject(late) });
    await run("-f", "lavfi", "-i", "sine=duration=0.1", join(busy.mediaDir, "any.wav"));
    // It must be the very same error object. An empty list of cuts would wrongly say that the film
    // is one shot.
    await expect(busy.tools.scanShots({ url: busy.at("any.wav") })).rejects.toBe(late);
    // These tools were made after TMPDIR was set, so on systems that follow it their root lies in
    // workDir, which a later test expects to be empty.
    rmSync(busy.root, { recursive: true });
  });

  const scores = (...peaks: [number, number][]) => {
    // Four samples a second for 30 s, all nearly still. A peak replaces a sample only when its
    // time is the same number, so peaks have to lie on quarters of a second.
    const at4 = Array.from({ length: 120 }, (_, index) => ({ time: index / 4, score: 0.02 }));
    return at4.map((sample) => ({
      ...sample,
      score: peaks.find(([time]) => time === sample.time)?.[1] ?? sample.score,
    }));
  };
  // Two peaks 1.5 s apart count as one cut, at the higher. Three shots at most mean two cuts: the
  // scores 0.9 and 0.7 win over 0.5, and the result is in order of time, not of score. A peak of
  // 0.17 stays just below the threshold of 0.18.
  it.each([
    ["the higher of two neighbours", scores([10, 0.5], [11.5, 0.6]), {}, [11.5]],
    ["not at the ends", scores([1.5, 0.9], [28.5, 0.9]), {}, []],
    [
      "at the ends too, when each is looked at",
      scores([1.5, 0.9], [28.5, 0.9]),
      { detail: true },
      [1.5, 28.5],
    ],
    ["no more than asked", scores([5, 0.5], [10, 0.9], [15, 0.7]), { maxShots: 3 }, [10, 15]],
    ["none in the mere unrest of a film", scores([10, 0.17]), {}, []],
    [
      "none in the first step of a film that moves",
      [0, 0.3, 0.01, 0.01].map((score, at) => ({ time: at / 30, score })),
      { detail: true },
      [],
    ],
  ])("%s", (_, samples, options, cuts) => {
    expect(pickSceneCuts(samples, { duration: 30, ...options }).cuts).toEqual(cuts);
  });

  it("are read from what the program prints", () => {
    const samples: object[] = [];
    const read = sceneReader((sample) => samples.push(sample));
    // A score belongs to the time read before it. The second score has no time line of its own and
    // must not make another sample.
    for (const line of ["frame:1 pts:12 pts_time:3", "lavfi.scene_score=0.512", "lavfi.scene_score=0.9"])
      read(line);
    expect(samples).toEqual([{ time: 3, score: 0.512 }]);
    // In a long shot the time lies at four tenths, 4 of 10 s; in one of 0.3 s it is the middle, 5
    // + 0.15.
    expect([representativeTime(0, 10), representativeTime(5, 5.3)]).toEqual([4, 5.15]);
  });
});

it("listens to no more than it was asked to, and says what a refusal cost", async () => {
  transcribeAudio.mockResolvedValueOnce({ text: "你好", segments: [], words: [], credits: 1 });
  const heard = await tools.transcribe({ url: at("red.mp4"), seconds: 1 });
  expect(heard).toMatchObject({ text: "你好", transcribedSec: 1, sourceDurationSec: 2, trimmed: true });
  // This is the first call that the shared mock ever got, so a test that has something transcribed
  // must not be put before this one.
  const sent = Buffer.from(transcribeAudio.mock.calls[0][0].audioBase64, "base64");
  // The size shows that only the second asked for was sent, and not the whole film.
  expect(sent.length).toBeLessThan(7000);
  transcribeAudio.mockRejectedValueOnce(Object.assign(new Error("额度不足"), { code: "QUOTA", status: 402 }));
  const refused = tools.transcribe({ url: at("red.mp4") });
  // The message gets a prefix, but the code and the status of the refusal are passed on as they
  // were.
  await expect(refused).rejects.toMatchObject({ message: "转写失败：额度不足", code: "QUOTA", status: 402 });
  expect(readdirSync(workDir)).toEqual([]);
});

it("has the same sound heard once for all tools, but asks again after a failure or silence", async () => {
  // The mock is shared with the test before, so calls are counted from here.
  const before = transcribeAudio.mock.calls.length;
  const url = at("red.mp4");
  // No earlier test asks for 1.5 s of this film, so nothing is remembered for it yet.
  const listen = (more = {}) => tools.transcribe({ url, seconds: 1.5, ...more });
  const heard = { text: "早上好", segments: [], words: [], credits: 3 };
  transcribeAudio.mockRejectedValueOnce(new Error("忙"));
  await expect(listen()).rejects.toThrow("转写失败：忙");
  // The empty answer is paid for but not kept, so the same question is asked again and gets the
  // second answer. From then on it costs 0.
  transcribeAudio.mockResolvedValueOnce({ ...heard, text: "" }).mockResolvedValueOnce(heard);
  expect(await listen()).toMatchObject({ text: "", credits: 3 });
  expect(await listen()).toMatchObject({ text: "早上好", credits: 3 });
  expect(await listen()).toMatchObject({ text: "早上好", credits: 0, transcribedSec: 1.5 });
  // Another tool over the same sound uses the remembered answer: it fails here, but at no cost,
  // and the mock has no answer waiting for it.
  await expect(tools.extractDialogueVoices({ url, seconds: 1.5 })).rejects.toMatchObject({ credits: 0 });
  transcribeAudio.mockResolvedValueOnce(heard).mockResolvedValueOnce(heard);
  // Another length or another model is another question, and is asked and paid for anew.
  for (const more of [{ seconds: 1.2 }, { model: "other" }]) {
    expect(await listen(more)).toMatchObject({ credits: 3 });
  }
  // One failure, one silence, one answer that is kept, and one for each of the two changed
  // questions.
  expect(transcribeAudio.mock.calls.length - before).toBe(5);
});

it("hears what is said at its time, also when the sound begins late", async () => {
  // The offset has the tone begin at 2 s, so the sound stream of late.mp4 starts long after its
  // picture.
  const late = ["-itsoffset", "2", "-f", "lavfi", "-i", "sine=duration=1"];
  await run("-i", join(mediaDir, "red.mp4"), ...late, "-map", "0:v", "-map", "1", join(mediaDir, "late.mp4"));
  transcribeAudio.mockResolvedValueOnce({ text: "", segments: [], words: [], credits: 1 });
  await tools.transcribe({ url: at("late.mp4") });
  const sent = Buffer.from(transcribeAudio.mock.lastCall![0].audioBase64, "base64");
  // One second of sound stayed below 7000 bytes above. This much means that the 2 s before the
  // tone were sent too, as silence; without them all times of words would be 2 s early.
  expect(sent.length).toBeGreaterThan(11_000);
});

it("is finished, also while a virus scanner still reads what was needed for it", async () => {
  // Comes last among the tests that use workDir: what could not be removed may stay there, and the
  // others want to find it empty.
  const removals = refuseRemovals();
  // The whole length of red.mp4 was asked for once before and refused, so no answer is kept and
  // this one is used.
  transcribeAudio.mockResolvedValueOnce({ text: "你好", segments: [], words: [], credits: 1 });
  const url = at("red.mp4");
  const made = [
    await tools.stitchClips({ clips: [{ url }] }),
    await tools.watermark({ url, text: "原创" }),
    await tools.transcribe({ url }),
  ];
  expect(made).toMatchObject([{ durationSec: 2 }, { durationSec: 2 }, { text: "你好" }]);
  // Shows that removing was tried, so the three results did come in spite of refusals.
  expect(removals).toHaveBeenCalled();
});
