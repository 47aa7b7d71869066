/*
 * Runs createLife on fake timers to check when a quit is asked about, called off or carried
 * through. The host comes from desk: the test supplies the answers to its boxes, and its state
 * records which boxes were shown and whether the last quit got through. A test quits, lets the
 * pending promises run with settle, and then reads that state. Answer 0 is the button that stays,
 * 1 the one that goes on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Host, MessageOptions } from "../../host";
import { createLife, describeWork } from "./life";

/** The host's lifecycle without a process; `ended` tells whether a quit got through. */
function desk(answer: (box: MessageOptions) => Promise<number>) {
  let beforeQuit = () => false;
  let shutdown = () => {};
  const state = { ended: false, asked: [] as MessageOptions[] };
  const lifecycle: Host["lifecycle"] = {
    onBeforeQuit: (listener) => void (beforeQuit = listener),
    onSystemShutdown: (listener) => void (shutdown = listener),
    // The listener returns true to hold a quit back, so a first quit leaves ended false. Once its
    // clean-ups are over, life quits again, the listener returns false and ended becomes true.
    quit: () => void (state.ended = !beforeQuit()),
    relaunch: () => undefined,
    onExit: () => undefined,
  };
  const message = (box: MessageOptions) => {
    state.asked.push(box);
    return answer(box);
  };
  const host = { lifecycle, dialogs: { message } as Host["dialogs"] };
  const systemShutdown = () => {
    shutdown();
    lifecycle.quit();
  };
  return { host, state, systemShutdown };
}
/**
 * Moving the clock by zero leaves the time limit of the clean-ups untouched but lets the promises
 * behind a quit run on.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const log = () => undefined;

test("running work is asked about first, and who stays keeps everything running", async () => {
  const answers = [0, 1];
  const { host, state } = desk(async () => answers.shift()!);
  const life = createLife({ host, timeout: 1000, log });
  let stopped = 0;
  // Registered first, so that the counter below reaches 1 only if a stop that throws does not end
  // the loop.
  life.onStop(() => {
    throw new Error("stuck");
  });
  life.onStop(() => void (stopped += 1));
  life.work.generations = life.work.pictures = () => 1;
  life.work.schedules = () => 2;
  let stays = 0;
  life.onStay(() => void (stays += 1));

  host.lifecycle.quit();
  // This quit arrives while the first still waits for its answer; it must be held back without a
  // second box.
  host.lifecycle.quit();
  await settle();
  expect(state.asked.map((box) => box.message)).toEqual(["当前还有 1 个生成任务和2 个定时任务 正在执行"]);
  expect(state.asked[0].detail).toMatch(/^正在生成的图片.*丢失/);
  expect(state.asked[0].detail).not.toContain("托盘");
  expect([state.ended, stopped, life.leaves(), stays]).toEqual([false, 0, false, 1]);
  // Given only now, so that the first box is checked without the hint about the tray and the
  // second with it.
  life.trust(() => true);

  host.lifecycle.quit();
  await settle();
  expect(state.asked[1].detail).toMatch(/最小化到.+继续执行/);
  expect([state.ended, stopped, life.leaves(), stays]).toEqual([true, 1, true, 1]);
});

test.each([
  ["darwin", "菜单栏"],
  ["win32", "系统托盘"],
] as const)(
  "on %s whoever quits while work is running reads that it can go on in the %s",
  async (platform, place) => {
    const { host, state } = desk(async () => 0);
    const life = createLife({ host, timeout: 1000, log, platform });
    life.work.schedules = () => 1;
    life.trust(() => true);
    host.lifecycle.quit();
    await settle();
    expect(state.asked[0].detail).toContain(`最小化到${place}继续执行`);
  },
);

test("nobody quits over edits that could not be written without knowing it", async () => {
  const answers = [0, 1];
  const { host, state } = desk(async () => answers.shift()!);
  const life = createLife({ host, timeout: 1000, log });
  life.work.unsaved = () => ["湖"];
  host.lifecycle.quit();
  await settle();
  expect([state.ended, state.asked[0].message]).toEqual([false, "「湖」最近的修改没能写入磁盘"]);
  host.lifecycle.quit();
  await settle();
  expect(state.ended).toBe(true);
});

test("a service that hangs holds the end up only for its time, and a failing one not at all", async () => {
  const { host, state } = desk(async () => 0);
  const life = createLife({ host, timeout: 8000, log });
  life.onCleanUp(() => Promise.reject(new Error("failed")));
  // This promise never settles, so only the limit of 8000 ms ends the wait: still held at 7999,
  // through one millisecond later.
  life.onCleanUp(() => new Promise(() => undefined));
  host.lifecycle.quit();
  await vi.advanceTimersByTimeAsync(7999);
  expect(state.ended).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(state.ended).toBe(true);
});

test("a system that shuts down is not asked, nor kept waiting by an open question", async () => {
  const { host, state, systemShutdown } = desk(() => new Promise(() => undefined));
  const life = createLife({ host, timeout: 1000, log });
  life.work.agentJobs = () => 1;
  host.lifecycle.quit();
  await settle();
  expect(state.ended).toBe(false);
  // The shutdown wins the race against the open box. Its result is not 0, so the quit already
  // under way goes on and skips the question about edits.
  systemShutdown();
  await settle();
  expect(state.ended).toBe(true);
  expect(state.asked).toHaveLength(1);
});

test("a page whose film is being made comes anew only after a yes", async () => {
  const answers = [0, 1];
  const { host, state } = desk(async () => answers.shift()!);
  const life = createLife({ host, timeout: 1000, log });
  // Without films no box appears; with one, answer 0 keeps the page and 1 lets it go.
  expect([await life.keepsPage(), state.asked.length]).toEqual([false, 0]);
  life.work.films = () => 1;
  expect([await life.keepsPage(), await life.keepsPage()]).toEqual([true, false]);
});

test("a count that fails counts as nothing", () => {
  const broken = () => {
    throw new Error("no ledger");
  };
  const none = () => 0;
  // The throwing count and the zeros drop out of the text, which leaves only the three agent jobs.
  const work = { generations: broken, schedules: none, agentJobs: () => 3, agentRuns: none, films: none };
  expect(describeWork(work)).toBe("3 个外部 Agent 任务");
});
