// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { overlaps } from "../core/boxes";
import { installContextMenu } from "./context-menu";
import { inner } from "./inner";
import { installSelectionCommands } from "./selection";

test("the tidy layout is a grid of three columns in which no node covers another", () => {
  const { canvas } = testCanvas(installContextMenu, installSelectionCommands);
  const add = (width: number, height: number) => canvas.addNode("text", { x: 0, y: 0, width, height })!;
  const small = [add(240, 175), add(240, 175), add(240, 175), add(240, 175)];
  inner(canvas).layoutNodes();
  expect(small.map(({ x, y }) => [x, y])).toEqual([
    [80, 90],
    [410, 90],
    [740, 90],
    [80, 390],
  ]);

  add(350, 620);
  add(900, 500);
  add(240, 175);
  inner(canvas).layoutNodes();
  const { nodes } = canvas.state;
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
});
