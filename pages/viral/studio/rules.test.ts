/*
 * Checks the rules a segment must meet before its video can be ordered: numbering of references,
 * refusals of a quote, shot times, limits of a video model, repair of an optimiser's answer and
 * speech rate. The helpers build a 12-second segment with two shots, and each case changes only
 * what it is about. Nothing is rendered, stored or sent; the functions are called directly on
 * plain data, which some of them change in place.
 */
import { expect, test } from "vitest";
import { promptFormatIssue } from "../../../common/prompts/prompt-format";
import { optimiserPrompt, repaired } from "./optimiser-texts";
import { compiledPrompt, optimizationContext, submissionOf } from "./request";
import { freshSegment, type Segment, type SegmentData } from "./segment";
import { quoteRefusal } from "./submit";
import { changeVideoModel, updateShotTiming } from "./timing";
import { speechRateOf } from "./views/speech-rate";

const photos = (count: number) => Array.from({ length: count }, (_, at) => ({ src: `p${at}`, name: "图" }));
/**
 * Starts of 0 and 6 give two shots that fill the 12 seconds of `dataWith` without a gap.
 */
const shot = (startSec: number) => ({
  index: 1,
  startSec,
  endSec: startSec + 6,
  durationSec: 6,
  visual: "看",
  camera: "",
  spoken: "好",
});
const dataWith = (more: Partial<SegmentData> = {}): SegmentData => ({
  ...freshSegment(),
  videoSeconds: 12,
  shots: [shot(0), shot(6)],
  ...more,
});
const withSource = { useRefVideo: true, template: { localVideoUrl: "film" } as SegmentData["template"] };

/**
 * `edit` alters the compiled prompt before it is stored, so a case can spoil one detail of a text
 * that otherwise passes.
 */
function optimised(more: Partial<SegmentData> = {}, edit = (prompt: string) => prompt): Segment {
  const segment = { id: "s", data: dataWith(more), submittedSignature: "" };
  segment.data.videoPrompt = edit(compiledPrompt(segment.data));
  segment.data.optimizedFor = optimizationContext(segment);
  return segment;
}

test("every reference has its number in the order in which it is sent", () => {
  const keyframes = [true, false].map((checked) => ({
    id: "k",
    src: `k${checked}`,
    prompt: "",
    modelId: "",
    checked,
  }));
  // Numbers run separately for pictures, sound and film. The unticked keyframe gets none, so the
  // scene comes fourth, after keyframe, presenter and product photo.
  const data = dataWith({
    ...withSource,
    productImages: photos(1),
    generatedImages: keyframes,
    presenterMode: "character",
    presenter: { id: "1", title: "甲", src: "who" },
    sceneImage: { src: "where", name: "" },
    voiceReference: { src: "v", name: "声" },
  });
  const { references } = submissionOf(data);
  expect(references.map(({ token, src }) => token + src).join(" ")).toBe(
    "@图1ktrue @图2who @图3p0 @图4where @音1v @视频1film",
  );
  expect(promptFormatIssue(compiledPrompt(data), references)).toBe("");
  expect(compiledPrompt(data)).toMatch(/固定背景 @图4、运镜节奏 <Subject 5>[\s\S]*拍摄场景：所有镜头在 @图4/);
});

test.each<[string, Segment, RegExp]>([
  ["a sound version", optimised(), /^$/],
  ["a presenter who is missing", optimised({ presenterMode: "character" }), /选择固定主播/],
  [
    "too many pictures",
    optimised({ videoModelId: "video-frames", productImages: photos(3) }),
    /最多接收 2 张图，已选 3 张/,
  ],
  [
    "a film that the model needs",
    optimised({ videoModelId: "minimax_h3_zm_titim", productImages: photos(1) }),
    /需要参考视频/,
  ],
  ["a token of nothing", optimised({}, (text) => `${text} @图1`), /未选择的素材 @图1/],
  ["a shot at the very end", optimised({}, (text) => text.replace("00:06.000", "00:12.000")), /超出 12 秒/],
  ["a shot just before it", optimised({}, (text) => text.replace("00:06.000", "00:11.500")), /^$/],
  [
    "a long transfer",
    optimised({ ...withSource, videoModelId: "minimax_h3_zm_titim", productImages: photos(1) }, (text) =>
      text.padEnd(2049, "长"),
    ),
    /2048 字/,
  ],
])("the quote of %s", (_, segment, refusal) => expect(quoteRefusal(segment)).toMatch(refusal));

// The keyframe prompt is not part of the signature, so the segment still counts as sent. The tier
// makes a new version but keeps the optimisation valid; the ratio invalidates that too.
test.each<[Partial<SegmentData>, string]>([
  [{ keyframePrompt: "别的" }, "这一版已经提交，可开始下一段。"],
  [{ videoTier: "480p" }, ""],
  [{ videoRatio: "16:9" }, "请先优化并核对当前提示词"],
])("a submitted segment that changes by %j is answered %j", (change, refusal) => {
  const segment = optimised();
  // Noted before the change is applied, or the changed version would itself count as the one sent.
  segment.submittedSignature = submissionOf(segment.data).signature;
  Object.assign(segment.data, change);
  expect(quoteRefusal(segment)).toBe(refusal);
});

test("a new length changes the times of a prompt written by hand, and nothing of an optimised one", () => {
  // From 12 to 10 seconds the second shot moves from 6 to 6 × 10 / 12 = 5. The pause of 12 seconds
  // and the time of a third shot, which the data lacks, must stay.
  const videoPrompt = "全片时长 12 秒。等 12 秒 [Shot 2] At 00:06.000, [Shot 3] At 00:09.000,";
  const [byHand, paid] = ["", "context"].map((optimizedFor) =>
    dataWith({ videoPrompt, promptEdited: true, optimizedFor }),
  );
  for (const data of [byHand, paid]) updateShotTiming(data, 10);
  expect([byHand.videoPrompt, paid.videoPrompt]).toEqual([
    "全片时长 10 秒。等 12 秒 [Shot 2] At 00:05.000, [Shot 3] At 00:09.000,",
    videoPrompt,
  ]);
});

test("another model takes only what it can", () => {
  // The shots still end at 12 although the film has 4 seconds; the last model change must bring
  // both to 5.
  const data = dataWith({ ...withSource, videoRatio: "21:9", videoSeconds: 4 });
  changeVideoModel(data, "video-short");
  expect(data).toMatchObject({ useRefVideo: false, videoRatio: "9:16" });
  changeVideoModel(data, "minimax_h3_zm_titim");
  expect([data.videoSeconds, data.shots[1].endSec]).toEqual([5, 5]);
});

test("what the optimiser left out is put back", () => {
  // `$&` would insert the matched text if it reached `String.replace` as a replacement pattern; it
  // has to come out literally.
  const data = dataWith({ productImages: photos(2), audioVoiceDesc: "低沉 $&" });
  const answer = "subject_definitions：@图12 和 @图2\n summary: @图1\noverall_soundscape:\n雨声";
  expect(repaired(answer, data, submissionOf(data))).toMatch(
    /^subject_definitions：\n@图1：各段固定同一件商品[^\n]*\n@图12 和 @图2\n summary[\s\S]*overall_soundscape:\n口播音色描述「低沉 \$&」[^\n]*\n雨声$/,
  );
  expect(optimiserPrompt({ ...data, promptEdited: true }, submissionOf(data), "草稿", "手写")).toContain(
    "草稿\n\n当前正文与补充要求：\n手写",
  );
});

// Ten words in 4 s are 2.5 a second and fit; fourteen are 3.5, hence +40%. Zero seconds must not
// lead to a division by zero. In the mixed line `ok` adds two to the five characters.
test.each([
  ["a ".repeat(10), 4, "贴合 · 10词/4s"],
  ["a ".repeat(14), 4, "偏快 +40% · 14词/4s"],
  ["hi", 0, "偏慢 -100% · 1词/0s"],
  ["一二三四五 ok", 1.5, "贴合 · 7字/1.5s"],
])("the line %j in %d s is %s", (line, seconds, text) => expect(speechRateOf(line, seconds).text).toBe(text));
