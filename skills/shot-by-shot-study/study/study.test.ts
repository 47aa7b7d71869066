/*
 * Exercises the study from its shots to its outputs: gates and hints, seeding and recutting,
 * Markdown, panel data, statistics and the plan. Most cases take the threeShots fixture, pass it
 * one partial change per shot by position, and check what that change causes. The last test holds
 * the vocabularies in the code against the bundled example and the reference file.
 */
import { expect, test } from "vitest";
import { readJson } from "../../_shared/files";
import { buildPlan } from "../plan/plan";
import type { AnalysisState } from "../plan/state";
import { portraitOf } from "../report/config";
import { renderMd } from "../report/markdown";
import { TRACK, threeShots } from "../study.fixture";
import { panelData } from "../sync/panel-data";
import { commandWords } from "./arguments";
import { buildSeed, recut } from "./cuts";
import type { MotionTrack, ShotsDoc } from "./document";
import { readSkillFile, skillFile } from "./files";
import { stats } from "./stats";
import { validate } from "./validate";
import * as vocabularies from "./vocabularies";

/**
 * Shot bounds as one string, such as "0-5 5-10", so a whole cut list is compared at once.
 */
const spans = (doc: ShotsDoc) => doc.shots.map(({ start, end }) => `${start}-${end}`).join(" ");
/**
 * One change per role, in shot order. Two roles leave the third shot unmarked, which the "2/3"
 * case below relies on.
 */
const tagged = (...roles: string[]) =>
  roles.map((rhythm) => ({ rhythm, rhythmNote: "观众看到条纹突然变成格子" }));

// Each row names a gate, the changes to S01, S02 and S03, and a piece of the expected issue; an
// empty object leaves that shot as it was. Rows that move a start or an end mostly adjust seconds
// as well, so that the duration gate stays quiet.
test.each<[string, object[], string]>([
  ["timeline", [{}, {}, { start: 7.09, seconds: 2.91 }], "S03：与上一镜之间漏了 0.09 秒（7 → 7.09）"],
  ["timeline", [{ start: "0" }], "S01：start/end 不是数字"],
  ["timeline", [{}, {}, { end: 9, seconds: 2 }], "S03：末镜收在 9，片长 10，差 1 秒"],
  ["duration", [{ seconds: undefined }], "S01：seconds=—，end−start=4"],
  ["numbering", [{}, { id: undefined }], "第 2 个镜头的 id 是 (空)，应为 S02"],
  ["size", [{ size: "constructor" }], "S01：constructor 不在词表里（可选：none / extreme-wide /"],
  ["category", [{ category: "" }], "S01：类别枚举 还没填"],
  ["camera", [{ camera: " " }], "不在词表里"],
  ["transition", [{ transitionIn: "melt" }], "transitionIn=melt"],
  ["frame-text", [{ frame: "一 条 街" }], "只有 3 字（至少 12）"],
  [
    "frame-text",
    [{ frame: "A visually stunning street with nine red cars parked" }],
    "「visually stunning」——",
  ],
  ["frame-text", [{ frame: "We see a street with nine red cars parked" }], "用「这个镜头…」开头"],
  ["dedup", [{}, {}, { frame: threeShots().shots[0].frame }], "S03：画面描述与 S01 一字不差"],
  ["subjects", [{ subjects: "P9" }], "主体 P9 不在 cast 里"],
  ["category-evidence", [{}, { audio: " " }], "没记台词"],
  ["category-evidence", [{}, {}, { subjects: ["P1"] }], "「空镜」却写了主体 P1"],
  ["motion", [{ camera: "pan-left" }], "实测帧间变化只有 0.5（< 1.5）"],
  [
    "boundary",
    [
      { end: 3, seconds: 3 },
      { start: 3, seconds: 4 },
    ],
    "起点 3 既不在检测切点上",
  ],
  ["rhythm", tagged("hook", "setup"), "只标了 2/3 镜"],
  ["rhythm", tagged("hook", "setup", "climax"), "节奏角色 climax 不在词表里"],
])("the gate %s alone fails, case %#", (gate, changes, issue) => {
  const doc = threeShots(...changes);
  // Arrays in toMatchObject must agree in length too, so a second failing gate or a second issue
  // breaks the case.
  expect(validate(doc, { track: TRACK }).failed).toMatchObject([
    { id: gate, issues: [expect.stringContaining(issue)] },
  ]);
  expect(JSON.stringify(validate(doc, { track: TRACK, lang: "en" }))).not.toMatch(/[\u3400-\u9fff「」：]/);
});

test("hints and skipped gates fail nothing", () => {
  // Three payoffs in a row, all with a static camera, are meant to set off each kind of hint at
  // once; flatRun is set to 3 so that this run is just long enough.
  const doc = threeShots(
    ...tagged("payoff", "payoff", "payoff").map((notes) => ({ ...notes, camera: "static" })),
  );
  const result = validate({ ...doc, params: { flatRun: 3 } }, { track: TRACK });
  expect(result.ok).toBe(true);
  // The order is part of the check: the motion hint comes first, then the missing hook, the payoff
  // without a setup, and the flat run.
  expect(result.hints).toEqual(
    [/^S02.*20 偏高/, /钩子/, /^S01.*兑现/, /^S01–S03 连着 3 镜/].map((hint) => expect.stringMatching(hint)),
  );
  // With no cast, no seed cuts and no context these four gates are skipped, and a skipped gate has
  // no issues, so it still counts as ok.
  const bare = validate({ ...doc, cast: [], seedCuts: [] });
  expect(bare.gates.filter((gate) => gate.skipped && gate.ok).map(({ id }) => id)).toEqual([
    "subjects",
    "motion",
    "boundary",
    "frames",
  ]);
});

// Rendering must finish and report the timeline as failed, not throw, even when lists are text or
// hold null.
test.each<any>([
  {},
  { shots: "x", cast: 1 },
  { shots: [null, { frame: 5, subjects: {}, rhythm: [] }], cast: [null], seedCuts: [1] },
])("a wrecked study is judged and rendered: %j", (doc) =>
  expect(renderMd(doc, { track: TRACK })).toContain("❌ **时间轴连续**"),
);

// Cuts 0.1 s after the start or 0.2 s before the end make no shot. The repeated 5 and the cut at
// 10, the film's end, vanish as well, and the unsorted list comes out in order. No cuts at all
// leave one shot over the whole film.
test.each([
  [[0.1, 5], "0-5 5-10"],
  [[9.8, 5, 5, 10], "0-5 5-10"],
  [[], "0-10"],
])("the detector's noise %j becomes no shot", (cuts, shots) => {
  expect(spans(buildSeed(threeShots().meta!, cuts, null))).toBe(shots);
});

test("a recut keeps what it did not touch, blanks the rest, and declares its cuts", () => {
  const doc = threeShots();
  // Splitting at 2 divides S01, which runs from 0 to 4. The new second half has a blank frame and
  // a note naming its origin, while the old S02 keeps its content and becomes S03.
  const split = recut(doc, { splits: [2], track: TRACK });
  expect(split.shots[1]).toMatchObject({ frame: "", motion: 0.5, note: expect.stringContaining("原 S01") });
  expect(split.shots[2]).toEqual({ ...doc.shots[1], id: "S03", motion: 20 });
  expect(validate(split).failed.map(({ id }) => id)).not.toContain("boundary");
  // Times, not shot numbers, name the cuts to merge. Dropping those at 2 and 4 joins three shots
  // into 0–7, and the 2 also leaves manualCuts, so 8.5 alone remains there.
  const both = recut(split, { splits: [8.5], merges: [2, 4] });
  expect([spans(both), both.manualCuts, both.shots[0].note]).toEqual([
    "0-7 7-8.5 8.5-10",
    [8.5],
    expect.stringContaining("S01+S02+S03"),
  ]);
  // 4.02 is close enough to the cut at 4 to count as the same one, 12 lies past the film, and 10
  // is its end, not a boundary between two shots.
  expect(() => recut(doc, { splits: [4.02] })).toThrow("--split 4.02：这里已经有一刀了");
  expect(() => recut(doc, { splits: [12] })).toThrow("超出片长 0–10");
  expect(() => recut(doc, { merges: [10] })).toThrow("没有镜头边界");
});

test("the Markdown table keeps its cells, and in English has no Chinese punctuation", () => {
  const text = renderMd(threeShots({ frame: "a\nb" }, { frame: "c" }, { frame: "d" }), { lang: "en" });
  expect(text).toContain(
    "- Duration: 10 s   Shots: 3   Cuts per min: 18\n- Avg shot: 3.33 s   Median shot: 3 s",
  );
  // The bar inside the note must come out with a backslash, or it would open another table cell.
  expect(text).toContain(
    "| S02 | 00:04.00—00:07.00 | 3 | close-up | dialogue | pan right | c |  | P1 |  | 往右看\\|快 |",
  );
  expect(text).not.toMatch(/[、：（）「」]/);
});

test("an option without a value is none, and one with a wrong value is refused", () => {
  // Another option follows --scale and nothing follows --ease, so neither has a value, and --width
  // is not given; all three read as undefined. A value that is there but is no number, like
  // "wide", throws.
  const { number } = commandWords(["shots.json", "--scale", "--panel", "wide", "--crf", "20", "--ease"]);
  expect(["--scale", "--crf", "--ease", "--width"].map(number)).toEqual([
    undefined,
    20,
    undefined,
    undefined,
  ]);
  expect(() => number("--panel")).toThrow("--panel 要一个数字");
});

test("a subject without brackets is shown wherever it is judged", () => {
  // A bare "P1" has to be read as a list of one by the gates, the Markdown, the portrait choice
  // and the panel alike, since each of them takes the document as it stands.
  const doc = threeShots({ subjects: "P1" }, { subjects: [] });
  expect(validate(doc).failed).toEqual([]);
  expect(renderMd(doc)).toMatch(/\| S01 .*\| P1 \|/);
  expect(portraitOf(doc, "P1", { S01: "a" })).toBe("S01");
  expect(panelData(doc).shots[0].subjects).toEqual(["老周"]);
});

const STATE = readJson<AnalysisState>(skillFile("references/analysis-state.json"));
/**
 * Both parts are needed: the draft mode without the unknown timing is refused in the second case
 * below.
 */
const DRAFT = { executionMode: "observation-draft", timing: { status: "unknown" } };

// Rows hold changes to the shots, changes to the state, and part of the error. A source range of
// 30 to 50 is 20 s against a film of 10 s, and a second shot starting at 5 leaves a gap after the
// first, which ends at 4.
test.each<[object[], object, string]>([
  [[], { timing: undefined }, "explicitly"],
  [[], { executionMode: "observation-draft" }, "cannot claim"],
  [[], { source: { rangeStartSeconds: 30, rangeEndSeconds: 50 } }, "Source range"],
  [[{}, { id: "S01" }], {}, "sequential id S02"],
  [[{ start: null }], {}, "incomplete"],
  [[{ start: "0" }], DRAFT, "number or null"],
  [[{ seconds: 9 }], DRAFT, "duration mismatch"],
  [[{}, { start: 5, seconds: 2 }], {}, "gap or overlap"],
  [[{}, {}, { end: 9, seconds: 2 }], {}, "cover"],
])("a plan refuses times that are not earned, case %#", (changes, state, complaint) => {
  expect(() => buildPlan(threeShots(...changes), { ...STATE, ...state })).toThrow(complaint);
});

test("a measured plan has figures; a draft has none", () => {
  const { plan, table } = buildPlan(threeShots(), { ...STATE, source: { rangeStartSeconds: 30 } });
  // Three shots in 10 s are 18 per minute, but they have two transitions between them, hence 12.
  expect(plan.statistics).toMatchObject({
    shotsPerMinute: 18,
    transitionsPerMinute: 12,
    shortestShot: "S02",
  });
  // The source range starts at 30, so S02 moves from 4–7 to 34–37.
  expect(plan.shots[1].sourceInterval).toEqual({ start: 34, end: 37 });
  expect(table).toMatch(/&lt;script&gt;.*往右看&#124;快/);
  const draft = buildPlan(threeShots({ start: null }), { ...STATE, ...DRAFT } as AnalysisState);
  expect(draft.table).toMatch(/时间未知草稿.*待测量.*估算 4–7s/s);
  expect(draft.plan.statistics).not.toHaveProperty("meanShotSeconds");
});

test("the example and the reference agree with the code", () => {
  const example = <Content>(name: string) =>
    readJson<Content>(skillFile(`vendor/video-shots/examples/demo-${name}.json`));
  const doc = example<ShotsDoc>("shots");
  // The example passes all gates and gives exactly one hint, for S12; a changed threshold or gate
  // may show up here first.
  expect(validate(doc, { track: example<MotionTrack>("track") })).toMatchObject({
    failed: [],
    hints: [expect.stringMatching(/^S12/)],
  });
  expect(stats(doc)).toMatchObject({ count: 53, totalSeconds: doc.meta!.durationSeconds });
  const { SHOT_SIZES, SHOT_CATEGORIES, CAMERA_MOVES, RHYTHM_ROLES, TRANSITIONS } = vocabularies;
  const rows = [SHOT_SIZES, SHOT_CATEGORIES, CAMERA_MOVES, RHYTHM_ROLES, TRANSITIONS].flatMap((table) =>
    Object.entries(table).map(([key, { zh }]) => `| \`${key}\` | ${zh} |`),
  );
  // The reference must list the same keys and Chinese names in the same order as the tables joined
  // above, so adding, renaming or moving a row in the code means editing the reference too.
  expect(readSkillFile("references/vocabularies.md").match(/^\| `.*?\|.*?\|/gm)).toEqual(rows);
});
