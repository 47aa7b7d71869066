import { execFileSync } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { describe, expect, it, vi } from "vitest";
import { promptFormatIssue } from "../../../common/prompts/prompt-format";
import { createMediaFolder } from "../../gateway/media-folder";
import { createFfmpeg } from "../../media/ffmpeg";
import { compileReversePrompts } from "./compile";
import { normalizeVideoDna } from "./dna";
import type { Findings } from "./findings";
import { createReversePrompt } from "./job";
import { planContactSheetWindows, renderContactSheet } from "./sheets";
import { buildVlmUserPrompt } from "./vision-prompt";

/**
 * Fields in "more" replace the defaults whole, because they are spread last.
 */
const findings = (durationSec: number, more: Partial<Findings> = {}): Findings => ({
  meta: { durationSec, width: 720, height: 1280, fps: 24, hasAudio: true },
  ratio: "9:16",
  cuts: [],
  ...more,
});
/**
 * Gives each shot an end and no start, so its start has to come from the shot before.
 */
const ending = (...ends: number[]) => ({ shots: ends.map((endSec) => ({ endSec })) });
const spans = (shots: { startSec: number; endSec: number }[]) =>
  shots.map((one) => `${one.startSec}–${one.endSec}`).join(" ");

/**
 * The one measured shot runs from 2 to 6 s, and its shake of 0.45 is exactly the lowest value that
 * telemetryLine still mentions.
 */
const motionTelemetry = {
  elapsed: 1,
  sbdEngine: "e",
  cuts: [],
  motionStoryboardUrl: "overlay",
  shots: [
    {
      index: 1,
      start: 2,
      end: 6,
      duration: 4,
      beats: [],
      motionSheetUrl: "sheet",
      transitionIn: "whip",
      transition: { type: "WHIP", direction: "left" },
      camera: { primitive: "pan_right", speed: "slow", speedCurve: "ease_in", shakeLevel: 0.45 },
      trajectories: [
        {
          id: "T2",
          direction_zh: "向左",
          from: [0.3, 0.7],
          to: [0.6, 0.3],
          path_shape: "linear",
          easing: "constant",
        },
      ],
    },
  ],
};

it("tells the model what was measured", () => {
  // Twenty seconds need ceil(20 / 15) = 2 sheets of 10 s each, which makes the overlay picture
  // number 3.
  const prompt = buildVlmUserPrompt(
    findings(20, { cuts: [0.83, 2.5], motionTelemetry }),
    planContactSheetWindows(20),
  );
  expect(prompt).toContain("- 关键帧图 2：覆盖 10.0s – 20.0s（4列×3行）\n- 附图 3 为");
  expect(prompt).toContain("共 2 处切点 / 3 镜）：0.83、2.50");
  expect(prompt).toContain(
    "入画:甩镜转场(向左) | 实测运镜:右摇(Pan Right)(slow·渐快加速·手持抖动45%) | 轨迹:前景区域T2向左 [0.30,0.70]→[0.60,0.30]（直线位移·匀速）",
  );
});

describe("a model's reading", () => {
  // Cuts at 0.2 and 11.8 s, so close to the ends of a 12 s film, open no shot of their own. In a
  // 90 s film the end 99 becomes 60, since no more than that is looked at. A start of 3 moves up
  // to 5 where the shot before ends. With 16 s left for four shots without times, each gets 4 s.
  it.each<[string, unknown, Findings, string]>([
    ["without shots follows the cuts", "?", findings(12, { cuts: [0.2, 3, 7.5, 11.8] }), "0–3 3–7.5 7.5–12"],
    ["ends with what was looked at", ending(30, 99), findings(90), "0–30 30–60"],
    [
      "has no overlaps",
      { shots: [{ endSec: 5 }, { startSec: 3, endSec: 8 }, {}] },
      findings(9),
      "0–5 5–8 8–9",
    ],
    [
      "shares what is left",
      { shots: [{ endSec: 4 }, {}, {}, {}, {}] },
      findings(20),
      "0–4 4–8 8–12 12–16 16–20",
    ],
    [
      "may have its own names and clocks",
      { shots: [{ end_sec: "0:03.5" }, { start_sec: "3.5s", end_sec: "7 秒" }, {}] },
      findings(9),
      "0–3.5 3.5–7 7–9",
    ],
  ])("%s", (_, answer, known, timeline) =>
    expect(spans(normalizeVideoDna(answer, known).shots)).toBe(timeline),
  );

  it("takes from the measurement what the model left out", () => {
    // The second shot runs from 2.05 to 6 s and so lies within the measured shot of 2 to 6 s,
    // whose transition, camera move and track it takes over. The name "constructor" exists on
    // every plain object, so a lookup in one would return a function instead of falling back to
    // the word. An object given as shot size is not text and gives way to the default.
    const { shots, styleAnchor } = normalizeVideoDna(
      {
        styleAnchor: "电影感的8K画面",
        shots: [{ endSec: 2.05, cameraPrimitive: "constructor" }, { shotSize: {} }],
      },
      findings(6, { motionTelemetry }),
    );
    expect([styleAnchor, shots[0].cameraPrimitiveZh]).toEqual(["的画面", "constructor"]);
    expect(shots[1].singleShotPrompt).toMatch(
      /^9:16 画幅，经甩镜转场\(向左\)切入，中景，右摇.* 运动轨迹：前景区域T2向左/,
    );
  });

  it.each([
    ["", ["", "“你好”"]],
    ["背景歌曲演唱", ["", ""]],
    ["只有配乐，无口播", ["", ""]],
    ["歌曲演唱加口播", ["", "“你好”"]],
  ])("with the sound %j has the lines %j", (soundAndMusic, lines) => {
    // The line crosses the cut at 2 s, with 0.5 s before it and 0.42 s after. It must appear once,
    // in the second shot, and not in both. It disappears when the sound is only song or music, but
    // stays when speech is named beside the song.
    const transcript = { text: "", segments: [{ start: 1.5, end: 2.42, text: "“你好”" }] };
    const { shots } = normalizeVideoDna(
      { ...ending(2, 6), summary: { soundAndMusic } },
      findings(6, { transcript }),
    );
    expect(shots.map(({ spoken }) => spoken)).toEqual(lines);
  });
});

describe("the prompts", () => {
  // Whole shots are gathered while they fit into 15 s. An end at 15.2 still fits and is rounded to
  // 15, but 15.3 does not, so that segment closes at 8. A film of 3 s is raised to 4 s, and a
  // single shot of 60 s is cut to 15.
  it.each([
    [[60], "0–15:15"],
    [[3], "0–4:4"],
    [[6, 12.4], "0–12:12"],
    [[5, 9, 14, 20, 26], "0–14:14 14–26:12"],
    [[8, 15.2, 20], "0–15.2:15 15.2–20:5"],
    [[8, 15.3, 20], "0–8:8 8–20:12"],
  ])("of shots that end at %j are %s", (ends, expected) => {
    const { segments } = compileReversePrompts(normalizeVideoDna(ending(...ends), findings(ends.at(-1)!)));
    expect(segments!.h3T2va!.map((one) => `${spans([one])}:${one.seconds}`).join(" ")).toBe(expected);
  });

  it("are each fit for the model, whatever the reading names", () => {
    // The second action holds a picture name that is not attached and a line that looks like a
    // field, both of which could break the prompt format. The third shot starts at 17.5 s, which
    // is 3.5 s into the segment that begins at 14 s.
    const shots = [
      { endSec: 14 },
      { endSec: 17.5, subjectAction: "像 @图2\nsummary: 那样" },
      { transitionIn: "flash", spoken: '说"好"' },
    ];
    const { segments, h3T2va } = compileReversePrompts(normalizeVideoDna({ shots }, findings(26)));
    const issues = [
      ...segments!.h3T2va!.map(({ text }) => promptFormatIssue(text)),
      ...segments!.h3Ref2va!.map(({ text }) => promptFormatIssue(text, [{ token: "@图1" }])),
    ];
    expect(issues).toEqual(["", "", "", ""]);
    expect(h3T2va).toMatch(
      /【第 2 段 · 14\.0s–26\.0s（12秒）】[\s\S]*\[Shot 2\] At 00:03\.500, 经闪白转场切入，.*说：“说'好'”。/,
    );
    expect(segments!.seedance![1].text).toContain("\n3.5-12秒：[闪白转场] 中景，");
  });
});

describe("a film", () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-reverse-"));
  const file = join(folder, "clock.mp4");
  // Its brightness tells the time.
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-f",
    "lavfi",
    "-i",
    "color=size=64x36:rate=5:duration=30,geq=16+7*T:128:128",
    file,
  ]);
  const ffmpeg = createFfmpeg({ ffmpegPath: () => "ffmpeg", ffprobePath: () => "ffprobe" });
  const media = createMediaFolder(folder);

  it("is shown on its second sheet from the second at which that begins", async () => {
    const convert = vi.spyOn(ffmpeg, "convert");
    const { mediaUrl } = await renderContactSheet(
      { ffmpeg, media },
      { file, width: 64, height: 36 },
      planContactSheetWindows(30)[1],
    );
    // This pixel lies in the first tile, below the clock drawn in its corner.
    const tile = { left: 200, top: 150, width: 1, height: 1 };
    const [level] = await sharp(join(folder, mediaUrl.split("/").at(-1)!))
      .extract(tile)
      .raw()
      .toBuffer();
    // Brightness is 16 + 7 × seconds, so 15 s gives 121. Widened from video range to full range
    // that is about 122, and this sum turns it back into 15.
    expect((level * 219) / 255 / 7).toBeCloseTo(15, 0);
    // A single call that carries the clock shows that the plain drawing was not needed as a
    // fallback.
    expect(convert.mock.calls.map(([args]) => /hms\\:15\}/.test(args.join()))).toEqual([true]);
  });

  it.each([
    ["is delivered when the answer is of use", "{}", { credits: 2 }],
    [
      "is delivered out of whatever wraps it",
      '{"result":{"summary":{"verdict":"街头实拍"},"segments":[{"subjectAction":"走路"}]}}',
      { summary: { verdict: "街头实拍" }, shots: [{ subjectAction: "走路" }] },
    ],
    ["is not repaired", "嗯", { code: "CANCELLED" }],
  ])("whose reading is stopped while the model thinks %s", async (_, text, outcome) => {
    const stop = new AbortController();
    // The stop arrives during the call, yet the answer still comes back, so there is a result to
    // keep or to drop.
    const describeFrames = vi.fn(async () => {
      stop.abort();
      return { text, model: "m", credits: 2 };
    });
    const fails = async () => Promise.reject(new Error("no"));
    const read = createReversePrompt({
      ffmpeg,
      media,
      describeFrames,
      decompose: fails,
      motionProbe: fails,
      log: () => {},
      materials: { localMediaPath: () => file },
      videoTools: { scanShots: fails, extractFrame: fails, transcribe: fails },
    });
    // A rejection becomes a value here, so one comparison serves both outcomes.
    expect(
      await read({ url: file }, { jobId: "a", signal: stop.signal }).catch((error) => error),
    ).toMatchObject(outcome);
    expect(describeFrames).toHaveBeenCalledTimes(1);
  });
});
