/*
 * These tests pin how a node's prompt and wires become the material of a long film. Each case
 * builds a small scene, gathers its sources with longfilmSourceOf and then checks the kind or the
 * sources that come out.
 */
import { expect, test } from "vitest";
import { joinPromptParts } from "../prompts/prompt-parts";
import { longfilmKindOf, longfilmPlanMax, longfilmSourceOf } from "./longfilm-quote";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";

const SPOKEN = "秋天的早晨，街角的面包店总是第一个亮灯。".repeat(20);
const STORYBOARD = Array.from(
  { length: 8 },
  (_, at) => `镜头${at + 1}（${at * 5}-${at * 5 + 5}秒）全景，${"清晨的海边，薄雾还没有散去，".repeat(4)}`,
).join("\n");
/**
 * Both parts hold the long spoken text, which alone counts as a script, so only the joined form
 * can make this an idea.
 */
const READ_BACK = joinPromptParts(
  [1, 2].map((index) => ({ index, startSec: 0, endSec: 15, seconds: 15, text: SPOKEN })),
);
/**
 * This has 415 raw characters against the 400 of SPOKEN, yet it must stay below the script
 * threshold, so raw length cannot be the measure.
 */
const WORDS = "A young woman in a white linen dress walks barefoot along a quiet beach at sunset. ".repeat(5);
const film = { id: "f", type: "video", title: "原片", src: "f.mp4" };
const story = { id: "t", type: "text", title: "故事", text: "老木匠做了一只会飞的木鸟" };

/**
 * The node is not among those given to sceneOf, so wires reach it only by the id "v"; a case that
 * overrides the id loses them.
 */
const usesOf = (node: GenerationRecord, ...wires: string[]) => {
  const scene = sceneOf([image("小美"), film, story], wires);
  const own = { id: "v", type: "video", modelId: "video-fast", ...node };
  return { scene, own, source: longfilmSourceOf(scene, own) };
};

test.each([
  ["an idea", "让她在海边奔跑", "idea", "hybrid", false],
  ["an idea that names its picture", "让@<ref:小美>在海边奔跑", "idea", "hybrid", false],
  ["an idea in English", WORDS, "idea", "hybrid", false],
  ["a text", SPOKEN, "script", "anchor", true],
  ["a text that names its picture", `@<ref:小美> ${SPOKEN}`, "script", "anchor", true],
  ["a storyboard in plain words", STORYBOARD, "idea", "hybrid", true],
  ["a film that was read back in parts", READ_BACK, "idea", "hybrid", true],
  ["shots that are marked", `[Shot 1] ${SPOKEN}`, "idea", "anchor", false],
])("%s is taken for what it is", (_, prompt, source, mode, isText) => {
  const { source: given, scene, own } = usesOf({ prompt }, "小美>v");
  expect(longfilmKindOf(given)).toMatchObject({ source, mode, isText });
  expect(given.told).not.toContain("ref:");
  // No mode is passed, so this checks the limit for anchor mode, whatever mode the row expects.
  expect(longfilmPlanMax(scene, own)).toBe(15);
  // Whoever wants the other gets it.
  if (isText) expect(longfilmKindOf(given, source === "idea").source).not.toBe(source);
});

test("a long film uses what a single take would use", () => {
  const { text } = story;
  expect(usesOf({}, "t>v").source).toMatchObject({ prompt: text, context: [] });
  expect(usesOf({ prompt: "暖色调" }, "t>v").source).toMatchObject({
    prompt: "暖色调",
    context: [expect.stringContaining(text)],
  });
  const references = [{ ...film, kind: "video" as const }];
  expect(usesOf({ prompt: "照着拍", references }).source.ref).toMatchObject({ id: "f", src: film.src });
  // The film is both added and wired here, and must count once.
  expect(usesOf({ prompt: "照着拍", references }, "f>v").source.refs).toHaveLength(1);
});
