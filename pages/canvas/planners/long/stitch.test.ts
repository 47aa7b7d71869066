// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { installNodeTools } from "../../operations/nodes";
import { edit } from "../laying";
import { longformGroupBarMarkup } from "./bar";
import { retimeShot } from "./count";
import { type LongNode, longfilmNarrationNode } from "./group";
import { bibleOf, copyGroup, laidFilm, made, order, speaks } from "./long.fixture";
import { stitchLongform } from "./stitch";

// Stitches twice: first with only clips that are excused from being segments, then with two stray
// ones that have to be named in the toast.
test("whoever has put a clip into a film's frame hears that it is not joined; a source and a joined film are none", async () => {
  const { canvas, group, shots, run, settled, toasts } = await laidFilm(speaks("甲", "乙"));
  await run();
  const put = (title: string, more = {}) =>
    canvas.addNode("video", {
      title,
      src: `kelvo-media://media/${title}`,
      status: "ready",
      parentId: group.id,
      ...more,
    })!;
  // Joins the film anew at each call and reads the latest success toast, so cards put into the
  // frame between two calls count.
  async function told() {
    await settled(stitchLongform(canvas, group));
    return toasts.findLast((toast) => toast.startsWith("已缝合"));
  }
  const { id } = put("原片", { imported: true });
  // The lineage edge to the group marks this clip as the film's source. The cards after it are
  // excused for other reasons: one notes what it was joined from, one has no medium yet, and one
  // is the film's own master.
  canvas.state.edges.push({ id, from: id, to: group.id, lineage: true });
  put("拼接成片", { joinedFrom: shots().map((shot) => shot.id) });
  put("还没出片", { src: "", status: "empty" });
  canvas.nodeById(group.longform.masterId)!.parentId = group.id;
  // The pattern is anchored at the end, so a remark on clips left out, which would follow here,
  // fails it.
  expect(await told()).toMatch(/分段无可用音轨，只出画面$/);
  // A title that reads like a segment's does not make a clip one: this copy is named along with
  // the other stray clip.
  put("第 1 段 · 0:00.0→0:10.0 副本");
  put("海边空镜");
  expect(await told()).toMatch(/ · 「第 1 段 · 0:00.0→0:10.0 副本」「海边空镜」不是分段，没有拼进去$/);
});

test("the bar tells that a joined film is old from when a clip, its length, the narration or the music changes until it is joined anew", async () => {
  const film = await laidFilm(speaks("", "", ""), { audioSource: "narration" });
  const { canvas, group, shots, run, settled, tools } = film;
  // Looks the group up by its id at each call, so that it judges the state after an undo or a
  // redo.
  const isOld = () =>
    longformGroupBarMarkup(canvas, canvas.nodeById(group.id) as LongNode).includes("成片是旧内容");
  const master = () => canvas.nodeById(group.longform.masterId)!;
  let count = 0;
  // Each join yields another file, film1.mp4, then film2.mp4, so that a film joined anew differs
  // from the one before.
  tools.stitch.mockImplementation(async () => made(`film${++count}.mp4`));
  const stitch = () => settled(stitchLongform(canvas, canvas.nodeById(group.id) as LongNode));
  const changed = (change: () => void) => {
    edit(canvas, change);
    return isOld();
  };
  // Nothing has been joined yet, so there is nothing that could be old.
  expect(isOld()).toBe(false);
  await run();
  expect(isOld()).toBe(false);
  // This takes back no first film.
  canvas.undo();
  expect(isOld()).toBe(false);

  await order(film, shots()[1].id);
  expect(isOld()).toBe(true);
  // The undo brings back the clip from which the film was joined, so the film counts as current
  // again without a new join.
  canvas.undo();
  expect(isOld()).toBe(false);
  canvas.redo();
  await stitch();
  expect(isOld()).toBe(false);
  // This takes back the join but not the new clip: the earlier film now stands beside a clip that
  // it does not contain.
  canvas.undo();
  expect(isOld()).toBe(true);
  canvas.redo();
  expect(isOld()).toBe(false);

  const [, { id }] = shots();
  // Out of the frame the clip is no longer a part; put back, the parts equal the noted ones again.
  // The mark thus comes from comparing parts, not from a flag that an edit sets.
  expect(changed(() => (canvas.nodeById(id)!.parentId = null))).toBe(true);
  expect(changed(() => (canvas.nodeById(id)!.parentId = group.id))).toBe(false);
  expect(changed(() => retimeShot(canvas, shots()[1], 6))).toBe(true);
  await stitch();
  expect(isOld()).toBe(false);
  await order(film, longfilmNarrationNode(canvas, group)!.id);
  expect(isOld()).toBe(true);

  const { longform } = canvas.nodeById(group.id)!;
  // Each change needs a fresh join before it. Otherwise the film would still be old from the last
  // change, and the check would pass whatever the music did.
  await stitch();
  expect(changed(() => (longform!.bgmUrl = "kelvo-media://media/song.mp3"))).toBe(true);
  await stitch();
  expect(changed(() => (longform!.bgmVolume = 0.4))).toBe(true);
  // An earlier version has noted the parts without the music.
  const { longformMaster } = master();
  // The noted parts are a JSON list. Keeping its first two entries leaves the music out, and a
  // missing entry must not make the film old, while the retiming below still does because its part
  // is noted.
  longformMaster!.parts = JSON.stringify(JSON.parse(longformMaster!.parts!).slice(0, 2));
  expect(isOld()).toBe(false);
  expect(changed(() => retimeShot(canvas, shots()[1], 7))).toBe(true);

  // Of a film of the user's own, as of one that an earlier version has joined, nothing is noted.
  canvas.putMedium(master(), { src: "kelvo-media://media/own.mp4", imported: true });
  // The clip was retimed just before, yet a film that is the user's own is not called old: without
  // noted parts there is nothing to compare.
  expect(isOld()).toBe(false);
});

const OTHER = "another text";
// A narration with the film's own lines is reported from 0.3 s on, one with another text only
// above 1 s. The time is told in whole seconds and at least as 1: 0.3 becomes 1, and 2.6 becomes
// 3.
test.each([
  ["its film's lines", 0.29, "nothing"],
  ["its film's lines", 0.3, "1 s"],
  ["its film's lines", 2.6, "3 s"],
  [OTHER, 1, "nothing"],
  [OTHER, 1.6, "2 s"],
])("whose narration reads %s and is cut off by %s s hears of %s", async (reads, excess, told) => {
  const film = await laidFilm(speaks("", ""), { audioSource: "narration" });
  const { canvas, group, run, settled, toasts, tools } = film;
  await run();
  if (reads === OTHER) {
    const card = longfilmNarrationNode(canvas, group)!;
    card.prompt = "这条街上的面包房开了四十年。";
    await order(film, card.id);
  }
  // The joined film lasts 20 s and the excess is added to the length of the sound, so an excess of
  // 0.3 means a narration of 20.3 s.
  const data = { ...made("film.mp4").data, durationSec: 20, audioSec: 20 + excess };
  tools.stitch.mockResolvedValue({ ok: true, data } as any);
  await settled(stitchLongform(canvas, group));
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // A last toast that does not match leaves `seconds` undefined, which the table writes as
  // nothing.
  const [, seconds] = /^旁白比成片长 (\d+) 秒，念白尾巴被截了/.exec(toasts.at(-1)!) ?? [];
  expect(seconds ? `${seconds} s` : "nothing").toBe(told);
});

/**
 * One line for each segment of ten seconds, so in the whole film they are heard from 0, 10 and 20
 * s.
 */
const LINES = ["天还没亮，阿婆就起来和面。", "第一炉面包出来了。", "门口已经排起了队。"];

/** A film with a narration and music, and an agent that joins it. */
async function agentsFilm(audioSource: "narration" | "segments" | "original" = "narration", wishes = {}) {
  const beats = LINES.map((line, at) => ({ seconds: 10, prompt: `画面${at}`, line, characters: ["阿婆"] }));
  const film = await laidFilm(beats, { audioSource, ...wishes });
  const { canvas, group } = film;
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installNodeTools(canvas);
  Object.assign(group.longform, { bgmUrl: "kelvo-media://media/song.mp3", bgmVolume: 0.3 });
  // The arguments are copied, so a tool that alters them does not touch the object that a test
  // goes on using.
  const call = (tool: string, args: object) => canvas.applyTool(tool, { ...args }) as any;
  return { ...film, call, join: (args: object) => call("canvas_join_film", args) };
}

test("whoever has an agent join a film gets what its button joins, on the same card", async () => {
  const { canvas, group, shots, run, tools, call, join, settled } = await agentsFilm();
  await run();
  // Without a finished film the tool only returns the request to send. The button's join comes
  // after it, and both requests have to be the same.
  const { data } = join({ group_id: group.id });
  await settled(stitchLongform(canvas, group));
  expect(data).toMatchObject({ isWhole: true, request: tools.stitch.mock.lastCall![0], notes: [] });
  expect(data.request.trackLines).toEqual(LINES.map((text, at) => ({ text, at: at * 10 })));
  // Naming all segments in the film's order means the whole film, just like naming its group.
  expect(join({ node_ids: shots().map(({ id }) => id) }).data).toEqual(data);

  // The second half of an agent's join: it sends back the parts it was given together with the
  // finished film, which lands on the existing master card instead of a new one.
  const { group_id, parts } = data;
  const film = { ...made("agent.mp4").data, durationSec: 30, shotDurations: [10, 10, 10], segments: 3 };
  expect(join({ group_id, parts, film })).toMatchObject({
    node_id: group.longform.masterId,
    data: { reused: true },
  });
  expect(canvas.nodeById(group.longform.masterId)).toMatchObject({
    src: film.mediaUrl,
    title: "成片 · 0:30",
  });
  // Whoever was cut off before this was sent finds it as the agent's.
  const { isAgents } = call("canvas_get_node", { id: group.longform.masterId, with_maker: true }).data;
  expect(isAgents).toBe(true);
  const old = () =>
    longformGroupBarMarkup(canvas, canvas.nodeById(group.id) as LongNode).includes("成片是旧内容");
  expect(old()).toBe(false);
  // The agent's film is one step of its own: undoing it brings back the one that the button has
  // joined.
  canvas.undo();
  expect(canvas.nodeById(group.longform.masterId)!.src).toBe("kelvo-media://media/film.mp4");
});

test("an agent that joins a film whose narration is still to be read hears how, and that reading is the film's", async () => {
  const { canvas, group, shots, sent, run, settled, call, join } = await agentsFilm();
  // The clips are marked as ready without running the film, so that only the narration is still to
  // be made.
  for (const shot of shots()) Object.assign(shot, { src: `kelvo-media://media/${shot.id}`, status: "ready" });
  const { error } = join({ group_id: group.id });
  // The error carries the arguments for the reading as JSON between its first and last brace. The
  // voice is taken out because writing a card names it `audioVoiceDesc`.
  const { voiceDesc: audioVoiceDesc, ...told } = JSON.parse(/\{.*\}/s.exec(error)![0]);
  expect(told).toEqual({ title: "旁白 · 0:30", prompt: LINES.join("\n") });
  // Asking has no effect of its own: no request was sent and no narration card was laid.
  expect([sent, longfilmNarrationNode(canvas, group)]).toEqual([[], undefined]);

  const { node_id: id } = call("canvas_write_node", {
    kind: "audio",
    status: "queued",
    ...told,
    audioVoiceDesc,
  });
  // A card with the title and the words from the error is taken as the film's narration, even
  // while it is queued.
  expect(longfilmNarrationNode(canvas, group)!.id).toBe(id);
  // While that card is being read, the join names it as awaited instead of asking for a second
  // reading.
  expect(join({ group_id: group.id }).data).toEqual({ awaited: id });
  call("canvas_patch_node", { id, status: "ready", src: "kelvo-media://media/read.mp3" });
  expect(join({ group_id: group.id }).data.request.audioUrl).toBe("kelvo-media://media/read.mp3");
  await run();
  await settled(stitchLongform(canvas, group));
  // Neither running the film nor joining it by its button has the lines read again, since the
  // agent's reading already serves.
  expect(sent).toEqual([]);
});

test("a film is narrated in its plan's voice; whoever has changed words read without naming one means its card, until another was chosen", async () => {
  const film = await agentsFilm("narration", { storyBible: bibleOf({ 旁白: "" }) });
  const { canvas, group, shots, sent, run, call, join, settled } = film;
  for (const shot of shots()) Object.assign(shot, { src: `kelvo-media://media/${shot.id}`, status: "ready" });
  expect(join({ group_id: group.id }).error).toContain('"voiceDesc":"旁白的声音"');
  await run();
  await settled(stitchLongform(canvas, group));
  expect(sent).toMatchObject([{ voiceDesc: "旁白的声音" }]);
  const card = longfilmNarrationNode(canvas, group)!;
  // Changes the card's words and then writes a card with the same title and words but no voice. It
  // tells whether the existing card was taken for it.
  const readAnew = (prompt: string) => {
    card.prompt = prompt;
    const { title } = card;
    return call("canvas_write_node", { kind: "audio", status: "queued", title, prompt }).node_id === card.id;
  };
  expect(readAnew("豆沙包出来了。")).toBe(true);
  // The card now has another voice than the plan's, so a reading that names no voice gets a card
  // of its own.
  Object.assign(card, { status: "ready", audioVoiceDesc: "爽朗的大妈" });
  expect(readAnew("菜包出来了。")).toBe(false);
});

test("an agent that joins a film and its copy has the narration read once for each", async () => {
  const { canvas, group, shots, call, join } = await agentsFilm();
  for (const shot of shots()) Object.assign(shot, { src: `kelvo-media://media/${shot.id}`, status: "ready" });
  const films = [copyGroup(canvas, group).get(group.id)!.id, group.id];
  // Each round tries both films and takes the first that still lacks its reading. The parent of
  // the written card tells which film got it. Had one reading served both, the second round would
  // find no error to parse.
  const read = films.map(() => {
    const { error } = films.map((group_id) => join({ group_id })).find(({ ok }) => !ok);
    const { title, prompt } = JSON.parse(/\{.*\}/s.exec(error)![0]);
    const { node_id: id } = call("canvas_write_node", { kind: "audio", status: "queued", title, prompt });
    call("canvas_patch_node", { id, status: "ready", src: "kelvo-media://media/read.mp3" });
    return canvas.nodeById(id)!.parentId!;
  });
  // Sorted, since it does not matter which film is read first, only that each gets exactly one
  // card.
  expect(read.toSorted()).toEqual(films.toSorted());
  expect(films.map((group_id) => join({ group_id }).ok)).toEqual([true, true]);
});

type AgentsFilm = Awaited<ReturnType<typeof agentsFilm>>;
/**
 * There is no prompt here, so what this sound says is unknown unless a row adds the words.
 */
const READ = { title: "阿姨的声音", status: "ready", src: "kelvo-media://media/aunt.mp3" } as const;
/**
 * Gives each line its start in seconds, by position. With `places(0, undefined, 10)` the second
 * line has no time because its segment is not in the film.
 */
const places = (...at: (number | undefined)[]) => LINES.map((text, line) => ({ text, at: at[line] }));
// A row changes the film, returns further arguments for the join, or both. The last entry is what
// the join must contain; an empty object means that the tool returns no data. Without the failed
// second segment the third moves from 20 s to 10 s, and in the order 2, 0 the first line starts at
// 10 s and the last at 0.
test.each<[string, (film: AgentsFilm) => object | undefined, object]>([
  [
    "of which a segment is unfinished",
    ({ shots }) => void Object.assign(shots()[1], { src: "", status: "error" }),
    { clips: [0, 2], trackLines: places(0, undefined, 10), isWhole: false },
  ],
  [
    "of which a segment is made again",
    ({ shots }) => void Object.assign(shots()[1], { status: "generating" }),
    { clips: [0, 1, 2], trackLines: places(0, 10, 20), isWhole: true },
  ],
  [
    "with another reading of its lines",
    ({ canvas }) => ({ audio_node_id: canvas.addNode("audio", { ...READ, prompt: LINES.join("\n") })!.id }),
    { clips: [0, 1, 2], trackLines: places(0, 10, 20), isWhole: false, audioUrl: READ.src },
  ],
  [
    "in another order with its narration",
    ({ canvas, group, shots }) => ({
      node_ids: [2, 0].map((at) => shots()[at].id),
      audio_node_id: longfilmNarrationNode(canvas, group)!.id,
    }),
    { clips: [2, 0], trackLines: places(10, undefined, 0), isWhole: false },
  ],
  [
    "that was shot anew under the sound of its source",
    ({ group }) =>
      void Object.assign(group.longform, { kind: "source", audioSource: "original", audioUrl: "source.mp4" }),
    { clips: [0, 1, 2], trackLines: undefined, isWhole: true, audioUrl: "source.mp4" },
  ],
  ["in another order", ({ shots }) => ({ node_ids: [2, 0].map((at) => shots()[at].id) }), {}],
  [
    "with another sound",
    ({ canvas }) => ({ audio_node_id: canvas.addNode("audio", { ...READ, imported: true })!.id }),
    {},
  ],
  [
    "of one segment with a sound that says nothing",
    ({ canvas, shots }) => {
      // Leaves only the first segment. The list is replaced once the filter is done, so `shots()`
      // still finds all three while it runs.
      canvas.state.nodes = canvas.state.nodes.filter(
        (node) =>
          !shots()
            .slice(1)
            .includes(node as LongNode),
      );
      return { audio_node_id: canvas.addNode("audio", READ)!.id };
    },
    {},
  ],
  ["with another clip", ({ canvas }) => ({ node_ids: [canvas.addNode("video", READ)!.id] }), {}],
  ["that was planned nowhere", ({ group }) => void delete group.longform.sourceId, {}],
])("what an agent joins of a film %s", async (_, wish, joined) => {
  const film = await agentsFilm();
  await film.run();
  // The row's change is made while the arguments are built, before the tool is called; a row that
  // returns nothing adds no argument.
  const { data } = film.join({ group_id: film.group.id, ...wish(film) });
  const ids = film.shots().map(({ id }) => id);
  const { request, isWhole, clips } = data ?? {};
  // Node ids are turned into places in the film, so that the rows can name clips as 0, 1 and 2.
  const told = data && {
    clips: clips.map((id: string) => ids.indexOf(id)),
    trackLines: request.trackLines,
    isWhole,
  };
  expect({ audioUrl: request?.audioUrl, ...told }).toMatchObject(joined);
  // An empty expectation matches any object above, so this check is what tells a join with data
  // from one without.
  expect(data === undefined).toBe(Object.keys(joined).length === 0);
});

test.each([
  ["narration", { notes: [expect.stringContaining("只有各段原声")] }],
  ["segments", expect.objectContaining({ isWhole: true })],
] as const)(
  "an agent that wants only the sound of the clips needs no reading: %s",
  async (source, joined) => {
    const { group, shots, join } = await agentsFilm(source);
    for (const shot of shots())
      Object.assign(shot, { src: `kelvo-media://media/${shot.id}`, status: "ready" });
    // No narration card exists in either film. The narrated one gets nothing but a note that only
    // the clips are heard, while the film spoken in its segments is joined whole.
    expect(join({ group_id: group.id, keep_clip_audio: true }).data).toEqual(joined);
  },
);

test("an agent learns how whoever is to speak for themselves is heard beside a film's narration", async () => {
  const { canvas, group, run, call, join } = await agentsFilm();
  await run();
  const [{ note }] = call("canvas_list_nodes", { type: "group" }).data.nodes;
  expect(note).toMatch(/自己开口说.*audio_node_id（这张卡）和 keep_clip_audio: true/);
  const { id } = longfilmNarrationNode(canvas, group)!;
  const args = { audio_node_id: id, keep_clip_audio: true };
  // With both arguments the narration stays the film's reading and the clips keep their sound, so
  // no note is due.
  expect(join({ group_id: group.id, ...args }).data).toMatchObject({ reading: id, notes: [] });
});

test("an agent learns that nobody says the lines of a film with its source's sound, and how its segments are heard instead", async () => {
  const { group, shots, run, call, join } = await agentsFilm("original");
  await run();
  const [{ note }] = call("canvas_list_nodes", { type: "group" }).data.nodes;
  expect(note).toMatch(/沿用的原声.*tableLine.*keep_clip_audio: true/);
  const [{ data }] = shots().map(({ id }) => call("canvas_get_node", { id }));
  // The line is given as the table's and not as dialogue, because in this film nobody in the clip
  // says it.
  expect([data.tableLine, data.dialogue]).toEqual([LINES[0], undefined]);
  expect(join({ group_id: group.id, keep_clip_audio: true }).data.notes).toEqual([
    expect.stringContaining("只有各段原声"),
  ]);
});

test("an agent that joins a film hears which of its words were changed since they were read, and which model reads them", async () => {
  const { canvas, group, run, join } = await agentsFilm();
  await run();
  // Changes only the card's words, after they were read. The replacement hits the first 面包, which
  // is in the second line.
  longfilmNarrationNode(canvas, group)!.prompt = LINES.join("\n").replace("面包", "豆沙包");
  const { notes, request } = join({ group_id: group.id }).data;
  // The old reading is still joined, with one note that it is out of date and one with the
  // arguments for reading the changed words.
  expect(notes).toEqual([
    "旁白还是改动之前的内容",
    expect.stringMatching(/generate_audio.*豆沙包.*"model":"seed-audio-1.0"/s),
  ]);
  // The places come from the plan's lines and the clips, so the edited card does not move them.
  expect(request.trackLines).toEqual(places(0, 10, 20));
});
