// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PlanChatRequest } from "../../../../../common/chat";
import { promptFormatIssue } from "../../../../../common/prompts/prompt-format";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { NODE_HEADING } from "../../../core/constants";
import { installOperations } from "../../../core/operations";
import type { CanvasNode } from "../../../core/types";
import { referenceTo } from "../../../generation/mentions/options";
import { installNodeTools } from "../../../operations/nodes";
import { videoInput } from "../../../operations/records";
import { attachReferenceEdges } from "../../../operations/references";
import { edit } from "../../laying";
import { longformGroupBarMarkup } from "../bar";
import {
  isLongGroup,
  type LongNode,
  longfilmNarrationNode,
  longformFrameRows,
  longformShots,
} from "../group";
import { bibleOf, copyGroup, laidFilm, order, plannedFilm, speaks } from "../long.fixture";
import { outdatedShots } from "../look";
import { replanLongfilm } from "../replan";
import { stitchLongform } from "../stitch";
import type { PlannedFilm } from "./draft";

// The reference measures 360 by 640, which is 9:16. The shape is taken from it only while the user
// has chosen none: a chosen default stays 16:9, and a ratio of its own wins as well.
test.each([
  ["its own", {}, "9:16"],
  ["the usual, if it was chosen", { videoShapeChosen: true }, "16:9"],
  ["another that was chosen", { videoRatio: "1:1" }, "1:1"],
])("a film that follows an upright reference has %s shape", async (_, own, ratio) => {
  const info = { duration: 20, width: 360, height: 640, hasAudio: true };
  const reference = { url: "kelvo-media://media/ref.mp4", info } as PlannedFilm["reference"];
  const { shots, group } = await laidFilm(speaks("甲", "甲"), { source: "ref", mode: "ref", reference }, own);
  // Two shots and the group itself make the three ratios, so a group that disagrees with its shots
  // fails too.
  expect([...shots().map(({ videoRatio }) => videoRatio), group.longform.ratio]).toEqual(
    Array(3).fill(ratio),
  );
});

test.each([9 / 16, 16 / 9])("a clip fills its card, on which it can be played: %s", async (shape) => {
  const own = { videoRatio: shape < 1 ? "9:16" : "16:9", videoShapeChosen: true };
  const { shots } = await laidFilm(speaks("甲"), {}, own);
  const [{ width, height }] = shots();
  // The heading takes a strip of the card's height, so only the rest is compared with the clip.
  // One digit of precision allows a difference below 0.05.
  expect(width / (height - NODE_HEADING)).toBeCloseTo(shape, 1);
  expect(width).toBeGreaterThan(200);
});

test("a film's cards stay as they are laid, or as their user has made them, when its clips come", async () => {
  const film = await laidFilm(speaks("甲", "乙", "甲"), {}, { videoRatio: "1:1", videoShapeChosen: true });
  const { canvas, shots, run } = film;
  // One card is resized by hand before any clip is there, so the boxes compared later hold both a
  // user's size and laid ones.
  edit(canvas, () => Object.assign(shots()[0], { width: 500, height: 500 }));
  const boxes = () => shots().map(({ x, y, width, height }) => [x, y, width, height]);
  const before = boxes();
  await run();
  // The resized shot is ordered once more after the run, so that a clip which replaces another is
  // tried as well as a first one.
  await order(film, shots()[0].id);
  expect(shots().every(({ src }) => src)).toBe(true);
  expect(boxes()).toEqual(before);
});

test.each([
  [11.7, "约 12s", 12],
  [42, "约 13s", 40],
])("a source of %s s is shot anew as far as it goes", async (durationSec, told, target) => {
  const { canvas, tools } = await laidFilm(speaks("甲"));
  tools.probe.mockResolvedValue({ ok: true, data: { durationSec, width: 64, height: 36, hasAudio: true } });
  // The stub hands back the node's own address, so the probe mocked above alone decides how long
  // the source is.
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  const source = canvas.addNode("video", { src: "kelvo-media://media/source.mp4" })!;
  expect(await canvas.openLongformDuration(source)).toMatchObject({ target });
  // Dialogs opened earlier can still stand in the document, so the last one is read.
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain(told);
});

test("a long text is read out or filmed, as its user wants it", async () => {
  const { canvas, settled } = await laidFilm(speaks("甲"));
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  // The sentence has 20 characters with its marks, so the whole text has 400; the slices below
  // take 300 and 230 of them.
  const text = "秋天的早晨，街角的面包店总是第一个亮灯。".repeat(20);
  async function asked(prompt: string, target = 45) {
    // Old dialogs go first, because the lookup at the end takes the first dialog in the document.
    for (const old of document.querySelectorAll("dialog")) old.remove();
    // A target of 0 leaves the length open, and the node then gets 5 seconds.
    const node = canvas.addNode("video", { prompt, videoSeconds: target || 5 })!;
    const draft = await settled(canvas.openLongfilmSetup(node, { target }) as Promise<any>);
    return { draft, dialog: document.querySelector("dialog")! };
  }
  const { draft, dialog } = await asked(text);
  // Reads the draft and the dialog anew at each call. This works because a press changes the very
  // draft that the setup has returned.
  const told = () => [
    draft.source,
    draft.audioSource,
    draft.mode,
    draft.target,
    dialog.textContent!.includes("段配音"),
  ];
  const seen = [told()];
  // There and back again: the second press must restore all of the first state, also the target of
  // 80 s, which the first press had set to 45.
  for (const sound of ["segments", "narration"]) {
    dialog.querySelector<HTMLElement>(`[data-film-sound='${sound}']`)!.click();
    seen.push(told());
  }
  const [read, filmed] = [
    ["script", "narration", "anchor", 80, true],
    ["idea", "segments", "hybrid", 45, false],
  ];
  expect(seen).toEqual([read, filmed, read]);
  canvas.state.selected = new Set([draft.node.id]);
  canvas.renderSelection();
  expect(canvas.overlayNodeId, "whoever closes the plan goes on with its card").toBe(draft.node.id);
  // One that is read in a minute is an idea, unless its user wants to hear it.
  const minute = await asked(text.slice(0, 300), 0);
  const sources = [minute.draft.source];
  // The same text changes its source with the sound: narration makes it a script, and its own
  // sound makes it an idea again.
  for (const sound of ["narration", "segments"]) {
    minute.dialog.querySelector<HTMLElement>(`[data-film-sound='${sound}']`)!.click();
    sources.push(minute.draft.source);
  }
  expect(sources).toEqual(["idea", "script", "idea"]);
  // What only tells what to film is not read out; the narration is written for it.
  const wish =
    "给我们的民宿拍一条一分钟的宣传片。民宿在莫干山半山腰，有竹林、泳池和一只叫豆包的金毛。从清晨的雾拍到晚上的篝火，";
  const idea = await asked(
    `${wish}中间要有早餐、茶室和客人在露台上看书的样子，还有豆包追着落叶跑，不要出现汽车和路牌，最后停在亮着灯的院门上。旁白要温柔，像在写一封信。`,
    0,
  );
  idea.dialog.querySelector<HTMLElement>("[data-film-sound='narration']")!.click();
  idea.dialog.querySelector<HTMLElement>("[data-length-preset='30']")!.click();
  // Here narration changes only the audio source. The prompt is a wish about a film, so its source
  // stays an idea, unlike that of the text above.
  expect([idea.draft.source, idea.draft.audioSource]).toEqual(["idea", "narration"]);
  // A text that is read for most of a minute is, unless its film shall be much longer.
  const half = await asked(text.slice(0, 230), 0);
  const [choose, ways] = [
    (way: string) => half.dialog.querySelector<HTMLElement>(way)!.click(),
    [] as string[],
  ];
  // The presses build on one another. At 120 s the text stays an idea even when narration is
  // pressed, and that choice still holds when 45 s turns it into a script.
  for (const way of [
    "[data-length-preset='120']",
    "[data-film-sound='narration']",
    "[data-length-preset='45']",
  ]) {
    choose(way);
    ways.push(half.draft.source);
  }
  expect(ways).toEqual(["idea", "idea", "script"]);
  // A short one is planned at once, whoever speaks in it.
  expect((await asked("男：你来了。\n女：路过。\n男：坐。")).dialog.textContent).toContain("合计 0:45");
});

// The second column names the bridge method through which the planning question goes; only that
// one is replaced by the spy.
test.each([
  ["an idea", "planChat", ["@图1 是「小美」。", "海边的故事"]],
  ["a reference that was added on its card", "chat", ["小美在跑", "海边的故事"]],
] as const)("who plans %s hears of people by name, and of the texts beside it", async (_, way, told) => {
  const { canvas, settled, tools } = await laidFilm(speaks("甲"));
  tools.probe.mockResolvedValue({
    ok: true,
    data: { durationSec: 12, width: 64, height: 36, hasAudio: true },
  });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  // The answer is empty on purpose: the test looks only at the question, and the planning has to
  // get along without an answer.
  const ask = vi.fn(async (_: { message: string }) => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { [way]: ask });
  const wires = [
    canvas.addNode("image", { title: "小美", src: "kelvo-media://media/m.png", status: "ready" })!,
    canvas.addNode("text", { text: "海边的故事" })!,
  ];
  const film = { id: "added", kind: "video" as const, name: "原片", src: "kelvo-media://media/ref.mp4" };
  // In the "chat" case the film is a reference on the card itself and has no edge, while the
  // picture and the text are wired in both cases.
  const node = canvas.addNode("video", {
    prompt: `@<ref:${wires[0].id}>在跑`,
    references: way === "chat" ? [film] : [],
  })!;
  for (const { id } of wires) canvas.state.edges.push({ id, from: id, to: node.id });
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, {}) as Promise<unknown>);
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  for (const words of told) expect(ask.mock.calls[0][0].message).toContain(words);
  // The raw marker of the picture must have become a name or a label, since an id tells the model
  // nothing.
  expect(ask.mock.calls[0][0].message).not.toContain("ref:");
});

/**
 * Four shots of 15 s each, which fit the target of 60 s below. The later shots say "她" for the
 * girl, so who is in them can only come from the planner's cast.
 */
const DAY = `integrated_multimodal_description: 手机竖拍，画面略偏黄。[Shot 1] 穿红裙子的女孩坐在窗台上。[Shot 2] At 00:15.000, 海堤上，她停下车，老人朝她招手。[Shot 3] At 00:30.000, 老人收起渔网，海浪拍岸。[Shot 4] At 00:45.000, 她走下石板坡。

overall_soundscape: 海浪声。

non_diegetic_music: N/A`;

const GIRL = { name: "女孩", appearance: "二十岁，齐耳短发，红裙子" };
const OLD = { name: "老人", appearance: "七十岁，白胡子，蓝布衫" };

// Each expected pair holds the number of pictures sent with a clip and the names whose look is
// written in its prompt. With two people only the girl gets a portrait; the old man, who is in the
// second and third shots, is told in words. Somebody who is seen once gets neither. The plain
// prompt is cut out of DAY by removing its first heading and all that follows the first line
// break.
test.each([
  [
    "two people",
    DAY,
    [GIRL, OLD],
    [["女孩"], ["女孩", "老人"], ["老人"], ["女孩"]],
    [
      [1, "女孩"],
      [1, "女孩、老人"],
      [0, "老人"],
      [1, "女孩"],
    ],
  ],
  [
    "plain shots",
    DAY.replace(/^.*?: |\n[\s\S]*/g, ""),
    [GIRL],
    Array(4).fill(["女孩"]),
    Array(4).fill([1, "女孩"]),
  ],
  ["one who is seen once", DAY, [GIRL], [["女孩"], [], [], []], Array(4).fill([0, ""])],
  ["nobody", DAY, [], [[], [], [], []], Array(4).fill([0, ""])],
])(
  "whoever is in several laid-out shots is one person: %s",
  async (_, prompt, characters, casts, expected) => {
    const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
    canvas.ui.state.route = "canvas";
    // The planner's prompts are fillers: the shots are already written in the user's text, and
    // only the cast is wanted from the answer.
    const shots = casts.map((cast: string[]) => ({ prompt: "一句话", characters: cast }));
    const content = JSON.stringify({ styleBible: "手机随拍", characters, shots });
    Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    const node = canvas.addNode("video", { prompt })!;
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(canvas.openLongfilmSetup(node, { target: 60 }) as Promise<unknown>);
    document.querySelector<HTMLElement>("dialog .primary")!.click();
    await settled(vi.waitFor(() => expect(canvas.state.nodes.some(isFilmOf)).toBe(true)));
    // Tells this node's film from the one that laidFilm has laid before. As a declared function it
    // is hoisted, so the wait above can use it already.
    function isFilmOf({ longform }: CanvasNode) {
      return (longform as LongNode["longform"] | undefined)?.sourceId === node.id;
    }
    await run(canvas.state.nodes.find(isFilmOf) as LongNode);
    const people = [GIRL, OLD];
    // A look counts as told only if name, colon, appearance and full stop stand together in the
    // prompt.
    expect(
      films().map(({ prompt: told, refImages }) => [
        refImages.length,
        people
          .flatMap(({ name, appearance }) => (told.includes(`${name}：${appearance}。`) ? name : []))
          .join("、"),
      ]),
    ).toEqual(expected);
    // The requests that carry a size are the ones for pictures, which sets portraits apart from
    // clips.
    const portraits = sent.filter(({ size }) => size);
    // One portrait at most is drawn for the whole film, however many clips show the girl. Its
    // first paragraph is the style, a line break, and then her look.
    expect(portraits.map((one) => one.prompt.split("\n\n")[0])).toEqual(
      expected.some(([pictures]: any) => pictures) ? [`手机随拍\n女孩：${GIRL.appearance}`] : [],
    );
    for (const { prompt: told, refImages } of films())
      if (prompt === DAY)
        expect(
          promptFormatIssue(
            told.replace(/(N\/A)[\s\S]*$/, "$1"),
            refImages.map(() => ({ label: "图1" })),
          ),
        ).toBe("");
  },
);

test("whoever writes one more shot buys that one alone, with the same people", async () => {
  const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
  canvas.ui.state.route = "canvas";
  // The pattern stops at the end of the line, so the fourth shot goes while the sound sections
  // below it stay.
  const node = canvas.addNode("video", { prompt: DAY.replace(/\[Shot 4\].*/, ""), videoSeconds: 45 })!;
  const asked: string[] = [];
  const planChat = async ({ message }: { message: string }) => {
    asked.push(message);
    // The first answer has three shots and the later ones have four, in step with the prompt,
    // which gets its fourth shot further down.
    const shots = asked.length > 1 ? [GIRL, GIRL, GIRL, GIRL] : [GIRL, GIRL, GIRL];
    const rows = shots.map(({ name }) => ({ prompt: "一句话", characters: [name] }));
    return { content: JSON.stringify({ styleBible: "手机随拍", characters: [GIRL], shots: rows }) };
  };
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const laid = () =>
    canvas.state.nodes.find(({ longform }) => (longform as any)?.sourceId === node.id) as LongNode;
  // Waits for a film with an id other than the old one. While no film is found the old id stands
  // in, so the wait goes on; at first both are undefined, which comes to the same.
  const confirm = async (old?: string) => {
    [...document.querySelectorAll("dialog")].at(-1)!.querySelector<HTMLElement>(".primary")!.click();
    await settled(vi.waitFor(() => expect(laid()?.id ?? old).not.toBe(old)));
  };
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, { target: 45 }) as Promise<unknown>);
  const row = document.querySelector<HTMLTextAreaElement>("[data-film-prompt='1']")!;
  row.value = row.value.replace("招手", "挥手");
  // The panel listens for input events on the dialog's body, so the event has to bubble; setting
  // the value alone would tell it nothing.
  row.dispatchEvent(new Event("input", { bubbles: true }));
  await confirm();
  await run(laid());
  // Remembers all that was ordered so far, portrait and clips together, to count what the new plan
  // adds.
  const [bought, old] = [sent.length, laid()];
  expect(films()).toHaveLength(3);

  Object.assign(node, { prompt: DAY, videoSeconds: 60 });
  await settled(replanLongfilm(canvas, old));
  // The second question must bring her look along, else the planner could describe another girl
  // for the new shot.
  expect(asked.at(-1)).toContain("长相都不变：女孩（二十岁");
  await confirm(old.id);
  await run(laid());
  expect(films()).toHaveLength(4);
  // One more order is the fourth clip alone: no second portrait, and none of the first three clips
  // again.
  expect(sent).toHaveLength(bought + 1);
  expect(films().at(-1).refImages).toEqual(films()[0].refImages);
  // The prompt in the node still says "招手", so this word can only come from what was typed into
  // the old table.
  expect(longformShots(canvas, laid())[1].prompt).toContain("挥手");
});

// After the cast come the pictures and sounds sent with each clip, whether each person's look is
// written, and how many portraits are drawn. With a thing on the photo a clip gets two pictures,
// the photo and her portrait. With the girl on it her look is left out, while the old man beside
// her, whom no picture shows, is told in words.
test.each([
  ["a picture of a thing", "图1", "thing", [GIRL], [2, 0], [true], 1],
  ["a picture of her", "图1", "女孩", [GIRL], [1, 0], [false], 0],
  ["a picture of one of two", "图1", "女孩", [GIRL, OLD], [1, 0], [false, true], 0],
  ["a picture of what nobody knows", "图1", "", [GIRL], [1, 0], [false], 0],
  ["her own voice", "音1", "女孩", [GIRL], [1, 1], [true], 1],
  ["a song", "音1", "music", [GIRL], [1, 1], [true], 1],
])(
  "beside %s whoever no picture shows is one person, and what was written of it is sent",
  async (_, label, material, characters, sentWith, looks, drawn) => {
    const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
    canvas.ui.state.route = "canvas";
    const wired = canvas.addNode(label === "图1" ? "image" : "audio", {
      title: "素材",
      src: "kelvo-media://media/wired",
      status: "ready",
    })!;
    // The prompt points at the wired node by its id. The check on the planner's message below
    // expects the label in its place.
    const prompt = `subject_definitions:
<Subject 1> 来自 @<ref:${wired.id}> 的主体，提供外形和颜色。

detailed_description: 手机竖拍。[Shot 1] 女孩举起 <Subject 1>，老人看着。[Shot 2] At 00:10.000, 她和老人带着 <Subject 1> 出门。[Shot 3] At 00:20.000, 她向老人挥手。

overall_soundscape: 风声。`;
    const cast = characters.map(({ name }) => name);
    // Whoever is listed first says what has no name before it.
    const shots = ["", "女孩：走吧。", "再见！"].map((line) => ({
      prompt: "一句话",
      characters: cast,
      line,
    }));
    // A spy, because the test also demands that the planner is asked exactly once.
    const planChat = vi.fn(async (_: { message: string }) => ({
      content: JSON.stringify({ characters, shots, materials: { [label]: material } }),
    }));
    Object.assign(canvas.bridge!.mirabo, { planChat });
    const node = canvas.addNode("video", { prompt })!;
    canvas.state.edges.push({ id: "wire", from: wired.id, to: node.id });
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(canvas.openLongfilmSetup(node, { target: 30 }) as Promise<unknown>);
    document.querySelector<HTMLElement>("dialog .primary")!.click();
    const film = () => canvas.state.nodes.find(({ longform }) => (longform as any)?.sourceId === node.id);
    await settled(vi.waitFor(() => expect(film()).toBeDefined()));
    await run(film() as LongNode);
    expect(planChat.mock.calls).toEqual([
      [expect.objectContaining({ message: expect.stringContaining(`来自 @${label} 的主体`) })],
    ]);
    const people = characters.map(({ name, appearance }) => `${name}：${appearance}。`);
    // All three clips must be alike, since the same people are in each of them.
    expect(
      films().map(({ prompt: told, refImages, refAudios }) => [
        [refImages.length, refAudios.length],
        people.map((look) => told.includes(look)),
      ]),
    ).toEqual(Array(3).fill([sentWith, looks]));
    expect(sent.filter(({ size }) => size)).toHaveLength(drawn);
    // Else somebody would get another's voice.
    const laid = longformShots(canvas, film() as LongNode);
    // The last line has no speaker in the answer and gets the first of the cast: "再见！" becomes
    // "女孩：再见！". The first line is empty and stays so.
    expect(laid.map(({ longform }) => longform.said)).toEqual(["", "女孩：走吧。", "女孩：再见！"]);
  },
);

test("a written segment is sent with the photos of those who are in it, not of whoever is spoken to", async () => {
  const laid = await laidFilm([]);
  // In the second and fourth segments the grandmother is only spoken to, so the cast leaves her
  // out; in the third she is there herself.
  const casts = [["林夏"], ["小满"], ["小满", "外婆"], ["小满"]];
  const content = JSON.stringify({
    characters: ["林夏", "小满", "外婆"].map((name) => ({ name, appearance: "蓝布衫" })),
    materials: { 图1: "小满", 图2: "外婆" },
    shots: casts.map((characters) => ({ prompt: "一句话", characters })),
  });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const prompt =
    "[Shot 1] 林夏推开门。 [Shot 2] At 00:10.000, 小满说：「外婆，我回来了。」 [Shot 3] At 00:20.000, 小满跑来喊「外婆」，外婆正在擀面。 [Shot 4] At 00:30.000, 小满说 <d>外婆，真香。</d>";
  const photos = ["小满.png", "外婆.png"].map((title) => ({ title }));
  const film = await plannedFilm(laid, { prompt, target: 40 }, photos);
  await laid.run(film);
  // Finds a clip by the node it was made for, so the order in which clips are sent does not
  // matter.
  const sentWith = ({ id }: CanvasNode) => laid.films().find(({ client }) => client.nodeId === id).refImages;
  const [own, other] = photos.map(({ title }) => `kelvo-media://media/${title}`);
  // The first segment shows somebody without a photo and is sent with none, rather than with one
  // of the others.
  expect(laid.shots(film).map(sentWith)).toEqual([[], [own], [own, other], [own]]);
});

test("whoever is on a photo and in no written segment lends nobody their face", async () => {
  const laid = await laidFilm([]);
  const content = JSON.stringify({
    characters: ["妈妈", "爸爸"].map((name) => ({ name, appearance: "蓝布衫" })),
    materials: { 图1: "爸爸" },
    shots: Array(2).fill({ prompt: "一句话", characters: ["妈妈"] }),
  });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  // The father is on the photo but only at the other end of the phone. The mother is in both
  // segments without a photo, and his must not be taken for hers.
  const prompt = "[Shot 1] 妈妈对着电话说：「爸爸，早点回来。」 [Shot 2] At 00:10.000, 妈妈摆好碗筷。";
  await laid.run(await plannedFilm(laid, { prompt, target: 20 }, [{ title: "IMG_5.jpg" }]));
  expect(laid.films().map(({ refImages }) => refImages)).toEqual([[], []]);
});

// The last column says whether the fourth photo goes to all segments or only to those whose cast
// names it. The planner's word for it is "爷爷", "水壶" or "person", and in the second row the title
// outweighs that word.
test.each([
  [
    "the photo of a fourth person, whom no director describes, goes only where they are",
    "4.jpg",
    "爷爷",
    false,
  ],
  [
    "a photo whose title calls it a product's goes everywhere, whatever its director calls it",
    "产品图.jpg",
    "水壶",
    true,
  ],
  ["so does the photo of somebody of whom no more is known", "4.jpg", "person", true],
])("%s", async (_, last, told, everywhere) => {
  const laid = await laidFilm([]);
  const [cast, photos] = [
    ["妈妈", "小宝", "爸爸"],
    ["1.jpg", "2.jpg", "3.jpg", last],
  ];
  // Where the photo goes everywhere the cast does not name it, so that it can't have come in by
  // way of the cast.
  const fourth = everywhere ? [] : [told];
  // Seven segments: one for each of the three people, two for the fourth, one with all of them and
  // one with nobody.
  const content = JSON.stringify({
    characters: cast.map((name) => ({ name, appearance: "蓝布衫" })),
    materials: { 图1: "妈妈", 图2: "小宝", 图3: "爸爸", 图4: told },
    shots: [...cast.map((name) => [name]), fourth, fourth, [...cast, ...fourth], []].map((characters) => ({
      prompt: "一句话",
      characters,
    })),
  });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const prompt = [
    "妈妈切菜",
    "小宝画画",
    "爸爸进屋",
    "老人用水壶浇花",
    "first person 视角，他坐下喝茶",
    "一家人围坐吃饭",
    "雨停了",
  ]
    .map((text, at) => `[Shot ${at + 1}] ${at > 0 ? `At 00:${at}0.000, ` : ""}${text}。`)
    .join(" ");
  const film = await plannedFilm(
    laid,
    { prompt, target: 70 },
    photos.map((title) => ({ title })),
  );
  await laid.run(film);
  // The common start of the addresses is taken off, so that each clip is compared by its file
  // names, joined with commas.
  const sent = laid.films().map(({ refImages }) => refImages.join().replaceAll("kelvo-media://media/", ""));
  const own = photos.slice(0, 3).map((photo) => (everywhere ? `${photo},${last}` : photo));
  // The last segment is the telling one: nobody is in it, so it has a photo only if that photo
  // goes everywhere.
  expect(sent).toEqual([...own, last, last, photos.join(), everywhere ? last : ""]);
});

test.each([
  ["an idea", "给这款保温杯拍一条广告", 30],
  ["a text that is read out", "这款保温杯，早上装的水，晚上还是热的。".repeat(20), 0],
])("the model that plans %s says what is wired in", async (_, prompt, target) => {
  const laid = await laidFilm(speaks("甲"));
  const { canvas, shots } = laid;
  // The longer text has 20 times 19, or 380 characters, of which six slices of 63 cover 378. For
  // the short idea the first slice holds all of it and the others are empty.
  const written = Array.from({ length: 6 }, (_, at) => ({
    prompt: `特写${at}`,
    line: prompt.slice(at * 63, at * 63 + 63),
    places: [["图2", "@图3", "玄关"][at % 3]],
  }));
  // Some labels are written with "@" and some without, here and in the places above; both
  // spellings must find the same photo.
  const materials = { "@图1": "thing", 图2: "place", 图3: "place" };
  const content = JSON.stringify({ shots: written, materials });
  const ask = vi.fn(async (_: { message: string }) => ({ content }));
  // One spy stands for both methods, so the first question is found whichever way a plan takes.
  Object.assign(canvas.bridge!.mirabo, { chat: ask, planChat: ask });
  const wired = ["保温杯.png", "IMG_1.jpg", "IMG_2.jpg"].map((title) => ({ title }));
  const film = await plannedFilm(laid, { prompt, target, seconds: 85 }, wired);
  expect(ask.mock.calls[0][0].message).toContain("@图1 是「保温杯.png」");
  const sentWith = shots(film).map(({ references }) => references.map(({ role, name }) => `${role} ${name}`));
  // The first two shots name one room each and get its photo alone. The third is set in "玄关",
  // which no photo is said to show, and gets both.
  expect(sentWith.slice(0, 3), "a room is not in the next one").toEqual([
    ["product 保温杯.png", "scene IMG_1.jpg"],
    ["product 保温杯.png", "scene IMG_2.jpg"],
    ["product 保温杯.png", "scene IMG_1.jpg", "scene IMG_2.jpg"],
  ]);
  // Of a lead nobody has spoken.
  expect(canvas.state.nodes.filter((one) => one.longfilmAnchor?.groupId === film.id)).toEqual([]);
});

/** A film whose director keeps the kite of its photo back as `notYet` says. */
async function filmOfKite(texts: string[], notYet: (string[] | undefined)[]) {
  const laid = await laidFilm(speaks("甲"));
  const said = { line: "慢慢来。", characters: ["阿宁"] };
  // Where notYet is undefined JSON leaves the key out, so the planner's answer then says nothing
  // about the photo for that shot.
  const shots = texts.map((prompt, at) => ({ prompt, notYet: notYet[at], ...said }));
  const characters = [{ name: "阿宁", appearance: "短发" }];
  const read = { segment: 1, seen: ["阿宁"], first: "阿宁拿着做好的它（东西1）进来", things: ["东西1"] };
  const content = JSON.stringify({ shots, characters, materials: { 图1: "thing" }, segments: [read] });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const wired = [{ title: "竹风筝.png" }];
  const film = await plannedFilm(laid, { prompt: "阿宁做风筝，最后才亮相", target: 30 }, wired);
  // The photo's node is looked up again by its title, so that a test can connect it or change its
  // file later.
  const photo = laid.canvas.state.nodes.find(({ title }) => title === wired[0].title)!;
  return { ...laid, film, photo };
}
/**
 * Answers 1 or 0, to be compared with the rows of expected numbers below.
 */
const hasKite = ({ refImages }: { refImages: string[] }) => Number(refImages.join().includes("竹风筝"));

/**
 * The first names the photo as one that must not be seen yet, and the second is an empty list:
 * nothing is held back.
 */
const [HIDDEN, SHOWN] = [["图1"], []];
// The expected numbers say for each of the three segments whether the photo is sent. Once the
// thing is named or shown it stays: what the second segment has, the third has too, and one seen
// in the first can't be hidden afterwards. If it is held back in all three, it goes to all of
// them, just as when nothing was said.
test.each([
  ["kept back until the end", [HIDDEN, HIDDEN, SHOWN], "", [0, 0, 1]],
  ["kept back by an older version", [HIDDEN, HIDDEN, SHOWN], "older", [0, 0, 1]],
  ["named before", [HIDDEN, HIDDEN, SHOWN], "阿宁剪下竹风筝的线头", [0, 1, 1]],
  ["named by the end of its title", [HIDDEN, HIDDEN, SHOWN], "阿宁拿起风筝看了看", [0, 1, 1]],
  ["typed into a clip", [HIDDEN, HIDDEN, SHOWN], "clip", [0, 1, 1]],
  ["marked in a first frame", [HIDDEN, HIDDEN, SHOWN], "frame", [0, 1, 1]],
  ["connected to a first frame", [HIDDEN, HIDDEN, SHOWN], "wire", [0, 1, 1]],
  ["given to a clip by an agent that calls it by its copy's id", [HIDDEN, HIDDEN, SHOWN], "copy", [0, 1, 1]],
  ["perhaps on one's own first frame", [HIDDEN, HIDDEN, SHOWN], "own", [0, 1, 1]],
  ["forgotten after it was seen", [SHOWN, HIDDEN, HIDDEN], "", [1, 1, 1]],
  ["shown nowhere", [HIDDEN, HIDDEN, HIDDEN], "", [1, 1, 1]],
  ["of which nobody has said when it comes", [undefined, undefined, undefined], "", [1, 1, 1]],
])("a thing that is %s goes to the segments that may show it", async (_, notYet, change, expected) => {
  const texts = ["阿宁削着竹条", "阿宁剪下线头", "阿宁举起做好的它"];
  // A change in Chinese is a new text for the second shot and must be there before the planning.
  // The Latin words stand for something done to the finished film below.
  if (/\p{Script=Han}/u.test(change)) texts[1] = change;
  const { canvas, film, photo, run, sent, films, shots } = await filmOfKite(texts, notYet);
  // The second segment, with its first frame and its clip; what is done to the laid film mostly
  // happens here.
  const { frame, video } = longformFrameRows(canvas, film)[1];
  if (change === "clip") video.prompt = video.prompt!.replace(texts[1], "阿宁拿着做好的它进来");
  if (change === "frame") {
    frame!.references.push(referenceTo(photo));
    // The reference alone is not all: its marker also stands in the words of the frame, as if the
    // user had picked it while typing.
    frame!.prompt += `，手里拿着${promptMarker(photo.id)}`;
  }
  if (change === "wire") canvas.connectNodes(photo.id, frame!.id);
  // The clip holds its own copy of the photo's reference, with an id of its own; "of" leads back
  // to the photo.
  const copy = video.references.find(({ of }) => of === photo.id);
  if (change === "older") {
    // Puts the whole prompt where the words are kept under which the thing is held back, then runs
    // what runs when nodes are opened. The photo must still wait for the last segment.
    for (const { prompt, references = [] } of canvas.state.nodes)
      for (const one of references) if (one.notWith) Object.assign(one, { notWith: prompt });
    canvas.hooks.opening.run(canvas.state.nodes);
  }
  if (change === "copy") attachReferenceEdges(canvas, video, [copy?.id]);
  const own = { src: "kelvo-media://media/own.png", status: "ready", imported: true } as const;
  if (change === "own") canvas.putMedium(frame!, own);
  await run(film);
  // The first picture ordered is the portrait of the one who speaks, so it is left out and the
  // frames remain.
  const frames = sent.filter(({ size }) => size).slice(1);
  // A first frame that the user has put in is not drawn, so the second of the three numbers has no
  // order to be compared with.
  const drawn = expected.filter((_, at) => at !== 1 || change !== "own");
  expect([frames.map(hasKite), films().map(hasKite)]).toEqual([drawn, expected]);
  // What a clip is said to be made from must agree with what was really sent for it.
  const told = shots(film).map((shot) => videoInput(canvas, shot, {}).inWords.madeFrom);
  expect(told.map((titles) => Number(titles.includes(photo.title!)))).toEqual(expected);
  expect(outdatedShots(canvas, film), "what was made without it is not old").toBe("");
  photo.src = "kelvo-media://media/another.png";
  // Turns the numbers into what the user reads: 0, 1, 1 gives "第 2、3 段". A new file for the photo
  // makes only those clips old that show it.
  const showing = expected.flatMap((shows, at) => (shows ? at + 1 : []));
  expect(outdatedShots(canvas, film)).toBe(`第 ${showing.join("、")} 段`);
});

test("a thing that its user has put into a clip is there when a new plan films that anew", async () => {
  const texts = ["阿宁削着竹条", "阿宁剪下线头", "阿宁举起做好的它"];
  const laid = await filmOfKite(texts, [HIDDEN, HIDDEN, SHOWN]);
  const { canvas, film, films, run, settled } = laid;
  // Set before the run, so that the clips are made for a narration. Choosing the segments' own
  // sound later then makes the new plan film all three again.
  film.longform.audioSource = "narration";
  const [{ video }] = longformFrameRows(canvas, film);
  // Only the clip's own prompt is changed, not the plan, which still holds the thing back in the
  // first segment.
  video.prompt = video.prompt!.replace(texts[0], "阿宁拿着做好的它进来");
  await run(film);
  const made = films().length;
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, film));
  // Its clips were made for a narration.
  document.querySelector<HTMLElement>('dialog [data-film-sound="segments"]')!.click();
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  await run(canvas.state.nodes.findLast(({ longform }) => longform?.plan) as LongNode);
  // Only the new clips count. The first has the kite because of what the user wrote, the second
  // still waits, and the third shows it as planned.
  expect(films().slice(made).map(hasKite)).toEqual([1, 0, 1]);
});

test("a product beside the film that is followed is nobody's face", async () => {
  const laid = await laidFilm(speaks("甲"));
  const ask = vi.fn(async (_: { message: string }) => ({
    content: JSON.stringify({ shots: [{ prompt: "图1 倒出咖啡" }], materials: { 图1: "thing" } }),
  }));
  Object.assign(laid.canvas.bridge!.mirabo, { planChat: ask });
  // The photo and the film that is followed are both wired, so the photo's label can change
  // between the planning and the sending.
  const wired = [{ title: "IMG_1.png" }, { type: "video", title: "原片" }] as const;
  const film = await plannedFilm(laid, { prompt: "换成我的咖啡机", seconds: 12 }, [...wired]);
  expect(laid.shots(film)[0].prompt).not.toContain("the person's face");
  await laid.run(film);
  // The planner wrote "图1", but in what is sent the photo is the second material. The words of the
  // shot have to be renumbered along with the list.
  expect(laid.films()[0].prompt).toMatch(/@图2 的产品[\s\S]*@图2 倒出咖啡/);
  expect(laid.films()[0].prompt).not.toContain("主体形象参考");
});

test.each([
  ["an idea", "桂香给豆豆缝书包", 30, []],
  ["a text that is read out", "桂香给豆豆缝书包，缝到半夜才睡。".repeat(25), 0, []],
  ["a reference", "让桂香和豆豆来演", 0, [{ type: "video", title: "原片" }]],
])(
  "the model that plans %s sees whom photos show that a phone has named",
  async (_, prompt, target, more) => {
    const laid = await laidFilm(speaks("甲"));
    const { canvas } = laid;
    const people = ["桂香", "豆豆"];
    const asked: PlanChatRequest[] = [];
    // Once this is set the model refuses any question with pictures, as one that can't see would.
    let isBlind = false;
    async function ask(request: PlanChatRequest) {
      asked.push(request);
      const { pictures = [] } = request;
      if (isBlind && pictures.length > 0) throw { message: "不支持图片", status: 400 };
      // The two people take turns, so each is in three of the six shots. The text of 400
      // characters is cut by 67, which leaves 65 for the last shot.
      const shots = Array.from({ length: 6 }, (_, at) => ({
        prompt: `${people[at % 2]}抬起头`,
        line: prompt.slice(at * 67, at * 67 + 67),
        characters: [people[at % 2]],
      }));
      // By their titles alone nobody can tell.
      const seen = pictures.map(({ label, src }) => [label, src.includes("微信") ? "桂香" : "豆豆"]);
      const characters = people.map((name) => ({ name, appearance: "" }));
      return { content: JSON.stringify({ shots, characters, materials: Object.fromEntries(seen) }) };
    }
    Object.assign(canvas.bridge!.mirabo, { chat: ask, planChat: ask });
    async function planned(...titles: string[]) {
      // Emptied for each plan, so that the checks after it see only that plan's questions.
      asked.length = 0;
      const wired = [...titles.map((title) => ({ title })), ...more];
      const film = await plannedFilm(laid, { prompt, target, seconds: more.length > 0 ? 12 : 85 }, wired);
      const from = laid.films().length;
      await laid.run(film);
      const portraits = laid
        .films()
        .slice(from)
        .flatMap(({ prompt, refImages }) =>
          [...prompt.matchAll(/@图(\d) 的主体形象参考（(.+?)）/g)].map(([, at, name]) => [
            name,
            refImages[at - 1].split("/").at(-1),
          ]),
        );
      return Object.fromEntries(portraits);
    }
    expect(await planned("IMG_3321.jpg", "微信图片_2024.jpg")).toEqual({
      豆豆: "IMG_3321.jpg",
      桂香: "微信图片_2024.jpg",
    });
    // Neither title says who is on the photo, so both pictures go with each question.
    expect(asked.every(({ pictures }) => pictures?.length === 2)).toBe(true);
    isBlind = true;
    await planned("IMG_3321.jpg", "微信图片_2024.jpg");
    const [refused, plain] = asked;
    // After the refusal the same question is asked again without pictures; the refused one differs
    // only by what stands before it.
    expect(refused.message.endsWith(plain.message) && !plain.pictures, "planned as without them").toBe(true);
    await planned("桂香.jpg", "豆豆.jpg");
    // These titles already name the two people, so no picture has to be looked at.
    expect(asked.some(({ pictures }) => pictures)).toBe(false);
  },
);

test("a silent film that is followed is not said to be cut by seconds", async () => {
  const laid = await laidFilm([]);
  // The transcription succeeds but hears no words, which is another case than one that fails.
  Object.assign(laid.tools, { transcribe: async () => ({ ok: true, data: { text: "", words: [] } }) });
  await plannedFilm(laid, { prompt: "换成雪天", seconds: 40 }, [{ type: "video", title: "原片" }]);
  const notes = [...document.querySelectorAll("#longfilmPlanBody .plan-note")].map((one) => one.textContent);
  // The note must begin with this sentence and must not go on after a comma, where the talk of
  // seconds would follow.
  expect(notes).toContainEqual(expect.stringMatching(/^原片里没听到人声(?!，)/));
});

test("a film of written shots is called after what they show", async () => {
  const { group } = await laidFilm(speaks("甲"), {}, { prompt: "[Shot 1] 清晨的渔港，船灯一盏盏灭了。" });
  // The shot's marker is dropped and ten characters are kept, the comma among them.
  expect(group.label).toBe("长片 · 清晨的渔港，船灯一盏");
});

/**
 * 36 characters ten times over make 360, so each of six shots gets 60.
 */
const SCRIPT = "冬天最怕什么？最怕水凉。闺蜜送了我这只保温杯，早上装的水，晚上还是热的。".repeat(10);
const CLERK = { name: "女白领", appearance: "三十岁，短发，米色大衣" };

// "seen" marks the shots whose cast names the woman, and "pictures" how many go with each clip:
// the product photo everywhere, and her portrait where she is seen. With null for the people the
// planner fails; then all six clips share one drawn presenter.
test.each([
  ["a woman who recurs", ["保温杯.png"], [CLERK], [1, 1, 0, 1, 0, 1], [2, 2, 1, 2, 1, 2], 1],
  ["people who are seen once", [], [CLERK], [1, 0, 0, 0, 0, 0], [0, 0, 0, 0, 0, 0], 0],
  ["nobody", [], [], [0, 0, 0, 0, 0, 0], [0, 0, 0, 0, 0, 0], 0],
  ["a presenter where no model answers", [], null, [0, 0, 0, 0, 0, 0], [1, 1, 1, 1, 1, 1], 1],
])("a text that is read out is filmed with %s", async (_, photos, characters, seen, pictures, drawn) => {
  const laid = await laidFilm(speaks("甲"));
  const { canvas, run, films, sent } = laid;
  const shots = seen.map((isSeen, at) => ({
    prompt: `画面${at}`,
    line: SCRIPT.slice((at * SCRIPT.length) / 6, ((at + 1) * SCRIPT.length) / 6),
    characters: isSeen ? [CLERK.name] : [],
  }));
  const answer = (more: object) => async () => ({ content: JSON.stringify({ shots, ...more }) });
  const planChat = characters
    ? answer({ characters, materials: { 图1: "thing" } })
    : () => Promise.reject(new Error("没有回答"));
  // The two questions are answered apart: one divides the text into shots, the other casts them.
  // So the casting can fail while the shots are there.
  Object.assign(canvas.bridge!.mirabo, { chat: answer({}), planChat });
  const wired = photos.map((title) => ({ title }));
  await run(await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, wired));
  expect(films().map(({ refImages }) => refImages.length)).toEqual(pictures);
  // Her look is written only in the case with the photo, where she recurs; seen a single time she
  // isn't described.
  expect(films().map(({ prompt }) => prompt.includes(`${CLERK.name}：${CLERK.appearance}。`))).toEqual(
    seen.map((isSeen) => photos.length > 0 && isSeen === 1),
  );
  expect(sent.filter(({ size }) => size)).toHaveLength(drawn);
});

test.each(["script", "idea"])(
  "whoever changes what is read out in a film from %s hears that it is still to be read",
  async (source) => {
    const laid = await laidFilm(speaks("甲", "甲"), { audioSource: "narration" });
    const { canvas, group, run, settled, toasts, tools } = laid;
    // For an idea the film that was laid first will do; a script has to be planned on its own, so
    // that its text is read out.
    const film = source === "idea" ? group : await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, []);
    await run(film);
    const reading = longfilmNarrationNode(canvas, film)!;
    // Joins the film and then looks at both places that speak of the narration, the group's bar
    // and the last toast. They must agree.
    const told = async () => {
      await settled(stitchLongform(canvas, film));
      return [longformGroupBarMarkup(canvas, film), toasts.at(-1)].map((text) =>
        /旁白(?:是旧|还是)/.test(text!),
      );
    };
    expect(await told()).toEqual([false, false]);
    // Replaces the first two characters, so that the words differ from those that were read while
    // the card keeps its old sound.
    reading.prompt = reading.prompt!.replace(/^.{2}/, "你好");
    expect(await told()).toEqual([true, true]);
    await order(laid, reading.id);
    expect(await told()).toEqual([false, false]);
    // The film must be joined with the new reading, not with the sound from before the change.
    expect(tools.stitch.mock.lastCall![0].audioUrl).toBe(reading.src);
  },
);

/**
 * Plans a film anew and confirms it unchanged. The last group with a plan is returned, since a
 * film that is planned anew is laid after the others.
 */
async function replanned({ canvas, settled }: Awaited<ReturnType<typeof laidFilm>>, film: LongNode) {
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, film));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  return canvas.state.nodes.findLast(({ longform }) => longform?.plan) as LongNode;
}

const asItWas = (text: string) => text;
/**
 * With a plain string replace changes only the first match. SCRIPT says the word ten times, so
 * only one place is corrected and one segment gets other words.
 */
const corrected = (text: string) => text.replace("保温杯", "焖烧杯");
/**
 * Changes marks and line breaks but no word, so it may cost a new reading but no new clip.
 */
const withPause = (text: string) => text.replace("，早上", "……\n\n早上");
const rewritten = (text: string) => text.replace("闺蜜", "同事");
const shortened = (text: string) => text.replace("最怕水凉。", "");
// Each row says what is done to the card's text, whether it is then read anew, and what is done to
// the text in the node. Then come what the new plans read, how many readings they buy, and the
// numbers of the segments to be filmed again. A correction counts for the new plan only once it
// was read or stands in the node too.
test.each([
  ["whose card says something else", corrected, false, asItWas, asItWas, 0, ""],
  ["that is corrected on its card and in its node", corrected, false, corrected, corrected, 1, "1"],
  ["that is corrected on its card and read anew", corrected, true, asItWas, corrected, 0, "1"],
  ["with a pause on its card", withPause, true, asItWas, withPause, 0, ""],
  ["with a pause in its node", asItWas, false, withPause, withPause, 1, ""],
  [
    "that is corrected, with a pause in its node",
    corrected,
    true,
    withPause,
    (text: string) => corrected(withPause(text)),
    1,
    "1",
  ],
  [
    "that is corrected, with a pause before that word in its node",
    corrected,
    true,
    (text: string) => text.replace("保温杯", "……保温杯"),
    (text: string) => text.replace("保温杯", "……焖烧杯"),
    1,
    "1",
  ],
  ["that is corrected, and whose node is rewritten", corrected, true, rewritten, rewritten, 1, "1"],
  [
    "without a sentence that has pauses around it in its node",
    shortened,
    true,
    (text: string) => text.replace("最怕水凉。", "……最怕水凉。\n\n"),
    shortened,
    0,
    "1,2,3,4,5,6,7",
  ],
])(
  "two new plans of a film with a text %s read the same, and film anew what has other words",
  async (_, onCard, isRead, inNode, reads, bought, anew) => {
    const laid = await laidFilm([]);
    const { canvas, run, sent } = laid;
    let film = await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, []);
    await run(film);
    const card = longfilmNarrationNode(canvas, film)!;
    card.prompt = onCard(SCRIPT);
    if (isRead) await order(laid, card.id);
    canvas.nodeById(film.longform.sourceId)!.prompt = inNode(SCRIPT);
    const from = sent.length;
    // Two rounds, but "bought" is the sum of both: the second plan has to find the reading of the
    // first and buy nothing.
    for (const _round of [1, 2]) film = await replanned(laid, film);
    // Compares all that was sent since, so any other order, such as a portrait, would fail here
    // too.
    expect(sent.slice(from).map(({ prompt }) => prompt)).toEqual(Array(bought).fill(reads(SCRIPT)));
    const now = longfilmNarrationNode(canvas, film)!;
    expect(now.longfilmNarration!.read).toBe(reads(SCRIPT));
    // The bar calls the reading old exactly when the card's words differ from what was read, also
    // when the card alone was changed.
    expect(longformGroupBarMarkup(canvas, film).includes("旁白是旧内容")).toBe(now.prompt !== reads(SCRIPT));
    const open = longformShots(canvas, film).filter(({ status }) => status !== "ready");
    // Indexes count from 0 and the rows from 1. The empty string means that all clips were taken
    // over.
    expect(open.map(({ longform }) => longform.index! + 1).join()).toBe(anew);
  },
);

test("an agent's reading is the film's where its narration waits for these words, also in a new plan", async () => {
  const laid = await laidFilm([]);
  const { canvas, run, sent, settled, tools } = laid;
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  for (const install of [installOperations, installNodeTools]) install(canvas);
  const film = await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, []);
  await run(film);
  const card = longfilmNarrationNode(canvas, film)!;
  const { title, src: before } = card;
  const call = (name: string, args: Record<string, unknown>) => canvas.applyTool(name, args) as any;
  // The node id in the answer tells whether the agent's sound went to the film's card or to a node
  // of its own.
  const read = (prompt: string, more = {}) =>
    call("canvas_write_node", { kind: "audio", title, prompt, status: "queued", ...more }).node_id;
  const prompt = corrected(SCRIPT);
  // Before the card is changed it waits for nothing, so even a reading with its very words becomes
  // a node of its own.
  const others = [read(SCRIPT), read(prompt)];
  card.prompt = prompt;
  card.audioVoiceDesc = "温和的老奶奶";
  const voice = { audioVoiceDesc: card.audioVoiceDesc };
  // Each of these misses one thing: the words, the voice, or the title. Only when all three fit
  // does the reading belong to the card.
  others.push(read(SCRIPT, voice), read(prompt), read(prompt, { ...voice, title: "试听" }));
  expect(others).not.toContain(card.id);
  const id = read(prompt, voice);
  expect([id, card.src]).toEqual([card.id, before]);
  // Else the one before would be sent to the phone, or joined into a film.
  const told = () => call("canvas_get_node", { id }).data.src;
  // While the new reading is on its way the agent is told no sound, although the card itself still
  // has the earlier one.
  expect(told()).toBeUndefined();
  call("canvas_patch_node", { id, status: "error", error: "音色不可用" });
  // Its voice may be followed by the next try.
  expect([told(), read(prompt, voice)]).toEqual([before, id]);
  const task = { task_id: "t", remotePollUrl: "p", follow: true };
  call("canvas_patch_node", { id, status: "generating", ...task });
  // Leaves time for the task to be followed to its end, which puts the new sound on the card.
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  expect(told()).toBe(card.src);
  await settled(stitchLongform(canvas, film));
  expect(card.src).not.toBe(before);
  expect(tools.stitch.mock.lastCall![0].audioUrl).toBe(card.src);
  const bought = sent.length;
  const next = await replanned(laid, film);
  expect(longfilmNarrationNode(canvas, next)!.longfilmNarration!.read).toBe(prompt);
  // The new plan takes over the agent's reading with its corrected text, so nothing at all is
  // ordered.
  expect(sent).toHaveLength(bought);
});

test.each([
  ["read out once more, with a pause in its node", asItWas, withPause, withPause, 1],
  ["corrected on its card", corrected, asItWas, corrected, 0],
])("a new plan of an older film whose text was %s", async (_, onCard, inNode, reads, bought) => {
  const laid = await laidFilm([]);
  const { canvas, run, sent } = laid;
  const film = await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, []);
  await run(film);
  // Without the stored script the new plan has to find out from elsewhere which words were read.
  delete film.longform.script;
  const card = longfilmNarrationNode(canvas, film)!;
  card.prompt = onCard(SCRIPT);
  // Ordered before the count is taken, so this reading is not among those that the new plan buys.
  await order(laid, card.id);
  canvas.nodeById(film.longform.sourceId)!.prompt = inNode(SCRIPT);
  const from = sent.length;
  const next = await replanned(laid, film);
  expect(longfilmNarrationNode(canvas, next)!.longfilmNarration!.read).toBe(reads(SCRIPT));
  expect(sent).toHaveLength(from + bought);
});

test("whoever plans a copied film anew leaves the first one its narration, also where nobody answers who is in it", async () => {
  const laid = await laidFilm([]);
  const { canvas, run } = laid;
  const film = await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, []);
  await run(film);
  const card = longfilmNarrationNode(canvas, film)!;
  card.prompt = corrected(SCRIPT);
  await order(laid, card.id);
  // Gives the film somebody to know. No cast is answered in this test, so the name below can only
  // come from here.
  film.longform.storyBible = bibleOf({ 闺蜜: "短发" });
  const copy = canvas.nodeById(copyGroup(canvas, film).get(film.id)!.id) as LongNode;
  const next = await replanned(laid, copy);
  // It must be the very same card, and not merely one with the same text: the copy may not take it
  // over.
  expect(longfilmNarrationNode(canvas, film)).toBe(card);
  expect(longfilmNarrationNode(canvas, next)!.prompt).toBe(corrected(SCRIPT));
  expect(next.longform.storyBible?.characters.map(({ name }) => name)).toEqual(["闺蜜"]);
});

test("a plan waits for a user who has gone to another project, also when it was made from a wired text", async () => {
  const { canvas, settled } = await laidFilm(speaks("甲"));
  canvas.ui.state.route = "canvas";
  const home = canvas.state.projectName;
  // Leaves the project in the middle of the planning, so that the finished plan finds another one
  // open and can't show its table.
  const ask = vi.fn(async () => {
    canvas.setProject("乙");
    return { content: "" };
  });
  Object.assign(canvas.bridge!.mirabo, { planChat: ask });
  const story = canvas.addNode("text", { text: "海边的故事" })!;
  const { id } = canvas.addNode("video", { prompt: "暖色调" })!;
  canvas.state.edges.push({ id: "story", from: story.id, to: id });
  const start = () =>
    settled(canvas.openLongfilmSetup(canvas.nodeById(id)!, { target: 30 }) as Promise<unknown>);
  await start();
  const { length } = ask.mock.calls;
  canvas.setProject(home);
  // Once the project is back its nodes are looked up by id, as start also does, for the one held
  // before may be another object.
  await settled(vi.waitFor(() => expect(canvas.nodeById(id)).toBeDefined()));
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await start();
  // The waiting plan is shown without another question; "合计 0:30" is the target it was made for.
  expect(ask).toHaveBeenCalledTimes(length);
  expect(document.querySelector("dialog")!.textContent).toContain("合计 0:30");
  canvas.setProject("乙");
  canvas.setProject(home);
  await settled(vi.waitFor(() => expect(canvas.nodeById(id)).toBeDefined()));
  const cup = canvas.addNode("image", { src: "kelvo-media://media/cup.png", status: "ready" })!;
  // What is wired has changed, so the waiting plan no longer fits and a new one has to be asked
  // for.
  canvas.state.edges.push({ id: "cup", from: cup.id, to: id });
  await start();
  expect(ask.mock.calls.length, "it knows nothing of what is connected since").toBeGreaterThan(length);
});

test("whoever has a text read out cannot press again before it is there, whatever they choose meanwhile", async () => {
  const { canvas, settled } = await laidFilm([]);
  canvas.ui.state.route = "canvas";
  const node = canvas.addNode("video", { prompt: "夜市的最后一碗面，留给晚归的人。".repeat(25) })!;
  await settled(canvas.openLongfilmSetup(node, {}) as Promise<unknown>);
  // Looked up at each use, because a redraw can put another button in its place.
  const button = (selector: string) => document.querySelector<HTMLButtonElement>(`dialog ${selector}`)!;
  const seen = [button("#longfilmNext").disabled];
  // Fails only after 20 seconds, which leaves time for a press while the reading is under way.
  const failsLater = () =>
    new Promise((_, fail) => setTimeout(fail, 20_000, { message: "欠费", status: 402 }));
  Object.assign(canvas.bridge!.mirabo, { audio: failsLater });
  button("#longfilmNext").click();
  // This choice draws the dialog anew; the button must not become free through that.
  button("[data-film-sound='narration']").click();
  seen.push(button("#longfilmNext").disabled);
  await settled(vi.waitFor(() => expect(canvas.videoBusyEntryOf(node)).toBeUndefined(), 60_000));
  // After the failure nothing is under way any more, so the user can press again.
  expect([...seen, button("#longfilmNext").disabled]).toEqual([false, true, false]);
});

test("a table in which something was written outlives its dialog, until it is cancelled or laid", async () => {
  const { canvas, settled } = await laidFilm([]);
  canvas.ui.state.route = "canvas";
  const ask = vi.fn(async () => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { planChat: ask });
  const { id } = canvas.addNode("video", { prompt: "夜市收摊" })!;
  /** Answers whether another plan was paid, and what its second row says. */
  async function start() {
    // The dialogs are taken away without being cancelled, as when a user simply leaves them.
    for (const old of document.querySelectorAll("dialog")) old.remove();
    ask.mockClear();
    await settled(canvas.openLongfilmSetup(canvas.nodeById(id)!, { target: 30 }) as Promise<unknown>);
    return [ask.mock.calls.length > 0, box("prompt").value, box("line").value];
  }
  // The index counts from 0, so these are the fields of the second row.
  const box = (name: string) => document.querySelector<HTMLInputElement>(`dialog [data-film-${name}="1"]`)!;
  const press = (button: string) => document.querySelector<HTMLElement>(`dialog ${button}`)!.click();
  function write(name: string, value: string) {
    box(name).value = value;
    box(name).dispatchEvent(new Event("input", { bubbles: true }));
  }
  const fresh = [true, "夜市收摊", ""];
  expect(await start()).toEqual(fresh);
  // A table in which nothing was written is not kept, so opening it again asks for a new plan.
  expect(await start(), "nothing was changed").toEqual(fresh);
  write("prompt", "老板数零钱");
  expect(await start()).toEqual([false, "老板数零钱", ""]);
  // Opening a changed table has to put it on hold anew; otherwise it would be gone the second
  // time, when nothing was typed.
  expect(await start(), "nothing more was changed").toEqual([false, "老板数零钱", ""]);
  canvas.nodeById(id)!.prompt = "夜市开张";
  expect(await start(), "it is for another film").toEqual([true, "夜市开张", ""]);
  press("[data-close-modal]");
  canvas.nodeById(id)!.prompt = "夜市收摊";
  // The table cancelled just before was made for "夜市开张", so the one written for the earlier prompt
  // is still there.
  expect(await start(), "its words are as they were").toEqual([false, "老板数零钱", ""]);
  write("line", "老板：明天见");
  expect(await start()).toEqual([false, "老板数零钱", "老板：明天见"]);
  press("[data-close-modal]");
  expect(await start()).toEqual(fresh);
  write("line", "老板：明天见");
  press(".primary");
  await settled(
    vi.waitFor(() => expect(canvas.state.nodes.findLast(isLongGroup)?.longform.sourceId).toBe(id)),
  );
  canvas.undo();
  // Laying the film gives up the held table for good; taking the film back by undo does not bring
  // it back.
  expect(await start()).toEqual(fresh);
});

// The long string lists the photos in the order in which they are sent. With four photos each, two
// people get 4 and 3, and the cup and the tea house one each, nine in all. Three people get 3, 2
// and 2 of theirs, again nine. With three photos each only eight come together, and nobody has to
// leave one out.
test.each([
  ["小雅小雅小雅小雅老周老周老周杯子茶馆", ["小雅", "老周"], 4],
  ["小雅小雅小雅老周老周阿梅阿梅杯子茶馆", ["小雅", "老周", "阿梅"], 4],
  ["小雅小雅小雅老周老周老周杯子茶馆", ["小雅", "老周"], 3],
])(
  "who has many photos leaves one to everybody, to the product and to the place: %s",
  async (sent, people, count) => {
    const storyBible = bibleOf(Object.fromEntries(people.map((name) => [name, ""])));
    const { canvas, group, lay, run, films } = await laidFilm(speaks(...people), { storyBible });
    Object.assign(canvas, { ensureSubjectNode: (node: CanvasNode) => node });
    const wire = (type: string, fields: Partial<CanvasNode>) => {
      const { id } = canvas.addNode(type, fields)!;
      // The wires go to the film's source node and not to the group, for that is where its
      // materials are looked for.
      canvas.state.edges.push({ id, from: id, to: group.longform.sourceId! });
    };
    const photo = (name: string, at = 0) => `kelvo-media://media/${name}${at}.png`;
    for (const title of people) {
      const members = Array.from({ length: count }, (_, at) => ({
        id: `${title}${at}`,
        src: photo(title, at),
      }));
      wire("subject", { title, members: members as CanvasNode["members"] });
    }
    wire("image", { title: "产品 杯子", src: photo("杯子"), status: "ready" });
    wire("image", { title: "场景 茶馆", src: photo("茶馆"), status: "ready" });
    const together = speaks(...people).map((beat) => ({ ...beat, characters: people }));
    // Laid once more in place of the first film, because the photos were wired only after that one
    // was laid.
    await run(await lay(together, { storyBible, replacesGroupId: group.id }));
    // Only the Chinese characters of the addresses are kept, which leaves the names one after
    // another.
    const shown = films().map(({ refImages }) => `${refImages}`.replace(/[^\p{Script=Han}]/gu, ""));
    expect(shown).toEqual(people.map(() => sent));
  },
);

test("who casts a text with a corrected word hears of the people in the clips that stay", async () => {
  const film = await laidFilm(speaks("甲"));
  // The three parts have 112, 96 and 160 characters, and each is given to a shot of its own by the
  // answers below.
  const parts = ["女孩推开店门。", "面包出炉了。", "她把第一个送给老人。"].map((one) => one.repeat(16));
  const asked: string[] = [];
  const answer = (lines: string[]) =>
    Object.assign(film.canvas.bridge!.mirabo, {
      chat: async () => ({
        content: JSON.stringify({ shots: lines.map((line, at) => ({ line, prompt: `女孩在店里${at}` })) }),
      }),
      planChat: async ({ message }: { message: string }) => {
        asked.push(message);
        // Answers one shot for each segment that the question lists, so the same stub serves the
        // whole film and a part of it.
        const shots = message.match(/^第 \d+ 段/gm)!.map((prompt) => ({ prompt, characters: ["女孩"] }));
        return { content: JSON.stringify({ characters: [{ name: "女孩", appearance: "短发" }], shots }) };
      },
    });
  answer(parts);
  const group = await plannedFilm(film, { prompt: parts.join(""), seconds: 60 }, []);
  await film.run(group);
  // Only the first of sixteen "老人" is replaced. This changes the third part alone, and the clips
  // of the first two stay.
  const now = [parts[0], parts[1], parts[2].replace("老人", "邻居")];
  answer(now);
  film.canvas.nodeById(group.longform.sourceId)!.prompt = now.join("");
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await film.settled(replanLongfilm(film.canvas, group));
  // Two questions in all: the first can't know anybody yet, and the second must name the girl as
  // she is in the clips that stay.
  expect(asked.map((message) => message.includes("长相都不变：女孩（短发）"))).toEqual([false, true]);
});

test.each([true, false])(
  "whose written lines were shortened for their film hears of it: %s",
  async (isShortened) => {
    const laid = await laidFilm(speaks("甲"));
    const shots = Array(3).fill({ seconds: 10, prompt: "小雅回家", line: "小雅：我回来了。" });
    // The shots are the same in both cases, so only the planner's own word that it has shortened
    // the lines can bring the toast.
    const ask = async () => ({ content: JSON.stringify({ shots, isShortened }) });
    Object.assign(laid.canvas.bridge!.mirabo, { planChat: ask });
    await plannedFilm(laid, { prompt: "小雅：我回来了，路上堵了两个小时。".repeat(12), target: 30 }, []);
    expect(laid.toasts.join().includes("30 秒说不完")).toBe(isShortened);
  },
);

const photo = { type: "image", title: "保温杯.png" };
const song = { type: "audio", title: "片尾的歌.mp3" };
const HOME = "小雅回家";
// "after" is what is wired in the middle of the planning: an empty list takes everything off, and
// undefined leaves the wires alone. A change makes the film be planned twice, which shows in the
// number of questions: 2 instead of 1, and 4 for a text that is read out, where each plan asks
// twice.
test.each([
  ["a photo is connected", HOME, [], [photo], 2, ["保温杯.png", undefined]],
  ["a photo is taken off", HOME, [photo], [], 2, ["", undefined]],
  ["a song is connected", HOME, [], [song], 2, ["", song.title]],
  ["nothing is connected", HOME, [photo], undefined, 1, ["保温杯.png", undefined]],
  ["a photo is connected to a text that is read out", SCRIPT, [], [photo], 4, ["保温杯.png", undefined]],
])("when %s while a film is planned, it has what is there", async (_, prompt, before, after, asked, has) => {
  const laid = await laidFilm(speaks("甲"));
  const { canvas, shots, sent } = laid;
  const ask = vi.fn(async ({ message }: { message: string }) => {
    const { id: to } = canvas.state.nodes.find((node) => node.type === "video" && node.prompt === prompt)!;
    // Only the first question changes the wires. Otherwise the second plan would be overtaken as
    // well.
    if (after && ask.mock.calls.length === 1) {
      canvas.state.edges = canvas.state.edges.filter((edge) => edge.to !== to);
      for (const one of after) {
        const src = `kelvo-media://media/${one.title}`;
        const { id } = canvas.addNode(one.type, { ...one, src, status: "ready" })!;
        canvas.state.edges.push({ id, from: id, to });
      }
    }
    const written = Array.from({ length: prompt === HOME ? 3 : 6 }, (_, at) => ({
      prompt: `小雅喝水${at}`,
      line: prompt === HOME ? "小雅：好喝。" : prompt.slice(at * 63, at * 63 + 63),
      characters: ["小雅"],
    }));
    // The label has to fit what the question speaks of, since a song is labelled as a sound and
    // not as a picture.
    const materials = message.includes("@音1") ? { 音1: "music" } : { 图1: "thing" };
    return { content: JSON.stringify({ characters: [{ name: "小雅" }], materials, shots: written }) };
  });
  Object.assign(canvas.bridge!.mirabo, { chat: ask, planChat: ask });
  const target = prompt === HOME ? 30 : 0;
  const film = await plannedFilm(laid, { prompt, target, seconds: 85 }, before);
  // The first shot will do for the references; without any the joined names are an empty string.
  const [{ references }] = shots(film);
  expect([references.map(({ name }) => name).join(), film.longform.bgmTitle]).toEqual(has);
  expect(ask).toHaveBeenCalledTimes(asked);
  // The text is read a single time although its film is planned twice, since the wired photo
  // changes none of its words.
  expect(sent.filter((one) => one.prompt === SCRIPT)).toHaveLength(prompt === SCRIPT ? 1 : 0);
});
