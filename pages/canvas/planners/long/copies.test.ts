// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { withOwnReferences } from "../../../../common/models/prompt-text";
import type { Fields } from "../../../../common/values";
import { installContextMenu } from "../../commands/context-menu";
import { installSelectionCommands } from "../../commands/selection";
import { overlaps } from "../../core/boxes";
import { installOperations, type ToolResult } from "../../core/operations";
import { installGraphTool } from "../../operations/graph";
import { installNodeTools } from "../../operations/nodes";
import { type LongNode, longfilmFrameNode, longformShots } from "./group";
import { bibleOf, copyGroup, laidFilm, order, speaks } from "./long.fixture";
import { oldClips } from "./run/storyboard";

test("the shots of a copied film hold on to no picture that the copy may draw anew", async () => {
  const { run, canvas, group, shots } = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true });
  await run();
  // The original must hold pictures at this point, or the empty lists below would prove nothing
  // about copying.
  expect(withOwnReferences(canvas.scene, shots()[0]).references).not.toEqual([]);
  const copies = copyGroup(canvas, group);
  expect(shots().flatMap(({ id }) => copies.get(id)!.references)).toEqual([]);
});

test("the first frames of a copied film name its own lead", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发女人", 乙: "" }), keyframesFirst: true };
  const { canvas, group, frames } = await laidFilm(speaks("甲", "乙"), wishes);
  // Found by its mark, which does not depend on a title.
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // The lead is given its picture by hand instead of by a run, so it is ready before the film is
  // copied.
  Object.assign(lead, { src: "kelvo-media://media/lead.png", status: "ready" });
  // The map leads from an original's id to its copy, so original and copy can be compared
  // pairwise.
  const copy = copyGroup(canvas, group).get(frames()[0].id)!;
  expect(
    [frames()[0], copy].map((frame) => canvas.promptTextForModel(frame).includes("@图1 是甲。")),
  ).toEqual([true, true]);
});

test("a copied film draws its own pictures and gets its own master", async () => {
  const { run, canvas, group, shots, films } = await laidFilm(speaks("甲", "甲"), {
    keyframesFirst: true,
    audioSource: "original",
  });
  // Copied before anything has run, so whatever the copy's clips use must come from its own run.
  const copies = copyGroup(canvas, group);
  await run(copies.get(group.id) as LongNode);
  // The dot does not match a line break, so the frame and the lead must be named on two successive
  // lines of each prompt.
  expect(films().map(({ prompt }) => /@图1 的本段首帧.*\n.*@图2 的主体形象/.test(prompt))).toEqual([
    true,
    true,
  ]);
  // The two original shots and the original master stay empty: the run has filled nothing outside
  // the copy.
  expect([...shots(), canvas.nodeById(group.longform.masterId)].map((node) => node?.status)).toEqual([
    "empty",
    "empty",
    "empty",
  ]);
});

test("a photo that was connected to a segment is in its clip in a copied film, too", async () => {
  const film = await laidFilm(speaks("甲"), { keyframesFirst: true });
  const { run, canvas, group, shots, films } = film;
  const photo = canvas.addNode("image", { title: "IMG_1.jpg", src: "photo.png", status: "ready" })!;
  // The photo hangs on the shot by this edge alone; it is not put among the references by hand.
  canvas.state.edges.push({ id: "a", from: photo.id, to: shots()[0].id });
  await run();
  // Orders a single clip of the copy, so `films()` holds two: the original's and the copy's.
  await order(film, copyGroup(canvas, group).get(shots()[0].id)!.id);
  expect(films().map(({ refImages }) => refImages.includes("photo.png"))).toEqual([true, true]);
});

test("a finished clip of a copied film is old from when its words are changed, there or before", async () => {
  const { run, canvas, group, shots } = await laidFilm(speaks("甲", "甲", "甲"));
  await run();
  // Changed after the clip was made and before the copying, so the copy must take over that its
  // second clip is old.
  shots()[1].prompt += "窗外下着雨。";
  const copies = copyGroup(canvas, group);
  const copied = shots()
    .slice(0, 3)
    .map(({ id }) => copies.get(id)!);
  expect(oldClips(canvas, copied)).toContain("第 2 段");
  // Now a change in the copy itself: the third clip joins the second, which stays old.
  copied[2].prompt += "她笑了。";
  expect(oldClips(canvas, copied)).toContain("第 2、3 段");
});

// The number is the position in `films` of the film whose frame must be drawn: 0 is the first
// film, 1 the copy. With no words changed, the copy is expected.
test.each([
  ["nothing", 1],
  ["the copy", 1],
  ["the first film", 0],
])(
  "a film that an agent copies lies below, and a first frame that it draws anew is the copy's, with new words in %s",
  async (changed, meant) => {
    const storyBible = { ...bibleOf({}), hasNobody: true as const };
    const { run, canvas, group } = await laidFilm([{ seconds: 10, prompt: "江边薄雾" }], {
      storyBible,
      keyframesFirst: true,
    });
    for (const install of [installContextMenu, installSelectionCommands, installOperations]) install(canvas);
    for (const install of [installNodeTools, installGraphTool]) install(canvas);
    Object.assign(canvas, { gesture: {} });
    await run();
    // Applies a tool and looks up the node that its answer names.
    const call = (tool: string, args: Fields) =>
      canvas.nodeById((canvas.applyTool(tool, args) as ToolResult).node_id);
    // The test environment does no layout, so without a size given here the checks of what is in
    // view would have nothing to measure.
    vi.spyOn(canvas.element("canvasViewport"), "getBoundingClientRect").mockReturnValue(
      new DOMRect(0, 0, 600, 300),
    );
    // The original is in view before the copying, so the copy has to be placed clear of it and
    // still be visible.
    expect(canvas.isInView(group)).toBe(true);
    const copy = call("canvas_graph_op", { action: "duplicate", node_id: group.id }) as LongNode;
    expect([overlaps(copy, group), canvas.isInView(copy)]).toEqual([false, true]);
    const films = [group, copy];
    // For "nothing" the index is -1, which gives undefined, and the loop below has no shots to
    // change.
    const film = films[["the first film", "the copy"].indexOf(changed)];
    for (const { id, prompt = "" } of film ? longformShots(canvas, film) : [])
      call("canvas_update_node", { id, prompt: prompt.replace("薄雾", "大雨") });
    const [frame] = films.map((one) => longfilmFrameNode(canvas, one, 0)!);
    // The tool gets a title and words but no id, so it has to decide itself which film's frame is
    // meant.
    const drawn = { kind: "image", title: frame.title, src: "rain.png", status: "ready", prompt: "大雨" };
    // The parent of the node that was written tells which film was chosen.
    expect(call("canvas_write_node", drawn)?.parentId).toBe(films[meant].id);
  },
);
