import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runProgram } from "../base/run-program";
import { pickVoices, withinBudget } from "./dialogue";
import { filmTools } from "./video.fixture";

const { mediaDir, tools, transcribeAudio, at } = filmTools();

const line = (start: number, end: number, text = "") => ({ start, end, text });
const hundredths = (number: number) => Math.round(number * 1000) / 1000;

test.each([
  [
    "the first voices that are long enough",
    [line(1, 2.5), line(3, 3.4), line(4, 6), line(7, 9)],
    [],
    10,
    ["角色1 0.94–2.56", "角色2 3.94–6.06", "角色3 6.94–9.06"],
  ],
  [
    "who says which line, up to the middle of the pause between them",
    [line(1, 2, "你好啊"), line(2.1, 3, "我很好")],
    [
      { name: "乙", line: "我很好" },
      { name: "甲", line: "你好" },
    ],
    5,
    ["乙 2.075–3.06", "甲 0.94–2.05"],
  ],
  [
    "a line and its continuation for one person",
    [line(0, 1), line(1.2, 2), line(5, 6)],
    ["甲", "乙"],
    10,
    ["甲 0–2.06", "乙 4.94–6.06"],
  ],
  [
    "a part that the caller names",
    [line(0, 1)],
    [{ name: "甲", start: 3, end: 4 }, "乙"],
    10,
    ["甲 3–4", "乙 0–1.06"],
  ],
  ["nobody in silence", [], ["甲"], 10, []],
])("%s", (_, lines, roles, duration, expected) => {
  const picked = pickVoices(lines, roles, duration);
  expect(picked.map(({ label, start, end }) => `${label} ${hundredths(start)}–${hundredths(end)}`)).toEqual(
    expected,
  );
});

test("voices that are too long together lose the end of the longest", () => {
  const spans = [8, 6, 4].map((length) => ({ label: "", text: "", start: 0, end: length }));
  expect(withinBudget(spans).map(({ end }) => end)).toEqual([5, 6, 4]);
});

test("listening is paid for once: known parts cost nothing, and a failure after it is not repeated", async () => {
  const sound = ["-f", "lavfi", "-i", "sine=duration=4", join(mediaDir, "film.wav")];
  await runProgram("ffmpeg", sound);
  const url = at("film.wav");
  const known = await tools.extractDialogueVoices({
    url,
    clips: [
      { label: "甲", start: 1, end: 2.5 },
      { start: 9, end: 10 },
    ],
  });
  expect(known).toMatchObject({ credits: 0, clips: [{ label: "甲", durationSec: 1.5 }] });
  expect(await tools.probe({ url: known.clips[0].mediaUrl })).toMatchObject({ durationSec: 1.5 });
  expect([known.clips.length, transcribeAudio.mock.calls.length]).toEqual([1, 0]);

  transcribeAudio.mockResolvedValueOnce({ text: "嗯", segments: [line(0, 0.1, "嗯")], credits: 2 });
  await expect(tools.extractDialogueVoices({ url })).rejects.toMatchObject({
    code: "NO_DIALOGUE",
    hint: "识别内容：嗯",
    noRetrySameRequest: true,
    credits: 2,
  });
});

test("nine pictures of any shape stand in rows, with white between them", async () => {
  const colours = ["#f00", "#0f0", "#00f", "#ff0", "#0ff", "#f0f", "#800", "#080", "#008"];
  const urls: string[] = [];
  for (const [index, background] of colours.entries()) {
    const size = { width: 40 + index * 10, height: 60, channels: 3 } as const;
    await sharp({ create: { ...size, background } })
      .png()
      .toFile(join(mediaDir, `${index}.png`));
    urls.push(at(`${index}.png`));
  }
  const grid = await tools.stitchImageGrid({ urls, cellWidth: 100, gap: 10 });
  expect(grid).toMatchObject({ width: 1100, height: 1940 });
  const { data, info } = await sharp(grid.filePath).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const colour = (x: number, y: number) =>
    [...data.subarray((y * info.width + x) * 3).subarray(0, 3)]
      .map((level) => Math.round(level / 255))
      .join("");
  expect([info.width, info.height]).toEqual([1100, 1940]);
  expect([colour(180, 320), colour(920, 320), colour(180, 970), colour(365, 320)]).toEqual([
    "100",
    "001",
    "110",
    "111",
  ]);
  await expect(tools.stitchImageGrid({ urls: urls.slice(1) })).rejects.toMatchObject({
    code: "BAD_GRID_INPUT",
  });
});
