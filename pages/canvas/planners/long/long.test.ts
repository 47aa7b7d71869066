// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { withOwnReferences } from "../../../../common/models/prompt-text";
import type { IdeaBeat } from "../../../../common/planning/long/idea-rows";
import { ideaRows } from "../../../../common/planning/long/idea-rows";
import type { AudioSource } from "../../../../common/planning/long/records";
import { shortHash } from "../../../../common/planning/replicate/hashes";
import { promptFormatIssue } from "../../../../common/prompts/prompt-format";
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import type { Fields } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { installOperations } from "../../core/operations";
import type { CanvasNode } from "../../core/types";
import { picture, startCanvas } from "../../generation/canvas.fixture";
import { installGroups } from "../../groups/groups";
import { installImport } from "../../import/import";
import { installNodeTools } from "../../operations/nodes";
import { addSegment, segmentGroupOf } from "../../operations/segment-group";
import { installImageToolTable } from "../../toolbar/tools";
import { installVideoBusy } from "../../video-tools/busy";
import { installPlannerCopies } from "../copies";
import { edit, removeNodes } from "../laying";
import { isShotPending } from "../shot-runs";
import { installLongVideos } from ".";
import { longformGroupBarMarkup } from "./bar";
import { openBatchFrameDialog } from "./batch-frames";
import { soundsFor } from "./film/cast";
import { materialsOf, type PlannedFilm } from "./film/draft";
import { buildLongfilmStoryboard } from "./film/layout";
import { type LongNode, longfilmAnchorNode, longformFrameRows, longformShots } from "./group";
import { outdatedShots } from "./look";
import { replanLongfilm } from "./replan";
import { runLongformGroup } from "./run/confirm";
import { runConfirmed } from "./run/run";
import { stitchLongform } from "./stitch";

// Every film that laidFilm lays puts the clock under fake timers, so real ones have to come back
// after a test. The void drops the returned vi object, so the hook hands nothing back to the
// runner.
afterEach(() => void vi.useRealTimers());

/**
 * The answer of a desktop tool that has succeeded. Its 2.05 seconds are the same for every file
 * and equal no shot's planned length, so a test that expects spans such as 10 or 6 cannot get them
 * from the duration of a file.
 */
const made = (name: string) => ({
  ok: true,
  data: { mediaUrl: `kelvo-media://media/${name}`, durationSec: 2.05 },
});
/**
 * One beat of ten seconds per name, numbered in its picture and its line: speaks("甲", "乙") gives
 * 画面0 with 台词0 for 甲, and 画面1 with 台词1 for 乙. Tests find the shot behind a request by these words,
 * so a helper that changes a prompt has to leave something to look for.
 */
const speaks = (...names: string[]): IdeaBeat[] =>
  names.map((name, at) => ({ seconds: 10, prompt: `画面${at}`, line: `台词${at}`, characters: [name] }));

/** A laid film over a gateway that makes everything, except what `fails` says. */
async function laidFilm(beats: IdeaBeat[], wishes: Partial<PlannedFilm> = {}, own: Partial<CanvasNode> = {}) {
  // One counter names the pictures, clips, tails and voices of this film, so two files that were
  // made one after the other differ in their address. Tests that ask whether a shot still has its
  // old file rely on that.
  let count = 0;
  // Tests swap these three while a film is being made. Whatever truthy value they return becomes
  // the reason with which the request is rejected; undefined or false lets it pass. Some tests use
  // them only to do something at the moment of an order, and return nothing on purpose.
  const fails = {
    image: (_: any): unknown => undefined,
    video: (_: any): unknown => undefined,
    task: (): unknown => undefined,
  };
  // Both arguments are worked out before the call, so a refused picture has already moved the
  // counter on. Names of files may therefore have gaps, and no test should expect a certain number
  // in them.
  const unless = (failure: unknown, value: unknown) => (failure ? Promise.reject(failure) : value);
  // A task is finished at its first poll, with a new file name at each one. Voices come through
  // the same function, so a sample's address ends in .mp4 here too.
  const done = () => ({ state: "succeeded", files: picture(`${++count}.mp4`).files });
  // What is ordered lands in sent in the order of the requests. The tests tell the kinds apart by
  // a field: seconds stands on a video, size on a picture, format or voiceDesc on a sound.
  const { canvas, toasts, sent } = await startCanvas({
    image: (request) => unless(fails.image(request), picture(`${++count}.png`)),
    recoverImage: () => picture("fetched.png"),
    video: (request) => unless(fails.video(request), { taskId: "t" }),
    audio: () => ({ pollUrl: "p" }),
    audioTask: done,
    task: () => unless(fails.task(), done()),
  });
  // These stand for the desktop's own tools, whose calls do not appear in sent. Cutting a voice
  // out of a clip is thus counted by the calls of extractVoices, while a bought sample is counted
  // in sent. extractVoices gives back one clip per asked role, in the same order and labelled with
  // the role's name.
  const tools = {
    tailClip: vi.fn(async () => ({
      ok: true,
      data: { ...made(`tail${++count}.mp4`).data, lastFrameUrl: "kelvo-media://media/last.png" },
    })),
    stitch: vi.fn(async (_: any) => made("film.mp4")),
    slice: async ({ segments }: any) => ({
      ok: true,
      data: { clips: segments.map(() => made("s.mp4").data) },
    }),
    frame: async () => made("frame.png"),
    probe: vi.fn(),
    extractVoices: vi.fn(async ({ roles }: any) => ({
      ok: true,
      data: { clips: roles.map(({ name }: any) => ({ ...made(`${++count}.wav`).data, label: name })) },
    })),
  };
  // The tools are put on the bridge before the planners are installed, and the same object is
  // handed to the tests, so that a test may change a tool's answer later and the canvas sees it.
  Object.assign(window.kelvoDesktop!, { videoTools: tools });
  Object.assign(canvas, { renderImageToolbar() {}, handsOn: () => false });
  // A dialog becomes a real element in the document, and nothing takes it out again, since
  // closeModal does nothing. Dialogs therefore pile up, also from one test to the next. A test has
  // to remove the old ones first or look at the last one.
  Object.assign(canvas.ui, {
    modalTitle: () => "",
    closeModal() {},
    openModal: (markup: string) =>
      document.body.appendChild(Object.assign(document.createElement("dialog"), { innerHTML: markup })),
  });
  for (const install of [
    installGroups,
    installImageToolTable,
    installVideoBusy,
    installPlannerCopies,
    installLongVideos,
  ])
    install(canvas);
  // From here time moves only when a test moves it. A wait for a poll or a timeout would not end
  // by itself, which is why work on the canvas is passed through settled.
  vi.useFakeTimers();

  // Moves the fake clock on by half a second at a time until the work is over, then hands back the
  // work itself, so the caller gets its value or its error. Work that never ends keeps the loop
  // going, so only give it something that settles within the clock's reach.
  async function settled<T>(work: Promise<T>): Promise<T> {
    let isOver = false;
    void work.finally(() => (isOver = true));
    while (!isOver) await vi.advanceTimersByTimeAsync(500);
    return work;
  }
  // The card from which the film is planned. Its prompt equals the idea that is given to ideaRows
  // below. What a test passes as own comes last and may replace the prompt, the model or the
  // length before anything is laid.
  const node = canvas.addNode("video", { prompt: "创意", ...own })!;
  // Plans the rows from the beats and lays them as a storyboard. It may be called again for
  // another plan on the same canvas. The mode for the rows is read from wishes alone: a mode that
  // stands only in more reaches the film but not ideaRows.
  async function lay(given: IdeaBeat[], more: Partial<PlannedFilm> = {}) {
    const { mode = "anchor" } = wishes;
    // The film is as long as its beats together, so three beats from speaks make 30 seconds. A
    // beat without seconds counts as nothing.
    const target = given.reduce((total, { seconds = 0 }) => total + seconds, 0);
    const rows = ideaRows({ idea: "创意", target, mode, modelMax: 30 }, given);
    // Later entries win: the materials of the card, then the rows, the defaults, the wishes of the
    // whole test and last those of this one plan. A storyBible in more thus replaces the first one
    // whole instead of being merged with it.
    const film = {
      ...materialsOf(canvas, node, "idea"),
      ...rows,
      mode,
      target,
      audioSource: "segments",
      ...wishes,
      ...more,
    } as PlannedFilm;
    // The cast hides that laying may be refused. Then the result is undefined, as one test expects
    // when a node has its film already and no replacesGroupId is given.
    return (await settled(buildLongfilmStoryboard(canvas, film))) as LongNode;
  }
  const group = await lay(beats);
  // Without an argument this means the first film, also after another one was laid. Whoever lays a
  // second plan has to pass its group, here and to run. The shots are looked up at each call, so
  // they show the present state.
  const shots = (of = group) => longformShots(canvas, of);
  return {
    canvas,
    toasts,
    sent,
    fails,
    tools,
    group,
    shots,
    lay,
    settled,
    // Frames are those of the first film only. The exclamation mark claims that each row has its
    // frame, so use it for films that are laid with one.
    frames: () => longformFrameRows(canvas, group).map(({ frame }) => frame!),
    films: () => sent.filter((request) => "seconds" in request),
    // Goes straight to the confirmed run, past the dialog with the price. Which shots are pending
    // is asked at the call, so a second run orders only what the first one left open. Tests count
    // on this when they run twice and compare the number of requests.
    run: (of = group) =>
      settled(
        runConfirmed(
          canvas,
          of,
          shots(of).filter((shot) => isShotPending(canvas, shot)),
        ),
      ),
  };
}

type Laid = Pick<Awaited<ReturnType<typeof laidFilm>>, "canvas" | "settled" | "tools">;

/** Plans and lays the film of a prompt and what is wired in, which takes `seconds` to read or watch. */
async function plannedFilm(
  { canvas, settled, tools }: Laid,
  { seconds, target = 0, ...own }: Partial<CanvasNode> & { seconds?: number; target?: number },
  wired: Partial<CanvasNode>[],
): Promise<LongNode> {
  canvas.ui.state.route = "canvas";
  // One answer serves whatever is measured, be it a reading or a film that is followed, and 64 by
  // 36 makes it a wide picture. Without seconds the length stays undefined, which will do where
  // nothing is measured.
  tools.probe.mockResolvedValue({ ok: true, data: { durationSec: seconds, width: 64, height: 36 } });
  // Times of the lines are refused here, so that a plan has to place its lines without them.
  Object.assign(tools, { lineTimes: async () => ({ ok: false }) });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  // Each wired thing is a picture unless it says otherwise, and its title also names its file. As
  // the given fields come last, a test can replace the address or the status too.
  const sources = wired.map(
    (one) =>
      canvas.addNode(one.type ?? "image", {
        src: `kelvo-media://media/${one.title}`,
        status: "ready",
        ...one,
      })!,
  );
  const node = canvas.addNode("video", own)!;
  // The edges are pushed in the order of the list, and the number of a picture follows from it:
  // the first wired one is 图1 in the tests that ask a model about them. The source's id serves as
  // the edge's id, so a source may be wired only once.
  for (const { id } of sources) canvas.state.edges.push({ id, from: id, to: node.id });
  // laidFilm and earlier tests may have left dialogs in the document. With them gone, the next
  // press cannot hit a button of another film.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, { target }) as Promise<unknown>);
  // A later dialog is appended behind the earlier one and both stay in the document, so the last
  // primary button is the one that the user would see.
  const press = () => [...document.querySelectorAll<HTMLElement>("dialog .primary")].at(-1)!.click();
  // Looks for the group that has a plan and comes from this very node. The canvas also holds the
  // film that laidFilm has laid, whose source is another card.
  const film = () =>
    canvas.state.nodes.find(({ longform }) => longform?.plan && longform.sourceId === node.id);
  press();
  // The click is not awaited, so twenty seconds of fake time are given for reading aloud,
  // measuring and asking the model. A shorter wait could find the second dialog not there yet.
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  // Some plans are laid by the first press, others ask again and may want a box ticked. The second
  // press happens only if no film is there, because otherwise it would hit a dialog that has done
  // its work.
  for (const tick of document.querySelectorAll<HTMLInputElement>("dialog input[type=checkbox]")) tick.click();
  if (!film()) press();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  return film() as LongNode;
}

test("without samples each person's voice is cut once, also over a second run", async () => {
  // The first beat cuts and the others go on from the one before, so the four shots form one
  // chain. That makes the third shot's failure stop the fourth as well.
  const beats = speaks("甲", "乙", "甲", "乙").map(
    (beat, at) => ({ ...beat, transitionType: at ? "continue" : "hard_cut" }) as IdeaBeat,
  );
  const { run, fails, films, tools, toasts } = await laidFilm(beats, { mode: "chain" });
  // Only the third shot is refused. The fourth needs its end as a beginning and is not sent, so
  // the first run makes three requests and names two shots without a clip, the 3rd and the 4th.
  fails.video = ({ prompt }) => prompt.includes("画面2") && new Error("拒收");
  await run();
  expect(toasts.at(-1)).toContain("2 段没出片（第 3、4 段）");
  fails.video = () => undefined;
  await run();
  // Two calls over both runs: 甲 is cut from the first shot and 乙 from the second, each with the
  // line that is heard there. The second run adds none, so voices that were cut once have to be
  // found again.
  expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles)).toEqual([
    [{ name: "甲", lineHint: "台词0" }],
    [{ name: "乙", lineHint: "台词1" }],
  ]);
  // The five requests are shots 1, 2, 3, 3 again and 4. The first two bear no voice, as they are
  // the first in which their speakers are heard; the rest bear the one of their own speaker. A
  // tail goes with all but the first.
  expect(
    films().map(({ seconds, prompt, refVideos }) => [
      seconds,
      refVideos.length,
      /语气参考（(.)）/.exec(prompt)?.[1],
    ]),
  ).toEqual([
    [10, 0, undefined],
    [10, 1, undefined],
    [10, 1, "甲"],
    [10, 1, "甲"],
    [10, 1, "乙"],
  ]);
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test("a first speaking shot that is refused is not ordered again by itself", async () => {
  const { run, fails, films } = await laidFilm(speaks("甲", "甲", "甲"));
  fails.video = ({ prompt }) => prompt.includes("画面0") && new Error("拒收");
  await run();
  // Sorted, because the order of the requests is not what is tested. 画面0 stands there once: its
  // refusal neither stops the other two nor leads to a second order within the same run.
  expect(
    films()
      .map(({ prompt }) => /画面\d/.exec(prompt)![0])
      .sort(),
  ).toEqual(["画面0", "画面1", "画面2"]);
});

test("the only sample is no voice for another of the film's people, but for a stranger", async () => {
  const storyBible = bibleOf({ 甲: "", 乙: "" });
  // An empty description and an empty sample line leave 乙 in the story, but without anything from
  // which a sample could be made. 甲 keeps hers, so the film has one sample, and 邻居 is not among
  // its people.
  Object.assign(storyBible.characters[1], { voiceDesc: "", sampleLine: "" });
  const { run, films } = await laidFilm(speaks("甲", "乙", "邻居"), { storyBible });
  await run();
  // 甲 has her own sample and the neighbour, whom the story does not know, may use it as well. 乙 is
  // known and has another voice, so his shot goes without one rather than with hers.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([1, 0, 1]);
});

test("a narrator's voice is named in the shots that it is sent with, and nobody else's is taken for it", async () => {
  // Nobody is listed as seen in these shots, so who speaks can be learned only from the line
  // itself.
  const tells = (...lines: string[]) =>
    laidFilm(lines.map((line, at) => ({ seconds: 10, prompt: `江面${at}`, line, characters: [] })));
  // Takes out the speaker together with the words behind the name: 按 and a sample's number where
  // the request brings a voice, 清晰 where it does not. One string thus shows both who speaks and
  // whether a sample is used.
  const spoken = ({ prompt }: { prompt: string }) =>
    /(?:画外旁白|邻居|人物)(?:按 <Audio 1>|清晰)/.exec(prompt)?.[0];
  // The narrator is marked in two ways, by 旁白： and by （旁白）, and both have to mean the same person.
  // The first shot lends the voice, the next two speak with it.
  const river = await tells("旁白：江水从雪山来。", "（旁白）它流过草原。", "旁白：最后入海。");
  await river.run();
  expect(river.films().map(spoken)).toEqual(["画外旁白清晰", "画外旁白按 <Audio 1>", "画外旁白按 <Audio 1>"]);
  // The narrator between the neighbour's two lines gets no sample, although the neighbour's voice
  // is already there. The third shot shows that this voice was kept for its owner. The shop below
  // repeats it with a speaker who has no name and is called 人物.
  const street = await tells("邻居：你看，江水涨了。", "旁白：那一年水很大。", "邻居：你走吧。");
  await street.run();
  expect(street.films().map(spoken)).toEqual(["邻居清晰", "画外旁白清晰", "邻居按 <Audio 1>"]);
  const shop = await tells("这杯子真好用。", "旁白：三年后。", "到现在还不漏。");
  await shop.run();
  expect(shop.films().map(spoken)).toEqual(["人物清晰", "画外旁白清晰", "人物按 <Audio 1>"]);
});

test("each speaks with their own sample, also a narrator over others and who is called by the short name", async () => {
  const beat = (line: string, ...characters: string[]) => ({ seconds: 10, prompt: "江边", line, characters });
  const { run, films } = await laidFilm(
    [beat("旁白：他打了四十年鱼。", "渔民老周"), beat("老周：鱼少了。旁白：他不打了。", "老周")],
    { storyBible: bibleOf({ 渔民老周: "斗笠", 旁白: "" }) },
  );
  await run();
  // Turns the number in a cue into a name. Samples are numbered from 1 and the list from 0, so
  // Audio 2 is samples[1]. For the second shot this gives 渔民老周 with 鱼少了。 and 旁白 with 他不打了。, which
  // fails if the two samples change places.
  const voices = ({ prompt }: { prompt: string }) => {
    const samples = [...prompt.matchAll(/语气参考（(.*?)）/g)].map(([, name]) => name);
    return [...prompt.matchAll(/按 <Audio (\d)>.*?「(.*?)」/g)].map(
      ([, at, said]) => samples[Number(at) - 1] + said,
    );
  };
  expect(films().map(voices)).toEqual([["旁白他打了四十年鱼。"], ["渔民老周鱼少了。", "旁白他不打了。"]]);
});

test.each([[["林夏", "店员"]], [["林夏"]]])(
  "who speaks in passing says their own line, and their name is not read out: told are %j",
  async (speakers) => {
    // A name with a colon opens a turn, so the first line has two. 效果： looks the same but belongs
    // to nobody, and has to stay within what 林夏 says. The expected result is the same whether the
    // story lists both speakers or only her.
    const beats = ["林夏：一杯拿铁。店员：好的。", "店员：慢走！", "林夏：真香。效果：提神！"].map(
      (line) => ({
        seconds: 10,
        prompt: "咖啡馆",
        line,
        characters: ["林夏"],
      }),
    );
    const storyBible = { ...bibleOf({ 林夏: "短发" }), speakers };
    const { run, films } = await laidFilm(beats, { storyBible });
    await run();
    // The middle group matches only when the cue names a sample, so Boolean(voice) tells whether
    // the request gave that speaker one. 店员 is not among the characters and has none, but still
    // says the line under that name.
    const said = films().map(({ prompt }) => [
      ...prompt.matchAll(/(林夏|店员)(按 [^，]*，)?清晰[^「]*「(.*?)」/g),
    ]);
    expect(said.map((turns) => turns.map(([, who, voice, text]) => [who, Boolean(voice), text]))).toEqual([
      [
        ["林夏", true, "一杯拿铁。"],
        ["店员", false, "好的。"],
      ],
      [["店员", false, "慢走！"]],
      [["林夏", true, "真香。效果：提神！"]],
    ]);
  },
);

test("a slogan that the picture quotes is said whole", async () => {
  // Both halves look like a speaker with a line. As the picture quotes the very same words, they
  // are one text, and the request has to carry them with 早上： and 晚上： in it.
  const line = "早上：清爽。晚上：滋润。";
  const { run, films } = await laidFilm([{ seconds: 10, prompt: `女孩举着牌子「${line}」`, line }]);
  await run();
  expect(films()[0].prompt).toMatch(`说出台词一遍，并在段落结束前 0.5 秒完整收口不复读：「${line}」`);
});

test("the voice of a written film's lead bears their name, and not that of the card with their picture", async () => {
  const beat = { seconds: 10, line: "到了", characters: ["小满"] };
  // A prompt that is written out in sections with numbered shots, not a short idea. Both beats and
  // the source card get one, so the film is treated as written by its user.
  const prompt = "integrated_multimodal_description: [Shot 1] 小满挥手，说：「到了。」";
  const storyBible = { characters: [{ name: "小满", appearance: "羊角辫" }], scenes: [] };
  const { run, tools } = await laidFilm(
    [
      { ...beat, prompt },
      { ...beat, prompt },
    ],
    { storyBible } as object,
    { prompt },
  );
  await run();
  // One call for one person, under the name from the story. Asking for the role under a card's
  // title would give a voice that no later line of 小满 finds.
  expect(tools.extractVoices.mock.calls).toMatchObject([[{ roles: [{ name: "小满" }] }]]);
});

test("in written shots each line is its speaker's, and a voice goes only to where they speak", async () => {
  // Builds a written shot whose line is the part of said behind the full-width colon. For an empty
  // said the split has no second part, so line is undefined and nobody speaks.
  const shot = (prompt: string, said: string): IdeaBeat => ({
    seconds: 10,
    prompt: `[Shot 1] ${prompt}`,
    line: said.split("：")[1],
    said,
    characters: ["小满"],
  });
  const storyBible = { characters: [{ name: "小满", appearance: "羊角辫" }], scenes: [] };
  // The picture and said may point to different people: in the third shot the text speaks of 检票员,
  // while said gives the line to 小满. The expected result follows said.
  const { run, films, tools } = await laidFilm(
    [
      shot("小满往前跑，检票员喊：「要开车了！」", "检票员：要开车了！"),
      shot("小满说：「赶上了。」", "小满：赶上了。"),
      shot("检票员走过来，她说：「给您票。」", "小满：「给您票」"),
      shot("小满跳下车。", ""),
    ],
    { storyBible } as object,
    { prompt: "[Shot 1] 小满" },
  );
  await run();
  // The inspector's voice is not asked for, though she is the first to speak. Of the four shots
  // only the one with 给您票 is sent with a sample: the second lends 小满's voice, and the last has no
  // line.
  expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles.map(({ name }: any) => name))).toEqual([
    ["小满"],
  ]);
  const heard = films().filter(({ refAudios }) => refAudios?.length);
  expect(heard.map(({ prompt }) => /给您票/.test(prompt))).toEqual([true]);
});

/**
 * Longer than the other lines here, and given once bare and once with 女孩（笑着）： before it. Finding
 * the speaker must depend neither on the length nor on the stage direction.
 */
const PRAISE =
  "早上七点装的热水，现在都下午五点了，你摸摸看，一点没凉，背着它爬山、挤地铁、加班到半夜也不漏。";

// Each shot is who, the line and, if a model told it, said. In the first case said gives all three
// lines to 女孩, so the later two use her voice. In the second case nothing but the prompt tells who
// speaks: 老人 lends in shot 1 and gets it in shot 3, while 女孩 in between goes without.
test.each([
  [
    "a long line and one that is told on two",
    ["女孩", PRAISE, `女孩（笑着）：${PRAISE}`],
    ["保温杯旁，女孩", "装进包里。一滴都不漏。", "女孩：装进包里。\n女孩：一滴都不漏。"],
    ["她", "到家了。", "女孩：到家了。"],
    [0, 1, 1],
  ],
  [
    "a line of somebody else, where no model tells the lines",
    ["老人", "你回来了。"],
    ["女孩", "我想你了。"],
    ["老人", "快进屋。"],
    [0, 0, 1],
  ],
] as [string, string[], string[], string[], number[]][])(
  "whose voice goes to written shots: %s",
  async (_, one, two, three, voices) => {
    const lead = one[0];
    const storyBible = { characters: [{ name: lead, appearance: "圆脸" }], scenes: [] };
    const beats = [one, two, three].map(([who, line, said]): IdeaBeat => {
      // With said the lead is listed in each shot. Without it, only where the lead is the one who
      // speaks, so the second shot of the second case lists nobody and its speaker must not be
      // taken for the lead.
      const characters = said || who === lead ? [lead] : [];
      return { seconds: 10, prompt: `[Shot 1] ${who}说：「${line}」`, line, said, characters };
    });
    const { run, films } = await laidFilm(beats, { storyBible } as object, { prompt: "[Shot 1] 院子" });
    await run();
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
  },
);

test.each([
  [
    "she",
    ["女孩说「真暖」[Shot 2] 她笑着说「不漏」", "女孩说「快来」"],
    ["女孩：真暖\n女孩：不漏", "女孩：快来"],
    [["女孩", "真暖和"]],
  ],
  [
    "he",
    ["老人问「真暖吗」，女孩说「不漏」", "老人说「来两个」"],
    ["老人：真暖吗\n女孩：不漏", "老人：来两个"],
    [["老人", "真暖和吗"]],
  ],
])(
  "whoever corrects a line on the first card has its speaker's voice in the next, too: %s",
  async (_, texts, said, heard) => {
    const beats = texts.map((text, at) => ({
      seconds: 8,
      prompt: `[Shot 1] ${text}`,
      line: "台词",
      said: said[at],
      characters: ["女孩"],
    }));
    const { run, shots, films, tools } = await laidFilm(
      beats,
      { storyBible: { characters: [{ name: "女孩", appearance: "圆脸" }], scenes: [] } } as object,
      { prompt: "[Shot 1] 院子" },
    );
    // The card is changed after the film was laid, so said still has the old words. 真暖 becomes
    // 真暖和, and 真暖吗 becomes 真暖和吗.
    shots()[0].prompt = shots()[0].prompt!.replace("真暖", "真暖和");
    await run();
    const [[{ roles }]] = tools.extractVoices.mock.calls;
    // The hint has to be what the clip really says, that is the corrected line, or the listener
    // would search for words that are not there. In the second case only 老人 is asked for, although
    // 女孩 speaks on the same card.
    expect(roles.map(({ name, lineHint }: any) => [name, lineHint])).toEqual(heard);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
  },
);

// Calls the choice of sounds directly, with no canvas. The three results belong to a line of 林夏, a
// line of 陈默 and a shot without a line. A voice of 林夏 is left out only for 陈默; a narrator's, an
// unknown one or one that the film's prompt refers to goes everywhere.
test.each([
  ["林夏", "", [true, false, true]],
  ["林夏", "<Subject 1> 用 @<ref:v> 的音色", [true, true, true]],
  ["旁白", "", [true, true, true]],
  ["", "", [true, true, true]],
])("a voice that is %j's goes to no written shot of others, unless it is named: %s", (owner, named, sent) => {
  const shots = ["林夏：走吧。", "陈默：好。", ""].map((said) => ({ said }));
  // The story knows the sound by its id and says whose it is. An empty owner means that nothing is
  // known, and then the sound is not withheld.
  const storyBible = { characters: [], materials: { v: owner } };
  const film = { prompt: `[Shot 1] 车站 ${named}`, storyBible, shots } as unknown as PlannedFilm;
  const voice = { id: "v", name: "录音.mp3", src: "v" };
  expect(shots.map(({ said }) => soundsFor([voice], film, [], said).length > 0)).toEqual(sent);
});

test("who is only seen in another's shot lends them no voice", async () => {
  const beats = speaks("林夏", "妈妈", "林夏");
  // Now 林夏 is in the second picture, while the line remains 妈妈's. Her sample was cut from the
  // first shot by then, yet the second has to go without it; only her own third shot uses it.
  beats[1].prompt = "妈妈从背后抱住林夏";
  const { run, films } = await laidFilm(beats, { mode: "chain" });
  await run();
  expect(films().map(({ prompt }) => /语气参考（(.*?)）/.exec(prompt)?.[1])).toEqual([
    undefined,
    undefined,
    "林夏",
  ]);
});

/** The clips of a short drama, the later ones first. */
function layDrama(canvas: Canvas, ...indexes: number[]) {
  // Lays one clip per number, in the order of the arguments, and returns them in that order. Clip
  // 2 lasts 7 seconds and says 第2句, so both its length and its line tell which it is. The shared
  // segment_group lets segmentGroupOf put them into one group.
  return indexes.map((segment_index) => {
    const prompt = `subject_definitions:\n<Subject 1>: 林夏，短发\n\ndetailed_description: [Shot 1] 林夏说 <d>第${segment_index}句</d>`;
    const { group } = segmentGroupOf(canvas, "短剧");
    const clip = canvas.addNode("video", {
      prompt,
      videoSeconds: 5 + segment_index,
      segment_group: "短剧",
      segment_index,
    })!;
    addSegment(canvas, group, clip);
    return clip;
  });
}

test("who orders a drama's clips one by one has the first one's voice in the second, also an agent", async () => {
  // This film is only the way to a canvas with its tools; its one shot is not ordered. The drama
  // is laid beside it with the second clip before the first, so the order on the canvas is not the
  // order of the story.
  const film = await laidFilm(speaks("甲"));
  const { canvas, films, sent, fails } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const [second, first] = layDrama(canvas, 2, 1);
  // Reads a clip as an agent does before it orders. The text in outdated says what has to happen
  // first, and an empty one means that the clip may go.
  const refusal = ({ id }: CanvasNode, more = {}) =>
    (canvas.applyTool("canvas_get_node", { id, with_video_input: true, ...more }) as any).data.outdated;
  expect(refusal(second)).toMatch(/先只做第 1 段.*video_extract_voices.*video_stitch_clips/);
  // The first clip waits for nothing, and who says with voices_follow that the voices come later
  // is not held back either. Reading alone buys nothing, as sent is still empty.
  expect([refusal(first), refusal(second, { voices_follow: true }), sent.length]).toEqual(["", "", 0]);
  fails.video = () => new Error("拒收");
  // The refused first clip has no sound to give, so the second is free to become the one that
  // lends. After the next order the first clip exists, and the answer depends on whether the asker
  // can cut voices.
  await order(film, first.id);
  expect(refusal(second), "the second may lend its voices, too").toBe("");
  fails.video = () => undefined;
  await order(film, first.id);
  // An agent outside cannot cut them.
  expect(refusal(second)).toBe("");
  expect(refusal(second, { cuts_voices: true })).toMatch(/第 1 段.*先用 video_extract_voices/);
  // Notes on the clip that nobody was heard in it. Otherwise an agent that has listened in vain
  // would be sent to listen again and again.
  canvas.applyTool("canvas_get_node", { id: first.id, nobody_heard: true });
  expect(refusal(second, { cuts_voices: true }), "there is nothing to wait for").toBe("");
  // Emptying this field takes that note back, so the card's own order listens to the first clip
  // after all. The three requests are the refused one, the first clip and the second with its
  // voice.
  first.longform!.listenedSrc = "";
  await order(film, second.id);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 0, 1]);
});

test.each(["甲：走吧。", "走吧。"])(
  "nobody gets the voice of whoever speaks beside them: %s",
  async (line) => {
    const beat = (line: string, ...characters: string[]) => ({
      seconds: 10,
      prompt: "江边",
      line,
      characters,
    });
    const { run, tools } = await laidFilm([
      beat(line, "甲", "乙"),
      beat("乙：好。", "乙"),
      beat("乙：到了。", "乙", "甲"),
    ]);
    await run();
    // In the first shot 甲 speaks and 乙 stands by, so 乙's voice must not be looked for there. It is
    // cut from the second shot, where 好。 is heard. 甲 has no further line and is not asked for at
    // all.
    expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles)).toEqual([
      [{ name: "乙", lineHint: "好。" }],
    ]);
  },
);

test("beside the voice that its user has brought for one, everybody else keeps theirs from shot to shot", async () => {
  const beats = ["走吧。", "到了。"].map((text) => ({
    seconds: 10,
    prompt: "江边",
    line: `林夏：${text}\n陈默：好。`,
    characters: ["林夏", "陈默"],
  }));
  const characters = ["林夏", "陈默"].map((name) => ({ name, appearance: "短发" }));
  const film = await laidFilm(beats, { storyBible: { characters, scenes: [] } } as object);
  const { canvas, films, shots } = film;
  const own = canvas.addNode("audio", {
    title: "林夏",
    src: "kelvo-media://media/own.wav",
    status: "ready",
  })!;
  // The user's own recording is wired to both shots. It belongs to 林夏 by its title, which leaves
  // 陈默 as the one whose voice still has to come from the film.
  for (const { id } of shots()) canvas.state.edges.push({ id, from: own.id, to: id });
  // The first order asks nothing. The second announces that the first clip will be listened to,
  // for 陈默's sake, and is sent with two sounds: the user's recording and the voice that was cut.
  const told = [await order(film, shots()[0].id), await order(film, shots()[1].id)];
  expect(told).toEqual(["", expect.stringContaining("会先听一遍")]);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([1, 2]);
});

test("a drama's first clip in which only a passer-by speaks is not listened to, and nobody waits for it", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [first] = layDrama(canvas, 1, 2, 3);
  // Replaces the rest of the line from the first shot on, so 林夏 is still defined in the prompt but
  // only 路人 speaks in the clip.
  first.prompt = first.prompt!.replace(/\[Shot 1\].*/, "[Shot 1] 街口，路人喊 <d>小心车</d>");
  await run(canvas.nodeById(first.parentId) as LongNode);
  // The second clip is ordered first, since it is the first in which one of the film's people can
  // be heard. Waiting for the passer-by's clip would cost time and give no voice.
  expect(films()[0].prompt).toContain("第2句");
  expect(tools.extractVoices.mock.calls).toMatchObject([[{ roles: [{ name: "林夏", lineHint: "第2句" }] }]]);
});

test("a clip that has its people's voices is not listened to for them again", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [clip] = layDrama(canvas, 1, 2, 3);
  await run(canvas.nodeById(clip.parentId) as LongNode);
  // The first clip lends, and the other two are sent with that voice. They contain 林夏 speaking as
  // well, but she has a voice by now, so one call of extractVoices has to do.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1]);
  expect(tools.extractVoices).toHaveBeenCalledOnce();
});

test.each([
  ["林夏", 1, true],
  ["女主", 2, false],
] as const)(
  "the voice that an agent has cut from a clip as %s's is the film's, and nothing waits for another",
  async (label, connected, isTold) => {
    const film = await laidFilm(speaks("甲"));
    const { canvas, films, tools } = film;
    Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 0 }) });
    installOperations(canvas);
    installNodeTools(canvas);
    const [first, ...others] = layDrama(canvas, 1, 2, 3);
    await order(film, first.id);
    // Asks the finished clip who speaks in it and with which words. An agent needs both to cut a
    // voice, and the names have to be those of the film.
    const { data } = canvas.applyTool("canvas_get_node", { id: first.id, with_speakers: true }) as any;
    expect(data.speakers).toEqual([{ name: "林夏", lineHint: "第1句" }]);
    const cut = {
      kind: "audio",
      title: `角色音色 · ${label}`,
      src: "kelvo-media://media/v.wav",
      voice_of: label,
    };
    // Writes the voice as the agent would: voice_of says whose it is, and the reference to the
    // first clip ties it to this film.
    const { node_id } = canvas.applyTool("canvas_write_node", {
      ...cut,
      reference_node_ids: [first.id],
    }) as any;
    // Labelled 林夏, the voice is connected to the second clip only, and the third has to find it by
    // its name. 女主 is nobody in the prompt, so that voice is connected to both by hand.
    for (const { id } of others.slice(0, connected))
      canvas.applyTool("canvas_update_node", { id, append_reference_node_ids: [node_id] });
    for (const { id } of others) {
      // Even for an asker who could cut voices, nothing is left to wait for once the film has one.
      // Without this an agent would be told to cut the same clip again.
      const wish = { id, with_video_input: true, cuts_voices: true };
      expect((canvas.applyTool("canvas_get_node", wish) as any).data.outdated).toBe("");
      await order(film, id);
    }
    // The definition of the person gains locked voice only if the label is that person's name. A
    // voice under 女主 is sent too, but the prompt does not claim that it is 林夏's.
    const told = films().map(({ prompt, refAudios }) => [
      refAudios.length,
      /林夏，短发; locked voice/.test(prompt),
    ]);
    expect(told).toEqual([
      [0, false],
      [1, isTold],
      [1, isTold],
    ]);
    expect(tools.extractVoices).not.toHaveBeenCalled();
  },
);

test("a run goes on in the voice of the shot that was ordered alone, and each further person has one, too", async () => {
  const film = await laidFilm(speaks("甲", "乙", "甲", "乙", "丙"));
  // The third shot is ordered before anything else and so becomes the first with 甲's voice.
  await order(film, film.shots()[2].id);
  await film.run();
  const voices = film
    .films()
    .map(({ prompt }) => `${/画面\d/.exec(prompt)} ${/语气参考（(.)）/.exec(prompt)?.[1] ?? "-"}`);
  // The shot without a voice is the first that was made of its speaker: 画面2 for 甲, 画面1 for 乙 and
  // 画面4 for 丙. 画面0 gets 甲's voice from a later place in the story. 丙 speaks once, so two calls are
  // enough for the whole film.
  expect(voices.sort()).toEqual(["画面0 甲", "画面1 -", "画面2 -", "画面3 乙", "画面4 -"]);
  expect(film.tools.extractVoices).toHaveBeenCalledTimes(2);
});

test.each([
  ["NO_DIALOGUE", [0, 0, 0], "缝合"],
  ["QUOTA_EXHAUSTED", [0], "第 1 段的声音没有听成，后面的分段先不提交：文本额度已用完"],
])(
  "after a first clip that cannot be listened to (%s) a run buys the others: %j",
  async (code, voices, told) => {
    const film = await laidFilm(speaks("甲"));
    const { run, canvas, films, tools, toasts } = film;
    const clips = layDrama(canvas, 1, 2, 3);
    const group = canvas.nodeById(clips[0].parentId) as LongNode;
    // Applies to the next call alone; afterwards the tool answers as usual. A clip without
    // dialogue is an answer that settles the matter, while a used-up quota says nothing about the
    // clip.
    tools.extractVoices.mockResolvedValueOnce({
      ok: false,
      error: { code, message: "文本额度已用完" },
    } as any);
    await run(group);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
    expect(toasts.at(-1)).toContain(told);
    // The first case ends here with its three clips bought. What follows belongs to the quota,
    // where the run stopped after one clip in order not to buy the others in voices of their own.
    if (films().length > 1) return;
    // An error that is thrown has to hold the second clip back just like a refusal that is
    // returned. The run after it finds the tool working, listens, and sends clips 2 and 3 with the
    // voice.
    tools.extractVoices.mockRejectedValueOnce(new Error("断网了"));
    await order(film, clips[1].id);
    expect(films()).toHaveLength(1);
    await run(group);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1]);
  },
);

test("when the voice of somebody new cannot be taken, what would still be sent is not", async () => {
  // 甲 opens a chain in which 乙 speaks twice, and a separate shot of 甲 follows. So 乙's voice is
  // needed only from the third shot on.
  const beats = speaks("甲", "乙", "乙").map(
    (beat, at) => ({ ...beat, transitionType: at ? "continue" : "hard_cut" }) as IdeaBeat,
  );
  const { run, films, tools } = await laidFilm([...beats, ...speaks("甲")], { mode: "hybrid" });
  const listen = tools.extractVoices.getMockImplementation()!;
  // Fails for 乙 alone and passes everybody else to the usual answer, which was fetched before it
  // was replaced.
  tools.extractVoices.mockImplementation(async (request) => {
    if (request.roles.some(({ name }: any) => name === "乙")) throw new Error("断网了");
    return listen(request);
  });
  await run();
  // The first shot and 乙's first one are made. With 乙's voice not to be had, the third is not
  // bought, and the fourth, which does not need it, is not sent either.
  expect(films()).toHaveLength(2);
});

test("a drama's second clip waits for the first, which is still being made; a third is refused meanwhile, unasked", async () => {
  const { canvas, films, toasts } = await laidFilm(speaks("甲"));
  const [third, second, first] = layDrama(canvas, 3, 2, 1);
  const dialogs = () => [...document.querySelectorAll("dialog")].map(({ textContent }) => textContent);
  for (const old of document.querySelectorAll("dialog")) old.remove();
  // Neither order is awaited: the first clip has to be still in the making when the second is
  // asked for. The tenth of a second lets each order get as far as its question.
  for (const clip of [first, second]) {
    void canvas.submitGeneration(clip);
    await vi.advanceTimersByTimeAsync(100);
  }
  // Only the second clip has asked. Its dialog warns that the order exists in the running program
  // alone, since nothing is sent before the first clip has come and was listened to.
  expect(dialogs()).toEqual([expect.stringMatching(/会先等它出片，再听一遍.*退出程序，这一段就不会下单/)]);
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await vi.advanceTimersByTimeAsync(100);
  void canvas.submitGeneration(third);
  await vi.advanceTimersByTimeAsync(100);
  // The number of dialogs stays at one: the third clip is turned away with a message instead of
  // being asked about and queued behind the waiting one.
  expect([dialogs().length, toasts.at(-1)]).toEqual([1, "这条视频还有任务在跑，等它结束再点"]);
  await vi.advanceTimersByTimeAsync(20_000);
  // The refused third leaves no request, and the second was sent with the voice that it had waited
  // for.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
});

test.each([
  [["第1句"], [0, 0, 1]],
  [
    ["第1句", "第2句"],
    [0, 0],
  ],
])(
  "when a run's first speaking clips are refused, none is bought in a voice of its own: %j",
  async (refused, voices) => {
    const { run, canvas, films, fails, toasts } = await laidFilm(speaks("甲"));
    const [clip] = layDrama(canvas, 1, 2, 3);
    // Refuses the clips by their lines. With the first refused, the second takes its place and
    // lends the voice to the third. With both refused, the third is not ordered, since its voice
    // would be a new one.
    fails.video = ({ prompt }) => refused.some((line) => prompt.includes(line)) && new Error("拒收");
    await run(canvas.nodeById(clip.parentId) as LongNode);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
    if (refused.length > 1) expect(toasts.at(-1)).toContain("第 1、2 段都没出片");
  },
);

// The pairs read as clip and the clip that it is made from, counted from 1: 3 from 2 and 4 from 2
// make a fork. In the second case the first clip is silent, so it gives no voice but still has to
// be there before the second.
test.each<[string, Record<number, number>, string[], number[]]>([
  ["in a line", { 2: 1, 3: 2, 4: 3 }, [], [1, 2, 3, 4]],
  ["in a line, the first one silent", { 2: 1, 3: 2, 4: 3 }, ["第1句"], [1, 2, 3, 4]],
  ["to one of them", { 3: 2, 4: 2 }, [], [1, 2, 3, 4]],
])("a run makes clips that are connected %s each with the one before it", async (_, from, silent, order) => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const clips = layDrama(canvas, 1, 2, 3, 4);
  // Takes the speech out of a silent clip but keeps its 第1句 as plain words, because the check
  // below finds the clips by that number.
  for (const clip of clips)
    if (silent.some((line) => clip.prompt!.includes(line)))
      clip.prompt = clip.prompt!.replace(/林夏说 <d>(.*)<\/d>/, "$1，无人说话");
  for (const [to, source] of Object.entries(from))
    canvas.state.edges.push({ id: to, from: clips[source - 1].id, to: clips[Number(to) - 1].id });
  await run(canvas.nodeById(clips[0].parentId) as LongNode);
  // The requests have to come in the order of the connections, and each connected clip brings one
  // video to go on from. Had a clip been sent too early, its list of videos would be empty.
  expect(
    films().map(({ prompt, refVideos }) => [Number(/第(\d)句/.exec(prompt)?.[1]), refVideos.length]),
  ).toEqual(order.map((clip) => [clip, from[clip] ? 1 : 0]));
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test("a run whose clips are made from one that was ordered before waits for it, and hears its voice", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [first, ...others] = layDrama(canvas, 1, 2, 3);
  for (const { id } of others) canvas.state.edges.push({ id, from: first.id, to: id });
  // The first clip is ordered by its card and not awaited, so it is still under way when the run
  // begins.
  void canvas.submitGeneration(first);
  await vi.advanceTimersByTimeAsync(100);
  await run(canvas.nodeById(first.parentId) as LongNode);
  // Three requests, not four: the run does not order the first clip again. The two behind it were
  // sent after it had come, as they bring both its video and its voice.
  expect(films().map(({ refVideos, refAudios }) => [refVideos.length, refAudios.length])).toEqual([
    [0, 0],
    [1, 1],
    [1, 1],
  ]);
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test("the clips that the agent has written run in their order, in the first one's voice, and are stitched", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const clips = layDrama(canvas, 2, 1);
  const group = canvas.nodeById(clips[0].parentId) as LongNode;
  // Opens the dialog that a user sees, only to read what it announces. The run itself is started
  // directly in the next step.
  runLongformGroup(canvas, group);
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain("会听一遍");
  await run(group);
  // Laid as 2 and 1, the clips are made as 1 and 2: 5 + 1 = 6 seconds first, then 5 + 2 = 7. Only
  // the second names the locked voice, since the first is where it comes from.
  expect(
    films().map(({ seconds, prompt }) => [seconds, prompt.includes("短发; locked voice reference: @音1")]),
  ).toEqual([
    [6, false],
    [7, true],
  ]);
  // The stitched order follows segment_index as well. clips[1] comes first, because layDrama
  // returned the second clip first.
  expect(tools.stitch.mock.lastCall![0].clips).toEqual([
    { url: clips[1].src, span: 6 },
    { url: clips[0].src, span: 7 },
  ]);
  expect(canvas.nodeById(group.longform.masterId)).toMatchObject({
    status: "ready",
    src: expect.stringContaining("film.mp4"),
  });
});

// No character is known here, so the words before a line decide. With one speaker at a time the
// voice goes on to the others. Where two people speak in the first shot, it goes on only to the
// shot in which 女孩说 stands again, and 邻居 gets none.
test.each([
  ["to whoever speaks", ["主播举起面霜，对着镜头说「真好用」", "她笑着说「快来」", "「买它」"], [0, 1, 1]],
  [
    "of two only where the same words stand before a line",
    ["老人说「你回来了」女孩说「我想你了」", "女孩说：「走吧」", "邻居说「吃饭了」"],
    [0, 1, 0],
  ],
])("where nobody is known in written shots, a voice goes %s", async (_, texts, voices) => {
  const { run, films, sent } = await laidFilm(
    texts.map((text) => ({ seconds: 8, prompt: `[Shot 1] 院子里。${text}`, line: "台词" })),
  );
  await run();
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
  // Nothing but the three clips was bought: without known people there is neither a portrait nor a
  // sample to pay for.
  expect(sent).toHaveLength(3);
});

test("a shot that is made anew in another length fills that much of its film, once it is there", async () => {
  const { run, canvas, group, shots, tools, settled } = await laidFilm(speaks("甲", "甲", "甲"));
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const call = (name: string, args: Fields) => canvas.applyTool(name, args) as any;
  await run();
  const spans = () => tools.stitch.mock.lastCall![0].clips.map(({ span }: any) => span);
  const { id, src: old } = shots()[1];
  expect(call("canvas_get_node", { id, with_video_input: true }).data).toMatchObject({
    span: 10,
    lengthLock: "",
  });
  // Marks the point to which undo will return further down. Without it the take that is replaced
  // could not be asked for again.
  canvas.pushHistory();
  // The agent has ordered a new take of 6 seconds. The shot plans with 6 at once, but the film
  // still counts 30, since the old take of 10 seconds is what would be stitched now.
  call("canvas_patch_node", { id, status: "queued", task_id: "t2", seconds: 6 });
  expect(canvas.videoPlannedSeconds(shots()[1])).toBe(6);
  // The take that is there keeps its place until the new one has come.
  expect(group.longform.total).toBe(30);
  // A file of the user's own that lands on the card in the meantime does not bring the new length
  // either. Only the ordered take does, which comes in the next step.
  canvas.putMedium(shots()[1], { src: "kelvo-media://media/own.mp4", imported: true });
  expect(group.longform.total).toBe(30);
  call("canvas_patch_node", { id, status: "ready", src: "kelvo-media://media/short.mp4" });
  await settled(stitchLongform(canvas, group));
  // With the new take there, the shot fills 6 seconds and the ones behind it move up: the third
  // runs from 16 to 26 instead of from 20 to 30. The total has to agree in the group and in its
  // plan.
  expect(spans()).toEqual([10, 6, 10]);
  expect(shots().map(({ longform }) => [longform.start, longform.end])).toEqual([
    [0, 10],
    [10, 16],
    [16, 26],
  ]);
  expect(group.longform).toMatchObject({ total: 26, plan: { total: 26 } });
  // Goes back until the first take is on the card again. Its 10 seconds and the film's 30 have to
  // return with it, or the stitched film would be cut to a length that no longer fits.
  while (shots()[1].src !== old) canvas.undo();
  expect(canvas.videoPlannedSeconds(shots()[1])).toBe(10);
  expect(canvas.nodeById(group.id)!.longform).toMatchObject({ total: 30 });

  // Under one reading that runs through the whole film a shot cannot change its length alone, as
  // the words behind it would lose their pictures. The agent is told how to lift this instead of
  // being let through.
  canvas.nodeById(group.id)!.longform!.audioSource = "narration";
  expect(call("canvas_get_node", { id, with_video_input: true }).data.lengthLock).toContain("改成可调");
});

test("a long take keeps its seconds and gets no voice; one that cannot be made is refused unpaid", async () => {
  const storyBible = bibleOf({ 甲: "" });
  // 25, 10 and 25 seconds, each spoken by 甲. The long takes are what matters: the first is sent at
  // its full length but without the sample that the short second one gets.
  const beats = [25, 10, 25].map((seconds, at) => ({ ...speaks("甲", "甲", "甲")[at], seconds }));
  const { run, films, sent, shots, canvas } = await laidFilm(
    beats,
    { storyBible, keyframesFirst: true },
    { modelId: "video-prism" },
  );
  for (const shot of shots()) canvas.ensureGeneration(shot);
  // The third shot is moved to a model that makes at most 15 seconds. Its 25 are refused on the
  // card before anything is sent, so the run has two requests, and the card says why.
  shots()[2].modelId = "video-fast";
  await run();
  expect(films().map(({ seconds, refAudios }) => [seconds, refAudios.length])).toEqual([
    [25, 0],
    [10, 1],
  ]);
  expect(sent.filter(({ voiceDesc }) => voiceDesc === "甲的声音")).toHaveLength(1);
  expect(shots()[2].error).toContain("最多出 15 秒");
});

/**
 * Makes a story from names and looks. Each person gets a description of a voice and a sample line,
 * so a sample can be bought; a test that wants none has to empty both. It is a const, so it may be
 * used inside tests further up, but not in a table that is read before this line.
 */
const bibleOf = (looks: Record<string, string>, ...scenes: string[]) => ({
  structure: "",
  styleBible: "",
  sharedSoundscape: "",
  scenes: scenes.map((name) => ({ id: name, name, description: "" })),
  characters: Object.entries(looks).map(([name, appearance]) => ({
    name,
    appearance,
    voiceDesc: `${name}的声音`,
    sampleLine: "你好",
  })),
});

test("only the shots with the lead get the lead's face; the others are told who is in them", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，灰色风衣。", 乙: "高个男人，蓝色毛衣" });
  const { run, sent, films, shots } = await laidFilm(speaks("甲", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  const second = () => shots()[1];
  // Changed after laying, so the request has to be put together from the card's present words. The
  // look of 乙 must stand before them all the same.
  second().prompt = second().prompt!.replace("画面1", "改过的画面");
  await run();
  const told = (words: string) => sent.filter(({ prompt }) => prompt.includes(words));
  // Requests with a size are pictures: the portrait first, then one first frame per shot. 甲's
  // frame is drawn with the portrait, and 乙's with no picture at all.
  const [look, ...frames] = sent.filter(({ size }) => size);
  expect([look.prompt, ...frames.map(({ refImages }) => refImages.length)]).toEqual([
    expect.stringContaining("Character reference"),
    1,
    0,
  ]);
  // The clip of 甲 is sent with its first frame and the portrait, that of 乙 with its frame alone.
  // His looks are told in words, in exactly his two requests. Hers stand in three: the portrait,
  // her frame and her clip.
  expect(films().map(({ prompt, refImages }) => [refImages.length, /主体形象参考/.test(prompt)])).toEqual([
    [2, true],
    [1, false],
  ]);
  expect(told("乙：高个男人，蓝色毛衣。")).toEqual([frames[1], films()[1]]);
  expect(films()[1].prompt).toContain("乙：高个男人，蓝色毛衣。改过的画面");
  expect(told("甲：短发女人，灰色风衣。")).toHaveLength(3);
});

test("a shot that shows the lead has her face, whether its list, its text or her own line names her", async () => {
  const storyBible = bibleOf({ "林夏（女主，25岁）": "短发女人", 妈妈: "卷发" });
  // Takes the seconds and the list of people from speaks and replaces the picture and the line, so
  // a case can name somebody in just one of the three places.
  const beat = (character: string, prompt: string, line = "") => ({ ...speaks(character)[0], prompt, line });
  const { run, films } = await laidFilm(
    [
      beat("妈妈", "妈妈从背后抱住林夏"),
      beat("林夏（特写）", "她抬头"),
      beat("妈妈（中景）", "林夏的妈妈在厨房", "林夏怎么还不回来？"),
      beat("邻居", "邻居敲门", "旁白：那年林夏离开了小镇。"),
      beat("邻居", "门开了", "邻居：你好。\n林夏：请进。"),
      { ...beat("", "空房间", "林夏（画外音）：我走了。"), characters: [] },
    ],
    { storyBible, keyframesFirst: true },
  );
  await run();
  const shows = (text: string, ...words: string[]) => words.map((word) => text.includes(word));
  // Per shot: has a portrait, tells 林夏's looks, tells 妈妈's. An addition such as （特写） does not hide
  // a name. 林夏的妈妈, a line about her and a narrator's sentence do not show her, nor does 画外音. Her
  // own turn in a dialogue does.
  expect(films().map(({ prompt }) => shows(prompt, "主体形象参考", "短发女人", "卷发"))).toEqual([
    [true, true, true],
    [true, true, false],
    [false, false, true],
    [false, false, false],
    [true, true, false],
    [false, false, false],
  ]);
});

test("who is written into a shot on its card is drawn there, too", async () => {
  const storyBible = bibleOf({ 甲: "短发女人", 乙: "高个男人" });
  const { run, films, shots, frames } = await laidFilm(speaks("甲", "乙", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  // The user writes 甲 into a shot that was planned for 乙. The list of people from the plan is now
  // wrong for it, and the text has to win.
  shots()[1].prompt = shots()[1].prompt!.replace("画面1", "甲从门外走进来");
  await run();
  // The second shot gets the portrait and, as its line follows, the voice of 甲. Its first frame
  // was planned with the old words too and has to be drawn from the new ones, or the clip would
  // start without her.
  expect(films().map(({ prompt }) => prompt.includes("主体形象参考"))).toEqual([true, true, false]);
  expect(films()[1].prompt, "whose line it is now").toContain("角色音色与语气参考（甲）");
  expect(frames()[1].prompt).toContain("甲从门外走进来");
});

test("a segment that is rewritten on its card for another person is ordered with that one's photo", async () => {
  const names = ["林夏", "老周"];
  const references = names.map((name) => ({
    id: name,
    kind: "image" as const,
    name: `${name}.png`,
    src: `kelvo-media://media/${name}`,
  }));
  const wishes = { storyBible: bibleOf({ 林夏: "", 老周: "" }), keyframesFirst: true };
  const film = await laidFilm(speaks("林夏", "老周", "林夏", "老周"), wishes, { references });
  const { run, sent, shots } = film;
  // Shots 3 and 4 trade their people by what is written on the cards. The third is then ordered
  // alone and the fourth by the run, so both ways are covered.
  shots()[2].prompt = shots()[2].prompt!.replace("画面2", "老周拿起木碗");
  shots()[3].prompt = shots()[3].prompt!.replace("画面3", "林夏在喝茶");
  await order(film, shots()[2].id);
  await run();
  // Each text occurs in two requests, the first frame and the clip, hence two lists per shot. Each
  // has to hold the photo of the person who is in the text now, and not the one from the plan
  // beside it.
  const shown = (text: string) =>
    sent
      .filter(({ prompt }) => prompt?.includes(text))
      .map(({ refImages }) => names.filter((name) => JSON.stringify(refImages).includes(name)));
  expect([shown("老周拿起木碗"), shown("林夏在喝茶")]).toEqual([
    [["老周"], ["老周"]],
    [["林夏"], ["林夏"]],
  ]);
});

// A row gives the prompt, its people, a change on the card, whose photos are sent, and words that
// the clip then has to contain. In the fourth row the line may stand on the card in either of two
// forms, so a pattern finds it.
test.each([
  ["小雅端着饺子看雪", "小雅", ["小雅端", "妈妈端"], ["妈妈"], "妈妈端着饺子看雪"],
  ["两人碰杯，妈妈摇头", "小雅、妈妈", ["摇头", "点头"], ["小雅", "妈妈"], "妈妈点头"],
  ["@图2 在揉面，抬头微笑", "妈妈", ["抬头微笑", "小雅抱住她"], ["小雅", "妈妈"], "在揉面，小雅抱住她"],
  [
    "小雅喊：“下雪啦！”",
    "小雅",
    [/「下雪啦！」|dialogue: “下雪啦！”/, "「妈，快看！」"],
    ["小雅"],
    "“妈，快看！”",
  ],
  ["小雅看雪", "小雅", ["画面干净", "妈妈在远处，画面干净"], ["小雅"], "妈妈在远处，画面干净"],
] as const)(
  "%s is changed on its card after another was ordered, and is ordered as it reads now",
  async (prompt, cast, [from, to], seen, told) => {
    const names = ["小雅", "妈妈"];
    const references = names.map((id) => ({
      id,
      kind: "image" as const,
      name: id,
      src: `kelvo-media://media/${id}`,
    }));
    const beats = [
      { ...speaks("妈妈")[0], characters: names },
      { ...speaks("")[0], prompt, line: "下雪啦！", characters: cast.split("、") },
    ];
    const wishes = { storyBible: bibleOf({ 小雅: "", 妈妈: "" }), keyframesFirst: true };
    const film = await laidFilm(beats, wishes, { references });
    const [first, second] = film.shots();
    await order(film, first.id);
    // The first order has also made whatever both shots share. Counting from here leaves just two
    // requests for the second shot, its first frame and its clip.
    const before = film.sent.length;
    second.prompt = second.prompt!.replace(from, to);
    await order(film, second.id);
    const [frame, clip] = film.sent.slice(before);
    const shown = [frame, clip].map(({ refImages }) =>
      names.filter((name) => JSON.stringify(refImages).includes(name)),
    );
    // The frame and the clip have to show the same people. Of a mention that was dropped no loose
    // comma may remain, and the headings of a video prompt have no place in the prompt of a
    // picture.
    expect(shown).toEqual([seen, seen]);
    expect(clip.prompt).toContain(told);
    expect(clip.prompt).not.toMatch(/， 在揉面/);
    expect(frame.prompt).not.toContain("detailed_description");
  },
);

// Titles of the wired pictures, then what each of the three shots shows: 小美, 小刚, and both. A name
// in a title decides, in spite of .png, _特写 or 角色· around it. The director's word in materials
// helps where the title says nothing, and things go to every shot.
test.each([
  ["hers", ["小美"], ["小美", "", "小美"]],
  ["his", ["小刚.png"], ["", "小刚", "小刚"]],
  ["both", ["小美", "小刚"], ["小美", "小刚", "小美、小刚"]],
  ["one without a name", ["IMG_1"], ["小美", "", "小美"]],
  ["in which the director knows them", ["IMG_2"], ["", "小刚", "小刚"], { IMG_2: "小刚" }],
  [
    "hers and one that tells nothing",
    ["香水.png", "小美_特写"],
    ["小美、香水.png", "香水.png", "小美、香水.png"],
    { 小美_特写: "小美" },
  ],
  ["one of a thing", ["产品_白底"], ["小美、产品_白底", "产品_白底", "小美、产品_白底"]],
  ["hers and a thing", ["小美", "产品"], ["小美、产品", "产品", "小美、产品"]],
  ["a thing and hers", ["产品", "角色·小美"], ["小美、产品", "产品", "小美、产品"]],
] as [string, string[], string[], Record<string, string>?][])(
  "a wired portrait goes to the shots of its person: %s",
  async (_, titles, shown, materials) => {
    const pictures = titles.map((title) => ({ id: title, title, src: `kelvo-media://media/${title}.png` }));
    // The first picture is wired as the anchor and the rest as pictures of people, so the rows
    // with a thing in front check that the anchor is not taken for a face merely by its place.
    const [anchorImage, ...characterImages] = pictures;
    const beats = speaks("小美", "小刚", "小刚");
    beats[2].characters = ["小刚", "小美"];
    const wishes = { storyBible: { ...bibleOf({ 小美: "", 小刚: "" }), materials }, keyframesFirst: true };
    const { run, films, sent } = await laidFilm(beats, { ...wishes, anchorImage, characterImages });
    await run();
    const people = ({ prompt }: any) =>
      [...prompt.matchAll(/(?:主体形象参考|产品实物参考|参考图)（(.*?)）/g)].map(([, name]) => name);
    // Both sides are sorted the same way, since only who is shown matters here and not the order.
    // The next check counts the pictures of each first frame; an empty string is filtered out
    // there, so "" means none.
    expect(films().map((film) => people(film).sort().reverse().join("、"))).toEqual(
      shown.map((names: string) => names.split("、").sort().reverse().join("、")),
    );
    const frames = sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
    expect(frames.map(({ refImages }) => refImages.length)).toEqual(
      shown.map((names: string) => names.split("、").filter(Boolean).length),
    );
    expect(films()[1].prompt).not.toContain("主体形象参考（香水");
    // Where both are in one shot, the prompt has to say which picture is whom. Without it two
    // portraits in one request could be swapped.
    if (titles[1] === "小刚") expect(frames[2].prompt).toMatch(/@图1 是小美。 ?@图2 是小刚。/);
  },
);

// Shots without people, with 小林 and with 妈妈. A thing or a place goes to all three, beside 小林's
// drawn portrait in the second. His own photo goes to his shot only, and one of both to their two
// shots. An unknown picture serves the empty shot as a reference and 小林's as a face.
test.each([
  ["保温杯.png", "thing", ["产品实物", "产品实物 主体形象", "产品实物"]],
  ["操场.jpg", "place", ["统一场景空镜", "统一场景空镜 主体形象", "统一场景空镜"]],
  ["IMG_2034.jpg", "小林", ["", "主体形象", ""]],
  ["合影.jpg", "小林、妈妈", ["", "参考图", "参考图"]],
  ["IMG_2034.jpg", "", ["参考图", "主体形象", ""]],
])("%s, of which the director says %j, goes to the shots as what it is", async (title, told, shown) => {
  const picture = { id: "p", title, src: "kelvo-media://media/p.png" };
  const nobody = { seconds: 10, prompt: "空镜", characters: [] };
  const { run, films } = await laidFilm([nobody, ...speaks("小林", "妈妈")], {
    storyBible: { ...bibleOf({ 小林: "短发", 妈妈: "卷发" }), materials: { p: told } },
    keyframesFirst: true,
    characterImages: [picture],
  });
  await run();
  const roles = ({ prompt }: any) =>
    [...prompt.matchAll(/(产品实物|统一场景空镜|主体形象|参考图)(?:参考)?（/g)].map(([, role]) => role);
  expect(films().map((film) => roles(film).sort().join(" "))).toEqual(
    shown.map((names) => names.split(" ").sort().join(" ")),
  );
});

test("no scene is drawn for a film whose place the user's own picture shows", async () => {
  const picture = { id: "p", title: "店.jpg", src: "kelvo-media://media/p.png" };
  const sceneOf = async (told: string) => {
    const storyBible = { ...bibleOf({ 甲: "短发" }, "旧书店"), materials: { p: told } };
    const { canvas } = await laidFilm(speaks("甲"), {
      storyBible,
      keyframesFirst: true,
      characterImages: [picture],
    });
    // Looks for the scene's card instead of running the film. A picture that is a thing leaves the
    // bookshop to be drawn, while one that is the place takes the scene's part, so that the film
    // does not play in two rooms.
    return canvas.state.nodes.some(({ longfilmSceneAnchor }) => longfilmSceneAnchor);
  };
  expect([await sceneOf("thing"), await sceneOf("place")]).toEqual([true, false]);
});

test("a narrator is heard in their own voice, and never seen", async () => {
  const [street, leaving] = speaks("旁白", "旁白");
  // The narrator is listed beside 林夏, so the second shot has both somebody who is only heard and
  // somebody who is seen.
  leaving.characters = ["旁白", "林夏"];
  const { run, films, sent } = await laidFilm([street, leaving, ...speaks("林夏")], {
    storyBible: bibleOf({ 林夏: "短发", 旁白: "" }),
    keyframesFirst: true,
  });
  await run();
  // One portrait is bought, although the story has two characters: 旁白 stands among them for the
  // voice alone.
  expect(sent.filter(({ prompt }) => /Character reference/.test(prompt)).map(({ prompt }) => prompt)).toEqual(
    [expect.stringContaining("林夏：短发")],
  );
  const told = ["主体形象参考", "画外旁白按 <Audio 1> 的音色", "衣物摩擦"];
  // Per shot: a portrait, the narrator's sample, the rustle of clothes. The shot with nothing but
  // narration has no body that could rustle, and the first frame of that shot must not speak of a
  // person either.
  expect(films().map(({ prompt }) => told.map((words) => prompt.includes(words)))).toEqual([
    [false, true, false],
    [true, true, true],
    [true, false, true],
  ]);
  expect(films()[0].prompt).toContain("角色音色与语气参考（旁白）");
  const frames = sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
  expect(frames.map(({ prompt }) => prompt.includes("人物处于动作起始瞬间"))).toEqual([false, true, true]);
});

test.each([
  ["without a picture", [], true],
  ["beside a picture of a thing", ["商品白底图"], true],
  ["whose picture has no name", ["IMG_1"], true],
  ["whose picture bears the name", ["林夏"], false],
  ["whom the director knows on a picture", ["商品白底图", "女主角"], false],
])("a lead %s is described where nobody shows them", async (_, titles, isDescribed) => {
  const characterImages = titles.map((title) => ({
    id: title,
    title,
    src: `kelvo-media://media/${title}.png`,
  }));
  // materials says that a picture called 女主角 shows 林夏. The other titles are either her name, a
  // thing, or nothing that helps.
  const storyBible = { ...bibleOf({ 林夏: "黑色长发" }), materials: { 女主角: "林夏" } };
  const wishes = { storyBible, keyframesFirst: true, characterImages };
  const { run, films, sent } = await laidFilm(speaks("林夏"), wishes);
  await run();
  const frame = sent.find(({ prompt }) => prompt.includes("第 0 帧"));
  // The words about her hair have to be in the frame and in the clip, or in neither. Beside a
  // photo that is known to be hers they are left out, as they could contradict it. She is still
  // shown by one picture in each case.
  expect([frame, films()[0]].map(({ prompt }) => prompt.includes("黑色长发"))).toEqual([
    isDescribed,
    isDescribed,
  ]);
  expect(films()[0].prompt.match(/主体形象参考/g)).toHaveLength(1);
});

test("a film without people draws none, and an empty street has no lead", async () => {
  const nobody = { seconds: 10, prompt: "清晨的山谷", characters: [] };
  const wishes = (looks: Record<string, string>) => ({ storyBible: bibleOf(looks), keyframesFirst: true });
  // hasNobody says that the lack of characters is meant. Just two requests follow, the first frame
  // and the clip, and neither may bring a person in.
  const empty = await laidFilm([nobody], { ...wishes({}), storyBible: { ...bibleOf({}), hasNobody: true } });
  await empty.run();
  expect(empty.sent.map(({ prompt }) => /Character reference|主体形象参考|人物处于/.test(prompt))).toEqual([
    false,
    false,
  ]);
  const street = await laidFilm(
    [nobody, ...speaks("林夏"), { ...nobody, prompt: "林夏走远" }],
    wishes({ 林夏: "" }),
  );
  await street.run();
  // The third shot lists nobody, but its text names 林夏, so it gets her portrait. The empty valley
  // before it gets none, though the film has a lead.
  expect(street.films().map(({ prompt }) => prompt.includes("主体形象参考"))).toEqual([false, true, true]);
  const frames = street.sent.filter(({ size, prompt }) => size && prompt.includes("第 0 帧"));
  expect(frames.map(({ prompt }) => prompt.includes("人物处于动作起始瞬间"))).toEqual([false, true, true]);
});

test("the lead looks as their card says, also in what is drawn beside it", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣", 乙: "高个男人，米色毛衣" });
  const film = await laidFilm(speaks("甲", "乙", "甲"), { storyBible, keyframesFirst: true });
  const { canvas, group, run, sent, shots, settled } = film;
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // Edits the card as a user would and then runs the hook by which the other cards learn of it.
  // Without that call the shots would keep the old words.
  const dress = (from: string, to: string) => {
    card.prompt = card.prompt!.replace(from, to);
    canvas.hooks.changed.run(canvas.state);
  };
  dress("米色毛衣", "红色长裙");
  const { prompt } = shots()[1];
  shots()[2].prompt += "她转身。";
  await run();
  const lead = sent.filter(({ prompt }) => prompt?.includes("短发女人"));
  // Five requests tell of her: the portrait, and a frame and a clip for each of the shots 1 and 3.
  // All have the red dress, also the third shot, whose text was changed by hand. 乙 wears the same
  // words in the plan and must keep his sweater.
  expect(lead.map(({ prompt }) => /短发女人，(....)/.exec(prompt)![1])).toEqual(Array(5).fill("红色长裙"));
  expect(prompt).toContain("高个男人，米色毛衣");
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");

  // The shots are finished by now, so new words on the card alone do not change them. They still
  // describe what their clips show. Only when the portrait is drawn again does the bar call shots
  // 1 and 3 outdated.
  dress("红色长裙", "蓝色衬衫");
  expect(shots()[0].prompt).not.toContain("蓝色衬衫");
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(longformGroupBarMarkup(canvas, group)).toContain("第 1、3 段是旧定妆");
  // What the bar advises.
  for (const node of [film.frames()[0], shots()[0]]) {
    await settled(canvas.submitGeneration(node) as Promise<void>);
    expect(sent.at(-1).prompt).toContain("短发女人，蓝色衬衫");
  }
});

test("what the lead's card shows by another picture, the shots are told by its name", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发女人" }), keyframesFirst: true };
  const { canvas, shots, settled } = await laidFilm(speaks("甲"), wishes);
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const src = "kelvo-media://media/coat.png";
  const coat = canvas.addNode("image", { title: "红风衣", src, status: "ready" })!;
  canvas.state.edges.push({ id: "e", from: coat.id, to: card.id });
  // Puts a reference to the coat's picture into the description. The marker holds the id of a card
  // that is wired to the lead, not to the shot.
  card.prompt = card.prompt!.replace("短发女人", `短发女人，穿${promptMarker(coat.id)}`);
  await settled(canvas.submitGeneration(card) as Promise<void>);
  // The shot is told 红风衣, the title of that picture, in place of the marker, so its text can be
  // understood without the picture.
  expect(shots()[0].prompt).toContain("甲：短发女人，穿红风衣。");
});

test("a photo of the user's own on the lead's card speaks for itself, until they write on the card", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，灰色风衣", 乙: "高个男人" });
  const film = await laidFilm(speaks("甲", "乙"), { storyBible, keyframesFirst: true });
  const { canvas, run, sent, shots, films } = film;
  const card = () => canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const looks = () => shots().map(({ longform }) => longform.looks);
  installImport(canvas);
  const own = { ok: true, kind: "image", mediaUrl: "kelvo-media://media/own.png" };
  // The desktop's import is replaced by one that answers with this picture, whatever file is
  // dropped.
  window.kelvoDesktop!.media.importFiles = async () => ({ ok: true, data: { items: [own] } }) as any;
  await film.settled(
    canvas.importDroppedFiles([{ name: "own.png", path: "/own.png" }], { intoNodeId: card().id }),
  );
  canvas.hooks.changed.run(canvas.state);
  // After the drop the words about 甲 are gone from her shot, because the planned looks no longer
  // describe the photo. 乙 keeps his, since his looks are not on this card.
  const seen = [looks()];
  await run();
  expect(sent.filter(({ prompt }) => prompt.includes("灰色风衣"))).toEqual([]);
  expect(JSON.stringify(films()[0].refImages)).toContain("own.png");
  // Writing on the card makes its words count again: the first shot tells of the red dress, the
  // second is not touched.
  card().prompt = card().prompt!.replace("灰色风衣", "红色长裙");
  canvas.hooks.changed.run(canvas.state);
  seen.push(looks());
  expect(seen).toEqual([
    ["", "乙：高个男人。"],
    ["甲：短发女人，红色长裙。", "乙：高个男人。"],
  ]);
  expect(shots()[0].prompt).toContain("甲：短发女人，红色长裙。");
  expect(shots()[1].prompt).not.toContain("红色长裙");
});

test("who takes back a redrawn lead has the old look in the shots again; one that was being made is told of the new", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣" }, "旧书店");
  const { canvas, run, shots, settled } = await laidFilm(speaks("甲", "甲"), {
    storyBible,
    keyframesFirst: true,
  });
  await run();
  // Looked up at each use, because undo and redo below may put another object in the card's place.
  // The same goes for the shots in looks.
  const card = () => canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  const looks = () => shots().map(({ prompt }) => /短发女人，(....)/.exec(prompt!)![1]);
  // As in a project of an older version.
  delete card().longfilmTold;
  card().prompt = card().prompt!.replace("米色毛衣", "红色长裙");
  // The hook runs twice, as any change on the canvas triggers it. The second pass must not take
  // the words that the first one saw for something new.
  for (const _ of ["typed", "moved"]) canvas.hooks.changed.run(canvas.state);
  const seen = [looks()];
  // Its order has left with the old picture.
  shots()[1].status = "queued";
  await settled(canvas.submitGeneration(card()) as Promise<void>);
  canvas.hooks.changed.run(canvas.state);
  // The second shot was already under way when the portrait changed. It has to note the same
  // picture as the first, or only one of the two would follow an undo.
  expect(shots()[1].longform.leadSrc).toBe(shots()[0].longform.leadSrc);
  seen.push(looks());
  // Both are called without the canvas in front of them, so they must not depend on this. Each
  // step changes the looks of both shots together: beige again after undo, red after redo.
  for (const press of [canvas.undo, canvas.redo]) {
    press();
    seen.push(looks());
  }
  expect(seen).toEqual(["米色毛衣", "红色长裙", "米色毛衣", "红色长裙"].map((look) => [look, look]));
});

test("a picture that the agent draws under a card's title stands on that card, and the film says so", async () => {
  const storyBible = bibleOf({ 甲: "短发女人，米色毛衣" }, "旧书店");
  const film = await laidFilm(speaks("甲"), { storyBible, keyframesFirst: true });
  const { canvas, run, shots, lay } = film;
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installOperations(canvas);
  installNodeTools(canvas);
  await run();
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // The agent does not name a card, only the title. Its prompt is the card's own with another
  // colour, so that the film can take over the changed words.
  const draw = (colour: string, references: string[] = []) =>
    canvas.applyTool("canvas_write_node", {
      kind: "image",
      title: card.title,
      prompt: card.prompt!.replace(/..毛衣/, `${colour}毛衣`),
      src: `kelvo-media://media/${colour}.png`,
      reference_node_ids: references,
    }) as any;
  // The picture lands on the card that has this title instead of beside it, and the shot tells of
  // the red sweater at once.
  expect(draw("红色").node_id).toBe(card.id);
  expect([card.status, shots()[0].prompt]).toEqual(["ready", expect.stringContaining("短发女人，红色毛衣")]);
  const { id } = shots()[0];
  // The three states through which an agent's order goes. At its end the shot has to remember
  // which portrait it was made with, as it would after an order from its card.
  for (const news of [
    { status: "generating", awaitingTask: true },
    { status: "queued", remoteTaskId: "t2", awaitingTask: false },
    { status: "ready" },
  ])
    canvas.applyTool("canvas_patch_node", { id, ...news });
  expect(shots()[0].longform.leadSrc).toBe(card.src);

  // One undo takes back the card's words and those in the shot. If only one of them returned, the
  // film would describe a lead whom no picture shows.
  canvas.undo();
  expect([canvas.nodeById(card.id)!.prompt, shots()[0].prompt]).toEqual(
    Array(2).fill(expect.stringContaining("米色毛衣")),
  );

  const [{ id: shot }, frame] = [shots()[0], film.frames()[0]];
  // As the batch of first frames lays it.
  const copy = { id: `lf-frame-${frame.id}`, kind: "image", name: frame.title, src: frame.src };
  // The shot holds a copy of its first frame, not a link. When a new picture is written under the
  // frame's title, the copy has to change too, or the clip would still begin with the old one.
  canvas.nodeById(shot)!.references = [copy as any];
  const src = "kelvo-media://media/frame-new.png";
  canvas.applyTool("canvas_write_node", { kind: "image", title: frame.title, src });
  expect(canvas.nodeById(shot)!.references).toMatchObject([{ src }]);

  // Who drops a picture on the card wants that one, and no other beside it.
  installImport(canvas);
  const own = { ok: true, kind: "image", mediaUrl: "kelvo-media://media/own.png" };
  window.kelvoDesktop!.media.importFiles = async () => ({ ok: true, data: { items: [own] } }) as any;
  const drop = [{ name: "own.png", path: "/own.png" }];
  // Dropping a file on the frame replaces the picture in the shot's copy as well. The list has one
  // entry afterwards, so the old frame does not go along beside the new one, and the card keeps
  // its title.
  await film.settled(canvas.importDroppedFiles(drop, { intoNodeId: frame.id }));
  expect(canvas.nodeById(shot)!.references).toMatchObject([{ src: own.mediaUrl }]);
  expect(canvas.nodeById(frame.id)).toMatchObject({ title: frame.title, imported: true });

  // Of two films only a reference tells which is meant.
  const other = canvas.addNode("video", { prompt: "另一条" })!;
  // A second film has a card of the same title. Now the title alone fits two cards, so the picture
  // gets a card of its own; with the id of the card as a reference it goes where it is meant to.
  await lay(speaks("甲"), { storyBible, keyframesFirst: true, node: other });
  expect(draw("蓝色").node_id).not.toBe(card.id);
  expect(draw("绿色", [card.id]).node_id).toBe(card.id);
});

const TALK = "小美：你怎么才来？小刚：路上堵车了。";

test.each([
  ["segments", [/小美按 <Audio 1> .*：「你怎么才来？」。小刚按 <Audio 2> .*：「路上堵车了。」/, []]],
  ["narration", [/不抢画外音节奏/, ["你怎么才来？\n路上堵车了。\n台词1"]]],
] as const)(
  "each of two speakers says their own part, and nobody says the names: %s",
  async (audioSource, [cue, read]) => {
    const beats = speaks("小美", "小美", "小美");
    // Two people share the first shot and its line, and the third says by 无台词 that nobody speaks.
    // These words must not be spoken or read.
    Object.assign(beats[0], { line: TALK, characters: ["小美", "小刚"] });
    beats[2].line = "无台词";
    const storyBible = bibleOf({ 小美: "", 小刚: "" });
    const { run, films, sent } = await laidFilm(beats, { storyBible, audioSource });
    await run();
    expect(films()[0].prompt).toMatch(cue);
    expect(films()[2].prompt).not.toContain("无台词");
    // Keeps the requests for sound and leaves out the samples, which all say 你好. In the first case
    // nothing remains, since the people speak in their clips. In the second one reading remains,
    // without names and without 无台词.
    expect(sent.flatMap(({ format, prompt }) => (format && prompt !== "你好" ? [prompt] : []))).toEqual(read);
  },
);

test.each([
  ["of both", ["小美的声音", "小刚的声音"], ["小美的声音", "小刚的声音", "小刚的声音"], 0],
  ["of her alone", ["小美的声音.mp3"], ["小美的声音", "小刚", "小刚"], 1],
  ["for all", ["录音 3"], ["录音 3", "录音 3", "录音 3"], 0],
  ["that is music", ["钢琴曲"], ["小美", "小刚", "小刚"], 2, "music"],
  ["that the director knows for his", ["录音 3"], ["小美", "小刚", "小刚"], 1, "小刚"],
] as [string, string[], string[], number, string?][])(
  "a voice that the user has wired: %s",
  async (_, titles, speakers, samples, told) => {
    const beats = speaks("小美", "小刚", "小刚");
    beats[2].characters = ["小刚", "小美"];
    for (const beat of beats.slice(1)) beat.transitionType = "continue";
    // Laid without beats, for the canvas and its tools alone. The film that counts gets its own
    // node below, so that the sounds can be wired before it is planned.
    const film = await laidFilm([], {}, {});
    const { canvas, lay, films, run, sent, tools } = film;
    const node = canvas.addNode("video", { prompt: "重逢" })!;
    const materials: Record<string, string> = {};
    for (const title of titles) {
      const sound = canvas.addNode("audio", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
      // The director's word is kept by the id of the card, which is known only once the card
      // exists. Without a word the title has to tell whose voice it is.
      if (told) materials[sound.id] = told;
      canvas.state.edges.push({ id: title, from: sound.id, to: node.id });
    }
    const storyBible = { ...bibleOf({ 小美: "", 小刚: "" }), materials };
    const group = await lay(beats, { node, storyBible, mode: "chain" });
    await run(group);
    // Finds the number of the sample with which the person speaks, then the name under which that
    // number is listed. Without a number the second pattern matches nothing, and the voice counts
    // as undefined.
    const heard = films().map(({ prompt }) => {
      const [, number] = /人物按 <Audio (\d)>/.exec(prompt) ?? [];
      return new RegExp(`<Audio ${number}>：.*（(.*?)）`).exec(prompt)?.[1].replace(".mp3", "");
    });
    expect(heard).toEqual(speakers.map((name) => name.replace("的声音", "")));
    // Samples are bought only for those whom no wired voice covers: none where one voice serves
    // all, one where it is hers or his, and two where the sound is music. Cutting voices out of
    // clips is not needed in any of these cases.
    expect([sent.filter(({ voiceDesc }) => voiceDesc).length, tools.extractVoices.mock.calls.length]).toEqual(
      [samples, 0],
    );
  },
);

/** Presses 生成 on a card, and agrees to what is asked. */
async function order({ canvas, settled }: Awaited<ReturnType<typeof laidFilm>>, id: string) {
  // Old dialogs go first, so the one that is found afterwards was opened by this order. The caller
  // gets its text, or an empty string if nothing was asked.
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.submitGeneration(canvas.nodeById(id)!) as Promise<void>);
  const dialog = document.querySelector("dialog");
  dialog?.querySelector<HTMLElement>(".primary")?.click();
  // What the click starts is not awaited by anybody, so time is given for pictures, sounds and
  // clips one after another.
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  return dialog?.textContent ?? "";
}

test("a shot that is ordered alone before the run is made as the run would make it", async () => {
  const beats = speaks("甲", "甲", "甲").map((beat, at) => ({
    ...beat,
    transitionType: at === 1 ? ("continue" as const) : ("hard_cut" as const),
  }));
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(beats, { storyBible, keyframesFirst: true, mode: "hybrid" });
  const { sent, films, shots, frames, run, canvas, group } = film;
  // Writes the requests as a row of signs in their order: 图 for a picture, 片 for a clip, 声 for a
  // sound. This shows what was bought and what had to come before it.
  const kinds = () => sent.map(({ size, seconds }) => (size ? "图" : seconds ? "片" : "声")).join("");
  expect(await order(film, frames()[2].id)).toContain("「定妆参考」「场景空镜」");
  // The frame of the third shot needs the portrait and the scene. Both are made first, and the
  // frame, as the third picture, is sent with the two.
  expect([kinds(), sent[2].refImages.length]).toEqual(["图图图", 2]);
  // The second goes on from the first, which is made with it.
  const told = await order(film, shots()[1].id);
  expect(told).toMatch(/「第 1 段起点帧」、角色音色、第 1 段还没有生成.*1 张图片/);
  // For the second shot four things follow: the first shot's frame, the voice, the first clip and
  // then its own. Of pictures one is bought, as the portrait and the scene are there already.
  expect(kinds()).toBe("图图图图声片片");
  const had = ({ refImages, refVideos, refAudios }: any) => [
    refImages.length,
    refVideos.length,
    refAudios.length,
  ];
  // Pictures, videos and sounds of the two clips. Both have the frame, the portrait and the scene;
  // the second also has the end of the first to go on from.
  expect(films().map(had)).toEqual([
    [3, 0, 1],
    [3, 1, 1],
  ]);
  expect(await order(film, shots()[2].id)).toBe("");
  expect(had(films()[2])).toEqual([3, 0, 1]);
  const prompts = films().map(({ prompt }) => prompt);
  expect(prompts.every((prompt) => prompt.includes("subject_definitions"))).toBe(true);
  await run();
  // Nothing was left for the run to order: the third clip was already made by its own card, and
  // the run leaves all the requests as they were.
  expect(kinds()).toBe("图图图图声片片片");
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");
  // What the user takes off a card stays off.
  const card = shots()[2];
  // Taking the picture of the scene off the card is the user's wish. The next order has two
  // pictures instead of three and must not fetch the scene again.
  card.references = card.references.filter(({ name }) => name !== "场景空镜");
  await order(film, card.id);
  expect(had(films()[3])).toEqual([2, 0, 1]);
});

test("a shot is not bought when the one that it goes on from, which is made for it, fails", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { mode: "chain", audioSource: "original" });
  const { fails, films, shots, toasts } = film;
  fails.video = () => ({ message: "画面违规" });
  expect(await order(film, shots()[1].id)).toContain("第 1 段还没有生成");
  // One request, the failed first shot. The second was agreed to but not sent, for it would have
  // had no clip to go on from.
  expect([films().length, toasts.at(-1)]).toEqual([1, expect.stringContaining("第 2 段要等第 1 段出片后")]);
});

test.each([
  ["from an idea", { keyframesFirst: true }],
  ["that goes on from shot to shot", { keyframesFirst: true, mode: "chain" }],
  ["that follows a reference", { source: "ref", mode: "ref", audioSource: "original" }],
] as [string, Partial<PlannedFilm>][])(
  "a film %s has the same orders from its cards as from its run",
  async (_, wishes) => {
    const info = { duration: 20, width: 360, height: 640, hasAudio: true };
    const reference = wishes.source && { url: "kelvo-media://media/ref.mp4", info };
    const storyBible = wishes.source ? undefined : bibleOf({ 甲: "短发" }, "旧书店");
    const ordered = [];
    for (const isRun of [true, false]) {
      // Each round starts on a canvas of its own, so what the run has made cannot help the orders
      // from the cards.
      const film = await laidFilm(speaks("甲", "甲"), {
        ...wishes,
        storyBible,
        reference,
      } as Partial<PlannedFilm>);
      if (isRun) await film.run();
      else for (const { id } of film.shots()) await order(film, id);
      // Compares the words and the numbers of references, not their addresses: files are named by
      // a counter, and both ways need not make them in the same order.
      const had = ({ prompt, refImages, refVideos, refAudios }: any) => [
        prompt,
        refImages.length,
        refVideos.length,
        refAudios.length,
      ];
      ordered.push(film.films().map(had));
    }
    expect(ordered[1]).toEqual(ordered[0]);
  },
);

test("first frames that are drawn in a batch before the run show the lead that it will have", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const film = await laidFilm(speaks("甲", "甲"), { storyBible, keyframesFirst: true });
  const { canvas, group, sent, settled, run } = film;
  openBatchFrameDialog(canvas, group);
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  expect(dialog.textContent).toContain("「定妆参考」还没有图，会先生成。预计使用 1 张图片");
  dialog.querySelector<HTMLElement>(".primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 20_000)));
  await run();
  const drawn = sent.filter(({ size }) => size).map(({ refImages }) => refImages?.length ?? 0);
  // Three pictures in all: the portrait without a reference and the two frames with it. The run
  // adds no fourth, and the frames count as showing the present lead.
  expect([drawn, longformGroupBarMarkup(canvas, group).includes("旧定妆")]).toEqual([[0, 1, 1], false]);
});

test("the batch of first frames shows a picture by its slot, and orders it", async () => {
  const film = await laidFilm(speaks("甲"), { storyBible: bibleOf({ 甲: "短发" }), keyframesFirst: true });
  const { canvas, group, frames, sent, settled, run } = film;
  await run();
  const [lead] = canvas.connectedNodes(frames()[0]);
  // The prompt on the frame points to the portrait by its card's id, which no user could read.
  frames()[0].prompt = `@<ref:${lead.id}> 站在雨里`;
  openBatchFrameDialog(canvas, group);
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  expect(dialog.querySelector<HTMLInputElement>("[data-frame-text]")!.value).toBe("@图1 站在雨里");
  dialog.querySelector<HTMLElement>(".primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // The dialog shows the slot 图1, and so does the order, but the card keeps the id. Had the dialog
  // written its own text back, the prompt would point to whatever picture came first later on.
  expect([frames()[0].prompt, sent.at(-1).prompt]).toEqual([`@<ref:${lead.id}> 站在雨里`, "@图1 站在雨里"]);
});

test("an agent is told what a shot lacks, and then orders what its card would", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const film = await laidFilm(speaks("甲", "甲"), { storyBible, keyframesFirst: true, mode: "chain" });
  const { canvas, shots, frames, films } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const [first, second] = shots().map(({ id }) => id);
  // Reads what would be sent for a shot, and in outdated what it lacks. The agent places the order
  // itself, so this answer has to be as complete as an order from the card.
  const read = (id: string): any => canvas.applyTool("canvas_get_node", { id, with_video_input: true });
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "甲擦着窗户");
  expect(read(first).data.outdated).toContain("「定妆参考」「第 1 段起点帧」还没有图");
  // Reading the shot has also brought its changed words to the first frame. The agent draws that
  // frame next and would otherwise draw the old scene.
  expect(frames()[0].prompt).toContain("甲擦着窗户");
  await order(film, frames()[0].id);
  expect(read(second).data.outdated).toContain("先提交第 1 段");
  const { outdated, videoInput } = read(first).data;
  await order(film, first);
  // Once the frame is there, nothing holds the first shot back, and the pictures that were told
  // before the order equal those that the card then sends.
  expect([outdated, videoInput.refImages]).toEqual(["", films()[0].refImages]);
  const { data } = await read(second);
  await order(film, second);
  // The answer was taken before the second shot was ordered. It already has the finished prompt
  // and the tail of the first clip, so the agent's order would equal that of the card.
  expect(data.videoInput).toMatchObject({ prompt: films()[1].prompt, refVideos: films()[1].refVideos });
  expect(films()[1].refVideos).toHaveLength(1);
});

test("an agent draws the lead before a first frame, and may draw everything else", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(speaks("甲"), { storyBible, keyframesFirst: true });
  const { canvas, frames, settled, lay } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  // Asks by title, before a card is drawn, whether something has to be drawn first.
  const lacks = (title: string, references: string[] = []) =>
    (canvas.applyTool("canvas_get_node", { card_titled: title, reference_node_ids: references }) as any).data
      .outdated;
  const [frame] = frames();
  const titles = [frame.title, "定妆参考", "场景空镜", `${frame.title} 2`, "海边"];
  // Only the first frame waits for the portrait. The portrait itself, the scene, a title that is
  // merely similar and one that nobody knows are free.
  expect(titles.map((title) => lacks(title))).toEqual([
    expect.stringContaining("「定妆参考」还没有图"),
    ...["", "", "", ""],
  ]);
  // Of two films only a reference tells which is meant.
  await lay(speaks("甲"), { storyBible, keyframesFirst: true, node: canvas.addNode("video", {})! });
  // With a second film on the canvas the title fits two frames, and the question has no clear
  // object any more. The reference to the frame makes it clear again.
  expect([lacks(frame.title), lacks(frame.title, [frame.id])]).toEqual([
    "",
    expect.stringContaining("「定妆参考」还没有图"),
  ]);
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  await settled(canvas.submitGeneration(lead) as Promise<void>);
  // It can do without its scene.
  expect(lacks(frame.title, [frame.id])).toBe("");
});

test("a shot that an agent orders has the samples that its film has, and buys none", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { storyBible: bibleOf({ 甲: "短发" }) });
  const { canvas, sent, shots } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const voices = () => {
    const asked = { id: shots()[1].id, with_video_input: true };
    const { data } = canvas.applyTool("canvas_get_node", asked) as any;
    return [data.outdated, data.videoInput.refAudios.length];
  };
  // Before anything is made the shot may go, though without a voice, and the question has not
  // bought one.
  expect([voices(), sent.length]).toEqual([["", 0], 0]);
  await order(film, shots()[0].id);
  const { length } = sent;
  // The first shot's order has brought the film's sample. The second is now told of it, and sent
  // has not grown by asking.
  expect([voices(), sent.length]).toEqual([["", 1], length]);
});

test("a clip that was made without the lead's picture is told of as one with an old lead", async () => {
  const { canvas, group, run, shots, settled } = await laidFilm(speaks("甲", "甲"), {
    storyBible: bibleOf({ 甲: "短发" }),
    keyframesFirst: true,
  });
  // isPrepared sends the shot as it stands, without first making what it lacks. So the first clip
  // is bought before there is a portrait.
  await settled(canvas.submitGeneration(shots()[0], { isPrepared: true }) as Promise<void>);
  await run();
  // The run then draws the portrait for the second shot. The first clip has none noted, which
  // counts as another one than the present, and so the bar names it alone.
  expect(longformGroupBarMarkup(canvas, group)).toContain("第 1 段是旧定妆");
});

test("a film that is shot anew from a source says which segments show an earlier person", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true, audioSource: "original" });
  const { canvas, group, run, settled } = film;
  // Without its kind the group is treated as a film that is shot anew from a source.
  group.longform.kind = undefined;
  await run();
  expect(longformGroupBarMarkup(canvas, group)).not.toContain("旧定妆");
  const card = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  await settled(canvas.submitGeneration(card) as Promise<void>);
  // A new portrait makes both clips outdated, and the bar says so twice: once with the reason and
  // once in its list.
  expect(longformGroupBarMarkup(canvas, group)).toMatch(
    /角色参考换过了，第 1、2 段的成片[\s\S]*第 1、2 段是旧定妆/,
  );
});

test("the shot that lent its film the voices has them, too, when it is made anew", async () => {
  const film = await laidFilm(speaks("甲", "甲"));
  const { run, shots, films, canvas } = film;
  await run();
  for (const { id } of shots()) await order(film, id);
  // Two clips from the run and two made anew. The first had no voice when it lent it; its second
  // take has one, the same file as the second shot.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1, 1]);
  expect(films()[2].refAudios).toEqual(films()[3].refAudios);
  const [voice] = canvas.state.nodes.filter((node) => node.longfilmVoiceAnchor);
  // No connection is drawn from the voice to the shot from which it was cut, as the two would then
  // depend on each other on the canvas.
  expect(canvas.state.edges.filter(({ from, to }) => from === voice.id && to === shots()[0].id)).toEqual([]);
});

test("a film plays where the card of its scene says, before its shots are made and after", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "旧书店");
  const film = await laidFilm(speaks("甲", ""), { storyBible, keyframesFirst: true });
  const { canvas, run, sent, shots, settled } = film;
  const card = canvas.state.nodes.find(({ longfilmSceneAnchor }) => longfilmSceneAnchor)!;
  // Changes the place in the card's own text and lets the other cards hear of it, like dress does
  // for a lead.
  const move = (from: string, to: string) => {
    card.prompt = card.prompt!.replace(from, to);
    canvas.hooks.changed.run(canvas.state);
  };
  const placesSince = (count: number) =>
    sent.slice(count).map(({ prompt }) => /以场景空镜为准：(.*?)。/.exec(prompt)?.[1]);
  // The second name contains the first. If the old place were merely replaced in the shots' text,
  // 海边咖啡馆 could end up in it twice or cut short.
  move("旧书店", "海边");
  move("海边", "海边咖啡馆");
  await run();
  const orders = sent.filter(({ prompt }) => /画面\d/.test(prompt));
  // Splitting at a word that occurs once gives two parts. So each of the four orders, two frames
  // and two clips, names the new place exactly once.
  expect(orders.map(({ prompt }) => prompt.split("海边咖啡馆").length)).toEqual(Array(4).fill(2));

  const { length } = sent;
  move("海边咖啡馆", "山顶");
  for (const node of [card, film.frames()[1], ...shots()])
    await settled(canvas.submitGeneration(node) as Promise<void>);
  // The order of the scene's own card has no such sentence, hence undefined. The frame and the two
  // clips ordered after it name the new place, though they had been made with the old one.
  expect(placesSince(length)).toEqual([undefined, "山顶", "山顶", "山顶"]);
  expect(JSON.stringify(sent.at(-1).refImages)).toContain(card.src);

  // The text now has two lines, the second about what is not to be seen. Only the place itself
  // goes into the shots, as 没有人物 would forbid the people in them.
  card.prompt = "海边，黄昏的光。\n画面里没有人物，没有任何文字。";
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(shots()[0].prompt).toContain("以场景空镜为准：海边，黄昏的光。后面");

  // Back at the planned place there is nothing to correct, and the sentence has to go instead of
  // staying with its last value.
  card.prompt = "旧书店";
  await settled(canvas.submitGeneration(card) as Promise<void>);
  expect(shots()[0].prompt).not.toContain("以场景空镜为准");
});

test("music on one card is nobody's voice, and what the user's own clip says is not taken for wind", async () => {
  const beats = speaks("甲", "甲", "甲");
  beats[0].line = "";
  const film = await laidFilm(beats, { storyBible: bibleOf({ 甲: "" }) });
  const { canvas, group, run, films, shots, tools } = film;
  const src = "kelvo-media://media/own.mp4";
  // The first shot has no line in the plan and now shows the user's own clip. The run must not
  // order it, and it remains in the stitched film.
  canvas.putMedium(shots()[0], { src, imported: true, status: "ready" });
  const music = canvas.addNode("audio", {
    title: "轻快配乐",
    src: "kelvo-media://media/m.mp3",
    status: "ready",
  })!;
  canvas.state.edges.push({ id: "e", from: music.id, to: shots()[1].id });
  // The director knows the connected sound as music. Wired to a shot with a speaker it would
  // otherwise look like a voice for that shot.
  group.longform.storyBible!.materials = { [music.id]: "music" };
  await run();
  const voice = ({ prompt }: any) => {
    const [, number] = /人物按 <Audio (\d)>/.exec(prompt) ?? [];
    return new RegExp(`<Audio ${number}>：.*（(.*?)）`).exec(prompt)?.[1];
  };
  // Both ordered shots speak with 甲's sample, also the one that has the music beside it. Shot 1 is
  // not among the requests, as there is a clip on it.
  expect(films().map(voice)).toEqual(["甲", "甲"]);
  expect(tools.stitch.mock.lastCall![0].clips[0]).toEqual({ url: src, span: 10 });
});

test("a run names the price of all that it buys", async () => {
  const storyBible = bibleOf({ 甲: "短发", 乙: "高个" });
  const { canvas, group, run, sent } = await laidFilm(speaks("甲", "乙"), {
    storyBible,
    keyframesFirst: true,
  });
  runLongformGroup(canvas, group);
  const text = [...document.querySelectorAll("dialog")].at(-1)!.textContent!;
  // Reads the numbers of pictures, sounds and seconds out of the dialog, in the order in which it
  // lists them.
  const counts = [...text.matchAll(/(\d+) (张图片|段配音|秒视频)/g)].map(([, count]) => Number(count));
  await run();
  const bought = (field: string) => sent.filter((request) => field in request);
  const films = bought("seconds").map(({ seconds }) => seconds);
  // Compares the promise with what the run then really orders. The seconds are added up over both
  // shots, and the samples are counted by voiceDesc.
  expect(counts).toEqual([bought("size").length, bought("voiceDesc").length, films[0] + films[1]]);
});

test.each([
  [19, true],
  [20, false],
  [null, false],
])("with %j seconds left, a run of 20 seconds warns: %j", async (left, warns) => {
  const { canvas, group } = await laidFilm(speaks("甲", "乙"));
  Object.assign(canvas.bridge!.mirabo, { quota: async () => ({ quota: { videoSeconds: { left } } }) });
  runLongformGroup(canvas, group);
  // The quota is asked without holding the dialog up. Moving the clock by nothing lets that answer
  // come in before the text is read.
  await vi.advanceTimersByTimeAsync(0);
  const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
  // 19 of 20 seconds are too few, exactly 20 are enough, and null means that the number is not
  // known, of which nothing is said.
  expect(dialog.textContent!.includes("视频额度只剩 19 秒")).toBe(warns);
});

test("nobody waits for a first shot that can lend them no voice", async () => {
  // Takes of 25 seconds, which are sent without a voice. So the second shot has nothing to gain
  // from waiting for the first.
  const beats = speaks("甲", "甲").map((beat) => ({ ...beat, seconds: 25 }));
  const { run, films, fails } = await laidFilm(
    beats,
    { anchorImage: { id: "p", src: "kelvo-media://media/p.png" } },
    { modelId: "video-prism", videoTier: "768p" },
  );
  const sentWhenAsked: number[] = [];
  // Notes at each poll how many clips were ordered by then. The void keeps the result undefined,
  // so the poll itself succeeds.
  fails.task = () => void sentWhenAsked.push(films().length);
  await run();
  // Already at the first poll both orders are out. Had the second waited for the first, the list
  // would begin with 1.
  expect(sentWhenAsked).toEqual([2, 2]);
});

test("a run sends the user's correction, fetches a paid frame, and draws none for a finished shot", async () => {
  const { run, films, sent, shots, frames } = await laidFilm(speaks("甲", "甲"), {
    keyframesFirst: true,
    audioSource: "original",
  });
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "改过的画面");
  // This frame was paid for, but its picture has not arrived. It has a ticket by which it can be
  // fetched, so it must not be drawn a second time.
  Object.assign(frames()[0], { status: "error", recoveryId: "ticket" });
  // The second shot has its clip. Its first frame is empty, but nobody needs it any more.
  Object.assign(shots()[1], { status: "ready", src: "kelvo-media://media/own.mp4" });
  await run();
  // Two requests in all: the portrait, and the first shot with the corrected words. The first
  // frame is not among them, as recovering a picture is no new order; the clip is sent with
  // fetched.png.
  expect(sent.map(({ prompt }) => /Character reference|改过的画面|画面\d/.exec(prompt)?.[0])).toEqual([
    "Character reference",
    "改过的画面",
  ]);
  expect(films()[0].refImages[0]).toContain("fetched.png");
});

test("a film that has noted only the hash of its prompts sends a correction, too, and compiles the others", async () => {
  const { canvas, run, films, shots } = await laidFilm(speaks("甲", "甲"));
  for (const { longform, prompt = "" } of shots()) {
    // Puts the shots into the state of a project that has kept the hash of its written prompt
    // instead of the text. With it one can tell that a prompt was changed, but not what it was
    // before.
    longform.writtenHash = shortHash(prompt);
    delete longform.written;
  }
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "改过的画面");
  // Runs what happens when a project is opened. The first prompt no longer fits its hash and is
  // sent as the user's own; the second does fit.
  canvas.hooks.opening.run(canvas.state.nodes);
  await run();
  const told = films().map(({ prompt }) => /Spoken dialogue|改过的画面|画面1/.exec(prompt)?.[0]);
  expect(told).toEqual(["改过的画面", "画面1"]);
});

// The last column says whether the clip speaks the planned line and how often it is read out.
// Removing or replacing the line on the card silences it. Under a narration a change of the
// picture leaves the reading alone, and the clip does not say the line as well.
test.each([
  ["segments", (prompt: string) => prompt.replace(/Spoken dialogue.*?”/, ""), [false, 0]],
  ["segments", () => "她笑着说：“真香！”", [false, 0]],
  ["narration", (prompt: string) => prompt.replace("画面0", "她笑了"), [false, 1]],
] as const)(
  "a planned line is spoken once, and not when the card no longer says it: %s",
  async (audioSource, change, said) => {
    const { run, films, sent, shots } = await laidFilm(speaks("甲", "甲"), { audioSource });
    shots()[0].prompt = change(shots()[0].prompt!);
    await run();
    const isRead = sent.filter(({ prompt, format }) => format && prompt.includes("台词0")).length;
    expect([films()[0].prompt.includes("台词0"), isRead]).toEqual(said);
  },
);

test("without a key or the lead's picture no shot is bought", async () => {
  const { run, films, fails, toasts } = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true });
  // The portrait is refused, and as each shot would be sent without its lead, the run ends before
  // the first clip.
  fails.image = () => ({ code: "BAD_REQUEST", status: 400, message: "拒收" });
  await run();
  expect(toasts.at(-1)).toBe("定妆参考图没出图");
  // Without a key the run has to stop even earlier. The list of clips is still empty after both
  // runs.
  Object.assign(window.kelvoDesktop!.mirabo, { config: async () => ({ hasKey: false }) });
  await run();
  expect([toasts.at(-1), films()]).toEqual([expect.stringContaining("长片要先能出图"), []]);
});

test("a clip that is late is waited for by the next run, and not bought again; one that failed is", async () => {
  const { run, films, fails, shots, toasts, tools } = await laidFilm(speaks("甲", "甲"), {
    audioSource: "original",
  });
  // The clip was made, but its file cannot be fetched yet. The cards say that it need not be made
  // again, and the next run only asks for the same two tasks.
  fails.task = () => ({ message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" });
  await run();
  expect(shots().map(({ error }) => error)).toEqual(Array(2).fill(expect.stringContaining("不用重新生成")));
  await run();
  expect([films().length, toasts.at(-1)]).toEqual([2, expect.stringContaining("2 段没出片")]);
  // The second shot is changed while its clip is late. That clip would show the old words, so this
  // one is ordered anew; the first is merely fetched. That makes three requests and the first
  // complete film.
  shots()[1].prompt = shots()[1].prompt!.replace("画面1", "窗外下雨");
  fails.task = () => undefined;
  await run();
  expect([films().length, tools.stitch.mock.calls.length]).toEqual([3, 1]);
  expect(films()[2].prompt, "what was changed since is another clip").toContain("窗外下雨");
  shots()[0].status = "error";
  // Here the gateway itself says that it knows no such task, unlike a failed download. There is
  // nothing to wait for, so the shot is ordered again.
  fails.task = () => ({ message: "没有这个任务", status: 404, isGatewaysWord: true });
  await run();
  expect(films()).toHaveLength(4);
});

test.each([
  ["anchor", 1],
  ["chain", 2],
] as const)(
  "nor is one that is still late after a second run, though the film has given it a voice or a new beginning: %s",
  async (mode, late) => {
    const { run, films, fails } = await laidFilm(speaks("甲", "甲", "甲"), { mode });
    const failure = { message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" };
    // Fails only while the number of ordered clips is the given one, so a single clip stays late
    // and the others come. The second run then finds it late again, and the third may fetch it.
    fails.task = () => (films().length === late ? failure : undefined);
    await run();
    fails.task = () => failure;
    await run();
    fails.task = () => undefined;
    await run();
    // Three shots and three requests over all three runs. Since its order the late clip could have
    // been given a voice or another beginning by the film; that is no change by the user and must
    // not count as one.
    expect(films()).toHaveLength(3);
  },
);

test("a late clip that was changed is made anew, too, when the one that goes on from it is ordered alone", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { mode: "chain", audioSource: "original" });
  const { run, films, fails, shots } = film;
  fails.task = () => ({ message: "下载失败", status: 404, code: "DOWNLOAD_FAILED" });
  await run();
  fails.task = () => undefined;
  shots()[0].prompt = shots()[0].prompt!.replace("画面0", "窗外下雨");
  await order(film, shots()[1].id);
  // The requests are the first shot, the first again with its new words, and then the second. The
  // old take of the first was still to be fetched, but the second would have gone on from a
  // picture that is no longer wanted.
  expect(films().map(({ prompt }) => prompt.includes("窗外下雨"))).toEqual([false, true, false]);
});

test("who runs a film again is told which shots may have been charged", async () => {
  const { canvas, group, shots } = await laidFilm(speaks("甲", "甲", "甲"));
  const errors = ["画面违规", "请求超时（服务端可能已经生成并计费，请先核对）"];
  // Both shots have failed, but only the second without a clear answer, so it alone may have been
  // charged. The third was never ordered and is counted in neither number.
  for (const [index, error] of errors.entries()) Object.assign(shots()[index], { status: "error", error });
  runLongformGroup(canvas, group);
  const text = [...document.querySelectorAll("dialog")].at(-1)!.textContent;
  expect(text).toContain("其中 2 段上次失败（1 段没有等到回应，可能已经计费）");
});

test("who has changed the storyboard or a picture since a clip was written hears of it before the price", async () => {
  const { canvas, group, shots, sent, settled } = await laidFilm(speaks("甲", "甲"));
  for (const [at, shot] of shots().entries())
    Object.assign(shot, { segment_group: "《账本》", segment_index: at + 1, prompt: "走" });
  // The picture is wired to the first shot alone. A change of it concerns that shot and leaves the
  // second free.
  const lead = canvas.addNode("image", { title: "角色_1", prompt: "穿米白开衫", src: "old.png" })!;
  canvas.state.edges.push({ id: "e", from: lead.id, to: shots()[0].id });
  const table = canvas.addNode("table", { rows: [["Shot 1｜0–5s", "Clip1", "旧"]] })!;
  const looks = { [lead.id]: { prompt: "穿米白开衫", src: "old.png" } };
  // What the table and the picture were like when the clips were written. The rows are cloned,
  // because the test changes the table in place and a shared list would change along with it.
  table.filmed = { film: "《账本》", rows: structuredClone(table.rows), looks };
  // Its group is the user's to name.
  group.label = "我的片子";
  const asked = () => {
    runLongformGroup(canvas, group);
    return [...document.querySelectorAll("dialog")].at(-1)!;
  };
  canvas.putMedium(lead, { src: "photo.png", imported: true });
  expect(asked().textContent).toContain("「角色_1」 在视频节点建好以后改过");
  // With the old picture back there is nothing to tell. New words on the card do not count either,
  // as long as the picture is the same: the clips are made from the picture.
  canvas.putMedium(lead, { src: "old.png" });
  lead.prompt = "穿红裙";
  expect(asked().textContent).toContain("将生成 2 段");
  lead.src = "new.png";
  expect(asked().textContent).toContain("「角色_1」 在视频节点建好以后改过");
  // Changes a row that belongs to the first clip. Both differences are now named together, the
  // shot of the table and the picture.
  table.rows![0][2] = "新";
  const dialog = asked();
  expect(dialog.textContent).toContain("Shot 1、「角色_1」 在视频节点建好以后改过");
  canvas.ui.sendChatMessage = vi.fn();
  // The last button hands the work to the chat, with a sentence that names the film by the clips'
  // own segment_group and not by the label that the user gave the group.
  dialog.querySelector<HTMLElement>("button:last-of-type")!.click();
  expect(canvas.ui.sendChatMessage).toHaveBeenCalledWith(
    "《账本》的分镜表和「角色_1」改过了，请照它更新视频节点",
  );

  // A reference to a card that does not exist also makes the question come up before an order. It
  // is taken back at once.
  shots()[1].prompt = "走，@<ref:gone>";
  expect(canvas.hooks.beforeOrder.ask(shots()[1])).toBeDefined();
  shots()[1].prompt = "走";
  const films = () => sent.filter((request) => "seconds" in request).length;
  // The second shot is touched by neither change, so it is ordered without a question. The first
  // is not: its order ends in a dialog, and the number of requests stays the same.
  await settled(canvas.submitGeneration(shots()[1]));
  expect(films()).toBe(1);
  await canvas.submitGeneration(shots()[0]);
  expect(films()).toBe(1);
  const [, goOn] = [...document.querySelectorAll("dialog")].at(-1)!.querySelectorAll("button");
  expect(goOn.textContent).toBe("仍按原来的内容生成");
  // Whoever insists gets the clip from the old content. The click is not awaited here, so the
  // number of requests is polled.
  goOn.click();
  await expect.poll(films).toBe(2);
});

test("undoing what the user did during a run takes no paid film, voice or picture away", async () => {
  const storyBible = bibleOf({ 甲: "" });
  const { run, canvas, fails, sent, group } = await laidFilm(speaks("甲", "甲"), {
    storyBible,
    keyframesFirst: true,
  });
  const notes = () => canvas.state.nodes.filter(({ type }) => type === "text");
  // With the first picture still to come.
  fails.image = () => void (notes().length > 0 || canvas.addNode("text"));
  await run();
  const made = () => canvas.groupChildren(group.id).map(({ id, src }) => [id, src]);
  const [before, paid] = [made(), sent.length];
  // Goes back past the note and thereby past the time at which the pictures, voices and clips
  // arrived. They have to stay, which the next run proves by ordering nothing.
  while (notes().length > 0) canvas.undo();
  expect(made()).toEqual(before);
  await run();
  expect(sent).toHaveLength(paid);
});

test("a new plan takes over the finished clips with their words; a narration follows its lines", async () => {
  const { run, lay, group, shots, films, sent, toasts, canvas, settled, tools } = await laidFilm(
    speaks("甲", "乙"),
    { audioSource: "narration", keyframesFirst: false },
  );
  await run();
  // Only the first shot still fits with its place and its 10 seconds. The new words are the same
  // for all three, so the kept one can be told by its old line.
  const next = await lay(
    [10, 6, 4].map((seconds) => ({ seconds, prompt: "新画面", line: "新台词" })),
    { replacesGroupId: group.id, planVersion: 2 },
  );
  expect(toasts.at(-1)).toContain("复用了 1 段");
  expect(next.longform.planVersions?.map(({ version }) => version)).toEqual([1]);
  await run(next);
  // Two clips from the first plan and two from the second. The plan that was replaced remains
  // listed under its number 1.
  expect(films()).toHaveLength(4);
  await settled(stitchLongform(canvas, next));
  // Takes the second shot out of the film, which changes what is to be read. The stitch after it
  // needs a new reading.
  canvas.unlockLongformSegment!(shots(next)[1]);
  await settled(stitchLongform(canvas, next));
  // Three readings, one for each set of lines. The kept clip is read with its old 台词0, since its
  // picture belongs to it. Without the shot that was taken out, one 新台词 is gone.
  expect(sent.filter(({ format }) => format).map(({ prompt }) => prompt)).toEqual([
    "台词0\n台词1",
    "台词0\n新台词\n新台词",
    "台词0\n新台词",
  ]);
  const { clips, trackLines } = tools.stitch.mock.lastCall![0];
  // The clips left are the first and the third, 10 and 4 seconds long. The subtitle of the latter
  // begins at 10, right behind the first, and not at 16, where it stood with the 6 seconds between
  // them.
  expect(clips.map(({ span, trackAt }: any) => [span, trackAt])).toEqual([
    [10, undefined],
    [4, undefined],
  ]);
  expect(trackLines).toEqual([
    { at: 0, text: "台词0" },
    { at: 10, text: "新台词" },
  ]);
});

// The last number is how many of the two clips are kept. Another comma in the idea does not
// matter, another idea, shape or way of speaking does. In the last row the first written prompt is
// 画面 instead of 画面0, so that one row counts as changed.
test.each([
  ["as before", "narration", {}, {}, 2],
  ["whose people go on speaking", "segments", {}, {}, 2],
  ["that is read out now", "segments", {}, { audioSource: "narration" }, 2],
  ["whose people speak now", "narration", {}, { audioSource: "segments" }, 0],
  ["from an idea with another comma", "segments", { prompt: "创意。" }, {}, 2],
  ["from another idea", "segments", { prompt: "一只柯基在雪地里奔跑" }, {}, 0],
  ["from a text with another line", "narration", { prompt: "改了一句的文案" }, { source: "script" }, 1],
  ["in another shape", "segments", { videoRatio: "9:16", videoOrientation: "portrait" }, {}, 0],
  [
    "with a row that its user has changed",
    "segments",
    {},
    { written: ["", 1].map((at) => ({ prompt: `画面${at}`, line: `台词${at}` })) },
    1,
  ],
] as [string, AudioSource, Partial<CanvasNode>, Partial<PlannedFilm>, number][])(
  "a film that is planned anew %s takes over what still fits",
  async (_, audioSource, own, more, kept) => {
    const beats = speaks("甲", "乙");
    // The first shot is spoken by the neighbour, not by the person whom the list names first.
    // Keeping it must not depend on the line having a single, known speaker.
    Object.assign(beats[0], { line: "邻居：走吧。", characters: ["甲", "邻居"] });
    const { canvas, run, group, lay, shots, toasts } = await laidFilm(beats, { audioSource });
    await run();
    // The change is made on the source card after the run and before the new plan, as a user would
    // do it who then plans again.
    Object.assign(canvas.nodeById(group.longform.sourceId)!, own);
    const next = await lay(speaks("甲", "乙"), { ...more, replacesGroupId: group.id });
    expect(shots(next).filter(({ src }) => src)).toHaveLength(kept);
    // The message names the clips that were not kept. If it says nothing of them the number counts
    // as 0, which has to agree with two kept clips.
    expect(/(\d) 段成片没有沿用/.exec(toasts.at(-1)!)?.[1] ?? "0").toBe(String(2 - kept));
  },
);

test("the table of a new plan tells what its finished clips show; words that are changed there are filmed", async () => {
  const storyBible = bibleOf({ 老周: "白发" });
  const { canvas, group, settled, run, shots, films } = await laidFilm(speaks("老周", "老周", "老周"), {
    storyBible,
  });
  await run();
  canvas.ui.state.route = "canvas";
  const story = speaks("小杰", "小杰", "小杰").map((beat) => ({
    ...beat,
    prompt: "小杰在海边",
    line: "海。",
  }));
  // The model answers with another person and another story. It shows that finished clips win over
  // a new answer as long as the times are the same.
  const content = JSON.stringify({ characters: [{ name: "小杰", appearance: "少年" }], shots: story });
  Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, group));
  const dialog = document.querySelector("dialog")!;
  const rows = [...dialog.querySelectorAll<HTMLTextAreaElement>("textarea")];
  const lines = [...dialog.querySelectorAll<HTMLInputElement>("[data-film-line]")];
  // The table shows the old words, for those are what the clips show. Had it shown the model's,
  // the user would agree to a film that is not the one to be stitched.
  expect(rows.map(({ value }, at) => value + lines[at].value)).toEqual([
    "画面0台词0",
    "画面1台词1",
    "画面2台词2",
  ]);
  expect(dialog.textContent).toContain("每一段的起止时间都没变，沿用已出的成片");
  // Sets the text and sends the event by hand, as a script's change of a field does not send one.
  // It has to bubble in order to reach a listener further up in the dialog.
  rows[1].value = "老周牵着狗";
  rows[1].dispatchEvent(new Event("input", { bubbles: true }));
  dialog.querySelector<HTMLElement>(".primary")!.click();
  const next = () => canvas.state.nodes.find(({ longform }) => longform?.plan) as LongNode;
  await settled(vi.waitFor(() => expect(next().id).not.toBe(group.id)));
  // The changed row loses its clip and the two beside it keep theirs. The run then adds a single
  // order to the first three.
  expect(shots(next()).map(({ src }) => Boolean(src))).toEqual([true, false, true]);
  await run(next());
  expect(films().at(-1).prompt).toContain("老周牵着狗");
  expect(films()).toHaveLength(4);
});

test.each([
  ["an idea", "创意"],
  ["written shots", "[Shot 1] 小海抱着冲浪板跑向大海。[Shot 2] At 00:10.000, 小海站上冲浪板。"],
])("who plans %s anew hears of the people in its finished clips", async (_, prompt) => {
  const storyBible = bibleOf({ 小海: "短发，黄色泳衣" });
  const { canvas, group, settled, run } = await laidFilm(speaks("小海", "小海"), { storyBible }, { prompt });
  canvas.ui.state.route = "canvas";
  const planChat = vi.fn(async (_: { message: string }) => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  // Plans anew and reads the first message to the model. The calls are cleared before, so that
  // calls[0] belongs to this plan, and the dialogs after, so that none is in the way of the next.
  const isTold = async () => {
    planChat.mockClear();
    await settled(replanLongfilm(canvas, group));
    for (const old of document.querySelectorAll("dialog")) old.remove();
    return planChat.mock.calls[0][0].message.includes("长相都不变：小海（短发，黄色泳衣）。");
  };
  const before = await isTold();
  await run();
  // Asks for 30 seconds instead of the 20 that were laid. The looks are told only now that clips
  // exist: before the run there is nobody on film to whom a new plan would have to keep.
  canvas.nodeById(group.longform.sourceId)!.videoSeconds = 30;
  expect([before, await isTold()]).toEqual([false, true]);
});

test("of a film and its copy the one is planned anew for which it was asked", async () => {
  const { canvas, group, lay, shots, toasts } = await laidFilm(speaks("甲"));
  const copy = copyGroup(canvas, group).get(group.id)!;
  const next = await lay(speaks("甲", "乙"), { replacesGroupId: copy.id });
  // The plan that was asked for on the copy replaces the copy. The first film has the same source
  // card and must stay with its one shot, though a search by the source would find it as well.
  expect([group.id, copy.id, next.id].map((id) => Boolean(canvas.nodeById(id)))).toEqual([true, false, true]);
  expect([shots().length, shots(next).length]).toEqual([1, 2]);
  // Without saying which film it replaces, another plan from the same card is refused, and the
  // result is undefined with a message.
  expect(await lay(speaks("甲"))).toBeUndefined();
  expect(toasts.at(-1)).toContain("已经展开过长片分镜");
});

test("a film that was shot anew keeps its segments while the user is asked for another plan", async () => {
  const { canvas, group, tools, settled } = await laidFilm(
    speaks("甲"),
    {},
    { src: "kelvo-media://media/s.mp4" },
  );
  tools.probe.mockResolvedValue({
    ok: true,
    data: { durationSec: 42, width: 64, height: 36, hasAudio: true },
  });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  // Turns the group into one that was shot anew from the source clip, which takes another way when
  // it is planned again.
  group.longform.kind = undefined;
  copyGroup(canvas, group);
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(replanLongfilm(canvas, group));
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 1000)));
  // The new question shows the length of the source, 42 seconds. Until it is answered the old
  // group has to stay, because the user may still close it.
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain("原片 0:42");
  expect(canvas.nodeById(group.id)).toBeDefined();
});

test("a film is planned anew in the length that its node asks for since", async () => {
  const { canvas, group, settled } = await laidFilm(speaks("甲", "甲"), {}, { videoSeconds: 20 });
  canvas.ui.state.route = "canvas";
  const planned = async () => {
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(replanLongfilm(canvas, group));
    return /合计 (\S+)/.exec(document.querySelector("dialog")!.textContent!)?.[1];
  };
  // The film was laid at 16 seconds by another choice than the 20 on its card. Planned anew it
  // keeps the 16, since the card has not changed after that.
  group.longform.targetSeconds = 16;
  const seen = [await planned()];
  // Now the card was changed after the film was laid, and this later wish counts: 60 seconds,
  // shown as 1:00.
  canvas.nodeById(group.longform.sourceId)!.videoSeconds = 60;
  seen.push(await planned());
  expect(seen).toEqual(["0:16", "1:00"]);
});

test("a new plan that keeps shots keeps their people's looks and voices, and the scene", async () => {
  // The same four beats with other lengths. A clip can be kept only where its start and its length
  // are the same in both plans.
  const retimed = (...seconds: number[]) =>
    speaks("甲", "乙", "甲", "乙").map((beat, at) => ({ ...beat, seconds: seconds[at] }));
  const wishes = { storyBible: bibleOf({ 甲: "短发", 乙: "高个" }, "书店"), keyframesFirst: true };
  const { run, lay, group, sent, canvas, shots } = await laidFilm(retimed(10, 10, 10, 10), wishes);
  await run();
  const voices = () => canvas.state.nodes.filter((node) => node.longfilmVoiceAnchor);
  const [paid, before] = [sent.length, voices().map(({ src }) => src)];
  // The director names them in another order and with more words, and sees them otherwise.
  const next = await lay(retimed(10, 10, 12, 8), {
    storyBible: bibleOf({ 乙: "矮个", "甲（长发）": "长发" }, "书店"),
    replacesGroupId: group.id,
  });
  await run(next);
  const bought = sent.slice(paid);
  // Four orders: the frames and the clips of shots 3 and 4. No portrait, scene or sample is bought
  // again. The looks in them are the old ones, as new shots have to match the clips that stay.
  expect(bought.map(({ prompt }) => /画面\d/.exec(prompt)?.[0])).toEqual([
    "画面2",
    "画面3",
    "画面2",
    "画面3",
  ]);
  expect(bought.map(({ prompt }) => /短发|高个|长发|矮个/.exec(prompt)?.[0])).toEqual([
    "短发",
    "高个",
    "短发",
    "高个",
  ]);
  // 甲's clip has her frame, the portrait and the scene, and 乙's the same without the portrait.
  // Both have a voice, and the cards of these voices now belong to the new group.
  expect(bought.slice(2).map(({ refImages, refAudios }) => [refImages.length, refAudios.length])).toEqual([
    [3, 1],
    [2, 1],
  ]);
  expect(voices().map(({ src, parentId }) => [src, parentId])).toEqual(before.map((src) => [src, next.id]));

  const without = retimed(10, 10, 11, 9).map((beat) => ({ ...beat, characters: ["甲"] }));
  const other = await lay(without, {
    storyBible: bibleOf({ 丙: "光头", 甲: "短发" }, "车站"),
    replacesGroupId: next.id,
  });
  // Things with a picture or sound that are not shots themselves. The voice of 乙, who is in no
  // shot any more, is gone, and so is the drawn bookshop now that the film plays at a station.
  const stayed = canvas.groupChildren(other.id).filter(({ src, longform }) => src && !longform);
  expect(stayed.map(({ title }) => title)).toEqual([
    "定妆参考",
    "角色音色 · 甲",
    "第 1 段起点帧",
    "第 2 段起点帧",
  ]);
  // One undo brings the earlier plan back with all four clips, so replacing a film is a single
  // step in the history.
  canvas.undo();
  expect(shots(next).filter(({ src }) => src)).toHaveLength(4);
});

test("who reads a script anew in a longer voice is told to plan anew", async () => {
  const { canvas, group, run, toasts, tools, settled } = await laidFilm(speaks("", ""), {
    source: "script",
    audioSource: "narration",
    keyframesFirst: false,
  });
  const reading = canvas.addNode("audio", { src: "kelvo-media://media/long.wav", status: "ready" })!;
  Object.assign(reading, { parentId: group.id, longfilmScriptAudio: { sourceId: "s" } });
  // Marks the sound as the reading of this film, so the run uses it instead of ordering one.
  reading.longfilmNarration = { groupId: group.id };
  tools.stitch.mockResolvedValue({
    ok: true,
    data: { ...made("film.mp4").data, durationSec: 20, audioSec: 33 },
  } as any);
  await run();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // 33 seconds of reading over 20 seconds of film leave 13 that nobody hears. The shots cannot
  // grow by themselves, so the user is sent to a new plan.
  expect(toasts.at(-1)).toContain("旁白比成片长 13 秒，念白尾巴被截了：点「重新规划」，让画面跟上新的旁白");
});

test("voices that were cut from shots that stay are wired into the new ones, and nobody listens again", async () => {
  const { run, lay, group, films, tools } = await laidFilm(speaks("甲", "甲", "甲"));
  await run();
  const next = await lay(
    speaks("甲", "甲", "甲").map((beat, at) => ({ ...beat, seconds: [10, 12, 8][at] })),
    { replacesGroupId: group.id },
  );
  await run(next);
  // Three clips of the first plan and two of the second. The voice was cut from the first shot,
  // which stays, so the new ones find it without another call.
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1, 1, 1]);
  expect(tools.extractVoices).toHaveBeenCalledOnce();
});

test("the batch leaves tail bridges out, and puts back a frame that gets no new picture", async () => {
  // The second shot goes on from the first, so its beginning is the end of that clip and not a
  // picture that could be drawn.
  const beats = speaks("甲", "甲", "甲").with(1, { seconds: 10, prompt: "接着", transitionType: "continue" });
  const { run, canvas, group, fails, frames, shots, settled } = await laidFilm(beats, {
    mode: "hybrid",
    keyframesFirst: true,
  });
  await run();
  const stateOf = ({ src, prompt, status, error }: CanvasNode) => ({ src, prompt, status, error });
  // Copies are taken, since the frames are changed in place and would otherwise be compared with
  // themselves.
  const before = frames().map((frame) => structuredClone(frame));
  fails.image = ({ prompt }) =>
    prompt.includes("画面2") && { code: "BAD_REQUEST", status: 400, message: "拒收" };
  openBatchFrameDialog(canvas, group);
  const submit = document.querySelector<HTMLElement>("dialog .primary")!;
  expect(submit.textContent).toBe("生成 2 张首帧");
  submit.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // The second frame was not touched. The third was refused, and it has to look as before the
  // batch, with its picture and without an error, as its clip is still made from that.
  expect(frames().slice(1).map(stateOf)).toEqual(before.slice(1).map(stateOf));
  // The first shot now shows the new frame in its first slot, and the old one is not sent along
  // with it.
  const pictures = canvas.videoImageReferences(shots()[0]).map(({ src }) => src);
  expect([pictures[0], pictures.includes(before[0].src!)]).toEqual([frames()[0].src, false]);
  expect(frames()[0].title).toBe("第 1 段起点帧");

  // A project that was closed in between still has the old picture in the shot's own copy.
  const [copy] = shots()[0].references;
  copy.src = before[0].src!;
  // Runs the hook of an opened project with the old picture in the shot's copy. The frame's card
  // has the newer one, and the copy follows it.
  canvas.hooks.opening.run(canvas.state.nodes);
  expect(copy.src).toBe(frames()[0].src);
});

test("the batch draws what is asked for and leaves the stills of a film alone", async () => {
  const { canvas, group, frames, sent, settled } = await laidFilm(speaks("甲", "甲", "甲"), {
    keyframesFirst: true,
  });
  const still = { prompt: "", status: "ready", src: "kelvo-media://media/still.png" } as const;
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor);
  // Gives the frames and the lead pictures without a prompt, as if they were taken from a film.
  // There is nothing from which they could be drawn again.
  for (const one of [...frames(), lead]) Object.assign(one!, still);
  async function draw(words?: string) {
    openBatchFrameDialog(canvas, group);
    const dialog = [...document.querySelectorAll("dialog")].at(-1)!;
    const submit = dialog.querySelector<HTMLButtonElement>(".primary")!;
    if (words) {
      // The field of the second frame, counted from 0. The event has to be sent by hand, as the
      // dialog counts its pictures from it.
      const field = dialog.querySelector<HTMLInputElement>("[data-frame-text='1']")!;
      field.value = words;
      field.dispatchEvent(new Event("input", { bubbles: true }));
    }
    // Read before the click, because the dialog may change once the order has started.
    const told = [submit.textContent, submit.disabled];
    submit.click();
    await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
    return told;
  }
  expect(await draw()).toEqual(["生成 0 张首帧", true]);
  expect(await draw("雨夜的街")).toEqual(["生成 1 张首帧", false]);
  // One request with exactly the user's words. Neither the lead nor the other frames are drawn,
  // and only the second frame has a new picture.
  expect(sent.map(({ prompt }) => prompt)).toEqual(["雨夜的街"]);
  expect(frames().map(({ src }) => src === still.src)).toEqual([true, false, true]);
});

// 360 by 640 is 9:16, and a film takes this shape from the reference by itself. With
// videoShapeChosen the usual 16:9 is the user's choice and wins, as does a ratio that was set on
// the card.
test.each([
  ["its own", {}, "9:16"],
  ["the usual, if it was chosen", { videoShapeChosen: true }, "16:9"],
  ["another that was chosen", { videoRatio: "1:1" }, "1:1"],
])("a film that follows an upright reference has %s shape", async (_, own, ratio) => {
  const info = { duration: 20, width: 360, height: 640, hasAudio: true };
  const reference = { url: "kelvo-media://media/ref.mp4", info } as PlannedFilm["reference"];
  const { shots, group } = await laidFilm(speaks("甲", "甲"), { source: "ref", mode: "ref", reference }, own);
  // The ratio stands on both shots and on the group, hence three equal values. If they differed,
  // clips and master would not fit together.
  expect([...shots().map(({ videoRatio }) => videoRatio), group.longform.ratio]).toEqual(
    Array(3).fill(ratio),
  );
});

test("an undo in the middle of a run takes nothing from the shots that are still to be bought", async () => {
  const storyBible = bibleOf({ 甲: "短发" }, "车站");
  const { canvas, run, fails, films } = await laidFilm(speaks("甲", "甲", "甲"), {
    mode: "chain",
    storyBible,
  });
  // An undo at the very moment of each order. It returns nothing that would refuse the clip.
  fails.video = () => canvas.undo();
  await run();
  // Each later shot still has its two pictures and the voice. Had the undo removed the connections
  // or the cards behind them, the numbers would fall from shot to shot.
  expect(films().map(({ refImages, refAudios }) => [refImages.length, refAudios.length])).toEqual([
    [1, 1],
    [2, 1],
    [2, 1],
  ]);
});

test("a film gets its narration though its user has gone to a project that cannot be saved", async () => {
  const { canvas, run, fails, sent, tools } = await laidFilm(speaks("甲"), { audioSource: "narration" });
  const { projects } = window.kelvoDesktop!;
  const { save } = projects;
  const error = { code: "WRITE_FAILED", message: "保存失败：ENOSPC" } as const;
  // Saving fails for the other project only; the film's own still goes through the former
  // function, which was taken out before it was replaced.
  projects.save = async (request) => (request.projectName === "乙" ? { ok: false, error } : save(request));
  // The user leaves while a clip is being ordered, so the rest of the run works for a project that
  // is not on the screen.
  fails.video = () => canvas.setProject("乙");
  await run();
  // The film is still stitched, and its line read once. The failure to save another project must
  // not stop it or make it read again.
  expect(tools.stitch).toHaveBeenCalledOnce();
  expect(sent.filter(({ prompt }) => prompt === "台词0")).toHaveLength(1);
});

test("a film counts anew when a shot is deleted or taken out, and again when that is undone", async () => {
  const { canvas, group, shots, frames, run, tools } = await laidFilm(speaks("甲", "甲", "甲", "甲"), {
    keyframesFirst: true,
  });
  const [, second, third] = shots();
  // The group is looked up by its id at each call, as undo may put another object in its place.
  // The titles are cut to five characters, which is just 第 1 段.
  const told = () => {
    const { total, plan } = (canvas.nodeById(group.id) as LongNode).longform;
    return [total, plan?.total, plan?.shots.length, shots().map(({ title }) => title.slice(0, 5))];
  };
  const [before, frame] = [told(), frames()[3].id];
  // Without the second of four shots 30 seconds remain, in the group and in its plan, and the
  // shots are numbered 1 to 3 again. The frame of the last one is the same card under a new title.
  edit(canvas, () => removeNodes(canvas, [second]));
  expect(told()).toEqual([30, 30, 3, ["第 1 段", "第 2 段", "第 3 段"]]);
  expect(frames()[2]).toMatchObject({ id: frame, title: "第 3 段起点帧" });
  // Taking a shot out leaves its card on the canvas under another title, but the film no longer
  // counts it: 20 seconds, and two clips for the stitch.
  canvas.unlockLongformSegment!(third);
  expect([third.title.slice(0, 5), told()[0]]).toEqual(["摘出的分段", 20]);
  await run();
  expect(tools.stitch.mock.lastCall![0].clips).toHaveLength(2);
  expect(group.longform.review?.checks.find(({ id }) => id === "segments")?.detail).toBe("2 段");
  // Three steps lead back to the state before the deletion, with the 40 seconds, the plan and the
  // titles. The run in between must not be what is lost halfway.
  canvas.undo();
  canvas.undo();
  canvas.undo();
  expect(told()).toEqual(before);
});

// A source of 11.7 seconds makes a film of 12, and one of 42 makes one of 40. The text in between
// is the length of a segment that the dialog shows.
test.each([
  [11.7, "约 12s", 12],
  [42, "约 13s", 40],
])("a source of %s s is shot anew as far as it goes", async (durationSec, told, target) => {
  const { canvas, tools } = await laidFilm(speaks("甲"));
  tools.probe.mockResolvedValue({ ok: true, data: { durationSec, width: 64, height: 36, hasAudio: true } });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  const source = canvas.addNode("video", { src: "kelvo-media://media/source.mp4" })!;
  expect(await canvas.openLongformDuration(source)).toMatchObject({ target });
  expect([...document.querySelectorAll("dialog")].at(-1)!.textContent).toContain(told);
});

test("after a deleted segment the next one begins its scene, and a new plan finds each finished clip in its place", async () => {
  // Shots 2 and 3 form one scene, and the second opens it. Deleting the second is therefore the
  // case in which the third loses the clip from which it goes on.
  const joins = ["hard_cut", "hard_cut", "continue", "hard_cut"] as const;
  const beats = speaks("甲", "甲", "甲", "甲").map((beat, at) => ({ ...beat, transitionType: joins[at] }));
  const { canvas, shots, run, lay, group } = await laidFilm(beats, { mode: "hybrid" });
  await run();
  const told = () => shots().map(({ longform }) => longform.transitionType);
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  // The third shot has become the second and now begins with a cut, since going on from the first
  // one would join two scenes. Undo gives back all four joins.
  expect(told()).toEqual(["hard_cut", "hard_cut", "hard_cut"]);
  canvas.undo();
  expect(told()).toEqual(joins);
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  const next = await lay(speaks("甲", "甲", "甲"), { replacesGroupId: group.id });
  // Shows the planned prompts of the clips that were kept: 0, 2 and 3. The new plan has the same
  // words as the old one's first three, so a search by number would have put 画面1 where 画面2
  // belongs.
  expect(shots(next).map(({ src, longform }) => src && longform.rawPrompt)).toEqual([
    "画面0",
    "画面2",
    "画面3",
  ]);
});

test("a photo that is connected to a kept clip is not taken for the frame from which it once went on", async () => {
  const joins = ["hard_cut", "hard_cut", "continue"] as const;
  const beats = speaks("甲", "甲", "甲").map((beat, at) => ({ ...beat, transitionType: joins[at] }));
  const film = await laidFilm(beats, { mode: "hybrid" });
  const { canvas, shots, group } = film;
  await film.run();
  // Deletes the shot from which the third goes on. The remaining clip was made from the end of one
  // that is no longer in the film.
  edit(canvas, () => removeNodes(canvas, [shots()[1]]));
  const [, clip] = shots(await film.lay(speaks("甲", "甲"), { replacesGroupId: group.id }));
  const cat = canvas.addNode("image", { title: "橘猫.jpg", src: "cat.png", status: "ready" })!;
  // The photo is connected to a clip that once had a frame as its beginning. The only picture on
  // such a card could be taken for that beginning.
  canvas.connectNodes(cat.id, clip.id);
  await order(film, clip.id);
  const { prompt, refImages } = film.films().at(-1)!;
  // Just the photo is sent, and the prompt calls it what its title says, a subject and not a first
  // frame.
  expect(refImages).toEqual(["cat.png"]);
  expect(prompt).toContain("@图1 的主体形象参考（橘猫.jpg）");
});

test("a film that is planned anew with another photo keeps no clip that shows the old one", async () => {
  const { canvas, group, run, lay, shots } = await laidFilm(speaks("甲", "甲"));
  const node = canvas.nodeById(group.longform.sourceId)!;
  const photo = (name: string) => [
    { id: name, kind: "image" as const, name, src: `kelvo-media://media/${name}` },
  ];
  // The photo is put on the source card after the first film was laid, so the plan named first is
  // the first that has it.
  node.references = photo("保温杯.jpg");
  const first = await lay(speaks("甲", "甲"), { replacesGroupId: group.id });
  await run(first);
  const second = await lay(speaks("甲", "甲"), { replacesGroupId: first.id });
  const kept = (film: LongNode) => shots(film).filter(({ src }) => src).length;
  // With the same photo both clips are kept, and with another one none, although the words are the
  // same in all plans: the clips show a thing that the film is no longer about.
  expect(kept(second)).toBe(2);
  node.references = photo("雨伞.jpg");
  const third = await lay(speaks("甲", "甲"), { replacesGroupId: second.id });
  expect(kept(third)).toBe(0);
});

test("a film that is laid shows its people as their photos are now, and says which clips show an earlier one", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, run, films } = await laidFilm(speaks("小雅", "老周"), { storyBible });
  const photos = ["小雅", "老周"].map(
    (title) => canvas.addNode("image", { title, src: `kelvo-media://media/old-${title}`, status: "ready" })!,
  );
  // Wired to the source card, not to the shots. The film is then laid once more, so that it knows
  // the photos.
  for (const { id } of photos) canvas.state.edges.push({ id, from: id, to: group.longform.sourceId! });
  const film = await lay(speaks("小雅", "老周"), { storyBible, replacesGroupId: group.id });
  // Replaces both photos on their cards, each as a step of the user's own. The word in front of
  // the name tells later which state a request has used.
  const renew = (look: string) => {
    for (const photo of photos)
      edit(canvas, () => canvas.putMedium(photo, { src: `kelvo-media://media/${look}-${photo.title}` }));
  };
  renew("new");
  await run(film);
  // The film was laid with the old photos and run after the change. Each clip is sent with the new
  // photo of its own person.
  expect(films().map(({ refImages }) => JSON.stringify(refImages).match(/(?:old|new)-../g))).toEqual([
    ["new-小雅"],
    ["new-老周"],
  ]);
  expect(outdatedShots(canvas, film)).toBe("");
  // After the clips were made the photos change again. Nothing is made anew by that, but both
  // shots are named as showing an earlier picture.
  renew("newer");
  expect(outdatedShots(canvas, film)).toBe("第 1、2 段");
  // A dropped photo changes nothing else.
  canvas.putMedium(photos[0], { src: "kelvo-media://media/last" });
  // Also a photo that is dropped directly, outside of a step of the user's, is what the film's
  // lead shows. The lead's card here is the photo or follows it.
  expect(longfilmAnchorNode(canvas, film)!.src).toBe(photos[0].src);
});

test("a first frame that shows somebody's earlier photo is named before it is filmed", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, fails, settled } = await laidFilm(speaks("小雅", "老周"), { storyBible });
  const [, his] = ["小雅", "老周"].map((title) => {
    const photo = canvas.addNode("image", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
    canvas.state.edges.push({ id: photo.id, from: photo.id, to: group.longform.sourceId! });
    return photo;
  });
  const wishes = { storyBible, keyframesFirst: true, replacesGroupId: group.id };
  const film = await lay(speaks("小雅", "老周"), wishes);
  const renew = (look: string) =>
    edit(canvas, () => canvas.putMedium(his, { src: `kelvo-media://media/${look}` }));
  // Draws all first frames as their cards would and then asks which shots are outdated. No clip
  // exists in this test, so the answer is about the frames alone.
  const draw = async () => {
    for (const { frame } of longformFrameRows(canvas, film))
      await settled(canvas.submitGeneration(frame!) as Promise<void>);
    return outdatedShots(canvas, film);
  };
  expect(await draw()).toBe("");
  renew("短发");
  // Only the second shot shows 老周. His new photo makes its frame outdated, and drawing it again
  // settles that.
  expect(outdatedShots(canvas, film)).toBe("第 2 段");
  expect(await draw()).toBe("");
  // While it is being drawn.
  fails.image = ({ refImages }) => void (JSON.stringify(refImages).includes("短发") && renew("光头"));
  expect(await draw()).toBe("第 2 段");
});

test("an agent that draws a first frame anew sees the photos of all who are on it", async () => {
  const storyBible = bibleOf({ 小雅: "", 老周: "" });
  const { canvas, group, lay, sent, settled } = await laidFilm(speaks("小雅"), { storyBible });
  Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 9000 }) });
  installOperations(canvas);
  installNodeTools(canvas);
  const [her, his] = ["小雅", "老周"].map((title) => {
    const photo = canvas.addNode("image", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
    canvas.state.edges.push({ id: photo.id, from: photo.id, to: group.longform.sourceId! });
    return photo;
  });
  const [beat] = speaks("小雅");
  const both = [{ ...beat, characters: ["小雅", "老周"] }];
  const film = await lay(both, { storyBible, keyframesFirst: true, replacesGroupId: group.id });
  const { id } = longformFrameRows(canvas, film)[0].frame!;
  const read = () => (canvas.applyTool("canvas_get_node", { id }) as any).data;
  const { prompt, upstream, title } = read();
  const shown = upstream.map((source: CanvasNode) => canvas.nodeById(source.id)!.src);
  // The read answer lists the photos in the order of the slots, first hers, then his, and the
  // prompt says which is whom. An agent that passes them on in this order draws the right faces.
  expect(shown).toEqual([her.src, his.src]);
  expect(prompt).toContain("@图1 是小雅。@图2 是老周。");
  const reference_node_ids = upstream.map((source: CanvasNode) => source.id);
  const drawn = { kind: "image", title, prompt, src: "kelvo-media://media/new", reference_node_ids };
  // Written under the same title with the same references, the picture lands on the frame's own
  // card. The prompt read afterwards is the same, so the names of the slots were not added twice.
  expect((canvas.applyTool("canvas_write_node", drawn) as any).node_id).toBe(id);
  expect(read().prompt).toBe(prompt);
  edit(canvas, () => canvas.putMedium(his, { src: "kelvo-media://media/短发" }));
  expect(outdatedShots(canvas, film)).toBe("第 1 段");
  await settled(canvas.submitGeneration(canvas.nodeById(id)!) as Promise<void>);
  // After his photo was changed, the order from the card has the new one in the second slot, and
  // the words still fit the slots.
  expect(sent.at(-1)).toMatchObject({
    refImages: [her.src, his.src],
    prompt: expect.stringContaining("@图1 是小雅。@图2 是老周。"),
  });
});

test.each(["segments", "narration"] as const)(
  "a film without people has nobody who speaks, and the wired music under it: %s",
  async (audioSource) => {
    // The story says that nobody is there and that the wired sound is music. Without the latter a
    // lone sound could be taken for the voice of whoever speaks.
    const storyBible = { ...bibleOf({}), hasNobody: true as const, materials: { song: "music" } };
    const references = [
      { id: "song", kind: "audio" as const, name: "古琴曲.mp3", src: "kelvo-media://media/a" },
    ];
    const beats = [1, 2].map((at) => ({ seconds: 10, prompt: `瀑布${at}`, line: "水从天上落下来。" }));
    const { run, films, group } = await laidFilm(beats, { storyBible, audioSource }, { references });
    // The song becomes the film's background music when it is laid, with its name and address on
    // the group.
    expect(group.longform).toMatchObject({ bgmTitle: "古琴曲.mp3", bgmUrl: "kelvo-media://media/a" });
    await run();
    // A line in such a film comes from off the picture. No request may speak of a person who talks
    // clearly or keeps the mouth still.
    expect(films().filter(({ prompt }) => /人物(?:清晰|保持)/.test(prompt))).toEqual([]);
  },
);

test("a long text is read out or filmed, as its user wants it", async () => {
  const { canvas, settled } = await laidFilm(speaks("甲"));
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  // Twenty sentences of 20 characters make 400. Read out they come to 80 seconds, five characters
  // a second, and the shorter slices below are 60 and 38 seconds.
  const text = "秋天的早晨，街角的面包店总是第一个亮灯。".repeat(20);
  // Opens the setup for a new card and gives back the draft together with its dialog. The draft is
  // changed in place by the buttons, so it can be asked after each click.
  async function asked(prompt: string, target = 45) {
    for (const old of document.querySelectorAll("dialog")) old.remove();
    const node = canvas.addNode("video", { prompt, videoSeconds: target || 5 })!;
    const draft = await settled(canvas.openLongfilmSetup(node, { target }) as Promise<any>);
    return { draft, dialog: document.querySelector("dialog")! };
  }
  const { draft, dialog } = await asked(text);
  // Besides the draft it looks at the dialog's text, so that the price for a reading is named just
  // when there will be one.
  const told = () => [
    draft.source,
    draft.audioSource,
    draft.mode,
    draft.target,
    dialog.textContent!.includes("段配音"),
  ];
  const seen = [told()];
  for (const sound of ["segments", "narration"]) {
    dialog.querySelector<HTMLElement>(`[data-film-sound='${sound}']`)!.click();
    seen.push(told());
  }
  const [read, filmed] = [
    ["script", "narration", "anchor", 80, true],
    ["idea", "segments", "hybrid", 45, false],
  ];
  // Opened with 45 seconds, a long text is still planned as a reading of 80. When its people shall
  // speak it becomes an idea of the asked length, and the way back restores the reading with its
  // 80 seconds.
  expect(seen).toEqual([read, filmed, read]);
  // Selects the card and draws the selection anew, to see that closing the plan leaves the user
  // with that card's own controls.
  canvas.state.selected = new Set([draft.node.id]);
  canvas.renderSelection();
  expect(canvas.overlayNodeId, "whoever closes the plan goes on with its card").toBe(draft.node.id);
  // One that is read in a minute is an idea, unless its user wants to hear it.
  const minute = await asked(text.slice(0, 300), 0);
  const sources = [minute.draft.source];
  for (const sound of ["narration", "segments"]) {
    minute.dialog.querySelector<HTMLElement>(`[data-film-sound='${sound}']`)!.click();
    sources.push(minute.draft.source);
  }
  expect(sources).toEqual(["idea", "script", "idea"]);
  // What only tells what to film is not read out; the narration is written for it.
  const wish = "拍一条社区咖啡店的宣传片：清晨开门，老板磨豆、拉花，街坊陆续进来坐下聊天，窗边有人看书，";
  const idea = await asked(
    `${wish}傍晚灯亮起来，猫在门口打盹，最后是店名、地址和营业时间，整体风格安静温暖，有旁白。`,
    0,
  );
  // The text tells what to film and asks for a narrator. Wanting to hear one does not turn it into
  // a script, so its sentences are not read out as they stand.
  idea.dialog.querySelector<HTMLElement>("[data-film-sound='narration']")!.click();
  idea.dialog.querySelector<HTMLElement>("[data-length-preset='30']")!.click();
  expect([idea.draft.source, idea.draft.audioSource]).toEqual(["idea", "narration"]);
  // Half a minute of text is, unless its film shall be much longer.
  const half = await asked(text.slice(0, 190), 0);
  const [choose, ways] = [
    (way: string) => half.dialog.querySelector<HTMLElement>(way)!.click(),
    [] as string[],
  ];
  // The order matters: at 120 seconds the text of 38 is far too short, so it stays an idea even
  // with a narration. Once 45 are chosen it fills the film and becomes the script.
  for (const way of [
    "[data-length-preset='120']",
    "[data-film-sound='narration']",
    "[data-length-preset='45']",
  ]) {
    choose(way);
    ways.push(half.draft.source);
  }
  expect(ways).toEqual(["idea", "idea", "script"]);
  // A short one is planned at once, whoever speaks in it.
  expect((await asked("男：你来了。\n女：路过。\n男：坐。")).dialog.textContent).toContain("合计 0:45");
});

test.each([
  ["an idea", "planChat", ["@图1 是「小美」。", "海边的故事"]],
  ["a reference that was added on its card", "chat", ["小美在跑", "海边的故事"]],
] as const)("who plans %s hears of people by name, and of the texts beside it", async (_, way, told) => {
  const { canvas, settled, tools } = await laidFilm(speaks("甲"));
  tools.probe.mockResolvedValue({
    ok: true,
    data: { durationSec: 12, width: 64, height: 36, hasAudio: true },
  });
  Object.assign(canvas, { videoLocalUrl: async ({ src }: CanvasNode) => src });
  canvas.ui.state.route = "canvas";
  const ask = vi.fn(async (_: { message: string }) => ({ content: "" }));
  Object.assign(canvas.bridge!.mirabo, { [way]: ask });
  const wires = [
    canvas.addNode("image", { title: "小美", src: "kelvo-media://media/m.png", status: "ready" })!,
    canvas.addNode("text", { text: "海边的故事" })!,
  ];
  // The film that is followed stands among the card's own references and has no card on the
  // canvas. Whoever looks only at the connections would take this for a plan from an idea.
  const film = { id: "added", kind: "video" as const, name: "原片", src: "kelvo-media://media/ref.mp4" };
  // The prompt points to the picture by its id. A model cannot know the id, so the message has to
  // give a slot or the name in its place.
  const node = canvas.addNode("video", {
    prompt: `@<ref:${wires[0].id}>在跑`,
    references: way === "chat" ? [film] : [],
  })!;
  for (const { id } of wires) canvas.state.edges.push({ id, from: id, to: node.id });
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, {}) as Promise<unknown>);
  document.querySelector<HTMLElement>("dialog .primary")!.click();
  await settled(new Promise((resolve) => setTimeout(resolve, 5000)));
  // Reads the first message to the model. It has the person's name and the text of the wired note,
  // and nothing is left of the internal way to refer to a card.
  for (const words of told) expect(ask.mock.calls[0][0].message).toContain(words);
  expect(ask.mock.calls[0][0].message).not.toContain("ref:");
});

/**
 * A prompt with four shots of fifteen seconds each. The girl is called 女孩 once and 她 afterwards,
 * so her being in shots 2 and 4 can be known only from the model's lists.
 */
const DAY = `integrated_multimodal_description: 手机竖拍，画面略偏黄。[Shot 1] 穿红裙子的女孩坐在窗台上。[Shot 2] At 00:15.000, 海堤上，她停下车，老人朝她招手。[Shot 3] At 00:30.000, 老人收起渔网，海浪拍岸。[Shot 4] At 00:45.000, 她走下石板坡。

overall_soundscape: 海浪声。

non_diegetic_music: N/A`;
const GIRL = { name: "女孩", appearance: "二十岁，齐耳短发，红裙子" };
const OLD = { name: "老人", appearance: "七十岁，白胡子，蓝布衫" };

// Besides the casts a row gives the number of pictures and the looks told per shot. 女孩 is in
// several shots and gets a portrait, while 老人 is told in words. One who is seen once needs
// neither. The second case strips the headings and the sound sections from the prompt.
test.each([
  [
    "two people",
    DAY,
    [GIRL, OLD],
    [["女孩"], ["女孩", "老人"], ["老人"], ["女孩"]],
    [
      [1, "女孩"],
      [1, "女孩、老人"],
      [0, "老人"],
      [1, "女孩"],
    ],
  ],
  [
    "plain shots",
    DAY.replace(/^.*?: |\n[\s\S]*/g, ""),
    [GIRL],
    Array(4).fill(["女孩"]),
    Array(4).fill([1, "女孩"]),
  ],
  ["one who is seen once", DAY, [GIRL], [["女孩"], [], [], []], Array(4).fill([0, ""])],
  ["nobody", DAY, [], [[], [], [], []], Array(4).fill([0, ""])],
])(
  "whoever is in several laid-out shots is one person: %s",
  async (_, prompt, characters, casts, expected) => {
    const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
    canvas.ui.state.route = "canvas";
    // The model's prompts are a mere 一句话. The shots that the user wrote are what is filmed, and
    // the answer counts only for who is in them.
    const shots = casts.map((cast: string[]) => ({ prompt: "一句话", characters: cast }));
    const content = JSON.stringify({ styleBible: "手机随拍", characters, shots });
    Object.assign(canvas.bridge!.mirabo, { planChat: async () => ({ content }) });
    const node = canvas.addNode("video", { prompt })!;
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(canvas.openLongfilmSetup(node, { target: 60 }) as Promise<unknown>);
    document.querySelector<HTMLElement>("dialog .primary")!.click();
    // Waits until the group for this node is there. isFilmOf is declared below but can be used
    // here, since function declarations are hoisted.
    await settled(vi.waitFor(() => expect(canvas.state.nodes.some(isFilmOf)).toBe(true)));
    function isFilmOf({ longform }: CanvasNode) {
      return (longform as LongNode["longform"] | undefined)?.sourceId === node.id;
    }
    await run(canvas.state.nodes.find(isFilmOf) as LongNode);
    const people = [GIRL, OLD];
    expect(
      films().map(({ prompt: told, refImages }) => [
        refImages.length,
        people
          .flatMap(({ name, appearance }) => (told.includes(`${name}：${appearance}。`) ? name : []))
          .join("、"),
      ]),
    ).toEqual(expected);
    const portraits = sent.filter(({ size }) => size);
    // A portrait is drawn just when some shot is sent with one. It begins with the common style
    // and the girl's looks, and no second one is made for 老人.
    expect(portraits.map((one) => one.prompt.split("\n\n")[0])).toEqual(
      expected.some(([pictures]: any) => pictures) ? [`手机随拍\n女孩：${GIRL.appearance}`] : [],
    );
    // Adding the looks must not break the form of the prompt. What follows the last section is cut
    // off first, as the check is about the sections that the user wrote.
    for (const { prompt: told, refImages } of films())
      if (prompt === DAY)
        expect(
          promptFormatIssue(
            told.replace(/(N\/A)[\s\S]*$/, "$1"),
            refImages.map(() => ({ label: "图1" })),
          ),
        ).toBe("");
  },
);

test("whoever writes one more shot buys that one alone, with the same people", async () => {
  const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
  canvas.ui.state.route = "canvas";
  // Without its fourth shot the text is good for 45 seconds. The pattern stops at the end of the
  // line, so the sections on sound stay.
  const node = canvas.addNode("video", { prompt: DAY.replace(/\[Shot 4\].*/, ""), videoSeconds: 45 })!;
  const asked: string[] = [];
  const planChat = async ({ message }: { message: string }) => {
    asked.push(message);
    // The first question gets three rows and the later ones four, to fit the text at that time.
    const shots = asked.length > 1 ? [GIRL, GIRL, GIRL, GIRL] : [GIRL, GIRL, GIRL];
    const rows = shots.map(({ name }) => ({ prompt: "一句话", characters: [name] }));
    return { content: JSON.stringify({ styleBible: "手机随拍", characters: [GIRL], shots: rows }) };
  };
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const laid = () =>
    canvas.state.nodes.find(({ longform }) => (longform as any)?.sourceId === node.id) as LongNode;
  const confirm = async (old?: string) => {
    [...document.querySelectorAll("dialog")].at(-1)!.querySelector<HTMLElement>(".primary")!.click();
    // Waits for a group with another id than the old one. While there is none the old id stands in
    // for it, so the wait goes on; at the first plan old is undefined and any group will do.
    await settled(vi.waitFor(() => expect(laid()?.id ?? old).not.toBe(old)));
  };
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await settled(canvas.openLongfilmSetup(node, { target: 45 }) as Promise<unknown>);
  const row = document.querySelector<HTMLTextAreaElement>("[data-film-prompt='1']")!;
  // A change in the plan's table, which the source card knows nothing of. Its text still says 招手.
  row.value = row.value.replace("招手", "挥手");
  row.dispatchEvent(new Event("input", { bubbles: true }));
  await confirm();
  await run(laid());
  const [bought, old] = [sent.length, laid()];
  expect(films()).toHaveLength(3);

  Object.assign(node, { prompt: DAY, videoSeconds: 60 });
  await settled(replanLongfilm(canvas, old));
  // The model is told to leave the girl as she is in the finished clips, because the new shot has
  // to fit to them.
  expect(asked.at(-1)).toContain("长相都不变：女孩（二十岁");
  await confirm(old.id);
  await run(laid());
  expect(films()).toHaveLength(4);
  // One single request more, the clip itself. There is no new portrait, and the clip uses the same
  // picture as the first one.
  expect(sent).toHaveLength(bought + 1);
  expect(films().at(-1).refImages).toEqual(films()[0].refImages);
  // The card was planned again with the full text, which says 招手, but the clip that stayed was
  // made with 挥手, and its words have to stay with it.
  expect(longformShots(canvas, laid())[1].prompt).toContain("挥手");
});

test.each([
  ["written shots", "[Shot 1] "],
  ["an idea", ""],
])("a clip of %s that a new plan has kept is made again with what it was made from", async (_, mark) => {
  const names = ["小林", "阿远"];
  const references = names.map((id) => ({
    id,
    kind: "image" as const,
    name: id,
    src: `kelvo-media://media/${id}`,
  }));
  const beats = [...names, "小林"].map((name): IdeaBeat => {
    // The ids are names in Chinese, and inside a marker they have to be encoded. In written shots
    // the marker stands behind a shot number, in an idea it stands alone.
    const prompt = `${mark}@<ref:${encodeURIComponent(name)}> 的${name}在书店里`;
    return { seconds: 10, prompt, characters: [name] };
  });
  const wishes = { storyBible: bibleOf({ 小林: "", 阿远: "" }), keyframesFirst: !mark };
  const film = await laidFilm(beats.slice(0, 2), wishes, { references, prompt: `${mark}书店` });
  const { run, lay, shots, films, group } = film;
  await run();
  // Adds a third beat to the two that are filmed. The first two keep their clips and have to keep
  // what these were made from too.
  const next = await lay(beats, { replacesGroupId: group.id });
  const before = films();
  for (const { id } of shots(next).slice(0, 2)) await order(film, id);
  const again = films().slice(before.length);
  const madeFrom = (given: any[]) => given.map(({ prompt, refImages }) => [prompt, refImages]);
  // Each kept shot is ordered once more, and its words and pictures have to equal those of the
  // first order. Otherwise a second take would show something else than the clip that it replaces.
  expect(madeFrom(again)).toEqual(madeFrom(before));
});

// sentWith holds pictures and sounds per clip, looks says who is described in words, drawn counts
// the portraits. Only if the wired picture shows a thing or is a sound must the girl be drawn. A
// picture that nobody can place counts as hers, and then none is bought.
test.each([
  ["a picture of a thing", "图1", "thing", [GIRL], [2, 0], [true], 1],
  ["a picture of her", "图1", "女孩", [GIRL], [1, 0], [false], 0],
  ["a picture of one of two", "图1", "女孩", [GIRL, OLD], [1, 0], [false, true], 0],
  ["a picture of what nobody knows", "图1", "", [GIRL], [1, 0], [false], 0],
  ["her own voice", "音1", "女孩", [GIRL], [1, 1], [true], 1],
  ["a song", "音1", "music", [GIRL], [1, 1], [true], 1],
])(
  "beside %s whoever no picture shows is one person, and what was written of it is sent",
  async (_, label, material, characters, sentWith, looks, drawn) => {
    const { canvas, settled, run, sent, films } = await laidFilm(speaks("甲"));
    canvas.ui.state.route = "canvas";
    const wired = canvas.addNode(label === "图1" ? "image" : "audio", {
      title: "素材",
      src: "kelvo-media://media/wired",
      status: "ready",
    })!;
    const prompt = `subject_definitions:
<Subject 1> 来自 @<ref:${wired.id}> 的主体，提供外形和颜色。

detailed_description: 手机竖拍。[Shot 1] 女孩举起 <Subject 1>，老人看着。[Shot 2] At 00:10.000, 她和老人带着 <Subject 1> 出门。[Shot 3] At 00:20.000, 她向老人挥手。

overall_soundscape: 风声。`;
    const cast = characters.map(({ name }) => name);
    // Whoever is listed first says what has no name before it.
    const shots = ["", "女孩：走吧。", "再见！"].map((line) => ({
      prompt: "一句话",
      characters: cast,
      line,
    }));
    const planChat = vi.fn(async (_: { message: string }) => ({
      content: JSON.stringify({ characters, shots, materials: { [label]: material } }),
    }));
    Object.assign(canvas.bridge!.mirabo, { planChat });
    const node = canvas.addNode("video", { prompt })!;
    canvas.state.edges.push({ id: "wire", from: wired.id, to: node.id });
    for (const old of document.querySelectorAll("dialog")) old.remove();
    await settled(canvas.openLongfilmSetup(node, { target: 30 }) as Promise<unknown>);
    document.querySelector<HTMLElement>("dialog .primary")!.click();
    const film = () => canvas.state.nodes.find(({ longform }) => (longform as any)?.sourceId === node.id);
    await settled(vi.waitFor(() => expect(film()).toBeDefined()));
    await run(film() as LongNode);
    // The model is asked once. In its message the marker has become the slot, so that it can
    // answer under the same label in materials.
    expect(planChat.mock.calls).toEqual([
      [expect.objectContaining({ message: expect.stringContaining(`来自 @${label} 的主体`) })],
    ]);
    const people = characters.map(({ name, appearance }) => `${name}：${appearance}。`);
    expect(
      films().map(({ prompt: told, refImages, refAudios }) => [
        [refImages.length, refAudios.length],
        people.map((look) => told.includes(look)),
      ]),
    ).toEqual(Array(3).fill([sentWith, looks]));
    expect(sent.filter(({ size }) => size)).toHaveLength(drawn);
    // Else somebody would get another's voice.
    const laid = longformShots(canvas, film() as LongNode);
    // The line without a name is noted as that of 女孩, who is first in the list. The noted speaker
    // later decides whose voice a shot is sent with.
    expect(laid.map(({ longform }) => longform.said)).toEqual(["", "女孩：走吧。", "女孩：再见！"]);
  },
);

test.each([
  ["an idea", "给这款保温杯拍一条广告", 30],
  ["a text that is read out", "这款保温杯，早上装的水，晚上还是热的。".repeat(20), 0],
])("the model that plans %s says what is wired in", async (_, prompt, target) => {
  const laid = await laidFilm(speaks("甲"));
  const { canvas, shots } = laid;
  const written = Array.from({ length: 6 }, (_, at) => ({
    prompt: `特写${at}`,
    line: prompt.slice(at * 63, at * 63 + 63),
    places: [["图2", "@图3", "玄关"][at % 3]],
  }));
  // The model may write a label with or without the sign, and both have to lead to the same
  // picture.
  const materials = { "@图1": "thing", 图2: "place", 图3: "place" };
  const content = JSON.stringify({ shots: written, materials });
  const ask = vi.fn(async (_: { message: string }) => ({ content }));
  Object.assign(canvas.bridge!.mirabo, { chat: ask, planChat: ask });
  const wired = ["保温杯.png", "IMG_1.jpg", "IMG_2.jpg"].map((title) => ({ title }));
  const film = await plannedFilm(laid, { prompt, target, seconds: 85 }, wired);
  expect(ask.mock.calls[0][0].message).toContain("@图1 是「保温杯.png」");
  const sentWith = shots(film).map(({ references }) => references.map(({ role, name }) => `${role} ${name}`));
  // The product is in each shot. A room goes only to the shots that play in it, while a place
  // without a picture gets both rooms to choose from.
  expect(sentWith.slice(0, 3), "a room is not in the next one").toEqual([
    ["product 保温杯.png", "scene IMG_1.jpg"],
    ["product 保温杯.png", "scene IMG_2.jpg"],
    ["product 保温杯.png", "scene IMG_1.jpg", "scene IMG_2.jpg"],
  ]);
  // Of a lead nobody has spoken.
  expect(canvas.state.nodes.filter((one) => one.longfilmAnchor?.groupId === film.id)).toEqual([]);
});

test("a product beside the film that is followed is nobody's face", async () => {
  const laid = await laidFilm(speaks("甲"));
  // The model speaks of 图1, the only picture that it was told of, and says that it is a thing.
  const ask = vi.fn(async (_: { message: string }) => ({
    content: JSON.stringify({ shots: [{ prompt: "图1 倒出咖啡" }], materials: { 图1: "thing" } }),
  }));
  Object.assign(laid.canvas.bridge!.mirabo, { chat: ask });
  const wired = [{ title: "IMG_1.png" }, { type: "video", title: "原片" }] as const;
  const film = await plannedFilm(laid, { prompt: "换成我的咖啡机", seconds: 12 }, [...wired]);
  expect(laid.shots(film)[0].prompt).not.toContain("the person's face");
  await laid.run(film);
  expect(laid.films()[0].prompt).toMatch(/@图2 的产品[\s\S]*@图2 倒出咖啡/);
  expect(laid.films()[0].prompt).not.toContain("主体形象参考");
});

/**
 * 36 characters ten times over, 360 in all. That is enough to be read out for more than a minute,
 * and divides evenly into six lines of 60.
 */
const SCRIPT = "冬天最怕什么？最怕水凉。闺蜜送了我这只保温杯，早上装的水，晚上还是热的。".repeat(10);
const CLERK = { name: "女白领", appearance: "三十岁，短发，米色大衣" };

// Per shot: whether the model lists the woman, and the number of pictures that are sent. With the
// product she makes two and without her it is one. Seen in a single shot she gets no portrait.
// Where no model answers, one presenter is drawn for all six.
test.each([
  ["a woman who recurs", ["保温杯.png"], [CLERK], [1, 1, 0, 1, 0, 1], [2, 2, 1, 2, 1, 2], 1],
  ["people who are seen once", [], [CLERK], [1, 0, 0, 0, 0, 0], [0, 0, 0, 0, 0, 0], 0],
  ["nobody", [], [], [0, 0, 0, 0, 0, 0], [0, 0, 0, 0, 0, 0], 0],
  ["a presenter where no model answers", [], null, [0, 0, 0, 0, 0, 0], [1, 1, 1, 1, 1, 1], 1],
])("a text that is read out is filmed with %s", async (_, photos, characters, seen, pictures, drawn) => {
  const laid = await laidFilm(speaks("甲"));
  const { canvas, run, films, sent } = laid;
  // The lines follow one another without a gap or an overlap, so together they are the whole
  // script. A plan whose lines did not add up to it could be turned down.
  const shots = seen.map((isSeen, at) => ({
    prompt: `画面${at}`,
    line: SCRIPT.slice((at * SCRIPT.length) / 6, ((at + 1) * SCRIPT.length) / 6),
    characters: isSeen ? [CLERK.name] : [],
  }));
  const answer = (more: object) => async () => ({ content: JSON.stringify({ shots, ...more }) });
  // null stands for a model that does not answer, which is something else than an answer without
  // people: the former brings a presenter, the latter nobody.
  const planChat = characters
    ? answer({ characters, materials: { 图1: "thing" } })
    : () => Promise.reject(new Error("没有回答"));
  Object.assign(canvas.bridge!.mirabo, { chat: answer({}), planChat });
  const wired = photos.map((title) => ({ title }));
  await run(await plannedFilm(laid, { prompt: SCRIPT, seconds: 85 }, wired));
  expect(films().map(({ refImages }) => refImages.length)).toEqual(pictures);
  expect(films().map(({ prompt }) => prompt.includes(`${CLERK.name}：${CLERK.appearance}。`))).toEqual(
    seen.map((isSeen) => photos.length > 0 && isSeen === 1),
  );
  expect(sent.filter(({ size }) => size)).toHaveLength(drawn);
});

test("a plan waits for a user who has gone to another project, also when it was made from a wired text", async () => {
  const { canvas, settled } = await laidFilm(speaks("甲"));
  canvas.ui.state.route = "canvas";
  const home = canvas.state.projectName;
  const ask = vi.fn(async () => {
    // The user leaves for another project exactly while the model is thinking, so the answer comes
    // when another canvas is open.
    canvas.setProject("乙");
    return { content: "" };
  });
  Object.assign(canvas.bridge!.mirabo, { planChat: ask });
  const story = canvas.addNode("text", { text: "海边的故事" })!;
  // Only the id is kept, as the project is left and loaded again, and the object from before need
  // not be the one on the canvas afterwards.
  const { id } = canvas.addNode("video", { prompt: "暖色调" })!;
  canvas.state.edges.push({ id: "story", from: story.id, to: id });
  const start = () =>
    settled(canvas.openLongfilmSetup(canvas.nodeById(id)!, { target: 30 }) as Promise<unknown>);
  await start();
  const { length } = ask.mock.calls;
  // Returns to the project and waits until its card is there. Opening the setup earlier would hand
  // it a card that is undefined.
  canvas.setProject(home);
  await settled(vi.waitFor(() => expect(canvas.nodeById(id)).toBeDefined()));
  for (const old of document.querySelectorAll("dialog")) old.remove();
  await start();
  // No further question was put to the model: the plan that came in the absence was kept and is
  // shown. It was made from the wired text too, which has to be recognised as the same after
  // loading.
  expect(ask).toHaveBeenCalledTimes(length);
  expect(document.querySelector("dialog")!.textContent).toContain("合计 0:30");
});

/**
 * Copies a film with what belongs to it. The ids get copy- in front, also the parent's, so the
 * copied shots hang on the copied group. It is a function declaration, so the tests further up may
 * call it.
 */
function copyGroup(canvas: Canvas, group: CanvasNode) {
  const originals = [group, ...canvas.groupChildren(group.id)];
  // Keyed by the old id, so a caller can find the copy of a card that it knows. The references are
  // made the node's own before cloning, because a copy has no connections from which they could be
  // read.
  const copies = new Map(
    originals.map((node) => [
      node.id,
      {
        ...structuredClone(withOwnReferences(canvas.scene, node)),
        id: `copy-${node.id}`,
        parentId: node.parentId && `copy-${group.id}`,
      },
    ]),
  );
  canvas.state.nodes.push(...copies.values());
  // The hook gets the old ids with their copies and the edges, and sees to it that the copied film
  // points to its own cards. It must run after the copies are on the canvas.
  canvas.hooks.copied.run(copies, canvas.state.edges);
  return copies;
}

test("the shots of a copied film hold on to no picture that the copy may draw anew", async () => {
  const { run, canvas, group, shots } = await laidFilm(speaks("甲", "甲"), { keyframesFirst: true });
  await run();
  // Makes sure that the first film does have pictures at this point; without them the next check
  // would say nothing.
  expect(withOwnReferences(canvas.scene, shots()[0]).references).not.toEqual([]);
  const copies = copyGroup(canvas, group);
  // The copies of the shots hold none of these pictures themselves. If they did, a frame or a lead
  // drawn anew in the copy would be sent together with the old one.
  expect(shots().flatMap(({ id }) => copies.get(id)!.references)).toEqual([]);
});

test("the first frames of a copied film name its own lead", async () => {
  const wishes = { storyBible: bibleOf({ 甲: "短发女人", 乙: "" }), keyframesFirst: true };
  const { canvas, group, frames } = await laidFilm(speaks("甲", "乙"), wishes);
  const lead = canvas.state.nodes.find(({ longfilmAnchor }) => longfilmAnchor)!;
  // The lead gets its picture without a run, so its slot can be named in the frames of both films.
  Object.assign(lead, { src: "kelvo-media://media/lead.png", status: "ready" });
  const copy = copyGroup(canvas, group).get(frames()[0].id)!;
  // The copied frame has to find the lead by its new id. Had the link stayed with the old card,
  // the sentence about 图1 would be gone from the copy.
  expect(
    [frames()[0], copy].map((frame) => canvas.promptTextForModel(frame).includes("@图1 是甲。")),
  ).toEqual([true, true]);
});

test("a copied film draws its own pictures and gets its own master", async () => {
  const { run, canvas, group, shots, films } = await laidFilm(speaks("甲", "甲"), {
    keyframesFirst: true,
    audioSource: "original",
  });
  const copies = copyGroup(canvas, group);
  // Runs the copy and leaves the first film alone.
  await run(copies.get(group.id) as LongNode);
  // Both clips have their frame in the first slot and the lead in the second, made for the copy.
  // The shots and the master of the first film are still empty, so nothing was put on the wrong
  // cards.
  expect(films().map(({ prompt }) => /@图1 的本段首帧.*\n.*@图2 的主体形象/.test(prompt))).toEqual([
    true,
    true,
  ]);
  expect([...shots(), canvas.nodeById(group.longform.masterId)].map((node) => node?.status)).toEqual([
    "empty",
    "empty",
    "empty",
  ]);
});

// The first column spells the pictures of a request in their order. With nine places, four photos
// each of two people become four and three, as the product and the room keep theirs. Three people
// get three, two and two. Three photos of two people are eight pictures and go in full.
test.each([
  ["小雅小雅小雅小雅老周老周老周杯子茶馆", ["小雅", "老周"], 4],
  ["小雅小雅小雅老周老周阿梅阿梅杯子茶馆", ["小雅", "老周", "阿梅"], 4],
  ["小雅小雅小雅老周老周老周杯子茶馆", ["小雅", "老周"], 3],
])(
  "who has many photos leaves one to everybody, to the product and to the place: %s",
  async (sent, people, count) => {
    const storyBible = bibleOf(Object.fromEntries(people.map((name) => [name, ""])));
    const { canvas, group, lay, run, films } = await laidFilm(speaks(...people), { storyBible });
    // The subject's card is taken as it is, so the test needs nothing of how such a card is
    // otherwise prepared.
    Object.assign(canvas, { ensureSubjectNode: (node: CanvasNode) => node });
    const wire = (type: string, fields: Partial<CanvasNode>) => {
      const { id } = canvas.addNode(type, fields)!;
      canvas.state.edges.push({ id, from: id, to: group.longform.sourceId! });
    };
    const photo = (name: string, at = 0) => `kelvo-media://media/${name}${at}.png`;
    for (const title of people) {
      // Each photo bears the person's name and a number, so its address tells whose it is. The
      // members come in one card per person and not as single pictures.
      const members = Array.from({ length: count }, (_, at) => ({
        id: `${title}${at}`,
        src: photo(title, at),
      }));
      wire("subject", { title, members: members as CanvasNode["members"] });
    }
    wire("image", { title: "产品 杯子", src: photo("杯子"), status: "ready" });
    wire("image", { title: "场景 茶馆", src: photo("茶馆"), status: "ready" });
    // All the people are in each shot, which makes the places scarce in every request.
    const together = speaks(...people).map((beat) => ({ ...beat, characters: people }));
    await run(await lay(together, { storyBible, replacesGroupId: group.id }));
    // Joins the addresses and leaves only the Chinese characters, so that a list of pictures reads
    // as the row of names in the table. Each shot has to have the same one, whoever speaks in it.
    const shown = films().map(({ refImages }) => `${refImages}`.replace(/[^\p{Script=Han}]/gu, ""));
    expect(shown).toEqual(people.map(() => sent));
  },
);
