// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { installOrphanCheck } from "./orphans";

test("only a generation that nobody follows is given up, and not before a second look", async () => {
  // The check runs on timers, so the 68 seconds below pass without real waiting.
  vi.useFakeTimers();
  window.kelvoDesktop = wholeBridge({ projects: fakeProjects().projects });
  const { canvas } = testCanvas(installOrphanCheck);
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  const add = (fields: object) =>
    canvas.addNode("image", { x: 0, y: 0, status: "generating", silent: true, ...fields })!;
  const lost = add({});
  const agents = add({});
  // Followed from elsewhere for one minute, so this node outlives the first two looks.
  canvas.followElsewhere(agents.id, 60_000);
  const resuming = add({ resumePending: true });
  const statuses = () => [lost, agents, resuming].map((node) => node.status);

  await vi.advanceTimersByTimeAsync(4000);
  expect(statuses()).toEqual(["generating", "generating", "generating"]);
  // After 8 seconds in all, the node without a follower has failed, while the other two are
  // spared.
  await vi.advanceTimersByTimeAsync(4000);
  expect(statuses()).toEqual(["error", "generating", "generating"]);
  // At 68 seconds the minute of following is over and that node fails too; the one waiting to be
  // resumed still runs.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(statuses()).toEqual(["error", "error", "generating"]);
  vi.useRealTimers();
});
