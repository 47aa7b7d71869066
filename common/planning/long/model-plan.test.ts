/*
 * Holds the plan of a model to its rules: normalizeGeminiPlan gets segments as a model might write
 * them and gives back either a closed plan or the reason for refusing it. One such plan goes on
 * into longformPreflight, which other cases call with plans made by hand to see the codes of its
 * errors and infos. The remaining cases cover the windows of an analysis, the samples read from a
 * reply and the notes on failures. QUESTION and SOUND are shared, so a number changed there shifts
 * several expectations.
 */
import { expect, test } from "vitest";
import { sceneOf } from "../../models/scene.fixture";
import { failureNotes, longformAnalysisWindows, samplesOf } from "./analysis";
import { normalizeGeminiPlan } from "./model-plan";
import { longformPreflight } from "./preflight";

const QUESTION = { duration: 40.3, modelMax: 15, cuts: [12.38, 30] };
const segments = (...bounds: number[][]) => bounds.map(([start, end]) => ({ start, end, prompt: "画" }));
/**
 * Slightly off, but within what is tolerated: 0.2 s late at the start, 0.2 s open between the
 * first two, 0.3 s short of 40.3 at the end.
 */
const SOUND = segments([0.2, 12.3], [12.5, 27.1], [27.1, 40]);

test("a model's plan is closed end to start, exactly on the cuts that it means, so that the check lets it pass", () => {
  const checked = normalizeGeminiPlan(SOUND, QUESTION);
  if (!checked.ok) throw new Error(checked.reason);
  // 12.3 moves onto the cut at 12.38. 27.1 is 2.9 s away from the cut at 30 and stays, as a break
  // for capacity: a full segment from 12.3 would end at 27.3.
  expect(
    checked.plan.shots.map(({ start, end, seconds, cutLabel }) => [start, end, seconds, cutLabel]),
  ).toEqual([
    [0, 12.38, 13, "原片剪辑点"],
    [12.38, 27.1, 15, "模型上限"],
    [27.1, 40.3, 14, "片尾"],
  ]);
  const asked = { node: { modelId: "video-fast" }, plan: checked.plan, modelId: "video-prism" };
  const { errors, infos } = longformPreflight(sceneOf([]), { ...asked, mode: "ref", source: "ref" });
  expect([errors, infos[0].code]).toEqual([[], "MODEL_SWITCH"]);
});

test.each([
  [{ modelId: "video-fast", model: "极速版" }, true],
  [{}, false],
])("of the model of %j a plan says that it cannot do it: %j", (node, says) => {
  const plan = { total: 10, shots: [{ start: 0, end: 10, span: 10, seconds: 10 }] };
  const asked = { node, plan, modelId: "video-prism", mode: "ref", source: "ref" } as const;
  expect(longformPreflight(sceneOf([]), asked).infos[0].message.includes("原选")).toBe(says);
});

test("who writes other lines for a film that keeps its sound learns that nobody will hear them", () => {
  const shots = [
    { start: 0, end: 6, span: 6, seconds: 6, text: "大家早。" },
    { start: 6, end: 12, span: 6, seconds: 6, text: "" },
  ];
  const asked = { node: {}, mode: "ref", source: "ref", modelId: "video-prism" } as const;
  const notes = (heard: string) =>
    longformPreflight(sceneOf([]), { ...asked, plan: { total: 12, shots }, heard }).infos.map(
      ({ code }) => code,
    );
  expect([notes("大家早。").includes("OWN_WORDS"), notes("").includes("OWN_WORDS")]).toEqual([false, true]);
});

test("a model may write its times as it was told them", () => {
  const written = SOUND.map((one) => ({ ...one, start: `${one.start}s`, end: `0:${one.end}` }));
  expect(normalizeGeminiPlan(written, QUESTION)).toEqual(normalizeGeminiPlan(SOUND, QUESTION));
});

test("a break without a cut may leave two halves where a full segment would leave too little", () => {
  // 23.5 comes well before 30, where a full segment would end, but only 2 s would be left behind
  // that. 10 comes before 15, and 5 s up to 20 would be left, so that break is refused.
  const isTaken = (...bounds: number[][]) =>
    normalizeGeminiPlan(segments(...bounds), { duration: 32, modelMax: 15, cuts: [] }).ok;
  expect([isTaken([0, 15], [15, 23.5], [23.5, 32]), isTaken([0, 10], [10, 20], [20, 32])]).toEqual([
    true,
    false,
  ]);
});

const TWO = [
  { from: 0, to: 6 },
  { from: 6, to: 12.3 },
];
// The reasons are compared word for word, numbers included. In the sixth row 26 is 4 s from the
// cut at 30 and 1.3 s short of 12.3 + 15, so neither excuse holds.
test.each([
  [[], "没有可用的分段"],
  [SOUND.slice(1), "第一段从 12.5s 开始，没覆盖片头"],
  [SOUND.slice(0, 2), "最后一段停在 27.1s，片长 40.3s"],
  [[SOUND[0], SOUND[2]], "分段之间有缺口或重叠"],
  [segments([0, 12.3], [12.3, 30], [30, 40.3]), "第 2 段 17.7s 超过上限 15s"],
  [segments([0, 12.3], [12.3, 26], [26, 40.3]), "第 3 段边界 26s 既不是剪辑点，也不是容量断开"],
  [
    SOUND.with(0, { ...SOUND[0], shots: TWO } as never),
    "第 1 段里排了 2 个镜头，但当前是「每个剪辑点单独生成」",
  ],
  [SOUND.with(1, { ...SOUND[1], prompt: " " }), "第 2 段没有画面描述"],
])("rejected %#", (written, reason) =>
  expect(normalizeGeminiPlan(written, QUESTION)).toEqual({ ok: false, reason }),
);

test.each([
  ["a window matters only with a reference video", "video-value", "anchor", "风", []],
  ["long takes from a drawn picture", "video-prism", "anchor", "风", []],
  ["a structured idea has no picture", "video-prism", "anchor", "[Shot 1] 风", ["SHOT_TOO_LONG"]],
  ["a continuation carries a video", "video-value", "hybrid", "风", ["SHOT_TOO_LONG", "REF_WINDOW"]],
] as const)("a segment of 25 s: %s", (_, modelId, mode, prompt, codes) => {
  const plan = { total: 25, shots: [{ start: 0, end: 25, span: 25, seconds: 25 }] };
  const { errors } = longformPreflight(sceneOf([]), {
    node: { modelId, prompt },
    mode,
    plan,
    source: "idea",
  });
  expect(errors.map(({ code }) => code)).toEqual(codes);
});

test.each([
  [60, [0.5, 20, 59.4], "0-20 20-40 40-60"],
  [20, [10, 10.5], "0-10 10.5-20"],
  [200, [], "0-40 40-80 80-100 100-120 120-140 140-160 160-180 180-200"],
])("windows of %i s", (length, cuts, windows) => {
  expect(
    longformAnalysisWindows(length, cuts)
      .map(({ start, end }) => `${start}-${end}`)
      .join(" "),
  ).toBe(windows);
});

test("notes belong to frames by their place, and failures are told once", () => {
  const reply = '好的 ```json\n[{"i":9,"subject":"人"},{"observed":" 跑 "},{"scene":"多余"}]```';
  expect(samplesOf([1, 3], reply)).toMatchObject([{ time: 3, observed: "跑" }]);
  expect(samplesOf([1], "没有看清")).toEqual([]);
  const still = { observed: "跑", change: "画面没有明显变化，人物保持坐姿", handoff: "无" };
  expect(samplesOf([1], JSON.stringify([still]))).toMatchObject([{ change: "", handoff: "" }]);
  // Both contain words that could pass for "no change", yet tell of one, so they have to stay.
  for (const change of ["无人物离开，女孩走进画面", "女孩由静止转为奔跑"])
    expect(samplesOf([1], JSON.stringify([{ change }]))).toMatchObject([{ change }]);
  const failed = (...messages: string[]) => messages.map((message) => ({ start: 0, end: 65, message }));
  expect(failureNotes(failed("没 Key", "没 Key"), 2)).toEqual(["2 段都没看成：没 Key"]);
  expect(failureNotes(failed("甲", "乙"), 3)[0]).toBe("0:00–1:05 这段没看成：甲");
});
