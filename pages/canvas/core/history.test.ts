// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import type { Canvas } from "./canvas";
import type { AddNodeOptions } from "./model";
import type { CanvasNode } from "./types";

/**
 * These tests drive the undo history of a canvas as its callers do: they change node records
 * directly, let the step end, then press undo or redo and compare the document. A step owns what
 * changes between its opening and its closing, so where a wait falls decides what an undo takes.
 * Anything written outside a step must outlive the undo. Each test starts on a fresh canvas, so no
 * steps carry over.
 */
let canvas: Canvas;
beforeEach(() => {
  ({ canvas } = testCanvas());
});
const add = (type: string, fields: AddNodeOptions = {}) => canvas.addNode(type, { x: 0, y: 0, ...fields })!;
/**
 * Looks the node up again by id, because an undo or redo may put a new record in its place and a
 * reference taken earlier would then be stale.
 */
const now = ({ id }: CanvasNode) => canvas.nodeById(id);
/** What a user does, and after that everything else. */
async function step(change: () => unknown) {
  canvas.pushHistory();
  change();
  // pushHistory queues the closing of the step as a microtask, which runs before this await
  // resumes. Whatever the test writes afterwards is outside the step.
  await null;
}
const member = (id: string) => ({ id, name: id, src: `${id}.png`, role: "", section: "", versions: [] });

test("what is found out about a picture after a step outlives its undo, whatever field holds it", async () => {
  const picture = add("image", { src: "a.png" });
  await step(() => (picture.x = 500));
  Object.assign(picture, { layerScanCache: { layers: ["人"] }, hidden: true });
  canvas.undo();
  expect(now(picture)).toMatchObject({ x: 0, layerScanCache: { layers: ["人"] }, hidden: true });
});

test("a deleted member comes back, and what was found out about the others stays", async () => {
  const subject = add("subject", { members: ["a", "b", "c"].map(member) });
  await step(() => (subject.members = subject.members!.filter(({ id }) => id !== "b")));
  // With "b" gone, index 1 is "c". The step is closed, so the new name belongs to none.
  subject.members![1].name = "认出的人";
  canvas.undo();
  expect(now(subject)!.members!.map(({ name }) => name)).toEqual(["a", "b", "认出的人"]);
});

test("one keeps typing in one step; what others do meanwhile is theirs", async () => {
  const card = add("image", { prompt: "" });
  const fields = ["prompt"] as const;
  // The same array has to be passed on each call: beginTyping compares the fields by identity, and
  // another array would begin a new step.
  canvas.beginTyping(card, fields);
  const typing = canvas.openStep;
  card.prompt = "山";
  await null;
  // Closes the typing with "" to "山", writes outside any step, then reopens the same step with
  // "山（译）" as its new starting point. The undo therefore stops at that text.
  canvas.inStep(undefined, () => Object.assign(card, { prompt: "山（译）" }));
  canvas.beginTyping(card, fields);
  Object.assign(card, { prompt: "山（译）水", count: 3 });
  expect(canvas.openStep).toBe(typing);
  canvas.undo();
  expect(now(card)).toMatchObject({ prompt: "山（译）", count: 3 });
});

test("two gestures on the same node are taken back one by one", async () => {
  const text = add("text");
  for (const x of [100, 250]) {
    const before = canvas.takeSnapshot();
    text.x = x;
    // The change is already made here, so only the snapshot still knows the old x. The steps hold
    // 0 to 100 and 100 to 250.
    canvas.pushHistory(before, { nodes: [text.id], fields: ["x", "y"] });
    await null;
  }
  canvas.undo();
  expect(now(text)?.x).toBe(100);
  canvas.undo();
  expect(now(text)?.x).toBe(0);
});

test("a long work goes on with its step, unless that has been undone", async () => {
  const [film, text] = [add("video"), add("text")];
  const { title } = film;
  const work = canvas.pushHistory();
  film.title = "一";
  await step(() => (text.x = 300));
  // The step is no longer the newest but still in the history, so "一" to "二" is added to it and
  // the first undo leaves the title alone.
  canvas.inStep(work, () => (film.title = "二"));
  canvas.undo();
  expect([now(text)?.x, now(film)?.title]).toEqual([0, "二"]);
  canvas.undo();
  expect(now(film)?.title).toBe(title);
  // The step now waits among those to redo, so it takes nothing more: y stays 70 and is not part
  // of the redo.
  canvas.inStep(work, () => (now(film)!.y = 70));
  canvas.redo();
  expect(now(film)).toMatchObject({ title: "二", y: 70 });
});

test("a step that orders something after a wait ends there: what is found out later outlives its undo", async () => {
  const [picture, text] = [add("image", { src: "a.png" }), add("text")];
  const work = canvas.pushHistory();
  text.x = 300;
  await null;
  canvas.inStep(work, () => canvas.beginRun(picture, { status: "queued" }));
  picture.layerScanCache = { layers: ["人"] };
  canvas.undo();
  expect([now(text)?.x, now(picture)?.layerScanCache]).toEqual([0, { layers: ["人"] }]);
});

test("what hangs on a node that an undo takes comes back with it", async () => {
  const text = add("text");
  await null;
  const group = add("group", { x: 900 });
  await null;
  // As an agent does it who ends its step before the user's.
  text.parentId = group.id;
  canvas.state.edges.push({ id: "edge-1", from: text.id, to: group.id });
  // The parent and the edge were set after the group's step had closed. The undo clears them
  // because their group goes, and records that in the step, which lets the redo restore them.
  canvas.undo();
  expect([now(group), now(text)?.parentId, canvas.state.edges]).toEqual([undefined, null, []]);
  canvas.redo();
  expect([now(text)?.parentId, canvas.state.edges.length]).toEqual([group.id, 1]);
});

test("a press that would change nothing takes back the step before", async () => {
  const text = add("text");
  await step(() => (text.x = 300));
  // An empty step without a part stays in the history until an undo meets it, drops it and goes on
  // to the move. The adding of the text is the one step left.
  await step(() => undefined);
  canvas.undo();
  expect([now(text)?.x, canvas.page.history.length, canvas.page.future.length]).toEqual([0, 1, 1]);
});

test("a redo after further edits brings back what an undo took off the canvas, and repeats nothing else", async () => {
  const text = add("text");
  await null;
  add("image", { src: "paid.png" });
  await null;
  await step(() => (text.x = 300));
  for (const _ of ["the move", "the picture"]) canvas.undo();
  // A new edit by the user drops the undone move from the redo list, but keeps the step whose
  // picture no card shows any more.
  await step(() => (now(text)!.y = 70));
  for (const _ of ["the picture", "nothing"]) canvas.redo();
  expect(canvas.state.nodes).toMatchObject([{ x: 0, y: 70 }, { src: "paid.png" }]);
});

test("a panorama goes with the hidden picture that it was made from, and a redo after further edits brings both", async () => {
  await step(() => {
    const { id } = add("panorama", { within: true, status: "generating" });
    add("image", { within: true, hidden: true, derivedFor: id });
  });
  // A src that arrives after the making would normally keep a card through the undo. The picture
  // is exempt through derivedFor, the panorama because it was already generating when made.
  for (const node of canvas.state.nodes) Object.assign(node, { src: "paid.png", status: "ready" });
  canvas.undo();
  expect(canvas.state.nodes).toEqual([]);
  add("text");
  await null;
  canvas.redo();
  expect(canvas.state.nodes.map(({ type }) => type)).toEqual(["panorama", "image", "text"]);
});

test("while others work, the user can still redo everything; what has lost its group stands alone", async () => {
  const group = add("group");
  await null;
  const text = add("text", { parentId: group.id });
  await null;
  canvas.undo();
  // Work done apart does not shorten the redo list, even when it begins a step itself, so the text
  // can still return after its group is gone.
  canvas.inStep(undefined, () => {
    canvas.pushHistory();
    canvas.state.nodes = [];
  });
  canvas.redo();
  expect(canvas.state.nodes).toMatchObject([{ id: text.id, parentId: null }]);
});
