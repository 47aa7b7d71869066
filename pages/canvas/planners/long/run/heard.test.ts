// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Fields } from "../../../../../common/values";
import { installOperations } from "../../../core/operations";
import { orderOf } from "../../../generation/video-request";
import { installGraphTool } from "../../../operations/graph";
import { installNodeTools } from "../../../operations/nodes";
import { addSegment, segmentGroupOf } from "../../../operations/segment-group";
import { type LongNode, longformShots } from "../group";
import { bibleOf, copyGroup, laidFilm, made, order } from "../long.fixture";
import { oldClips, wouldDiffer } from "./storyboard";

/* Whoever has been heard in a film speaks on in that voice, whoever orders the next clip, and whatever was done to it. */

const [MOTHER, DAUGHTER] = ["周桂芬", "林晚"];
/**
 * The order matters: a person's place here plus one is their number in a drama's prompts, so
 * <Subject 1> is the mother and <Subject 2> the daughter, and heard() turns the numbers back into
 * names the same way.
 */
const BOTH = [MOTHER, DAUGHTER];
/**
 * Each line is told apart by speaker and clip: the mother's in the first clip is 账本在第1格, the
 * daughter's in the second 箱子在第2格. Tests that reword a line search for these nouns.
 */
const lineOf = (who: string, at: number) => `${who === MOTHER ? "账本" : "箱子"}在第${at + 1}格`;

/** Its voices are called after whom and in which clip they were cut. */
async function talkOf(isDrama: boolean, casts: string[][], described: string[] = []) {
  const film = await laidFilm([]);
  const { canvas, tools, films, sent } = film;
  // Everything placed automatically lands on the same spot, so nothing here may be told apart by
  // its position.
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 0 }) });
  installOperations(canvas);
  installNodeTools(canvas);
  installGraphTool(canvas);
  // Hands back just what the tool returns. orderAsAgent awaits it where it asks for the video
  // input, while the other callers read the result at once.
  const call = (tool: string, args: Fields) => canvas.applyTool(tool, args) as any;
  // The title is also the end of the address, which is how heard() recognises a card that was
  // sent. A title with a slash in it would come back cut short.
  const card = (type: string, title: string) =>
    canvas.addNode(type, { title, src: `kelvo-media://media/${title}`, status: "ready" })!;

  async function lay(): Promise<LongNode> {
    if (!isDrama) {
      const storyBible = bibleOf({ [MOTHER]: "花白头发", [DAUGHTER]: "短发" });
      // Whoever is not listed in described loses both the description and the sample line. By
      // default that is everybody, so a planned film has nothing to order a voice sample from and
      // must cut its voices out of finished clips.
      for (const one of storyBible.characters)
        if (!described.includes(one.name)) Object.assign(one, { voiceDesc: "", sampleLine: "" });
      const beats = casts.map((characters, at) => ({
        seconds: 10,
        prompt: `画面${at}`,
        line: characters.map((who) => `${who}：${lineOf(who, at)}`).join("\n"),
        characters,
      }));
      return film.lay(beats, { storyBible, node: canvas.addNode("video", { prompt: "重逢" })! });
    }
    // In a drama the names stand in these titles alone; the prompts know only subject numbers and
    // card ids. Tests that rename, replace or swap portraits therefore change what the program can
    // learn about who somebody is.
    const portraits = [`角色_1_主角${MOTHER}`, `角色_2_${DAUGHTER}`].map((title) => card("image", title));
    const defined = portraits.map(({ id }, at) => `<Subject ${at + 1}>: Character from @<ref:${id}>.`);
    const { group } = segmentGroupOf(canvas, "短剧");
    for (const [at, cast] of casts.entries()) {
      const said = cast.map((who) => `<Subject ${BOTH.indexOf(who) + 1}> speaks: "${lineOf(who, at)}"`);
      const prompt = `subject_definitions:\n${defined.join("\n")}\n\ndetailed_description:\n[Shot 1] ${said.join(" ")}`;
      const clip = canvas.addNode("video", { prompt, segment_group: "短剧", segment_index: at + 1 })!;
      // Both portraits are connected to every clip, also where only one of the two speaks, so a
      // connected picture says nothing about who is heard.
      for (const { id } of portraits) canvas.state.edges.push({ id: id + clip.id, from: id, to: clip.id });
      addSegment(canvas, group, clip);
    }
    return group as LongNode;
  }
  // Only the id is kept, and the group is looked up at each call, so that clips() reads the
  // current state after a run or an undo. A test that holds on to a clip from before may hold a
  // stale one.
  const { id: groupId } = await lay();
  const group = () => canvas.nodeById(groupId) as LongNode;
  const clips = () => longformShots(canvas, group());

  // Finds the clip by the address of its take and names each voice after the person and the clip's
  // number: asked for 林晚 in the clip with index 1, it answers with "林晚 of 2". An address that no
  // node bears makes it throw.
  tools.extractVoices.mockImplementation(async ({ url, roles }) => {
    const { longform } = canvas.state.nodes.find(({ src }) => src === url)!;
    const cut = roles.map(({ name: label }: any) => ({
      ...made(`${label} of ${longform!.index! + 1}`).data,
      label,
    }));
    return { ok: true, data: { clips: cut } };
  });

  /** Does what it is told when a clip is refused, and connects all voices to all clips. */
  async function orderAsAgent(id: string) {
    // The same question is put again in each round below, since the voices connected in one round
    // decide whether the clip is still held in the next.
    const wish = { id, with_video_input: true, cuts_voices: true };
    for (;;) {
      const { whyHeld, videoInput } = (await call("canvas_get_node", wish)).data;
      // The id of the clip to cut from stands in full-width brackets right before 里也有. Without a
      // match the lender stays undefined, which means that nothing holds the clip any longer and
      // it can be sent.
      const [, lender] = /（(\S+?)）里也有/.exec(whyHeld) ?? [];
      if (!lender) {
        sent.push(videoInput);
        // The running number gives every take an address of its own, also when the same clip is
        // made twice. The mock above finds a clip by that address, so two takes must not share
        // one.
        call("canvas_patch_node", { id, status: "ready", src: `kelvo-media://media/${sent.length}-${id}` });
        return;
      }
      // A lender that is not finished is ordered first, by the same steps, and may in turn need
      // voices from another clip.
      if (canvas.nodeById(lender)!.status !== "ready") await orderAsAgent(lender);
      const { speakers: roles } = call("canvas_get_node", { id: lender, with_speakers: true }).data;
      const { data } = await tools.extractVoices({ url: canvas.nodeById(lender)!.src, roles });
      const voices = data.clips.map(({ label, mediaUrl: src }: any) => {
        // The card records whose voice it is and which clip it was cut from.
        const cut = { kind: "audio", src, status: "ready", voice_of: label, reference_node_ids: [lender] };
        return call("canvas_write_node", cut).node_id;
      });
      // The voices go to clips where their person is silent as well, and to earlier ones. That is
      // deliberate input for the tests: the program has to decide which of the connected voices
      // are sent.
      for (const clip of clips().filter((one) => one.id !== lender))
        call("canvas_update_node", { id: clip.id, append_reference_node_ids: voices });
    }
  }

  /** Whose sound a clip was sent with, by its prompt. */
  const heard = ({ prompt, refAudios }: any) => {
    const told = [
      ...[...prompt.matchAll(/<Subject (\d)>[^\n]*voice reference: @音(\d)/g)].map(([, who, at]) => [
        BOTH[Number(who) - 1],
        at,
      ]),
      ...[...prompt.matchAll(/来自 @音(\d) 的角色音色与语气参考（(.*?)[）的]/g)].map(([, at, who]) => [
        who,
        at,
      ]),
    ];
    // Every sound that was sent must be told of in the prompt, and nothing may be told of that was
    // not sent. A mismatch fails here, before a test compares names.
    expect(told).toHaveLength(refAudios.length);
    return Object.fromEntries(told.map(([who, at]) => [who, refAudios[Number(at) - 1].split("/").at(-1)]));
  };
  // One entry for each time a clip was listened to, with the names joined by commas: a single call
  // for both reads 周桂芬,林晚, two calls for one each make two entries.
  const asked = () =>
    tools.extractVoices.mock.calls.map(([{ roles }]) => roles.map(({ name }: any) => name).join());
  return {
    ...film,
    call,
    card,
    clips,
    asked,
    orderAsAgent,
    order: (id: string) => order(film, id),
    run: (of = group()) => film.run(of),
    copied: () => copyGroup(canvas, group()),
    // One entry for each film that was sent, in the order of sending, so a clip that is made again
    // adds an entry at the end and does not replace its first.
    heard: () => films().map(heard),
  };
}
type Talk = Awaited<ReturnType<typeof talkOf>>;

test.each([true, false])(
  "an agent cuts the voice of whoever enters later, nobody's twice, and none goes to where others speak; a drama: %s",
  async (isDrama) => {
    const { clips, orderAsAgent, heard, asked } = await talkOf(isDrama, [[MOTHER], BOTH, BOTH, [DAUGHTER]]);
    for (const { id } of clips()) await orderAsAgent(id);
    // Clip 2 needs the mother, who is cut from clip 1. Clip 3 also needs the daughter, who first
    // spoke in clip 2; only she is asked for there, though both speak in it.
    expect(asked()).toEqual([MOTHER, DAUGHTER]);
    const [mother, daughter] = [{ [MOTHER]: "周桂芬 of 1" }, { [DAUGHTER]: "林晚 of 2" }];
    // The mother's voice is connected to clip 4 too, but only the daughter speaks there, so only
    // hers is sent.
    expect(heard()).toEqual([{}, mother, { ...mother, ...daughter }, daughter]);
  },
);

test("a clip is not of before a change because an agent connects a voice to it with which nobody speaks there", async () => {
  const { canvas, clips, orderAsAgent } = await talkOf(true, [[MOTHER], BOTH, BOTH]);
  canvas.addNode("table", { rows: [["Shot 1"]], filmed: { film: "短剧", rows: [["Shot 1"]] } });
  for (const clip of clips()) {
    await orderAsAgent(clip.id);
    // orderAsAgent patches only the status and the address, so what the clip was ordered as is
    // recorded here, at once. What is connected to it later must then not count as a change.
    clip.orderedAs = orderOf(clip, canvas);
  }
  // This is the daughter's voice: it was cut from clip 2 for clip 3 and so connected to clip 1
  // after that was made. Without it the next check would prove nothing.
  expect(canvas.referenceAudiosFor(clips()[0])).toHaveLength(1);
  expect(oldClips(canvas, clips())).toBe("");
  // The counterpart: a change of the words does make the clip old, so the empty answer above does
  // not come from a check that finds nothing at all.
  clips()[0].prompt += "，下雪了";
  expect(oldClips(canvas, clips())).toBe("第 1 段");
});

/**
 * Lists the pictures connected to a clip and leaves its voices out. Tests hand this list to
 * canvas_update_node to see what becomes of voices that an agent fails to mention.
 */
const picturesOf = ({ canvas }: Talk, id: string) =>
  canvas.state.edges.flatMap(({ from, to }) =>
    to === id && canvas.nodeById(from)!.type === "image" ? from : [],
  );
/** As an agent does it: the clip refers to the new card in place of the old one. */
function drawAnew(talk: Talk, id: string, title: string) {
  const old = talk.canvas.state.nodes.find((node) => node.title === `角色_2_${DAUGHTER}`);
  // Where no card bears this title there is nothing to draw anew, and the clip is simply made
  // again as it is.
  if (!old) return;
  const fresh = talk.card("image", title).id;
  // The new card takes the very place of the old one in the list, and the next line does the same
  // in the prompt, where the card is referred to by its id.
  const reference_node_ids = picturesOf(talk, id).map((one) => (one === old.id ? fresh : one));
  const prompt = talk.canvas.nodeById(id)!.prompt!.replaceAll(old.id, fresh);
  talk.call("canvas_update_node", { id, prompt, reference_node_ids });
}
/**
 * What is heard when both voices were cut from the first clip, which is the usual result here, as
 * both speak in it.
 */
const FROM_1 = { [MOTHER]: "周桂芬 of 1", [DAUGHTER]: "林晚 of 1" };

// Each row holds what is done to the second clip after the run and whom its new take must be heard
// with. A change that answers with a string names another clip to order instead, which only the
// copy does.
test.each<[string, (talk: Talk, id: string) => unknown, object]>([
  ["nothing", () => undefined, FROM_1],
  [
    "its agent has written it anew",
    (talk, id) => {
      const { prompt } = talk.canvas.nodeById(id)!;
      const reference_node_ids = picturesOf(talk, id);
      // Only the pictures are listed, so the voices are missing from the agent's list. They must
      // stay all the same, as leaving them out is not the same as taking them off.
      talk.call("canvas_update_node", { id, prompt: prompt!.replace("账本", "账簿"), reference_node_ids });
    },
    FROM_1,
  ],
  [
    "its agent has given one of them another voice",
    (talk, id) => {
      const reference_node_ids = [...picturesOf(talk, id), talk.card("audio", "林晚的新声音").id];
      talk.call("canvas_update_node", { id, reference_node_ids });
    },
    { ...FROM_1, [DAUGHTER]: "林晚的新声音" },
  ],
  [
    "its user has taken one off, and an agent has listed the pictures",
    (talk, id) => {
      const voice = talk.canvas.state.nodes.find(({ src }) => src?.endsWith("林晚 of 1"))!;
      // Here the user took the voice off by hand before the agent wrote. It must not come back, so
      // the daughter is missing from what is expected.
      talk.canvas.disconnectNodes(voice.id, id);
      talk.call("canvas_update_node", { id, reference_node_ids: picturesOf(talk, id) });
    },
    { [MOTHER]: "周桂芬 of 1" },
  ],
  [
    "a portrait has another title",
    ({ canvas }) => {
      // What is heard is still filed under 林晚, because heard() goes by the subject's number and
      // not by the title.
      for (const node of canvas.state.nodes)
        node.title = node.title?.replace(`角色_2_${DAUGHTER}`, "角色_2_晚晚");
    },
    FROM_1,
  ],
  ["one of them was drawn anew", (talk, id) => drawAnew(talk, id, `角色_2_${DAUGHTER}`), FROM_1],
  ["one of them was drawn for it alone", (talk, id) => drawAnew(talk, id, `角色_3A_${DAUGHTER}`), FROM_1],
  ["the run was undone", ({ canvas }) => canvas.undo(), FROM_1],
  ["it is a copy", ({ copied }, id) => copied().get(id)!.id, FROM_1],
])("a clip that is made again speaks with the film's voices after this: %s", async (_, change, voices) => {
  for (const isDrama of [true, false]) {
    const talk = await talkOf(isDrama, [BOTH, BOTH, BOTH]);
    await talk.run();
    const { id } = talk.clips()[1];
    const now = change(talk, id);
    await talk.order(typeof now === "string" ? now : id);
    // The run sends the first three, of which the opening clip has nobody to take a voice from.
    // The fourth is the second clip made again after the change.
    expect(talk.heard()).toEqual([{}, FROM_1, FROM_1, voices]);
  }
});

test("whoever was drawn anew on their card is still heard in the clip that was made before", async () => {
  const { canvas, clips, order, heard } = await talkOf(true, [BOTH, BOTH]);
  await order(clips()[0].id);
  // The card keeps its id and only its picture changes, so the first clip was made with a picture
  // that the card no longer shows.
  for (const node of canvas.state.nodes) if (node.type === "image") node.src += "-anew";
  await order(clips()[1].id);
  expect(heard()).toEqual([{}, FROM_1]);
});

test("whoever takes another's place in a finished film is not heard there yet, and speaks on from their first clip", async () => {
  const { canvas, call, clips, orderAsAgent, films, asked } = await talkOf(true, [[MOTHER], [MOTHER]]);
  const write = (who: string) => {
    const prompt = `subject_definitions:\n<Subject 1>: ${who}\n\ndetailed_description:\n[Shot 1] <Subject 1> 说：「开饭了」`;
    // The empty list takes the portraits away, so that the words of the prompt are all that says
    // who <Subject 1> is.
    for (const { id } of clips()) call("canvas_update_node", { id, prompt, reference_node_ids: [] });
  };
  write("小学生，清脆的童声");
  for (const { id } of clips()) await orderAsAgent(id);
  write("老大爷，沙哑的男声");
  // The answer pairs nobody with anybody, so the old man does not count as heard in takes that
  // were made while the pupil still stood in the prompts.
  const planChat = vi.fn(async (_: { message: string }) => ({ content: '{"same":{}}' }));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  // The last clip goes first. It is sent without a voice, as he has not been heard yet, and then
  // lends his voice to the first clip, hence "老大爷 of 2".
  for (const { id } of clips().toReversed()) await orderAsAgent(id);
  // Whose a voice was tells a reader that it is not the new one's, who may bear the same name.
  expect(planChat.mock.calls[0][0].message).toContain("声音「小学生」（小学生，清脆的童声）：");
  expect(asked()).toEqual(["小学生", "老大爷"]);
  // The addresses are read directly, since heard() would call <Subject 1> the mother whoever
  // stands there.
  expect(films().map(({ refAudios }) => refAudios.map((src: string) => src.split("/").at(-1)))).toEqual([
    [],
    ["小学生 of 1"],
    [],
    ["老大爷 of 2"],
  ]);
});

test("words with another speaker that an agent orders a clip with stand on its card first, where its voices follow them", async () => {
  const { call, clips, order } = await talkOf(true, [[MOTHER], [DAUGHTER]]);
  for (const { id } of clips()) await order(id);
  const [{ id, prompt = "" }] = clips();
  // Asks for the clip with other words than those on its card. The answer carries forCard only if
  // these words must be written on the card before the clip is ordered.
  const forCard = (words: string) => call("canvas_get_node", { id, prompt: words }).data.forCard;
  const [known, other] = [
    prompt.replace("<Subject 1> speaks", "<Subject 2> speaks"),
    prompt.replace(/<Subject 1>: .*/, "<Subject 1>: 男邻居，低沉的男声"),
  ];
  // More words with the same speaker need no detour. Another known subject speaking, or another
  // person behind the same number, gives the full words back.
  expect([`${prompt} 下雨了`, known, other].map(forCard)).toEqual([undefined, known, other]);
});

test("two people whose photos bear no names keep their voices in a clip that lists them the other way round", async () => {
  const { canvas, clips, run, heard } = await talkOf(true, [BOTH, BOTH]);
  const photos = canvas.state.nodes.filter(({ type }) => type === "image");
  for (const [at, photo] of photos.entries()) photo.title = `IMG_${at + 1}.jpg`;
  const [one, two] = photos.map(({ id }) => id);
  const [, clip] = clips();
  // The dash holds the first place while the second id moves. Without it the second replacement
  // would hit the id that was just written and undo the swap.
  clip.prompt = clip.prompt!.replace(one!, "-").replace(two!, one!).replace("-", two!);
  await run();
  // In the second clip <Subject 1> is the second photo, but heard() still files that number under
  // the mother. So the voice of 角色2 under her name is the right one, and the photo was followed,
  // not the number.
  expect(heard()).toEqual([{}, { [MOTHER]: "角色2 of 1", [DAUGHTER]: "角色1 of 1" }]);
});

test("another voice that its user connects for somebody in a drama takes the place of the first", async () => {
  const { canvas, clips, card, order, heard } = await talkOf(true, [[MOTHER], [MOTHER]]);
  for (const title of [`${MOTHER}.wav`, `${MOTHER}，更慢.wav`]) {
    const { id: from } = card("audio", title);
    for (const { id: to } of clips()) canvas.state.edges.push({ id: from + to, from, to });
    // In the second round both recordings are connected to the first clip, and the one connected
    // later must be sent.
    await order(clips()[0].id);
  }
  expect(heard()).toEqual([{ [MOTHER]: `${MOTHER}.wav` }, { [MOTHER]: `${MOTHER}，更慢.wav` }]);
});

test("whoever speaks in a voice of the user's on one clip is heard there for the next", async () => {
  const { canvas, clips, card, orderAsAgent, heard } = await talkOf(true, [BOTH, [DAUGHTER]]);
  const [first, second] = clips();
  canvas.connectNodes(card("audio", DAUGHTER).id, first.id);
  for (const { id } of [first, second]) await orderAsAgent(id);
  // The user's card hangs on the first clip only. The second gets what was cut from that clip's
  // sound, and not the card itself.
  expect(heard()).toEqual([{ [DAUGHTER]: DAUGHTER }, { [DAUGHTER]: "林晚 of 1" }]);
});

test("a card that needs voices from two clips has both listened to, and the next one pays for neither again", async () => {
  const { run, canvas, clips, order, heard, asked } = await talkOf(true, [[MOTHER], BOTH, BOTH, BOTH]);
  await run();
  canvas.undo();
  // Counted after the run and its undo, so that the last check sees only what these two orders
  // listen to.
  const before = asked().length;
  for (const { id } of clips().slice(2)) await order(id);
  const voices = { [MOTHER]: "周桂芬 of 1", [DAUGHTER]: "林晚 of 2" };
  expect(heard().slice(-2)).toEqual([voices, voices]);
  // The third clip needs the mother from clip 1 and the daughter from clip 2, which makes two
  // calls. The fourth finds both cards and makes none.
  expect(asked().slice(before)).toEqual([MOTHER, DAUGHTER]);
});

// Each row holds who is described, whether the first clip is already made, what each film is heard
// with, and how many samples are bought. A number stands for how many voices there are, where
// their names are not fixed.
test.each([
  ["both are described, but an agent has ordered the first clip", BOTH, true, [{}, FROM_1, FROM_1], 0],
  ["one of them is described", [DAUGHTER], false, [1, 2, 2], 1],
  ["both are described", BOTH, false, [2, 2, 2], 2],
] as [string, string[], boolean, (object | number)[], number][])(
  "a run buys samples only of those whom nobody has heard: %s",
  async (_, described, isBegun, voices, samples) => {
    const { run, clips, orderAsAgent, heard, sent, asked } = await talkOf(
      false,
      [BOTH, BOTH, BOTH],
      described,
    );
    if (isBegun) await orderAsAgent(clips()[0].id);
    await run();
    expect(sent.filter(({ voiceDesc }) => voiceDesc)).toHaveLength(samples);
    const had = heard().map((one, at) => (typeof voices[at] === "number" ? Object.keys(one).length : one));
    // One call cuts whatever is missing from the first clip. Only when both have samples is
    // nothing listened to, as then everybody has a voice before the first film.
    expect([had, asked().length]).toEqual([voices, samples === 2 ? 0 : 1]);
  },
);

test("whoever is not found in a finished clip gets a sample, and nobody listens there again", async () => {
  const { run, clips, orderAsAgent, heard, tools, sent } = await talkOf(false, [BOTH, BOTH, BOTH], BOTH);
  await orderAsAgent(clips()[0].id);
  const listen = tools.extractVoices.getMockImplementation()!;
  // Only the first of the people asked for is found, so the mother is cut and the daughter is not,
  // although she speaks in the clip.
  tools.extractVoices.mockImplementation(({ url, roles }) => listen({ url, roles: roles.slice(0, 1) }));
  await run();
  // A sample is told from a cut voice by its file name, a number with .mp4, where a cut one would
  // read "林晚 of 1".
  const voices = { [MOTHER]: "周桂芬 of 1", [DAUGHTER]: expect.stringMatching(/^\d+\.mp4$/) };
  expect(heard()).toEqual([{}, voices, voices]);
  expect([tools.extractVoices.mock.calls.length, sent.filter(({ voiceDesc }) => voiceDesc).length]).toEqual([
    1, 1,
  ]);
});

test.each([true, false])(
  "a sound that the user has connected everywhere for one person is nobody else's; a drama: %s",
  async (isDrama) => {
    const { card, canvas, clips, run, heard, films } = await talkOf(isDrama, [[MOTHER], BOTH]);
    const own = card("audio", "林晚的声音.mp3");
    for (const { id } of clips()) canvas.state.edges.push({ id, from: own.id, to: id });
    await run();
    const hers = { [DAUGHTER]: "林晚的声音.mp3" };
    // In the first clip only the mother speaks, yet the sound goes along and is told of as the
    // daughter's. In the second the spread puts the user's sound in place of the one cut for her
    // and leaves the mother's.
    expect(heard()).toEqual([hers, { ...FROM_1, ...hers }]);
    // The mother's line must not be tied to the only sound there is, which belongs to somebody
    // else.
    expect(films()[0].prompt).not.toContain(`${MOTHER}按 <Audio 1>`);
  },
);

test("in a film whose lines are listed nobody is called after their photo, and a clip is listened to once", async () => {
  const { card, canvas, lay, run, tools, call, films, order } = await talkOf(true, [BOTH]);
  const photos = BOTH.map((_, at) => card("image", `微信图片_${at}.jpg`));
  const defined = photos.map(({ id }, at) => `<Subject ${at + 1}>: 来自 @<ref:${id}> 的${BOTH[at]}，短发`);
  const told = (at: number) =>
    `subject_definitions:\n${defined.join("\n")}\n\ndetailed_description:\n[Shot 1] <Subject 1> 说：「第${at}格」<Subject 2> 说：「好」`;
  const node = canvas.addNode("video", { prompt: told(0) })!;
  for (const { id } of photos) canvas.state.edges.push({ id, from: id, to: node.id });
  const beats = [1, 2, 3].map((at) => ({
    seconds: 10,
    prompt: told(at),
    line: `第${at}格\n好`,
    said: `${MOTHER}：第${at}格\n${DAUGHTER}：好`,
  }));
  const group = await lay(beats, { node, prompt: told(0), storyBible: bibleOf({}) });
  await run(group);
  const [, { id, prompt }] = longformShots(canvas, group);
  call("canvas_update_node", {
    id,
    prompt: prompt!.replace("第2格", "今天吃什么").replace("好", "我来做吧"),
  });
  await order(id);
  const voices = Object.values(FROM_1).map((name) => expect.stringContaining(name));
  // Three films from the run and the second clip once more. The names are searched for in the
  // addresses, because these subjects are numbered but told of in words.
  expect(films().map(({ refAudios }) => refAudios)).toEqual([[], voices, voices, voices]);
  expect(tools.extractVoices).toHaveBeenCalledOnce();
});

test("in a planned clip that an agent has written as prose each speaks with their own voice", async () => {
  const { run, clips, call, order, heard } = await talkOf(false, [BOTH, BOTH]);
  await order(clips()[0].id);
  const said = BOTH.map((who) => `${who}说：「${lineOf(who, 1)}」`).join("，");
  call("canvas_update_node", { id: clips()[1].id, prompt: `阳台上下着雨。${said}` });
  await run();
  // Two entries, not three: the run leaves the first clip alone, as it is already made, and sends
  // only the one written as prose.
  expect(heard()).toEqual([{}, FROM_1]);
});

test("a line that its user gives to the other on a card that was made is spoken in the other's voice", async () => {
  const { run, clips, order, heard, films } = await talkOf(false, [BOTH, BOTH]);
  await run();
  const [, clip] = clips();
  // Only the first mention is changed, so the mother's line passes to the daughter and the
  // daughter's own stays.
  clip.prompt = clip.prompt!.replace(`${MOTHER}按`, `${DAUGHTER}按`);
  await order(clip.id);
  expect(heard().at(-1)).toEqual({ [DAUGHTER]: "林晚 of 1" });
  // Both lines are now the daughter's and one sound is sent, so both must point to <Audio 1>,
  // whatever number she had while the mother spoke too.
  expect(
    films()
      .at(-1)
      .prompt.match(/林晚按 <Audio 1>/g),
  ).toHaveLength(2);
});

/**
 * The whole instruction that ties the daughter's line to a sound. Replacing it removes the sound's
 * number along with it, so the program has to find her voice again without that.
 */
const CUE = /林晚按 <Audio \d> 的音色与语气，清晰自然地说出台词一遍/;
// The last two patterns replace less than they match on: one only the name, leaving the words
// after it, and one nothing at all, which inserts the new line after the first 」。 in the prompt.
test.each<[string, string[], string | RegExp, string]>([
  ["somebody's line is told in other words", BOTH, CUE, "林晚放下箱子，笑着说"],
  ["a line is told of her alone", BOTH, CUE, "她看着母亲，笑着说"],
  ["something is typed into the program's words", BOTH, /林晚(?=按 <Audio)/, "林晚放下箱子，"],
  ["somebody answers", [MOTHER], /(?<=」。)/, "林晚推门进来，说：「我来吧。」"],
])("on a card that was made everybody keeps their voice when %s", async (_, cast, from, to) => {
  const { run, clips, order, heard, films } = await talkOf(false, [BOTH, cast]);
  await run();
  const [, clip] = clips();
  clip.prompt = clip.prompt!.replace(from, to);
  await order(clip.id);
  expect(heard().at(-1)).toEqual(FROM_1);
  expect(films().at(-1).prompt).toContain(to);
});

test("a card that is pressed while a run has the voices made is not sent without them", async () => {
  const { run, canvas, clips, heard, toasts } = await talkOf(false, [BOTH, BOTH], BOTH);
  const { mirabo } = canvas.bridge!;
  const { audio } = mirabo;
  mirabo.audio = async (request) => {
    // The press comes while the voice is being made. It is not awaited, because the request for
    // the voice has to go on meanwhile.
    void canvas.submitGeneration(clips()[1]);
    return audio(request);
  };
  await run();
  // Just two films, both with both voices: the press sent nothing of its own, and the run did not
  // lose its turn.
  expect(heard().map((voices) => Object.keys(voices))).toEqual([BOTH, BOTH]);
  expect(toasts).toContain("这条视频还有任务在跑，等它结束再点");
});

/**
 * All four pairings of drama or planned film with original or copy.
 */
const KINDS = [true, false].flatMap((isDrama) => [true, false].map((isCopy) => [isDrama, isCopy]));
/** Its voice card is deleted once the film is made; answers the second clip, or its copy. */
async function withoutCard(isDrama: boolean, isCopy: boolean) {
  const talk = await talkOf(isDrama, [[MOTHER], [MOTHER], [MOTHER]]);
  await talk.run();
  const { id } = talk.canvas.state.nodes.find(({ src }) => src?.endsWith(FROM_1[MOTHER]))!;
  talk.call("canvas_graph_op", { action: "delete", node_id: id });
  const clip = talk.clips()[1];
  // The copy is taken after the card was deleted, so it can only know the voice from what the film
  // itself still remembers.
  return { ...talk, clip: isCopy ? (talk.copied().get(clip.id) as LongNode) : clip };
}

test.each(KINDS)(
  "whoever tidies up a voice card loses nothing: its person speaks on in it, unheard, and no clip is old; a drama: %s, copied: %s",
  async (isDrama, isCopy) => {
    const { canvas, clip, order, heard, asked } = await withoutCard(isDrama, isCopy);
    expect(wouldDiffer(canvas, clip)).toBe(false);
    await order(clip.id);
    // The single call is the one from the run: the voice is sent again without its card and
    // without listening to the clip once more.
    expect([heard().at(-1), asked()]).toEqual([{ [MOTHER]: FROM_1[MOTHER] }, [MOTHER]]);
  },
);

test.each(KINDS)(
  "a deleted voice is not sent to whoever takes its person's place; a drama: %s, copied: %s",
  async (isDrama, isCopy) => {
    const { clip, order, films } = await withoutCard(isDrama, isCopy);
    // A drama changes the speaker by number, a planned film by name, and there in every place, so
    // that no mention of the mother is left to claim her voice.
    clip.prompt = isDrama
      ? clip.prompt!.replace("<Subject 1> speaks", "<Subject 2> speaks")
      : clip.prompt!.replaceAll(MOTHER, DAUGHTER);
    await order(clip.id);
    expect(films().at(-1)).toMatchObject({
      refAudios: [],
      prompt: expect.not.stringMatching(/voice ref|音色参考/),
    });
  },
);

// The answer says who is the same person. With clip 3 paired to clip 2, clips 1 and 2 are sent and
// one dialog names clip 2; with 2 and 3 both paired to clip 1, only the first is sent and two
// dialogs name it.
test.each([
  ['{"same":{"3":2}}', 2, ["第 2 段"]],
  ['{"same":{"2":1,"3":1}}', 1, ["第 1 段", "第 1 段"]],
])(
  "clips that are pressed one after the other see each other coming, and none asks over another's dialog: %s",
  async (content, sent, heardIn) => {
    const { canvas, clips, films, settled } = await talkOf(true, [[MOTHER], [MOTHER], [MOTHER]]);
    for (const [at, clip] of clips().entries())
      clip.prompt = `<Subject 1>: ${["旁白", "小学生", "男孩"][at]}\n<Subject 1> speaks: "${lineOf(MOTHER, at)}"`;
    const after = <T>(ms: number, value?: T) => new Promise<T>((go) => setTimeout(go, ms, value));
    const { mirabo } = canvas.bridge!;
    // The clips are pressed 100 ms apart, so all of them are on their way before the first answer
    // comes after 5000 ms. The task takes 1e9 ms, so no clip is finished that another could take a
    // voice from.
    Object.assign(mirabo, { planChat: () => after(5000, { content }), task: () => after(1e9) });
    const { modalRoot } = canvas.ui;
    const asked: string[] = [];
    canvas.ui.requireQuota = () => after(100, true);
    canvas.ui.openModal = (markup: string) => {
      // Keeps the name of the clip that the dialog points to. Any other dialog is recorded with
      // its whole markup, so an unexpected one fails the comparison.
      asked.push(/第 \d 段(?=里有同一个人)/.exec(markup)?.[0] ?? markup);
      modalRoot.hidden = false;
      return document.createElement("dialog");
    };
    for (const clip of clips()) {
      void canvas.submitGeneration(clip);
      await settled(after(100));
    }
    for (const at of heardIn.keys()) {
      await settled(after(9000));
      // After 9000 ms only one more dialog may have opened. The next has to wait until the line
      // below closes this one.
      expect(asked).toEqual(heardIn.slice(0, at + 1));
      modalRoot.hidden = true;
    }
    expect([films().length, asked]).toEqual([sent, heardIn]);
  },
);

test("the first undo after a clip's first film takes back what its user did last, and that after a new take the take", async () => {
  const { canvas, clips, order } = await talkOf(true, [[MOTHER], [MOTHER]]);
  const [clip] = clips();
  // Stands for something the user does on the canvas: the state is put on record first, then the
  // title is changed.
  canvas.pushHistory();
  clip.title = "开场";
  await order(clip.id);
  const now = () => canvas.nodeById(clip.id)!;
  const first = now().src;
  await order(clip.id);
  canvas.undo();
  // The second take is undone and the first is back, with the title untouched. The next undo takes
  // the title back and leaves the first film, which is not a step of its own.
  expect([now().title, now().src]).toEqual(["开场", first]);
  canvas.undo();
  expect(now()).toMatchObject({ title: expect.not.stringMatching("开场"), src: first });
});

test.each([true, false])(
  "a new voice that an agent cuts for somebody and connects to their clip stays there, and not in one that has its own; a drama: %s",
  async (isDrama) => {
    const { call, run, clips, order, heard } = await talkOf(isDrama, [[MOTHER], [MOTHER], [MOTHER]]);
    await run();
    const [lender, { id }, other] = clips();
    const title = `角色音色 · ${MOTHER}（慢一点）`;
    const src = "kelvo-media://media/slower";
    // Cut from the first clip like the voice the second already has, but connected to the second
    // alone.
    const voice = { title, src, status: "ready", voice_of: MOTHER, reference_node_ids: [lender.id] };
    const { node_id } = call("canvas_write_node", { kind: "audio", ...voice });
    call("canvas_update_node", { id, append_reference_node_ids: [node_id] });
    // The second clip is ordered twice to see that the new voice is not given up after one take.
    // The third must keep the voice it had.
    for (const one of [id, id, other.id]) await order(one);
    expect(heard().slice(-3)).toEqual(
      ["slower", "slower", FROM_1[MOTHER]].map((name) => ({ [MOTHER]: name })),
    );
  },
);

/**
 * Lists the sounds of each film in the order sent, without reading from the prompt whose they are.
 * It also serves for sounds that belong to nobody, where heard() would stop at its count.
 */
const namesSent = ({ films }: Talk) =>
  films().map(({ refAudios }) => refAudios.map((src: string) => src.split("/").at(-1)));

// Where the answer pairs the sound with nobody, the mother still needs a voice in the second clip,
// and it goes after the sound. Where its owner stays unknown, the sound serves for all and none is
// added.
test.each([
  ["is nobody's, silences nobody", '{"same":{}}', [["夜.mp3"], ["夜.mp3", "周桂芬 of 1"]]],
  ["of which nobody knows whose it is, is for all", "", [["夜.mp3"], ["夜.mp3"]]],
])("a sound beside a drama's clips that %s", async (_, content, sent) => {
  const talk = await talkOf(true, [[MOTHER], [MOTHER]]);
  const { canvas, card, clips, order } = talk;
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  const { id: from } = card("audio", "夜.mp3");
  for (const { id: to } of clips()) canvas.state.edges.push({ id: from + to, from, to });
  for (const { id } of clips()) await order(id);
  expect(namesSent(talk)).toEqual(sent);
});

test("a sample stays with its person, and is not sent to whoever takes their place on a card", async () => {
  const talk = await talkOf(false, [BOTH, [MOTHER]], BOTH);
  await talk.run();
  const [, clip] = talk.clips();
  clip.prompt = clip.prompt!.replaceAll(MOTHER, DAUGHTER);
  await talk.order(clip.id);
  // Only the people are compared, since samples have numbers for names. The third entry is the
  // second clip made again: it has the daughter's voice and no longer the mother's.
  expect(talk.heard().map((voices) => Object.keys(voices))).toEqual([BOTH, [MOTHER], [DAUGHTER]]);
});

// In the first row the new recording takes the place of the remembered one. In the second the
// daughter speaks, who was never heard in this film, so nothing is sent.
test.each([
  ["and connects another voice", "账本", "账簿", [`${MOTHER}，更慢`]],
  ["and exchanges its speaker", "<Subject 1> speaks", "<Subject 2> speaks", []],
])("a deleted voice goes from a clip that an agent writes anew %s", async (_, from, to, titles) => {
  const talk = await withoutCard(true, false);
  const { id, prompt } = talk.clip;
  const voices = titles.map((title) => talk.card("audio", title).id);
  const reference_node_ids = [...picturesOf(talk, id), ...voices];
  talk.call("canvas_update_node", { id, prompt: prompt!.replace(from, to), reference_node_ids });
  await talk.order(id);
  expect(namesSent(talk).at(-1)).toEqual(titles);
});

test.each([true, false])(
  "once a voice card was deleted its person alone is listened for, and nobody who came since the take; a drama: %s",
  async (isDrama) => {
    const { run, canvas, clips, call, card } = await talkOf(isDrama, [BOTH, BOTH, BOTH]);
    await run();
    const [, { id, prompt = "" }] = clips();
    const listenedFor = () =>
      call("canvas_get_node", { id, with_speakers: true }).data.speakers.map(({ name }: Fields) => name);
    const remove = (who: string) => {
      const voice = canvas.state.nodes.find(({ src }) => src?.endsWith(`${who} of 1`))!;
      call("canvas_graph_op", { action: "delete", node_id: voice.id });
    };
    remove(MOTHER);
    // The daughter speaks in this clip as well, but her card is still there, so nobody needs to
    // listen for her.
    expect(listenedFor()).toEqual([MOTHER]);
    if (!isDrama) return;
    remove(DAUGHTER);
    // The first picture is the mother's portrait. Once another card stands in its place, <Subject
    // 1> is somebody whom the finished take has never heard, so only the daughter can be listened
    // for.
    const [old] = canvas.videoImageReferences(canvas.nodeById(id)!);
    canvas.nodeById(id)!.prompt = prompt.replaceAll(old.id, card("image", "角色_3_阿姨").id);
    expect(listenedFor()).toEqual([DAUGHTER]);
  },
);

test("whoever takes another's place in a copied film is not heard in the takes that came with it", async () => {
  const { run, canvas, copied, call, card, clips } = await talkOf(true, [BOTH, BOTH]);
  await run();
  const { id } = copied().get(clips()[1].id)!;
  const [old] = canvas.videoImageReferences(canvas.nodeById(id)!);
  const clip = canvas.nodeById(id)!;
  clip.prompt = clip.prompt!.replaceAll(old.id, card("image", "角色_3_阿姨").id);
  const { speakers } = call("canvas_get_node", { id, with_speakers: true }).data;
  // The copy brought its take along, in which the daughter speaks but not the newcomer who now
  // stands for <Subject 1>.
  expect(speakers).toMatchObject([{ name: DAUGHTER }]);
});

test("an undo leaves the voices that were cut for a clip", async () => {
  const { canvas, clips, order } = await talkOf(true, [[MOTHER], [MOTHER]]);
  for (const { id } of clips()) await order(id);
  const voices = () => canvas.state.nodes.filter(({ type }) => type === "audio").length;
  canvas.undo();
  // The second order had one voice cut from the first clip. The undo takes back the take, but the
  // card stays for later clips.
  expect(voices()).toBe(1);
});

// The numbers are the order in which the two speak. <Subject 1> is the one on the photo without a
// name, so the unnamed person speaks once after and once before the named one.
test.each([
  ["first", [2, 1]],
  ["last", [1, 2]],
])("whoever speaks beside somebody on a photo without a name keeps their voice: %s", async (_, order) => {
  const { canvas, card, films, run } = await talkOf(true, []);
  const photos = ["IMG_3312.jpg", "角色_2_小武"].map((title) => card("image", title));
  const defined = photos.map(({ id }, at) => `<Subject ${at + 1}>: Character from @<ref:${id}>.`).join("\n");
  const { group } = segmentGroupOf(canvas, "一碗面");
  for (const at of [1, 2]) {
    const said = order.map((who) => `<Subject ${who}> speaks in Chinese: "面${at}要趁热吃${who}"`).join(" ");
    const prompt = `subject_definitions:\n${defined}\n\ndetailed_description:\n[Shot 1] ${said}`;
    const clip = canvas.addNode("video", { prompt, segment_group: "一碗面", segment_index: at })!;
    for (const { id } of photos) canvas.state.edges.push({ id: id + clip.id, from: id, to: clip.id });
    addSegment(canvas, group, clip);
  }
  await run(group as LongNode);
  // Only the number of voices is checked, as heard() knows just the mother and the daughter. The
  // second clip needs one for each speaker, the unnamed one included.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 2]);
});

test("a new recording takes the place of one whose card was deleted, also where no clip names that any more", async () => {
  const { canvas, call, card, clips, films, order } = await talkOf(true, [[MOTHER], [MOTHER]]);
  // Both cards bear the same title, so only the address tells which of the recordings was sent.
  const [old, next] = ["old", "new"].map((name) =>
    Object.assign(card("audio", `角色音色 · ${MOTHER}`), { src: `kelvo-media://media/${name}.wav` }),
  );
  for (const { id } of clips()) canvas.connectNodes(old.id, id);
  await order(clips()[0].id);
  call("canvas_graph_op", { action: "delete", node_id: old.id });
  // Strips what the program wrote into the prompts about voices, so that the old recording could
  // only come back from what else the film remembers.
  for (const clip of clips()) clip.prompt = clip.prompt!.replace(/; locked voice.*|\n<Audio.*/g, "");
  canvas.connectNodes(next.id, clips()[0].id);
  await order(clips()[0].id);
  expect(films().map(({ refAudios }) => refAudios)).toEqual([[old.src], [next.src]]);
});

test.each([
  ["an agent's film, which may have a next episode, everybody", true, BOTH],
  ["a planned one whoever speaks on", false, [MOTHER]],
])("of a clip that is listened to gets a voice card: in %s", async (_, isDrama, heard) => {
  const { run, asked, films } = await talkOf(isDrama, [BOTH, [MOTHER]]);
  await run();
  // Both are cut from the first clip in one call in the drama, although only the mother speaks on.
  // The planned film knows its remaining lines and asks for her alone.
  expect(asked()).toEqual([heard.join()]);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
});

test("whoever looks otherwise by now was still heard in the take before", async () => {
  const { call, clips, order } = await talkOf(true, [[MOTHER], [MOTHER]]);
  const [clip] = clips();
  clip.prompt = `<Subject 1>: 何秀兰，花白短发\n<Subject 1> speaks: "${lineOf(MOTHER, 0)}"`;
  await order(clip.id);
  const now = clips()[0];
  // Only the looks change, not the name, so the person must still count as the one who was heard
  // in the finished take.
  now.prompt = now.prompt!.replace("花白短发", "银发挽髻");
  const { speakers } = call("canvas_get_node", { id: clip.id, with_speakers: true }).data;
  expect(speakers).toMatchObject([{ name: "何秀兰" }]);
});

test("whoever speaks with a recording of the user's own gets no other from a clip that is listened to", async () => {
  const { canvas, card, clips, run, asked } = await talkOf(true, [BOTH, BOTH]);
  const own = card("audio", `${MOTHER}.mp3`);
  for (const { id } of clips()) canvas.connectNodes(own.id, id);
  await run();
  // The user's recording covers the mother in both clips, so the first clip is listened to for the
  // daughter only.
  expect(asked()).toEqual([DAUGHTER]);
});

test("a clip is listened to again for whoever was not found there and speaks on only now", async () => {
  const { clips, order, tools, asked } = await talkOf(true, [BOTH, [MOTHER], [MOTHER]]);
  const cut = tools.extractVoices.getMockImplementation()!;
  // Only the first listening fails to find the daughter; later ones work as usual. She is not
  // needed in the second clip, where the mother speaks alone.
  tools.extractVoices.mockImplementationOnce(async (wish) => cut({ ...wish, roles: wish.roles.slice(0, 1) }));
  for (const { id } of clips().slice(0, 2)) await order(id);
  const last = clips()[2];
  last.prompt = last.prompt!.replace("<Subject 1> speaks", "<Subject 2> speaks");
  await order(last.id);
  // The first call asks for both and yields the mother. When the last clip is given to the
  // daughter, the first is listened to again, for her alone.
  expect(asked()).toEqual([BOTH.join(), DAUGHTER]);
});

test("an agent does not hear that a voice has no room where others go first: nobody speaks with those", async () => {
  const { call, clips, order } = await talkOf(true, [BOTH, [MOTHER]]);
  const [{ id: first }, { id }] = clips();
  await order(first);
  // Three voices of the daughter come before the mother's, though only the mother speaks in the
  // second clip. Counted by connection alone, hers would be the fourth and find no room.
  const voices = [DAUGHTER, DAUGHTER, DAUGHTER, MOTHER].map(
    (voice_of, at) =>
      call("canvas_write_node", {
        kind: "audio",
        title: `${voice_of} ${at}`,
        src: `kelvo-media://media/${at}.wav`,
        status: "ready",
        voice_of,
        reference_node_ids: [first],
      }).node_id,
  );
  const { data } = call("canvas_update_node", { id, append_reference_node_ids: voices });
  expect(data.not_sent).toBeUndefined();
});

test("an agent hears which speaker's voice has no room, also beside somebody's who is silent there", async () => {
  const { call, clips, films, order } = await talkOf(true, [BOTH, BOTH]);
  const people = ["何秀兰", "小武", "阿珍", "老孟", "豆豆"];
  const defined = people.map((who, at) => `<Subject ${at + 1}>: ${who}，${at + 3}0岁`).join("\n");
  const [first, next] = clips();
  for (const [at, clip] of [first, next].entries()) {
    const said = people
      .slice(at)
      .map((who) => `<Subject ${people.indexOf(who) + 1}> speaks: "${who}第${at}句话"`);
    clip.prompt = `subject_definitions:\n${defined}\n\ndetailed_description:\n[Shot 1] ${said.join(" ")}`;
  }
  await order(first.id);
  const voices = people.map(
    (voice_of) =>
      call("canvas_write_node", {
        kind: "audio",
        title: voice_of,
        src: `kelvo-media://media/${voice_of}`,
        status: "ready",
        voice_of,
        reference_node_ids: [first.id],
      }).node_id,
  );
  const { data } = call("canvas_update_node", { id: next.id, append_reference_node_ids: voices });
  await order(next.id);
  const sent = films()
    .at(-1)
    .refAudios.map((src: string) => src.split("/").at(-1));
  // Three sounds fit. The silent 何秀兰 takes up no room and is not reported either; the next three
  // are sent, and only 豆豆, the fourth speaker, is named as left out.
  expect([sent, data.not_sent.map(({ title }: Fields) => title)]).toEqual([people.slice(1, 4), ["豆豆"]]);
});
