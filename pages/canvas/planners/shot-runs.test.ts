// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { startPlanning } from "./planner.fixture";
import { submitShots } from "./shot-runs";

test("of a batch only what the gateway takes counts as submitted", async () => {
  const { canvas, answers, sent } = await startPlanning();
  // The request is already in `sent` when this runs: the first shot sees a length of 1 and is
  // taken, the others see 2 and 3 and get a 402.
  answers.video = () => {
    if (sent.video.length > 1) throw { status: 402, message: "视频额度不足" };
    return { taskId: "t" };
  };
  const shots = ["一", "二", "三"].map((prompt) => canvas.addNode("video", { prompt })!);
  // An earlier film of the second shot.
  Object.assign(shots[1], { taskId: "generation-1", remoteTaskId: "old" });
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const taken = submitShots(canvas, shots);
  await vi.waitFor(() => expect(sent.video).toHaveLength(3));
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  // The second shot's leftover `remoteTaskId` adds nothing, because `submitShots` also wants a
  // changed `taskId`.
  expect(await taken).toBe(1);
  expect(shots.map(({ id }) => canvas.nodeById(id)!.status)).toEqual(["ready", "empty", "empty"]);
});
