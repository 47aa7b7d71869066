/*
 * Orders films in a test studio with photos that reach them by different ways (with the order, in
 * an earlier message, selected on the canvas, in an answer, at a pause, from an earlier film) and
 * checks which of them the clips take for the product. Where a test sets `studio.reading`, that is
 * what the model looking at the photos answers, so it has to be set before the run. The outcome is
 * mostly read back through `productIn`, which needs clips on the canvas; a run that goes step by
 * step must therefore be resumed until they are there.
 */
import { expect, test } from "vitest";
import type { QuestionCard } from "../../../common/records/agent";
import { openStudio, type Studio } from "../../../tests/support/studio";

/**
 * The words name a length and a product but no photo. Tests spread this into a run and put their
 * own `message` after it, which then replaces these words.
 */
const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：保温杯" };
const photo = (title: string) => ({ kind: "image", title, src: `kelvo-media://media/${title}.png` });

/**
 * The card that the last clip's prompt refers to as its product. With several films on the canvas
 * that is the latest one's. It throws when there is no clip or the prompt names no product, so a
 * test fails there instead of comparing nothing.
 */
const productIn = ({ canvas }: Studio) => {
  const [, id] = canvas
    .of("video")
    .at(-1)!
    .prompt.match(/Featured product from @<ref:(\w+)>/);
  return canvas.nodes.find((node) => node.id === id)!;
};

// The answer may be a list, a bare word or a word with more added: "Person（女主）" is lowercased and
// still found to contain "person". "看不清" holds no object, so the photo falls back on the usual
// guess, which for one sent with the order of a new film is the product.
test.each([
  ["product", POXI.message, { shows: ["product"] }, true],
  ["person", `${POXI.message}，主角用我本人的脸`, { shows: ["person"] }, false],
  ["person", `${POXI.message}，女主长这样`, { shows: "Person（女主）" }, false],
  ["product", POXI.message, "看不清", true],
])("a photo shows a %s when the model that sees it says so: %s", async (_, message, answer, isProduct) => {
  const studio = openStudio();
  studio.reading = answer;
  const cup = { ...photo("IMG_1"), src: "data:image/png;base64,AAAA" };
  expect((await studio.run({ ...POXI, message, attachments: [cup] })).refusals).toEqual([]);
  const [reading] = studio.readings;
  expect([reading!.images, reading!.text.includes(message)]).toEqual([[cup.src], true]);
  // A photo taken for the product is placed under the title of an original, numbered 1 because the
  // film knows none yet. Otherwise the clips refer to the product picture that was drawn, which
  // has the plain title.
  expect(productIn(studio).title).toBe(isProduct ? "产品_1_原图" : "产品_1");
});

test("the picture of a subject that lies on another canvas is copied", async () => {
  const studio = openStudio();
  // No card on this canvas has the id "elsewhere", so looking the subject up fails and its picture
  // has to be placed here as a card of its own.
  const sent = { ...photo("杯子"), id: "attachment-m1", subjectId: "elsewhere" };
  expect((await studio.run({ ...POXI, attachments: [sent] })).refusals).toEqual([]);
  expect(productIn(studio).src).toBe(sent.src);
});

test("who sends the lead's photo and the product's has the product in the clips, and the lead beside them", async () => {
  const studio = openStudio();
  const message = `${POXI.message}。第一张是女主，第二张是产品`;
  const attachments = [photo("IMG_1"), photo("IMG_2")];
  expect((await studio.run({ ...POXI, message, attachments })).refusals).toEqual([]);
  // The order of the attachments must not decide: the first one shows the lead, and the clips have
  // to refer to the second.
  expect(productIn(studio).src).toBe(photo("IMG_2").src);
});

// Unlike a photo that comes with the order, one from the history counts as "other" when the answer
// is unreadable. That is why "看不清" gives false here and true in the first table.
test.each([
  [{ shows: ["product"] }, true],
  [{ shows: ["other"] }, false],
  ["看不清", false],
])(
  "a photo from an earlier message is the product's only when the model sees it there: %j",
  async (shown, isProduct) => {
    const studio = openStudio();
    studio.reading = shown;
    const cup = { ...photo("杯子"), id: "file-a1" };
    const history = [{ role: "user", content: "这是我家新做的杯子", attachments: [cup] }];
    await studio.run({ ...POXI, message: `${POXI.message}，就是刚才照片里的`, history });
    // One look is enough even when the photo turns out not to be the product: no earlier film has
    // left photos that would be looked at next.
    expect(studio.readings).toHaveLength(1);
    expect(productIn(studio).src === cup.src).toBe(isProduct);
  },
);

// A card with a prompt counts as drawn unless it is marked as imported. The poster is therefore
// dropped before the model is asked, and the answer "product" cannot bring it in, while the
// imported photo passes in spite of its prompt.
test.each([
  ["a photo, and the model sees the product", {}, { shows: ["product"] }, true],
  ["a photo that was to be edited", { prompt: "换成白底", imported: true }, { shows: ["product"] }, true],
  ["a photo, and the model says nothing", {}, "看不清", false],
  ["a poster that was drawn", { prompt: "杯子海报" }, { shows: ["product"] }, false],
])("what is selected on the canvas when a film is ordered: %s", async (_, more, shown, isProduct) => {
  const studio = openStudio();
  studio.reading = shown;
  const card = { kind: "image", title: "IMG_7", src: photo("IMG_7").src, status: "ready", ...more };
  const { node_id: id } = await studio.canvas.call("canvas_write_node", card);
  const message = `${POXI.message}，用选中的这张图`;
  const paused = await studio.run({ ...POXI, message, pressed: [id!], stepByStep: true });
  // Step by step the run stops before the pictures and again before the clips, so it takes two
  // resumes until there is a clip to read.
  await studio.resume(await studio.resume(paused));
  // Compared by id and not by picture, because the selected card itself is to be used and not a
  // copy of it.
  expect(productIn(studio).id === id).toBe(isProduct);
});

test("a photo that is attached from the canvas, where it is still selected, is looked at once", async () => {
  const studio = openStudio();
  const cup = { ...photo("IMG_7"), src: "data:image/png;base64,AAAA" };
  const { node_id: id } = await studio.canvas.call("canvas_write_node", cup);
  // The same id comes in twice, as an attachment and as a selected card. The selected one is left
  // out when the photos are gathered, or the model would get the picture two times.
  await studio.run({ ...POXI, attachments: [{ ...cup, id }], pressed: [id!] });
  expect(studio.readings[0]!.images).toEqual([cup.src]);
});

test("of a product's photos the one that comes with the order is shown, not one from before", async () => {
  const studio = openStudio();
  // Both photos are said to show the product, so only their order can decide: those of the current
  // message are put before those from the history, and the first one placed wins.
  studio.reading = { shows: ["product", "product"] };
  const history = [
    { role: "user", content: "把背景换成白的", attachments: [{ ...photo("旧照"), id: "file-a1" }] },
  ];
  await studio.run({ ...POXI, history, attachments: [{ ...photo("新照"), id: "file-a2" }] });
  expect(productIn(studio).src).toBe(photo("新照").src);
});

test.each([
  ["林晚换成这张照片", false],
  ["结尾加上这张", false],
  ["产品换成这张照片里的", true],
])(
  "a photo that comes for a finished film shows its product only when it is to: %s",
  async (message, isProduct) => {
    const studio = openStudio();
    await studio.run({ ...POXI, attachments: [photo("旧照")] });
    // From here on the model only replies and changes nothing, so a new product in the clips can
    // only come from the host's own exchange of the photo.
    studio.prompter = () => ({ reply: "好的。" });
    await studio.run({ ...POXI, message, attachments: [photo("新照")] });
    expect(productIn(studio).src).toBe(photo(isProduct ? "新照" : "旧照").src);
    // Nothing is drawn from it by itself, but the model is told which pictures show the old one.
    expect(JSON.stringify(studio.requests.at(-1)!.turns).includes("还是照旧图画的")).toBe(isProduct);
  },
);

test("a finished film shows the product of a new photo, and goes on doing so when something else is changed", async () => {
  const studio = openStudio();
  await studio.run(POXI);
  await studio.run({ ...POXI, message: "产品换成这张照片里的", attachments: [photo("新照")] });
  // This message and the next bring no photo. Clips and keyframes that are made anew for them must
  // not fall back on the product that was drawn at first.
  await studio.run({ ...POXI, message: "给女主换件红裙子" });
  await studio.run({ ...POXI, message: "第一句改成「今天谁也别想走出这门」" });
  const product = productIn(studio);
  expect(product.src).toBe(photo("新照").src);
  // Earlier versions of a keyframe may lie on the canvas under the same title, so the last one is
  // taken.
  const frame = studio.canvas.of("image").findLast(({ title }) => title === "Clip02_KF2")!;
  expect(frame.reference_node_ids).toContain(product.id);
});

test("a photo with which a question is answered shows the product, too", async () => {
  const studio = openStudio();
  const answers = [{ answer: "产品照片用这张", attachments: [{ ...photo("新照"), id: "file-a1" }] }];
  // The first question is answered with the photo, later ones with their first option. The photo
  // joins the attachments in the middle of the run, after the first look at them, and the answer's
  // words are what it is judged by.
  const askQuestion = async ({ options }: QuestionCard) => answers.pop() ?? options[0]!.label;
  const steps = [
    { kind: "question", header: "产品", question: "产品长什么样？", options: [{ label: "随你" }] },
  ];
  studio.prompter = () => steps.pop();
  await studio.run({ ...POXI, askQuestion });
  expect(productIn(studio).src).toBe(photo("新照").src);
});

test.each([1, 2])(
  "a better photo of the product that is sent at pause %i is the one that is used",
  async (pause) => {
    const studio = openStudio();
    let last = await studio.run({ ...POXI, attachments: [photo("旧照")], stepByStep: true });
    if (pause === 2) last = await studio.resume(last);
    const message = "继续，产品照片用这张清楚的";
    last = await studio.run({ ...POXI, message, attachments: [photo("新照")], stepByStep: true });
    // The run that brings the photo may itself stop at the next pause; sent at pause 1, it still
    // has the one before the clips ahead of it.
    if (last.isStagePause) last = await studio.resume(last);
    expect(productIn(studio).src).toBe(photo("新照").src);
    // Those with the old one are paid for.
    const behind = "关键帧「Clip02_KF1」「Clip02_KF2」还是照旧图画的";
    // At pause 1 no keyframe has been drawn yet, so none can be out of date. At pause 2 they show
    // the old photo and are named in the reply instead of being drawn again.
    expect(last.reply?.includes(behind)).toBe(pause === 2);
  },
);

test.each([
  ["再来一条，还是卖这个保温杯", true],
  ["再来一条，卖雨伞", false],
])(
  "a film without a photo shows that of an earlier film of the same product: %s",
  async (message, isSame) => {
    const studio = openStudio();
    await studio.run({ ...POXI, attachments: [photo("旧照")] });
    // Nothing is attached this time, so the photo can only be found through the film before, whose
    // order tells the model what it sold.
    await studio.run({ ...POXI, message });
    expect(productIn(studio).src === photo("旧照").src).toBe(isSame);
    if (!isSame) return;
    // The other film keeps what it has.
    const [, ofFirst, , ofSecond] = studio.canvas.of("video");
    // The canvas hands out its live nodes, so without a copy the clip would be compared with
    // itself and any change to it would go unnoticed.
    const before = structuredClone(ofFirst);
    await studio.run({ ...POXI, message: "产品换成这张照片里的", attachments: [photo("新照")] });
    expect([productIn(studio).src, ofFirst]).toEqual([photo("新照").src, before]);
    expect(ofSecond!.reference_node_ids).not.toEqual(before!.reference_node_ids);
  },
);

test("the stage that draws sees the photo that came one message earlier, and can name it", async () => {
  const studio = openStudio();
  const cup = { ...photo("杯子"), id: "file-a1", src: "data:image/png;base64,AAAA" };
  const history = [
    { role: "user", content: "这是我家新做的杯子，好看吗", attachments: [cup] },
    { role: "assistant", content: "好看。" },
  ];
  const message = `${POXI.message}，就是刚才照片里的`;
  const paused = await studio.run({ ...POXI, message, history, stepByStep: true });
  // The next stage starts from this single message. It has to carry the photo itself and also its
  // name with the node id, since the history it came from is not handed on.
  const [brief] = studio.runStore.load(paused.runId)!.conversation;
  expect(brief!.content).toEqual([
    {
      type: "text",
      text: expect.stringContaining(`图片「杯子」（画布节点 ${studio.canvas.of("image")[0]!.id}）`),
    },
    { type: "image_url", image_url: { url: cup.src } },
  ]);
});

test.each([
  ["女主换成这张照片里的人", false],
  ["这是我家新做的杯子，好看吗", true],
])("after a film, what came with '%s' is for the next one: %s", async (message, isForNext) => {
  const studio = openStudio();
  const sent = { message, attachments: [photo("照片A")] };
  await studio.run(POXI);
  await studio.run({ ...POXI, ...sent });
  const history = [
    { role: "user", content: POXI.message },
    { role: "user", content: message, attachments: sent.attachments },
  ];
  // Stopping at the pause keeps the brief for the next stage in the stored conversation, where a
  // photo that was carried over can be found.
  const next = { message: "目标时长：30秒。产品：拖把", history, stepByStep: true };
  const { runId } = await studio.run({ ...POXI, ...next });
  expect(JSON.stringify(studio.runStore.load(runId)!.conversation).includes("照片A")).toBe(isForNext);
});

// The titles speak of a scene, a person wearing something and a character. They must neither cause
// a refusal nor keep the card from being the product.
test.each(["场景图.jpg", "人物佩戴图.jpg", "角色展示.png"])(
  "the product's photo passes for the product, whatever its card is called: %s",
  async (title) => {
    const studio = openStudio();
    const { src } = photo(title);
    const card = { kind: "image", title, src, status: "ready" };
    const { node_id: id } = await studio.canvas.call("canvas_write_node", card);
    const { refusals, record } = await studio.run({ ...POXI, attachments: [{ id, ...photo(title) }] });
    expect([refusals, record]).toEqual([[], "2 个视频节点等待提交"]);
    expect(productIn(studio).id).toBe(id);
  },
);
