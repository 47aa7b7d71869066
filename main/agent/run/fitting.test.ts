/*
 * Checks how a conversation is cut down to a character budget: old pictures and documents are
 * pruned first, then middle segments go, then tool results are shortened. Small builders make the
 * messages, and many expectations are exact sizes or openings, so they move with the caps and
 * suffixes in fitting.ts. The last table turns to how a stored history entry becomes a message.
 */
import { expect, test } from "vitest";
import type { ChatPart } from "../../../common/chat";
import { fitConversation, pruneOutsideRecentSegments, shrinkOldToolResults } from "./fitting";
import { conversationChars, messageText, normalizeMessageEntry } from "./messages";
import type { Message } from "./state";

const user = (content: Message["content"]): Message => ({ role: "user", content });
const model = (content: string): Message => ({ role: "assistant", content });
const result = (text: string, tool = "look") => user(`[tool:${tool}] ${text}`);
const picture = (count = 1): ChatPart[] =>
  Array.from({ length: count }, () => ({
    type: "image_url",
    image_url: { url: `data:image/png;base64,${"A".repeat(5000)}` },
  }));
/**
 * The tool mark makes these pictures count against the room for tool results, not the room for the
 * user's own.
 */
const seen = (count = 1) => user([{ type: "text", text: "[tool:canvas_get_node] 猫" }, ...picture(count)]);
const imagesIn = (message: Message | undefined) =>
  Array.isArray(message?.content) ? message.content.filter(({ type }) => type === "image_url").length : 0;
/**
 * Four characters are enough to tell messages apart: "问题 1" is just that long, and a long answer
 * shows as "答答答答".
 */
const starts = (list: Message[]) => list.map((message) => messageText(message).slice(0, 4));

/** Each a question with a long answer. */
const talk = (count: number, chars = 5000) =>
  Array.from({ length: count }, (_, index) => [user(`问题 ${index + 1}`), model("答".repeat(chars))]).flat();

test("whole segments go from the middle; the beginning, the end and the task stay", () => {
  // Six segments of 5,004 characters make 30,024. The first and the newest four stay, so question
  // 2 goes together with its answer.
  const fitted = fitConversation(talk(6), 28_000);
  expect(starts(fitted).filter((text) => text.startsWith("问题"))).toEqual(
    [1, 3, 4, 5, 6].map((n) => `问题 ${n}`),
  );
  expect(messageText(fitted[0]!)).toContain("已省略中间 1 段");

  const list = talk(8);
  list[4] = user([{ type: "text", text: "画一只猫" }, ...picture()]);
  list[6] = user("换成黑猫");
  // Segments 2 to 4 lie in the middle. Of these only the two task messages stay, without their
  // answers, and the picture survives because pruning treats a task like the first message.
  const kept = fitConversation(list, 28_000, { tasks: ["画一只猫", "换成黑猫"] });
  expect(starts(kept)).toEqual(["问题 1", "答答答答", "画一只猫", "换成黑猫", ...starts(list.slice(8))]);
  expect(imagesIn(kept[2])).toBe(1);
});

test("what fits is sent as it is, but not to a model that found it too long", () => {
  const list = talk(4, 10);
  expect(fitConversation(list, 60_000)).toEqual(list);
  // A budget of zero means no limit, and the very same list comes back.
  expect(fitConversation(list, 0)).toBe(list);
  // Aggressive fitting keeps the first segment and the newest two, so the second goes although
  // everything would fit.
  expect(starts(fitConversation(list, 60_000, { aggressive: true }))[2]).toBe("问题 3");
  // A long system prompt still leaves the conversation its least.
  expect(fitConversation(talk(2, 7000), 60_000, { systemChars: 50_000 })).toEqual(talk(2, 7000));
});

test("a batch that has just arrived is not shortened before all else", () => {
  const old = result("旧".repeat(3000));
  const batch = Array.from({ length: 7 }, () => result("新".repeat(3000)));
  const list = [user("画一只猫"), model("{}"), old, model("{}"), ...batch];
  const shrunk = shrinkOldToolResults(list, 10_000);
  // The spared batch alone holds over 21,000 characters, so the old result falls through both caps
  // to 600: 12 for the mark and 588 of text.
  expect(messageText(shrunk[2]!)).toMatch(/^\[tool:look\] 旧{588}…（已压缩）$/);
  expect(shrunk.slice(4)).toEqual(batch);
  // With nothing spared, eight results at the first cap of 1,200 come to about 9,650.
  const all = shrinkOldToolResults(list, 10_000, { shrinkLatestTool: true });
  expect(conversationChars(all)).toBeLessThanOrEqual(10_000);
  expect(list[2]).toBe(old);
});

test("the papers that a model works by stay whole, older ones do not", () => {
  const paper = (chars: number) => result("文".repeat(chars), "read_skill_file");
  const failed = result(`{"ok": false, "error": "${"x".repeat(3000)}"}`, "read_skill_file");
  const papers = Array.from({ length: 7 }, () => [model("{}"), paper(20_000)]).flat();
  const list = [user("写剧本"), ...papers, model("{}"), failed, model("{}"), paper(30_000), ...talk(1, 10)];
  const fitted = fitConversation(list, 60_000);
  const sizes = fitted.filter((message) => messageText(message).startsWith("[tool:")).map(conversationSize);
  const whole = 20_000 + "[tool:read_skill_file] ".length;
  const summary = 320 + "…（较早阶段文档已自动摘要省略）".length;
  const cut = 600 + "…（已压缩）".length;
  // The 30,000 paper is the newest of the six documents kept, so papers 3 to 7 stay whole and the
  // first two become summaries. It is itself over the limit of 28,000 and is cut; the failed read
  // does not count as a document. The whole papers alone exceed the budget, which gives way to
  // them.
  expect(sizes).toEqual([summary, summary, whole, whole, whole, whole, whole, cut, cut]);
});
const conversationSize = (message: Message) => conversationChars([message]);

test("old pictures go, newest first kept; the last result keeps all of its own", () => {
  const list = [user([{ type: "text", text: "照这张画" }, ...picture()]), ...Array(5).fill(seen())];
  // Room for four is spent from the newest back, so the oldest tool result loses its picture. The
  // first message takes no room.
  expect(pruneOutsideRecentSegments(list).map(imagesIn)).toEqual([1, 0, 1, 1, 1, 1]);
  expect(messageText(pruneOutsideRecentSegments(list)[1]!)).toContain("[较早工具图片已省略");
  // Nine pictures bring the room from 4 to -5, which leaves none for the result before.
  expect(pruneOutsideRecentSegments([user("看"), seen(), seen(9)]).map(imagesIn)).toEqual([0, 0, 9]);
  expect(conversationChars([seen()])).toBeLessThan(1300);
});

// Blank words with pictures get a standing sentence, and four of the six pictures go along. Null
// means that the entry has no place in the history.
test.each<[string, any, any]>([
  [
    "pictures without words",
    {
      role: "user",
      content: " ",
      attachments: Array(6).fill({ kind: "image", src: "https://a/b.png" }),
    },
    {
      role: "user",
      content: [
        { type: "text", text: "请查看这些附件。" },
        ...Array(4).fill({ type: "image_url", image_url: { url: "https://a/b.png" } }),
      ],
    },
  ],
  ["a blank answer", { role: "assistant", content: " " }, null],
  ["a program's message", { role: "system", content: "x" }, null],
  [
    "a local picture",
    { role: "user", content: "看", attachments: [{ kind: "image", src: "kelvo-media://a" }] },
    user("看"),
  ],
  [
    "a long text",
    { role: "user", content: "猫".repeat(6001), id: 1 },
    user(`${"猫".repeat(6000)}…（已截断）`),
  ],
])("history: %s", (_, entry, expected) => {
  expect(normalizeMessageEntry(entry)).toEqual(expected);
});
