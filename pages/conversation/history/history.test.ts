// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { list, openPane, settled } from "../pane.fixture";
import { compactToolPayloadForUi, MAX_PERSISTED_CHAT_ITEMS, sanitizeChatEntry, savedEntries } from "./saved";

test("an entry is saved with nothing in progress and nothing that would bloat the project", () => {
  // The picture's inline address fits neither accepted scheme and its poster is empty, so both are
  // dropped; its text is never copied.
  const picture = { id: "a", kind: "image", src: "data:image/png;base64,AAAA", text: "长文", poster: "" };
  // The spaces around this address are trimmed before it is tested and stored, which is why the
  // expected src has none.
  const stored = { ...picture, id: "b", src: " kelvo-media://media/a.png " };
  // Each pair is an entry and the fields it must be saved with; null means that the entry is
  // dropped altogether.
  const cases: [any, any][] = [
    [{ kind: "thinking", steps: [null, "x"] }, null],
    [
      { kind: "reasoning", text: "想", streaming: true },
      { text: "想", streaming: false },
    ],
    [{ kind: "reasoning", text: " " }, null],
    [{ role: "system", content: "x" }, null],
    [{ kind: "tool", id: "1", status: "waiting", args: { a: "x".repeat(601) } }, { status: "interrupted" }],
    [{ kind: "tool", id: "1" }, { status: "done" }],
    [
      { kind: "subtask", status: "running" },
      { status: "interrupted", steps: [] },
    ],
    [
      { kind: "question", allowCustom: false, options: [{ label: "甲" }], submitting: true },
      { allowCustom: false, options: [{ label: "甲" }], answered: false },
    ],
    [
      { role: "assistant", content: 5, nextStage: "5", failed: false, resumedAt: 1 },
      { role: "assistant", content: "", nextStage: 5 },
    ],
    [
      { role: "user", content: "看", mentions: [picture, stored, null], attachments: ["x"] },
      { mentions: [{ id: "a" }, { id: "b", src: "kelvo-media://media/a.png" }] },
    ],
  ];
  for (const [entry, saved] of cases) {
    if (saved) expect(sanitizeChatEntry(entry)).toMatchObject(saved);
    else expect(sanitizeChatEntry(entry)).toBeNull();
  }
  // toMatchObject passes over extra fields, so what must be absent is looked for in the serialized
  // results. A false flag such as failed counts too: only truthy ones are copied.
  const texts = JSON.stringify(cases.map(([entry]) => sanitizeChatEntry(entry)));
  expect(texts).not.toMatch(/base64|长文|submitting|resumedAt|"failed"/);
});

// Values of the wrong type stand where text is drawn. A record becomes its JSON, so the error {
// code: 1 } is kept as the text {"code":1}.
test.each<[any]>([
  [{ kind: "tool", title: {}, error: { code: 1 }, userOpened: true }],
  [{ kind: "subtask", brief: 5, result: { summary: 5, filesChanged: [null] } }],
  [{ kind: "reasoning", content: "想", text: 5 }],
  [{ role: "assistant", content: "好", canResume: true, resumeRunId: 7, meta: {}, model: 5 }],
])("one odd entry does not hide the conversation: %j", async (entry) => {
  const { replica } = await openPane();
  // The odd entry goes first, so a failure while drawing it would also keep the later message from
  // appearing.
  replica.restoreChatSession!("甲", [entry, { role: "user", content: "后来" }]);
  replica.renderChatSession!();
  expect(list().textContent).toContain("后来");
});

test("long tool payloads are folded, and say so", () => {
  const text = "x".repeat(421);
  const folded: any = compactToolPayloadForUi({
    text,
    short: text.slice(1),
    list: Array(25).fill(1),
    in: { text },
  });
  expect(folded.text).toBe(`${"x".repeat(420)}…（共 421 字，界面已摘要折叠）`);
  // Exactly 420 characters is still within the limit; folding starts at 421.
  expect(folded.short).toHaveLength(420);
  // The first 20 items are kept and a note with the full count follows, so the last two are item
  // 20 and the note.
  expect(folded.list.slice(-2)).toEqual([1, "…（共 25 项）"]);
  // A record inside the payload gets the smaller limit of 240 for its strings, while strings
  // directly in the outer record keep 420.
  expect(folded.in.text).toBe(`${"x".repeat(240)}…（共 421 字，界面已摘要折叠）`);
});

test("a stored conversation comes before what has been said since, which goes on", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("继续");
  await settled();
  const stored = [
    { role: "user", content: "继续" },
    { role: "assistant", content: "好的" },
  ];
  // The name is trimmed before the lookup. The stored part ends with 好的 and the live one starts
  // with 继续, so nothing overlaps and both stored entries go in front.
  replica.restoreChatSession!(" 甲 ", stored);
  // An empty name returns before any session is touched.
  replica.restoreChatSession!("", stored);
  // Restoring adds to the front of the same array, so the run that began earlier still writes its
  // reply into the conversation.
  await runs[0].end({ reply: "做完了" });
  const texts = () => replica.exportChatHistory!("甲").map((entry: any) => entry.content);
  expect(texts()).toEqual(["继续", "好的", "继续", "做完了"]);
  // Read again after it was saved.
  replica.restoreChatSession!("甲", replica.exportChatHistory!("甲"));
  // Now all four stored entries equal the live ones, the overlap is 4, and nothing is added twice.
  expect(texts()).toEqual(["继续", "好的", "继续", "做完了"]);

  // The run that asked is gone after a restore, so an open question comes back as answered.
  replica.restoreChatSession!("丙", [{ kind: "question", id: "q", question: "哪种？" }]);
  expect(replica.exportChatHistory!("丙")).toMatchObject([{ answered: true }]);

  const many = Array.from({ length: MAX_PERSISTED_CHAT_ITEMS + 5 }, (_, index) => `${index}`);
  replica.restoreChatSession!(
    "乙",
    many.map((content) => ({ role: "user", content })),
  );
  // No user message counts as work, so the first pass removes nothing and the final slice cuts the
  // five oldest.
  expect(replica.exportChatHistory!("乙").map((entry: any) => entry.content)).toEqual(many.slice(5));
});

test("a full conversation gives up its oldest cards of work before a word that was said", () => {
  const said = { role: "user", content: "最初的约定：主角叫阿竹" };
  const work = Array.from({ length: MAX_PERSISTED_CHAT_ITEMS }, (_, index) => ({
    kind: "tool",
    tool: `${index}`,
  }));
  // 3002 entries are 2 too many. Walking from the oldest, the filter passes over the first message
  // and drops tools 0 and 1, so tool 2 comes second.
  const kept = savedEntries([said, ...work, said]);
  expect(kept).toHaveLength(MAX_PERSISTED_CHAT_ITEMS);
  expect([kept[0], kept[1], kept.at(-1)]).toMatchObject([said, { tool: "2" }, said]);
});

test("a run whose project gets a new name goes on under that name", async () => {
  const { replica, page, runs } = await openPane();
  const { state } = replica;
  void replica.sendChatMessage!("一");
  await settled();
  // The same run and the same conversation array move to the new key while the run is still going;
  // nothing is copied.
  for (const map of [state.runs, state.chatSessions] as Record<string, any>[]) {
    map["乙"] = map["甲"];
    delete map["甲"];
  }
  page.name = "乙";
  await runs[0].end({ reply: "做完了" });
  expect(list().textContent).toContain("做完了");
  // Looking up a conversation creates an empty one for an unknown name, so a write under the old
  // name would show here as a second key.
  expect(Object.keys(state.chatSessions)).toEqual(["乙"]);
  expect(state.runs).toEqual({});
});

test("a cleared conversation stops its run and hears no more of it", async () => {
  const { replica, runs, cancelAgent } = await openPane({ mirabo: {} });
  void replica.sendChatMessage!("一");
  await settled();
  await replica.sendChatMessage!("二");
  replica.clearChatSession!();
  // Comparing the whole call list also proves that the run was cancelled just once.
  expect(cancelAgent.mock.calls).toEqual([[{ runId: runs[0].request.runId, forget: true }]]);
  runs[0].tell({ type: "agent:delta", id: "m", text: "迟到" });
  await runs[0].end({ reply: "迟到" });
  // The single run shows that the second message, sent while the first was being worked on, did
  // not start its own after the clearing.
  expect([list().textContent, replica.exportChatHistory!("甲"), runs.length]).toEqual(["", [], 1]);
});

test("a model's reasoning is there again after a restore", async () => {
  const { replica, runs } = await openPane();
  void replica.sendChatMessage!("一");
  await settled();
  runs[0].tell({ type: "agent:reasoning", id: "m", text: "先想一想" });
  await runs[0].end({ reply: "好" });
  // The round trip through JSON leaves only what a document can hold and shares no objects with
  // the first pane.
  const saved = JSON.parse(JSON.stringify(replica.exportChatHistory!("甲")));
  const again = await openPane();
  again.replica.restoreChatSession!("甲", saved);
  again.replica.renderChatSession!("甲");
  expect(list().textContent).toContain("思考过程");
  // A reasoning entry is saved without its content field, so the thought is stored once, under
  // text.
  expect(JSON.stringify(saved).match(/先想一想/g)).toHaveLength(1);
});
