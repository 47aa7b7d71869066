// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import type { ToolResult } from "../core/operations";
import { modules } from "../modules";
import { seedEditorFromCanvas } from "./pool";

test.each([
  ["a joined film stands alone", { joinedFrom: ["v1", "v2"] }, ["成片"]],
  ["a drama's too", { longformMaster: { groupId: "g" } }, ["成片"]],
  ["any other film comes before the rest", {}, ["成片", "镜头", "角色音色"]],
])("on the first timeline %s", async (_, marks, expected) => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (kind: string, title: string, more = {}) =>
    canvas.applyTool("canvas_write_node", {
      kind,
      title,
      src: `kelvo-media://media/${title}`,
      status: "ready",
      durationSec: 2,
      ...more,
    }) as ToolResult;
  lay("video", "镜头");
  lay("audio", "角色音色");
  const film = canvas.nodeById(lay("video", "成片", marks).node_id)!;
  // No tool writes a planner's mark.
  if ("longformMaster" in marks) Object.assign(film, marks);
  await seedEditorFromCanvas(canvas, canvas.projectMark(), film.id);
  const laid = canvas.ensureQuickCutState().tracks.flatMap(({ clips }) => clips.map(({ name }) => name));
  expect(laid).toEqual(expected);
});
