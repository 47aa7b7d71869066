// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { modules } from "../modules";
import { testCanvas } from "../testing";

test("starting anew gives up a paid picture that could not be saved, until it is taken back", () => {
  const { canvas } = testCanvas(...modules);
  const failed = { x: 0, y: 0, status: "error", error: "磁盘已满", recoveryId: "r-1" } as const;
  const { id } = canvas.addNode("image", failed)!;
  const offers = () => !!canvas.nodeElement(id)!.querySelector("[data-recover-image-node]");
  expect(offers()).toBe(true);
  canvas.nodeElement(id)!.querySelector<HTMLElement>("[data-retry-node]")!.click();
  expect(canvas.nodeById(id)).toMatchObject({ status: "empty", recoveryId: "" });
  Object.assign(canvas.nodeById(id)!, { status: "error", error: "网络中断" });
  canvas.renderAll();
  expect(offers()).toBe(false);
  canvas.undo();
  expect(offers()).toBe(true);
});
