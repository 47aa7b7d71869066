// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from "vitest";
import { promptMarker } from "../../../common/prompts/prompt-tokens";
import { testCanvas } from "../canvas.fixture";
import type { Canvas } from "../core/canvas";
import { installOperations } from "../core/operations";
import type { CanvasNode } from "../core/types";
import { modules } from "../modules";
import { longfilmFrameNode, longformShots } from "../planners/long/group";
import { copyGroup, laidFilm, order, plannedFilm } from "../planners/long/long.fixture";
import { replanLongfilm } from "../planners/long/replan";
import { installGraphTool } from "./graph";
import { installNodeTools } from "./nodes";

/** An agent that reads a card, and gives its list back as it is to be. */
function agentOn(canvas: Canvas) {
  // The last state that each card was read in, by id. It belongs to one agentOn call, so a second
  // agent on the same canvas starts as one that has seen nothing.
  const seen: Record<string, string> = {};
  function call(operation: string, args: { id: string } & Record<string, unknown>) {
    const given = { with_photos: true, seen: seen[args.id] ?? "", ...args };
    const answer = canvas.applyTool(operation, given) as any;
    // An answer without a state, such as a refusal may be, keeps the one from before.
    seen[args.id] = answer.data?.state ?? seen[args.id];
    return answer;
  }
  // Photos are asked for by default, so the ids include those that only lie on the card; the tests
  // give back this list with single entries exchanged.
  const read = (id: string) =>
    call("canvas_get_node", { id, told: true }).data.upstream.map((one: CanvasNode) => one.id) as string[];
  const update = (id: string, args: object) => call("canvas_update_node", { id, ...args });
  return { read, update };
}

const shown = (canvas: Canvas, node: CanvasNode) =>
  canvas.referenceImagesFor(node).map(({ src }) => src.split("/").at(-1)!.split(".")[0]);
/** The words as their model gets them, with the pictures in the place of their numbers. */
const told = (canvas: Canvas, node: CanvasNode) =>
  canvas
    .promptTextForModel(node)
    .replace(/@图(\d)/g, (_, number) => shown(canvas, node)[number - 1]?.replace(/.+/, "「$&」") ?? "");

let canvas: Canvas;
// Each test starts on its own canvas. The film tests use the one from their fixture instead, which
// shadows this variable.
beforeEach(async () => {
  window.kelvoDesktop = undefined;
  ({ canvas } = testCanvas(...modules));
  await canvas.restoreProjectFromDisk();
});

/**
 * Looks for the title before it makes a card, so the same name means the same card throughout a
 * test, also in both rounds of the table below.
 */
const cardOf = (title: string) =>
  canvas.state.nodes.find((node) => node.title === title) ??
  canvas.addNode("image", { title, src: `${title}.png`, status: "ready" })!;
/**
 * Names that begin with 照 stand for photos without a node; they exist only as references on a
 * card.
 */
const idOf = (name: string) => (name.startsWith("照") ? `reference-${name}` : cardOf(name).id);

// Each row has the list before, the list given, the new words if there are some, the pictures then
// sent and the words as the model reads them. In the third row two cards go and one comes: heirsOf
// then gives nobody a place, so both markers vanish and 丁 is sent without being named.
test.each<[string, string, string, string | undefined, string, string]>([
  [
    "what is new takes its place in the words",
    "甲 乙 照片",
    "甲 丙 照片",
    undefined,
    "甲 丙 照片",
    "「甲」「丙」「照片」",
  ],
  ["a photo, too, is exchanged where it stands", "甲 照片", "丙 甲", undefined, "丙 甲", "「甲」「丙」"],
  [
    "where fewer come than go, nobody takes another's place",
    "甲 乙 丙",
    "甲 丁",
    undefined,
    "甲 丁",
    "「甲」",
  ],
  ["a voice takes nobody's place", "甲 乙", "甲 声", undefined, "甲", "「甲」"],
  [
    "a photo stays when new words call it by its number",
    "甲 照片",
    "甲",
    "@图1和@图2",
    "甲 照片",
    "「甲」和「照片」",
  ],
  [
    "a connected card that is left out goes, also beside its number",
    "甲 乙",
    "甲",
    "@图1和@图2",
    "甲",
    "「甲」和",
  ],
  ["a photo goes that new words no longer name", "甲 照片", "甲", "@图1走来", "甲", "「甲」走来"],
  [
    "a photo that old words still name stays, and so does all else",
    "甲 照片 乙",
    "甲",
    undefined,
    "甲 照片 乙",
    "「甲」「照片」「乙」",
  ],
])("a card's list: %s", (_, before, after, prompt, sent, words) => {
  for (const kind of ["image", "video"] as const) {
    const [names, given] = [before, after].map((list) => list.split(" "));
    // Has to exist before idOf("声") is asked, or cardOf would make an image of that title and the
    // row about voices would test a picture.
    canvas.addNode("audio", { title: "声", src: "声.mp3", status: "ready" });
    const card = canvas.addNode(kind)!;
    const { read, update } = agentOn(canvas);
    const photos = names.filter((name) => name.startsWith("照"));
    // Cards are connected by edges and photos laid on the card, the two ways in which feedingOf
    // finds its sources.
    for (const name of names) if (!photos.includes(name)) canvas.connectNodes(idOf(name), card.id);
    card.references = photos.map((name) => ({ id: idOf(name), name, src: `${name}.jpg`, kind: "image" }));
    // Without this order the photos would come behind everything connected, and rows with a photo
    // in the middle would not start as written.
    card.videoRefOrder = names.map((name) => `image:${idOf(name)}`);
    card.prompt = names.map((name) => promptMarker(idOf(name))).join("");
    // Makes sure that the starting list is the one in the row, and gives the agent the state that
    // its update passes on as seen.
    expect(read(card.id)).toEqual(names.map(idOf));
    update(card.id, { reference_node_ids: given.map(idOf), prompt });
    expect([shown(canvas, card).join(" "), told(canvas, card)], kind).toEqual([sent, words]);
  }
});

test("an agent that lists only who is new, while its words still name the others, changes nothing and hears whom", () => {
  const [her, him, another] = ["甲", "乙", "婆婆"].map(cardOf);
  const clip = canvas.addNode("video", { prompt: promptMarker(her.id) + promptMarker(him.id) })!;
  for (const { id } of [her, him]) canvas.connectNodes(id, clip.id);
  const { read, update } = agentOn(canvas);
  const [before, steps] = [[...read(clip.id)], canvas.page.history.length];
  const prompt = `${clip.prompt}，婆婆端茶进来`;
  // Two named pictures would go and only one comes, so whyIncomplete refuses instead of guessing
  // whom the newcomer replaces.
  const refused = update(clip.id, { prompt, reference_node_ids: [another.id] });
  expect(refused).toMatchObject({ ok: false, error: expect.stringMatching(`「甲」.*${her.id}.*「乙」`) });
  // A refusal must leave neither a changed list nor a step in the history that the user could
  // undo.
  expect([read(clip.id), canvas.page.history.length]).toEqual([before, steps]);
  expect(update(clip.id, { prompt, reference_node_ids: [...before, another.id] }).ok).toBe(true);
  expect(shown(canvas, clip)).toEqual(["甲", "乙", "婆婆"]);
});

test("a wire that is cut does not take away whom its user has named with @", () => {
  const her = cardOf("甲");
  const clip = canvas.addNode("video", { prompt: promptMarker(her.id) })!;
  // She is on the clip twice, by wire and as a reference that her user named with @. Only the wire
  // may go.
  clip.references = [{ id: her.id, name: "甲", src: her.src!, kind: "image", viaPrompt: true }];
  canvas.connectNodes(her.id, clip.id);
  const cut = () =>
    canvas.applyTool("canvas_graph_op", { action: "disconnect", from_id: her.id, to_id: clip.id });
  // The second call finds no wire any more, and takeOff keeps references with viaPrompt, so
  // nothing is left to disconnect.
  expect([cut(), cut()]).toMatchObject([{ ok: true }, { ok: false }]);
  expect(told(canvas, clip)).toBe("「甲」");
});

const PEOPLE = ["林夏", "阿梅"];
/** A film in whose only segment both are, by photos that are connected to it. */
async function filmOfTwo(photos = PEOPLE) {
  const laid = await laidFilm([]);
  // agentOn works through applyTool, so the fixture's canvas needs the node and graph tools, too.
  for (const install of [installOperations, installNodeTools, installGraphTool]) install(laid.canvas);
  Object.assign(laid.canvas, { gesture: {} });
  // One shot of 15 seconds fills the whole target, so the film has a single segment with both
  // people in it. The materials tie 图1 and 图2 to them in the order of PEOPLE, in which the photos
  // are connected as well.
  const plan = {
    characters: PEOPLE.map((name) => ({ name, appearance: "" })),
    materials: { 图1: PEOPLE[0], 图2: PEOPLE[1] },
    shots: [{ seconds: 15, prompt: "阿梅扫地，林夏看着", characters: PEOPLE, line: "" }],
  };
  // The planner's answer is fixed, so the tests depend on no model.
  const planChat = async () => ({ content: JSON.stringify(plan) });
  Object.assign(laid.canvas.bridge!.mirabo, { planChat });
  const wired = photos.map((name) => ({ title: `${name}.png` }));
  const film = await plannedFilm(laid, { prompt: "雨天", target: 15 }, wired);
  const [shot] = longformShots(laid.canvas, film);
  return { ...laid, film, shot, frame: longfilmFrameNode(laid.canvas, film, 0)! };
}

/** An agent has given the film's segment another photo of one of them. */
async function filmWithNew(name: string) {
  const laid = await filmOfTwo();
  const { canvas, shot, run, film, sent, frame } = laid;
  await run(film);
  const { read, update } = agentOn(canvas);
  // The title says nothing about a person: a name beside this picture can only come from the one
  // whose place it took.
  const fresh = canvas.addNode("image", { title: "IMG_7", src: "kelvo-media://IMG_7", status: "ready" })!;
  const list = read(shot.id);
  const at = list.findIndex((id) => canvas.nodeById(id)!.src!.includes(name));
  // with() copies the list and exchanges one entry, so one goes and one comes, and heirsOf can
  // hand over place and name.
  update(shot.id, { reference_node_ids: list.with(at, fresh.id) });
  expect(read(shot.id)).toEqual(list.with(at, fresh.id));
  /** The people's photos with which the first frame and the clip are bought. */
  async function bought() {
    // The frame is ordered before the clip, and the last two requests are read in that order: the
    // first is the frame's, the second the clip's.
    for (const { id } of [frame, shot]) await order(laid, id);
    const orders = sent.slice(-2) as { refImages: string[]; prompt: string }[];
    const photos = orders.map(({ refImages }) =>
      refImages.flatMap((src) => /IMG_7|林夏|阿梅/.exec(src)?.[0] ?? []),
    );
    // Sorted, because the tests ask who is in the picture and not in which order.
    return { photos: photos.map((one) => one.sort().join(" ")), clip: orders[1] };
  }
  return { ...laid, update, bought };
}

test.each([
  ["林夏", "IMG_7 阿梅"],
  ["阿梅", "IMG_7 林夏"],
])(
  "whoever exchanges the photo of %s on a film's segment has it in its first frame, too",
  async (name, now) => {
    const { canvas, frame, bought } = await filmWithNew(name);
    expect(told(canvas, frame)).toContain(`「IMG_7」 是${name}。`);
    const { photos, clip } = await bought();
    expect(photos).toEqual([now, now]);
    // Prompts count pictures from 1. Were the photo missing, indexOf would give -1 and the number
    // would be 0, which the next line would not find.
    const number = clip.refImages.indexOf("kelvo-media://IMG_7") + 1;
    expect(clip.prompt).toContain(`@图${number} 的主体形象参考（${name}）`);
  },
);

test.each(PEOPLE)("the new photo of %s stays when others leave the segment", async (name) => {
  const { shot, update, bought } = await filmWithNew(name);
  // The new words name one person only. Both orders are then expected with the new photo alone, so
  // it must still count as that person, and the other one's must be gone.
  update(shot.id, { prompt: shot.prompt!.replace("阿梅扫地，林夏看着", `${name}独自坐着`) });
  expect((await bought()).photos).toEqual(["IMG_7", "IMG_7"]);
});

test.each(PEOPLE)("the new photo of %s stays with its clip when the film is planned anew", async (name) => {
  const { canvas, film, settled, shot, bought } = await filmWithNew(name);
  await bought();
  const before = shown(canvas, shot).sort();
  // Dialogs left in the document by earlier steps would be found first by the selector below, and
  // the click would go to the wrong one.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, film));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  const { sourceId } = film.longform;
  // The film planned anew shares its sourceId with the old one, so the id has to tell them apart.
  const next = () =>
    canvas.state.nodes.find(({ id, longform }) => longform?.sourceId === sourceId && id !== film.id);
  // The new film appears some time after the click, so its arrival is polled for.
  await settled(vi.waitFor(() => expect(next()).toBeDefined()));
  const [kept] = longformShots(canvas, next()!);
  expect(shown(canvas, kept).sort()).toEqual(before);
});

test("on a film's segment nobody loses their photo whom its words name, or whom an agent has not seen there", async () => {
  const { canvas, shot } = await filmOfTwo();
  const { read, update } = agentOn(canvas);
  const fresh = canvas.addNode("image", { title: "婆婆", src: "婆婆.png", status: "ready" })!;
  const before = read(shot.id);
  const wired = canvas.state.edges.flatMap(({ from, to }) => (to === shot.id ? from : []));
  // Refused with the old words as well as with new ones: both name 林夏 and 阿梅 as plain text without
  // markers, and isTold finds them by the names that the film has for them.
  for (const prompt of [undefined, "阿梅扫地，林夏看着，婆婆端茶进来"])
    expect(update(shot.id, { prompt, reference_node_ids: [fresh.id] })).toMatchObject({
      ok: false,
      error: expect.stringMatching("「定妆参考」.*「阿梅.png」"),
    });
  expect(read(shot.id)).toEqual(before);
  // A run that was begun before copies were told of.
  agentOn(canvas).update(shot.id, { reference_node_ids: [...wired, fresh.id] });
  // This agent has read nothing, so `compared` takes off only what is connected. It listed all of
  // that, and what it could not know of stays.
  expect(shown(canvas, shot).sort()).toEqual(["婆婆", "林夏", "阿梅"].sort());
});

test("the lead who comes back to a segment is drawn before it is filmed", async () => {
  // Without photos the lead's looks depend on the 定妆参考 card, which has not been generated here.
  const laid = await filmOfTwo([]);
  const { canvas, shot, frame } = laid;
  const fresh = canvas.addNode("image", { title: "照片", src: "照片.png", status: "ready" })!;
  const { read, update } = agentOn(canvas);
  const before = read(shot.id);
  const isLead = (id: string) => canvas.nodeById(id)!.longfilmAnchor;
  // Taking the lead's card off sets usesAnchor to false on the segment, and giving it back sets it
  // to true. If the second step did not, the clip could be ordered without the missing picture.
  update(shot.id, { reference_node_ids: before.map((id) => (isLead(id) ? fresh.id : id)) });
  update(shot.id, { reference_node_ids: before });
  await order(laid, frame.id);
  expect(await order(laid, shot.id)).toContain("「定妆参考」还没有生成");
});

test("whoever exchanges one of a family whose pictures lie on one card keeps the others in the film", () => {
  const members = ["甲", "乙"].map((name) => ({ id: `m-${name}`, name, src: `${name}.png` }));
  const family = canvas.addNode("subject", { title: "一家", members: members as CanvasNode["members"] })!;
  const clip = canvas.addNode("video")!;
  // The clip has copies with ids of their own; `of` leads back to the member and subjectId to the
  // family's card.
  clip.references = members.map(({ id: of, name, src }) => {
    return { id: `lf-char-${name}`, of, subjectId: family.id, name, src, kind: "image" };
  });
  const { read, update } = agentOn(canvas);
  // The list has an entry for each copy, not one for the family: with(1, …) would throw on a
  // shorter list. Exchanging the second must leave 甲 alone.
  update(clip.id, { reference_node_ids: read(clip.id).with(1, cardOf("丙").id) });
  expect(shown(canvas, clip)).toEqual(["甲", "丙"]);
});

test("a long list that is given back loses nothing", () => {
  const card = canvas.addNode("video")!;
  // Ten cards and three photos are more than MAX_REFERENCES, which is 12. `listed` allows that
  // many beside what is already there, here 13 + 12 = 25, so nothing is cut off.
  for (let at = 0; at < 10; at += 1) canvas.connectNodes(cardOf(`图${at}`).id, card.id);
  card.references = ["照1", "照2", "照3"].map((name) => ({ id: idOf(name), name, src: name, kind: "image" }));
  const { read, update } = agentOn(canvas);
  const before = read(card.id);
  update(card.id, { reference_node_ids: before });
  expect(read(card.id)).toEqual(before);
});

test("a photo that is taken off a card leaves its words, too", () => {
  const card = canvas.addNode("image", { prompt: `${promptMarker(idOf("照片"))} 走来` })!;
  card.references = [{ id: idOf("照片"), name: "照片", src: "照片.jpg", kind: "image" }];
  canvas.applyTool("canvas_graph_op", { action: "disconnect", from_id: idOf("照片"), to_id: card.id });
  // The space behind the marker goes with it, so the words do not begin with a gap.
  expect(card.prompt).toBe("走来");
});

test("an agent can read the photos of a copied film, though these show others by now than those of the first", async () => {
  const { canvas, film, shot } = await filmOfTwo();
  const photo = canvas.state.nodes.find(({ title }) => title === "阿梅.png")!;
  // Inside the group the photo is copied along with the film; the map that copyGroup returns leads
  // from an old id to its copy.
  photo.parentId = film.id;
  const copies = copyGroup(canvas, film);
  copies.get(photo.id)!.src = "kelvo-media://media/短发.png";
  // With both cards deleted, the photos are left only as references on the two segments, and have
  // to be found there by id.
  for (const { id } of [photo, copies.get(photo.id)!])
    canvas.applyTool("canvas_graph_op", { action: "delete", node_id: id });
  const { read } = agentOn(canvas);
  const srcOf = (id: string) =>
    (canvas.applyTool("canvas_get_node", { id, with_photos: true }) as any).data?.src.split("/").at(-1);
  const photos = [shot, copies.get(shot.id)!].map(({ id }) => srcOf(read(id).at(-1)!));
  // photoCalled answers nothing for an id that shows different pictures, so this holds only if the
  // copied segment calls its photo by another id than the first.
  expect(photos).toEqual(["阿梅.png", "短发.png"]);
});
