// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { IdeaBeat } from "../../../../../common/planning/long/idea-rows";
import type { ToolResult } from "../../../core/operations";
import type { CanvasNode } from "../../../core/types";
import { installNodeTools } from "../../../operations/nodes";
import { edit, removeNodes } from "../../laying";
import { longfilmNarrationNode } from "../group";
import { laidFilm, order } from "../long.fixture";
import { stitchLongform } from "../stitch";

/**
 * Four spoken lines for five shots: readOut lays a silent shot between BREAD and DOOR, so a line's
 * index here is not the index of its shot.
 */
const [DAWN, BREAD, DOOR, CAT] = [
  "天还没亮，阿婆就起来和面。",
  "第一炉面包出来了。",
  "门口已经排起了队。",
  "连猫也来等。",
];

/** A film that is read out, whose user has written other words on the narration's card and had them read. */
async function readOut(own: string) {
  // Each shot lasts 10 seconds, so they start at 0, 10, 20, 30 and 40. The empty third line leaves
  // second 20 without words, which is why the tests below expect lines at 0, 10, 30 and 40.
  const beats = [DAWN, BREAD, "", DOOR, CAT].map(
    (line, at): IdeaBeat => ({ seconds: 10, prompt: `画面${at}`, line, characters: ["阿婆"] }),
  );
  const film = await laidFilm(beats, { audioSource: "narration" });
  const { canvas, group, run, settled, tools, sent, shots } = film;
  // The run has the narration's card made from the film's own lines. Only then is there a card
  // whose words can be replaced and read a second time by the order below.
  await run();
  const card = longfilmNarrationNode(canvas, group)!;
  card.prompt = own;
  await order(film, card.id);
  // Both readings up to here are left out of the count, so that `read` below lists just what a
  // later stitch has paid for.
  const bought = sent.length;
  return {
    canvas,
    card,
    shots: shots(),
    undo: () => canvas.undo(),
    // The shots are looked up anew at each call, so `at` counts those still in the film, while
    // `shots` above was taken once, before anything was deleted.
    take: (at: number) => edit(canvas, () => removeNodes(canvas, [shots()[at]])),
    /** What is heard from which second on, and what was read out for it. */
    async stitch() {
      await settled(stitchLongform(canvas, group));
      // The last call counts, as a test may stitch several times. `heard` is undefined when the
      // stitch got no lines to place, while `read` grows from stitch to stitch.
      const { trackLines } = tools.stitch.mock.lastCall![0];
      return {
        heard: trackLines?.map(({ at, text }: any) => [at, text]),
        read: sent.slice(bought).map(({ prompt }) => prompt),
      };
    },
  };
}

const CORRECTED = "第一炉豆沙包出来了。";

// The second column is what the user writes on the card, the third what is heard at each of the
// four spoken shots. An empty string means nothing is heard there, and undefined that the text
// can't be matched to the lines at all. Words beyond the last line go with the last shot, as in "a
// line more", where CAT's place holds two lines.
test.each([
  ["a changed word", [DAWN, CORRECTED, DOOR, CAT], [DAWN, CORRECTED, DOOR, CAT]],
  [
    "other sentences",
    ["Up early.", "", "Bread!", "", "A queue.", "", "A cat."],
    ["Up early.", "Bread!", "A queue.", "A cat."],
  ],
  ["a line less", [DAWN, DOOR, CAT], [DAWN, "", DOOR, CAT]],
  [
    "a word of a former line in the next",
    [DAWN, BREAD, "队里连猫也来等。"],
    [DAWN, BREAD, "", "队里连猫也来等。"],
  ],
  ["a line more", [DAWN, BREAD, DOOR, CAT, "欢迎来坐坐。"], [DAWN, BREAD, DOOR, `${CAT}\n欢迎来坐坐。`]],
  [
    "a line that is written anew, and a line more",
    [DAWN, "她哼起了歌。", DOOR, CAT, "欢迎来坐坐。"],
    [DAWN, "她哼起了歌。", DOOR, `${CAT}\n欢迎来坐坐。`],
  ],
  ["no line ends", [DAWN + CORRECTED + DOOR + CAT], [DAWN, CORRECTED, DOOR, CAT]],
  [
    "a quotation, and no line ends",
    [`${DAWN}她说：“好了。”${DOOR}${CAT}`],
    [DAWN, "她说：“好了。”", DOOR, CAT],
  ],
  [
    "words before a line, and no line ends",
    [`${DAWN}你看，${BREAD}${DOOR}${CAT}`],
    [DAWN, `你看，${BREAD}`, DOOR, CAT],
  ],
  ["another text", ["这条街上的面包房开了四十年。", "换过三次招牌。"], undefined],
])("a narration with %s is heard where its pictures are", async (_, own, heard) => {
  const film = await readOut(own.join("\n"));
  // The index is turned into the shot's second, skipping 20, and silent places drop out: [DAWN,
  // "", DOOR, CAT] becomes DAWN at 0, DOOR at 30 and CAT at 40.
  const places = heard?.map((text, at) => [[0, 10, 30, 40][at], text]).filter(([, text]) => text);
  // The empty `read` matters as much as the places: the user's words differ from the film's lines,
  // yet stitching must not have them read again.
  expect(await film.stitch()).toEqual({ heard: places, read: [] });
});

test("the changed words of a narration stay when a part is deleted; a line that the film has got since is read", async () => {
  const film = await readOut([DAWN, CORRECTED, DOOR, CAT].join("\n"));
  // Index 3 is the shot of DOOR, as the silent one counts too. CAT then moves from second 40 to
  // 30, and the old reading holds a line too many, so it is read anew with the user's CORRECTED in
  // the place of BREAD.
  film.take(3);
  expect(await film.stitch()).toEqual({
    heard: [
      [0, DAWN],
      [10, CORRECTED],
      [30, CAT],
    ],
    read: [[DAWN, CORRECTED, CAT].join("\n")],
  });
  // This line was not among those the last reading was planned from, so it replaces CORRECTED,
  // which stood for the former line of that shot. slice(1) passes over the reading already checked
  // above.
  film.shots[1].longform.dialogue = "烤好了。";
  expect((await film.stitch()).read.slice(1)).toEqual([[DAWN, "烤好了。", CAT].join("\n")]);
});

test("whoever takes back that they deleted a part and joined the rest hears all lines where their pictures are", async () => {
  const film = await readOut([DAWN, BREAD, DOOR, CAT].join("\n"));
  const before = await film.stitch();
  film.take(1);
  // This stitch has the shorter narration read and put on the card, so both the card and the shots
  // have to come back.
  await film.stitch();
  film.undo();
  film.undo();
  expect((await film.stitch()).heard).toEqual(before.heard);
});

test("a line that its user has taken out of the narration is not paid for again when its part goes, too", async () => {
  const film = await readOut([DAWN, BREAD, CAT].join("\n"));
  // DOOR was already missing from what is heard, so without its shot the heard words are exactly
  // those the film needs, and only CAT's place changes.
  film.take(3);
  expect(await film.stitch()).toEqual({
    heard: [
      [0, DAWN],
      [10, BREAD],
      [30, CAT],
    ],
    read: [],
  });
});

test("another text that its user has read out stays when a part is deleted, until the film has other lines", async () => {
  const film = await readOut("这条街上的面包房开了四十年。");
  film.take(3);
  expect(await film.stitch()).toEqual({ heard: undefined, read: [] });
  // What is compared with the film is what was heard, not what the card says by now, so an edit
  // alone buys nothing.
  film.card.prompt = "这条街上的面包房开了五十年。";
  expect((await film.stitch()).read, "nobody has ordered it").toEqual([]);
  // A line unknown to the last plan ends the stay of the other text. As that text has no places
  // for single lines, the film's own lines are read in full.
  film.shots[1].longform.dialogue = "烤好了。";
  expect((await film.stitch()).read).toEqual([[DAWN, "烤好了。", CAT].join("\n")]);
});

const [WOMAN, GRANNY] = ["年轻女声", "温和的老奶奶"];

/** The same film, with an agent. */
async function readByAgent(own: Partial<CanvasNode>) {
  const { card, canvas } = await readOut([DAWN, BREAD, DOOR, CAT].join("\n"));
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installNodeTools(canvas);
  // The card is changed after its reading, so a prompt given here differs from what is heard and
  // makes a reading due.
  Object.assign(card, own);
  return { card, call: (tool: string, args: object) => canvas.applyTool(tool, { ...args }) as ToolResult };
}

test.each<Partial<CanvasNode>>([{ audioVoiceDesc: GRANNY }, { audioVoiceId: "cloned" }])(
  "an agent that corrects a narration finds on its card in which voice it is read: %j",
  async (voice) => {
    const { card, call } = await readByAgent({ ...voice, prompt: CORRECTED });
    const { title, prompt, voiceId, voiceDesc } = call("canvas_get_node", { id: card.id }).data!;
    // The tool answers with voiceId and voiceDesc but takes audioVoiceId and audioVoiceDesc, so
    // the agent has to carry them over. With the voice named, the order is matched to the film's
    // card.
    const order = { title, prompt, audioVoiceId: voiceId, audioVoiceDesc: voiceDesc, status: "queued" };
    expect(call("canvas_write_node", { kind: "audio", ...order }).node_id).toBe(card.id);
    expect(card).toMatchObject(voice);
  },
);

// The second column changes the card, the third what the agent orders on top of the card's own
// title and words. The last tells whether the order lands on the film's card. With nothing left to
// read, the same words need a named voice to count as the film's; another title or an imported
// sound makes it a card of its own.
test.each<[string, Partial<CanvasNode>, Partial<CanvasNode>, boolean]>([
  ["the same words in another voice", {}, { audioVoiceDesc: WOMAN }, true],
  ["the same words in a voice of its own", {}, { audioVoiceId: "cloned" }, true],
  ["the same words in the voice of its card", { audioVoiceDesc: GRANNY }, { audioVoiceDesc: GRANNY }, true],
  ["the same words in any voice", {}, {}, false],
  ["them under another title, to compare", {}, { audioVoiceDesc: WOMAN, title: "旁白 · 女声" }, false],
  [
    "a changed word in its voice",
    { audioVoiceDesc: GRANNY, prompt: CORRECTED },
    { audioVoiceDesc: GRANNY },
    true,
  ],
  [
    "a changed word in another",
    { audioVoiceDesc: GRANNY, prompt: CORRECTED },
    { audioVoiceDesc: WOMAN },
    true,
  ],
  [
    "them in another voice, after one that has failed,",
    { audioVoiceDesc: GRANNY, status: "error" },
    { audioVoiceDesc: WOMAN },
    true,
  ],
  ["its words in another voice, where its user speaks", { imported: true }, { audioVoiceDesc: WOMAN }, false],
])(
  "an agent that has %s read out has changed the film's narration, or not",
  async (_, own, order, isFilms) => {
    const { card, call } = await readByAgent(own);
    // Taken after the card was changed, so the order repeats its present title and words unless
    // the row says otherwise.
    const { title, prompt, src } = card;
    const args = { kind: "audio", title, prompt, status: "queued", ...order };
    const { node_id } = call("canvas_write_node", args);
    expect(node_id === card.id).toBe(isFilms);
    // The card keeps its sound right after the order in either case. It takes on the ordered voice
    // only when the order was meant for it, and otherwise stays as the row made it.
    expect(card).toMatchObject({ src, ...(isFilms ? order : own) });
  },
);
