// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { KELVO_CATALOG, KELVO_CHAT_MODELS } from "../../../common/models/catalogue";
import { frame, key, openPage, press, type } from "../../../tests/support/page";
import { chatPrice, modelPickerDescription } from "./model-texts";
import { pickerBox } from "./placement";
import { inlineComposerToken } from "./text";

const toast = () => document.querySelector("#toastRegion")!.textContent;
const picker = () => document.querySelector<HTMLElement>("#composerPicker")!;
const input = () => document.querySelector<HTMLTextAreaElement>("#chatInput")!;
const cursor = () => picker().querySelector(".cursor strong")?.textContent;

/**
 * Without a caret the text counts as typed to its end. Setting value fires no event by itself, so
 * one is sent by hand, and a frame passes before the picker is looked at.
 */
async function write(text: string, caret = text.length) {
  input().value = text;
  input().setSelectionRange(caret, caret);
  input().dispatchEvent(new Event("input", { bubbles: true }));
  await frame();
}

test.each([
  ["@", ["mention", "", 0]],
  ["看 @雨", ["mention", "雨", 2]],
  ["看（@", ["mention", "", 2]],
  ["a　/ab", ["skill", "ab", 2]],
  ["画一张海报，用@阿梅", ["mention", "阿梅", 7]],
  ["用iPhone@阿梅", ["mention", "阿梅", 7]],
  ["me@mail", null],
  ["写信到 a.b+c_@mail", null],
  ["竖屏/横屏", null],
  ["@雨 ", null],
  ["https://", null],
])("what is typed at the end of %j", (text, found) => {
  // The caret stands at the end, as it does right after typing.
  const box = { value: text, selectionStart: text.length } as HTMLTextAreaElement;
  const token = inlineComposerToken(box);
  expect(token && [token.kind, token.query, token.start]).toEqual(found);
});

/**
 * The second title holds a line break and markup, to show that it is listed as it is but written
 * into the sentence on one line.
 */
const assets = [
  { id: "a", title: "雨夜", src: "kelvo-media://media/a.png", url: "", text: "", kind: "image" },
  { id: "b", title: "Rain\n<b>", src: "", url: "", text: "字", kind: "text" },
];

test("an '@' offers what the canvas holds; the keyboard chooses, and the title takes the place of what was typed", async () => {
  // The function hands out this very array, so changing assets later changes what the page finds.
  const replica = await openPage({ canvas: { projectCitationAssets: () => assets } });
  replica.navigate("canvas");
  const submit = vi.fn((event: Event) => event.preventDefault());
  // Counts the sends; preventDefault stops the form's own submission.
  document.querySelector("#chatComposer")!.addEventListener("submit", submit);

  // Caret 3 is right behind the "@" at index 2, so the query is empty although text follows.
  await write("看 @ 再画", 3);
  expect([picker().hidden, cursor()]).toEqual([false, "雨夜"]);
  // A click into the field must not close the picker that typing there has opened.
  input().click();
  await frame();
  expect(picker().hidden).toBe(false);
  key("ArrowDown", input());
  key("ArrowDown", input());
  expect(cursor()).toBe("Rain\n<b>");
  await write("看 @RAIN 再画", 7);
  key("Enter", input());
  expect([input().value, input().selectionStart]).toEqual(["看 @Rain <b>  再画", 12]);
  expect([picker().hidden, replica.state.chatMentions.map(({ id }) => id)]).toEqual([true, ["b"]]);

  // The new asset stands first and also contains "雨夜", yet the exact title has to come out on top,
  // because Enter takes the first row.
  assets.unshift({ ...assets[0], id: "c", title: "雨夜 2024-05-01.jpg" });
  await write("@雨夜");
  expect(cursor()).toBe("雨夜");
  assets.shift();
  await write("@雨");
  // Removes "雨夜" after the picker has been drawn, so the chosen row points to an asset that is
  // gone.
  assets.shift();
  key("Enter", input());
  expect(toast()).toBe("这个素材已经不在当前项目里了");
  // Nothing matches, so Enter belongs to the form again. The check before it proves that none of
  // the earlier presses sent anything.
  await write("@没有");
  expect(submit).not.toHaveBeenCalled();
  key("Enter", input());
  expect(submit).toHaveBeenCalledTimes(1);
});

test("behind '@' Enter sends where only skills are offered, until an arrow key has gone to one", async () => {
  const replica = await openPage({ canvas: { projectCitationAssets: () => assets } });
  replica.navigate("canvas");
  const submit = vi.fn((event: Event) => event.preventDefault());
  document.querySelector("#chatComposer")!.addEventListener("submit", submit);
  const skill = {
    id: "duanju-chouxiang",
    name: "抽象喜剧",
    categories: ["短剧"],
    description: "照着产品图拍",
  };
  // The picker's rows read tag and summary, so they are added to the plain skill.
  replica.skills.push({ ...skill, tag: "短剧", summary: skill.description } as never);
  // No asset title contains "产品图", but the skill's description does, so the skill is the only
  // thing offered.
  const text = "把背景换成海边，商品照着 @产品图";
  await write(text);
  expect(picker().querySelector("[data-skill-id]")).not.toBeNull();
  // The words were meant as a sentence: Enter sends them unchanged and closes the picker.
  key("Enter", input());
  expect([submit.mock.calls.length, input().value, picker().hidden]).toEqual([1, text, true]);
  await write(text);
  key("ArrowDown", input());
  key("Enter", input());
  expect(submit).toHaveBeenCalledTimes(1);
  expect(input().value).toContain("照着 /duanju-chouxiang");
});

// The columns are the text, what is left in the field and the number of sends. A part of the name
// is completed to the id and a blank; a full id is sent as it stands; "条" occurs in the
// description alone and is not enough to hold back the message.
test.each([
  ["/短剧", "/duanju-poxi ", 0],
  ["/duanju-poxi", "/duanju-poxi", 1],
  ["预算 100 元 /条", "预算 100 元 /条", 1],
])("Enter behind %j leaves %j", async (text, left, sent) => {
  const replica = await openPage({ canvas: {} });
  replica.navigate("canvas");
  const skill = { id: "duanju-poxi", name: "婆媳短剧", categories: ["短剧"], description: "一条一条地拍" };
  replica.skills.push({ ...skill, tag: "短剧", summary: skill.description } as never);
  const submit = vi.fn((event: Event) => event.preventDefault());
  document.querySelector("#chatComposer")!.addEventListener("submit", submit);
  await write(text);
  key("Enter", input());
  expect([input().value, submit.mock.calls.length]).toEqual([left, sent]);
  // The completed case has sent nothing, so the rest, which counts on one earlier send, doesn't
  // apply to it.
  if (sent === 0) return;
  await write(`看看 ${text}`);
  // After an arrow key Enter chooses even in the cases that were sent before, so the count doesn't
  // grow.
  key("ArrowDown", input());
  key("Enter", input());
  expect(submit).toHaveBeenCalledTimes(1);
});

// The button's aria-expanded has to follow the picker in both directions.
test("a button opens its picker and closes it again; Escape gives the keyboard back", async () => {
  const replica = await openPage();
  const button = document.querySelector<HTMLElement>("[data-home-action='version']")!;
  button.click();
  expect([picker().hidden, button.getAttribute("aria-expanded")]).toEqual([false, "true"]);
  button.click();
  expect([picker().hidden, button.getAttribute("aria-expanded")]).toEqual([true, "false"]);
  button.click();
  // Opening by button moves the focus into the picker, which is why Escape has to return it to the
  // button.
  expect(picker().contains(document.activeElement)).toBe(true);
  key("Escape");
  expect([picker().hidden, document.activeElement]).toEqual([true, button]);
  button.click();
  // A choice has to reach the state, the storage and the button's title alike.
  press("[data-thinking-id='high']");
  expect([replica.state.thinkingLevel, localStorage.getItem("kelvo-thinking-level")]).toEqual([
    "high",
    "high",
  ]);
  expect(button.title).toContain("深入");
});

test("a chosen model is named, and one is kept for the next start", async () => {
  // The id is stored before the page opens, so the model is already left out when the picker is
  // first drawn.
  const hidden = KELVO_CHAT_MODELS[1].id;
  const replica = await openPage({ stored: { "kelvo-hidden-models": [hidden] } });
  const open = () => press("[data-home-action='model']");
  open();
  expect(picker().querySelector(`[data-v3-model-index='${hidden}']`)).toBe(null);
  const third = KELVO_CHAT_MODELS[2];
  press(`[data-v3-model-index='${third.id}']`);
  // The index counts the full list: the hidden model stands before this one, and the result is
  // still 2.
  expect([replica.state.v3ModelIndex, toast(), picker().hidden]).toEqual([
    2,
    `已选择 ${third.displayName}`,
    true,
  ]);
  open();
  press("[data-model-tab='image']");
  const image = KELVO_CATALOG.image.at(-1)!;
  press(`[data-model-id='${image.id}']`);
  // Choosing an image model keeps the chat model chosen before; the selection carries both.
  expect(replica.composerSelection()).toMatchObject({
    type: "image",
    modelId: image.id,
    v3ModelId: third.id,
  });
  open();
  press("#modelDefaultToggle");
  expect(JSON.parse(localStorage.getItem("kelvo-default-models")!)).toEqual({ image: image.id });
  // The second press takes the default back and removes its key, leaving an empty object rather
  // than an empty entry.
  press("#modelDefaultToggle");
  expect(JSON.parse(localStorage.getItem("kelvo-default-models")!)).toEqual({});
});

test("the billing dialog takes the gateway's prices when they arrive", async () => {
  const [model] = KELVO_CHAT_MODELS;
  // The price of 7 comes from the bridge alone, so seeing it proves that the list was drawn again.
  const models = async () => ({ chat: [{ id: model.id, pricing: { calls_per_request: 7 } }] });
  await openPage({ desktop: { mirabo: { models } } });
  press("[data-home-action='model']");
  press("[data-model-action='bill']");
  const row = () => document.querySelector("[data-billing='chat'] li")!.textContent;
  // The answer arrives after the dialog is open, hence the wait. Name and price are two spans, so
  // their texts join without a blank.
  await vi.waitFor(() => expect(row()).toBe(`${model.displayName}每次扣 7 次调用`));
});

test("what a model costs and takes", () => {
  const model = { id: "m", displayName: "M", description: "说明", pricing: { calls_per_request: 1 } };
  // A gateway price goes before the model's own: 2 replaces 1. A price of 0 is worded as text
  // quota, as is a bare id with no known price.
  const gateway = (calls: unknown) => new Map([["m", { calls_per_request: calls }]]) as never;
  expect(chatPrice(model, new Map())).toBe("每次扣 1 次调用");
  expect(chatPrice(model, gateway(2))).toBe("每次扣 2 次调用");
  expect(chatPrice(model, gateway(0))).toBe("使用文本额度");
  expect(chatPrice("m", new Map())).toBe("使用文本额度");
  // The cast keeps the range a pair; without it the type would widen to an array of any length.
  const frames = { ...model, id: "video-frames", pricing: { seconds_range: [4, 15] as [number, number] } };
  expect(modelPickerDescription(frames, "video")).toBe("4–15 秒 · 支持首帧和尾帧");
  expect(modelPickerDescription({ ...model, pricing: { max_chars: 0 } }, "audio")).toBe("说明");
});

// The columns are the case, the picker's kind, its host, the window's width and height, and the
// expected sides. "bottom" is measured from the window's lower edge: 960 - 700 leaves 260, and a
// gap of 10 makes 270. In the narrow window 510 less 12 on either side leaves 486. Below the title
// bar 280 + 240 reach up to 520 of 560, so 40 stay free at the top.
test.each([
  [
    "beside its composer",
    "model",
    { left: 400, right: 900, top: 700 },
    [1440, 960],
    { left: 400, bottom: 270 },
  ],
  [
    "inside a narrow window",
    "skill",
    { left: 300, right: 500, top: 500 },
    [510, 700],
    { left: 12, width: 486 },
  ],
  [
    "below the title bar",
    "model",
    { left: 20, right: 400, top: 120 },
    [760, 560],
    { bottom: 280, maxHeight: 240 },
  ],
  [
    "with its end below its button",
    "thinking",
    { left: 0, right: 0, top: 500 },
    [760, 560],
    { left: 516, bottom: 68 },
  ],
] as const)("a picker stands %s", (_, kind, host, size, expected) => {
  // The same trigger serves every case; for the "thinking" picker its top of 500 in a height of
  // 560, with a gap of 8, gives the bottom of 68.
  const trigger = { left: 700, right: 758, top: 500, bottom: 528 };
  expect(pickerBox(kind, { trigger, host }, [...size])).toMatchObject(expected);
});

test("in a small window what is typed is answered below it", () => {
  const trigger = { left: 240, right: 700, top: 216, bottom: 306 };
  // The box hangs from the trigger's lower edge at 306, and a height of 242 ends at 548, which is
  // 12 short of the window's 560.
  const box = pickerBox("skill", { trigger, host: trigger }, [760, 560], true);
  expect(box).toEqual({ left: 240, width: 502, top: 306, maxHeight: 242 });
});

test("the files of the bound folder are read once, and join what is typed", async () => {
  const item = {
    name: "参考.png",
    rel: "图/参考.png",
    absPath: "/a/图/参考.png",
    kind: "image",
    size: 1,
    thumb: "",
  };
  // Twenty files with paths of their own, more than the 16 rows that the picker shows of a folder.
  const items = Array.from({ length: 20 }, (_, at) => ({ ...item, rel: `图/${at}/参考.png` }));
  // Replaced by the promise's resolve once listAssets is called, so the test decides when the scan
  // ends.
  let answer = (_: any) => {};
  const listAssets = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const imported = {
    ok: true,
    kind: "image",
    name: "参考.png",
    bytes: 1,
    mediaUrl: "kelvo-media://media/r.png",
  };
  const importFiles = vi.fn(async () => ({ ok: true, data: { items: [imported] } }));
  const folder = { id: "f", name: "素材", rootPath: "/a", exists: true };
  const replica = await openPage({ desktop: { workspace: { listAssets }, media: { importFiles } } });
  replica.state.folders.push(folder as never);
  replica.state.selectedFolderId = "f";

  press("[data-composer-hint='mention']");
  expect(picker().textContent).toContain("文件夹素材 · 素材（扫描中…）");
  // Closing and opening again while the scan is still running must not start a second one; the
  // call count below checks this.
  key("Escape");
  press("[data-composer-hint='mention']");
  answer({ ok: true, data: { items } });
  await vi.waitFor(() => expect(picker().textContent).toContain("文件夹素材 · 素材 · 16"));
  expect(listAssets).toHaveBeenCalledTimes(1);
  key("Escape");

  // The second half takes a file by typing: it is imported first, so its name reaches the field
  // only after a wait.
  type("#homePrompt", "照 @参考");
  await frame();
  press("[data-mention-folder-path]");
  const prompt = document.querySelector<HTMLTextAreaElement>("#homePrompt")!;
  await vi.waitFor(() => expect(prompt.value).toBe("照 @参考.png "));
  expect(replica.state.homeMentions.map(({ name }) => name)).toEqual(["参考.png"]);
});
