/*
 * Runs askUserQuestion on a run from the fixture, with askQuestion replaced by a stub, and checks
 * what an answer leaves behind: messages, attachments, recorded questions and events. The
 * fixture's conversation begins with one message, so the tests look past it or expect it to stand
 * alone.
 */
import { expect, test, vi } from "vitest";
import type { QuestionCard } from "../../../common/records/agent";
import { answersIn, askUserQuestion } from "./questions";
import { testRun } from "./state.fixture";

const card: QuestionCard = {
  header: "时长",
  question: "做多长？",
  options: [],
  multiple: false,
  allowCustom: true,
};

test("the answer joins the conversation as one, and the wait is not the run's time", async () => {
  const askQuestion = async () => {
    await new Promise((resolve) => setTimeout(resolve, 30));
    return { selected: ["15秒", "竖屏"] };
  };
  const run = testRun({ input: { askQuestion } });
  expect(await askUserQuestion(run, card)).toEqual(["15秒", "竖屏"]);
  expect(run.conversation.slice(1)).toEqual([
    { role: "assistant", content: JSON.stringify({ kind: "question", ...card }) },
    {
      role: "user",
      content:
        '[question_answer] ["15秒","竖屏"]\n（这是用户对你上一条提问的回答，不是新任务。请继续执行。）',
    },
  ]);
  // The stub waits 30 ms; the bound is a little lower, since a timer and Date.now need not agree
  // to the millisecond.
  expect(run.state.pausedMs).toBeGreaterThanOrEqual(25);
});

test("a photo that comes with the answer is there like one of the first message", async () => {
  const cup = { id: "file-a", kind: "image", title: "杯子.png", src: "https://a.example/cup.png" };
  const askQuestion = async () => ({ answer: "杯子.png", attachments: [cup] });
  // The stubbed imageFor gives the address back unchanged, so the picture part can be compared
  // with cup.src.
  const run = testRun({ input: { askQuestion }, services: { imageFor: async (address) => address } });
  expect(await askUserQuestion(run, card)).toBe("杯子.png");
  expect(run.context.attachments).toEqual([cup]);
  expect(run.conversation.at(-1)!.content).toEqual([
    { type: "text", text: expect.stringMatching(/^\[question_answer\] 杯子[\s\S]*node_id 写 file-a/) },
    { type: "image_url", image_url: { url: cup.src } },
  ]);
});

test("这张 as an answer is the picture that was pressed for it", async () => {
  const nodes = ["狗", "猫"].map((title) => ({ id: title, type: "image", title }));
  const canvas = { call: async () => ({ ok: true, data: { nodes }, error: "" }) };
  // 狗 was pressed with the message, 猫 with the answer; the told text has to end with 猫.
  const run = testRun({
    input: { askQuestion: async () => ({ answer: "这张", pressed: ["猫"] }), pressed: ["狗"] },
    services: { canvas },
  });
  expect(await askUserQuestion(run, card)).toBe("这张");
  // The canvas line must not come back as part of the answer: answersIn cuts at the note that
  // stands before it.
  expect(answersIn(run.conversation)).toEqual([{ question: { kind: "question", ...card }, answer: "这张" }]);
  expect(run.conversation.at(-1)!.content).toMatch(
    /^\[question_answer\] 这张\n[\s\S]*选中：图片「猫」（画布节点 猫）$/,
  );
});

test("nobody answers: the run hears so in time, and the model is told nothing", async () => {
  vi.useFakeTimers();
  // This promise never settles, so only the time limit can end the wait; the ten faked minutes
  // have to outlast questionTimeoutMs.
  const run = testRun({ input: { askQuestion: () => new Promise(() => undefined) } });
  const answer = askUserQuestion(run, card);
  await vi.advanceTimersByTimeAsync(600_000);
  vi.useRealTimers();
  expect(await answer).toBeNull();
  expect(run.state.questions).toMatchObject([{ question: "做多长？", answer: null }]);
  expect(run.events.at(-1)).toMatchObject({ type: "agent:question_answered", answer: null });
  expect(run.conversation).toHaveLength(1);
});
