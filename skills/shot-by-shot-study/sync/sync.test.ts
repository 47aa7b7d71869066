/*
 * Checks the numbers and strings that the layout and the two ways of scrolling produce, and runs
 * one real encoding. The layout and motion tests are pure calculation and compare exact text, so a
 * change in rounding or in the form of an expression shows up here. The last test needs ffmpeg
 * with libx264 or its equivalent for mp4, and works in a temporary folder.
 */
import { readdirSync } from "node:fs";
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import { factsOf } from "../../_shared/media.fixture";
import { encode } from "./encode";
import { scrollExpression } from "./expression";
import { plan } from "./layout";
import { motionPlan } from "./motion";

// Covers a wide, an upright and an odd-sided film, then a square one with a scale of 0 and one
// enlarged tenfold up to the width limit.
test.each([
  [1920, 1080, {}, "vstack 1920x1080 1920x864 1920x1944"],
  [1080, 1920, {}, "hstack 608x1080 972x1080 1580x1080"],
  [1281, 721, {}, "vstack 1282x722 1282x578 1282x1300"],
  [320, 320, { videoScale: 0 }, "vstack 320x320 320x360 320x680"],
  [640, 360, { videoScale: 10, panelRatioWide: 0.5 }, "vstack 1920x1080 1920x540 1920x1620"],
])("the layout of %i × %i with %j", (width, height, options, told) => {
  const { stack, video, panel, output } = plan({ width, height }, options);
  expect([stack, ...[video, panel, output].map((size) => `${size.width}x${size.height}`)].join(" ")).toBe(
    told,
  );
});

/**
 * Four shots of 4 s without gaps, starting at 0, 4, 8 and 12.
 */
const shots = [0, 1, 2, 3].map((at) => ({ id: `S${at}`, start: at * 4, end: at * 4 + 4 }));

test("the list scrolls from the third shot, stops at its end, and the bar of another height is parked after the ease", () => {
  // The anchor is the second row's top, 117, and the list can scroll 531 - 331 = 200. The offsets
  // are therefore 0, 0, 117 and 200, the last cut down from 234.
  const rows = shots.map(({ id }, at) => ({ id, top: at * 117, height: at === 3 ? 180 : 110 }));
  const { commands, parkY } = motionPlan({
    shots,
    rows,
    view: { x: 0, y: 74, width: 99, height: 331 },
    content: 531,
  });
  const sent = (target: string) => commands.filter((one) => one.target === target);
  expect(sent("crop@win").map(({ arg }) => arg)).toEqual([
    "0",
    "0",
    "clip(0+117*(t-8)/0.45,0,117)",
    "clip(117+83*(t-12)/0.45,117,200)",
  ]);
  // Band 0 was in use until the last shot, so it leaves at 12 + 0.45. It is parked at 74 + 331 +
  // 180 + 10 = 595, below the view by more than the tallest row.
  expect(sent("overlay@band0").at(-1)).toMatchObject({ time: 12.45, arg: "595" });
  expect(sent("overlay@band1").map(({ arg }) => arg === String(parkY))).toEqual([true, true, true, false]);
});

test("in one expression the last shot goes to its place at once", () => {
  expect(scrollExpression(shots, [0, 0, 110, 220])).toBe("0+110*clip((t-8)/0.45,0,1)+110*gte(t,12)");
});

test("the graph of a long film may be longer than an argument", async () => {
  const { root, at } = testFolder();
  // Linux allows 128 KiB for a single argument; the spaces pass that without changing what the
  // graph does.
  const graph = `[0:v]${" ".repeat(140_000)}null[out]`;
  const source = ["-v", "error", "-f", "lavfi", "-i", "color=s=16x16:d=1"];
  await encode([...source, "-filter_complex", graph, "-map", "[out]", at("film.mp4")]);
  expect(await factsOf(at("film.mp4"))).toMatchObject({ size: "16x16", seconds: 1 });
  // The film alone is left: the draft was renamed and the graph's file removed.
  expect(readdirSync(root)).toEqual(["film.mp4"]);
});
