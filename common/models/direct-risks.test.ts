/*
 * Checks when a long single take is reported as risky, and how the cleanup reorders its pictures
 * and rewrites its prompt. The rows start from a film that is long enough to be examined and
 * change one thing at a time. The order in which pictures are wired gives them their slots.
 */
import { expect, test } from "vitest";
import { analyzeDirectVideoRisks, sanitizedDirectVideo } from "./direct-risks";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";

const SHOTS = "detailed_description:\n[Shot 1] <Subject 2> 走进客厅。\n[Shot 2] <Subject 1> 亮相。";
/**
 * At 20 seconds the film lies above the limit of 15, so a row without fields of its own reaches
 * the checks.
 */
const film = (fields: GenerationRecord = {}): GenerationRecord => ({
  id: "v",
  type: "video",
  modelId: "video-value",
  videoSeconds: 20,
  prompt: SHOTS,
  ...fields,
});
const product = image("产品白底");
const hero = image("角色_林晚");
const late = image("关键帧 Shot 5 亮品");

function sceneWith(node: GenerationRecord, ...pictures: GenerationRecord[]) {
  return sceneOf(
    [node, ...pictures],
    pictures.map(({ id }) => `${id}>v`),
  );
}

// The second column names the risks expected, in the order in which the test looks them up.
test.each<[string, string[], GenerationRecord, GenerationRecord[]]>([
  ["a short take", [], { videoSeconds: 15 }, [product, hero, late]],
  ["plain words", [], { prompt: "风" }, [product, hero, late]],
  ["a film that is split anyway", [], { videoSeconds: 60 }, [product, hero, late]],
  ["the product in front of its people", ["productFirst"], {}, [product, hero]],
  ["the end among the pictures", ["lateKeyframes"], {}, [hero, late]],
  [
    "a first shot that shows the product",
    [],
    { prompt: SHOTS.replace("走进", "拿着 <Subject 3>") },
    [hero, late, product],
  ],
  [
    "one that says it does not",
    ["lateKeyframes"],
    { prompt: SHOTS.replace("走进", "无 <Subject 3>") },
    [hero, late, product],
  ],
  ["1700 characters", [], { prompt: SHOTS + "长".repeat(1700 - SHOTS.length) }, []],
  ["one more", ["overlengthPrompt"], { prompt: SHOTS + "长".repeat(1701 - SHOTS.length) }, []],
  [
    "voices for the action model",
    ["hasAudioConflict"],
    { modelId: "video-prism", videoTier: "480p" },
    [hero, { id: "a", type: "audio", src: "a.wav" }],
  ],
])("%s", (_, expected, fields, pictures) => {
  const node = film(fields);
  const risks: Record<string, any> = analyzeDirectVideoRisks(sceneWith(node, ...pictures), node);
  // Late keyframes come as a list, and an empty list is truthy, so its length has to decide.
  const found = ["productFirst", "lateKeyframes", "overlengthPrompt", "hasAudioConflict"].filter((risk) =>
    Array.isArray(risks[risk]) ? risks[risk].length > 0 : risks[risk],
  );
  expect(found).toEqual(expected);
  // Each risk found must bring exactly one issue.
  expect([risks.hasRisks, risks.issues.length]).toEqual([expected.length > 0, expected.length]);
});

test("cleaning up drops the end and renumbers subjects and pictures together, each once", () => {
  const prompt = [
    "subject_definitions:",
    "<Subject 1>: 产品 @图1",
    "<Subject 2>: 角色白底 @图2 与 <Subject 1> 同框",
    "<Subject 3>: 关键帧 @图3",
    "detailed_description:",
    "[Shot 1] <Subject 2> 看向 <Subject 3>，没有 <Subject 1>。@图10 不动。",
  ].join("\n");
  const node = film({ prompt });
  const clean = sanitizedDirectVideo(sceneWith(node, product, hero, late), node);
  expect(clean).toMatchObject({
    dropped: [{ id: late.id }],
    videoRefOrder: [`image:${hero.id}`, `image:${product.id}`],
  });
  expect(clean?.prompt.split("\n")).toEqual([
    "subject_definitions:",
    "<Subject 1>: 角色白底 @图1 与 <Subject 2> 同框",
    "<Subject 2>: 产品 @图2",
    "detailed_description:",
    "[Shot 1] <Subject 1> 看向 画面，没有 <Subject 2>。@图10 不动。",
  ]);
});
