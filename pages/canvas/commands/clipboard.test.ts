// @vitest-environment happy-dom

import { beforeEach, expect, test } from "vitest";
import { whyAwaited } from "../../../common/models/unused-inputs";
import { promptMarker } from "../../../common/prompts/prompt-tokens";
import { wholeBridge } from "../../../tests/support/bridge";
import { copyUnderWay } from "../../shell/clipboard";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { modules } from "../modules";
import { inner } from "./inner";

let canvas: Canvas;
let toasts: string[];
/**
 * What the fake system clipboard holds. Tests replace data to play a copy made in another program;
 * the fake looks it up at the moment of reading, so a later replacement counts.
 */
const held: { data: any } = { data: {} };

beforeEach(async () => {
  held.data = {};
  // A copy left under way by one test would otherwise still be found by a paste in the next.
  delete window.copyUnderWay;
  const clipboard = {
    read: async () => ({ ok: true, data: held.data }),
    write: async (value: any) => {
      // A written picture is read back as "AAAA" whatever it was, so a test can use "BBBB" for one
      // that came from elsewhere. Text may arrive as an object with a text field or as a bare
      // string: "一行字" has no text property and is kept itself.
      held.data = value.image ? { image: { base64: "AAAA" } } : { text: value.text ?? value };
      return { ok: true, data: {} };
    },
  };
  const media = {
    save: async () => ({ ok: true, data: { mediaUrl: "kelvo-media://media/screenshot-1.png" } }),
  };
  // The bridge has to be in place before testCanvas installs the modules and the project is loaded
  // through it.
  window.kelvoDesktop = wholeBridge({ projects: fakeProjects().projects, clipboard, media });
  ({ canvas, toasts } = testCanvas(...modules));
  canvas.setProject("甲");
  // Nodes added before the project has loaded would not reliably belong to it, so each test starts
  // after this.
  await canvas.whenProjectLoaded();
});

// Covers positions, parent links and ids of a pasted group, first beside its source and then in a
// project that has none of the source nodes.
test("a copied group brings its children into another project", async () => {
  const nodes = [0, 1].map((index) => canvas.addNode("text", { x: index * 300, y: 0, text: `第 ${index}` })!);
  canvas.state.selected = new Set(nodes.map((node) => node.id));
  canvas.createGroupFromSelection();
  await inner(canvas).copySelected();
  // Each further paste lands beside the last, not on top of it.
  for (const _ of [1, 2]) await inner(canvas).performPaste();
  // In threes: two texts and their group, then the two pasted sets, in which the group comes
  // first. The group begins 24 left of its first child. The first paste is moved by 40 (0 becomes
  // 40, -24 becomes 16), the second by 75 from the source, and the distance of 300 between the
  // children stays.
  expect(canvas.state.nodes.map((node) => node.x)).toEqual([0, 300, -24, 16, 40, 340, 51, 75, 375]);
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  await inner(canvas).performPaste();
  const group = canvas.state.nodes.find((node) => node.type === "group")!;
  expect(canvas.groupChildren(group.id).map((node) => node.text)).toEqual(["第 0", "第 1"]);
  // Group and two children make three nodes; a smaller set would mean that two of them share an
  // id.
  expect(new Set(canvas.state.nodes.map((node) => node.id)).size).toBe(3);
});

// Whether a pasted storyboard keeps its film depends on what is already in the project it lands
// in. Beside its original the copy must not claim "渡口" too; in 乙, where no other table has that
// film, it keeps the name.
test("a storyboard stays its film's when both are brought into another project one by one", async () => {
  const table = canvas.addNode("table", { columns: ["镜号"], rows: [["Shot 1"]] })!;
  table.filmed = { film: "渡口" };
  canvas.state.selected = new Set([table.id]);
  await inner(canvas).copySelected();
  await inner(canvas).performPaste();
  // Kept as an object, because state.nodes shows the other project after the switch.
  const beside = canvas.state.nodes.at(-1)!;
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  await inner(canvas).performPaste();
  expect([beside, canvas.state.nodes[0]].map(({ filmed }) => filmed?.film)).toEqual(["", "渡口"]);
});

// The film's name is held in two places, filmed.film on the table and segment_group on the video,
// and both have to be renamed alike or the pasted parts would no longer belong together. After the
// deletion the name is free, so the first paste keeps "渡口"; the second finds it taken and becomes
// "渡口 2".
test("a film that is cut out stays that film where it is pasted first, and is another one where it comes again", async () => {
  canvas.addNode("table", { rows: [["Shot 1"]] })!.filmed = { film: "渡口" };
  canvas.addNode("video")!.segment_group = "渡口";
  canvas.state.selected = new Set(canvas.state.nodes.map(({ id }) => id));
  await inner(canvas).copySelected();
  canvas.deleteSelected();
  for (const _ of [1, 2]) await inner(canvas).performPaste();
  expect(canvas.state.nodes.map(({ filmed, segment_group }) => filmed?.film ?? segment_group)).toEqual([
    ...["渡口", "渡口"],
    ...["渡口 2", "渡口 2"],
  ]);
});

// Membership in the group follows the place where the copy lands, not merely the parentId that was
// copied.
test("a copy joins its source's group beside it, and is free wherever else it lands", async () => {
  const [text, other] = [0, 400].map((x) => canvas.addNode("text", { x, y: 0 })!);
  canvas.state.selected = new Set([text.id, other.id]);
  canvas.createGroupFromSelection();
  const { parentId } = canvas.nodeById(text.id)!;
  canvas.state.selected = new Set([text.id]);
  await inner(canvas).copySelected();
  const paste = async (anchor: { x: number; y: number } | null) => {
    await inner(canvas).performPaste({ anchor });
    return canvas.state.nodes.at(-1)!.parentId;
  };
  // The calls run in order: without an anchor the copy lands beside its source and joins the
  // group, while at x 4000, far from nodes at 0 and 400, it has no parent.
  expect([await paste(null), await paste({ x: 4000, y: 0 })]).toEqual([parentId, null]);
  // The group has been moved since.
  for (const node of canvas.state.nodes)
    if (node.id === parentId || node.parentId === parentId) node.x += 4000;
  // The same paste without an anchor that joined before: the group still exists, but no longer
  // where the copy lands, and adopting the copy would tie it to a distant group.
  expect(await paste(null)).toBeNull();
});

// The clipboard holds just the picture "AAAA" here, from which no prompt could be restored. That
// "猫" comes back shows that the paste uses the remembered node; the later text has to displace
// that memory.
test("a copied picture is pasted as the node it was; a later copied text as a text", async () => {
  canvas.addNode("image", { x: 0, y: 0, src: "kelvo-media://media/a.png", prompt: "猫" });
  await inner(canvas).copySelected();
  await inner(canvas).performPaste();
  expect(canvas.state.nodes[1]).toMatchObject({ type: "image", prompt: "猫" });
  await canvas.copyPlainText("一行字");
  await inner(canvas).performPaste();
  expect(canvas.state.nodes[2]).toMatchObject({ type: "text", text: "一行字" });
});

// A paste event in the chat field may be meant for the canvas. It is taken over when the current
// project is empty and the event brings no text; with cards there, or with words for the field,
// nothing is added and the event keeps its default.
test("copied cards reach a new canvas while the conversation has the keyboard, where its field gets nothing", async () => {
  const nodes = [0, 400].map((x) => canvas.addNode("text", { x, y: 0, text: "雨" })!);
  canvas.state.selected = new Set(nodes.map(({ id }) => id));
  await inner(canvas).copySelected();
  const paste = async (text: string) => {
    const clipboardData = new DataTransfer();
    if (text) clipboardData.setData("text/plain", text);
    // It has to bubble for listeners above the field to hear it, and be cancelable, since
    // defaultPrevented would otherwise stay false whatever a listener did.
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector("#chatInput")!.dispatchEvent(event);
    // Lets handlers that go on asynchronously run before the nodes are counted.
    await new Promise((resolve) => setTimeout(resolve));
    return [canvas.state.nodes.length, event.defaultPrevented];
  };
  // Who writes about a canvas with cards changes nothing on it.
  expect(await paste("")).toEqual([2, false]);
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  expect(await paste("帮我写个开场")).toEqual([0, false]);
  await paste("");
  // Polled, because putting in the two cards may take longer than the one timer turn that paste
  // waits.
  await expect.poll(() => canvas.state.nodes.length).toBe(2);
});

// The copy is checked twice: as a duplicate beside its sources, and in 乙, where neither picture
// exists as a node and the references have to carry the src themselves.
test("a copied card keeps the pictures that were connected, named in its prompt or not, also in another project", async () => {
  const [picture, street] = ["主图", "老街"].map(
    (title) => canvas.addNode("image", { x: 0, y: 0, src: `kelvo-media://media/${title}.png`, title })!,
  );
  const card = canvas.addNode("image", { x: 500, y: 0 })!;
  canvas.connectNodes(street.id, card.id);
  canvas.connectNodes(picture.id, card.id);
  card.prompt = `${promptMarker(picture.id)} 在雨里`;
  canvas.state.selected = new Set([card.id]);
  await inner(canvas).copySelected();
  canvas.duplicateSelected();
  const duplicate = canvas.state.nodes.at(-1)!;
  canvas.setProject("乙");
  await canvas.whenProjectLoaded();
  await inner(canvas).performPaste();
  for (const copy of [duplicate, canvas.state.nodes[0]]) {
    expect(canvas.promptTextForModel(copy)).toBe("@图2 在雨里");
    // The street was never named in the prompt, so its reference carries no viaPrompt; the main
    // picture's does.
    expect(copy.references.map(({ src, viaPrompt }) => [src, viaPrompt])).toEqual([
      [street.src, undefined],
      [picture.src, true],
    ]);
  }
});

// Three ways of copying must agree: a copied film points to the copied cup, and still to the
// original street, which was not copied along.
test.each(["pasted", "duplicated", "grouped"])(
  "a film that is %s with its picture is made from the copied picture, whatever is put there",
  async (way) => {
    const cup = canvas.addNode("image", { x: 0, y: 0, src: "cup.png", status: "ready" })!;
    const street = canvas.addNode("image", { x: 0, y: 600, src: "street.png", status: "ready" })!;
    const prompt = `${promptMarker(cup.id)} 在 ${promptMarker(street.id)} 慢慢转一圈`;
    const film = canvas.addNode("video", { x: 500, y: 0, prompt })!;
    for (const { id } of [cup, street]) canvas.connectNodes(id, film.id);
    // The reverse of the order of connecting, so the street is number 1 and the cup number 2. The
    // entries contain node ids, so the cup's entry has to be translated to its copy or the order
    // would be lost.
    film.videoRefOrder = [street, cup].map(({ id }) => `image:${id}`);
    canvas.state.selected = new Set([cup.id, film.id]);
    if (way === "grouped") canvas.createGroupFromSelection();
    if (way === "pasted") {
      await inner(canvas).copySelected();
      await inner(canvas).performPaste();
    } else canvas.duplicateSelected();

    // The film and the cup come last in each of the three ways; a copied group stands before its
    // children.
    const copies = canvas.state.nodes.slice(-2);
    const copyOf = (type: string) => copies.find((node) => node.type === type)!;
    canvas.putMedium(copyOf("image"), { src: "lamp.png" });
    canvas.putMedium(street, { src: "night.png" });
    const sent = () => canvas.referenceImagesFor(copyOf("video")).map(({ src }) => src);
    // Both changes arrive: "night.png" through the shared street, "lamp.png" through the copy's
    // own picture.
    expect(sent()).toEqual(["night.png", "lamp.png"]);
    expect(canvas.promptTextForModel(copyOf("video"))).toBe("@图2 在 @图1 慢慢转一圈");
    // Connecting the pair once more must not send the picture twice.
    canvas.connectNodes(copyOf("image").id, copyOf("video").id);
    expect(sent()).toEqual(["night.png", "lamp.png"]);
    // The original film follows the changed street too, but keeps its own "cup.png".
    expect(canvas.referenceImagesFor(film).map(({ src }) => src)).toEqual(["night.png", "cup.png"]);
  },
);

// Words reach a card through its connections, so a copy without them would be ordered with its
// prompt alone. The shop's text and the table must both go into the copied poster's prompt.
test("a copied card is ordered with the words that were connected to it", async () => {
  const [shop, rows] = [
    canvas.addNode("text", { x: 0, y: 0, text: "店名：外婆家" })!,
    canvas.addNode("table", { x: 0, y: 300, columns: ["招牌"], rows: [["红烧肉"]] })!,
  ];
  const poster = canvas.addNode("image", { x: 500, y: 0, prompt: "按文案做海报" })!;
  for (const { id } of [shop, rows]) canvas.connectNodes(id, poster.id);
  canvas.state.selected = new Set([poster.id]);
  canvas.duplicateSelected();
  await inner(canvas).copySelected();
  await inner(canvas).performPaste();
  const copies = canvas.state.nodes.slice(-2);
  for (const copy of copies)
    expect(canvas.generationPromptFor(copy)).toBe(canvas.generationPromptFor(poster));
  // Takes back the paste as one step, its connections included. Two remain for the poster and two
  // for the duplicate; a leftover connection would point to a node that is gone.
  canvas.undo();
  expect(canvas.state.edges.map(({ to }) => to)).toEqual(
    [poster, poster, copies[0], copies[0]].map(({ id }) => id),
  );

  canvas.state.selected = new Set([shop.id, poster.id]);
  canvas.duplicateSelected();
  const [ownShop, ownPoster] = canvas.state.nodes.slice(-2);
  // Edits the copied shop alone. The copied poster must take these words in place of the
  // original's, while the dishes still come from the table, which was not copied.
  ownShop.text = "店名：小南国";
  const ordered = canvas.generationPromptFor(ownPoster);
  for (const words of ["小南国", "红烧肉"]) expect(ordered).toContain(words);
  expect(ordered).not.toContain("外婆家");
});

// A subject brings the pictures of its members, and these can be exchanged after the copying. The
// copies therefore have to look the subject up when they are sent, not keep the pictures of that
// moment.
test("a copied card follows the subject that fed it, the copied one where that was copied along", () => {
  const [bag, mother] = [
    canvas.addNode("image", { src: "bag.png", status: "ready" })!,
    canvas.addNode("subject", {
      members: [{ id: "m", name: "正面", src: "old.png", role: "", section: "", versions: [] }],
    })!,
  ];
  const film = canvas.addNode("video", { prompt: "图1里的包给图2" })!;
  for (const { id } of [bag, mother]) canvas.connectNodes(id, film.id);
  const copied = (...nodes: CanvasNode[]) => {
    canvas.state.selected = new Set(nodes.map(({ id }) => id));
    canvas.duplicateSelected();
    return canvas.state.nodes.slice(-nodes.length);
  };
  const [alone] = copied(film);
  const [aunt, hers] = copied(mother, film);
  // The member also gets a new id, so a copy that held on to member "m" would miss "new.png".
  mother.members = [{ ...mother.members![0], id: "n", src: "new.png" }];
  aunt.members![0].src = "aunt.png";
  const sent = (node: CanvasNode) => canvas.referenceImagesFor(node).map(({ src }) => src);
  // The film copied alone shares the mother with the original; the one copied with her uses the
  // aunt. The bag stays first in all three, as the prompt's numbers demand.
  expect([film, alone, hers].map(sent)).toEqual([
    ["bag.png", "new.png"],
    ["bag.png", "new.png"],
    ["bag.png", "aunt.png"],
  ]);
});

// Run with an old picture and with none. An old src must not pass for the picture that is being
// drawn, and a missing one must not let the copy go ahead without it.
test.each([
  ["drawn anew", "old.png"],
  ["drawn for the first time", ""],
])("a film that is copied while its picture is being %s waits for it like the original", (_, src) => {
  const [her, bag] = [
    canvas.addNode("image", { title: "她", src, status: "generating" })!,
    canvas.addNode("image", { src: "bag.png", status: "ready" })!,
  ];
  const film = canvas.addNode("video", { prompt: `${promptMarker(her.id)} 走来，图2是她的包` })!;
  for (const { id } of [her, bag]) canvas.connectNodes(id, film.id);
  canvas.state.selected = new Set([film.id]);
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.at(-1)!;
  expect(whyAwaited(canvas.scene, copy)).toContain("「她」");
  canvas.putMedium(her, { src: "new.png", status: "ready" });
  // The finished picture takes the first place, where it was connected, and not the end of the
  // list. Otherwise the plain words "图2是她的包" would mean the wrong picture.
  expect(canvas.referenceImagesFor(copy).map((picture) => picture.src)).toEqual(["new.png", "bag.png"]);
  expect(canvas.promptTextForModel(copy)).toBe("@图1 走来，图2是她的包");
});

// Ids that point to other nodes are translated where the node was copied along and kept where it
// was not: one becomes its copy in both fields, while other stays the original.
test("a copied film was joined from the copies of its shots, and changed from that of its original", () => {
  const film = (fields: Partial<CanvasNode>) =>
    canvas.addNode("video", { src: "a", status: "ready", ...fields })!;
  const [one, other] = [film({}), film({})];
  const joined = film({ joinedFrom: [one.id, other.id], derivedFrom: one.id });
  canvas.state.selected = new Set([one.id, joined.id]);
  canvas.duplicateSelected();
  const [copy, joinedCopy] = canvas.state.nodes.slice(-2);
  expect(joinedCopy).toMatchObject({ joinedFrom: [copy.id, other.id], derivedFrom: copy.id });
});

// The prompt counts in plain words, which nothing can renumber. A picture connected to the copy
// later must therefore go behind the two it inherited.
test("the pictures of a copied film keep their numbers when another is connected", () => {
  const [cup, street, lamp] = ["cup", "street", "lamp"].map(
    (src) => canvas.addNode("image", { src, status: "ready" })!,
  );
  const film = canvas.addNode("video", { prompt: "图1里的杯子放在图2的街上" })!;
  for (const { id } of [cup, street]) canvas.connectNodes(id, film.id);
  canvas.state.selected = new Set([film.id]);
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.at(-1)!;
  canvas.connectNodes(lamp.id, copy.id);
  expect(canvas.referenceImagesFor(copy).map(({ src }) => src)).toEqual(["cup", "street", "lamp"]);
});

// In 乙 one frame is a node beside the film and the other exists just as a carried reference. With
// frame 1 copied, putting nodes before references would give "last", "first"; both runs must keep
// the order of the original.
test.each([0, 1])(
  "a film pasted into another project with only picture %i of two has them in their order",
  async (alone) => {
    const frames = ["first", "last"].map((src) => canvas.addNode("image", { src, status: "ready" })!);
    const film = canvas.addNode("video", { modelId: "video-frames" })!;
    for (const { id } of frames) canvas.connectNodes(id, film.id);
    canvas.state.selected = new Set([film.id, frames[alone].id]);
    await inner(canvas).copySelected();
    canvas.setProject("乙");
    await canvas.whenProjectLoaded();
    await inner(canvas).performPaste();
    const copy = canvas.state.nodes.find(({ type }) => type === "video")!;
    expect(canvas.referenceImagesFor(copy).map(({ src }) => src)).toEqual(["first", "last"]);
  },
);

// One subject can take up several numbers: front is 1, side is 2 and the cup is 3. Pasted without
// the subject, the card must still carry both of its pictures, or "图3" would point to nothing.
test.each(["image", "video"])(
  "the %s card pasted into another project without its subject counts the pictures as before",
  async (type) => {
    const picture = { name: "", role: "", section: "", versions: [] };
    const members = ["front", "side"].map((src) => ({ ...picture, id: src, src }));
    const her = canvas.addNode("subject", { title: "小雅", members })!;
    const cup = canvas.addNode("image", { src: "cup", status: "ready" })!;
    const card = canvas.addNode(type, { prompt: "图1的人拿着图3的杯子" })!;
    for (const { id } of [her, cup]) canvas.connectNodes(id, card.id);
    canvas.state.selected = new Set([card.id]);
    await inner(canvas).copySelected();
    canvas.setProject("乙");
    await canvas.whenProjectLoaded();
    await inner(canvas).performPaste();
    const [copy] = canvas.state.nodes;
    expect(canvas.referenceImagesFor(copy).map(({ src }) => src)).toEqual(["front", "side", "cup"]);
  },
);

// The copied film depends on the copied picture, so the original's being finished does not help
// it. It stays held back until that copy has a picture of its own.
test("a film that was copied with a picture that is still being drawn is not ordered without it", () => {
  const her = canvas.addNode("image", { status: "generating" })!;
  const film = canvas.addNode("video", { prompt: `${promptMarker(her.id)} 走来` })!;
  canvas.connectNodes(her.id, film.id);
  canvas.state.selected = new Set([her.id, film.id]);
  canvas.duplicateSelected();
  const [hers, copy] = canvas.state.nodes.slice(-2);
  canvas.putMedium(her, { src: "new.png", status: "ready" });
  expect(whyAwaited(canvas.scene, copy)).toContain(`「${hers.title}」还没有图片`);
  // A long film draws it with the shot that needs it.
  const plan = canvas.addNode("group", { longform: {} } as object)!;
  // A spread object stands in the group for this one question; the real copy stays outside and is
  // asked again below.
  expect(whyAwaited(canvas.scene, { ...copy, parentId: plan.id })).toBe("");
  canvas.putMedium(hers, { src: "aunt.png", status: "ready" });
  expect(whyAwaited(canvas.scene, copy)).toBe("");
});

// Markers in a prompt name a member's id. The copied subject needs new ids for its members: with
// "m" in both, the two markers would be the same string and both sides of the sentence would get
// one number.
test("the copy of a subject is named by itself", () => {
  const member = { id: "m", name: "正面", src: "old.png", role: "", section: "", versions: [] };
  const him = canvas.addNode("subject", { title: "老周", members: [member] })!;
  canvas.state.selected = new Set([him.id]);
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.at(-1)!;
  copy.members![0].src = "new.png";
  const [before, after] = [him, copy].map(({ members }) => promptMarker(members![0].id));
  const card = canvas.addNode("image", { prompt: `左边是${before}，右边是${after}` })!;
  for (const { id } of [him, copy]) canvas.connectNodes(id, card.id);
  expect(canvas.promptTextForModel(card)).toBe("左边是@图1，右边是@图2");
});

// The prompt's marker outlives the deleted node, so the film has to keep the picture itself.
// Without a connection it starts with a stored reference to "old.png", which must be brought up to
// "new.png" before the node is gone.
test.each([true, false])(
  "a picture that was named and is deleted goes along as it was last, connected or not: %s",
  (isWired) => {
    const her = canvas.addNode("image", { src: "old.png", status: "ready" })!;
    const named = { id: her.id, name: "她", src: "old.png", kind: "image" as const, viaPrompt: true };
    const references = isWired ? [] : [named];
    const film = canvas.addNode("video", { prompt: `${promptMarker(her.id)} 走到门口`, references })!;
    if (isWired) canvas.connectNodes(her.id, film.id);
    canvas.putMedium(her, { src: "new.png" });
    canvas.state.selected = new Set([her.id]);
    canvas.deleteSelected();
    expect(canvas.referenceImagesFor(film).map(({ src }) => src)).toEqual(["new.png"]);
  },
);

// The marker names the member, but what is deleted is the subject around it. The card has to keep
// the member's picture so that the marker still finds its number.
test("who is named and goes with their subject is still in the sentence", () => {
  const member = { id: "m", name: "正面", src: "him.png", role: "", section: "", versions: [] };
  const him = canvas.addNode("subject", { title: "老周", members: [member] })!;
  const card = canvas.addNode("image", { prompt: `${promptMarker("m")} 端茶` })!;
  canvas.connectNodes(him.id, card.id);
  canvas.state.selected = new Set([him.id]);
  canvas.deleteSelected();
  expect(canvas.promptTextForModel(card)).toBe("@图1 端茶");
  expect(canvas.referenceImagesFor(card).map(({ src }) => src)).toEqual(["him.png"]);
});

/** What a browser's tab brings, whose clipboard the program does not see. */
const pasteInTab = (text: string) => {
  // Every requested type gets the same text, and there are no files or items, so such a paste can
  // bring words but no picture.
  const clipboardData = { files: [], items: [], getData: () => text } as unknown as DataTransfer;
  // A plain Event with the clipboard data attached; it goes straight to performPaste and is never
  // dispatched.
  const event = Object.assign(new Event("paste"), { clipboardData }) as ClipboardEvent;
  return inner(canvas).performPaste({ event });
};

// The copy has to overwrite the old text in the system's clipboard even though pictures have no
// words to put there. Otherwise the next paste could bring "别处的旧文字" in place of the cards.
test("copied nodes without words leave no text that a prompt or another program could take", async () => {
  held.data = { text: "别处的旧文字" };
  for (const x of [0, 400]) canvas.addNode("image", { x, y: 0, src: `${x}.png` });
  canvas.state.selected = new Set(canvas.state.nodes.map((node) => node.id));
  await inner(canvas).copySelected();
  expect(held.data).toEqual({ text: "" });
  await pasteInTab("");
  expect(canvas.state.nodes.map((node) => node.type)).toEqual(["image", "image", "image", "image"]);
  await pasteInTab("别处的话");
  expect(canvas.state.nodes.at(-1)).toMatchObject({ type: "text", text: "别处的话" });
});

// The remembered nodes are used just as long as the clipboard agrees with them. Each paste here
// brings something else than the one before, so a stale memory or a stale text would show.
test("what was copied in another program after a card is what is pasted; the card's own words bring the card", async () => {
  canvas.addNode("text", { text: "雨夜\n长街", title: "开场" });
  await inner(canvas).copySelected();
  const pasted = () => canvas.state.nodes.at(-1);
  // The clipboard may return line ends as \r\n where the card has \n; that difference alone must
  // not make the card's words look foreign.
  await pasteInTab("雨夜\r\n长街");
  expect(pasted()).toMatchObject({ title: "开场 副本" });
  await pasteInTab("别处的话");
  expect(pasted()).toMatchObject({ text: "别处的话" });
  held.data = { text: "窗口里的话" };
  // Without an event the text is read from the bridge's clipboard, not from a paste event's data.
  await inner(canvas).performPaste();
  expect(pasted()).toMatchObject({ text: "窗口里的话" });
  held.data = { image: { base64: "BBBB" } };
  await inner(canvas).performPaste();
  expect(pasted()).toMatchObject({ src: "kelvo-media://media/screenshot-1.png" });
});

test("after a copied picture, a screenshot is pasted as what it is", async () => {
  canvas.addNode("image", { src: "kelvo-media://media/a.png", title: "猫" });
  await inner(canvas).copySelected();
  // Differs from the "AAAA" that the fake keeps for the canvas's own picture, so it counts as
  // copied later.
  held.data = { image: { base64: "BBBB" } };
  await inner(canvas).performPaste();
  expect(canvas.state.nodes.at(-1)).toMatchObject({ src: "kelvo-media://media/screenshot-1.png" });
});

// The event still brings "卡片", which matches the copied card, while the page's own copy is not yet
// written. The paste has to wait for that copy and then read the clipboard again.
test("a paste right after a copy on a web page brings that copy, not the nodes that were copied before", async () => {
  const { id } = canvas.addNode("text", { text: "卡片" })!;
  canvas.state.selected = new Set([id]);
  await inner(canvas).copySelected();
  // The timer makes the write finish after the paste has begun.
  const written = new Promise((resolve) => setTimeout(resolve)).then(
    () => (held.data = { text: "网页里的" }),
  );
  void copyUnderWay(written);
  await pasteInTab("卡片");
  expect(canvas.state.nodes.map(({ text }) => text)).toEqual(["卡片", "网页里的"]);
});

test("a paste that follows the copy at once finds what was copied, not what the system still holds", async () => {
  // A large photo is on its way to the clipboard for seconds.
  Object.assign(window.kelvoDesktop!.clipboard, { write: () => new Promise(() => undefined) });
  held.data = { text: "别处的旧文字" };
  const [{ id }, other] = [0, 400].map((x) => canvas.addNode("image", { x, y: 0, src: `${x}.png` })!);
  const pastes = [() => inner(canvas).performPaste(), () => pasteInTab("别处的旧文字")];
  // Two cards and a single one are both tried, each with a paste through the bridge and one
  // through an event.
  for (const selected of [[id, other.id], [id]]) {
    for (const paste of pastes) {
      canvas.state.selected = new Set(selected);
      // Not awaited, since the write never settles here; the timer below gives both calls their
      // turn.
      void inner(canvas).copySelected();
      void paste();
      await new Promise((resolve) => setTimeout(resolve));
    }
  }
  // Two originals, two pastes of two cards and two pastes of one: 2 + 4 + 2 = 8. A text among them
  // would have come from the old clipboard.
  expect(canvas.state.nodes.map((node) => node.type)).toEqual(Array(8).fill("image"));
});

// The third text has thirty lines, so keeping a fixed distance between the tops would not be
// enough; the real sizes have to be respected.
test("what is pasted or stuck on without a place of its own covers nothing; a place that was pointed at is kept", async () => {
  for (const text of ["一", "二", "三\n".repeat(30)]) {
    held.data = { text };
    await inner(canvas).performPaste();
    inner(canvas).addSpecialNode("tag");
  }
  const { nodes } = canvas.state;
  // A node overlaps itself, so a list with just that node means that it covers no other.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);
  expect(nodes).toHaveLength(6);
  // The anchor is the middle of the pasted text's width, not its left edge: 130 to the right of
  // the first node's x gives a node at that same x.
  await inner(canvas).performPaste({ anchor: { x: nodes[0].x + 130, y: 0 } });
  expect(nodes.at(-1)!.x).toBe(nodes[0].x);
});

// The project changes while the picture is still being saved. The paste has to remember where it
// began; looking up the current project at the end would put the screenshot into 乙.
test("a screenshot goes into the media folder, and into the project it was pasted in", async () => {
  held.data = { image: { base64: "AAAA", mime: "image/png" } };
  const pasting = inner(canvas).performPaste();
  canvas.setProject("乙");
  await pasting;
  expect(canvas.state.nodes).toHaveLength(0);
  canvas.setProject("甲");
  expect(canvas.state.nodes).toMatchObject([{ type: "image", src: "kelvo-media://media/screenshot-1.png" }]);
});

// When saving fails, the picture must not be kept as inline data instead. The paste reports false,
// adds no node and shows the error's own message.
test("a screenshot that cannot be stored is told, and never written into the project's own file", async () => {
  held.data = { image: { base64: "AAAA", mime: "image/png" } };
  const error = { code: "ENOSPC", message: "磁盘已满", hint: "" };
  Object.assign(window.kelvoDesktop!.media, { save: async () => ({ ok: false, error }) });
  expect(await inner(canvas).performPaste()).toBe(false);
  expect([canvas.state.nodes, toasts.at(-1)]).toEqual([[], "磁盘已满"]);
});

// Follows one table through a changed cell, an emptied heading, a cancelled edit and the row
// commands of its menu. A commit tidies the text: " a   b " loses its outer spaces and keeps one
// inside.
test("an edited cell is one undo step, an abandoned one none, and rows come and go", () => {
  const node = canvas.addNode("table", { x: 0, y: 0, columns: ["A", "B"], rows: [["1", "2"]] })!;
  const steps = canvas.page.history.length;
  const type = (text: string) => {
    const cell = document.querySelector<HTMLElement>(".is-cell-editing")!;
    cell.textContent = text;
    // Setting textContent fires no input event, so it is sent by hand, as typing would.
    cell.dispatchEvent(new Event("input", { bubbles: true }));
  };
  expect(canvas.focusTableCell(node.id, 0, 0)).toBe(true);
  type(" a   b ");
  // The progress of some generation redraws everything meanwhile.
  canvas.renderAll();
  // The redraw must leave the open cell and its untidied text alone, or words would vanish during
  // writing.
  expect(document.querySelector(".is-cell-editing")?.textContent).toBe(" a   b ");
  inner(canvas).endTableCellEdit();
  expect(node.rows).toEqual([["a b", "2"]]);
  // Row -1 is the heading. Emptied, it falls back to a name counted from one, so column 1 becomes
  // "列 2".
  canvas.focusTableCell(node.id, -1, 1);
  type("");
  inner(canvas).endTableCellEdit();
  expect(node.columns).toEqual(["A", "列 2"]);
  canvas.focusTableCell(node.id, 0, 1);
  type("weg");
  inner(canvas).endTableCellEdit("cancel");
  expect(node.rows).toEqual([["a b", "2"]]);
  // The cell and the heading make one step each; the cancelled "weg" makes none.
  expect(canvas.page.history.length).toBe(steps + 2);

  const cell = canvas.nodeElement(node.id)!.querySelector('[data-table-cell="0,0"]')!;
  // Fills canvas.menuEntries for this cell, from which run picks its commands.
  canvas.hooks.contextTarget.run(cell, node.id);
  const run = (action: string) => canvas.menuEntries.find((entry) => entry.action === action)!.run();
  run("table-row-delete");
  expect(toasts.at(-1)).toBe("至少保留一行");
  run("table-row-below");
  expect(node.rows).toEqual([
    ["a b", "2"],
    ["", ""],
  ]);
  // The new row opens for writing at its first cell, as the text shown there is still to come.
  expect(document.querySelector(".is-cell-editing")?.getAttribute("data-table-cell")).toBe("1,0");
});

// With the caret in a cell but nothing typed, another change can rewrite the same cell. Ending the
// edit must then neither commit the "b" that was there at the start nor restore it on cancel.
test("a cell that merely has the caret keeps nothing from being written there", () => {
  const node = canvas.addNode("table", { x: 0, y: 0, columns: ["A"], rows: [["a"], ["b"]] })!;
  const shown = () =>
    [...canvas.nodeElement(node.id)!.querySelectorAll("td")].map((cell) => cell.textContent);
  for (const [mode, text] of [
    ["commit", "y"],
    ["cancel", "z"],
  ] as const) {
    canvas.focusTableCell(node.id, 1, 0);
    node.rows = [["a"], [text]];
    canvas.renderAll();
    inner(canvas).endTableCellEdit(mode);
    // The data and the drawn cells are compared, since either could keep the old text on its own.
    expect([node.rows, shown()]).toEqual([
      [["a"], [text]],
      ["a", text],
    ]);
  }
});
