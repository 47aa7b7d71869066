// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { overlaps } from "../core/boxes";
import { installContextMenu } from "./context-menu";
import { installConversation } from "./conversation";
import { inner } from "./inner";
import { installSelectionCommands } from "./selection";

test("the tidy layout is a grid of three columns in which no node covers another", () => {
  const { canvas } = testCanvas(installContextMenu, installSelectionCommands);
  const add = (width: number, height: number) => canvas.addNode("text", { x: 0, y: 0, width, height })!;
  const small = [add(240, 175), add(240, 175), add(240, 175), add(240, 175)];
  inner(canvas).layoutNodes();
  // Each node with its gap fits the usual cell of 330 by 300: columns start at 80, 80 + 330 and 80
  // + 660, and the fourth node opens a row at 90 + 300.
  expect(small.map(({ x, y }) => [x, y])).toEqual([
    [80, 90],
    [410, 90],
    [740, 90],
    [80, 390],
  ]);

  // These two outgrow the usual cell, so their column and row have to give way.
  add(350, 620);
  add(900, 500);
  add(240, 175);
  inner(canvas).layoutNodes();
  const { nodes } = canvas.state;
  // A node overlaps itself, so a list with just that node means it is clear of the others.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
});

test("films go into the conversation and through a tidy layout in the order in which they lie", () => {
  const addChatMention = vi.fn();
  const { canvas } = testCanvas(installContextMenu, installSelectionCommands, installConversation);
  Object.assign(canvas.ui, { addChatMention });
  const film = (title: string, x: number, y: number) =>
    canvas.addNode("video", { title, src: title, status: "ready", x, y })!;
  // Made in one order, and laid in another by hand.
  film("三", 900, 98);
  // The heights 98, 100 and 103 count as one row, in which x decides. Sorting by y alone would put
  // 三 first.
  film("一", 0, 103);
  film("四", 0, 600);
  film("二", 450, 100);
  canvas.state.selected = new Set(canvas.state.nodes.map(({ id }) => id));
  canvas.menuEntries.find(({ action }) => action === "chat")!.run();
  expect(addChatMention.mock.calls.map(([{ title }]) => title)).toEqual(["一", "二", "三", "四"]);

  inner(canvas).layoutNodes();
  // The grid gives a row one exact y, so a plain sort is enough here.
  const byPlace = canvas.state.nodes.toSorted((a, b) => a.y - b.y || a.x - b.x);
  expect(byPlace.map(({ title }) => title)).toEqual(["一", "二", "三", "四"]);
});
