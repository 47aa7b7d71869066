/*
 * Works the canvas with mouse and keyboard as a user would, and reads the outcome from the canvas
 * state or from the page. One program and one page serve all tests, and each test opens a new,
 * empty project. Places on the screen come from box, which feeds drag and the mouse, while press
 * handles key combinations. A measured box is a snapshot, so it has to be taken again once a card
 * or the view has moved. Window size belongs to the shared page, and tests that change it put it
 * back.
 */
import type { KeyInput, MouseButton, Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { toast } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
// If the start fails, there is no program yet, and the question mark keeps that first error from
// being covered by a second one.
afterAll(() => program?.dispose());

let projects = 0;
/** Every test works on a canvas of its own. */
beforeEach(async () => {
  projects += 1;
  await page.evaluate(async (name) => {
    window.replica!.registerProject(name);
    window.replica!.openWorkspace(name);
    // The view and the keyboard are set when the page has been drawn.
    for (const _ of [1, 2]) await new Promise(requestAnimationFrame);
  }, `手 ${projects}`);
  await page.waitForSelector("#canvasPage:not([hidden])");
  // The page may still show the canvas of the test before. Waiting for zero nodes makes sure that
  // the new project is the one being worked on.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 0);
});

const state = () => page.evaluate(() => window.canvasDemo!.getState());
/**
 * Answers the first node of the type, so it suits tests with a single one. The exclamation mark
 * checks nothing: without such a node the result is undefined.
 */
const node = async (type: string) => (await state()).nodes.find((one) => one.type === type)!;
const hidden = (selector: string) => page.$eval(selector, (element) => (element as HTMLElement).hidden);

/**
 * Waits until the element is visible and its animations have ended, then gives its place in window
 * pixels. A cancelled animation rejects its promise, hence allSettled. An endless one would never
 * let this return. In the result middle is the horizontal centre and centre the vertical one.
 */
async function box(selector: string) {
  const found = await page.waitForSelector(selector, { visible: true });
  // A new card still grows into its place.
  await found!.evaluate((element) =>
    Promise.allSettled(element.getAnimations().map(({ finished }) => finished)),
  );
  const { x, y, width, height } = (await found!.boundingBox())!;
  return { x, y, right: x + width, bottom: y + height, middle: x + width / 2, centre: y + height / 2 };
}

async function drag(start: [number, number], end: [number, number], button: MouseButton = "left") {
  // A mouse moves in whole steps.
  const [from, to] = [start, end].map(([x, y]) => [Math.round(x), Math.round(y)] as const);
  await page.mouse.move(...from);
  await page.mouse.down({ button });
  // Several steps give the page moves between the press and the release, as a real drag does, and
  // not one jump.
  await page.mouse.move(...to, { steps: 5 });
  await page.mouse.up({ button });
}

/** "Control+Shift+z", as somebody presses it. */
async function press(keys: string) {
  const held = keys.split("+") as KeyInput[];
  const last = held.pop() as KeyInput;
  for (const key of held) await page.keyboard.down(key);
  await page.keyboard.press(last);
  for (const key of held.reverse()) await page.keyboard.up(key);
}

test("a text is made, written, moved, resized and connected to a table, which is filled with the keyboard", async () => {
  await page.mouse.click(500, 300, { count: 2 });
  await page.click("#addNodeMenu [data-node-type='text']");
  // Letters and a space, written right after the node is made. They have to end up in the text and
  // must not act as keys of the canvas, so the tool is checked to be "select" still.
  await page.keyboard.type("v 有 h");
  await press("Escape");
  expect(await node("text")).toMatchObject({ text: "v 有 h", width: 260, height: 175 });
  expect((await state()).tool).toBe("select");

  const before = await node("text");
  let card = await box("[data-node-type='text']");
  await drag([card.x + 60, card.y + 10], [card.x + 160, card.y + 60]);
  expect(await node("text")).toMatchObject({ x: before.x + 100, y: before.y + 50 });
  // The card has moved, so its corner is measured again before it is pulled. At a zoom of 1 a
  // pixel is a unit of the canvas: 260 + 40 gives 300 and 175 + 30 gives 205.
  card = await box("[data-node-type='text']");
  await drag([card.right, card.bottom], [card.right + 40, card.bottom + 30]);
  expect(await node("text")).toMatchObject({ width: 300, height: 205 });
  await page.mouse.click(card.x + 60, card.y + 10, { count: 2 });
  await page.keyboard.type("!");
  await press("Escape");
  expect((await node("text")).text).toBe("v 有 h!");

  const handle = await box(".node-handle");
  // Let go over empty ground, the line opens the menu for a new node, and choosing one there makes
  // the node and the edge together.
  await drag([handle.middle, handle.centre], [handle.middle + 150, handle.centre + 120]);
  // The open menu shows what the new node will be connected to.
  expect(await page.$(".edge-preview")).toBeTruthy();
  await page.click("#addNodeMenu [data-node-type='table']");
  expect((await state()).edges).toHaveLength(1);
  // The new table takes the keyboard at once. Tab goes one cell to the right and Enter one down in
  // the same column, so 甲 lands in row 0, column 0, 乙 in column 1 beside it, and 丙 under 乙.
  await page.keyboard.type("甲");
  await press("Tab");
  await page.keyboard.type("乙");
  await press("Enter");
  await page.keyboard.type("丙");
  await press("Enter");
  const filled = [
    ["甲", "乙", ""],
    ["", "丙", ""],
    ["", "", ""],
  ];
  expect((await node("table")).rows).toEqual(filled);
  await press("Escape");
  const cell = await box("[data-table-cell='2,2']");
  await page.mouse.click(cell.middle, cell.centre, { count: 2 });
  await page.keyboard.type("丁");
  await press("Enter");
  expect((await node("table")).rows![2]).toEqual(["", "", "丁"]);
  await press("Control+z");
  expect((await node("table")).rows).toEqual(filled);
  await press("Control+Shift+z");
  expect((await node("table")).rows![2]).toEqual(["", "", "丁"]);

  // A right press that ends an edit still means the cell under it.
  await page.mouse.click(cell.middle, cell.centre, { count: 2 });
  await page.keyboard.type("戊");
  await page.mouse.down({ button: "right" });
  // The press has ended the edit, which may draw the table anew. Two frames pass before the button
  // is released, so the menu has to find its cell in the table as it is then.
  await page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
  );
  await page.mouse.up({ button: "right" });
  await page.click("[data-context-action='table-row-delete']");
  // The third row is gone together with both the 丁 and the 戊 written into it. Had the menu lost
  // its cell, another row or none would be missing.
  expect((await node("table")).rows).toEqual(filled.slice(0, 2));
});

test("nodes are gathered, grouped, tidied and taken back, and one more is dropped into the group", async () => {
  await page.evaluate(() => {
    const places = [
      [60, 200],
      [360, 260],
      [700, 420],
    ];
    for (const [x, y] of places) window.canvasDemo!.addNode("text", { x, y, height: 120, isNew: false });
  });
  const places = async () =>
    (await state()).nodes.filter(({ type }) => type === "text").map(({ x, y }) => [x, y]);
  const start = await places();
  // The frame catches two of the three cards. That they are the first two shows in the next check,
  // where the second takes over the x of the first, 60 in place of 360.
  await drag([280, 150], [900, 440]);
  expect((await state()).selectedCount).toBe(2);
  await press("Control+g");
  await page.click("[data-group-action='tidy-menu']");
  await page.click("[data-tidy-kind='vertical']");
  expect((await places())[1][0]).toBe(start[0][0]);
  // This button takes back the places only. The group stays, and its title is used right after.
  await page.click("[data-group-action='tidy-undo']");
  expect(await places()).toEqual(start);

  const title = await box("[data-group-title]");
  await page.mouse.click(title.middle, title.centre, { count: 2 });
  await page.keyboard.type("片场");
  await press("Enter");
  const group = await node("group");
  expect(group.label).toBe("片场");

  const frame = await box("[data-node-type='group']");
  const loose = await box("[data-node-type='text']:last-child");
  await drag([loose.x + 60, loose.y + 10], [frame.middle, frame.bottom - 20]);
  expect((await state()).nodes.filter(({ parentId }) => parentId === group.id)).toHaveLength(3);
  // One undo has to reverse the whole drop, both the new place and the membership in the group.
  // The copy below relies on it, as the group then holds two cards again.
  await press("Control+z");
  expect(await places()).toEqual(start);

  // Text marked somewhere else must not keep the canvas from its keys.
  await page.evaluate(() => getSelection()!.selectAllChildren(document.querySelector("#zoomLabel")!));
  // Copies of the group and its children, gone with one key and back with another.
  const grip = await box("[data-node-type='group'] .badge");
  await page.mouse.click(grip.right + 30, grip.centre);
  await press("Control+c");
  await press("Control+v");
  // There are three cards and a group, 4 nodes. The copy brings the group and its two children, 3
  // more, which makes 7; deleting them leads back to 4.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 7);
  await toast(page, "已复制");
  await press("Delete");
  expect((await state()).nodes).toHaveLength(4);
  // The view goes far down, so that the copied group is out of sight. The next paste has to land
  // where the user is looking, inside the window that is 960 high.
  await page.mouse.wheel({ deltaY: 3000 });
  await page.waitForFunction(() => window.canvasDemo!.getState().panY < -2000);
  await press("Control+v");
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.length === 7);
  const pasted = await box("[data-node-type='group'].is-selected");
  expect(pasted.y > 0 && pasted.bottom < 960).toBe(true);
  // The first undo takes back the second paste, 7 to 4. The second brings back the deleted copies,
  // 4 to 7.
  await press("Control+z");
  await press("Control+z");
  expect((await state()).nodes).toHaveLength(7);
});

test("a copied card can be pasted into a message, also where the program has no window", async () => {
  const [text, picture] = await page.evaluate(() => {
    const src = document.createElement("canvas").toDataURL();
    const { addNode } = window.canvasDemo!;
    return [addNode("text", { text: "雨夜", title: "开场" }), addNode("image", { src })].map(
      (one) => one!.id,
    );
  });
  const attached = () =>
    page.evaluate(() => window.replica!.state.chatMentions.map(({ kind, name }) => [kind, name]));
  for (const [id, count] of [
    [text, 1],
    [picture, 2],
  ] as const) {
    await page.evaluate((id) => window.canvasDemo!.select([id]), id);
    // Copying is meant for the canvas and pasting for the message, so the keyboard is moved
    // between the two in each round. The count goes up by one each time, because the first
    // attachment stays.
    await page.focus("#canvasViewport");
    await press("Control+c");
    await toast(page, "已复制");
    await page.focus("#chatInput");
    await press("Control+v");
    await expect.poll(async () => (await attached()).length).toBe(count);
  }
  // A text card arrives as a file named after its title, and the picture under a general name.
  expect(await attached()).toEqual([
    ["text", "开场.md"],
    ["image", "image.png"],
  ]);
});

test("the wheel scrolls a chosen subject that is longer than its card, and moves the view over any other", async () => {
  await page.evaluate(() => {
    const members = Array.from({ length: 40 }, (_, at) => ({
      id: `m${at}`,
      name: `${at}`,
      src: `kelvo-media://media/${at}.png`,
      kind: "image",
    }));
    window.canvasDemo!.addNode("subject", { x: 300, y: 100, members } as object);
    window.canvasDemo!.select([]);
  });
  // Whoever presses its buttons has chosen it.
  await page.click("[data-subject-action='columns']");
  const card = await box(".node-subject");
  const scrolled = () => page.$eval(".node-subject", ({ scrollTop }) => scrollTop);
  const view = async () => (await state()).panY;
  const panY = await view();
  await page.mouse.move(card.middle, card.centre);
  await page.mouse.wheel({ deltaY: 100 });
  await expect.poll(scrolled).toBe(100);
  // The wheel must do one thing at a time: as the list took all 100 pixels, the view has to be
  // exactly where it was.
  expect(await view()).toBe(panY);
  // Clicked from inside the page. A click by the mouse would move the pointer and could scroll the
  // button into view, and the scroll position is just what is being checked.
  await page.$eval("[data-subject-remove='m9']", (button) => (button as HTMLElement).click());
  await page.waitForFunction(() => !document.querySelector("[data-subject-remove='m9']"));
  expect(await scrolled()).toBe(100);
  await page.evaluate(() => window.canvasDemo!.select([]));
  // The pointer still rests on the card, but nothing is chosen any more. The same wheel now moves
  // the view, and the list keeps its 100.
  await page.mouse.wheel({ deltaY: 50 });
  await expect.poll(view).toBeLessThan(panY);
  expect(await scrolled()).toBe(100);
});

test("the view follows the hand, and a right button that dragged it opens no menu", async () => {
  await page.evaluate(() => void window.canvasDemo!.addNode("text", { x: 300, y: 200, isNew: false }));
  const view = async () => {
    const { panX, panY, zoom } = await state();
    return [panX, panY, zoom];
  };
  const card = await box("[data-node-type='text']");
  await page.mouse.click(400, 700);
  const [x, y] = await view();
  await page.keyboard.down("Space");
  // The drag starts on the card, yet with the space bar held it moves the view and not the card.
  await drag([card.middle, card.centre], [card.middle + 50, card.centre + 40]);
  await page.keyboard.up("Space");
  expect(await view()).toEqual([x + 50, y + 40, 1]);
  await page.mouse.wheel({ deltaX: 10, deltaY: 100 });
  // The wheel is taken off what the drag has added: 50 - 10 leaves 40 and 40 - 100 leaves -60. The
  // right drag of -40 and 60 then leads back to the start, so the card's old box is valid again
  // below.
  await expect.poll(view).toEqual([x + 40, y - 60, 1]);
  await drag([card.middle, card.centre], [card.middle - 40, card.centre + 60], "right");
  expect(await view()).toEqual([x, y, 1]);
  expect([await hidden("#canvasContextMenu"), await hidden("#addNodeMenu")]).toEqual([true, true]);

  await page.mouse.move(card.x, card.y);
  await page.keyboard.down("Control");
  await page.mouse.wheel({ deltaY: -100 });
  await page.keyboard.up("Control");
  await page.waitForFunction(() => window.canvasDemo!.getState().zoom > 1.1);
  // What lay under the pointer still does.
  const zoomed = await box("[data-node-type='text']");
  // A precision of 0 digits allows less than half a pixel of drift. The pointer is on the card's
  // upper left corner, so that corner must stay in place while the rest grows.
  for (const moved of [zoomed.x - card.x, zoomed.y - card.y]) expect(moved).toBeCloseTo(0, 0);

  await page.mouse.click(card.x + 60, card.y + 10, { button: "right" });
  const menu = await box("#canvasContextMenu");
  expect(menu.x).toBeGreaterThan(card.x);
  await press("Escape");
  const ground = await box("#canvasViewport");
  // A press this close to the lower right corner leaves no room for a menu that opens right and
  // down. It has to be shifted to stay within the window of 1440 by 960.
  await page.mouse.click(ground.right - 20, ground.bottom - 20, { button: "right" });
  const adding = await box("#addNodeMenu");
  expect([adding.right < 1440, adding.bottom < 960]).toEqual([true, true]);
  await press("Escape");

  const { zoom } = await state();
  await page.click("#zoomLabel");
  await page.click("#zoomInput");
  await page.keyboard.type("3");
  // Escape drops the half-written number together with the menu, so the zoom is still the one read
  // before.
  await press("Escape");
  expect([await hidden("#zoomMenu"), (await state()).zoom]).toEqual([true, zoom]);
});

test.each([12, 25])(
  "zoomed out to %s percent, a press on the card beside a chosen one chooses that",
  async (percent) => {
    // As wide as a picture of 9:16.
    const [left, right] = await page.evaluate(() => {
      const { addNode } = window.canvasDemo!;
      // The cards are 197 wide with 40 between them. At 12 percent that is a card of about 24
      // pixels and a gap of about 5, at 25 percent about 49 and 10, so a plus beside the chosen
      // card easily reaches over its neighbour.
      return [0, 237].map((x) => addNode("text", { x, y: 0, width: 197, isNew: false })!.id);
    });
    await page.click("#zoomLabel");
    // Three clicks mark the old number, so that typing replaces it.
    await page.click("#zoomInput", { count: 3 });
    await page.keyboard.type(String(percent));
    await press("Enter");
    const [chosen, card] = [await box(`[data-node-id='${left}']`), await box(`[data-node-id='${right}']`)];
    await page.mouse.click(chosen.middle, chosen.centre);
    // The plus has its size for this view.
    await expect
      .poll(async () => (await box(".is-selected > .node-handle")).right)
      .toBeGreaterThan(card.middle);
    await page.mouse.click(card.middle, card.centre);
    expect(await page.$eval(".canvas-node.is-selected", (one) => (one as HTMLElement).dataset.nodeId)).toBe(
      right,
    );
    // Who only points at a card finds its plus still there on the way to it.
    await press("Escape");
    const pointed = ([x, y]: number[]) =>
      document.elementFromPoint(x, y)?.closest<HTMLElement>(".canvas-node")?.dataset.nodeId;
    // Four pixels to the right of the card there is no card any more, only its plus. The point has
    // to belong to the same node, or the pointer would lose the plus on its way there.
    expect(await page.evaluate(pointed, [card.right + 4, card.centre])).toBe(right);
    // A press chooses the card, and still ends where it began.
    const plus = await box(`[data-node-id='${right}'] > .node-handle`);
    await page.mouse.click(plus.right - 3, plus.centre);
    expect(await hidden("#addNodeMenu")).toBe(false);
  },
);

test("a clicked button leaves the space bar to the view, one that the keyboard has reached is pressed by it", async () => {
  const snaps = () =>
    page.$eval("[data-canvas-action='magnet']", (button) => button.getAttribute("aria-pressed"));
  await page.click("[data-canvas-action='magnet']");
  // Read after the click, which has itself switched the button. What counts is that the space bar
  // does not switch it back while the view moves by 50.
  const [before, { panX }] = [await snaps(), await state()];
  await page.keyboard.down("Space");
  await drag([500, 700], [550, 700]);
  await page.keyboard.up("Space");
  expect([await snaps(), (await state()).panX]).toEqual([before, panX + 50]);
  // A key is pressed before the focus is set, so that the keyboard and not the mouse was the last
  // thing used. The space bar then belongs to the button.
  await press("Tab");
  await page.focus("[data-canvas-action='magnet']");
  await press("Space");
  expect(await snaps()).not.toBe(before);
});

test("everything can be done without the mouse", async () => {
  await page.focus("#canvasViewport");
  await press("n");
  // Down and up again leads back to the entry where the menu started, which makes a text. So both
  // arrows are tried without changing the choice.
  await press("ArrowDown");
  await press("ArrowUp");
  await press("Enter");
  await page.keyboard.type("字");
  await press("Escape");
  expect((await node("text")).text).toBe("字");
  // Enter opens the chosen text with the cursor at its end, so 字 becomes 字句. Each time of writing
  // is one step for undo, which is why one undo leads back to 字 and not to an empty card.
  await press("Enter");
  await page.keyboard.type("句");
  await press("Escape");
  await press("Control+z");
  expect((await node("text")).text).toBe("字");
  await press("Control+Shift+z");
  await press("Shift+F10");
  expect(await page.$eval("#canvasContextMenu", (menu) => menu.contains(document.activeElement))).toBe(true);
  await press("ArrowDown");
  await press("Enter");
  // The entry reached by one step down makes a copy of the card. Backspace then removes just that
  // copy, as it is the chosen one.
  expect((await state()).nodes.map((one) => one.text)).toEqual(["字句", "字句"]);
  await press("Backspace");
  expect((await state()).nodes).toHaveLength(1);
  await press("Escape");
  expect((await state()).selectedCount).toBe(0);
  // Whatever the keyboard reaches inside a node selects it.
  await press("Tab");
  await press("Escape");
  expect((await state()).selectedCount).toBe(1);
});

test("in a small window menus are whole, and above what belongs to a picture", async () => {
  const size = page.viewport()!;
  // The page is shared, so the size is put back even when the test fails halfway.
  onTestFinished(() => page.setViewport(size));
  await page.setViewport({ width: 1280, height: 720 });
  const media = { mediaWidth: 1000, mediaHeight: 1000, width: 350, height: 373, isNew: false };
  const choose = (x: number, y: number) =>
    page.evaluate(
      (fields) => {
        const src = document.createElement("canvas").toDataURL();
        window.canvasDemo!.select([window.canvasDemo!.addNode("image", { ...fields, src })!.id]);
      },
      { ...media, x, y },
    );
  /** What of it cannot be pressed: cut off, or under something else. */
  const unreachable = (menu: string) =>
    page.$$eval(`${menu} > button, ${menu} > footer > button`, (buttons) => {
      const area = document.querySelector("#canvasArea")!.getBoundingClientRect();
      // A button counts as reached when it lies between the upper and lower edge of the canvas
      // area and a point at its centre hits it or something inside it. This finds both what is cut
      // off and what is covered.
      const isReached = (button: Element) => {
        const { x, y, width, height, top, bottom } = button.getBoundingClientRect();
        const found = document.elementFromPoint(x + width / 2, y + height / 2);
        return top >= area.top && bottom <= area.bottom && button.contains(found);
      };
      return buttons.filter((button) => !isReached(button)).map(({ textContent }) => textContent);
    });

  // Turns a place on the screen into one on the canvas at a zoom of 1. With panX at -200, x is
  // 200, and a card put at x + 150 shows 150 pixels from the edge.
  const { x, y } = await state().then(({ panX, panY }) => ({ x: -panX, y: -panY }));
  // One card stands high and one low, so the menu is tried with little room above and with little
  // room below.
  for (const top of [140, 330]) {
    await choose(x + 150, y + top);
    await page.click("[data-toolbar-more]");
    expect(await unreachable(".image-tool-more")).toEqual([]);
    await press("Escape");
  }
  await choose(x + 300, y + 190);
  await page.click("#zoomLabel");
  expect(await unreachable("#zoomMenu")).toEqual([]);
  // The assets are opened with the keyboard. The zoom menu has to close then too, without a press
  // of the mouse beside it.
  await page.focus("#canvasAssetsToggle");
  await press("Enter");
  expect(await hidden("#zoomMenu")).toBe(true);
  expect(await unreachable("#canvasAssets .asset-list")).toEqual([]);
});

test("a toolbar leaves with its card, and lies neither over the dock nor over the card that makes it anew", async () => {
  const size = page.viewport()!;
  onTestFinished(() => page.setViewport(size));
  await page.setViewport({ width: 1280, height: 720 });
  const { panX, panY } = await state();
  const [short, long] = await page.evaluate(
    (x, y) => {
      const src = document.createElement("canvas").toDataURL();
      const media = { src, mediaWidth: 1000, mediaHeight: 700, width: 350, height: 268, isNew: false };
      // One prompt is a single character and the other a sentence repeated nine times, so the
      // panel that shows it is tried with little and with much to hold. Both cards lie in the same
      // place.
      const prompts = ["雨", "电车在雨里慢慢驶过老城的街角，行人撑着伞，路灯一盏一盏亮起来。".repeat(9)];
      return prompts.map((prompt) => window.canvasDemo!.addNode("image", { ...media, x, y, prompt })!.id);
    },
    170 - panX,
    470 - panY,
  );
  const choose = (ids: string[]) => page.evaluate((ids) => window.canvasDemo!.select(ids), ids);
  for (const id of [short, long]) {
    await choose([id]);
    await page.click("[data-toolbar-more]");
    await page.click("[data-toolbar-action='regenerate']");
    const [bar, card] = [await box("#imageNodeToolbar"), await box("#generationOverlay")];
    // The toolbar may be above the panel or below it, but the two must not share any height.
    expect(bar.bottom <= card.y || bar.y >= card.bottom).toBe(true);
    await press("Escape");
  }

  const isAddReached = () =>
    page.$eval("#addNodeTrigger", (button) => {
      const { x, y, width, height } = button.getBoundingClientRect();
      return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  await choose([short, long]);
  await press("Control+g");
  const group = (await node("group")).id;
  await page.mouse.move(900, 300);
  for (const [id, toolbar] of [
    [long, "#imageNodeToolbar"],
    [group, "#canvasNodeToolbar"],
  ]) {
    await choose([id]);
    // Its upper edge shows at the lower end, then nothing of it.
    for (const [top, isGone] of [
      [660, false],
      [690, true],
    ] as const) {
      const { panY, nodes } = await state();
      const { y } = nodes.find((one) => one.id === id)!;
      // The wheel distance is worked out from where the node is now. With y at 470, panY at 0 and
      // a goal of 660 it is -190; the view moves by 190, and 470 + 190 is 660.
      await page.mouse.wheel({ deltaY: y + panY - top });
      await expect.poll(async () => y + (await state()).panY).toBe(top);
      // In a window 720 high a top edge at 660 still keeps the toolbar, and at 690 it has to be
      // hidden. In both cases the button of the dock must stay free.
      expect([await hidden(toolbar), await isAddReached()]).toEqual([isGone, true]);
    }
  }
});
