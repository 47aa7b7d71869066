// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { frame, key, openPage, press, type } from "../../../tests/support/page";
import { openPane, settled } from "../pane.fixture";
import { skillDocument } from "./create";
import { skillPreviewBox } from "./preview";
import { commandRanges, withCommand, withoutCommands } from "./ranges";
import { skillCard } from "./skill.fixture";
import { skillTabList } from "./tabs";

/**
 * The ids carry the cases: "/abc" is also the beginning of "/abc-def", "custom-" puts the third
 * card among the user's own, and 新类别 is a category that the fixed order does not know.
 */
const cards = [
  skillCard("abc", "分镜", { categories: ["影视短片"], guide: "写一张分镜表" }),
  skillCard("abc-def", "短片", {
    categories: ["新类别"],
    isFeatured: true,
    cover: "https://a.example/seen.mp4",
  }),
  skillCard("custom-1", "自己的", { categories: ["爆款涨粉"] }),
];

async function open(canvas = {}) {
  const list = async () => ({ ok: true, data: cards });
  const replica = await openPage({ desktop: { skills: { list } }, canvas });
  await vi.waitFor(() => expect(replica.skills).toHaveLength(3));
  return replica;
}

const toast = () => document.querySelector("#toastRegion")!.textContent;
const prompt = () => document.querySelector<HTMLTextAreaElement>("#homePrompt")!;
const rows = () =>
  [...document.querySelectorAll<HTMLElement>("#composerPicker [data-skill-id]")].map(
    (row) => row.dataset.skillId,
  );

// A command must stand at the start or after a blank, an opening bracket, a comma or a colon, with
// a space, a slash or the end behind it. In "/abc/abc-def" the slash at 4 ends the first command,
// but the second has "c" before it and does not count. A line break ends no command.
test.each([
  ["/abc", ["abc"]],
  ["请/abc", []],
  ["请，/abc-def 说", ["abc-def"]],
  ["/abc/abc-def", ["abc"]],
  ["/abc\n下一行", []],
  ["先 /abc-def 再 /abc ", ["abc-def", "abc"]],
])("the skills that %j names", (text, ids) => {
  expect(commandRanges(text, cards).map(({ skill }) => skill.id)).toEqual(ids);
});

test("a command takes the place of what was typed, else it comes first; nothing is left of it when it goes", () => {
  // Seven characters stay in front and "/abc " adds five, which puts the caret at 12. Both blanks
  // after "/ab" go, since the command brings its own.
  expect(withCommand("please /ab  now", "abc", { start: 7, end: 10 })).toEqual(["please /abc now", 12]);
  expect(withCommand("  hello", "abc", null)).toEqual(["/abc hello", 5]);
  expect(withCommand("", "abc", null)).toEqual(["/abc ", 5]);
  // The ranges are 1 to 5 and 8 to 12. They are cut from the last to the first, because a cut at 1
  // would shift the offsets of the second.
  const text = " /abc 写 /abc 完";
  expect(withoutCommands(text, commandRanges(text, cards))).toBe("写 完");
});

test("a chosen skill stands in the text, offers a beginning, and goes with its command", async () => {
  const replica = await open();
  const { state } = replica;
  press("[data-home-action='skill']");
  press("[data-skill-id='abc']");
  expect([prompt().value, state.skillId, toast()]).toEqual(["/abc ", "abc", "已选择技能：分镜"]);
  key("Tab", prompt(), { shiftKey: true });
  expect(prompt().value).toBe("/abc ");
  key("Tab", prompt());
  expect([prompt().value, state.composerGhost]).toEqual(["/abc 写一张分镜表", null]);

  // With two commands in the text the first by position counts, not the first in the list of
  // skills, where abc would win.
  type("#homePrompt", "/abc-def 一 /abc 二");
  expect(state.skillId).toBe("abc-def");
  type("#homePrompt", "一 /abc 二");
  expect(state.skillId).toBe("abc");
  press("[data-home-action='skill']");
  press("[data-skill-id='abc']");
  expect([prompt().value, state.skillId, toast()]).toEqual(["一 二", "", "已取消技能选择"]);
});

test("a message goes out with the skill that it names, whatever is written while it waits", async () => {
  const { replica, runs } = await openPane();
  replica.skills.push(...cards.map((one) => ({ ...one, tag: "技能", summary: one.description })));
  void replica.sendChatMessage!("/abc 一");
  await settled();
  await replica.sendChatMessage!("/abc-def 二");
  // The first run is not over, so the second message is still waiting here. Its skill must come
  // from its own text, not from what the input names when its turn comes.
  type("#chatInput", "/custom-1 三");
  await runs[0].end();
  await frame();
  await settled();
  expect(runs.map(({ request }) => [request.skillId, request.message])).toEqual([
    ["abc", "一"],
    ["abc-def", "二"],
  ]);
});

test("a photo alone goes on with the skill of the message before, words and other projects do not", async () => {
  const { replica, runs } = await openPane();
  replica.skills.push(...cards.map((one) => ({ ...one, tag: "技能", summary: one.description })));
  const input = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
  // An empty text stands for a photo alone, so an image is mentioned before sending. Ending the
  // newest run keeps the next message from waiting behind it.
  const send = async (text: string) => {
    if (text) type("#chatInput", text);
    input.form!.dispatchEvent(new Event("submit", { cancelable: true }));
    input.value = "";
    if (!text)
      replica.addChatMention({ kind: "image", title: "杯子", src: "https://a.example/1.png" }, "chat");
    void replica.sendChatMessage!(text);
    await frame();
    await settled();
    await runs.at(-1)!.end();
  };
  // The first photo inherits abc. The words after it name no skill, so they go without one, and
  // the second photo inherits that.
  for (const text of ["/abc 做一条", "", "放淘宝", "", "/abc 做一条"]) await send(text);
  // The message just before went out with abc, so the empty skill of the last photo shows that the
  // reset ends the inheritance.
  replica.resetChatComposerState();
  await send("");
  expect(runs.map(({ request }) => request.skillId)).toEqual(["abc", "abc", "", "", "abc", ""]);
});

test("the next letter ends what was offered", async () => {
  const { state } = await open();
  press("[data-home-action='skill']");
  press("[data-skill-id='abc']");
  expect(state.composerGhost).not.toBe(null);
  type("#homePrompt", "/abc 我");
  expect(state.composerGhost).toBe(null);
  // The event has to be cancelable, or defaultPrevented would stay false whatever a listener does.
  // With nothing offered, Tab must keep its usual effect.
  const tab = new KeyboardEvent("keydown", { key: "Tab", bubbles: true, cancelable: true });
  prompt().dispatchEvent(tab);
  expect(tab.defaultPrevented).toBe(false);
});

test("a skill chosen beside the text stays while the text changes, until its chip goes", async () => {
  const replica = await open();
  replica.navigate("canvas");
  replica.trySkillInChat!("abc");
  const chip = document.querySelector<HTMLElement>("#chatSelectedSkill")!;
  expect([chip.hidden, chip.textContent]).toEqual([false, "分镜"]);
  type("#chatInput", "一句话");
  expect(replica.state.skillId).toBe("abc");
  press("[data-clear-chat-skill]");
  expect([chip.hidden, replica.state.skillId]).toEqual([true, ""]);

  // Back in a project where a message was begun.
  document.querySelector<HTMLTextAreaElement>("#chatInput")!.value = "/abc 一句话";
  replica.resetChatComposerState();
  expect(replica.state.skillId).toBe("abc");

  type("#chatInput", "/abc 一句话");
  // The new choice drops "/abc" from the text, so the command and the chip cannot name two
  // different skills.
  replica.trySkillInChat!("custom-1");
  const { value } = document.querySelector<HTMLTextAreaElement>("#chatInput")!;
  expect([value, replica.state.skillId, chip.hidden]).toEqual(["一句话", "custom-1", false]);
});

test("skills are found by tab, by word and by keyboard", async () => {
  const { state } = await open();
  press("[data-home-action='skill']");
  await frame();
  const search = () => document.querySelector<HTMLInputElement>("#skillPanelSearch")!;
  expect(document.activeElement).toBe(search());
  press("[data-skill-tab='featured']");
  expect(rows()).toEqual(["abc-def"]);
  press("[data-skill-tab='mine']");
  expect(rows()).toEqual(["custom-1"]);
  press("[data-skill-tab='all']");
  // Starting from 0, a cursor that wrapped would go up to 2 and then five down to 1. Stopping at
  // both ends gives 2, the last of three rows.
  key("ArrowUp", search());
  for (let presses = 0; presses < 5; presses += 1) key("ArrowDown", search());
  expect(state.skillCursor).toBe(2);
  type("#skillPanelSearch", " ABC ");
  expect(rows()).toEqual(["abc", "abc-def"]);
  type("#skillPanelSearch", "没有");
  key("Enter", search());
  expect(document.querySelector("#skillPanelList")!.textContent).toBe("没有找到技能，可换个关键词再搜。");
  type("#skillPanelSearch", "短片");
  key("ArrowDown", search());
  key("Enter", search());
  expect(prompt().value).toBe("/abc-def ");
});

test("a card comes when the pointer rests on a skill, not when it passes", async () => {
  await open();
  press("[data-home-action='skill']");
  // Faked once the panel is open, and limited to the two timers that the preview waits with, so
  // the opening itself runs in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const shownCard = () => {
    const found = document.querySelector<HTMLElement>("#skillPreviewCard");
    return found && !found.hidden ? found.querySelector("strong")!.textContent : "";
  };
  const over = (selector: string) =>
    document.querySelector(selector)!.dispatchEvent(new Event("pointerover", { bubbles: true }));
  over("[data-skill-id='abc']");
  vi.advanceTimersByTime(900);
  over("[data-skill-id='abc-def']");
  vi.advanceTimersByTime(900);
  // This event comes from inside the same row and must not start the wait anew: 900 ms have gone
  // by, and 100 more reach the preview's 1000.
  over("[data-skill-id='abc-def'] strong");
  expect(shownCard()).toBe("");
  vi.advanceTimersByTime(100);
  expect(shownCard()).toBe("短片");
  // Whoever wrote the skill does not hear that it is looked at.
  expect(document.querySelector("#skillPreviewCard :is(img, video)")).toBeNull();
  over("[data-skill-tab]");
  expect(shownCard()).toBe("");
  over("[data-skill-id='abc']");
  key("Escape");
  vi.advanceTimersByTime(2000);
  expect(shownCard()).toBe("");
  vi.useRealTimers();
});

// With the sidebar ending at 240, the left side must be at least 248: 700 - 14 - 320 = 366 fits,
// while 250 gives -84. On the right, 764 leaves 664, enough for 320; 1264 leaves 164, under the
// least 260, so the card lies over the picker at 250 + 12.
test.each([
  ["left of the picker", { left: 700, right: 1200 }, { left: 366, width: 320, isOverlay: false }],
  ["right of it", { left: 250, right: 750 }, { left: 764, width: 320, isOverlay: false }],
  ["over it", { left: 250, right: 1250 }, { left: 262, width: 320, isOverlay: true }],
])("a skill's card stands %s", (_, picker, box) => {
  expect(skillPreviewBox({ ...picker, top: 100 }, 240, [1440, 900])).toMatchObject(box);
});

test("categories come in their order, unknown ones last, and none that nobody has", async () => {
  const { skills } = await open();
  // 爆款涨粉 is pinned and comes before the fixed tabs 我的 and 精选; 影视短片 follows by the known order, and
  // 新类别 closes the row.
  const names = skillTabList(skills).map(({ label }) => label);
  expect(names).toEqual(["全部", "爆款涨粉", "我的", "精选", "影视短片", "新类别"]);
});

test("a described skill becomes a document that the library reads", async () => {
  // An empty description falls back to the name, and the steps are trimmed and rid of blank lines
  // before they are numbered.
  const document_ = skillDocument("精修", "", " 去背景 \n\n调色\n");
  expect(document_).toBe("---\nname: 精修\ndescription: 精修\n---\n\n# 精修\n\n精修\n\n1. 去背景\n2. 调色\n");
  expect(skillDocument("精修", "说明", "")).toContain("说明\n\n1. 按用户给出的素材与目标执行\n");

  const write = vi.fn(async () => ({ ok: true }));
  const replica = await open();
  Object.assign(window.kelvoDesktop!, { clipboard: { write } });
  press("[data-home-action='skill']");
  press("[data-skill-action='create']");
  const form = replica.modalRoot.querySelector("form")!;
  type("#modalRoot [name='name']", "  ");
  form.dispatchEvent(new Event("submit", { cancelable: true }));
  expect(replica.modalRoot.textContent).toContain("创建技能");
  type("#modalRoot [name='name']", "精修");
  // These steps lack the stray blanks of the first call, yet must come out as the same document.
  type("#modalRoot [name='steps']", "去背景\n调色");
  form.dispatchEvent(new Event("submit", { cancelable: true }));
  press("[data-copy-skill]");
  await vi.waitFor(() => expect(toast()).toBe("SKILL.md 已复制到剪贴板"));
  expect(write).toHaveBeenCalledWith({ text: document_ });
});
