// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ChatEntry, ReasoningEntry, ThinkingEntry, ToolEntry } from "../records";
import { installThinkingRail } from ".";
import { formatRailDuration, formatRailTimerText, formatRailTimerTitle } from "./clock";

const START = 1_800_000_000_000;
let shell: any;
let list: HTMLElement;
beforeEach(() => {
  // Date.now() stands at START and moves only when a test sets or advances it, so elapsed times
  // can be expected to the second.
  vi.useFakeTimers({ now: START });
  document.body.innerHTML = `<div id="chatMessages"></div>`;
  list = document.getElementById("chatMessages")!;
  shell = {
    state: { chatSessions: {}, runs: {} },
    currentChatProject: () => "雨猫",
    runThinkingByRunId: new Map(),
  };
  installThinkingRail(shell);
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Each call builds a new entry, because the rail and its clock write the user's choice and the
 * pauses into the object itself.
 */
const thinking = (fields: Partial<ThinkingEntry> = {}): ThinkingEntry => ({
  kind: "thinking",
  runId: "r",
  steps: [],
  running: true,
  open: false,
  startedAt: START,
  finishedAt: 0,
  pauseStartedAt: 0,
  pausedMs: 0,
  ...fields,
});
/**
 * Calls built here share step 3 and so count as parallel; a test that wants separate steps has to
 * override it.
 */
const tool = (id: string, fields: Partial<ToolEntry> = {}): ToolEntry => ({
  kind: "tool",
  id,
  tool: "generate_image",
  title: "生成图片",
  status: "running",
  step: 3,
  ...fields,
});
const reasoning = (text: string, streaming = false): ReasoningEntry => ({
  kind: "reasoning",
  id: "a",
  text,
  streaming,
});
/**
 * An empty or absent status becomes a falsy recordStatus, so the rail words its own head line. The
 * list then holds this rail alone, or nothing, which lets the selectors search the whole document.
 */
const draw = (group: ChatEntry[], status?: string) => {
  const rail = shell.thinkingRailElement(group, { recordStatus: status && { text: status, runId: "r" } });
  list.replaceChildren(...(rail ? [rail] : []));
  return rail as HTMLElement | null;
};
const text = (selector: string) => document.querySelector(selector)?.textContent;
const isOpen = () => !document.querySelector<HTMLElement>(".chat-rail-body")!.hidden;

/**
 * One number serves as id, duration and step: three values give three separate steps, and 2000 +
 * 3000 + 4000 ms make the 9s of the head line.
 */
const done = (elapsedMs: number) => tool(`t${elapsedMs}`, { status: "done", elapsedMs, step: elapsedMs });
// A row holds its name, the group, the run's status text, the expected label and whether the body
// is open. The 400 ms read as 1s because the head line asks for rounding.
test.each<[string, ChatEntry[], string | undefined, string | undefined, boolean]>([
  ["the run's own word", [thinking(), tool("1")], "收到你的答复，继续处理…", "收到你的答复，继续处理…", true],
  ["a waiting tool", [thinking(), tool("1", { status: "waiting" })], "", "正在执行：生成图片", true],
  ["reasoning", [thinking(), reasoning("嗯", true)], "", "深度思考中", true],
  ["nothing yet", [thinking()], "", "正在思考中…", false],
  [
    "work done",
    [thinking({ running: false }), done(2000), done(3000), done(4000)],
    "",
    "思考与执行 · 3 步（9s）",
    true,
  ],
  [
    "thought alone",
    [thinking({ running: false, elapsedMs: 400 }), reasoning("嗯")],
    "",
    "思考过程（1s）",
    false,
  ],
])("a rail's head line: %s", (_, group, status, label, open) => {
  draw(group, status);
  expect([text(".chat-rail-label"), isOpen()]).toEqual([label, open]);
});

test("a run that only called tools elsewhere leaves no rail", () => {
  const steps = [{ label: "", text: "x", sub: false, state: "", fromTool: true }];
  expect(draw([thinking({ running: false, steps })])).toBe(null);
});

test("what happens is written into the running rail alone, and a rail that was closed stays closed", () => {
  const run = thinking();
  draw([run]);
  const toggle = document.querySelector<HTMLElement>(".chat-rail-toggle")!;
  // The rail has no content yet, so this click is ignored and no choice is stored; the first tool
  // card can still open the body.
  toggle.click();
  expect(run.railUserToggled).toBe(undefined);

  const reply = Object.assign(document.createElement("div"), { className: "chat-assistant is-streaming" });
  list.append(reply);
  expect(shell.patchTailRailTool("别的", tool("1"))).toBe(false);
  // A "progress" patch updates a card that is there and creates none; the same call succeeds
  // further down, once the card exists.
  expect(shell.patchTailRailTool("雨猫", tool("1"), "progress")).toBe(false);
  expect(shell.patchTailRailTool("雨猫", tool("1"))).toBe(true);
  expect(isOpen()).toBe(true);
  expect(shell.patchTailRailTool("雨猫", tool("1"))).toBe(true);
  expect(document.querySelectorAll(".chat-tool").length).toBe(1);
  shell.patchTailRailTool("雨猫", tool("1", { note: "排队中" }), "progress");
  expect(text(".chat-tool-state")).toBe("排队中");

  toggle.click();
  // Of 5000 characters the live box keeps the last 1800 behind an ellipsis. The patch must not
  // reopen the body that the user has just closed.
  shell.patchTailRailReasoning("雨猫", reasoning("想".repeat(5000), true));
  expect([isOpen(), run.railOpen]).toEqual([false, false]);
  expect(text(".chat-rail-reasoning")).toBe(`…\n${"想".repeat(1800)}`);
  expect(text(".chat-rail-label")).toBe("深度思考中");

  const finished = reasoning("**先**画猫");
  shell.patchTailRailReasoning("雨猫", finished);
  document.querySelector<HTMLElement>(".chat-rail-subtoggle")!.click();
  expect([text(".chat-rail-reasoning"), finished.userExpanded]).toEqual(["先画猫", true]);

  list.append(document.createElement("div"));
  expect(shell.patchTailRailTool("雨猫", tool("2"))).toBe(false);
});

test("three parallel calls of one tool gather; the batch stays open for a failure and closes after success", () => {
  // The three image calls share a step, but another tool stands between them, so they are not
  // gathered.
  draw([thinking(), tool("1"), tool("2"), tool("3", { tool: "x" }), tool("4")]);
  expect(document.querySelector(".chat-rail-batch")).toBe(null);

  draw([thinking(), tool("1"), tool("2"), tool("3")]);
  const batch = document.querySelector<HTMLDetailsElement>(".chat-rail-batch")!;
  const states = (["done", "done", "failed"] as const).map((status, index) => {
    // Summary and open state are read before the patch, so the first pair shows the batch with
    // none of its calls finished.
    const before = [batch.querySelector("summary")!.textContent, batch.open];
    shell.patchTailRailTool("雨猫", tool(String(index + 1), { status }), "replace");
    return before;
  });
  const line = (state: string) => `并行「生成图片」× 3 · ${state}`;
  expect(states[0]).toEqual([line("进行中（0/3）"), true]);
  expect([batch.querySelector("summary")!.textContent, batch.open]).toEqual([line("完成 2/3，异常 1"), true]);
  shell.patchTailRailTool("雨猫", tool("3", { status: "done" }), "replace");
  expect([batch.querySelector("summary")!.textContent, batch.open]).toEqual([line("已完成 3/3"), false]);
});

test("after a question the work goes on in a rail of its own, with the run's clock", () => {
  const run = thinking({ startedAt: START - 65_000 });
  const [before, after] = [tool("1", { status: "done", elapsedMs: 2000 }), tool("2")];
  shell.runThinkingByRunId.set("r", run);
  shell.state.chatSessions["雨猫"] = [run, before, { kind: "question" }, after];
  // The run's entry still says running, but the newest work in the history is `after`, which this
  // group lacks. The rail is therefore drawn at rest, and its 2s come from the one tool, as the
  // run has no elapsedMs yet.
  draw([run, before]);
  expect(text(".chat-rail-label")).toBe("思考与执行 · 1 步（2s）");
  draw([after], "正在执行：生成图片");
  expect(text(".chat-rail-timer")).toBe("1m 05s");
  vi.advanceTimersByTime(0);
  shell.ensureRailTimerTicker();
  vi.advanceTimersByTime(2000);
  expect(text(".chat-rail-timer")).toBe("1m 07s");
  // With no timer left on the page, the next tick finds nothing running and clears the interval
  // itself.
  list.replaceChildren();
  vi.advanceTimersByTime(1000);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  [59_999, "59s"],
  [60_000, "1m 00s"],
  [3_599_000, "59m 59s"],
  [3_720_000, "1h 02m"],
  [400, "0s"],
  [-5, "0s"],
])("%i ms read as %s", (ms, shown) => {
  expect(formatRailDuration(ms)).toBe(shown);
});

test("the clock stands until the last of several waits is over", () => {
  const run = thinking({ stepStartedAt: START + 13_000 });
  const at = (seconds: number) => vi.setSystemTime(START + seconds * 1000);
  at(16);
  expect(formatRailTimerText({ ...run, stepStartedAt: START + 8000 })).toBe("16s");
  at(25);
  expect(formatRailTimerText(run)).toBe("12s / 25s");
  // The pause begins at 25 s. The second reason at 30 s does not move that start, and ending the
  // first at 40 s leaves the clock standing because the question still holds it.
  shell.pauseThinkingTimer(run, "confirm:1");
  at(30);
  shell.pauseThinkingTimer(run, "question:1");
  at(40);
  shell.resumeThinkingTimer(run, "confirm:1");
  expect(formatRailTimerText(run)).toBe("已暂停 · 25s");
  expect(formatRailTimerTitle(run, true)).toBe("等待你确认或选择中，任务计时已暂停");
  at(50);
  // The last reason ends at 50 s, which books 25 s of pause. At 52 s the run has worked 52 - 25 =
  // 27 s and the step 52 - 13 - 25 = 14 s.
  shell.resumeThinkingTimer(run, "question:*");
  at(52);
  expect(formatRailTimerText(run)).toBe("14s / 27s");
  shell.pauseThinkingTimer(run, "question:2");
  at(60);
  // The pause open since 52 s is closed here and adds 8 s: 60 - 33 = 27 s of active time.
  expect(shell.finalizeThinkingTimer(run)).toBe(27_000);
  run.running = false;
  shell.pauseThinkingTimer(run);
  expect(run.pauseStartedAt).toBe(0);
});
