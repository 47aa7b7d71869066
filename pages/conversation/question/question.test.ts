// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { press } from "../../../tests/support/page";
import { formatChoiceCountdown } from "../choice/countdown";
import { list, openQuestion, option, settled, toast } from "../pane.fixture";

/** A question as it stands in the conversation. */
async function ask(card: Parameters<typeof openQuestion>[0]) {
  const pane = await openQuestion(card);
  // Pressed only if the page shows such a control; the `?.` covers questions without one.
  document.querySelector<HTMLElement>("[data-choice-collapse]")?.click();
  return pane;
}
const texts = (selector: string) =>
  [...list().querySelectorAll(selector)].map((element) => element.textContent);
/**
 * The page makes up the run's id, so any string will do.
 */
const answer = (value: string) => ({ id: "q-1", runId: expect.any(String), answer: value });

test("options with something to read are numbered rows, the others buttons; one press answers once", async () => {
  const { answerQuestion, replica, page } = await ask({
    options: [
      option("01 家庭伦理", "<b>吵</b>", { badge: "推荐" }),
      option("✦ 古装宫斗", "", { fields: [{ label: "主角", value: "宫女" }, { label: "空" }] }),
      option("换一批", "再来三个"),
    ],
  });
  // The numbers are the card's own: the "01" and "✦" that began the labels are gone from the
  // names. The `<b>` shows as text because descriptions are escaped, and the field without a value
  // is dropped.
  expect(texts(".choice-option")).toEqual(["01家庭伦理推荐<b>吵</b>", "02古装宫斗主角 宫女"]);
  expect(texts(".chat-question-actions button")).toEqual(["换一批"]);
  press("#chatMessages .choice-option");
  // The first press has set `submitting` before its first await, so this one is turned away
  // although no reply has come yet.
  press("#chatMessages .choice-option");
  await settled();
  // What is sent is the full label, with the "01" that the row does not repeat.
  expect(answerQuestion.mock.calls).toEqual([[answer("01 家庭伦理")]]);
  expect(texts(".chat-question")).toEqual(["已回答：01 家庭伦理"]);
  expect(replica.state.pendingQuestions).toEqual({});
  expect(texts(".chat-status-text")).toEqual(["收到你的答复，继续处理…"]);
  expect(page.flushSaveFor).toHaveBeenCalledWith("甲", "chat");
});

test("an answer that did not arrive can be given again, and nothing typed is lost", async () => {
  const { answerQuestion, replica } = await ask({});
  const field = () => list().querySelector<HTMLInputElement>(".chat-question-custom input")!;
  const send = () => field().form!.dispatchEvent(new Event("submit", { bubbles: true, cancelable: true }));
  // The field is still empty, so nothing may be sent.
  send();
  expect(answerQuestion).not.toHaveBeenCalled();
  field().value = " 一分钟 ";
  field().dispatchEvent(new Event("input", { bubbles: true }));
  // Draws a new field; what was typed must come back from the draft, spaces included, and is
  // trimmed only on sending.
  replica.renderChatSession!();
  answerQuestion.mockRejectedValueOnce(new Error("连接断开"));
  send();
  await settled();
  expect(toast()).toBe("答复未送达，请再点一次");
  // The field has the keyboard when the answer goes through and the card is replaced; the focus
  // must then move to the composer.
  field().focus();
  send();
  await settled();
  expect(document.activeElement!.id).toBe("chatInput");
  expect(answerQuestion.mock.calls.at(-1)).toEqual([answer("一分钟")]);
  expect(texts(".chat-question-answer")).toEqual(["已回答：一分钟"]);
});

test("what is written in the composer answers the question that waits", async () => {
  const { answerQuestion, replica, runs } = await ask({});
  expect(await replica.sendChatMessage!("半分钟")).toBe(true);
  expect(answerQuestion.mock.calls).toEqual([[answer("半分钟")]]);
  // The question is closed but its run goes on: words no longer count as an answer, and a further
  // message waits in the queue instead of starting a second run.
  expect([replica.takesWords!(), await replica.sendChatMessage!("再来一个"), runs.length]).toEqual([
    false,
    "queued",
    1,
  ]);
});

test("a photo answers it, with words or without", async () => {
  const { answerQuestion, replica, run, runs } = await ask({});
  const photo = { id: "file-a", kind: "image", title: "杯子.png", src: "https://a.example/cup.png" };
  replica.addChatMention(photo, "chat");
  // The first try is refused, so the photo has to stay in the composer for the second. That one
  // has no words, and the photo's title stands in as the answer.
  answerQuestion.mockResolvedValueOnce({ ok: false });
  expect(await replica.sendChatMessage!("就是它")).toBe(false);
  expect(await replica.sendChatMessage!("")).toBe(true);
  const sent = answerQuestion.mock.calls.map(([given]: any[]) => given.answer);
  expect(sent).toMatchObject([
    { answer: "就是它", attachments: [photo] },
    { answer: "杯子.png", attachments: [photo] },
  ]);
  expect(texts(".chat-question .chip")).toEqual(["杯子.png"]);
  expect(replica.state.chatMentions).toEqual([]);
  // Ended first, so that the next message starts a run whose request carries the history.
  await run.end();
  void replica.sendChatMessage!("再来一张");
  await settled();
  expect(runs[1].request.history).toMatchObject([{}, { answer: "杯子.png", attachments: [photo] }, {}]);
});

test("an answer brings what was pressed for it, and the next message does not press it again", async () => {
  const { answerQuestion, page, replica, run, runs } = await ask({});
  const pressed = ["cat"];
  // The canvas goes on reporting the same press. It is stored with the answered question, so the
  // next request finds it already told and leaves its own `pressed` undefined.
  page.selection = () => ({ pressed });
  await replica.sendChatMessage!("这张");
  expect(answerQuestion.mock.calls).toMatchObject([[{ answer: { answer: "这张", pressed } }]]);
  await run.end();
  void replica.sendChatMessage!("再亮一点");
  await settled();
  const { request } = runs[1];
  expect([request.pressed, request.history!.map((entry) => entry.pressed)]).toEqual([
    undefined,
    [[], pressed, undefined],
  ]);
});

test("a slider answers with its value and unit, within its bounds", async () => {
  const slider = {
    min: 4,
    max: 120,
    step: 1,
    value: 0,
    unit: "s",
    presets: [{ label: "一分半", value: 90 }],
  };
  const { answerQuestion, replica } = await ask({ slider });
  // The value 0 lies below the minimum and is raised to 4.
  expect(texts("[data-choice-slider-readout]")).toEqual(["4s"]);
  press("[data-choice-slider-preset]");
  // The preset's 90 has to outlive the redraw; the button then shows it also as 1 minute 30
  // seconds.
  replica.renderChatSession!();
  expect(texts("[data-choice-slider-confirm]")).toEqual(["确定使用 90s（1 分 30 秒） →"]);
  const range = list().querySelector<HTMLInputElement>("input[type='range']")!;
  range.value = "12";
  range.dispatchEvent(new Event("input", { bubbles: true }));
  press("[data-choice-slider-confirm]");
  await settled();
  expect(answerQuestion.mock.calls).toEqual([[answer("12s")]]);
});

test("an answer that came too late does not hide what the run went on with", async () => {
  const { answerQuestion, run } = await ask({ options: [option("A"), option("B")] });
  // The choice made for the user arrives while the press on A is still under way. The reply is
  // `ok` but `early`, so `submitAgentQuestion` leaves the entry alone and B stands.
  answerQuestion.mockImplementationOnce(async () => {
    run.tell({ type: "agent:question_auto_selected", id: "q-1", answer: "B", displayLabel: "B" });
    return { ok: true, early: true };
  });
  press("#chatMessages .chat-question-actions button");
  await settled();
  expect(texts(".chat-question")).toEqual(["已自动选择（推荐）：B"]);
});

// At 60 the text still counts in seconds, at 61 it has minutes with padded seconds. A label of
// nine characters is cut to eight and an ellipsis; an empty one gives the general wording.
test.each([
  [61, false, "", "1分01秒 后自动选推荐项"],
  [60, false, "采纳第一套方案吧好", "60s 后自动选「采纳第一套方案吧…」"],
  [170, true, "甲", "操作中 · 2分50秒后自动选「甲」"],
  [-1, false, "甲", "即将自动选「甲」"],
])("%i seconds before the runtime chooses", (seconds, extended, label, text) => {
  // The 50 ms taken off leave 60.95 of 61 seconds, which must still read as 61, so the text may
  // not round down.
  expect(formatChoiceCountdown(Date.now() + seconds * 1000 - 50, extended, label)).toBe(text);
});
