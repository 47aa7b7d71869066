/*
 * Runs whole prompts through splitStructuredPromptLocally and checks the seconds, spoken line and
 * text of the segments that come back; a last table checks the small readers on their own. Nothing
 * is mocked, so a change in the parsing, timing, grouping or cleaning helpers can fail a case
 * here. Expected lengths follow from the times in the prompts together with target and modelMax.
 * The cases share only constants and do not depend on their order.
 */
import { expect, test } from "vitest";
import { joinPromptParts } from "../../prompts/prompt-parts";
import { cleanSegmentMusic, cleanSegmentSoundscape } from "./segment-texts";
import { extractDialogueFromShotBody, isPureMacroSegmentText, parseShotClockSec } from "./shot-reading";
import { estimateShotTimingBounds } from "./shot-timing";
import { splitStructuredPromptLocally } from "./structured-split";

/**
 * The shots begin at 0, 5, 11 and 20 seconds, so in a film of 30 they last 5, 6, 9 and 10. The
 * sentence about a clean frame stands only at the end of the last shot, yet has to reach the other
 * segments too.
 */
const ADVERT = `subject_definitions:
<Subject 1>: 来自 @图1 的角色白底，林夏，28岁
<Subject 2>: 来自 @图2 的场景空镜，客厅
<Subject 4>: 来自 @图3 的产品锚点，抽纸

retention_analysis:
<Subject 1>（出现在 [Shot 1] 至 [Shot 4]）：保持
<Subject 4>（出现在 [Shot 3]-[Shot 4]）：保持

detailed_description: 写实。
[Shot 1] 客厅中景，林夏皱眉 <d>[S1] 又弄洒了</d>
[Shot 2] At 00:05.000, 林夏起身 <d>[S1] 怎么办</d>
[Shot 3] At 00:11.000, 手部特写，抽出 <Subject 4>
[Shot 4] At 00:20.000, 客厅中景，林夏举起 <Subject 4> <d>就它了</d> 画面干净，仅有真实场景物体与人物动作。

overall_soundscape: 前3秒低频嗡鸣，随后雨声渐强。抽纸的声音。

non_diegetic_music: 低音铺底。产品登场时木琴加入。`;

test("each segment of an advert has only its own subjects, clocks and sounds", () => {
  const segments = splitStructuredPromptLocally({ prompt: ADVERT, target: 30, modelMax: 15 })!;
  // 5 + 6 makes 11, and another 9 would pass the limit of 15, so the third shot stands alone; so
  // does the fourth, as 9 + 10 is 19. A segment in which nobody speaks has an empty line, not
  // null.
  expect(segments.map(({ seconds, line }) => [seconds, line])).toEqual([
    [11, "又弄洒了 怎么办"],
    [9, ""],
    [10, "就它了"],
  ]);
  const [story, macro] = segments.map(({ prompt }) => prompt);
  expect(story).not.toMatch(/Subject 4|抽纸|木琴|前3秒/);
  // The second shot keeps a clock because it is second in its segment too. The newline at the end
  // shows that the clean-frame sentence closes the shots, ahead of the next field.
  expect(story).toMatch(
    /<Subject 1>（本段内）[\s\S]*写实。 \[Shot 1\] 客厅.* \[Shot 2\] At 00:05\.\d+, 林夏起身.*仅有真实场景物体与人物动作。\n/,
  );
  // Third in the film, the hand close-up is first here and so has no clock; as a pure macro it
  // also loses the definition of the room.
  expect(macro).not.toMatch(/场景空镜|林夏|At 00/);
  expect(macro).toMatch(/局部手部与 <Subject 4>[\s\S]*木琴/);
});

test("a prompt without references stays one, and each segment has its sounds once", () => {
  const prompt = `integrated_multimodal_description: 小巷，傍晚。[Shot 1] 老人蹲着。[Shot 2] At 00:09.000, 猫走来。

overall_soundscape: 海面波浪的低响。

non_diegetic_music: 轻快的钢琴。`;
  const sounds = "overall_soundscape: 海面波浪的低响。\n\nnon_diegetic_music: 轻快的钢琴。";
  // Shots of 9 and 11 seconds come to 20, over the limit of 15, so each gets a segment of its own.
  const segments = splitStructuredPromptLocally({ prompt, target: 20, modelMax: 15 })!;
  expect(segments.map((segment) => segment.prompt)).toEqual(
    ["老人蹲着。", "猫走来。"].map(
      (shot) => `integrated_multimodal_description: 小巷，傍晚。 [Shot 1] ${shot}\n\n${sounds}`,
    ),
  );
});

test("a film that was read back in parts keeps them all", () => {
  const written = ["老人蹲着。", "猫走来。"].map((shot, at) => ({
    index: at + 1,
    startSec: 15 * at,
    endSec: 15 * at + 12,
    seconds: 12,
    text: `integrated_multimodal_description: [Shot 1] ${shot}\n[Shot 2] At 00:05.000, 停。`,
  }));
  // Twelve seconds fit into 15, so both parts pass through untouched: the inner clock 00:05.000
  // stays as written, and no shots are regrouped across parts.
  const segments = splitStructuredPromptLocally({
    prompt: joinPromptParts(written),
    target: 24,
    modelMax: 15,
  })!;
  expect(segments.map(({ seconds, prompt }) => ({ seconds, text: prompt }))).toEqual(
    written.map(({ seconds, text }) => ({ seconds, text })),
  );
});

test.each([
  ["of which nothing says that it is a product", "墨绿色保温杯", false],
  ["that is one by its line", "产品保温杯", true],
])("only what comes before the product is told to show none: a flask %s", (_, flask, isKnown) => {
  const prompt = `subject_definitions:
<Subject 1> 来自 @图1 的年轻女人，提供长相和发型。
<Subject 2> 来自 @图2 的${flask}，提供外形和颜色。

detailed_description: [Shot 1] <Subject 1> 醒来，拉开窗帘。[Shot 2] At 00:15.000, <Subject 1> 举起 <Subject 2> 对着日出微笑。[Shot 3] At 00:30.000, <Subject 1> 在路灯下挥手。

non_diegetic_music: 轻快明亮的尤克里里。`;
  const segments = splitStructuredPromptLocally({ prompt, target: 45, modelMax: 15 })!;
  // Three shots of 15 seconds give three segments, and the flask first shows in the second. Only
  // index 0 lies before it, and even there the ban needs a definition line with product wording.
  expect(segments.map((one) => one.prompt.includes("无任何商品"))).toEqual([isKnown, false, false]);
  expect(segments.map((one) => one.prompt.includes("清晰展现 <Subject 2>"))).toEqual([false, isKnown, false]);
  for (const one of segments) {
    expect(one.prompt).toMatch(/non_diegetic_music: 轻快明亮的尤克里里。$/);
    expect(one.prompt).not.toMatch(/横放|圆章/);
  }
});

test("the dog of a family is no product, also as the fourth subject: the shop before it has goods", () => {
  const prompt = `subject_definitions:
<Subject 1> 来自 @图1 的中年男人，提供长相。
<Subject 4> 来自 @图4 的柯基犬，提供毛色和体型。

detailed_description: [Shot 1] 超市里，<Subject 1> 在货架前挑零食。[Shot 2] At 00:10.000, <Subject 4> 扑向 <Subject 1>。`;
  const segments = splitStructuredPromptLocally({ prompt, target: 20, modelMax: 10 })!;
  expect(segments.map((one) => one.prompt.includes("无任何商品"))).toEqual([false, false]);
});

test("whoever talks on in a hotel lobby is still in that lobby, also where the shot does not name it", () => {
  const prompt = `subject_definitions:
<Subject 1>: from @图1, Emma, a hotel receptionist
<Subject 2>: from @图2, a bright hotel lobby

detailed_description: [Shot 1] <Subject 1> waits in <Subject 2>. [Shot 2] At 00:15.000, <Subject 1> smiles.`;
  const segments = splitStructuredPromptLocally({ prompt, target: 30, modelMax: 15 })!;
  expect(segments.map((segment) => segment.prompt.includes("@图2, a bright hotel lobby"))).toEqual([
    true,
    true,
  ]);
});

test("a film that sells nothing gets no product, no room and no shot of the whole film into its segments", () => {
  const prompt = `subject_definitions:
<Subject 1> 来自 @图1 的骑手，提供长相和头盔，不提供背景和站姿。
<Subject 4> 来自 @图4 的角色，阿福

retention_analysis:
<Subject 1> [Shot 1][Shot 2] fully_preserved，长相不变。

detailed_description: [Shot 1] <Subject 1> 坐在摩托上冲过山口。[Shot 2] At 00:09.000, <Subject 4> 追上 <Subject 1>。`;
  const [first, second] = splitStructuredPromptLocally({ prompt, target: 20, modelMax: 15 })!;
  expect(first.prompt).toContain("将 <Subject 1>（骑手） 保持一致真实环境，人物已就座并自然互动，");
  // The subjects are listed as the shot cites them, 4 before 1, and the film-wide shot marks of
  // the retention line have become words for "in this segment".
  expect(second.prompt).toMatch(
    /将 <Subject 4>、<Subject 1>（阿福、骑手）[\s\S]*<Subject 1> 本段内 fully_preserved/,
  );
  expect(first.prompt + second.prompt).not.toMatch(/室内|茶几|清晰展现/);
});

// The seconds need not add up to the target: two shots can fill at most 2 × 15, so 60 asked gives
// 30. A shot written as 22 seconds is held to 15, and the other, written as 8, takes the remaining
// 15 of 30.
test.each([
  ["one shot", "[Shot 1] 走", 12, null],
  ["by its clocks", "[Shot 1] 走 [Shot 2] At 00:04.000, 停", 12, [4, 8]],
  ["a shot beyond the limit", "[Shot 1] 走 [Shot 2] At 00:22.000, 停", 30, [15, 15]],
  ["too few shots to fill it", "[Shot 1] 走 [Shot 2] 停", 60, [15, 15]],
])("seconds: %s", (_, prompt, target, seconds) => {
  expect(
    splitStructuredPromptLocally({ prompt, target, modelMax: 15 })?.map((one) => one.seconds) ?? null,
  ).toEqual(seconds);
});

test.each([
  ["0-8秒，煮面。", "8-16秒，端碗。", "16-26秒，招手。", "26-38秒，道别。"],
  ["第1-8秒，煮面。", "第9-16秒，端碗。", "第17-26秒，招手。", "第27-38秒，道别。"],
  ["【0s-8s】煮面。", "【8s-16s】端碗。", "【16s-26s】招手。", "【26s-38s】道别。"],
  ["0-8秒。煮面。", "8-16秒。端碗。", "16-26秒。招手。", "26-38秒。道别。"],
])("the times of a film are its shots', and stand in no segment: %s", (...shots) => {
  const prompt = shots.map((shot, at) => `[Shot ${at + 1}] ${shot}`).join("\n");
  const segments = splitStructuredPromptLocally({ prompt, target: 38, modelMax: 15 })!;
  expect(segments.map((one) => `${one.seconds} ${one.prompt}`)).toEqual([
    "8 [Shot 1] 煮面。",
    "8 [Shot 1] 端碗。",
    "10 [Shot 1] 招手。",
    "12 [Shot 1] 道别。",
  ]);
  // Twice the film's 38 seconds doubles each stretch, 8 to 16 and 12 to 24, so written times act
  // as proportions of the target.
  const longer = splitStructuredPromptLocally({ prompt, target: 76, modelMax: 30 })!;
  expect(longer.map(({ seconds }) => seconds)).toEqual([16, 16, 20, 24]);
});

test("a shot is as long as is written also where the next has no time", () => {
  const prompt = "[Shot 1] 0-8秒，煮面。 [Shot 2] 8-16秒，端碗。 [Shot 3] 16-26秒，招手。 [Shot 4] 道别。";
  const segments = splitStructuredPromptLocally({ prompt, target: 38, modelMax: 15 })!;
  expect(segments.map(({ seconds }) => seconds)).toEqual([8, 8, 10, 12]);
});

test.each([
  ["煮面。", "8-16秒，端碗。", "16-26秒，招手。", "26-38秒，道别。"],
  ["0-8秒，煮面。", "8-16秒，端碗。", "16-26秒，招手。", "29-38秒，道别。"],
])("one shot whose time is missing or mistyped costs the others none of theirs: %s", (...shots) => {
  const prompt = shots.map((shot, at) => `[Shot ${at + 1}] ${shot}`).join("\n");
  const segments = splitStructuredPromptLocally({ prompt, target: 38, modelMax: 15 })!;
  // A first shot without a time starts at 0 and ends where the second begins, at 8. In the other
  // row 29 does not go on from 26, so only the last shot loses its time.
  expect(segments.slice(0, 2).map(({ seconds }) => seconds)).toEqual([8, 8]);
  expect(segments[1]!.prompt).not.toContain("秒");
});

// The rows break the chain in different ways: a letter right after 秒, a second stretch that starts
// back at 0, and first stretches from 2, which count as lengths even where the second continues at
// 3.
test.each([
  ["0-2秒，她敲门。", "2-3秒后，门开了。"],
  ["0-3秒，她敲门；3-6秒，她等着。", "0-4秒，门开了。"],
  ["（2-3秒）她敲门。", "（2-3秒）门开了。"],
  ["2-3秒，她敲门。", "3-5秒，门开了。"],
])("times within a shot stay in it: %s", (...shots) => {
  const prompt = shots.map((shot, at) => `[Shot ${at + 1}] ${shot}`).join("\n");
  const segments = splitStructuredPromptLocally({ prompt, target: 20, modelMax: 10 })!;
  expect(segments.map((one) => one.prompt)).toEqual(shots.map((shot) => `[Shot 1] ${shot}`));
});

test("a long segment loses its retention part, and none of its shots", () => {
  const prompt = ADVERT.replace("林夏皱眉", "林夏皱眉".repeat(900));
  const [{ prompt: first }] = splitStructuredPromptLocally({ prompt, target: 30, modelMax: 15 })!;
  expect([first.includes("retention_analysis"), first.includes("怎么办")]).toEqual([false, true]);
});

const PLAIN = { body: "", showsProduct: false, hidesProduct: true, isPureMacro: false };
// The readers are called while the table is built, so one that throws stops the file from loading
// instead of failing a single case. A clock needs a colon: 1:02:03.5 is 3600 + 120 + 3.5 seconds,
// while 75 alone is NaN.
test.each([
  [extractDialogueFromShotBody("<d>[S1] 你好呀</d> “再见”"), "你好呀"],
  [extractDialogueFromShotBody("“OK” “N/A” “你好。” 「再见」 “再见”"), "你好。再见"],
  [
    [parseShotClockSec("1:02:03.5"), parseShotClockSec("75")],
    [3723.5, Number.NaN],
  ],
  [
    ["[Shot 1] 手部特写", "画外音 [Shot 1] 手部特写", "Hand macro, two quick shots"].map(
      isPureMacroSegmentText,
    ),
    [true, false, false],
  ],
  [estimateShotTimingBounds("“一二三四五六七八九十”"), { chars: 10, minSec: 4.2, maxSec: 5.4 }],
  [
    cleanSegmentSoundscape("抽纸声；", { ...PLAIN, isPureMacro: true }),
    "极近距离贴麦环境微响与呼吸克制停顿。",
  ],
  [
    cleanSegmentMusic(
      "前5秒低频铺垫。前5秒产品登场，鼓点加入。",
      { ...PLAIN, showsProduct: true, hidesProduct: false },
      1,
    ),
    "产品登场，鼓点加入。",
  ],
])("reading %#", (read, expected) => expect(read).toEqual(expected));
