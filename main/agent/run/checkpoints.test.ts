/*
 * Checks what a run leaves on disk and what another run can take up from it. The first cases use
 * the store alone, each in a fresh temporary directory: replacing, loading, pruning and shortening
 * records. The last two go through `saveCheckpoint`, once to restore an interrupted run into a new
 * one and once to hand over to a next stage, where the counters must not be carried along.
 */
import { mkdtempSync, openSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { restoreRun, saveCheckpoint } from "./checkpoints";
import { createAgentRunStore } from "./run-store";
import type { Message } from "./state";
import { testRun } from "./state.fixture";

function newStore() {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-runs-"));
  return createAgentRunStore({ dir, log: () => undefined });
}
const says = (content: string, role: Message["role"] = "user"): Message => ({ role, content });
const record = (runId: string, ...conversation: Message[]) => ({ runId, conversation, steps: 1 });

test("a program killed while it writes leaves the checkpoint before", () => {
  const store = newStore();
  const { path } = store.save("run:1/../x", record("", says("第一步")))!;
  // Colon, slashes and dots are dropped from the id, so it cannot lead out of the store's
  // directory.
  expect(path).toBe(join(store.base, "run1x.json"));
  // The descriptor stays with the file as it was when opened. Reading the first step through it
  // after the second save shows that the file was replaced, not overwritten.
  const before = openSync(path, "r");
  store.save("run:1/../x", record("", says("第二步")));
  // Nothing was written into the file that a reader may have open.
  expect(JSON.parse(readFileSync(before, "utf8"))).toMatchObject({
    runId: "run1x",
    conversation: [says("第一步")],
  });

  // Stands for a write that was cut short. Loading must ignore it, and pruning must clear it away.
  writeFileSync(`${path}.4711.tmp`, '{"runId":"run1x","conv');
  expect(store.load("run:1/../x")?.conversation).toEqual([says("第二步")]);
  store.prune();
  expect(readdirSync(store.base)).toEqual(["run1x.json"]);
});

test("what cannot be continued is no checkpoint", () => {
  const store = newStore();
  store.save("empty", record("empty"));
  writeFileSync(join(store.base, "torn.json"), "{");
  // The last id has no character that a file name could keep.
  expect([store.load("empty"), store.load("torn"), store.load("none"), store.load("/")]).toEqual(
    Array(4).fill(null),
  );
  // The record without messages did leave a file, so the first drop finds one and the second does
  // not.
  expect([store.drop("empty"), store.drop("empty")]).toEqual([true, false]);
  expect(createAgentRunStore({ dir: "" }).save("run-1", record("", says("猫")))).toBeNull();
});

test("the newest twenty are kept, for a week, whatever runs by itself meanwhile", () => {
  const store = newStore();
  const now = Date.now();
  for (let index = 0; index < 25; index += 1) {
    const { path } = store.save(`run-${index}`, record("", says("猫")))!;
    // All files are written within moments, so their ages are set by hand: one minute apart,
    // except the last, which is eight days old and past the week.
    const age = index === 24 ? 8 * 86_400_000 : index * 60_000;
    utimesSync(path, new Date(now - age), new Date(now - age));
    // Twenty unattended runs, newer than nearly all the others; if they counted towards the
    // twenty, they would push those out.
    store.save(`hourly-${index % 20}`, { ...record("", says("猫")), unattended: true });
  }
  // `run-24` goes for its age, `run-20` to `run-23` because twenty newer ones come before them: 1
  // + 4 = 5.
  expect(store.prune(now)).toEqual({ removed: 5 });
  expect([store.load("run-19"), store.load("run-20")].map(Boolean)).toEqual([true, false]);
});

test("a huge conversation is cut to its end and its task", () => {
  const store = newStore();
  // Forty steps of 30,000 characters each; the leading number tells them apart.
  const steps = Array.from({ length: 40 }, (_, index) =>
    says(`${index} ${"长".repeat(30_000)}`, "assistant"),
  );
  store.save("run-1", { ...record("", says("你好"), says("画一只猫"), ...steps), message: "画一只猫" });
  const loaded = store.load("run-1")!;
  expect(loaded.truncated).toBe(true);
  // The task and the last 23 steps, some 690,000 characters. The greeting is gone although it came
  // before the task.
  expect(loaded.conversation).toHaveLength(24);
  expect(loaded.conversation[0]).toEqual(says("画一只猫"));
  expect(loaded.conversation.at(-1)).toEqual(steps.at(-1));
});

test("a continued run knows what it did, what it spent and what it may not repeat", () => {
  const runStore = newStore();
  const first = testRun({ services: { runStore }, input: { model: "gpt-6.2-sol", skillId: "poster" } });
  // The long result must come back whole, as the conversations are compared in full below.
  first.conversation.push(says('{"tool":"make"}', "assistant"), says(`[tool:make] ${"好".repeat(9000)}`));
  const done = {
    steps: 7,
    toolCredits: 12,
    repeats: new Map([["make:{}", 3]]),
    // What is published at the end was made on both sides of the break.
    generatedMedia: [{ tool: "make", nodeId: "n1", title: "猫", path: "", url: "猫.png" }],
  };
  Object.assign(first.state, done);
  first.model.preferred = "gpt-6.2-sol";
  first.model.strikes = { "gpt-6.2-sol": 1 };
  expect(saveCheckpoint(first)).toBe("run-1");

  const resume = runStore.load("run-1")!;
  expect(resume).toMatchObject({ stopReason: "interrupted", message: "画一只猫" });
  const second = testRun({ input: { message: "继续", model: "gpt-6.2-sol" } });
  restoreRun(second, resume);
  expect(second.conversation).toEqual(first.conversation);
  expect(second.state).toMatchObject(done);
  // The goal stays that of the first message; "继续" does not replace it.
  expect(second.userGoal).toBe("画一只猫");
  expect(second.model).toMatchObject({ preferred: "gpt-6.2-sol", strikes: { "gpt-6.2-sol": 1 } });

  // A model chosen anew for the continued run wins over the one in the checkpoint.
  const other = testRun({ input: { model: "claude-opus-5-5" } });
  other.model.preferred = "claude-opus-5-5";
  restoreRun(other, resume);
  expect(other.model.preferred).toBe("claude-opus-5-5");
});

test("the next stage begins afresh", () => {
  const runStore = newStore();
  const run = testRun({ services: { runStore } });
  // None of these is zero or empty, so the zeros expected below can only come from a reset.
  Object.assign(run.state, {
    steps: 9,
    toolCredits: 30,
    nudges: 2,
    invalid: 1,
    repeats: new Map([["a", 1]]),
  });
  run.auditedTable = { columns: ["镜头"], rows: [["1"]] };
  // This takes the place of the run's own conversation in the checkpoint.
  const handoffConversation = [says("[分步阶段交接] 画面")];
  saveCheckpoint(run, { stopReason: "stage_pause", nextStage: 4, stageLabel: "出图", handoffConversation });
  const saved = runStore.load("run-1")!;
  expect(saved).toMatchObject({
    conversation: handoffConversation,
    steps: 0,
    toolCredits: 0,
    repeats: [],
    nudges: 0,
    invalid: 0,
    nextStage: 4,
    stageLabel: "出图",
  });
  // The table belongs to the finished stage and is left out altogether, not merely emptied.
  expect(saved).not.toHaveProperty("auditedTable");
});
