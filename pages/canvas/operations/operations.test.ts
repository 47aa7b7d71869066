// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { KELVO_CATALOG } from "../../../common/models/catalogue";
import { prunePromptReferences } from "../../../common/models/prompt-text";
import { withVoiceOf } from "../../../common/planning/long/film-speakers";
import { promptMarker } from "../../../common/prompts/prompt-tokens";
import { testCanvas } from "../canvas.fixture";
import { inner as commands } from "../commands/inner";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import type { ToolResult } from "../core/operations";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { audioPayloadFor } from "../generation/audio-request";
import { handoffDerivedResult } from "../generation/derived";
import { showResult } from "../generation/landing";
import { noteSent } from "../generation/made-from";
import { orderOf } from "../generation/video-request";
import { modules } from "../modules";
import { ensureLongformMaster } from "../planners/long/grid";
import type { LongNode } from "../planners/long/group";
import { rolesOf } from "../planners/long/run/speakers";
import { changedSince, oldFilmsNote } from "../planners/long/run/storyboard";
import { wireFilmVoices } from "../planners/long/run/voice-wiring";
import { inner } from "./inner";
import { relayoutLegacyStrips } from "./legacy-strips";

/**
 * The helpers below read this binding when they are called, so they work on the canvas of the test
 * that is running and not on the one that stood here when they were defined.
 */
let canvas: Canvas;

beforeEach(async () => {
  // The window outlives a single test, so this is cleared before the canvas is built; setup and
  // the restore below then run without that global.
  window.kelvoDesktop = undefined;
  ({ canvas } = testCanvas(...modules));
  // Awaited, so that restoring is over before a test puts its first node on the canvas.
  await canvas.restoreProjectFromDisk();
});

/**
 * The cast hides that an operation may answer with a promise. Tests in which the length of a
 * medium has to be probed await the result; the others read it at once.
 */
const run = (name: string, args: any = {}) => canvas.applyTool(name, args) as ToolResult & { data?: any };
/**
 * Writes through the agents' operation and then looks the node up, so that a test can set its
 * fields directly, as its user would. After an undo the tests look nodes up again by id instead of
 * trusting this object.
 */
const write = (args: object) => canvas.nodeById(run("canvas_write_node", args).node_id) as CanvasNode;
/**
 * Square unless a test says otherwise, which keeps places easy to reckon. The title matters as
 * well: one such as Clip02_KF1 decides in which strip the card lands.
 */
const image = (title: string, args: object = {}) => write({ kind: "image", title, ratio: "1:1", ...args });
const note = (content: string) => write({ kind: "text", content });
const graph = (action: string, args: object = {}) => run("canvas_graph_op", { action, ...args });
const ids = (...nodes: CanvasNode[]) => nodes.map((node) => node.id);
/** Each has one photo. */
const people = (titles: string) =>
  titles
    .split(" ")
    .map(
      (title) =>
        canvas.state.nodes.find((node) => node.title === title) ??
        image(title, { status: "ready", src: `${title}.png` }),
    );

test.each([
  ["the clip", 0, true],
  ["a voice that was cut for the next clips", 1, true],
  ["something else", 2, false],
])("whoever looks at %s goes along to the film, but never to such a voice", (_, at, isTaken) => {
  // Each medium arrives finished, with status and source in one write, since it is the arrival of
  // a result that may move the view.
  const medium = (kind: string, more = {}) => write({ kind, src: `${kind}.x`, status: "ready", ...more });
  const clip = medium("video");
  const follow = vi.spyOn(canvas, "followResult");
  // From here on the clip alone counts as being in view, so the voice that comes next would have a
  // reason to be followed if it were not written with aside.
  const isInView = vi.spyOn(canvas, "isInView").mockImplementation((node) => node === clip);
  const voice = medium("audio", { aside: true });
  expect(follow).not.toHaveBeenCalled();
  // The third row asks for index 2 of a list of two, which is undefined, so that no node counts as
  // being in view. The other rows put the clip or the voice there.
  isInView.mockImplementation((node) => node === [clip, voice][at]);
  const film = medium("video");
  // The film's id must be the sole call: in the first two rows the view goes along once, in the
  // third not at all.
  expect(follow.mock.calls).toEqual(isTaken ? [[film.id]] : []);
});

test("the frames of a shot stand in columns of five under its name", () => {
  // Six frames are one more than a column holds, so the sixth has to open a second column.
  const frames = [1, 2, 3, 4, 5, 6].map((number) => image(`Clip02_KF${number}`));
  const [first, second, , , fifth, sixth] = frames;
  // Frames of one column are 28 apart, measured from the lower edge of the one above.
  expect([second.x, second.y]).toEqual([first.x, first.y + first.height + 28]);
  // The next column begins 40 to the right of the first and at the height of its first frame.
  expect([sixth.x, sixth.y]).toEqual([first.x + first.width + 40, first.y]);
  const listed = () => run("canvas_list_nodes", { as_read: true, type: "image" }).data.nodes;
  // Read as a person would, the strip goes down its first column before the second, so the list
  // comes back in the order of the frames' numbers.
  expect(listed().map(({ id }: CanvasNode) => id)).toEqual(ids(...frames));
  const other = image("Clip03_KF1");
  // A new shot starts beside the last column of the shot before it, with the same 40 between them,
  // and again at the top.
  expect([other.x, other.y]).toEqual([sixth.x + sixth.width + 40, first.y]);
  const headers = canvas.state.nodes.filter((node) => node.type === "label");
  // A header's top lies 46 above the first frame of its strip, with the same left edge. There is
  // one per shot, not one per column.
  expect(headers.map(({ title, x, y }) => [title, x, y])).toEqual([
    ["Clip02", first.x, first.y - 46],
    ["Clip03", other.x, first.y - 46],
  ]);

  // What stands where the next frame belongs moves down, and its neighbours stay.
  canvas.state.nodes = canvas.state.nodes.filter((node) => node !== fifth);
  // One note goes where the fifth frame stood and one far to its left, so that a push that moved
  // everything below a certain height would be noticed.
  const [inTheWay, beside] = [note("挡路"), note("旁边")];
  Object.assign(inTheWay, { x: fifth.x, y: fifth.y + 50 });
  Object.assign(beside, { x: fifth.x - 900, y: fifth.y });
  const column = frames.slice(0, 4);
  // With these two retitled, four frames named Clip02 are left, and the new one belongs under the
  // fourth of them.
  for (const frame of [sixth, other]) frame.title = "Clip09";
  const next = image("Clip02_KF5");
  expect([next.x, next.y]).toEqual([column[3].x, column[3].y + column[3].height + 28]);
  // The note in the way ends 28 below the new frame, the same gap that frames keep, while the one
  // beside the column has not moved.
  expect([inTheWay.y, beside.y]).toEqual([next.y + next.height + 28, fifth.y]);
});

test.each([
  ["a tidy layout", () => commands(canvas).layoutNodes()],
  ["an agent's tidying", () => graph("tidy")],
])("a strip's header goes with its first picture through %s, and to new pictures", (_, tidy) => {
  // The remainder mixes the shots: frames 1 and 3 belong to Clip02, 2 and 4 to Clip01. The order
  // in which the cards were made is therefore not the order in which their strips can stand.
  const frames = [1, 2, 3, 4].map((number) => image(`Clip0${(number % 2) + 1}_KF${number}`));
  const header = canvas.state.nodes.find(({ title }) => title === "Clip02")!;
  tidy();
  // Looked up by strip key after tidying, because the header must stand over the strip's first
  // picture wherever that has gone.
  const first = frames.find(({ stripKey }) => stripKey === "Clip02")!;
  expect([header.x, header.y]).toEqual([first.x, first.y - 46]);
  const { nodes } = canvas.state;
  // A node overlaps itself, so a list of just that node means that it covers nothing else, headers
  // included.
  for (const one of nodes) expect(nodes.filter((other) => overlaps(one, other))).toEqual([one]);

  // All pictures of the strip go and its header stays behind alone. The next picture of that shot
  // must fetch this header instead of making a second one.
  canvas.state.nodes = nodes.filter(({ type, stripKey }) => type !== "image" || stripKey !== "Clip02");
  const next = image("Clip02_KF9");
  expect([header.x, header.y]).toEqual([next.x, next.y - 46]);
  // The picture's own title is Clip02_KF9, so the count finds headers alone, and the old one is
  // still the one in use.
  expect(canvas.state.nodes.filter(({ title }) => title === "Clip02")).toHaveLength(1);
});

test.each(["vertical", "grid"])("what is made from a group's pictures stands near them (%s)", (layout) => {
  const drawn = { status: "ready", src: "cup.png" };
  // Two groups are laid, and just the first is kept in a variable. The second is there to take up
  // room nearby, so that a place beside the first group has to be searched for.
  const [pictures] = ["茶具", "香具"].map((set) => {
    const own = [1, 2, 3, 4, 5, 6].map((number) => image(`${set} ${number}`, drawn));
    const { node_id } = graph("group", { node_ids: ids(...own) });
    graph("tidy", { group_id: node_id, layout });
    return own;
  });
  for (const { id, x, y } of pictures) {
    // The ratio differs from that of the source, so a place that fits a copy of the source does
    // not necessarily fit this picture.
    const made = image("竖版", { ...drawn, ratio: "3:4", derivedFrom: id });
    // The sum is signed: it limits how far to the right and below the new picture may land, and a
    // place to the left or above would lower it.
    expect(made.x - x + made.y - y).toBeLessThan(1250);
    // Group frames are among the nodes, too, so finding nothing but the picture itself also means
    // that it lies in no group's frame.
    expect(canvas.state.nodes.filter((node) => overlaps(node, made))).toEqual([made]);
  }
});

test("a film makes way for a new picture as a whole", () => {
  image("角色", { ratio: "9:16" });
  const clips = [1, 2, 3].map((segment_index) =>
    write({ kind: "video", ratio: "9:16", segment_group: "账本", segment_index }),
  );
  // Writing the clips with a segment_group has made this group; it is found through the parent of
  // the first clip.
  const group = canvas.nodeById(clips[0].parentId)!;
  const under = note("片子下面");
  // The note starts 40 below the film's frame and 60 inside its right edge, so a film that moves
  // down on its own would come to lie on it.
  Object.assign(under, { x: group.x + group.width - 60, y: group.y + group.height + 40 });
  const film = [group, ...clips, under];
  const places = film.map(({ x, y }) => [x, y]);
  const picture = image("角色", { ratio: "9:16" });
  // Places were noted before the second picture came, so this is how far the film had to give way
  // for it.
  const shift = group.y - places[0][1];
  expect(shift).toBeGreaterThan(0);
  expect(group.y).toBeGreaterThanOrEqual(picture.y + picture.height);
  // Taking the same shift off every height must give the old places again: frame, clips and the
  // note below went down by one distance, and nothing moved sideways.
  expect(film.map(({ x, y }) => [x, y - shift])).toEqual(places);
});

test("a film is not ordered with the words that its user has changed, but with any others", () => {
  const film = write({ kind: "video", prompt: "她走来" });
  // With a prompt the question is whether the film may be ordered in these words; without one it
  // is about the words on the card.
  const whyHeld = (prompt?: string) =>
    run("canvas_get_node", { id: film.id, with_video_input: true, prompt }).data.whyHeld;
  expect(whyHeld("她走来")).toBe("");
  // Setting a field on the node itself, past the operations, is how these tests play the user's
  // own typing.
  film.prompt = "她跑来";
  // Asking without a prompt orders the user's words, and words that are new to the card are a
  // fresh wish of the agent's. Neither is held back.
  expect([undefined, "她跳来"].map(whyHeld)).toEqual(["", ""]);
  // These are the words that the agent wrote first and the user has replaced since. The answer
  // tells the agent to leave the prompt out, so that the card's own words are used.
  expect(whyHeld("她走来")).toContain("去掉 prompt");
});

test("a film with a voice-over says so, and which film it was before", () => {
  const [film, speech] = ["video", "audio"].map((kind) => write({ kind, src: `${kind}.m`, status: "ready" }));
  // A film joined from one video and one recording is what counts as a film with a voice-over
  // here; the plain film beside it must get no note.
  const spoken = write({ kind: "video", src: "b.mp4", joinedFrom: ids(film, speech) });
  const noteOf = ({ id }: CanvasNode) => run("canvas_get_node", { id }).data.note;
  // The note names the speech first and ends with the id of the film that was spoken over, so the
  // pattern fixes both the order and the end.
  expect([noteOf(film), noteOf(spoken)]).toEqual([
    undefined,
    expect.stringMatching(`${speech.id} .*：${film.id}$`),
  ]);
});

test("a film that is joined from its group tells its shots as one does that an agent has joined", () => {
  const shots = [1, 2].map((segment_index) =>
    write({ kind: "video", prompt: `第${segment_index}段`, segment_group: "《渡口》", segment_index }),
  );
  // One card comes from the planner's own function for the group, the other from an agent's write
  // with joinedFrom. Both have to list the same shots in the same order, while a shot itself lists
  // none.
  const planned = ensureLongformMaster(canvas, canvas.nodeById(shots[0]!.parentId) as LongNode);
  const joined = write({ kind: "video", src: "b.mp4", joinedFrom: ids(...shots) });
  const { nodes } = run("canvas_list_nodes", { with_shots: true }).data;
  const shotsOf = ({ id }: CanvasNode) => nodes.find((node: CanvasNode) => node.id === id).shots;
  expect([planned, joined, shots[0]!].map(shotsOf)).toEqual([ids(...shots), ids(...shots), undefined]);
});

test("a film's bar tells at once what becomes of a clip that an agent has ordered", () => {
  const [{ id }] = [1, 2].map((segment_index) =>
    write({ kind: "video", prompt: `第${segment_index}段`, segment_group: "《渡口》", segment_index }),
  );
  // The text is read from the page directly after the patch, with no rendering asked for in
  // between; that is what makes the bar tell it at once.
  const label = (status: string) => {
    run("canvas_patch_node", { id, status });
    return document.querySelector("[data-lf-run]")?.textContent;
  };
  // After the failure the button shows 2: the film has two clips, of which one has failed and the
  // other was not ordered yet.
  expect(["queued", "error"].map(label)).toEqual(["出片中", "重跑 · 2"]);
});

test("a film that was ordered upright is bought upright, from whichever model", () => {
  // The sign of width minus height is enough: 16:9 gives 1 and 9:16 gives -1. A model without the
  // wished ratio may use another one, as long as it lies or stands the same way.
  const shapeOf = (ratio: string) => {
    const [width, height] = ratio.split(":").map(Number);
    return Math.sign(width - height);
  };
  // Runs over the whole catalogue, so a model that is added there is held to this rule without a
  // change here. The message names the model and both ratios when one fails.
  for (const { id: modelId } of KELVO_CATALOG.video) {
    for (const ratio of ["16:9", "9:16", "4:3", "3:4", "21:9", "3:2", "2:3"]) {
      const film = write({ kind: "video", prompt: "浪", modelId, ratio });
      expect(shapeOf(film.videoRatio!), `${modelId} ${ratio}: ${film.videoRatio}`).toBe(shapeOf(ratio));
    }
  }
  const film = write({ kind: "video", prompt: "浪", modelId: "video-fast", ratio: "2:3" });
  // The same wish of 2:3 comes out as 3:4 with video-fast and as 9:16 once the card goes over to
  // video-turbo, upright both times.
  expect(film.videoRatio).toBe("3:4");
  run("canvas_patch_node", { id: film.id, modelId: "video-turbo" });
  canvas.ensureGeneration(film);
  expect(film.videoRatio).toBe("9:16");
  run("canvas_patch_node", { id: film.id, ratio: "3:2" });
  // The fields are fitted to the model here before they are read: 3:2 turns into 16:9 with
  // video-turbo.
  canvas.ensureGeneration(film);
  expect(film.videoRatio).toBe("16:9");
});

test("a film that is laid from upright pictures is upright, unless its ratio was named", () => {
  // The measures are given because the film's shape is taken from them; 900 by 1200 is upright.
  const photo = image("照片", { status: "ready", src: "a.png", width: 900, height: 1200 });
  const lay = (more: object) =>
    write({ kind: "video", prompt: "走", reference_node_ids: [photo.id], ...more });
  // An empty ratio counts as one that nobody named, so the picture decides. Its 3:4 leads to 9:16
  // and not to the same ratio.
  expect(lay({ ratio: "" })).toMatchObject({ videoRatio: "9:16", videoOrientation: "portrait" });
  expect(lay({ ratio: "16:9" }).videoRatio).toBe("16:9");

  const connect = (film: CanvasNode) =>
    run("canvas_update_node", { id: film.id, append_reference_node_ids: [photo.id] });
  const lays = [{}, { ratio: "16:9" }, { ratio: "16:9" }].map((more) => write({ kind: "video", ...more }));
  // Four films meet the same picture: one added directly, one written without a ratio, and two
  // written with 16:9.
  const films = [canvas.addNode("video")!, ...lays];
  // As it was stored before that was noted.
  delete films[3].ratioNamed;
  for (const film of films) connect(film);
  // The first two turn upright with the picture. The third keeps the ratio that was named, and the
  // fourth keeps it as well, although the note that it was named is gone.
  expect(films.map(({ videoRatio }) => videoRatio)).toEqual(["9:16", "9:16", "16:9", "16:9"]);
});

test.each([
  ["video-turbo", { resolution: "720P" }, "768P"],
  ["video-film", { resolution: "1080P" }, "1088P"],
  ["video-value", { resolution: "720P" }, "720P"],
  ["video-fast", { resolution: "720P", model: "video-turbo" }, "768P"],
  ["video-fast", { model: "video-turbo" }, "768P"],
] as [string, { resolution?: string; model?: string }, string][])(
  "a film of %s that an agent orders with %o comes in %s",
  (modelId, wish, resolution) => {
    // The card stands at 1080P in all rows, so a lower tier in the answer must come from the wish
    // or from the model that it names.
    const film = write({ kind: "video", prompt: "浪", modelId, resolution: "1080P" });
    const { videoInput } = run("canvas_get_node", { id: film.id, with_video_input: true, ...wish }).data;
    // Tiers are compared in capitals, since they may come with a small p. In the last row nothing
    // but a model is named, and the card's 1080P still becomes the 768P of video-turbo.
    expect(videoInput.resolutionTier.toUpperCase()).toBe(resolution);
    // What stands on the card afterwards is ordered again.
    run("canvas_patch_node", { id: film.id, task_id: "t", status: "queued", ...wish, modelId: wish.model });
    canvas.ensureGeneration(film);
    expect(film.videoTier?.toUpperCase()).toBe(resolution);
  },
);

test("the question for a film names what goes into it, by its titles", () => {
  // The video stands among the references on purpose, together with an audio card that has no
  // recording: neither may turn up in the answer.
  const [her, clip] = [
    image("她", { status: "ready", src: "a.png" }),
    canvas.addNode("video", { title: "海边", src: "a.mp4", durationSec: 4 })!,
  ];
  const film = write({
    kind: "video",
    modelId: "video-short",
    prompt: "走",
    reference_node_ids: ids(her, clip, canvas.addNode("audio")!),
  });
  // The words are handed in with a number, and the answer puts the title in its place, so whoever
  // is asked reads a name and not a position.
  const { inWords } = run("canvas_get_node", {
    id: film.id,
    with_video_input: true,
    prompt: "@图1 回头",
  }).data;
  // Its model takes no films, and nobody has spoken yet.
  expect(inWords).toEqual({ madeFrom: ["她"], prompt: "@她 回头" });
  const [place] = people("场景空镜");
  // Such a copy carries the card's id behind lf-ref- and has no connection of its own. Its name
  // comes after those of the connected pictures.
  film.references = [{ id: `lf-ref-${place.id}`, name: "场景空镜", src: place.src!, kind: "image" }];
  const asked = run("canvas_get_node", { id: film.id, with_video_input: true }).data;
  expect(asked.inWords.madeFrom, "a film's copy of a card").toEqual(["她", "场景空镜"]);
});

test("an agent changes a node's words, and neither its medium nor what became of it", () => {
  const film = canvas.addNode("video", { title: "旧", src: "kelvo-media://media/a.mp4", status: "ready" })!;
  // Source and status are handed in together with the title. The operation has to take the title
  // and pass over the other two without refusing the whole call.
  run("canvas_update_node", { id: film.id, title: "新", src: "file:///etc/passwd", status: "error" });
  expect(film).toMatchObject({ title: "新", src: "kelvo-media://media/a.mp4", status: "ready" });
});

test("an agent hears that a film has kept its pictures, and that what is written is there", () => {
  const film = write({ kind: "video", prompt: "她走来", reference_node_ids: ids(...people("她 门")) });
  // The call hands in words alone, and the count of 2 tells the agent that both pictures are still
  // connected.
  expect(run("canvas_update_node", { id: film.id, prompt: "她跑来" }).data.references).toBe(2);
  const { node_id: table } = run("canvas_write_table", { columns: ["镜号"], rows: [["1"]] });
  // What is written is complete as soon as it stands there, so table and note are ready. The film
  // has been described and not made, so it is empty.
  const statuses = [table, note("大纲").id, film.id].map((id) => run("canvas_get_node", { id }).data.status);
  expect(statuses).toEqual(["ready", "ready", "empty"]);
});

test("an agent that connects a fourth voice hears that it is not sent, and why; of another title nothing", () => {
  // All four are finished recordings, so the limit of three is the one reason left for which a
  // voice is not sent.
  const voices = ["甲", "乙", "丙", "丁"].map(
    (title) => canvas.addNode("audio", { title, src: `${title}.mp3`, status: "ready" })!,
  );
  // Three voices fill the film up to its limit; the fourth is then brought in on different ways.
  const [first, last] = [ids(...voices.slice(0, 3)), voices[3].id];
  const film = () => write({ kind: "video", prompt: "四个人说话", reference_node_ids: first }).id;
  const [id, to_id] = [film(), film()];
  // The voice comes by an update, by a connection and in the very write that makes the film. The
  // answers have to agree, whichever way an agent takes.
  const answers = [
    run("canvas_update_node", { id, append_reference_node_ids: [last] }),
    run("canvas_graph_op", { action: "connect", from_id: last, to_id }),
    run("canvas_write_node", { kind: "video", prompt: "四个人", reference_node_ids: [...first, last] }),
  ];
  for (const { data } of answers)
    expect(data.not_sent).toEqual([{ id: last, title: "丁", reason: expect.stringContaining("最多 3 段") }]);
  // The second picture has not been drawn yet. That it cannot be sent now is no news about a
  // limit, so it must not be reported as one.
  const pictures = [image("脸", { status: "ready", src: "脸" }), image("还没画的脸")];
  // None of these calls brings a voice that a film would leave out: a new title on a film that has
  // too many already, two pictures on a fresh film, and a text written from a recording.
  expect(
    [
      run("canvas_update_node", { id, title: "四人" }),
      run("canvas_update_node", { id: film(), append_reference_node_ids: ids(...pictures) }),
      // Notes on a recording are made by nobody's model.
      run("canvas_write_node", { kind: "text", content: "录音要点", reference_node_ids: [last] }),
    ].flatMap(({ data }) => data.not_sent ?? []),
  ).toEqual([]);
});

test("a picture that an agent has numbered stays the one that is meant, whatever comes beside it", () => {
  // Source and title are the same word, so that the sources that are sent can be read as a
  // sentence below.
  const [her, door, rain] = ["她", "门", "雨"].map((title) => image(title, { status: "ready", src: title }));
  const film = write({ kind: "video", prompt: "@图1 走到 @图2", reference_node_ids: ids(her, door) });
  // Puts the source of the picture that is really sent into the place of its number. The result is
  // what the model is told, whatever the numbers are at the moment. Only the first line of the
  // prompt counts.
  const sent = () => {
    const { refImages, prompt } = run("canvas_get_node", { id: film.id, with_video_input: true }).data
      .videoInput;
    return prompt.split("\n")[0].replace(/@图(\d)/g, (_: string, number: number) => refImages[number - 1]);
  };
  const update = (args: object) => run("canvas_update_node", { id: film.id, ...args });
  // The user moves the door one place forward, so the pictures are sent as door, woman. The words
  // have to be numbered anew to keep their meaning.
  canvas.moveVideoSlot(film, "image", `image:${door.id}`, -1);
  expect(sent()).toBe("她 走到 门");
  const { upstream } = run("canvas_get_node", { id: film.id }).data;
  // An agent is told the order after the move, because the numbers in its next prompt count by it.
  expect(upstream.map(({ id }: CanvasNode) => id)).toEqual(ids(door, her));
  // Number 1 is now the door, in keeping with the order that the agent was just shown.
  update({ prompt: "@图1 开了，@图2 出来" });
  expect(sent()).toBe("门 开了，她 出来");
  // When prompt and references come in one call, the numbers count along the new list: 1 is the
  // woman and 2 the rain.
  update({ prompt: "@图1 看 @图2", reference_node_ids: ids(her, rain) });
  expect(sent()).toBe("她 看 雨");
  // The same two pictures in another order and without new words: the sentence keeps its sense, so
  // its numbers have to be swapped on the way out.
  update({ reference_node_ids: ids(rain, her) });
  expect(sent()).toBe("她 看 雨");
  // Its first picture is the first frame.
  film.modelId = "video-frames";
  update({ reference_node_ids: ids(her, rain, write({ kind: "audio", src: "雨声.mp3", status: "ready" })) });
  expect(sent()).toBe("雨 看 她");

  // What is added comes behind what the card has itself.
  film.references = [{ id: door.id, name: "门", src: "门", kind: "image" }];
  update({ reference_node_ids: [], prompt: "@图1 开了" });
  // Set again, so that this case begins with the card's own picture in place, whatever the update
  // with an empty list has left.
  film.references = [{ id: door.id, name: "门", src: "门", kind: "image" }];
  update({ append_reference_node_ids: ids(her), prompt: "@图1 开了，@图2 出来" });
  expect(sent()).toBe("门 开了，她 出来");
});

test("a speech that an agent has ordered is bought again in the same voice, at the same pace, by its card and by an agent", () => {
  const voice = { modelId: "qwen-audio-3.1-tts-next", audioVoiceDesc: "低沉的男声", audioRate: 0.7 };
  const card = write({ kind: "audio", prompt: "起风了", ...voice });
  // Fits the card to its model before it is read, so voice and pace have to outlast that step as
  // well.
  canvas.ensureGeneration(card);
  // This is what the card's own button would send, while the read below is what an agent goes by.
  // Both have to show the voice and the pace of the first order.
  expect(audioPayloadFor(card, canvas)).toMatchObject({ voiceDesc: "低沉的男声", rate: 0.7 });
  const read = () => run("canvas_get_node", { id: card.id }).data;
  expect(read()).toMatchObject({ voiceDesc: "低沉的男声", speed: 0.7 });
  // A pace of 1 is the normal one, and it is left out of the answer instead of being listed.
  card.audioRate = 1;
  expect(read()).not.toHaveProperty("speed");
});

test.each([
  ["9：16", "portrait"],
  ["9:16 竖屏", "portrait"],
  ["1080x1920", "portrait"],
  ["竖屏", "portrait"],
  ["横屏", "landscape"],
])("a film that is to be %s is %s", (ratio, videoOrientation) => {
  // The wish is tried with several models, because the ratio is fitted to what a model offers, and
  // the shape must come through that with all three.
  for (const modelId of ["video-fast", "video-value", "video-prism"]) {
    const film = write({ kind: "video", prompt: "浪", modelId, ratio });
    canvas.ensureGeneration(film);
    // Orientation and ratio are two fields of the card. They have to say the same, also where the
    // wish was a word and held no numbers at all.
    const videoRatio = videoOrientation === "portrait" ? "9:16" : "16:9";
    expect(film, modelId).toMatchObject({ videoOrientation, videoRatio });
  }
});

test("an agent orders no film with a picture that was named and is being drawn anew", () => {
  const her = image("女主角", { status: "ready", src: "old.png" });
  const film = write({ kind: "video", prompt: promptMarker(her.id) });
  // The picture is named in the words and not connected, so the card holds just a copy with the
  // source of that time.
  film.references = [{ id: her.id, name: "女主角", src: "old.png", kind: "image", viaPrompt: true }];
  const read = () => run("canvas_get_node", { id: film.id, with_video_input: true }).data;
  expect(read().whyHeld).toBeFalsy();
  // The card still has its old picture while the new one is being drawn. Ordering now would buy a
  // film with a picture that is about to be replaced.
  her.status = "generating";
  expect(read().whyHeld).toContain("「女主角」还在生成");
  Object.assign(her, { status: "ready", src: "new.png" });
  // The reference on the film still says old.png; what is sent is taken from the picture's card as
  // it is now.
  expect(read()).toMatchObject({ videoInput: { refImages: ["new.png"] } });

  // Unlike the first picture, this one has no source at all yet.
  const door = image("门");
  const next = write({ kind: "video", prompt: "@图1 开了", reference_node_ids: [door.id] });
  const refused = (args = {}) =>
    run("canvas_get_node", { id: next.id, with_video_input: true, ...args }).data.whyHeld;
  expect(refused()).toContain("「门」还没有图片");
  // The door stays connected and is still undrawn. In words that no longer speak of it, that does
  // not hold the order back.
  expect(refused({ prompt: "一扇门开了" })).toBeFalsy();
});

test("a film of an agent in the cloud is not given up, and offered for sale again, while it may still come", () => {
  // Only the clock is replaced. Timers stay real, so nothing that waits on one hangs.
  vi.useFakeTimers({ toFake: ["Date"] });
  // Registered before anything can fail, so the real clock returns even if an expectation below
  // does not hold.
  onTestFinished(() => void vi.useRealTimers());
  const film = write({ kind: "video", prompt: "浪" });
  // With follow set to false the canvas is told that somebody else waits for this task.
  run("canvas_patch_node", { id: film.id, status: "queued", task_id: "t", follow: false });
  // Two hours pass, 2 times 3,600,000 milliseconds, and the task still counts as one that is
  // awaited.
  vi.setSystemTime(Date.now() + 2 * 3_600_000);
  expect(canvas.isFollowed(film)).toBe(true);
});

test("the pictures of one step stand as they were ordered, whichever is done first", () => {
  // Each picture says to which step it belongs and which place it had in the order, since the
  // sequence of arrival tells neither.
  const arrive = (title: string, at: number, step = "run-1") => image(title, { ordered: { step, at } });
  const reading = () => {
    const { nodes } = run("canvas_list_nodes", { as_read: true, type: "image" }).data;
    return nodes.map(({ title }: CanvasNode) => title);
  };
  // A picture that belongs to no step was there first, and its number 9 would put it last if the
  // numbers in titles decided.
  const older = image("镜头9 尾帧");
  // They come as 4, 1, 3, 2 and have to be read as 1 to 4 afterwards, so those that stand already
  // must make room for later ones.
  for (const at of [4, 1, 3, 2]) arrive(`镜头${at} 首帧`, at);
  expect(reading()).toEqual(["镜头9 尾帧", "镜头1 首帧", "镜头2 首帧", "镜头3 首帧", "镜头4 首帧"]);
  const headers = canvas.state.nodes.filter(({ type }) => type === "label");
  for (const { title, x } of headers) {
    // When strips change places their headers have to move, too: each must share its left edge
    // with a picture of its own strip.
    const picture = canvas.state.nodes.find((node) => node.type === "image" && node.stripKey === title)!;
    expect([title, x]).toEqual([title, picture.x]);
  }
  // The strips were sorted among themselves, to the right of the older picture, which has kept its
  // place at the left.
  expect(older.x).toBe(Math.min(...canvas.state.nodes.map(({ x }) => x)));

  // Pictures without a shot stand below each other, until the user arranges them.
  const [dog, cat] = [arrive("狗", 2, "run-2"), arrive("猫", 1, "run-2")];
  // The dog came first and was ordered second, so the cat goes above it in the same column.
  expect([cat.x, cat.y < dog.y]).toEqual([dog.x, true]);
  // Moving the cat aside plays the user who arranges the pictures by hand.
  cat.x += 900;
  const places = [dog, cat].map(({ x, y }) => [x, y]);
  arrive("鸟", 0, "run-2");
  // The bird was ordered before both and would belong on top, yet the two stay where they are once
  // a hand has moved one of them.
  expect([dog, cat].map(({ x, y }) => [x, y])).toEqual(places);
});

test("numbered references stand three in a row, and a new version takes the old one's place", () => {
  const first = image("@图1");
  const second = image("@图2 夜景", { src: "kelvo-media://media/a.png" });
  const fourth = image("@图4");
  // Numbers in one row stand 48 apart at the same height.
  expect([second.x - first.x, second.y - first.y]).toEqual([first.width + 48, 0]);
  // The place follows from the number and not from how many cards there are: the fourth opens the
  // second row although no third exists. Rows are 64 apart.
  expect([fourth.x - first.x, fourth.y - first.y]).toEqual([0, first.height + 64]);
  // The number and the name are those of the second card, written without the @ and with a colon.
  // The two spellings have to be known as the same picture.
  const newer = { kind: "image", title: "图2：夜景", src: "kelvo-media://media/b.png" };
  expect(run("canvas_write_node", newer)).toMatchObject({ node_id: second.id });
  expect(second.src).toBe("kelvo-media://media/b.png");
  // With createOnly the same call makes a card of its own and leaves the one of that name alone.
  expect(canvas.applyTool("canvas_write_node", newer, { createOnly: true })).not.toMatchObject({
    node_id: second.id,
  });
});

test("an imported picture keeps its card when another of its name comes; a grid is replaced by one of the same pictures", () => {
  const own = image("图1", { src: "own" });
  const imported = (src: string, references: string[] = [], title = "图1") =>
    image(title, { src, imported: true, reference_node_ids: references }).id;
  // Two more pictures come by the function that the window offers, under the title that three
  // others bear.
  const grabbed = ["a", "b"].map((src) => window.kelvoCanvasInsertMedia!({ src, title: "图1" }).node_id);
  // Five calls, five different ids: the first card, the two imports and the two from the window. A
  // shared one would make the set smaller.
  expect(new Set([own.id, imported("c"), imported("d"), ...grabbed]).size).toBe(5);
  expect(own.src).toBe("own");
  // What is drawn after a photo does not take its place.
  const photo = imported("photo", [], "图2_正面");
  // This picture names the photo as its source. Taking the photo's card would destroy the very
  // thing it was made from.
  const drawn = image("图2_正面", { src: "white", prompt: "白底", reference_node_ids: [photo] });
  expect([drawn.id === photo, canvas.nodeById(photo)!.src]).toEqual([false, "photo"]);

  const frames = ["一", "二", "三", "四"].map((title) => image(title).id);
  // All grids bear the same title, so nothing but the pictures they are made of can tell which one
  // a new version belongs to.
  const grid = (src: string, ...parts: string[]) => imported(src, parts, "@图3_九宫格");
  const [first, second] = [grid("1", frames[0], frames[1]), grid("2", frames[2], frames[3])];
  // The first two grids hold different frames and get separate cards. The third repeats the frames
  // of the first and the fourth those of the second, and each goes to that card.
  expect([first === second, grid("3", frames[0], frames[1]), grid("4", frames[2], frames[3])]).toEqual([
    false,
    first,
    second,
  ]);
});

test("a second series stands beside the finished one of another message; a picture that is in use gets its new version", () => {
  const [cover, used] = ["图1", "图2"].map((title) => image(title, { src: `${title}.png` }));
  // One of the two is used for another picture, which is what sets it apart from the cover below.
  image("拼图", { reference_node_ids: [used.id] });
  // The ids in others tell the operation that these cards were made for another message.
  const others = [cover.id, used.id];
  const redrawn = (title: string, more = {}) => image(title, { src: "new.png", others, ...more }).id;
  // Both titles are taken by cards of another message. The one in use receives its new version,
  // and the other stays untouched while a new card is made.
  expect([redrawn("图2"), redrawn("图1") === cover.id]).toEqual([used.id, false]);
  // By now two cards bear this title. The one that the new picture is drawn from is meant,
  // although it belongs to the other message.
  expect(redrawn("图1", { reference_node_ids: [cover.id] })).toBe(cover.id);
});

test("what was made from a picture stands beside it, and never takes its place", () => {
  const source = image("@图1 猫", { src: "kelvo-media://media/a.png" });
  // Two cards far to the right are bait: a picture placed behind the last one would end up out
  // there instead of beside its source.
  for (const far of ["别的", "更远的"]) image(far).x += 4000;
  // The title is the same as the source's, numbered form included, which would otherwise mean a
  // new version of that card.
  const made = image("@图1 猫", { src: "kelvo-media://media/b.png", derivedFrom: source.id });
  expect([source.src, made.id === source.id]).toEqual(["kelvo-media://media/a.png", false]);
  // The place is 40 to the right of the source, at the same height.
  expect([made.x, made.y]).toEqual([source.x + source.width + 40, source.y]);
});

test("a crop names its source only in the project where that is", () => {
  const source = image("店面");
  // Asks in two ways, for the node itself and in the detailed list, where it comes last as the
  // newest. Both answers have to agree about the source.
  const told = (derivedFrom: string) => {
    const { id } = canvas.addNode("image", { derivedFrom, derivedKind: "crop" })!;
    const { nodes } = run("canvas_list_nodes", { detail: true }).data;
    return [run("canvas_get_node", { id }).data, nodes.at(-1)].map((node) => node.derivedFrom);
  };
  // An id that stands on no card of this project is left out and not passed on, since an agent
  // could do nothing with it.
  expect([told(source.id), told("node-elsewhere")]).toEqual([
    [source.id, source.id],
    [undefined, undefined],
  ]);
});

test("rows that programs once left become columns, once", () => {
  const titles = ["Clip01_KF1", "Clip01_KF2", "Clip02_KF1", "Clip02_KF2"];
  // Lays the cards straight onto the canvas with the given width and gap, past the placing that
  // writing an image brings with it.
  const row = (y: number, width: number, gap: number) =>
    titles.map((title, index) => {
      const node = canvas.addNode("image", { title, x: index * (width + gap), y, width, height: 200 });
      return node as CanvasNode;
    });
  const [a, b, c, d] = row(0, 350, 80);
  row(2000, 310, 28);
  // This row has the same titles as the others, but a width and a gap that differ from theirs,
  // which marks it as arranged by hand.
  const byHand = row(6000, 300, 30);
  const before = byHand.map((node) => node.x);
  // Counts the cards that were moved: two rows of four. The row at 6000 is left out.
  expect(relayoutLegacyStrips(canvas)).toBe(8);
  // The second frame goes 228 below the first, its height of 200 and a gap of 28. The next shot
  // begins 390 to the right, a width of 350 and a gap of 40.
  expect([b.x - a.x, b.y - a.y, c.x - a.x, c.y - a.y, d.x - c.x]).toEqual([0, 228, 390, 0, 0]);
  expect(byHand.map((node) => node.x)).toEqual(before);
  // Columns are not taken for a row again, so running this a second time moves nothing.
  expect(relayoutLegacyStrips(canvas)).toBe(0);
});

test("a draft reads back as it was written, and a run that others drive is not declared lost", async () => {
  // Stands in for measuring a real file. The length of the referenced clip must reach the order as
  // these 6 seconds.
  canvas.probeMediaDuration = async () => 6;
  const guide = image("参考", { src: "kelvo-media://media/a.png" });
  const draft = {
    kind: "video",
    title: "第一镜",
    prompt: "起风",
    modelId: "video-value",
    seconds: 8,
    ratio: "9:16",
    resolution: "768P",
    refVideos: ["kelvo-media://media/walk.mp4"],
    reference_node_ids: ["gone", "", guide.id, guide.id],
  };
  // An unknown model is refused by its name, before anything is written, instead of being swapped
  // for another one.
  expect(run("canvas_write_node", { ...draft, modelId: "h9" }).error).toContain("不支持的视频模型「h9」");
  const { node_id, data } = run("canvas_write_node", draft);
  // Four ids were handed in: one that nobody has, an empty one and the guide twice. One reference
  // is left.
  expect(data).toMatchObject({ references: 1 });
  // Kind and references come back in another form, so they are taken out. All else must be read
  // under the very names it was written with.
  const { kind: _, reference_node_ids: __, ...said } = draft;
  // Awaited, because the film refers to a video whose length is probed first.
  const read = await run("canvas_get_node", { id: node_id, with_video_input: true });
  expect(read.data).toMatchObject({
    ...said,
    type: "video",
    status: "empty",
    upstream: [{ id: guide.id, type: "image" }],
    videoInput: { refImages: [guide.src], refVideos: [{ durationSec: 6 }], orientation: "portrait" },
  });

  run("canvas_patch_node", { id: node_id, status: "queued", task_id: "t1" });
  const node = canvas.nodeById(node_id) as CanvasNode;
  // A task id given from outside is enough for the canvas to regard the film as awaited, though it
  // did not send the order itself.
  expect([canvas.isFollowed(node), node.remoteTaskId]).toEqual([true, "t1"]);
  run("canvas_patch_node", { id: node_id, status: "ready", src: "kelvo-media://media/b.mp4" });
  // The arrival of the film ends the waiting; otherwise the card would go on looking for a task
  // that is done.
  expect([canvas.isFollowed(node), node.status, node.src]).toEqual([
    false,
    "ready",
    "kelvo-media://media/b.mp4",
  ]);
  // Not one of the known states. It has to be refused instead of being stored, where nothing would
  // know what to do with it.
  expect(run("canvas_patch_node", { id: node_id, status: "done" }).ok).toBe(false);
  // The old task's film must not pass for the new one.
  run("canvas_patch_node", { id: node_id, status: "generating", awaitingTask: true });
  // The id of the finished task is emptied as soon as the next order is on its way, and the card
  // notes that a new id is still to come.
  expect([node.remoteTaskId, node.awaitingTask]).toEqual(["", true]);
});

test("a call that names another model gets that model's film, and the node keeps its own", () => {
  const guide = image("林夏", { src: "kelvo-media://media/a.png" });
  // A length of 30 and a ratio of 4:3 are what this model can do, so any other figure below shows
  // how the order was fitted to something else.
  const draft = { kind: "video", prompt: "走", modelId: "video-value", seconds: 30, ratio: "4:3" };
  const { node_id: id } = run("canvas_write_node", { ...draft, reference_node_ids: [guide.id] });
  const read = (named: object) =>
    run("canvas_get_node", { id, with_video_input: true, ...named }).data?.videoInput;
  expect(read({})).toMatchObject({ variant: "video-value", seconds: 30, ratio: "4:3" });
  // Naming a higher resolution alone shortens the film from 30 to 15 seconds in the answer, since
  // the whole order is fitted again.
  expect(read({ resolution: "1080P" })).toMatchObject({ seconds: 15, resolutionTier: "1080p" });
  // The model is named in another spelling than the card's id for it and is still found. Its order
  // has fields of its own, such as slots with a role for the connected picture.
  expect(read({ model: "minimax-h3-film" })).toMatchObject({
    variant: "video-film",
    seconds: 15,
    stylePreset: 1,
    refSlots: [{ role: "character", name: "林夏" }],
  });
  // All the reads above were questions. None of them may leave a trace on the card.
  expect(canvas.nodeById(id)).toMatchObject({ modelId: "video-value", videoSeconds: 30, videoRatio: "4:3" });
});

test("a reader hears which task the present order of a film is still owed, and what else is late", () => {
  const { node_id: id } = run("canvas_write_node", { kind: "video", prompt: "走", modelId: "video-value" });
  const node = canvas.nodeById(id) as CanvasNode;
  const read = (named: object) => run("canvas_get_node", { id, with_video_input: true, ...named }).data;
  const owed = (named: object = {}) => read(named).owedTask;
  // The film counts as failed here, but its task id is still known, together with the order as it
  // was when the task was sent.
  setFields(node, { status: "error", remoteTaskId: "t", orderedAs: orderOf(node, canvas) });
  const { ratio, resolution } = run("canvas_get_node", { id }).data;
  // Naming the card's own values changes nothing about the order, so the task is owed with and
  // without them.
  expect([owed(), owed({ prompt: "走", model: "video-value", ratio, resolution })]).toEqual(["t", "t"]);
  // Other words or another tier make another film. The old task would not deliver it, so no task
  // is named.
  expect([owed({ prompt: "跑" }), owed({ resolution: "1080P" })]).toEqual([undefined, undefined]);
  // Two more cards, one in the same words as the late film and one in others; a reader of either
  // has to hear of the late task.
  const [same, other] = ["走", "跑"].map((prompt) => {
    const card = run("canvas_write_node", { kind: "video", prompt, modelId: "video-value" });
    return run("canvas_get_node", { id: card.node_id, with_video_input: true }).data;
  });
  node.error = "出片超时，任务可能还在跑，别重复提交";
  const [line, ...others] = run("canvas_list_nodes", {}).data.nodes;
  // The film in question is first in the list and tells its error. The others must not have the
  // field at all, not even an empty one.
  expect([line.error, others.some((one: object) => "error" in one)]).toEqual([node.error, false]);
  const late = { id, title: node.title, task: "t" };
  // The flag isSame lets a reader tell whether the late film is the one being asked for, in which
  // case ordering would buy it twice.
  expect([same.late, other.late]).toEqual([[{ ...late, isSame: true }], [{ ...late, isSame: false }]]);
  // The task has been put aside under another field and the card looks unused. The film is owed
  // all the same.
  setFields(node, { status: "empty", remoteTaskId: "", lateTaskId: "t" });
  expect(owed()).toBe("t");
  // Changed words end this, since what is still on its way no longer fits the card.
  node.prompt = "跑";
  expect(owed()).toBeUndefined();
});

test("a card tells what its new film was ordered with, and one undo brings back the old film with its words", () => {
  const old = { prompt: "走", videoSeconds: 8, modelId: "video-value", model: "性价比版", videoTier: "720p" };
  const film = write({ kind: "video", src: "kelvo-media://media/old.mp4", status: "ready", prompt: "走" });
  // The fields are set before the card is fitted, so that the comparison at the end has settled
  // values to hold on to.
  canvas.ensureGeneration(Object.assign(film, old));
  // Named by the old words through viaPrompt. The new words do not speak of it, so it could fall
  // victim to the tidying of references.
  film.references = [{ id: "her", name: "她", src: "her", kind: "image", viaPrompt: true }];
  // Looked up anew each time, because an undo may put another object in the node's place.
  const now = () => canvas.nodeById(film.id)!;
  const patch = (fields: object) => run("canvas_patch_node", { id: film.id, ...fields });
  // An order comes in three patches: announced, queued with its task and its terms, and done with
  // the film. A single undo has to lead back across all three.
  patch({ status: "generating", awaitingTask: true });
  const named = { prompt: "跑", modelId: "video-fast", seconds: 5, resolution: "1080P" };
  // What was really ordered differs from the card in words, model, length and tier, and the card
  // has to take over all of it.
  patch({ status: "queued", task_id: "t1", follow: false, ...named });
  // The name shown on the card is read from the catalogue, so that renaming a model there does not
  // break this test.
  const { displayName } = KELVO_CATALOG.video.find(({ id }) => id === "video-fast")!;
  expect(now()).toMatchObject({ prompt: "跑", modelId: "video-fast", model: displayName, videoSeconds: 5 });
  expect(canvas.videoTierOf(now())).toBe("1080p");
  // The next letter that its user types takes no picture away that the film was made with.
  expect(prunePromptReferences(now())).toBe(false);
  patch({ status: "ready", src: "kelvo-media://media/new.mp4" });
  expect(now()).toMatchObject({ src: "kelvo-media://media/new.mp4", prompt: "跑" });
  // Words, model, length, tier and source return together. Coming back with the old film and the
  // new words would make the card tell something false.
  canvas.undo();
  expect(now()).toMatchObject({ ...old, src: "kelvo-media://media/old.mp4" });
});

test("a list is short unless details are asked for", () => {
  // Five rows of ten cells, each cell 60 characters long: two characters repeated 30 times. Every
  // limit checked below is exceeded by this.
  const rows = Array.from({ length: 5 }, (_, row) => Array.from({ length: 10 }, () => `格${row}`.repeat(30)));
  run("canvas_write_table", { title: "分镜", columns: rows[0].map((_, column) => `列${column}`), rows });
  note("一");
  const list = (args: object) => run("canvas_list_nodes", args).data;
  // Compared as a whole, so a further field in the short form would be noticed.
  expect(list({ type: "table" })).toEqual({
    count: 1,
    nodes: [{ id: expect.any(String), type: "table", title: "分镜", status: "ready" }],
  });
  const [table] = list({ detail: true, limit: 1 })?.nodes ?? [];
  // Of the ten columns 8 are shown and of the five rows 3, while rowCount still tells that there
  // are 5.
  expect([table.columns.length, table.rowCount, table.rows.length, table.rows[0].length]).toEqual([
    8, 5, 3, 8,
  ]);
  // A cell of 60 characters is cut to 40.
  expect(table.rows[0][0]).toHaveLength(40);
  // The count is that of all matching nodes, 2, although the offset leaves just one on this page.
  expect(list({ offset: 1, limit: 5 })).toMatchObject({ count: 2, nodes: [{ type: "text" }] });
});

test("whoever is told of the second picture finds it second in the list", () => {
  const [third, first, second] = ["丙", "甲", "乙"].map((title) => image(title));
  // Heights of 0, 6 and 3 are meant as one row. Sorted strictly by height, the third picture would
  // come first and the first one last.
  Object.assign(third, { x: 900, y: 0 });
  Object.assign(first, { x: 0, y: 6 });
  Object.assign(second, { x: 450, y: 3 });
  const titles = (args: object) =>
    run("canvas_list_nodes", args).data.nodes.map((node: CanvasNode) => node.title);
  // The page is cut after sorting, so the entry at offset 1 is the second picture as seen. Without
  // as_read the nodes keep the order in which they were made.
  expect([titles({ as_read: true }), titles({ as_read: true, offset: 1, limit: 1 }), titles({})]).toEqual([
    ["甲", "乙", "丙"],
    ["乙"],
    ["丙", "甲", "乙"],
  ]);
});

test("a table's reader sees what the user changed since", () => {
  const { node_id: id } = run("canvas_write_table", { columns: ["台词"], rows: [["旧"]] });
  // Nothing has been acknowledged yet, so there is nothing to compare with and no baseline is
  // handed out.
  expect(run("canvas_get_node", { id, with_baseline: true }).data?.baseline).toBeUndefined();
  // From this call on, the rows as they are now count as known to the reader.
  run("canvas_get_node", { id, ack_baseline: true });
  (canvas.nodeById(id) as CanvasNode).rows = [["新"]];
  const { data } = run("canvas_get_node", { id, with_baseline: true });
  // Both versions come in one answer: the present rows and those that the reader acknowledged.
  expect([data?.rows, data?.baseline.rows]).toEqual([[["新"]], [["旧"]]]);
});

test("whoever writes a title or a record in place of an id hears the id, of two that are called alike both", () => {
  const [boss, lead, other] = ["老板", "角色_1", "角色_1"].map((title) => image(title));
  const record = { id: boss.id, type: "image" };
  const result = { ok: true, node_id: boss.id };
  // An agent may hand in a title, a record from a list or the whole answer of an earlier call. The
  // id inside is found in each of them and told back.
  const hints = ["老板", record, result, "角色_1", "茶馆"].map((id) => run("canvas_get_node", { id }).error);
  // The call still fails, with the right id in its text. Where two cards share a title both ids
  // are named, and for a title that nobody has no id is made up.
  expect(hints).toEqual([
    `找不到节点 老板，它的 id 是 ${boss.id}`,
    `找不到节点 ${JSON.stringify(record)}，它的 id 是 ${boss.id}`,
    `找不到节点 ${JSON.stringify(result)}，它的 id 是 ${boss.id}`,
    `找不到节点 角色_1，它的 id 是 ${lead.id} 或 ${other.id}`,
    "找不到节点 茶馆",
  ]);
});

test("an agent's edits undo as a whole and are refused without a trace", () => {
  const nodes = ["甲", "乙", "丙"].map(note);
  const [a, b, c] = ids(...nodes);
  // Refused calls must not add steps, or the user's next undo would seem to do nothing.
  const steps = canvas.page.history.length;
  // The last row takes a name that every plain object in JavaScript inherits. It must be refused
  // like any unknown action and not be found by chance. The group gets one id twice, which is not
  // two nodes.
  const refused = [
    ["connect", { from_id: a, to_id: "x" }, "连线失败：找不到节点 x"],
    ["connect", { from_id: a, to_id: a }, "不能把节点连向自己"],
    ["disconnect", { from_id: b, to_id: a }, "这两个节点之间没有连线"],
    ["delete", { node_ids: "x" }, "找不到要删除的节点"],
    ["group", { node_ids: [a, a] }, "编组至少需要 2 个有效节点 id"],
    ["ungroup", { node_id: a }, `找不到编组 ${a}`],
    ["rename", { node_id: a, title: " " }, "重命名需要提供 title 或 label"],
    ["constructor", {}, "不支持的画布操作：constructor"],
  ] as const;
  for (const [action, args, error] of refused) expect(graph(action, args)).toEqual({ ok: false, error });
  expect(canvas.page.history).toHaveLength(steps);

  // Ninety characters are ten more than a group's name keeps.
  const label = "镜".repeat(90);
  const { node_id: group } = graph("group", { node_ids: [a, b], label, color: "blue" });
  expect(canvas.nodeById(group)).toMatchObject({ label: label.slice(0, 80), groupColor: "blue" });
  graph("undo");
  // One undo removes the group and also frees its members, whose parentId must not point to a
  // group that is gone.
  expect([canvas.nodeById(group), canvas.nodeById(a)?.parentId]).toEqual([undefined, undefined]);
  graph("redo");
  graph("connect", { from_id: a, to_id: c });
  // The group is named twice, in both arguments, and is counted once: the group and its two
  // members make 3.
  expect(graph("delete", { node_id: group, node_ids: [group] }).data).toMatchObject({ deletedCount: 3 });
  // The connection from the first note goes with it, so that no edge is left with a missing end.
  expect([canvas.state.nodes.map((node) => node.id), canvas.state.edges]).toEqual([[c], []]);
});

test.each(["label", "title"])("a group keeps the name that its maker gives to it as its %s", (word) => {
  // Both spellings have to arrive in the same field, whichever one an agent chooses.
  const group = graph("group", { node_ids: ids(note("甲"), note("乙")), [word]: "素材" });
  expect(canvas.nodeById(group.node_id)?.label).toBe("素材");
});

test("an agent hears what an undo took back, which may be the user's last step", () => {
  const [cat, rain] = [image("猫"), image("雨")];
  graph("delete", { node_id: cat.id });
  // The history gets a step before the change, as it does when a user moves a card. This step is
  // now newer than the agent's deletion.
  canvas.pushHistory();
  canvas.nodeById(rain.id)!.x += 50;
  const titles = (action: string) => {
    // Lists that are empty may be missing in the answer, so all three get a default before their
    // titles are joined.
    const { came_back = [], went = [], changed = [] } = graph(action).data ?? {};
    return [came_back, went, changed].map((list) => list.map(({ title }: any) => title).join());
  };
  // The first undo takes back the user's move and not the deletion, and the answer says so by
  // naming the card that changed.
  expect(titles("undo")).toEqual(["", "", "雨"]);
  expect(titles("undo")).toEqual(["猫", "", ""]);
  // Redoing the deletion reports the card as gone again, the mirror image of the undo before it.
  expect(titles("redo")).toEqual(["", "猫", ""]);
  // Emptied by hand to reach the case in which there is nothing to take back; this has to be a
  // refusal and not a silent success.
  canvas.page.history.length = 0;
  expect(graph("undo")).toEqual({ ok: false, error: "没有撤销任何内容" });
});

test("a picture that was deleted comes back alone when it is named, and is seen", () => {
  const cat = image("猫", { status: "ready", src: "cat.png" });
  const place = [cat.x, cat.y];
  graph("delete", { node_id: cat.id });
  const poster = image("海报", { status: "ready", src: "poster.png" });
  // The new picture has taken the place that the deleted one left, so the old one cannot simply go
  // back there.
  expect([poster.x, poster.y]).toEqual(place);
  canvas.pushHistory();
  // This edit is newer than the deletion. An ordinary undo would take it back first.
  poster.text = "用户写的";
  // No deleted picture has this name. The refusal lists what could be brought back, with its id,
  // and changes nothing.
  const refused = graph("undo", { node_id: "小猫" });
  expect(refused).toMatchObject({ ok: false, error: expect.stringContaining(`「猫」${cat.id}`) });
  const reveal = vi.spyOn(canvas, "revealNode");
  // The title serves in place of an id here, and nothing is reported as gone, so no other step was
  // reversed for it.
  expect(graph("undo", { node_ids: ["猫"] }).data).toMatchObject({ came_back: [{ id: cat.id }], went: [] });
  // The card may have come back outside the visible part of the canvas, so the view is led to it,
  // once.
  expect(reveal.mock.calls).toEqual([[canvas.nodeById(cat.id)]]);
  expect(canvas.nodeById(cat.id)).toMatchObject({ src: "cat.png", x: place[0] });
  expect([canvas.nodeById(poster.id)!.x, canvas.nodeById(poster.id)!.y]).toEqual(place);
  // The poster kept its place and the cat its left edge, so the cat had to make way in height.
  expect(overlaps(canvas.nodeById(cat.id)!, canvas.nodeById(poster.id)!)).toBe(false);

  // Whoever asks again takes back nothing, and the next step without a name is that return.
  for (const named of [{ node_id: cat.id }, { title: "猫" }]) {
    const error = expect.stringContaining("就在画布上");
    expect(graph("undo", named)).toMatchObject({ ok: false, error });
  }
  // Bringing one card back has left the user's words alone, although they were written after the
  // deletion.
  expect(canvas.nodeById(poster.id)?.text).toBe("用户写的");
  // The return is a step of its own. Undoing it removes the cat again, and the undo after that
  // reaches the user's edit.
  expect(graph("undo").data).toMatchObject({ went: [{ id: cat.id }], changed: [] });
  expect(graph("undo").data).toMatchObject({ changed: [{ id: poster.id }] });
});

test("of deleted namesakes only the one comes back whose id is told, also beside its title", () => {
  const [first, second] = [image("海报"), image("海报")];
  for (const { id } of [first, second]) graph("delete", { node_id: id });
  // The title fits both deleted cards, the id just one. The id has to win, and the title must not
  // bring the other along.
  const { came_back } = graph("undo", { node_ids: [first.id], title: "海报" }).data;
  expect(came_back).toEqual([{ id: first.id, title: "海报" }]);
  // With one of them back on the canvas, the title is no longer in doubt and means the one that is
  // still deleted.
  expect(graph("undo", { title: "海报" }).data.came_back).toEqual([{ id: second.id, title: "海报" }]);
});

test("a picture comes back into its group, which has been tidied since, and covers neither its others nor its neighbours", () => {
  const [pot, cup, tray] = ["茶壶", "茶杯", "茶盘"].map((title) => image(title));
  const { node_id: group_id } = graph("group", { node_ids: ids(pot, cup, tray) });
  const tidy = () => graph("tidy", { group_id, layout: "horizontal" });
  tidy();
  const beach = image("海滩");
  // Copies the measures of all nodes, because the nodes themselves go on changing and could not be
  // compared later.
  const boxes = () => canvas.state.nodes.map(({ id, x, y, width, height }) => ({ id, x, y, width, height }));
  const before = boxes();
  graph("delete", { node_id: tray.id });
  graph("undo", { node_id: tray.id });
  // Nothing has moved meanwhile, so the card returns to its exact place, and neither its group nor
  // the picture beside it shifts.
  expect(boxes()).toEqual(before);

  // It follows where its group has been moved since.
  const belongs = ({ id }: { id: string }) => [group_id, ...ids(pot, cup, tray)].includes(id);
  graph("delete", { node_id: tray.id });
  canvas.pushHistory();
  // The group and its remaining members go down by 5000 while the tray is deleted. Its remembered
  // place is out of date by that distance.
  for (const one of canvas.state.nodes.filter(belongs)) one.y += 5000;
  graph("undo", { node_id: tray.id });
  // The tray arrives at its old place within the group, shifted by the same 5000. The beach, which
  // is outside, stays where it was.
  expect(boxes()).toEqual(before.map((box) => (belongs(box) ? { ...box, y: box.y + 5000 } : box)));

  // One of the others that was moved alone takes it nowhere.
  graph("delete", { node_id: tray.id });
  canvas.pushHistory();
  // Just one member moves this time. Going by that one alone, the tray would land 70 lower than
  // the cup.
  canvas.nodeById(pot.id)!.y += 70;
  graph("undo", { node_id: tray.id });
  expect(canvas.nodeById(tray.id)!.y).toBe(canvas.nodeById(cup.id)!.y);

  graph("delete", { node_id: cup.id });
  // Tidying closes the gap that the cup has left, so its old place may be taken when it returns.
  tidy();
  const { x, y, height } = canvas.nodeById(group_id)!;
  canvas.pushHistory();
  // The beach is put 40 below the tidied group, where a group that has to grow would cover it.
  Object.assign(canvas.nodeById(beach.id)!, { x, y: y + height + 40 });
  graph("undo", { node_id: cup.id });
  const group = canvas.nodeById(group_id)!;
  for (const one of canvas.state.nodes) {
    // The group is taken out of the others, since lying in its frame is no collision for its
    // members.
    const covered = canvas.state.nodes.filter((other) => overlaps(one, other) && other !== group);
    // The group covers precisely its own members and nothing else, and every other node covers
    // just itself.
    expect(covered).toEqual(one === group ? canvas.groupChildren(group.id) : [one]);
  }
});

test("an agent rewrites texts and tables in place, and hears when there is nothing to rewrite", () => {
  const text = note("旧的");
  const table = write({ kind: "table", columns: ["镜号", "台词"], rows: [["1", "早"]] });
  const update = (node: CanvasNode, args: object) => run("canvas_update_node", { id: node.id, ...args });
  expect(update(text, { content: "新的" }).ok).toBe(true);
  // Rows are given without columns, and the table keeps the headings it has.
  expect(update(table, { rows: [["1", "晚"]] }).ok).toBe(true);
  expect([text.text, table.columns, table.rows]).toEqual(["新的", ["镜号", "台词"], [["1", "晚"]]]);
  // A picture has no content, a text has no rows, and an empty list would wipe the table. All
  // three are refused.
  for (const [node, args] of [
    [image("图"), { content: "新的" }],
    [text, { rows: [["1"]] }],
    [table, { rows: [] }],
  ] as const) {
    expect(update(node, args).ok).toBe(false);
  }
  // The refused call with empty rows has left the table as it was.
  expect(table.rows).toEqual([["1", "晚"]]);
});

test.each(["table", "subject", "link", "group"])("an agent hears that a %s has no prompt", (kind) => {
  const made = { columns: ["镜号"], rows: [["1"]], url: "https://example.com/1" };
  // A group cannot be written like the other kinds; it comes from grouping two nodes.
  const node =
    kind === "group"
      ? canvas.nodeById(graph("group", { node_ids: ids(note("甲"), note("乙")) }).node_id)!
      : write({ kind, ...made });
  for (const args of [{ prompt: "雨夜" }, { content: "雨夜" }]) {
    const { ok, error } = run("canvas_update_node", { id: node.id, ...args });
    // The refusal must not advise to change the prompt instead, since these nodes have none and
    // the agent would be sent in a circle.
    expect([ok, error]).toEqual([false, expect.not.stringContaining("请改 prompt")]);
  }
  expect(node.prompt ?? "").toBe("");
});

test("who stands in a text that an agent rewrites sees the new one, and goes on writing there", () => {
  // A leading line break and a carriage return are two things that a text field does not give back
  // as they were set, so field and card differ without anybody having typed.
  const card = note("\n一行\r\n二行");
  const field = canvas.nodeElement(card.id)!.querySelector("textarea")!;
  // As a browser has it.
  field.value = "一行\n二行";
  field.focus();
  // The caret stands behind the first character, so there is text on both sides of it when the
  // card is rewritten.
  field.setSelectionRange(1, 1);
  const shown = vi.spyOn(field, "setSelectionRange");
  image("别的");
  // Another card was drawn meanwhile. The differing line breaks alone must not be taken for a new
  // text, which would set the caret again while somebody writes.
  expect(shown).not.toHaveBeenCalled();
  // The caret keeps to the text around it. Two characters put in before it move it from 1 to 3,
  // and one added at the end leaves it at 3.
  for (const [content, caret] of [
    ["早市两行", 1],
    ["今天早市两行", 3],
    ["今天早市两行字", 3],
  ]) {
    run("canvas_update_node", { id: card.id, content });
    // The field itself must still be the focused element, so it was updated in place and not
    // replaced.
    expect([field.value, field.selectionStart, document.activeElement]).toEqual([content, caret, field]);
  }
});

/**
 * Eleven lines, since trim takes the last line break away; far more than a new card has room for.
 */
const POEM = "月光落在窗台\n".repeat(11).trim();
const box = ({ x, y, width, height }: CanvasNode) => ({ x, y, width, height });

// The last pair in each row is the height before and after. A table grows from 195 to 227 for one
// more row, which is 32.
test.each([
  ["a text", { kind: "text", content: "秋夜" }, { content: POEM }, [150, 272]],
  [
    "a table",
    { kind: "table", columns: ["事项"], rows: Array(4).fill(["搬桌子"]) },
    { rows: Array(5).fill(["扫地"]) },
    [195, 227],
  ],
])("the card of %s grows with what an agent adds, and one undo takes back both", (_, args, more, heights) => {
  const { id } = write(args);
  const now = () => {
    const node = canvas.nodeById(id)!;
    // Content and measures are read together, so that the comparison after the undo covers both at
    // once.
    return [node.rows ?? node.text, box(node)];
  };
  const before = now();
  run("canvas_update_node", { id, ...more });
  const [height, grown] = heights;
  expect([before[1], now()[1]]).toMatchObject([{ height }, { height: grown }]);
  canvas.undo();
  // Had the growth been a step of its own, one undo would bring back the text and leave the card
  // too tall.
  expect(now()).toEqual(before);
});

test.each<[string, (node: CanvasNode) => void]>([
  ["was resized", (node) => void setFields(node, { width: 300 })],
  ["lies in a group", (node) => void graph("group", { node_ids: ids(node, note("别的")) })],
  ["would cover another", ({ x, y }) => void setFields(note("下面"), { x, y: y + 160 })],
])("a card that %s keeps its size when an agent writes more", (_, lay) => {
  const node = note("秋夜");
  lay(node);
  const before = canvas.state.nodes.map(box);
  run("canvas_update_node", { id: node.id, content: POEM });
  // The measures of all nodes are compared, so neither may the card grow nor its neighbour or
  // group be pushed aside.
  expect(canvas.state.nodes.map(box)).toEqual(before);
});

test("a storyboard that is written anew takes the old one's card, and one undo brings its text back", () => {
  const table = (rows: string[][], args = {}) =>
    run("canvas_write_table", { title: "分镜", columns: ["台词"], rows, ...args });
  const { node_id: id } = table([["旧"]]);
  const rows = () => canvas.nodeById(id)!.rows;
  run("canvas_get_node", { id, ack_baseline: true });
  // The id names the card to be written anew. Without it the same title would not tell whether a
  // second storyboard is wanted.
  expect(table([["新"], ["更新"]], { id }).node_id).toBe(id);
  // What the agent wrote itself counts as known to it, so the baseline moves along with the new
  // rows instead of showing them as a user's change.
  expect(run("canvas_get_node", { id, with_baseline: true }).data.baseline.rows).toEqual(rows());
  canvas.undo();
  // The old rows are back on the one card there is, so writing anew made no second one.
  expect([rows(), canvas.state.nodes.length]).toEqual([[["旧"]], 1]);
  // An id that is not on the canvas leads to a new card and not to a refusal.
  expect(table([["新"]], { id: "gone" }).node_id).not.toBe(id);
  // A program outside only adds.
  const options = { external: true, createOnly: true };
  // With createOnly the id is passed over: the rows go elsewhere, and the storyboard of that id
  // stays as it is.
  canvas.applyTool("canvas_write_table", { title: "分镜", columns: ["台词"], rows: [["外"]], id }, options);
  expect(rows()).toEqual([["旧"]]);
});

test("what its user has changed since an agent has seen it stays, until the agent reads it again", () => {
  const text = note("早餐");
  const table = write({ kind: "table", columns: ["价格"], rows: [["199 元"]] });
  // Each entry holds a node, what its user does to it and what the agent wants. The agent's wish
  // was formed without knowledge of the change.
  const edits: [CanvasNode, object, object][] = [
    [text, { text: "早餐，加一句" }, { content: "早饭" }],
    [table, { rows: [["299 元"]] }, { rows: [["199 元"], ["99 元"]] }],
    [write({ kind: "video", prompt: "她走来" }), { prompt: "她走来，下着雨" }, { prompt: "她跑来" }],
    [image("她", { prompt: "红裙" }), { prompt: "蓝裙" }, { prompt: "红裙，长发" }],
  ];
  for (const [node, byUser, byAgent] of edits) {
    const { id } = node;
    // Asking with told and an empty seen returns a mark for the content as it is now. Handing that
    // mark in later tells what the agent had seen.
    const read = () => run("canvas_get_node", { id, told: true, seen: "" }).data.state;
    const seen = read();
    setFields(node, byUser);
    // The mark is older than the user's change, so the write is refused and the user's words
    // stand.
    expect(run("canvas_update_node", { id, seen, ...byAgent }).error).toContain("这个节点在你读过之后又改过");
    expect(node).toMatchObject(byUser);
    const renamed = run("canvas_update_node", { id, seen, title: "新名" });
    // A title does not touch what the user wrote, so it goes through with the old mark. The answer
    // holds no new mark, as the agent still has not read the change.
    expect([renamed.ok, renamed.data.state]).toEqual([true, undefined]);
    const { data } = run("canvas_update_node", { id, seen: read(), ...byAgent });
    // The answer to a write brings the mark for what was just written, so an agent can go on
    // without reading in between.
    expect(run("canvas_update_node", { id, seen: data.state, ...byAgent }).ok).toBe(true);
  }
  const { data } = run("canvas_update_node", { id: table.id, rows: [["9 元"]] });
  // Without a mark nothing is compared. The answer tells instead that two rows have become one.
  expect(data).toEqual({ node_id: table.id, references: 0, rows_before: 2, rows: 1 });
});

test("the voices that a film has given to a clip, and the words of its order, are no change of the user's", () => {
  const prompt = `subject_definitions:
<Subject 1>：林夏，穿红裙.

retention_analysis: 无

detailed_description: [Shot 1] 林夏回头说：“到家了。”`;
  const clip = write({ kind: "video", prompt, segment_group: "《账本》", segment_index: 2 });
  const group = canvas.nodeById(clip.parentId) as LongNode;
  const read = () => run("canvas_get_node", { id: clip.id, told: true, seen: "" }).data.state;
  const isReworded = () => run("canvas_get_node", { id: clip.id, with_maker: true }).data.isReworded;
  // The new words are made from the prompt as the agent knew it, without the voices that the film
  // has put in since.
  const rewrite = (seen: string, words: string) =>
    run("canvas_update_node", { id: clip.id, seen, prompt: prompt.replace("回头", words) });
  const seen = read();
  // The recording says by its anchor to which film and speaker it belongs; no connection to the
  // clip is made here.
  canvas.addNode("audio", {
    src: "voice.mp3",
    status: "ready",
    longfilmVoiceAnchor: { groupId: group.id, speaker: "林夏" },
  });
  wireFilmVoices(canvas, group, clip as LongNode);
  // Wiring has put two mentions of recordings into the prompt. They are the film's doing, so the
  // clip does not count as reworded.
  expect([clip.prompt!.match(/@<ref:/g)?.length, isReworded()]).toEqual([2, false]);
  const given = clip.prompt!;
  // In the replacement, $& stands for the sentence that was found, so the user's words come
  // directly behind one that the film has written.
  clip.prompt = given.replace("复读参考音频原句。", "$&声音再低沉一点。");
  // Now a person has changed the text, and the old mark is refused, although the change sits
  // inside the part about voices.
  expect([isReworded(), rewrite(seen, "转身").ok]).toEqual([true, false]);
  clip.prompt = given;
  const written = rewrite(seen, "转身");
  // The agent's text had no voices in it, and the clip has both mentions all the same, so they are
  // put in again after such a write.
  expect([written.ok, clip.prompt!.match(/@<ref:/g)?.length]).toEqual([true, 2]);
  expect(clip.prompt).toContain("林夏转身说");

  // The order carries words that differ from the card's. They land on the card by the agent's own
  // doing, and the answer's mark already includes them.
  const order = { id: clip.id, seen: written.data.state, task_id: "t", status: "queued", prompt: "她跑来" };
  const { state } = run("canvas_patch_node", order).data;
  expect(rewrite(state, "坐下").ok).toBe(true);
  clip.prompt += "，下着雨";
  // One addition by hand after the order is enough to make the same mark stale.
  expect(rewrite(state, "起身").error).toContain("这个节点在你读过之后又改过");
});

test("a clip's voices stay when an agent connects a picture of its people that was drawn anew", () => {
  const pictures = ["合影", "新合影"].map(
    (title) => canvas.addNode("image", { title, src: `${title}.png` })!.id,
  );
  // The definition names the picture by its id, so a picture that is drawn anew changes the prompt
  // as well as the list of references.
  const telling = (picture: string) =>
    `subject_definitions:\n<Subject 1>: 王阿姨，来自 @<ref:${picture}>\n\ndetailed_description:\n[Shot 1] <Subject 1> speaks in Chinese: "是我的"`;
  const more = { segment_group: "《快递》", segment_index: 1, reference_node_ids: [pictures[0]] };
  const clip = write({ kind: "video", prompt: telling(pictures[0]), ...more });
  const film = canvas.nodeById(clip.parentId) as LongNode;
  const longfilmVoiceAnchor = { groupId: film.id, speaker: "王阿姨" };
  const { id: voice } = canvas.addNode("audio", { src: "voice.mp3", longfilmVoiceAnchor })!;
  // The key under which the film knows this speaker is asked for and not written out, since it is
  // derived from the clip's text.
  const [{ key = "" }] = rolesOf(canvas, film, clip as LongNode);
  // Fixes the voice for that speaker in the film's own record, which the wiring then goes by.
  film.longform.called = withVoiceOf({}, voice, key);
  wireFilmVoices(canvas, film, clip as LongNode);
  expect(clip.prompt).toContain(voice);
  const change = { prompt: telling(pictures[1]), reference_node_ids: [pictures[1], voice] };
  // The count is the new picture and the voice. The voice must not be dropped because the person
  // is now defined by another picture.
  expect(run("canvas_update_node", { id: clip.id, ...change }).data.references).toBe(2);
});

test("loose nodes are laid out from where they begin", () => {
  const nodes = [1, 2, 3, 4, 5].map((number) => note(String(number)));
  nodes.forEach((node, index) => {
    Object.assign(node, { x: 50 + index * 7, y: 86 + index, width: 300, height: 200 });
  });
  // There is no layout called circle. The answer names the one that was used in its place, so the
  // agent is not misled.
  expect(graph("tidy", { layout: "circle" }).data).toEqual({ action: "tidy", count: 5, layout: "grid" });
  // The cards start at the smallest x and y they had, 50 and 86. Three go in a row; steps are 340
  // across and 240 down, the card's size plus 40.
  expect(nodes.map(({ x, y }) => [x, y])).toEqual([
    [50, 86],
    [390, 86],
    [730, 86],
    [50, 326],
    [390, 326],
  ]);
});

test("loose nodes are laid beside a group, not over what is in it", () => {
  const [a, b, ...loose] = ["一", "二", "三", "四"].map(note);
  for (const [index, node] of [a, b].entries()) Object.assign(node, { x: 300 * index, y: 100 });
  // The loose cards begin left of the group, at -100 and 0, so rows laid from that corner would
  // run straight across it.
  for (const [index, node] of loose.entries()) Object.assign(node, { x: 900 * index - 100, y: 0 });
  graph("group", { node_ids: ids(a, b) });
  graph("tidy");
  const group = canvas.nodeById(a.parentId)!;
  // The group is measured after tidying, and none of the loose cards may touch its frame.
  expect(loose.filter((node) => overlaps(node, group))).toEqual([]);
});

test("cards that lie mixed are tidied by their kinds without a heap, and neat rows stay where they are", () => {
  const cards = Array.from({ length: 12 }, (_, at) => note(String(at)));
  /** What agents do: all groups first, and then each is tidied. */
  function arrange(kindOf: (at: number) => number, layout?: string, order = [0, 1, 2]) {
    // Puts all cards back into rows of four before each arrangement, 340 apart across and 260
    // down, so that every case starts from the same picture.
    for (const [at, card] of cards.entries())
      Object.assign(card, { x: 340 * (at % 4), y: 260 * Math.floor(at / 4), width: 300, height: 200 });
    // All groups exist before the first one is tidied, so their frames may lie over each other
    // while the work goes on.
    const groups = [0, 1, 2].map((kind) => {
      const members = cards.filter((_, at) => kindOf(at) === kind);
      return canvas.nodeById(graph("group", { node_ids: ids(...members) }).node_id!)!;
    });
    const before = groups.map(({ y }) => y);
    for (const at of order) graph("tidy", { group_id: groups[at].id, layout });
    return { groups, before };
  }
  canvas.addNode("label", { title: "选这张", x: 20, y: 20 });
  // The frames of such rows overlap, and a sticker lies on its card.
  const scenes = arrange((at) => Math.floor(at / 4), "horizontal");
  // Cards 0 to 3 form one kind, 4 to 7 the next and 8 to 11 the last: each group is a row already,
  // so none may be pushed down.
  expect(scenes.groups.map(({ y }) => y)).toEqual(scenes.before);
  // Ungrouped again, since the next arrangement sorts the same cards into other groups.
  for (const { id } of scenes.groups) graph("ungroup", { group_id: id });

  // Compares the frames of the groups alone; each may overlap no other than itself.
  const standFree = (groups: CanvasNode[]) => {
    for (const group of groups) expect(groups.filter((other) => overlaps(group, other))).toEqual([group]);
  };
  // The remainder by 3 spreads every kind over all rows, so the frames cover each other at first.
  // Tidied from last to first, they still have to come apart.
  const backwards = arrange((at) => at % 3, undefined, [2, 1, 0]);
  standFree(backwards.groups);
  for (const { id } of backwards.groups) graph("ungroup", { group_id: id });

  const { groups } = arrange((at) => at % 3);
  standFree(groups);
  // Its height once everything is tidied, kept in order to see the last step undone and done
  // again.
  const [, , last] = groups.map(({ y }) => y);
  graph("undo");
  // The last tidying had moved this group down, and undoing that one step takes it up again.
  expect(canvas.nodeById(groups[2].id)!.y).toBeLessThan(last);
  graph("redo");
  expect(canvas.nodeById(groups[2].id)!.y).toBe(last);
});

test("a group that leaves a loose card does not bury the group below", () => {
  // Two rows of four cards, the second 600 below the first.
  const [first, second] = [0, 600].map((y) => {
    const cards = [0, 1, 2, 3].map((at) => Object.assign(note(`${y} ${at}`), { x: 340 * at, y }));
    return canvas.nodeById(graph("group", { node_ids: ids(...cards) }).node_id!)!;
  });
  // A loose card just 20 below the first group is in its way when the group takes another shape.
  const loose = Object.assign(note("别动"), { x: 0, y: first.y + first.height + 20 });
  graph("tidy", { group_id: first.id });
  // The group has to get clear of the loose card and must not land on the second group in doing
  // so.
  expect([loose, second].filter((other) => overlaps(first, other))).toEqual([]);
});

test.each([
  [
    ["甲", "乙"],
    ["1", "2"],
  ],
  [
    ["甲", "丙"],
    ["1", "3"],
  ],
  [["新"], ["1"]],
  [
    ["甲", "别名"],
    ["1", "2"],
  ],
  [
    ["乙", "别名"],
    ["2", "3"],
  ],
  [
    ["甲", "新", "乙", "丙"],
    ["1", "", "2", "3"],
  ],
  [
    ["甲", "乙", "别名"],
    ["1", "2", "3"],
  ],
  [
    ["丙", "甲", "乙"],
    ["3", "1", "2"],
  ],
])("a table that is given the columns %j keeps %j", (columns, row) => {
  const { id } = write({ kind: "table", columns: ["甲", "乙", "丙"], rows: [["1", "2", "3"]] });
  // Columns are matched by their names first. A new name takes a value that is left: beside 甲 it
  // gets the 2, beside 乙 the 3. Where all three known names are there, as in the row with four
  // columns, it stays empty.
  run("canvas_update_node", { id, columns });
  expect(canvas.nodeById(id)).toMatchObject({ columns, rows: [row] });
});

test("what was laid in an order keeps it, whoever tidies it and when it is delivered", () => {
  const nodes = ["三", "一", "二"].map(note);
  const lay = () => {
    // The notes are made as three, one, two and laid at 900, 0 and 450. The few units in height
    // must not outweigh the order from left to right.
    for (const [index, x] of [900, 0, 450].entries()) Object.assign(nodes[index], { x, y: 5 * index });
  };
  // Sorts a copy, so the list of nodes keeps its order for the next laying.
  const fromLeft = () => nodes.toSorted((a, b) => a.x - b.x).map(({ text }) => text);
  const order = ["一", "二", "三"];
  lay();
  expect(canvas.getExportableNodes()).toMatchObject(order.map((text) => ({ text })));
  graph("tidy", { layout: "horizontal" });
  expect(fromLeft()).toEqual(order);
  // Laid out again, so that the second way starts from the same disorder and not from the result
  // of the first.
  lay();
  canvas.state.selected = new Set(ids(...nodes));
  // This is the user's way: a group from the selection, tidied by the canvas itself and not by the
  // agents' operation.
  canvas.tidyGroup(canvas.createGroupFromSelection()!.id, "horizontal");
  expect(fromLeft()).toEqual(order);
});

test("groups that stand side by side are delivered one after the other", () => {
  const titles = ["甲一", "甲二", "乙一", "乙二"];
  for (const [at, x] of [0, 900].entries()) {
    const shots = titles.slice(2 * at, 2 * at + 2).map(note);
    // The cards of both groups stand at the same heights, 0 and 400. Read row by row across the
    // canvas, the two groups would come out mixed.
    for (const [row, shot] of shots.entries()) Object.assign(shot, { x, y: 400 * row });
    canvas.state.selected = new Set(ids(...shots));
    canvas.createGroupFromSelection();
  }
  expect(canvas.getExportableNodes()).toMatchObject(titles.map((text) => ({ text })));
});

test("the user's selection, typing and half-made connection are left alone", () => {
  const own = note("自己的");
  canvas.selectNode(own.id);
  // Drawn explicitly, so that the card has its text field before the test reaches for it.
  canvas.renderAll();
  const field = canvas.nodeElement(own.id)?.querySelector("textarea") as HTMLTextAreaElement;
  field.focus();
  // A connection that has been begun at this card and waits for its other end. A new node could be
  // mistaken for that end.
  canvas.page.pendingConnection = { sourceId: own.id, placement: "beside" };
  const made = [note("甲"), note("乙")];
  graph("group", { node_ids: ids(...made) });
  expect([...canvas.state.selected]).toEqual([own.id]);
  // The same element has to be focused, so drawing the agent's cards did not replace the one in
  // which somebody types.
  expect(document.activeElement).toBe(field);
  expect(canvas.page.pendingConnection?.sourceId).toBe(own.id);
  // The new notes have not completed the user's connection.
  expect(canvas.state.edges).toHaveLength(0);
});

test("undoing a drag takes back the drag alone, though an agent worked meanwhile", () => {
  const dragged = note("手里的");
  const start = dragged.x;
  // Taken before the card is moved, as at the start of a drag; the history gets it only when the
  // drag is over.
  const before = canvas.takeSnapshot();
  dragged.x += 50;
  // This write falls between two halves of the drag and puts its own step into the history, before
  // that of the drag.
  const made = note("写入");
  dragged.x += 50;
  // The snapshot is older than the agent's note. Limiting the step to this node and its two
  // coordinates keeps an undo from wiping out the note.
  canvas.pushHistory(before, { nodes: [dragged.id], fields: ["x", "y"] });
  canvas.undo();
  // The card is back where the drag began, over both halves, and the note is still there.
  expect([canvas.nodeById(dragged.id)?.x, canvas.nodeById(made.id)?.text]).toEqual([start, "写入"]);
  // The next step back is the agent's, and it must not move the card a second time.
  canvas.undo();
  expect([canvas.nodeById(dragged.id)?.x, canvas.nodeById(made.id)]).toEqual([start, undefined]);
});

test("what is typed into a table and what an agent writes there meanwhile are taken back one by one", () => {
  const { node_id } = run("canvas_write_table", { columns: ["画面"], rows: [["山"]] });
  const rows = () => canvas.nodeById(node_id)?.rows?.flat();
  // Looked up for each use, since the table may be drawn anew when the agent writes into it.
  const cell = () => canvas.nodeElement(node_id!)!.querySelector("[data-table-cell='0,0']")!;
  // Sets the text and sends the event that a browser would send after typing.
  const type = (text: string) => {
    cell().textContent = text;
    cell().dispatchEvent(new Event("input", { bubbles: true }));
  };
  canvas.focusTableCell(node_id!, 0, 0);
  type("大");
  // The agent writes while the user is still in the cell, keeping what has been typed so far and
  // adding a row.
  run("canvas_update_node", { id: node_id, rows: [["大"], ["云"]] });
  type("大山");
  cell().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  const seen = [rows()];
  for (let step = 0; step < 3; step += 1) {
    canvas.undo();
    seen.push(rows());
  }
  // Three undos go back over the second typing, the agent's row and the first typing. The user's
  // edit in one cell had to be split into two steps for this.
  expect(seen).toEqual([["大山", "云"], ["大", "云"], ["大"], ["山"]]);
});

test("a card whose picture is being made outlives an undo, whoever made the card", () => {
  const { id } = image("海报", { status: "generating" });
  // Undoing the making of the card would leave the result without a place to go to.
  canvas.undo();
  expect(run("canvas_patch_node", { id, status: "ready", src: "a.png" }).ok).toBe(true);
  expect(canvas.nodeById(id)).toMatchObject({ status: "ready", src: "a.png" });
});

test("what an agent has put into a node is told from what the user puts there later", () => {
  const made = image("海报", { status: "generating" });
  const isAgents = (id = made.id) => run("canvas_get_node", { id, with_maker: true }).data.isAgents;
  // The card is the agent's, yet there is no picture on it so far, so the answer begins with
  // false.
  const seen = [isAgents()];
  run("canvas_patch_node", { id: made.id, status: "ready", src: "kelvo-media://media/a.png" });
  seen.push(isAgents(), isAgents(image("猫", { src: "kelvo-media://media/c.png" }).id));
  // Replaced past the operations, as a user does who puts in a picture of their own.
  made.src = "kelvo-media://media/own.png";
  seen.push(isAgents());
  made.taskId = "generation-1";
  // A result that comes from the card's own generation, and not by an agent's call, does not count
  // as the agent's either.
  showResult(canvas, made, { src: "kelvo-media://media/b.png" });
  seen.push(isAgents());
  expect(seen).toEqual([false, true, true, false, false]);
  const own = canvas.addNode("panorama")!;
  // The first call makes a card, the second fills one that the user had added.
  const panoramas = [{}, { panorama_id: own.id }].map((into) => {
    const { data } = run("canvas_create_panorama", { prompt: "海边", ...into });
    const picture = canvas.nodeById(data.source_node_id)!;
    // The picture behind the panorama gets its source and is handed on to the panorama's card, as
    // when a generation is done.
    handoffDerivedResult(canvas, setFields(picture, { src: "kelvo-media://media/p.png" }));
    return isAgents(data.node_id);
  });
  // The same kind of result counts as the agent's on the card that the agent made, and not on the
  // one that was there before.
  expect(panoramas).toEqual([true, false]);
});

test("an operation that breaks leaves nothing behind, on the shown project and on another", async () => {
  canvas.operations.add({
    name: "broken",
    changes: true,
    // Breaks halfway on purpose: a step in the history and a node are there already when the error
    // comes.
    run() {
      canvas.pushHistory();
      canvas.addNode("text", { text: "半截", within: true });
      throw new Error("坏了");
    },
  });
  note("好的");
  // The empty name is the project that is shown; the other one is worked on in the background.
  for (const project of ["", "别处"]) {
    await expect(inner(canvas).applyToolForWorkspace("broken", {}, project)).rejects.toThrow("坏了");
  }
  // The half-made text is gone, and what was written before the failure is still there.
  expect(canvas.state.nodes.map((node) => node.text)).toEqual(["好的"]);
  expect(canvas.projectStates.get("别处")?.nodes).toEqual([]);
  // The background context has been put back, or later calls would go to the wrong project. The
  // one step that is left belongs to the note.
  expect([canvas.page.backgroundToolContext, canvas.page.history.length]).toEqual([null, 1]);
});

test("media join the project's cut one behind the other", () => {
  const picture = image("图", { src: "a.png" });
  const clip = write({ kind: "video", title: "片", src: "b.mp4", durationSec: 12 });
  const edit = (action: string, args = {}) => run("canvas_editor_op", { action, ...args });
  // Written without a source, so there is nothing to cut yet, and the answer has to name it as
  // unfinished.
  const voice = write({ kind: "audio", title: "旁白" });
  const missing = { skipped_unfinished: ["旁白"] };
  // With nothing else to add the whole call fails, but it still tells which card was the reason.
  expect(edit("add_clips", { source_node_ids: [voice.id] })).toMatchObject({ ok: false, data: missing });
  // Five ids: a picture, one that nobody has, a clip, the unfinished voice and a text. Two of them
  // can join the cut.
  const added = edit("add_clips", { source_node_ids: [picture.id, "x", clip.id, voice.id, note("字").id] });
  // A still picture lasts 3 seconds and the clip 12, which makes 15.
  expect(added).toMatchObject({ node_id: "quickcut", data: { addedClips: 2, durationSec: 15, ...missing } });
  const clips = () => canvas.state.quickcut?.tracks?.[0].clips as any[];
  const { id: clip_id } = clips()[1];
  // The clip starts at 3, and a cut at 3.1 would leave a piece of a tenth of a second.
  expect(edit("split_clip", { clip_id, time: 3.1 }).error).toBe("分割时间点不在片段有效范围内，无法分割");
  expect(edit("split_clip", { clip_id, time: 9 }).ok).toBe(true);
  // The cut at 9 lies 6 seconds into the clip, so the first part ends at 6 of its source and the
  // second goes on from there.
  expect(clips().map((one) => [one.start, one.in, one.out])).toEqual([
    [0, 0, 3],
    [3, 0, 6],
    [9, 6, 12],
  ]);
  // Its history is its own.
  canvas.undo();
  expect(clips()).toHaveLength(3);
  expect(edit("delete_clip", { clip_id: "x" }).error).toBe("找不到片段 x");
  // The reply can tell what is black now, and what closes it.
  const remove = (at: number) => edit("delete_clip", { clip_id: clips()[at].id }).data.note;
  // Taking out the middle part leaves its 6 seconds empty, and the note tells from when to when
  // and how to close them.
  expect(remove(1)).toMatch(/3–9 秒.*6 秒黑场.*「消除黑缝」/);
  // What is now second is the last clip. Nothing follows it, so no gap arises and no note is
  // given.
  expect(remove(1)).toBeUndefined();
});

test.each([
  [12, 12],
  [0, 8],
])("a film whose length nobody has noted and that lasts %d s joins the cut with %d", async (lasts, inCut) => {
  // Probing answers with the row's first number; 0 is the case in which no length could be found
  // out.
  canvas.probeMediaDuration = async () => lasts;
  const film = write({ kind: "video", src: "b.mp4", seconds: 8 });
  const added = await run("canvas_editor_op", { action: "add_clips", source_node_ids: [film.id] });
  // The measured length counts before the 8 seconds that were ordered, which serve only when
  // nothing was measured.
  expect(added.data.durationSec).toBe(inCut);
});

test("a split video becomes one storyboard, once", () => {
  // Puts a kind called subject into this canvas that works like a text, so the plan's cast can be
  // laid without the real one.
  canvas.kinds.add({ ...canvas.kinds.get("text"), type: "subject" });
  const source = write({ kind: "video", title: "海边", src: "a.mp4", durationSec: 4 });
  const plan = {
    source_id: source.id,
    frames: [0, 3.2, 21].map((start, index) => ({
      start,
      end: [3.2, 21, 24][index],
      mediaUrl: `${index}.png`,
    })),
    cast: { roles: ["一", "二", "三", "四", "五", "六", { name: "七" }], scenes: [] },
  };
  const steps = canvas.page.history.length;
  // The scenes last 3.2, 17.8 and 3 seconds, and seven roles are given, partly as words and partly
  // as a record.
  const { node_id, data } = run("canvas_apply_split_plan", plan);
  const group = canvas.nodeById(node_id) as CanvasNode;
  // The group keeps all seven roles, while the answer lists six of them.
  expect([group.label, group.split?.roles?.length, data?.roles.length]).toEqual(["拆解分镜 · 海边", 7, 6]);
  const shots = canvas.splitShots(group);
  // Lengths are rounded up and kept between 4 and 15: 3.2 becomes 4, 17.8 becomes 15, and 3
  // becomes 4.
  expect(shots.map((shot) => shot.videoSeconds)).toEqual([4, 15, 4]);
  expect(new Set(shots.map((shot) => shot.y)).size).toBe(1);
  const [input] = canvas.videoImageReferences(shots[0]);
  // A shot is drawn from its frame, and its words have to name that same picture by its id.
  expect([input.src, shots[0].prompt]).toEqual(["0.png", expect.stringContaining(`@<ref:${input.id}>`)]);
  // The same plan again finds the group that is there and says so, without a second storyboard.
  expect(run("canvas_apply_split_plan", plan)).toMatchObject({ node_id, data: { reused: true } });
  // The whole plan is one step in the history, and the repeated call has added none.
  expect(canvas.page.history).toHaveLength(steps + 1);
});

test("the camera that an agent sets is the one that the node is drawn with", () => {
  const panorama = canvas.addNode("panorama", {
    panoramaCamera: { yaw: 1, pitch: 0.2, fov: 60 },
  }) as CanvasNode;
  const aim = (args: object) =>
    run("canvas_panorama_op", { node_id: panorama.id, action: "set_camera", ...args }).data?.camera;
  // The angle of view ends at 110, and the directions that were not named keep their values.
  expect(aim({ fov: 200 })).toEqual({ yaw: 1, pitch: 0.2, fov: 110 });
  // Degrees come in and radians are stored: 180 becomes pi. A pitch of 120 stops at 85 degrees,
  // and a view that is no number becomes 75.
  expect(aim({ yaw: 180, pitch: 120, fov: "weit" })).toEqual({
    yaw: Math.PI,
    pitch: (85 * Math.PI) / 180,
    fov: 75,
  });
  // Both fields hold the camera, so a change has to reach the two of them, or card and picture
  // would look different ways.
  expect(panorama.panoramaCamera).toEqual(panorama.camera);
});

test("media from a web page is on the canvas at once", () => {
  // The source comes with blanks around it and the width as 0, as a page may deliver them. The
  // blanks are taken off.
  const insert = (media: object) => window.kelvoCanvasInsertMedia!({ src: " a.png ", width: 0, ...media });
  const { ok, node_id } = insert({ prompt: "网页截图：https://example.com" });
  expect([ok, canvas.nodeById(node_id)]).toMatchObject([
    true,
    { type: "image", title: "网页素材", src: "a.png" },
  ]);
  expect(canvas.nodeById(insert({ kind: "video" }).node_id)).toMatchObject({
    type: "video",
    title: "网页视频",
  });
});

test("agents gather pictures in a subject, each once, and a generation gets them all", () => {
  const pictures = ["正面", "侧面"].map((title) => image(title, { status: "ready", src: `${title}.png` }));
  const [front, side] = ids(...pictures);
  const subject = (action: string, args: object = {}) => run("canvas_subject_op", { action, ...args });
  // The text has no picture and is not taken in, which is why one member was added and not two.
  const made = subject("create", { title: "阿明", member_node_ids: [front, note("字").id], role: "道具" });
  expect(made.data).toMatchObject({ title: "阿明", addedCount: 1, members: [{ name: "正面" }] });
  const node_id = made.node_id;
  // The front view is a member already, so of the two pictures just the side view is counted.
  const added = subject("add_members", { node_id, member_node_ids: [front, side] });
  expect(added.data).toMatchObject({ addedCount: 1 });

  const video = write({ kind: "video", reference_node_ids: [node_id] });
  // A single connection to the subject brings all its pictures, each under the subject's name and
  // its own.
  expect(canvas.videoImageReferences(video).map(({ name }) => name)).toEqual(["阿明 · 正面", "阿明 · 侧面"]);
  const { members } = run("canvas_get_node", { id: node_id }).data as any;
  // An agent that reads the subject sees the same pictures in the same order as a generation
  // receives.
  expect(members).toEqual(
    canvas.videoImageReferences(video).map(({ src }) => expect.objectContaining({ src })),
  );
  const [{ id, role }] = (subject("list_members", { node_id }).data as any).members;
  expect(role).toBe("道具");
  expect(subject("remove_member", { node_id, member_id: id }).data).toMatchObject({ count: 1 });
  // The member has gone, so removing it again is refused and not counted as done.
  expect(subject("remove_member", { node_id, member_id: id })).toMatchObject({ ok: false });
});

test("who is numbered behind a subject stays who they are when it gets another picture", () => {
  const pictures = ["小雅", "小雅红裙", "老周"].map((title) =>
    image(title, { status: "ready", src: `${title}.png` }),
  );
  const [her, dress, him] = ids(...pictures);
  const { node_id } = run("canvas_subject_op", { action: "create", title: "小雅", member_node_ids: [her] });
  const film = write({ kind: "video", prompt: "@图1 和 @图2 对坐吃面", reference_node_ids: [node_id, him] });
  // The new picture goes in behind the first one, so the man who was number 2 is now the third
  // picture.
  run("canvas_subject_op", { action: "add_members", node_id, member_node_ids: [dress] });
  const { data } = run("canvas_get_node", { id: film.id, with_video_input: true }) as any;
  // The agent's words said 2 when they were written and are sent with 3, because they mean the man
  // and not the place.
  expect(data.videoInput.prompt).toContain("@图1 和 @图3 对坐吃面");
  // A subject is named once, with the number of its pictures, and not picture by picture.
  expect(data.inWords.madeFrom).toEqual(["小雅（2 张）", "老周"]);
});

test("words that name a subject's card mean its first picture", () => {
  const [photo] = people("小雅");
  const { node_id = "" } = run("canvas_subject_op", {
    action: "create",
    title: "小雅",
    member_node_ids: [photo.id],
  });
  const film = write({
    kind: "video",
    prompt: `${promptMarker(node_id)} 吃面`,
    reference_node_ids: [node_id],
  });
  // The marker holds the subject's id, for which there is no picture of its own; it turns into the
  // number of its first member.
  expect(canvas.promptTextForModel(film)).toBe("@图1 吃面");
});

test("who is numbered on a picture's card stays who they are, too, and agents read them by their numbers", () => {
  const pictures = ["小雅", "小雅红裙", "老周"].map((title) =>
    image(title, { status: "ready", src: `${title}.png` }),
  );
  const [her, dress, him] = ids(...pictures);
  const { node_id } = run("canvas_subject_op", { action: "create", title: "小雅", member_node_ids: [her] });
  const order = { prompt: "@图1 和 @图2 对坐吃面", reference_node_ids: [node_id, him] };
  const card = image("合影", { ...order, status: "ready", src: "合影.png" });
  // Asks in three ways, by the list, by the node and as the model would get it, and fails if they
  // differ in any number.
  const read = () => {
    const { nodes } = run("canvas_list_nodes", { type: "image", detail: true }).data;
    const listed = nodes.find(({ id }: CanvasNode) => id === card.id).prompt;
    expect(run("canvas_get_node", { id: card.id }).data.prompt).toBe(listed);
    expect(canvas.promptTextForModel(card)).toBe(listed);
    return listed;
  };
  expect(read()).toBe(order.prompt);
  run("canvas_subject_op", { action: "add_members", node_id, member_node_ids: [dress] });
  expect(read()).toBe("@图1 和 @图3 对坐吃面");
  // The agent counts by what it has just read, so 2 now means the second picture of the woman.
  run("canvas_update_node", { id: card.id, prompt: "@图2 和 @图3 对坐喝茶" });
  const [{ id: member_id }] = canvas.nodeById(node_id)!.members!;
  run("canvas_subject_op", { action: "remove_member", node_id, member_id });
  // With the first member gone everybody moves up by one: 2 becomes 1, and 3 becomes 2.
  expect(read()).toBe("@图1 和 @图2 对坐喝茶");
  // Somebody out of the library stands on no card.
  const other = { id: "library-1", name: "林夏", src: "林夏.png", kind: "image" as const, viaPrompt: true };
  setFields(card, { references: [other], prompt: `${card.prompt}，${promptMarker(other.id)} 端菜` });
  expect(read()).toBe("@图1 和 @图2 对坐喝茶，@图3 端菜");
  // The agent names the third picture by its number and not by its marker. It still has to count
  // as being named.
  run("canvas_update_node", { id: card.id, prompt: "@图3 端茶" });
  // Nothing may be taken away here, or the number would point to a picture that the card has lost.
  expect(prunePromptReferences(card)).toBe(false);
});

test.each<[string, string[], string[], string, string[]]>([
  ["takes their place", ["杯"], ["书"], "@图1 捧着 @图2", ["老周", "书"]],
  ["takes the first one's, then the next", ["老周", "杯"], ["书", "猫"], "@图1 捧着 @图2", ["书", "猫"]],
  ["is who they were", ["老周", "杯"], ["杯", "老周"], "@图2 捧着 @图1", ["杯", "老周"]],
  ["may be a subject", ["老周"], ["小雅"], "@图2 捧着 @图1", ["杯", "正面", "侧面"]],
  ["has no picture", ["杯"], ["字"], "@图1 捧着", ["老周"]],
  ["comes beside them when nobody has gone", [], ["书"], "@图1 捧着 @图2", ["老周", "杯", "书"]],
])("who is connected by hand after somebody has gone %s", (_, gone, fresh, prompt, pictures) => {
  const [him, cup] = people("老周 杯 书 猫");
  const member_node_ids = ids(...people("正面 侧面"));
  run("canvas_subject_op", { action: "create", title: "小雅", member_node_ids });
  // The title is changed afterwards to get a connected card that has no picture.
  note("早安").title = "字";
  const card = image("海报", { prompt: "@图1 捧着 @图2", reference_node_ids: ids(him, cup) });
  const called = (name: string) => canvas.state.nodes.find(({ title }) => title === name)!.id;
  // All who go are disconnected before anybody new is connected, so their places are free when the
  // others come.
  for (const name of gone) canvas.disconnectNodes(called(name), card.id);
  for (const name of fresh) canvas.connectNodes(called(name), card.id);
  // Where the old man goes and a subject with two pictures comes, the cup is sent first. The words
  // then say 2 for the newcomer and 1 for the cup.
  expect(canvas.promptTextForModel(card)).toBe(prompt);
  expect(canvas.referenceImagesFor(card).map(({ src }) => src)).toEqual(
    pictures.map((name) => `${name}.png`),
  );
});

test("who is numbered is still somebody when their old picture goes, or another person takes their place", () => {
  const pictures = ["小雅", "小雅红裙", "老周", "林夏"].map((title) =>
    image(title, { status: "ready", src: `${title}.png` }),
  );
  const [her, dress, him, other] = ids(...pictures);
  const subject = (title: string, ...member_node_ids: string[]) =>
    run("canvas_subject_op", { action: "create", title, member_node_ids }).node_id!;
  const [two, one] = [subject("小雅", her, dress), subject("林夏", other)];
  // The first subject has two pictures, so the man is number 3 when the agent writes this.
  const film = write({ kind: "video", prompt: "@图1 和 @图3 对坐吃面", reference_node_ids: [two, him] });
  const sent = () =>
    (run("canvas_get_node", { id: film.id, with_video_input: true }) as any).data.videoInput.prompt;
  const [{ id: member_id }] = canvas.nodeById(two)!.members!;
  run("canvas_subject_op", { action: "remove_member", node_id: two, member_id });
  // With one picture less the man becomes number 2, and number 1 now means the picture that the
  // woman still has.
  expect(sent()).toContain("@图1 和 @图2 对坐吃面");
  // Her place goes to another subject, then to a plain picture, then back to her own subject. She
  // or whoever follows her has to stay number 1 throughout.
  for (const next of [one, her, two]) {
    run("canvas_update_node", { id: film.id, reference_node_ids: [next, him] });
    expect(sent()).toContain("@图1 和 @图2 对坐吃面");
  }
});

test("the clips of a film stand in its group in their order, also one that comes late", () => {
  const clip = (segment_group: string, segment_index: number) =>
    write({ kind: "video", ratio: "9:16", segment_group, segment_index });
  // The third clip comes first, and a clip of another film comes between those of this one.
  const [third, first, other, second] = [clip("账本", 3), clip("账本", 1), clip("别的", 1), clip("账本", 2)];
  const group = canvas.nodeById(first.parentId)!;
  expect([group.label, second.parentId, third.parentId]).toEqual(["账本", group.id, group.id]);
  // The second came last and has been given room between the others, without overlapping either.
  expect(first.x + first.width < second.x && second.x + second.width < third.x).toBe(true);
  // The frame reaches past the third clip, so it has grown with the clips that were let in.
  expect(group.x + group.width).toBeGreaterThan(third.x + third.width);
  // The other film's group stands below, so the first one had room to grow to the side.
  expect(canvas.nodeById(other.parentId)!.y).toBeGreaterThan(group.y + group.height);
});

test("a second film of a name has its own group, where its clips find each other", () => {
  const clip = (segment_index: number, segment_group = "《账本》") =>
    write({ kind: "video", ratio: "9:16", segment_group, segment_index });
  // The second number 2 finds its place taken and opens another film. The numbers 1 and 3 that
  // follow go there as well, though the first film has no third clip.
  const clips = [clip(1), clip(2), clip(2), clip(1), clip(3), clip(1, "《账本 2》")];
  const groups = [...new Set(clips.map(({ parentId }) => parentId))];
  // The last clip asks for the second film by its name, where a number 1 stands already, and so a
  // third film begins with its own name.
  expect(clips.map(({ parentId, segment_group }) => [groups.indexOf(parentId), segment_group])).toEqual([
    [0, "《账本》"],
    [0, "《账本》"],
    [1, "《账本 2》"],
    [1, "《账本 2》"],
    [1, "《账本 2》"],
    [2, "《账本 2 2》"],
  ]);
});

test("a further clip goes to the film of its storyboard, whatever other films have its name", () => {
  const boards = [1, 2].map(() => run("canvas_write_table", { columns: ["镜"], rows: [["1"]] }).node_id);
  const clip = (segment_index: number, at: number) => {
    const place = { segment_group: "《账本》", segment_index, storyboard: boards[at] };
    const { segment_group: film } = write({ kind: "video", ratio: "9:16", ...place });
    // The storyboard notes which film its clips went to, as the next clip has to be assigned by
    // that.
    run("canvas_note_node", { id: boards[at], filmed: { film } });
    return film;
  };
  // The second call belongs to the other storyboard. The first film would still have a free place
  // for number 2, yet the clip has to begin a film of its own.
  const films = [clip(1, 0), clip(2, 1), clip(1, 1), clip(2, 0), clip(3, 0), clip(3, 1)];
  const [first, second] = ["《账本》", "《账本 2》"];
  expect(films).toEqual([first, second, second, first, first, second]);
});

test("a made film that is laid again and longer has all its clips in one group", () => {
  const storyboard = run("canvas_write_table", { columns: ["镜"], rows: [["1"]] }).node_id;
  const clip = (segment_index: number) =>
    write({ kind: "video", ratio: "9:16", segment_group: "《账本》", segment_index, storyboard })
      .segment_group;
  const film = [1, 2].map(clip)[0];
  // Noted only after both clips are there, which marks this film as made from the storyboard.
  run("canvas_note_node", { id: storyboard, filmed: { film } });
  // The third clip would fit into the old film, where no number 3 stands. It has to follow the two
  // that were laid just before it.
  expect([1, 2, 3].map(clip)).toEqual(["《账本 2》", "《账本 2》", "《账本 2》"]);
});

test("a waiting clip takes a new prompt, length, references and lines", () => {
  const [old, fresh] = [image("旧"), image("新")];
  const { id } = write({
    kind: "video",
    prompt: "旧词",
    seconds: 8,
    dialogue: "旧",
    reference_node_ids: [old.id],
  });
  // Words and pictures go by one operation, and length, ratio and lines by another; the read below
  // has to show the result of both.
  run("canvas_update_node", { id, prompt: "新词", reference_node_ids: [fresh.id] });
  run("canvas_patch_node", { id, seconds: 12, ratio: "9:16", dialogue: "新" });
  expect(run("canvas_get_node", { id }).data).toMatchObject({
    prompt: "新词",
    seconds: 12,
    ratio: "9:16",
    dialogue: "新",
    upstream: [{ id: fresh.id }],
  });
});

test("an agent sees and replaces the pictures of a copied film, but for those that its prompt names", () => {
  const [cup, her, lamp] = ["cup", "her", "lamp"].map((name) => image(name, { status: "ready", src: name }));
  const film = write({ kind: "video", prompt: "转一圈", reference_node_ids: [cup.id] });
  const copy = canvas.copyNode(film);
  // The copy is put among the nodes directly, without any connection, so its pictures are those
  // that it brought along.
  canvas.state.nodes.push(copy);
  const read = () => run("canvas_get_node", { id: copy.id, with_video_input: true }).data;
  const sent = () => read().videoInput.refImages;
  // The copied picture is still told under the id of its card, which an agent can hand in again.
  expect(read().upstream).toEqual([{ id: cup.id, type: "image" }]);
  run("canvas_update_node", { id: copy.id, reference_node_ids: [lamp.id] });
  expect(sent()).toEqual(["lamp"]);

  copy.references = [{ id: her.id, name: "她", src: "her", kind: "image", viaPrompt: true }];
  copy.prompt = `${promptMarker(her.id)} 拿着它`;
  // The lamp gives way to the cup. The woman is not in the list and stays, because the words name
  // her.
  run("canvas_update_node", { id: copy.id, reference_node_ids: [cup.id] });
  expect(sent()).toEqual(["cup", "her"]);
});

test("a clip is in its user's words from their first change on, whatever agents change beside it", () => {
  const [old, fresh] = [image("旧"), image("新")];
  const clip = write({ kind: "video", prompt: "@图1 走来", reference_node_ids: [old.id] });
  const { id } = clip;
  const isReworded = () => run("canvas_get_node", { id, with_maker: true }).data.isReworded;
  run("canvas_update_node", { id, reference_node_ids: [fresh.id] });
  // Pictures and words have both been changed by the agent alone so far, so the clip still is in
  // the agent's words.
  run("canvas_update_node", { id, prompt: "@图1 跑来" });
  expect(isReworded()).toBe(false);
  clip.prompt += "，下着雨";
  expect(isReworded()).toBe(true);
  // The agent changes one word and keeps the user's addition. The text stays a user's text, even
  // though the agent wrote last.
  run("canvas_update_node", { id, prompt: clip.prompt!.replace("跑", "走") });
  expect(isReworded()).toBe(true);
});

test("a drama's clips that were paid for before their words were changed are named before the others are bought", () => {
  const [first, second] = [1, 2].map((segment_index) =>
    write({ kind: "video", prompt: "走", segment_group: "《账本》", segment_index }),
  );
  // Each clip remembers the order it was made with, which equals its card at this moment.
  for (const clip of [first!, second!])
    Object.assign(clip, { src: "film.mp4", status: "ready", orderedAs: orderOf(clip, canvas) });
  canvas.addNode("table", { rows: [], filmed: { film: "《账本》", rows: [] } });
  const note = () => oldFilmsNote(canvas, [first!, second!]);
  // While the cards and their orders agree there is nothing to tell.
  expect(note()).toBe("");
  second!.prompt = "跑";
  // The note names the clip by its place in the film and says that the finished film still shows
  // the old content.
  expect(note()).toContain("第 2 段的成片还是改动之前的内容");
});

test("a clip lacks a picture that is nowhere any more, but none that a subject holds", () => {
  const picture = image("小林", { status: "ready", src: "a.png" });
  // From here on the picture also exists as a member of the subject, under an id of its own.
  const subject = run("canvas_subject_op", { action: "create", member_node_ids: [picture.id] });
  const clip = write({ kind: "video", prompt: "走", segment_group: "《账本》", segment_index: 1 });
  canvas.connectNodes(subject.node_id!, clip.id);
  canvas.addNode("table", { rows: [], filmed: { film: "《账本》", rows: [] } });
  const [{ id }] = canvas.nodeById(subject.node_id)!.members!;
  const isTold = [id, "gone"].map((named) => {
    // The marker names the member first, which is on no card but held by the connected subject,
    // and then an id that exists nowhere.
    clip.prompt = `${promptMarker(named)} 走来`;
    return changedSince(canvas, [clip]) !== undefined;
  });
  expect(isTold).toEqual([false, true]);
});

test("a prompt means the picture that has taken another's place", () => {
  const [lead, scene, fresh] = [image("主角"), image("场景"), image("主角新")];
  const { id } = write({
    kind: "video",
    prompt: `${promptMarker(lead.id)}在${promptMarker(scene.id)}里`,
    reference_node_ids: ids(lead, scene),
  });
  const refer = (...pictures: CanvasNode[]) => {
    run("canvas_update_node", { id, reference_node_ids: ids(...pictures) });
    return canvas.nodeById(id)!.prompt;
  };
  // The same two pictures in another order do not touch the markers, since these go by id and not
  // by place.
  expect(refer(scene, lead)).toContain(`${promptMarker(lead.id)}在`);
  const named = `${promptMarker(fresh.id)}在${promptMarker(scene.id)}里`;
  // The new picture takes the marker of the one that left. When the scene leaves without anybody
  // coming, its marker stays in the words.
  expect([refer(scene, fresh), refer(fresh)]).toEqual([named, named]);
});

// In the first row the old man moves up to 1 and the new woman is 2. She replaces the one who
// went, so the sentence begins with 2.
test.each([
  ["老周 林夏", "@图2 和 @图1 对坐"],
  ["林夏 茶馆 码头", "@图1 和 @图2 对坐"],
])("whoever comes for somebody takes their place in the words, wherever they stand: %s", (titles, sent) => {
  const card = image("合影", {
    prompt: "@图1 和 @图2 对坐",
    reference_node_ids: ids(...people("小雅 老周")),
  });
  run("canvas_update_node", { id: card.id, reference_node_ids: ids(...people(titles)) });
  expect(canvas.promptTextForModel(card)).toBe(sent);
});

test("an agent's numbers are for the people whom it has seen, not for those who have come between them since", () => {
  const [her, dress, him] = ids(...people("小雅 小雅红裙 老周"));
  const { node_id } = run("canvas_subject_op", { action: "create", title: "小雅", member_node_ids: [her] });
  const prompt = "@图1 和 @图2 对坐";
  const { id } = image("合影", { prompt, reference_node_ids: [node_id, him] });
  const read = () => run("canvas_get_node", { id, told: true, seen: "" }).data.state;
  const write = (seen: string) => run("canvas_update_node", { id, seen, prompt: `${prompt}，夜晚` }).ok;
  const before = read();
  run("canvas_subject_op", { action: "add_members", node_id, member_node_ids: [dress] });
  // With the old mark the number 2 would now hit the second picture of the woman and not the man.
  // That write is refused, and one after a new reading goes through.
  expect([write(before), write(read())]).toEqual([false, true]);
});

test("whoever is named on a card and no longer connected is still named when an agent has changed another word", () => {
  const [her, him] = people("小雅 老周");
  const card = image("合影", { reference_node_ids: [her.id] });
  const prompt = `${promptMarker(him.id)} 看着${promptMarker(her.id)}`;
  setFields(card, { prompt });
  // The man is named without being connected, so he is numbered behind those who are.
  const read = run("canvas_get_node", { id: card.id }).data.prompt;
  run("canvas_update_node", { id: card.id, prompt: `${read}，夜晚` });
  // The number that the agent sent back has to become his marker again, and the addition at the
  // end is all that has changed.
  expect([read, card.prompt]).toEqual(["@图2 看着@图1", `${prompt}，夜晚`]);
});

test.each(["out of the library", "whose photo a film has copied"])(
  "somebody %s keeps their number when an agent connects one more and rewrites the sentence",
  (from) => {
    const [him, her, other] = people("老周 小雅 林夏");
    const card = image("合影", { reference_node_ids: [him.id] });
    const own = { id: "own", name: "小雅", src: "小雅.png", kind: "image" as const, viaPrompt: true };
    const isCopy = from !== "out of the library";
    // The same photo lies on the card in both cases; the field of is what ties it to the card it
    // was copied from.
    setFields(card, { references: [isCopy ? { ...own, of: her.id } : own] });
    setFields(card, { prompt: `${promptMarker("own")} 看着${promptMarker(him.id)}` });
    const read = () => run("canvas_get_node", { id: card.id }).data;
    // The agent already counts the picture that it connects in the same call, as number 3 behind
    // the two that are there.
    const prompt = `${read().prompt}，@图3 端茶`;
    run("canvas_update_node", { id: card.id, prompt, append_reference_node_ids: [other.id] });
    expect([prompt, canvas.promptTextForModel(card)]).toEqual(Array(2).fill("@图2 看着@图1，@图3 端茶"));
    expect(canvas.referenceImagesFor(card).map(({ name }) => name)).toEqual(["老周", "小雅", "林夏"]);
    const sources = read().upstream.map(({ id }: CanvasNode) => id);
    // A copy is listed under the card it comes from. A photo out of the library has no card here
    // and is left out.
    expect(sources).toEqual(isCopy ? ids(him, her, other) : ids(him, other));
  },
);

/** As the ＋ of a card adds it. */
const added = (name: string) => ({
  id: `reference-${name}`,
  name: `${name}.jpg`,
  src: `${name}.jpg`,
  kind: "image" as const,
});

test("an agent finds the photos that lie on a card alone, and draws from them in the order in which it names them", () => {
  const [owner, gone] = people("老板娘 旧店");
  const card = image("开店", { reference_node_ids: ids(owner, gone) });
  card.prompt = `${promptMarker(gone.id)} 门口`;
  graph("delete", { node_id: gone.id });
  // One copy comes from a card that is connected as well, the other from a photo that is on no
  // card.
  const copies = [owner.id, "reference-招牌"].map((of) => ({ ...added(of), id: `lf-char-${of}`, of }));
  // A reference without an id, as older projects hold them, cannot be named by anybody and must
  // not turn up in the answer.
  const ofOldProject = { name: "无号", src: "无号.png" } as CanvasNode["references"][number];
  card.references.push(...copies, added("店"), ofOldProject);
  const read = (id: string, with_photos = true) => run("canvas_get_node", { id, with_photos });
  // The owner appears once, although she is connected and copied, too.
  const shown = [{ id: owner.id }, { id: "lf-char-reference-招牌" }, { id: "reference-店", photo: "店.jpg" }];
  expect(read(card.id).data.upstream).toMatchObject(shown);
  // Without with_photos just the cards are told, since a reader who has not asked for photos could
  // not use their ids.
  expect(read(card.id, false).data.upstream).toMatchObject(shown.slice(0, 1));
  expect(read("reference-店").data).toMatchObject({ type: "image", status: "ready", src: "店.jpg" });
  // A photo's id is found only when photos are asked for, and a deleted card stays deleted
  // although the words still name it.
  expect([read("reference-店", false), read(gone.id)].map(({ ok }) => ok)).toEqual([false, false]);

  const prompt = "@图1 门口站着 @图2，门上是 @图3";
  // Photo, card and copy are mixed in an order of the agent's own, and the numbers in the prompt
  // count along this list.
  const named = ["reference-店", owner.id, "lf-char-reference-招牌"];
  const drawn = image("门口", { prompt, reference_node_ids: named });
  const sent = () => canvas.referenceImagesFor(drawn).map(({ src }) => src);
  expect(sent()).toEqual(["店.jpg", "老板娘.png", "reference-招牌.jpg"]);
  // The numbers come back to the agent as it wrote them, so what is stored and what is sent count
  // alike.
  expect([canvas.promptTextForModel(drawn), read(drawn.id).data.prompt]).toEqual([prompt, prompt]);
  expect(read(drawn.id).data.upstream.map(({ id }: CanvasNode) => id)).toEqual(named);
  const [street] = people("街");
  run("canvas_update_node", { id: drawn.id, append_reference_node_ids: ids(street) });
  // The connected card comes after the photos, though photos are kept on the card itself.
  // Otherwise all numbers would move.
  expect(sent()).toEqual(["店.jpg", "老板娘.png", "reference-招牌.jpg", "街.png"]);
});

test("an agent may call a film's picture as its segments' prompts do", () => {
  const [scene] = people("场景空镜");
  const id = `lf-ref-${scene.id}`;
  const read = () => run("canvas_get_node", { id, with_photos: true });
  // The answer keeps the id that was asked for, with the source of the card behind it.
  expect(read().data).toMatchObject({ id, status: "ready", src: scene.src });
  const frame = image("起点帧", { reference_node_ids: [id] });
  // Connecting by such an id leads to the card itself, not to a second picture.
  expect(canvas.referenceImagesFor(frame).map((one) => one.id)).toEqual([scene.id]);
  const [lead, coat] = people("定妆参考 风衣");
  const drawn = image("走来", { prompt: "@图1 在 @图2", reference_node_ids: ids(lead, scene) });
  run("canvas_update_node", { id: drawn.id, reference_node_ids: [id, coat.id] });
  // The scene is recognised behind its other name and stays, so the coat takes the place of the
  // lead in the words.
  expect(drawn.prompt).toBe(`${promptMarker(coat.id)} 在 ${promptMarker(scene.id)}`);
  const clip = canvas.addNode("video")!;
  clip.references = [{ id, name: "场景空镜", kind: "image", src: scene.src! }];
  run("canvas_update_node", { id: clip.id, reference_node_ids: [frame.id, id] });
  // The clip has a copy of its own under this id, which is used here and not doubled by the card.
  // The frame adds nothing, as it has not been drawn.
  expect(canvas.referenceImagesFor(clip).map((one) => one.id)).toEqual([id]);
  graph("delete", { node_id: scene.id });
  // The name leads to a card, and with the card deleted it leads nowhere.
  expect(read().ok).toBe(false);
});

test("an agent counts a film's copy of a photo where it has given it to a clip", () => {
  const [guest, bench] = people("茶客 长凳");
  const clip = canvas.addNode("video")!;
  const copy = { ...added("茶客"), id: "lf-char-1", of: guest.id, src: guest.src! };
  clip.references = [copy];
  // The same people in two orders. The numbers in the words are turned round together with the
  // list.
  for (const [given, prompt] of [
    [[copy.id, bench.id], "@图1 坐在 @图2 上"],
    [[bench.id, copy.id], "@图2 坐在 @图1 上"],
  ]) {
    run("canvas_update_node", { id: clip.id, reference_node_ids: given, prompt });
    // Both ways give the same stored text, as the markers name the pictures; only the numbers that
    // are sent differ.
    expect(clip.prompt).toBe(`${promptMarker(copy.id)} 坐在 ${promptMarker(bench.id)} 上`);
    expect(canvas.promptTextForModel(clip)).toBe(prompt);
  }
});

test("a photo that two copies of a film show differently is not taken for either", () => {
  const cards = people("旧照 新照");
  // Both clips hold a photo with the same id, which comes from a different card each time.
  for (const { id: of } of cards) canvas.addNode("video")!.references = [{ ...added("她"), of }];
  const read = () => run("canvas_get_node", { id: "reference-她", with_photos: true });
  // The two cards show different pictures, so no answer is better than a guess between them.
  expect(read().ok).toBe(false);
  // As soon as both show the same picture there is no doubt left, and the photo can be read.
  cards[1].src = cards[0].src;
  expect(read().data.src).toBe("旧照.png");
});

test.each([
  ["leaves the clip that an agent gives other references", {}, false],
  ["stays while the prompt names it", { prompt: `她走进${promptMarker("reference-店")}` }, true],
  ["stays where it is given, too", { reference_node_ids: ["reference-店"] }, true],
  ["stays when the clip is only laid again", { with_photos: undefined }, true],
  ["stays when it was added after the agent had read the card", "late", true],
])("a photo %s", (_, change, stays) => {
  const clip = write({ kind: "video", prompt: "她走来", reference_node_ids: ids(...people("她")) });
  const isLate = change === "late";
  // In the late case the photo is added after the first reading, so the agent cannot know that it
  // is there.
  if (!isLate) clip.references.push(added("店"));
  let seen = run("canvas_get_node", { id: clip.id, told: true, with_photos: true, seen: "" }).data.state;
  if (isLate) clip.references.push(added("店"));
  // Each update hands on the mark for the next one, so the calls form a chain and none is refused
  // as out of date.
  const update = (args: object) =>
    (seen = run("canvas_update_node", { id: clip.id, with_photos: true, seen, ...args }).data.state);
  // A change of words alone comes in between; it must not make a late photo count as seen.
  update({ prompt: "她跑来" });
  // The change overrides the arguments above it: with_photos is undefined in the row about laying
  // the clip again, and the list of references is replaced in the row that names the photo.
  update({ reference_node_ids: ids(...people("她 街")), ...(isLate ? {} : (change as object)) });
  expect(canvas.referenceImagesFor(clip).some(({ name }) => name === "店.jpg")).toBe(stays);
});

test.each([
  ["leaves with a list that comes without it", "", false],
  ["stays where its user speaks of it", "在@<ref:reference-shop>", true],
])("a photo that a film's own words around it name %s", (_, own, stays) => {
  const clip = write({ kind: "video" });
  const prompt = `${own}她走来，参考 ${promptMarker("reference-shop")}`;
  // Here rawPrompt holds the user's own words, and written the text that the film has made around
  // them. Just the first can show that the user speaks of the photo.
  const longform = { rawPrompt: `${own}她走来`, written: prompt };
  Object.assign(clip, { prompt, longform, references: [{ ...added("店"), id: "reference-shop" }] });
  const asked = { id: clip.id, with_photos: true };
  const seen = run("canvas_get_node", { ...asked, told: true, seen: "" }).data.state;
  run("canvas_update_node", { ...asked, seen, reference_node_ids: [] });
  // The full prompt names the photo in both rows. The mention that the film added does not keep
  // it, the user's does.
  expect(clip.references).toHaveLength(stays ? 1 : 0);
});

test.each([
  ["takes its place", "老板 街", "老板在街"],
  ["takes another's place", "店 街", "街在店"],
])("a prompt means the new picture where that %s, beside a photo on its card", (_, given, shown) => {
  const [owner] = people("老板");
  const clip = write({ kind: "video", prompt: "她", reference_node_ids: ids(owner) });
  clip.references = [added("店")];
  const asked = { id: clip.id, with_photos: true };
  let { state: seen } = run("canvas_get_node", { ...asked, told: true, seen: "" }).data;
  // The agent numbers what it has read: the owner is 1 and the photo on the card 2.
  seen = run("canvas_update_node", { ...asked, seen, prompt: "@图1在@图2" }).data.state;
  const idOf = (name: string) => (name === "店" ? "reference-店" : people(name)[0].id);
  // In the first row the photo leaves and the street comes; in the second the owner leaves. The
  // newcomer has to speak for the one who is missing.
  run("canvas_update_node", { ...asked, seen, reference_node_ids: given.split(" ").map(idOf) });
  const sent = canvas.referenceImagesFor(clip).map(({ src }) => src.split(".")[0]);
  // Reads the numbers as names again, so that the sentence shows who is meant and not just that
  // the numbers are valid.
  const text = canvas.promptTextForModel(clip).replace(/@图(\d)/g, (_, number) => sent[number - 1]);
  expect([sent.join(" "), text]).toEqual([given, shown]);
});

test("an agent finds a film's copy of a photo under its card, and takes photos off one by one", () => {
  const [shop] = people("店");
  const clip = write({ kind: "video", prompt: "她走来" });
  clip.references = [{ ...added("店"), id: "lf-char-1", of: shop.id }, added("街")];
  const { upstream } = run("canvas_get_node", { id: clip.id, with_photos: true }).data;
  // The copy is told under the id of its card, while a photo without a card keeps its own.
  expect(upstream.map(({ id }: CanvasNode) => id)).toEqual([shop.id, "reference-街"]);
  const sent = () => canvas.referenceImagesFor(canvas.nodeById(clip.id)!).map(({ name }) => name);
  const takeOff = (from_id: string) => graph("disconnect", { from_id, to_id: clip.id }).ok;
  // Taken off by the id that the agent was told, though the clip has no connection to that card
  // and holds a copy.
  expect([takeOff(shop.id), sent()]).toEqual([true, ["街.jpg"]]);
  expect([takeOff("reference-街"), sent()]).toEqual([true, []]);
  // Nothing of that card is left on the clip, so a second try is refused.
  expect(takeOff(shop.id)).toBe(false);
  graph("undo");
  // One undo brings back the photo that was taken off last and not the one before it.
  expect(sent()).toEqual(["街.jpg"]);
});

test("a photo that is taken off a film's segment leaves its first frame, too, and brings nothing that was kept back", () => {
  const [kitchen] = people("厨房");
  const film = canvas.addNode("group", { title: "长片" })!;
  const copy = { ...added("厨房"), id: "lf-char-1", of: kitchen.id };
  const prompt = `她在${promptMarker(copy.id)}里`;
  // The second photo is marked as kept back and lies on the card without being sent.
  const references = [copy, { ...added("蛋糕"), notWith: true }];
  const card = (type: "image" | "video", fields: Partial<CanvasNode>) =>
    canvas.addNode(type, { parentId: film.id, references: structuredClone(references), prompt, ...fields })!;
  const shot = card("video", { longform: { index: 1 } });
  // Two frames of the film, and the one with index 1 belongs to the shot above.
  const [other, frame] = [0, 1].map((index) => card("image", { longfilmFrame: { groupId: film.id, index } }));
  expect(graph("disconnect", { from_id: "lf-char-1", to_id: shot.id }).ok).toBe(true);
  // Shot and frame send nothing any more, and the photo that was kept back has not moved up. The
  // frame of the other segment keeps its picture.
  expect([shot, frame, other].map((node) => canvas.referenceImagesFor(node).length)).toEqual([0, 0, 1]);
});

test("a film's first frame that an agent draws is made from the photo of now, though an earlier try has failed", () => {
  const [photo] = people("老周");
  const title = "第 1 段起点帧";
  const card = canvas.addNode("image", { title, longfilmFrame: { groupId: "film", index: 0 } })!;
  canvas.connectNodes(photo.id, card.id);
  // Notes what the failed try was made from, which is the photo as it was then.
  noteSent(canvas, card);
  setFields(card, { status: "error" });
  canvas.putMedium(photo, { src: "短发.png" });
  // The title is that of the film's card, so the drawn frame goes there and not onto a new card.
  expect(image(title, { status: "ready", src: "frame.png", reference_node_ids: [photo.id] })).toBe(card);
  // The record of the failed try must give way: the frame was drawn after the photo had been
  // replaced.
  expect(card.madeFrom).toContain("短发.png");
});

test("a numbered picture that is drawn from another photo is made again from that one alone", () => {
  const draw = (photo: string) =>
    image("@图1_女主", {
      prompt: "照 @图1 画",
      src: `${photo}画.png`,
      status: "ready",
      reference_node_ids: ids(...people(photo)),
    });
  const card = draw("旧照");
  // A photo put on the card by hand, which the next drawing does not use.
  card.references.push(added("店"));
  expect(draw("新照")).toBe(card);
  // The list of the new drawing stands for itself: neither the old photo nor the one added by hand
  // is kept, and number 1 means the new one.
  expect(canvas.referenceImagesFor(card).map(({ src }) => src)).toEqual(["新照.png"]);
  expect(canvas.promptTextForModel(card)).toBe("照 @图1 画");
});

test("a picture that is only brought in does not take the place of a film's card that is called so", () => {
  const title = "主角定妆";
  const card = canvas.addNode("image", { title, src: "lead.png", longfilmAnchor: { groupId: "film" } })!;
  const bring = (fields: object) => image(title, { src: "photo.png", status: "ready", ...fields });
  // With imported the picture gets its own card, and the film's lead keeps its source.
  expect([bring({ imported: true }) === card, card.src]).toEqual([false, "lead.png"]);
  // Without that flag and with words of its own, the same title means a new version of the film's
  // card.
  expect([bring({ prompt: "短发" }) === card, card.src]).toEqual([true, "photo.png"]);
});

test("a film's lead whom an agent draws from another photo is made again from that one first", () => {
  const [old, fresh, coat] = people("旧照 新照 风衣");
  const card = canvas.addNode("image", { title: "主角定妆", longfilmAnchor: { groupId: "film" } })!;
  canvas.connectNodes(old.id, card.id);
  const drawn = { src: "lead.png", status: "ready", prompt: "照 @图1 画", reference_node_ids: [fresh.id] };
  expect(image("主角定妆", drawn)).toBe(card);
  // The new photo goes to the front, and the old one stays behind it instead of being dropped,
  // unlike on a numbered card.
  expect(canvas.referenceImagesFor(card).map(({ src }) => src)).toEqual(["新照.png", "旧照.png"]);
  expect([card.prompt, canvas.promptTextForModel(card)]).toEqual([
    `照 ${promptMarker(fresh.id)} 画`,
    "照 @图1 画",
  ]);
  // The picture itself is not among those that it is made from.
  image("主角定妆", { ...drawn, prompt: "@图1 穿上 @图3", reference_node_ids: [card.id, old.id, coat.id] });
  // The list began with the card itself, so its numbers cannot be taken over as they are: 1 comes
  // out as the new photo and 3 as the coat.
  expect(card.prompt).toBe(`${promptMarker(fresh.id)} 穿上 ${promptMarker(coat.id)}`);
});

test("a drama's picture that is drawn again from the same words has not changed, whoever is numbered in them", () => {
  const prompt = "照 @图1 画，28 岁女性";
  const lead = image("角色_1", { prompt, src: "a.png", reference_node_ids: ids(...people("小雅")) });
  const reference_node_ids = [lead.id];
  const clip = write({ kind: "video", segment_group: "《账本》", segment_index: 1, reference_node_ids });
  // The storyboard notes the words as the agent wrote them, with a number, while the card may keep
  // them with a marker.
  const looks = { [lead.id]: { prompt, src: "a.png" } };
  canvas.addNode("table", { rows: [], filmed: { film: "《账本》", rows: [], looks } });
  // Another picture from the same words is a new try and no change of the role.
  lead.src = "b.png";
  expect(changedSince(canvas, [clip])).toBe(undefined);
  lead.prompt += "，穿红裙";
  // New words do count, and the text names the picture that they belong to.
  expect(changedSince(canvas, [clip])?.text).toContain("「角色_1」");
});

test.each<[string, (cards: Record<"photo" | "person" | "picture", CanvasNode>) => unknown, string]>([
  ["another photo", ({ photo }) => Object.assign(photo, { src: "new.png", title: "新杯子" }), "「新杯子」"],
  [
    "another version of a subject's picture",
    ({ person }) => Object.assign(person.members![0]!, { src: "new.png" }),
    "「小雅」",
  ],
  [
    "another photo, before which the picture was drawn again by hand",
    ({ photo, picture }) => [
      Object.assign(picture, { src: "c.png", madeFrom: [photo.id, "cup.png"] }),
      Object.assign(photo, { src: "new.png" }),
    ],
    "「杯子」",
  ],
  ["another name", ({ photo }) => Object.assign(photo, { title: "杯子2", x: 900 }), ""],
  [
    "one more picture of a subject",
    ({ person }) => canvas.addSubjectMembers(person, [{ src: "side.png", name: "侧面" }]),
    "",
  ],
  [
    "another photo, from which the picture was drawn anew",
    ({ photo, picture }) => [
      Object.assign(photo, { src: "new.png" }),
      Object.assign(picture, { src: "c.png" }),
    ],
    "",
  ],
])("before a drama's clips are paid for, its user hears of %s", (_, change, told) => {
  const [photo, face] = [image("杯子", { src: "cup.png" }), image("小雅", { src: "face.png" })];
  const { node_id } = run("canvas_subject_op", {
    action: "create",
    member_node_ids: [face.id],
    title: "小雅",
  });
  const person = canvas.nodeById(node_id)!;
  const picture = image("Clip01_KF1", { src: "b.png", reference_node_ids: [photo.id, person.id] });
  const reference_node_ids = [picture.id];
  const clip = write({ kind: "video", segment_group: "《账本》", segment_index: 1, reference_node_ids });
  // The photos are noted by the card they came from, for the subject by the sources of its members
  // at that time.
  const photos = { [photo.id]: ["cup.png"], [person.id]: ["face.png"] };
  // Source and photos are noted as a pair: they tell which version of the picture was drawn from
  // which versions of the photos.
  const sources = { [picture.id]: { src: "b.png", photos } };
  canvas.addNode("table", { rows: [], filmed: { film: "《账本》", rows: [], sources } });
  // Checked before the change as well, so that what is found afterwards can have no other cause.
  expect(changedSince(canvas, [clip])).toBe(undefined);
  // In the third case the redrawn picture records that it used cup.png, so the photo that changes
  // afterwards is still news. In the last the photo changed first and the picture followed.
  change({ photo, person, picture });
  const found = changedSince(canvas, [clip]);
  // The rows with an empty name expect that nothing is found. Renaming a photo, adding a picture
  // to a subject and redrawing after the photo's change give no reason to ask.
  expect([found?.title ?? "", found?.wish ?? ""]).toEqual(
    told ? ["图片改过了", `《账本》的${told}改过了，请照它更新视频节点`] : ["", ""],
  );
});
