import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWaits } from "./waits";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function waitsFor({ watched = true } = {}) {
  const events: any[] = [];
  const notices: any[] = [];
  let flashing = false;
  const waits = createWaits({
    emit: (event) => events.push(event),
    log: () => undefined,
    desk: {
      watched: () => watched,
      flash: (on) => void (flashing = on),
      notify(notice) {
        // The object returned is the one recorded, so a notice closed later shows as `open: false`
        // in `notices`.
        const shown = { ...notice, open: true, close: () => void (shown.open = false) };
        notices.push(shown);
        return shown;
      },
    },
  });
  return { ...waits, events, notices, flashing: () => flashing };
}

const call = (id: string, runId = "run-1") => ({
  id,
  runId,
  tool: "submit_video_node",
  title: "提交视频",
  args: {},
  editableFields: ["prompt"],
  sideEffect: "cost",
  credits: 8,
});
/**
 * The line break in the text and the five options are there for the notification, which must fold
 * the one and cut the other to three.
 */
const question = (fields: object = {}) => ({
  id: "q-1",
  runId: "run-1",
  skillId: "",
  header: "选方向",
  question: "选 哪个\n方向？",
  options: ["甲", "乙", "丙", "丁", "戊"].map((label) => ({ id: label, label, description: "" })),
  multiple: false,
  allowCustom: true,
  ...fields,
});

test("an approval that nobody gives lets nothing run, and a late one approves nothing", async () => {
  const { askConfirm, answerConfirm, events } = waitsFor();
  // Not awaited here: the call runs as far as opening its wait at once, so the timer exists before
  // the clock moves.
  const answer = askConfirm(call("call-1-1"));
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await answer).toBeNull();
  expect(events).toMatchObject([{ type: "agent:confirm_timeout", id: "call-1-1", defaultApproved: false }]);
  // The ended wait's key is remembered, so this yes counts as late and is not stored. Otherwise
  // the next call under the same id would find it and run unasked.
  expect(answerConfirm({ id: "call-1-1", runId: "run-1", approve: true }).approved).toBe(false);

  // The continued run takes the step again, under the same id.
  const again = askConfirm(call("call-1-1"));
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await again).toBeNull();
});

test("an approval that comes before the run waits is used, by its own run only", async () => {
  const { askConfirm, answerConfirm, notices } = waitsFor({ watched: false });
  expect(answerConfirm({ id: "call-1-1", runId: "run-1", approve: true })).toMatchObject({ early: true });
  const other = askConfirm(call("call-1-1", "run-2"));
  expect(await askConfirm(call("call-1-1"))).toBe(true);
  answerConfirm({ id: "call-1-1", runId: "run-2", approve: false });
  expect(await other).toBe(false);
  // Well past the 150 ms after which an unwatched window would notify; both calls were settled
  // before that.
  await vi.advanceTimersByTimeAsync(1000);
  expect(notices).toEqual([]);
});

test("an answer without a run reaches a call only when no other has its id", async () => {
  const { askConfirm, answerConfirm, release } = waitsFor();
  const both = [askConfirm(call("call-1-1")), askConfirm(call("call-1-1", "run-2"))];
  // Two open waits share the id, so neither is chosen and the answer is kept under the bare id,
  // which no call with a run looks up.
  expect(answerConfirm({ id: "call-1-1", approve: true })).toMatchObject({ early: true });
  release("run-2");
  expect(await both[1]).toBe(false);
  expect(answerConfirm({ id: "call-1-1", approve: true, args: { prompt: "猫" } })).toEqual({
    ok: true,
    approved: true,
  });
  expect(await both[0]).toEqual({ approve: true, args: { prompt: "猫" } });
});

test("only a user who looks elsewhere is notified of a confirmation", async () => {
  for (const watched of [true, false]) {
    const { askConfirm, release, notices, flashing } = waitsFor({ watched });
    void askConfirm(call("call-1-1"));
    await vi.advanceTimersByTimeAsync(150);
    expect([notices.length, flashing()]).toEqual(watched ? [0, false] : [1, true]);
    release();
    expect([notices[0]?.open ?? false, flashing()]).toEqual([false, false]);
  }
});

test("a question waits ten minutes; one of a guided skill answers itself after thirty idle seconds", async () => {
  const { askQuestion, extendWait, events, notices } = waitsFor();
  const open = askQuestion(question());
  expect(notices[0]).toMatchObject({
    title: "Kelvo Design · 选方向",
    body: "选 哪个 方向？\n选项：甲 / 乙 / 丙 等 5 项（等待你的选择，点击通知切回窗口）",
  });
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await open).toBeNull();
  expect(events.at(-1)).toMatchObject({ type: "agent:question_timeout", id: "q-1" });

  const guided = askQuestion(question({ id: "q-2", skillId: "daihuo-shipin" }));
  expect(events.at(-1)).toMatchObject({ type: "agent:question_deadline", autoSelectLabel: "甲" });
  await vi.advanceTimersByTimeAsync(25_000);
  // Only the table of confirmations is asked, and it is empty; the question keeps its old
  // deadline.
  expect(extendWait({ kind: "confirm" }).extended).toBe(0);
  expect(extendWait({})).toEqual({
    ok: true,
    extended: 1,
    timeoutMs: 180_000,
    deadline: Date.now() + 180_000,
  });
  // 204 seconds after the question was asked, long past its first deadline: the extension replaced
  // the old timer, and counts from the moment it was given.
  await vi.advanceTimersByTimeAsync(179_000);
  expect(events.at(-1).type).toBe("agent:question_deadline");
  await vi.advanceTimersByTimeAsync(1000);
  expect(await guided).toBe("甲");
  expect(events.at(-1)).toMatchObject({ type: "agent:question_auto_selected", answer: "甲" });
});
