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

test("films that lie in a row come in its order, also when it is not level", async () => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  for (const [at, title] of ["一", "二", "三"].entries())
    canvas.addNode("video", {
      title,
      src: title,
      status: "ready",
      durationSec: 2,
      x: at * 400,
      y: 103 - at * 3,
    });
  await seedEditorFromCanvas(canvas, canvas.projectMark());
  const [{ clips }] = canvas.ensureQuickCutState().tracks.filter((track) => track.clips.length > 0);
  expect(clips.map(({ name }) => name)).toEqual(["一", "二", "三"]);
});

test.each([
  ["the canvas", "", ["成片", "别的片子"]],
  ["one of its shots", "一", ["一", "二", "别的片子", "旁白"]],
])(
  "a cut that is opened from %s shows no shot twice, and nobody's voice sample",
  async (_, from, expected) => {
    const { canvas } = testCanvas(...modules);
    await canvas.restoreProjectFromDisk();
    const lay = (type: string, title: string, more = {}) =>
      canvas.addNode(type, {
        title,
        src: title,
        status: "ready",
        durationSec: 2,
        x: canvas.state.nodes.length * 400,
        y: 0,
        ...more,
      })!;
    const group = lay("group", "短剧", { src: "" });
    for (const [index, title] of ["一", "二"].entries())
      lay("video", title, { parentId: group.id, longform: { index } });
    lay("video", "成片", { longformMaster: { groupId: group.id } });
    lay("video", "别的片子");
    lay("audio", "旁白");
    lay("audio", "音色", { longfilmVoiceAnchor: { groupId: group.id } });
    const anchor = canvas.state.nodes.find(({ title }) => title === from);
    await seedEditorFromCanvas(canvas, canvas.projectMark(), anchor?.id);
    const laid = canvas.ensureQuickCutState().tracks.flatMap(({ clips }) => clips.map(({ name }) => name));
    expect(laid).toEqual(expected);
  },
);
