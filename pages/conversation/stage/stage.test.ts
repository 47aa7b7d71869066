// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { key, press, type } from "../../../tests/support/page";
import { anna, signedIn } from "../../shell/account/account.fixture";
import { openPane, openQuestion, option, settled, summary, toast } from "../pane.fixture";

const DRAMA = "duanju-poxi";
/**
 * Looked up at each call, so that no test holds on to an element of an earlier page.
 */
const area = () => document.querySelector<HTMLElement>("#chatSuggestion")!;
const badge = () => area().querySelector(".choice-countdown")?.textContent;
/**
 * The async form also lets promise callbacks run between timers, which a plain advance would leave
 * pending.
 */
const waited = (ms: number) => vi.advanceTimersByTimeAsync(ms);
afterEach(() => void vi.useRealTimers());

/**
 * How a run ends at a pause; tests spread it and change only what matters to them.
 */
const PAUSED = {
  stopReason: "stage_pause",
  isStagePause: true,
  resumable: true,
  checkpointId: "run-1",
  nextStage: 4,
  stageLabel: "阶段 2：生成三类图片资产",
} as const;

/** A drama whose storyboard is done. */
async function pause(canvas: Record<string, any> = {}, waitsForWord = false) {
  const syncDramaCard = vi.fn(async () => {});
  const pane = await openPane({ canvas: { syncDramaCard, ...canvas } });
  void pane.replica.sendChatMessage!("拍一条短剧", { skillId: DRAMA });
  await settled();
  // The clock is faked before the run ends, so the countdown started by that end obeys `waited`.
  vi.useFakeTimers();
  // Not awaited at once: a timer inside the ending would stand still until `waited` moves the
  // clock.
  const ended = pane.runs[0].end({ ...PAUSED, waitsForWord });
  await waited(10);
  await ended;
  return { ...pane, syncDramaCard };
}

test("a finished stage goes on by itself once, and tells where", async () => {
  const { page, runs, syncDramaCard } = await pause();
  expect(area().querySelector(".choice-head strong")!.textContent).toBe(
    "阶段 1 完成：立项 / 大纲 / 逐镜分镜已就绪",
  );
  expect(area().querySelector("[data-stage-resume] strong")!.textContent).toBe(
    "继续阶段 2：生成三类图片资产",
  );
  expect(badge()).toBe("30s 后自动继续");
  // An open decision has a card of height 250; once it is taken, the card is synced again with 130
  // and a last argument of false.
  const card = { id: "stage-4", runId: "run-1", nextStage: 4, height: 250 };
  expect(syncDramaCard).toHaveBeenLastCalledWith("甲", expect.objectContaining(card), true);
  // The countdown belongs to its project, so it must run out for 甲 even while 乙 is shown.
  page.setProject("乙");
  // One second more than the 30 of the badge, so the countdown has surely run out.
  await waited(31_000);
  expect(toast()).toBe("「甲」30 秒无人操作，已自动继续下一阶段");
  expect(runs.map(({ request }) => request.resumeRunId)).toEqual([undefined, "run-1"]);
  expect(syncDramaCard).toHaveBeenLastCalledWith("甲", expect.objectContaining({ height: 130 }), false);
});

test("after a change that was typed without the drama's skill, it still goes on by itself, and from its card", async () => {
  const { runs, replica, syncDramaCard } = await pause();
  void replica.sendChatMessage!("第二镜改成雨夜", { skillId: "" });
  await waited(10);
  // The message carried an empty skill; here it is the run's end that names the drama, and the
  // card must still be synced.
  const ended = runs[1].end({ ...PAUSED, checkpointId: "run-2", skillId: DRAMA });
  await waited(10);
  await ended;
  expect(syncDramaCard).toHaveBeenLastCalledWith("甲", expect.objectContaining({ runId: "run-2" }), true);
  expect(badge()).toBe("30s 后自动继续");
  await waited(31_000);
  // Resumed from the newest checkpoint, not from the `run-1` of the first pause.
  expect(runs[2]?.request.resumeRunId).toBe("run-2");
});

test("a stage that has ended while no page was there waits for its user", async () => {
  // Stands for a run that ended with no page open, handed over when the session is restored.
  const missedRuns = async () => [summary({ ...PAUSED, runId: "run-1", skillId: DRAMA })];
  const { replica, runs } = await openPane({ mirabo: { missedRuns } });
  vi.useFakeTimers();
  replica.restoreChatSession!("甲", []);
  // Past the usual 30 s, so a countdown started by the restore would show up as a run.
  await waited(40_000);
  expect([area().hidden, badge(), runs.length]).toEqual([false, undefined, 0]);
});

test("who is at work has more time, and who types decides alone", async () => {
  const { runs, page } = await pause();
  // A press anywhere in the document counts as being at work and lengthens the wait.
  document.dispatchEvent(new Event("pointerdown"));
  await waited(1250);
  // Three minutes less the second or so that has passed reads 2分59秒.
  expect(badge()).toBe("操作中 · 2分59秒后自动继续");
  type("#chatInput", "第二镜");
  expect(area().hidden).toBe(true);
  // Longer than both the 30 s and the three minutes; with text in the box neither may start the
  // stage.
  await waited(200_000);
  type("#chatInput", "");
  // Emptying the box brings the panel back but not its countdown, so from here only a press goes
  // on.
  expect([area().hidden, badge(), runs.length]).toEqual([false, undefined, 1]);
  // Revising just writes a draft; the second run appears only after the resume button below.
  press("[data-stage-revise]");
  expect(page.setDraft).toHaveBeenCalledWith(
    "请先根据我下面的意见调整刚才的分镜表或锚点卡（先不进入生图）：",
  );
  press("[data-stage-resume]");
  await waited(10);
  expect(runs).toHaveLength(2);
});

test("the keys of a question's options start no stage", async () => {
  const { runs, replica, page } = await pause();
  replica.state.route = "canvas";
  for (const name of ["1", "2"]) {
    key(name);
    // Both waits come to 4 s, far below the 30 s countdown, so a second run could come only from a
    // key.
    await waited(2000);
  }
  expect([runs.length, page.setDraft.mock.calls.length]).toEqual([1, 0]);
});

test("after talk at a pause the next stage waits for its user, however long", async () => {
  const { runs } = await pause({}, true);
  // Being at work lengthens a running countdown; it must not start one where the pause waits for a
  // word.
  document.dispatchEvent(new Event("pointerdown"));
  await waited(200_000);
  expect([runs.length, badge()]).toEqual([1, undefined]);
  press("[data-stage-resume]");
  await waited(10);
  expect(runs).toHaveLength(2);
});

test("a pause that waits beside talk is still ended by its card on the canvas", async () => {
  const { runs, replica } = await pause();
  const host = document.body.appendChild(document.createElement("div"));
  replica.mountDramaDecision!(host, "甲", { id: "stage-4", runId: "run-1", nextStage: 4 });
  void replica.sendChatMessage!("谢谢", { skillId: DRAMA });
  await waited(10);
  // The talk ends with the same checkpoint `run-1`, so the card mounted before it still names the
  // right run.
  const ended = runs[1].end({ ...PAUSED, waitsForWord: true });
  await waited(10);
  await ended;
  // Pressed inside the card's own host, not in the area above the input.
  host.querySelector<HTMLElement>("[data-stage-resume]")!.click();
  await waited(10);
  expect(runs[2]?.request.resumeRunId).toBe("run-1");
});

test("a stage does not go on by itself at the cost of another account", async () => {
  const { runs, replica } = await pause();
  const session = async () => signedIn({ ...anna, username: "13900000002" });
  // From now on the bridge reports another user name; the refresh below makes the page notice it.
  Object.assign(window.kelvoDesktop!.account, { session });
  await replica.refreshAccountSession!();
  await waited(31_000);
  // The pause stays on offer, but without a countdown and without a new run.
  expect([runs.length, area().hidden, badge()]).toEqual([1, false, undefined]);
});

test("a card on the canvas answers for its own decision alone, and keeps the record", async () => {
  const syncDramaCard = vi.fn(async () => {});
  const outline = option("① 账本", "十年误会", { fields: [{ label: "反转", value: "都是好" }] });
  const { page, replica, answerQuestion, run } = await openQuestion(
    { header: "选大纲", question: "哪一条？", options: [outline], skillId: DRAMA },
    { canvas: { syncDramaCard } },
  );
  const [, card] = syncDramaCard.mock.lastCall as any;
  expect(card).toMatchObject({ id: "q-1", title: "选大纲", text: "哪一条？", height: 450 });
  const host = document.body.appendChild(document.createElement("div"));
  replica.mountDramaDecision!(host, "甲", card);
  const wait = { deadline: Date.now() + 30_000, extended: false, autoSelectLabel: "① 账本" };
  // The deadline reaches the page after the card was mounted, so the badge must be added to a card
  // already drawn.
  run.tell({ type: "agent:question_deadline", id: "q-1", ...wait });
  await vi.waitFor(() => expect(host.querySelector(".choice-countdown")!.textContent).toMatch(/后自动选/));
  const take = host.querySelector<HTMLElement>("[data-answer]")!;
  // The card belongs to 甲; while 乙 is shown, its button must answer nothing.
  page.setProject("乙");
  take.click();
  await settled();
  expect(answerQuestion).not.toHaveBeenCalled();
  page.setProject("甲");
  take.click();
  await settled();
  expect(answerQuestion).toHaveBeenCalledTimes(1);
  // The answered card keeps the chosen option, its description and fields, and the question, and
  // its last argument turns false.
  expect(syncDramaCard.mock.lastCall).toEqual([
    "甲",
    expect.objectContaining({ text: "① 账本\n\n十年误会\n反转 · 都是好\n\n哪一条？", height: 260 }),
    false,
  ]);
  // A decision that has been answered is no longer live, so the same card finds nothing to mount.
  expect(replica.liveDramaDecision!("甲", card)).toBeNull();
  await run.end();
});
