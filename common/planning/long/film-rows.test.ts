import { expect, test } from "vitest";
import { requestLongfilmShots } from "./film-requests";
import { directorBand, type IdeaFilm, ideaRows } from "./idea-rows";
import { scriptRows, splitScriptLocally } from "./script-rows";

const film = (target: number, more: Partial<IdeaFilm> = {}): IdeaFilm => ({
  idea: "创意",
  target,
  modelMax: 15,
  mode: "hybrid",
  ...more,
});
const beats = (...seconds: number[]) =>
  seconds.map((one, at) => ({ seconds: one, prompt: `画${at}`, line: `话${at}` }));

test.each([
  [30, [3, 4]],
  [34, [3, 5]],
  [20, [3, 3]],
  [12, [1, 3]],
])("the director's band for %i s", (target, band) => {
  expect(directorBand(film(target))).toEqual(band);
});

test.each([
  ["beats keep their seconds", film(30), beats(6, 12, 12), ["6 画0 话0", "12 画1 话1", "12 画2 话2"]],
  [
    "too many are merged, and the end stays",
    film(12),
    beats(5, 1, 2, 4),
    ["4 画0 话0", "4 画1 画2 话1话2", "4 画3 话3"],
  ],
  ["a plain idea fills what is left", film(30), beats(15), ["15 画0 话0", "15 创意 "]],
  [
    "a structured one is never copied",
    film(60, { isStructured: true }),
    beats(5, 5),
    ["15 画0 话0", "15 画1 话1"],
  ],
])("%s", (_, asked, given, rows) => {
  expect(ideaRows(asked, given).shots.map(({ span, prompt, line }) => `${span} ${prompt} ${line}`)).toEqual(
    rows,
  );
});

const answer = (count: number) => JSON.stringify({ shots: beats(...Array(count).fill(10)) });
test.each([
  ["inside the band", [answer(3)], 3],
  ["outside, then corrected to whatever", [answer(6), answer(5)], 5],
  ["outside, then unreadable", [answer(6), "稍等"], 6],
  ["outside, then failed", [answer(6), new Error("断了")], 6],
  ["twice no plan", ["好的", "稍等"], undefined],
])("the director answers %s", async (_, answers: (string | Error)[], count) => {
  const left = [...answers];
  const plan = await requestLongfilmShots(async () => {
    const content = left.shift() ?? expect.unreachable();
    if (content instanceof Error) throw content;
    return { content };
  }, film(30));
  expect([plan?.shots.length, left]).toEqual([count, []]);
});

const SENTENCE = "一二三四五，六七八九十。";
test.each([
  ["beyond ten segments", SENTENCE.repeat(90), 200, false],
  ["one beat for all", SENTENCE.repeat(18), 44, true],
  ["no sentence's end", "一二三四五，".repeat(30), 44, true],
  ["no mark at all", "字".repeat(200), 44, true],
])("a script %s fits the model and loses no word", (_, script, total, isAnswered) => {
  const { shots } = scriptRows(script, total, 15, isAnswered ? [{ line: script, prompt: "画" }] : null);
  expect(shots.map(({ line }) => line).join("")).toBe(script);
  expect([shots.at(-1)!.end, shots.filter(({ span }) => span > 15 || span < 4)]).toEqual([total, []]);
  if (isAnswered) expect(new Set(shots.map(({ prompt }) => prompt))).toEqual(new Set(["画"]));
});

test("sentences are packed whole", () => {
  const lines = (script: string, count: number) => splitScriptLocally(script, count).map(({ line }) => line);
  expect(lines(SENTENCE.repeat(3), 2)).toEqual([SENTENCE.repeat(2), SENTENCE]);
  expect(lines("Good morning!\nCome in", 1)).toEqual(["Good morning! Come in"]);
});
