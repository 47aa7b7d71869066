/*
 * Checks the analysis code without a real engine or a real model. Folders are made on the disk
 * under the system's temporary folder, while engines are replaced either by short Node scripts or
 * by a function that only answers an exit code. The progress and boundary tests feed plain values
 * to a function and compare what comes out. The review tests share one helper, which lays out the
 * files that a review reads and hands it replies from a queue.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { runProgram } from "../base/run-program";
import { createMediaFolder } from "../gateway/media-folder";
import { createDecomposition } from "./decomposition";
import { boundariesOf } from "./engine/cuts";
import type { Engine } from "./engines";
import { progressTracker } from "./progress";
import { createResults } from "./results";
import { runReview } from "./review";

/**
 * Each call has its own root, so no test sees the folders of another. The results lie in
 * `reverse`, beside the media folder and not in it.
 */
function place() {
  const root = mkdtempSync(join(tmpdir(), "kelvo-analysis-"));
  return { reverse: join(root, "reverse"), results: createResults(createMediaFolder(join(root, "media"))) };
}

// `busy` is made the oldest by far, and z0 to z12 grow older with their number. After `a-new`
// there is room for z0 to z10, which makes twelve; z11 and z12 go, and `busy` stays on top of the
// twelve because its callback has not ended.
it("keeps the twelve newest results whatever they are called, and any that is in use", async () => {
  const { reverse, results } = place();
  await results.inFolder("busy", async ({ path }) => {
    utimesSync(path, 1, 1);
    for (let age = 0; age < 13; age += 1) {
      mkdirSync(join(reverse, `z${age}`));
      utimesSync(join(reverse, `z${age}`), 1000 - age, 1000 - age);
    }
    await results.inFolder("a-new", async () => {});
  });
  const kept = readdirSync(reverse);
  // Only the names around the limit are compared, in the order of this list and not in that of the
  // disk.
  expect(["a-new", "busy", "z10", "z11", "z12"].filter((name) => kept.includes(name))).toEqual([
    "a-new",
    "busy",
    "z10",
  ]);
});

// 0.46 is told twice because the stage changes while the bar stands still. Six lines give five
// messages, so a line may also pass without one.
it("has a bar that never goes back, and passes on only what says something", () => {
  const told: string[] = [];
  const hear = progressTracker(({ stage, percent }) => told.push(`${stage} ${percent?.toFixed(2)}`));
  const lines = [
    "INFO detected 2 shots",
    "RapidOCR ERROR",
    "1:2 INFO shot_001 det=x",
    "packaging layer",
    "idle",
    "done in 3s",
  ];
  lines.forEach(hear);
  expect(told).toEqual([
    "读容器信息 0.02",
    "切镜与逐镜取证 0.10",
    "切镜与逐镜取证 0.46",
    "读字幕、花字与贴纸 0.46",
    "完成 1.00",
  ]);
});

it("finds a fade and a flash, each once", () => {
  // Around second 2 the light falls to 0 by 12 for each tenth of a second, so the frames from 1.9
  // to 2.1 are below the 16 of a fade. Its middle is 2. The flash runs from 5 to 5.1, and its
  // middle of 5.05 is rounded to 5.
  const light = (time: number) =>
    time === 5 || time === 5.1 ? 250 : Math.min(100, Math.abs(time - 2) * 120);
  // Dividing whole numbers by 10 gives exactly the values written as 5.1 and 5.2; adding up tenths
  // would miss these comparisons. The scores at 5 and 5.2 lie within 0.25 seconds of the flash and
  // are no cuts of their own, which leaves 7.
  const frames = Array.from({ length: 80 }, (_, at) => at / 10).map((time) => ({
    time,
    brightness: light(time),
    score: time === 5 || time === 5.2 || time === 7 ? 0.9 : 0,
  }));
  const found = boundariesOf({ frames, seconds: 8, steps: [], size: { width: 2, height: 2 } });
  expect(found.map(({ kind, time }) => `${kind} ${Math.round(time)}`)).toEqual([
    "fade 2",
    "flash 5",
    "cut 7",
  ]);
});

it.each([
  ["falls silent", process.execPath, "setInterval(() => {}, 1000)", 200, "STALLED", false],
  ["cannot be started", "/no/such/program", "", 0, "SPAWN_FAILED", false],
  ["leaves nothing to read", process.execPath, "", 0, "NO_BREAKDOWN", true],
])("an engine that %s", async (_, program, script, idleTimeout, code, stays) => {
  const { reverse, results } = place();
  // Node's own program serves as the film, since the path only has to exist. All three cases fail
  // before the review, so `describeFrames` needs no answer.
  const { decompose } = createDecomposition({
    results,
    idleTimeout,
    describeFrames: vi.fn(),
    // The engine's arguments are dropped, but its options are passed on, or the silent script
    // would not be stopped after 200 milliseconds.
    readyEngine: async () => (_, options) => runProgram(program, ["-e", script], { ...options, tree: true }),
    materials: { localMediaPath: () => process.execPath },
  });
  await expect(decompose({ url: "film" }, { jobId: "job" })).rejects.toMatchObject({ code });
  // A failed measurement takes its folder along. An engine that ends well without a breakdown
  // fails later, when the folder is no longer removed.
  expect(existsSync(join(reverse, "job"))).toBe(stays);
});

describe("a review", () => {
  const GOOD =
    '好：```json\n{"label_probs":{"live_action":2,"cg_3d":1,"avatar":1,"other":9},"evidence":"噪点"}\n```';

  /** Twelve shots, of which the three shortest need a look most. */
  const review = (replies: (string | Error)[], exits: Record<string, number> = {}) =>
    place().results.inFolder("job", async (folder) => {
      // The duration equals the index, so the urgent shots s0 to s2 are also the shortest, and the
      // two reasons for an early look can be told apart.
      const shots = Array.from({ length: 12 }, (_, index) => ({
        id: `s${index}`,
        index,
        duration: index,
        images: { sheet: "sheet.jpg" },
        priority: index < 3 ? "high" : "",
      }));
      writeFileSync(join(folder.path, "sheet.jpg"), "x");
      writeFileSync(join(folder.path, "review_tasks.json"), JSON.stringify({ shots }));
      // The first argument picks the exit code, 0 unless the case names another. This engine
      // writes nothing, which is why the tasks are put into the folder beforehand.
      const engine: Engine = async ([command]) => ({
        code: exits[command] ?? 0,
        stdout: "",
        stderr: "",
        timedOut: false,
      });
      async function describeFrames() {
        // Once the queue is empty every further shot gets the good reply, so a case lists only
        // what is special about it.
        const reply = replies.shift() ?? GOOD;
        if (reply instanceof Error) throw reply;
        return { text: reply, model: "eyes", credits: 0.1 };
      }
      const note = await runReview({ engine, folder, jobId: "job", describeFrames, tell: () => {} });
      return {
        ...note,
        answers: (await folder.read("review_answers.json").catch(() => undefined))?.shots as any[],
      };
    });

  it("looks at eight shots, the urgent and the long ones first", async () => {
    const { answers, ...note } = await review([]);
    // Eight looks at 0.1 each must come to exactly 0.8, where a bare running sum would end at
    // 0.7999999999999999.
    expect(note).toEqual({ used: true, shots: 8, credits: 0.8, model: "eyes", skipped: 4, reason: "" });
    expect(answers.map(({ id }) => id).join()).toBe("s2,s1,s0,s11,s10,s9,s8,s7");
    // The unknown label `other` does not count: 2, 1 and 1 make 4, hence 0.5 and 0.25. A label
    // that was not named gets 0, and a single piece of evidence becomes a list.
    expect(answers[0]).toMatchObject({
      label_probs: { live_action: 0.5, cg_3d: 0.25, anim_2d: 0 },
      evidence: ["噪点"],
    });
  });

  // In the first case two replies are paid for but only one is usable, and the timeout ends the
  // asking, or good replies would have followed. There `apply-review` ends with 1 and the answers
  // still count; with 2 they do not, though the 0.8 spent is still reported. A message that merely
  // mentions the quota keeps its own words.
  it.each<[(string | Error)[], Record<string, number>, object]>([
    [
      [GOOD, "{}", new Error("请求超时")],
      { "apply-review": 1 },
      { used: true, shots: 1, credits: 0.2, reason: "看图超时，只给了确定性结论" },
    ],
    [
      [new Error("文本额度已用完，请补充后再试")],
      {},
      { used: false, reason: "账户额度不足，已保留本地分析结果" },
    ],
    [[new Error("暂时无法核对账户额度")], {}, { reason: "看图复核中断：暂时无法核对账户额度" }],
    [[], { review: 1 }, { credits: 0, reason: "复核任务生成失败，只给确定性结论" }],
    [[], { "apply-review": 2 }, { used: false, credits: 0.8, reason: "看图判断没能并入，只给确定性结论" }],
  ])("that goes wrong gives a reason (%#)", async (replies, exits, note) => {
    expect(await review(replies, exits)).toMatchObject(note);
  });
});
