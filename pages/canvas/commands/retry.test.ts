// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { job } from "../generation/canvas.fixture";
import { cardOf } from "../generation/card/inner";
import { inner } from "../generation/inner";
import { modules } from "../modules";

test("starting anew gives up a paid picture that could not be saved, until it is taken back", () => {
  const { canvas } = testCanvas(...modules);
  const failed = { x: 0, y: 0, status: "error", error: "磁盘已满", recoveryId: "r-1" } as const;
  const { id } = canvas.addNode("image", failed)!;
  // The card offers the recovery as long as the node has something to recover.
  const offers = () => !!canvas.nodeElement(id)!.querySelector("[data-recover-image-node]");
  expect(offers()).toBe(true);
  canvas.nodeElement(id)!.querySelector<HTMLElement>("[data-retry-node]")!.click();
  expect(canvas.nodeById(id)).toMatchObject({ status: "empty", recoveryId: "" });
  // A second failure, of another kind, is written by hand. The emptied recoveryId must keep the
  // old offer from coming back with it.
  Object.assign(canvas.nodeById(id)!, { status: "error", error: "网络中断" });
  canvas.renderAll();
  expect(offers()).toBe(false);
  // The step was pushed before the retry changed anything, so its snapshot still holds the failure
  // together with r-1.
  canvas.undo();
  expect(offers()).toBe(true);
});

test("a film that could not be made anew is still there", async () => {
  const { canvas } = testCanvas(...modules);
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  const film = { src: "kelvo-media://media/old.mp4", status: "error", remoteTaskId: "t" } as const;
  const { id } = canvas.addNode("video", { x: 0, y: 0, error: "出片超时", ...film })!;
  // The node has a src, so the retry makes it ready instead of empty and keeps task t as the late
  // one.
  canvas.nodeElement(id)!.querySelector<HTMLElement>("[data-retry-node]")!.click();
  expect(canvas.nodeElement(id)!.innerHTML).toContain("old.mp4");
  // The retry also selects the node and opens its generation, ready for the next attempt.
  expect(cardOf(canvas).selectedGenerationNode()?.id).toBe(id);
  // The task that timed out may finish after all.
  const late = job({ nodeId: id, taskKey: "t" });
  // The job carries the key of the task given up, so its film may take the place of the old one.
  await inner(canvas).onGenerationWatchEvent({ type: "succeeded", job: late });
  expect(canvas.nodeById(id)!.src).toBe("kelvo-media://media/late.mp4");
});
