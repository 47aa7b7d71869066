// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { friendlyMessage } from "../../friendly-message";
import { installContextMenu } from "../commands/context-menu";
import { installSelectionCommands } from "../commands/selection";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import type { CanvasNode } from "../core/types";
import { installGroups } from "../groups/groups";
import { job, picture, startCanvas } from "./canvas.fixture";
import { unansweredTask } from "./failures";
import { inner } from "./inner";

/** The same numbers every time. */
function dice(seed: number) {
  // The generator is rebuilt from its seed for a test case, so a failing case replays with the
  // same draws.
  let state = seed;
  return (sides: number) => {
    // Math.imul keeps the product exact in 32 bits and the mask leaves a non-negative 31-bit
    // state. The shift drops the low bits, which repeat quickly in this kind of generator. From
    // seed 0 the first state is 12345, shifted to 48, so a roll of 30 gives 18.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return (state >> 8) % sides;
  };
}

/**
 * Snapshots are compared after many later edits, some of which change a node in place, so they
 * must not share its objects. isNew and reveal are left out: two documents that differ only there
 * count as equal.
 */
const documentOf = ({ state }: Canvas) => ({
  nodes: clonePlain(state.nodes).map(({ isNew: _, reveal: __, ...node }) => node),
  edges: clonePlain(state.edges),
});

/** What users do; `firsts` gathers the first picture of every card that had none. */
function actionsOn(canvas: Canvas, roll: (sides: number) => number) {
  const { state } = canvas;
  const firsts = new Map<string, string>();
  // With nothing fitting, roll(1) is asked instead of roll(0), because a remainder by zero is NaN.
  // The answer is then undefined, which the callers have to bear.
  const any = (fits: (node: CanvasNode) => boolean = () => true) => {
    const nodes = state.nodes.filter(fits);
    return nodes[roll(nodes.length || 1)] as CanvasNode | undefined;
  };
  // Draws twice with replacement, so the selection holds two nodes, one if the same was drawn
  // twice, or none on an empty canvas.
  const withSome = (command: () => unknown) => () => {
    state.selected = new Set([any()?.id, any()?.id].filter((id) => id !== undefined));
    command();
  };
  const isCard = ({ type }: CanvasNode) => type === "image";

  async function buy() {
    const card = any(isCard);
    if (!card) return;
    // Has to be read before the order, which puts a picture on the card.
    const isFirst = !card.src;
    await canvas.submitGeneration(card);
    // Looked up again after the wait, so that the size goes to the node the canvas holds now and
    // not to the object drawn before.
    const now = canvas.nodeById(card.id)!;
    // Width and height run from 500 to 1300 in steps of 100, which stands in for a picture
    // reporting its real size once it has loaded.
    const [width, height] = [500 + 100 * roll(9), 500 + 100 * roll(9)];
    canvas.aboutMedium(now, () => canvas.setMediaNodeDisplaySize(now, width, height));
    if (isFirst) firsts.set(card.id, now.src!);
  }
  // The first entry must stay the one that adds an image card, because work() takes index 0 for
  // its first three steps.
  const edits: (() => unknown)[] = [
    () => canvas.addNode("image", { prompt: "山", x: 100 * roll(30), y: 100 * roll(30) }),
    () => canvas.addNode("text", { text: `${roll(99)}` }),
    () => canvas.connectNodes(any()?.id, any(isCard)?.id),
    () => {
      // The snapshot is taken here, ahead of the move, since pushHistory below wants the state to
      // go back to.
      const [node, before] = [any((one) => !canvas.isGroup(one)), canvas.takeSnapshot()];
      if (!node) return;
      // Moves by 10 to 509, never by nothing. The group is synced afterwards, so the parentId read
      // below is the one after the move, or an empty string outside a group.
      node.x += 10 + roll(500);
      canvas.syncGroupsOf([node.id]);
      const nodes = [node.id, node.parentId ?? ""];
      canvas.pushHistory(before, { nodes, fields: ["x", "y", "parentId"] });
    },
    withSome(canvas.createGroupFromSelection),
    () => canvas.ungroupNode(any(canvas.isGroup)?.id),
    withSome(canvas.deleteSelected),
    withSome(canvas.duplicateSelected),
  ];
  // Buying is listed three times to make it likelier: together with the eight edits it is 3 of 13
  // actions.
  return { edits, others: [canvas.undo, canvas.redo, buy, buy, buy], firsts };
}

async function startHistory(seed: number) {
  let bought = 0;
  const { canvas } = await startCanvas({ image: () => picture(`${(bought += 1)}.png`) });
  // Must run before actionsOn, which reads the commands off the canvas while it builds its lists;
  // one installed later would be missing there.
  for (const install of [installContextMenu, installSelectionCommands, installGroups]) install(canvas);
  const roll = dice(seed);
  const { edits, others, firsts } = actionsOn(canvas, roll);
  /** Begins with three cards. */
  async function work(count: number, actions: (() => unknown)[], before?: () => void) {
    for (let at = 0; at < count; at += 1) {
      before?.();
      // Steps 0 to 2 add image cards, so that later draws find something to work on. From then on
      // the dice choose among all actions given.
      await actions[at < 3 ? 0 : roll(actions.length)]();
      // Gives work queued as a microtask its turn before the next step begins.
      await null;
    }
  }
  return { canvas, edits, others, firsts, work };
}

test.each([1, 2, 3, 4])("every undo leads to where its step began (%i)", async (seed) => {
  const { canvas, edits, work } = await startHistory(seed);
  const states: ReturnType<typeof documentOf>[] = [];
  await work(50, edits, () => {
    // Written before each step under the current history length. A step that records nothing lets
    // the next one overwrite the same slot, so the slot keeps the document from just before the
    // entry was pushed. If a step takes the length from 2 to 3, states[2] is what the undo from 3
    // must show.
    states[canvas.page.history.length] = documentOf(canvas);
  });
  while (canvas.page.history.length > 0) {
    canvas.undo();
    expect(documentOf(canvas)).toEqual(states[canvas.page.history.length]);
  }
});

test.each([1, 2, 3, 4, 5, 6])(
  "whatever is undone, what was paid for stays, and all can be redone (%i)",
  async (seed) => {
    const { canvas, edits, others, firsts, work } = await startHistory(seed);
    await work(40, [...edits, ...others]);
    // The random work contains undos, so redo steps may already be waiting at its end. Their
    // number is kept, and the redo loop below stops there instead of running past `before`.
    const [before, { length }] = [documentOf(canvas), canvas.page.future];
    while (canvas.page.history.length > 0) canvas.undo();
    // Undoing everything also undoes adding the cards, yet those with a first picture must still
    // exist and show exactly that one.
    for (const [id, src] of firsts) expect(canvas.nodeById(id)?.src).toBe(src);
    while (canvas.page.future.length > length) canvas.redo();
    expect(documentOf(canvas)).toEqual(before);
  },
);

test("a paid card in a group keeps its place and picture when everything is undone", async () => {
  const { canvas } = await startHistory(0);
  const cards = [0, 500].map((x) => canvas.addNode("image", { prompt: "山", x, y: 0 })!);
  canvas.state.selected = new Set(cards.map(({ id }) => id));
  const group = canvas.createGroupFromSelection()!;
  await canvas.submitGeneration(cards[1]);
  while (canvas.page.history.length > 0) canvas.undo();
  // Matching an array also checks its length: the unpaid card and the group are gone, and the paid
  // card stands alone at its own x of 500.
  expect(canvas.state.nodes).toMatchObject([
    { id: cards[1].id, x: 500, y: 0, src: "kelvo-media://media/1.png", status: "ready" },
  ]);
  while (canvas.page.future.length > 0) canvas.redo();
  expect(canvas.groupChildren(group.id).map(({ id }) => id)).toEqual(cards.map(({ id }) => id));
});

test("a card that waits to be sent is bought with its words and references, whatever is undone, and keeps them", async () => {
  // The promise executor runs at once, so `deliver` is the real resolver before any order can
  // start.
  let deliver = () => undefined as void;
  const delivered = new Promise<void>((resolve) => (deliver = resolve));
  const { canvas, sent } = await startCanvas({ image: () => delivered.then(() => picture()) });
  await canvas.syncGenerationLimit();
  const source = canvas.addNode("image", { x: 0, y: 0, src: "sea.png" })!;
  const orders: Promise<void>[] = [];
  for (const words of ["甲", "乙", "丙"]) {
    const card = canvas.addNode("image", { x: 500, y: 0 })!;
    canvas.connectNodes(source.id, card.id);
    canvas.beginTyping(card, ["prompt"]);
    card.prompt = words;
    orders.push(canvas.submitGeneration(card));
    await expect.poll(() => canvas.nodeById(card.id)?.status).toMatch(/queued|generating/);
  }
  // The third order is held back by the generation limit, so its request is still unsent when the
  // undos below begin.
  expect(sent).toHaveLength(2);
  for (let presses = 0; presses < 20; presses += 1) canvas.undo();
  deliver();
  await Promise.all(orders);
  const bought = ["甲", "乙", "丙"].map((prompt) => ({ prompt, refImages: ["sea.png"] }));
  // The third entry is the point here: it went out after the undos and still carries its words and
  // the connected picture.
  expect(sent).toMatchObject(bought);
  expect(canvas.state.nodes).toMatchObject([{ src: "sea.png" }, ...bought.map(({ prompt }) => ({ prompt }))]);
});

test("a card whose film is paid for but could not be asked about yet outlives an undo, and gets it", async () => {
  const { canvas } = await startCanvas();
  const { id } = canvas.addNode("video", { x: 0, y: 0 })!;
  await null;
  const error = friendlyMessage(unansweredTask({ message: "网络中断" }));
  // Puts the card in the state that an unanswered video task leaves behind: an error, but with the
  // task's id still on it.
  Object.assign(canvas.nodeById(id)!, { status: "error", remoteTaskId: "t", error });
  canvas.undo();
  await inner(canvas).settleGenerationJob("甲", job({ nodeId: id }));
  expect(canvas.nodeById(id)?.src).toBe("kelvo-media://media/late.mp4");
});

test("the copy of a card whose film is still to come goes with one undo", async () => {
  const { canvas } = await startCanvas();
  installContextMenu(canvas);
  installSelectionCommands(canvas);
  const error = friendlyMessage(unansweredTask({ message: "网络中断" }));
  const { id } = canvas.addNode("video", { x: 0, y: 0, status: "error", remoteTaskId: "t", error })!;
  await null;
  canvas.state.selected = new Set([id]);
  canvas.duplicateSelected();
  canvas.undo();
  // The original keeps its place and the copy disappears, although the film of the original is
  // still awaited.
  expect(canvas.state.nodes.map((node) => node.id)).toEqual([id]);
});

test("a picture that was undone comes back with a redo also when its card has made another since, which an undo shows again", async () => {
  const { canvas } = await startHistory(0);
  const { id } = canvas.addNode("image", { x: 0, y: 0, prompt: "山" })!;
  const make = () => canvas.submitGeneration(canvas.nodeById(id)!);
  // Leaves 1.png made, 2.png made and undone, then 3.png made on top of 1.png.
  for (const order of [make, make, canvas.undo, make]) await order();
  const seen = [canvas.redo, canvas.undo, canvas.undo].map((press) => {
    press();
    return canvas.nodeById(id)?.src?.split("/").at(-1);
  });
  // The redo brings 2.png although 3.png was made since, the first undo returns to 3.png and the
  // second to 1.png.
  expect(seen).toEqual(["2.png", "3.png", "1.png"]);
});

test("who presses undo while a card's next picture is made still gets back to the words of the one before", async () => {
  let deliver = () => undefined as void;
  const next = new Promise<void>((resolve) => (deliver = resolve));
  let count = 0;
  const { canvas } = await startCanvas({
    image: async () => {
      count += 1;
      // Only the second picture waits for `deliver`; the first must arrive at once to be the one
      // returned to.
      if (count === 2) await next;
      return picture(`${count}.png`);
    },
  });
  const { id } = canvas.addNode("image", { x: 0, y: 0, prompt: "山" })!;
  await canvas.submitGeneration(canvas.nodeById(id)!);
  canvas.beginTyping(canvas.nodeById(id)!, ["prompt"]);
  canvas.nodeById(id)!.prompt = "水";
  const order = canvas.submitGeneration(canvas.nodeById(id)!);
  await expect.poll(() => canvas.nodeById(id)?.status).toBe("generating");
  for (let presses = 0; presses < 3; presses += 1) canvas.undo();
  // The words being generated stay on the card while its order runs, however often undo is
  // pressed.
  expect(canvas.nodeById(id)?.prompt).toBe("水");
  deliver();
  await order;
  // Two presses, as the arrived picture and the changed words are separate steps; the labels only
  // name them.
  for (const _ of ["the picture", "the words"]) canvas.undo();
  expect(canvas.nodeById(id)).toMatchObject({ src: "kelvo-media://media/1.png", prompt: "山" });
});

test("while a card's next picture is made, an undo still leads to the one before the last", async () => {
  let count = 0;
  const { canvas } = await startCanvas({
    // The third order gets a promise that never settles, so the card stays in generation until the
    // test ends. That is why the order below is not awaited.
    image: () => (count < 2 ? picture(`${(count += 1)}.png`) : new Promise(() => undefined)),
  });
  const { id } = canvas.addNode("image", { x: 0, y: 0, prompt: "山" })!;
  for (const _ of ["first", "second"]) await canvas.submitGeneration(canvas.nodeById(id)!);
  void canvas.submitGeneration(canvas.nodeById(id)!);
  await expect.poll(() => canvas.nodeById(id)?.status).toBe("generating");
  canvas.undo();
  expect(canvas.nodeById(id)?.src).toBe("kelvo-media://media/1.png");
});
