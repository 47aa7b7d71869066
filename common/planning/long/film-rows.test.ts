/*
 * Checks the way from a model's answer to the rows of a long film, with scripted answers in place
 * of a model. The first half covers how often a question is asked and how loosely written plans
 * are read; the second covers how a script is divided and matched to its pictures, and how
 * reference videos and frame notes are handled. Most cases use a limit of 15 seconds per
 * generation. Pictures and lines carry their index, so an expected value shows at once which shot
 * was kept, merged or moved.
 */
import { expect, test, vi } from "vitest";
import type { PlanChatRequest } from "../../chat";
import { directorBand } from "../../models/longfilm";
import { samplesOf } from "./analysis";
import { parseDirectorPlanJson } from "./director-plan";
import { buildEvents } from "./events";
import {
  type Ask,
  requestLongfilmPeople,
  requestLongfilmRefShots,
  requestLongfilmScriptShots,
  requestLongfilmShots,
  tokensFor,
} from "./film-requests";
import { type IdeaFilm, ideaRows } from "./idea-rows";
import { repeatedRows, scriptRows, splitScriptLocally } from "./script-rows";
import { planShots } from "./shot-planner";

/**
 * Whatever a case does not name stays at the limit of 15 seconds and the hybrid mode; `more` comes
 * last and overrides both.
 */
const film = (target: number, more: Partial<IdeaFilm> = {}): IdeaFilm => ({
  idea: "创意",
  target,
  modelMax: 15,
  mode: "hybrid",
  ...more,
});
/**
 * Numbered pictures and lines let a case spoil exactly one shot by replacing its text, such as 画1.
 */
const beats = (...seconds: number[]) =>
  seconds.map((one, at) => ({ seconds: one, prompt: `画${at}`, line: `话${at}` }));

// Two generations of 15 seconds could fill 30 seconds, yet the least is three. At 12 seconds a
// single segment is allowed.
test.each([
  [30, [3, 4]],
  [34, [3, 5]],
  [20, [3, 3]],
  [12, [1, 3]],
])("the director's band for %i s", (target, band) => {
  expect(directorBand(film(target))).toEqual(band);
});

// In the second case four beats exceed the three that 12 seconds allow: those of 1 and 2 seconds
// become one, its pictures joined by a space and its lines without, and all three last 4 seconds.
// In the last, two beats stretch to 15 seconds each and the rest of the 60 stays open, because a
// structured idea must not become a picture itself.
test.each([
  ["beats keep their seconds", film(30), beats(6, 12, 12), ["6 画0 话0", "12 画1 话1", "12 画2 话2"]],
  [
    "too many are merged, and the end stays",
    film(12),
    beats(5, 1, 2, 4),
    ["4 画0 话0", "4 画1 画2 话1话2", "4 画3 话3"],
  ],
  ["a plain idea fills what is left", film(30), beats(15), ["15 画0 话0", "15 创意 "]],
  [
    "a structured one is never copied",
    film(60, { isStructured: true }),
    beats(5, 5),
    ["15 画0 话0", "15 画1 话1"],
  ],
])("%s", (_, asked, given, rows) => {
  // An empty line leaves a trailing space, as in the row that the plain idea fills.
  expect(ideaRows(asked, given).shots.map(({ span, prompt, line }) => `${span} ${prompt} ${line}`)).toEqual(
    rows,
  );
});

/**
 * The seconds need not add up to the film's 30: four shots of 10 are accepted as well, since the
 * count decides whether the director is asked again.
 */
const answer = (count: number) => JSON.stringify({ shots: beats(...Array(count).fill(10)) });
// For 30 seconds the band is three to four shots. Six are sent back once, and the second plan is
// taken even with five; if it cannot be read or the request fails, the six remain. A missing or
// refused picture also costs a second question, but when the repeat has the same gap the shots are
// kept, as their lines are still of use. A line that merely sounds like a refusal is speech and
// costs nothing.
test.each([
  ["inside the band", [answer(3)], 3],
  ["outside, then corrected to whatever", [answer(6), answer(5)], 5],
  ["outside, then unreadable", [answer(6), "稍等"], 6],
  ["outside, then failed", [answer(6), new Error("断了")], 6],
  ["no plan, then one", ["好的", answer(3)], 3],
  ["with a line that has no picture", [answer(4).replace("画1", ""), answer(4)], 4],
  ["twice with a line that has no picture", Array(2).fill(answer(4).replace("画1", "")), 4],
  ["twice with a refusal for one", Array(2).fill(answer(4).replace("画1", "我无法生成这个画面")), 4],
  ["with a refusal for a picture", [answer(4).replace("画1", "我无法生成这个画面"), answer(4)], 4],
  ["with an apology for one", [answer(4).replace("画1", "抱歉，这个请求违反了内容政策"), answer(4)], 4],
  ["with a line that sounds like a refusal", [answer(3).replace("话1", "对不起，我不能帮你")], 3],
  ["with usual slips", [answer(3).replaceAll("}", ",}").replaceAll("话", '“话”\n"话"')], 3],
  ["twice no plan", ["好的", answer(3).slice(0, -9)], "规划模型两次都没写出完整的分镜"],
])("the director answers %s", async (_, answers: (string | Error)[], count) => {
  // What is left over at the end shows how many questions were asked, so a case fails both when
  // the director is asked too rarely and when a further answer would be needed.
  const left = [...answers];
  const result = await requestLongfilmShots(async () => {
    const content = left.shift() ?? expect.unreachable();
    if (content instanceof Error) throw content;
    return { content };
  }, film(30)).then(
    ({ shots }) => shots.length,
    ({ message }) => message.split("，")[0],
  );
  // For a failure the result is its message up to the first comma, which lets one column hold
  // either a count or an error.
  expect([result, left]).toEqual([count, []]);
});

test.each(["无", "（无台词）", "N/A", "None", "null", false, "—"])(
  "nobody says or draws %j where a model means nothing",
  (nothing) => {
    // The second and third lines guard against reading too much as nothing: one begins with 没有 and
    // the other ends in a colon, yet both are real speech.
    const shots = [
      { prompt: "画", line: nothing, firstFramePrompt: nothing, sfx: nothing, characters: [nothing] },
      { prompt: "面", line: "没有人来。" },
      { prompt: "面", line: "听我说：" },
    ];
    expect(parseDirectorPlanJson(JSON.stringify({ shots }))?.shots).toMatchObject([
      { line: "", firstFramePrompt: "", sfx: "", characters: [] },
      { line: "没有人来。" },
      { line: "听我说：" },
    ]);
  },
);

/**
 * 17 generations of 15 seconds, planned without any events, so the reference case wants 17
 * descriptions, too.
 */
const LONG = planShots({ duration: 17 * 15, modelMax: 15 });
test.each<[string, (ask: Ask) => Promise<unknown[]>]>([
  ["an idea", async (ask) => (await requestLongfilmShots(ask, film(120))).shots],
  [
    "written segments",
    async (ask) => (await requestLongfilmPeople(ask, Array(17).fill("[Shot 1] 她走了。"))).shots,
  ],
  ["a text", (ask) => requestLongfilmScriptShots(ask, "她走了。".repeat(200), 170, 15)],
  ["a reference", async (ask) => (await requestLongfilmRefShots(ask, "创意", LONG)).beats],
])("the plan of a long film from %s is whole at once", async (_, request) => {
  // The answer comes to 7440 characters. At 450 tokens a segment, 17 segments allow 7650, so it
  // just fits; a smaller allowance would cut the JSON off and cause a second call.
  const shots = Array(17).fill({ seconds: 7, prompt: "画".repeat(400), line: "走" });
  // Each character is a token.
  const ask = vi.fn(async ({ maxTokens }: { maxTokens?: number }) => ({
    content: JSON.stringify({ shots }).slice(0, maxTokens),
  }));
  // The count proves that the answer arrived uncut, the single call that nobody had to ask again.
  expect([(await request(ask)).length, ask.mock.calls.length]).toEqual([17, 1]);
});

test("a gateway that counts tokens in whole numbers plans a video of any length", () => {
  // 87.52 / 15 is about 5.83 segments. Rounded up to 6 they give 2700, whereas the bare product
  // would be a fraction, about 2625.6.
  expect(tokensFor((2 * 43.76) / 15)).toBe(2700);
});

test("who is in written segments is asked again when an answer leaves one out, and not a third time", async () => {
  const girl = { prompt: "她", characters: ["女孩"] };
  async function asked(...counts: number[]) {
    // The mock has recorded the current call before its body runs, so the length less one is the
    // index of this answer.
    const ask = vi.fn(async (_: { message: string }) => ({
      content: JSON.stringify({ shots: Array(counts[ask.mock.calls.length - 1]).fill(girl) }),
    }));
    const plan = await requestLongfilmPeople(ask, ["[Shot 1] 女孩坐下。", "[Shot 1] 她走了。"]).catch(
      () => undefined,
    );
    return [plan?.shots.length, ask.mock.calls.length];
  }
  // Two segments are given. In the last case the third answer would fit, but the second miss
  // already throws, which the helper turns into undefined.
  expect(await Promise.all([asked(2), asked(1, 2), asked(1, 3, 2)])).toEqual([
    [2, 1],
    [2, 2],
    [undefined, 2],
  ]);
});

test("a director's shot is read whatever it looks like", () => {
  // The pictures hide under differing names, as text, list or object, and the number under 画面 must
  // not win over the real prompt. The last entry has neither picture nor line and is dropped.
  const shots = [
    {
      画面: 1,
      Prompt: { text: "画" },
      line: { speaker: "小林", text: "你好" },
      seconds: "8 秒",
      characters: "小林、阿明",
    },
    {
      scene: ["画", "面"],
      dialogue: [{ line: "走" }],
      duration: 7,
      first_frame_prompt: "首帧",
      characters: [{ name: "小林" }],
    },
    { visual: { 主体: "画", 动作: "面" }, line: { speaker: "小林", dialogue: "坐" }, seconds: 6 },
    { purpose: "没有画面" },
  ];
  const plan = parseDirectorPlanJson(
    JSON.stringify({ plan: { segments: shots, style_bible: { content: "暖" } } }),
  );
  // Lists are compared with their length, so the three expected shots also prove that the fourth
  // is gone.
  expect(plan).toMatchObject({
    styleBible: "暖",
    shots: [
      { prompt: "画", line: "你好", seconds: 8, characters: ["小林", "阿明"] },
      { prompt: "画\n面", line: "走", seconds: 7, firstFramePrompt: "首帧", characters: ["小林"] },
      { prompt: "画\n面", line: "坐", seconds: 6 },
    ],
  });
});

// Names go before the words when several turns are listed. A line that already begins with its
// speaker does not get the name twice, and further fields such as the emotion are left out.
test.each([
  [
    "apart",
    [
      { speaker: "小禾", text: "师傅，去车站。" },
      { speaker: "陈师傅", emotion: "热情", text: "好嘞！" },
    ],
    "小禾：师傅，去车站。\n陈师傅：好嘞！",
  ],
  [
    "also before the words",
    [
      { role: "小禾", line: "小禾：走吧。" },
      { role: "旁白", line: "天黑了。" },
    ],
    "小禾：走吧。\n旁白：天黑了。",
  ],
  ["of no turn", ["走吧。", "天黑了。"], "走吧。\n天黑了。"],
])("a director who lists the speakers %s tells who says what", (_, line, said) => {
  expect(parseDirectorPlanJson(JSON.stringify({ shots: [{ prompt: "画", line }] }))?.shots[0].line).toBe(
    said,
  );
});

/**
 * One entry has its looks under `description`, the other under `appearance`, and the ids differ
 * from the names, so a plan must be read through both.
 */
const CAST = [
  { id: "c1", name: "小雨", description: "短发，黄雨衣" },
  { id: "2", name: "陈默", appearance: "灰大衣" },
];
// The shot is followed by the line and the people expected of it. A speaker's name is written
// before the words when it differs from the first person listed, and left out when it is the same
// or unknown to the film; a narrator keeps it. In the counting case 2 is also the id of 陈默, but
// the numbers there are part of the speech and must not turn into names.
test.each<[string, object, string, string[]]>([
  [
    "lists people by their ids",
    { characters: ["2", "c1"], line: "c1：走吧。" },
    "小雨：走吧。",
    ["陈默", "小雨"],
  ],
  [
    "names the speaker of a single line",
    { characters: ["陈默", "小雨"], line: { speaker: "c1", text: "走吧。" } },
    "小雨：走吧。",
    ["陈默", "小雨"],
  ],
  [
    "names them beside it",
    { characters: ["陈默"], line: "走吧。", speaker: "小雨" },
    "小雨：走吧。",
    ["陈默"],
  ],
  [
    "names whom the shot lists first",
    { characters: ["小雨"], line: [{ speaker: "小雨", text: "走吧。" }] },
    "走吧。",
    ["小雨"],
  ],
  [
    "names somebody whom the film does not know",
    { characters: ["小雨"], line: { speaker: "女主", text: "走吧。" } },
    "走吧。",
    ["小雨"],
  ],
  [
    "names them as heard from outside",
    { characters: ["陈默"], line: "走吧。", speaker: "小雨（画外音）" },
    "小雨（画外音）：走吧。",
    ["陈默"],
  ],
  [
    "counts what is said",
    { characters: ["小雨"], line: "1：先烧水。\n2：再下面。" },
    "1：先烧水。\n2：再下面。",
    ["小雨"],
  ],
  [
    "has a narrator",
    { characters: ["小雨"], line: { speaker: "旁白", text: "天黑了。" } },
    "旁白：天黑了。",
    ["小雨"],
  ],
])("a director's people keep their names, looks and lines where a shot %s", (_, shot, line, characters) => {
  // The bracketed remark is stripped from the first key and its id becomes a name. The second key,
  // with a file ending, must stay apart, or it would overwrite the first.
  const materials = { "图1（小雨）": "c1", "图1.png": "thing" };
  const shots = [{ prompt: "画", ...shot }];
  const plan = parseDirectorPlanJson(JSON.stringify({ characters: CAST, materials, shots }));
  expect(plan).toMatchObject({
    materials: { 图1: "小雨", "图1.png": "thing" },
    shots: [{ line, characters }],
  });
  expect(plan!.characters.map(({ appearance }) => appearance)).toEqual(["短发，黄雨衣", "灰大衣"]);
});

// `hasNobody` is true when the director says that there is nobody, or has just a narrator, who is
// heard and not seen. It stays undefined when nothing was said of people, or when an empty list is
// contradicted by a shot that names one. A narrator listed first moves behind the people who are
// seen.
test.each([
  ["of nobody", { characters: [] }, [], true],
  ["of none by name", { characters: ["无"] }, [], true],
  [
    "of people in its shots only",
    { characters: [], shots: [{ prompt: "画", characters: ["林夏"] }] },
    [],
    undefined,
  ],
  ["of names alone", { characters: ["林夏"] }, ["林夏"], undefined],
  ["of a narrator first", { characters: ["旁白（女声）", "林夏"] }, ["林夏", "旁白（女声）"], undefined],
  [
    "of a narrator alone",
    { characters: ["Narrator"], shots: [{ prompt: "画", characters: ["Narrator"] }] },
    ["Narrator"],
    true,
  ],
  ["nothing of people", {}, [], undefined],
])("a director who tells %s", (_, told, names, hasNobody) => {
  // `told` is spread last, so a case may replace the default shot by one with people.
  const plan = parseDirectorPlanJson(JSON.stringify({ shots: [{ prompt: "画" }], ...told }))!;
  expect([plan.characters.map(({ name }) => name), plan.hasNobody]).toEqual([names, hasNobody]);
});

test("a director says who speaks, what is wired in, and whether the film is drawn", () => {
  const told = (more: object) =>
    parseDirectorPlanJson(JSON.stringify({ shots: [{ prompt: "画" }], ...more }));
  // Keys lose their @, and codes are recognised with a remark behind them or in Chinese. The empty
  // answer is kept as it is: it says that the model could not tell.
  const materials = { "@图1": "小林", 图2: "Thing（保温杯）", 图3: "", 音1: "音乐" };
  expect(told({ is_drawn: true, materials, speakers: ["小林", "旁白", "店员"] })).toMatchObject({
    isDrawn: true,
    speakers: ["小林", "店员"],
    materials: { 图1: "小林", 图2: "thing", 图3: "", 音1: "music" },
  });
  // An explicit false reads like no answer at all, and a word where an object belongs yields no
  // materials.
  for (const more of [{}, { isDrawn: false, materials: "无" }]) {
    const plan = told(more);
    expect([plan?.isDrawn, plan?.materials]).toEqual([undefined, {}]);
  }
});

// A plain string is divided at commas and 、, while entries of a list stay whole, since a comma
// there may belong to a description. Blank entries vanish and spaces around a name are trimmed.
test.each([
  [
    ["林夏（女主，25岁）", "Anna, the baker"],
    ["林夏（女主，25岁）", "Anna, the baker"],
  ],
  ["林夏，老周、 阿明", ["林夏", "老周", "阿明"]],
  [
    [" 林夏 ", "", { name: "老周，店主" }],
    ["林夏", "老周，店主"],
  ],
])("the people of a shot that lists %j", (characters, names) => {
  const plan = parseDirectorPlanJson(JSON.stringify({ shots: [{ prompt: "画", characters }] }));
  expect(plan?.shots[0].characters).toEqual(names);
});

// Ranges that follow on one another are positions in the film: 10-22 lasts 12 seconds, and
// 00:10–01:02 lasts 52. The same range twice cannot be positions, so 8-10 is an estimate and gives
// its lower figure. A lone 00:10 is a length.
test.each([
  [
    ["0-10", "10-22", "22-30"],
    [10, 12, 8],
  ],
  [
    ["00:00-00:10", "00:10–01:02"],
    [10, 52],
  ],
  [
    ["00:10", "8 秒（约 20 字）"],
    [10, 8],
  ],
  [
    ["8-10 秒", "8-10 秒"],
    [8, 8],
  ],
])("shots that last %j", (written, lengths) => {
  // The first frame's text stands beside the picture to make sure that it is not mistaken for it.
  const shots = written.map((duration) => ({ video_prompt: "画", firstFramePrompt: "首帧", duration }));
  const plan = parseDirectorPlanJson(JSON.stringify({ shots }));
  expect(plan?.shots.map(({ seconds, prompt }) => [seconds, prompt])).toEqual(
    lengths.map((length) => [length, "画"]),
  );
});

// The total is needed where shots tell only their beginnings: the last starts at 22 and lasts
// until 30, thus 8 seconds. With ends alone, the first is measured from 0.
test.each([
  ["begin", [{ start: 0 }, { start: "00:10" }, { start: 22 }]],
  ["begin, in one field", [{ timecode: "00:00" }, { timecode: "00:10" }, { timecode: "00:22" }]],
  ["play, in one field", [{ time_range: "0-10" }, { time_range: "10-22" }, { time_range: "22-30" }]],
  ["end", [{ end: 10 }, { end_time: "22s" }, { end: 30 }]],
  [
    "begin and end",
    [
      { start: 0, end: 10 },
      { start: 10, end: 22 },
      { start: 22, end: 30 },
    ],
  ],
])("the lengths of shots that only tell when they %s", (_, times) => {
  const shots = times.map((time) => ({ prompt: "画", ...time }));
  const plan = parseDirectorPlanJson(JSON.stringify({ shots }), { total: 30 });
  expect(plan?.shots.map(({ seconds }) => seconds)).toEqual([10, 12, 8]);
});

const SENTENCE = "一二三四五，六七八九十。";
// The lengths force a division: 200 seconds need at least 14 segments of 15, and 44 seconds need
// three although the model gave one beat. The last two scripts have no sentence's end to divide
// at, so a comma or any place in the text must do.
test.each([
  ["beyond ten segments", SENTENCE.repeat(90), 200, false],
  ["one beat for all", SENTENCE.repeat(18), 44, true],
  ["no sentence's end", "一二三四五，".repeat(30), 44, true],
  ["no mark at all", "字".repeat(200), 44, true],
])("a script %s fits the model and loses no word", async (_, script, total, isAnswered) => {
  const { shots } = await scriptRows(script, total, 15, isAnswered ? [{ line: script, prompt: "画" }] : null);
  expect(shots.map(({ line }) => line).join("")).toBe(script);
  // The last row ends exactly with the film, and no row leaves the range of 4 to 15 seconds.
  expect([shots.at(-1)!.end, shots.filter(({ span }) => span > 15 || span < 4)]).toEqual([total, []]);
  if (isAnswered) {
    expect(new Set(shots.map(({ prompt }) => prompt))).toEqual(new Set(["画"]));
    // Rows are counted from one here, and the first does not count as a repetition: its picture is
    // the original.
    expect(repeatedRows(shots)).toEqual(shots.slice(1).map(({ index }) => index + 1));
  }
});

test.each([
  [102, [9, 31, 17, 26, 12, 38, 21, 9, 31, 17, 26, 12, 38, 21, 9, 31, 17, 26, 12, 38, 21]],
  [43, [39, 40, 37, 38, 34]],
])(
  "each segment of a text of %d s has a picture of its own when its model keeps to what it is told",
  async (total, lengths) => {
    // The full stop makes each sentence one character longer than its figure. The 43 seconds thus
    // hold 193 characters, of which 60 are said to fit a segment, so no two of these sentences go
    // together.
    const sentences = lengths.map((length) => `${"字".repeat(length)}。`);
    const script = sentences.join("");
    async function ask({ message }: { message: string }) {
      // Both figures are read out of the request itself, so a change of its wording has to be made
      // here as well; a figure that is not found becomes NaN, and no comparison with it holds.
      const [most, room] = [/最多切成：(\d+)/, /大约 (\d+) 个字符/].map((told) =>
        Number(told.exec(message)?.[1]),
      );
      const lines = [""];
      for (const sentence of sentences) {
        // Packs as an obedient model would: a sentence goes into the current line unless that
        // would exceed the room it was told.
        if ((lines.at(-1) + sentence).length > room) lines.push("");
        lines.push(lines.pop() + sentence);
      }
      expect(lines.length).toBeLessThanOrEqual(most);
      return { content: JSON.stringify({ shots: lines.map((line, at) => ({ line, prompt: `画${at}` })) }) };
    }
    const { shots } = await scriptRows(
      script,
      total,
      15,
      await requestLongfilmScriptShots(ask, script, total, 15),
    );
    expect(repeatedRows(shots)).toEqual([]);
  },
);

test("a short text is not divided where its sentences need no room: each segment pays for a first frame", async () => {
  const script = "院子里的桂花开了满树，风一吹就落在晒匾里。".repeat(5);
  expect((await scriptRows(script, 24, 15, null)).shots).toHaveLength(2);
  const ask = vi.fn(async (_: PlanChatRequest) => ({ content: '{"shots":[{"line":"","prompt":"桂花"}]}' }));
  await requestLongfilmScriptShots(ask, script, 24, 15);
  // 24 seconds need two segments at the least, and two is also the most. The line about the limit
  // must therefore end without a number of characters, which would only invite a third.
  expect(ask.mock.calls[0][0].message).toMatch(/最多切成：2 段.*\n单段上限：15 秒\n/);
});

test("the pictures of a script keep step with its reading, whose pauses its text does not tell", async () => {
  // The reader takes twice as long over the third part.
  const paces = [1, 1, 1, 1, 2, 2, 1, 1, 1, 1];
  const lines = [2, 2, 2, 2, 2].map((count) => SENTENCE.repeat(count));
  const timeOf = (sentence: number) =>
    5 * paces.slice(0, sentence).reduce((sum, pace) => sum + pace, 0) + 0.2;
  // Answers when each line begins, in seconds, by counting the sentences of those before it. The
  // 0.2 from `timeOf` stands for a reader who does not start at once.
  async function listen(asked: string[]) {
    const sentences = asked.map((line) => line.length / SENTENCE.length);
    return sentences.map((_, at) => timeOf(sentences.slice(0, at).reduce((sum, count) => sum + count, 0)));
  }
  const answered = lines.map((line) => ({ line, prompt: "画" }));
  const startsWith = async (heard: typeof listen) =>
    (await scriptRows(lines.join(""), 60, 15, answered, heard)).shots.map(({ start }) => start);
  // What is longer than one generation is divided.
  expect(await startsWith(listen)).toEqual([0, 10, 20, 30, 40, 50]);
  // When nothing was heard, the equally long lines share the time evenly: 60 / 5 = 12 seconds.
  expect(await startsWith(async () => [])).toEqual([0, 12, 24, 36, 48]);
});

const SCRIPT = "第一句，很短。“第二句”在这里！第三句说完了。";
// Text that no answered line covers goes to the picture before it, as the skipped middle sentence
// does. Marks left out by the model do not matter. When the lines are empty, both pictures are
// still used, in their order.
test.each([
  [
    "whole",
    ["第一句很短", "第二句在这里第三句说完了"],
    ["第一句，很短。 0", "“第二句”在这里！第三句说完了。 1"],
  ],
  [
    "without the middle",
    ["第一句，很短。", "第三句说完了。"],
    ["第一句，很短。“第二句”在这里！ 0", "第三句说完了。 1"],
  ],
  ["without the end", ["第一句，很短。", "第二句"], ["第一句，很短。 0", "“第二句”在这里！第三句说完了。 1"]],
  [
    "in other words",
    ["第一句，很短。", "第二段在这儿。"],
    ["第一句，很短。“第二句”在这里！ 0", "第三句说完了。 1"],
  ],
  ["without its lines", ["", ""], ["第一句，很短。“第二句”在这里！ 0", "第三句说完了。 1"]],
])("a script that a model splits %s keeps every word, under its picture", async (_, lines, rows) => {
  const answered = lines.map((line, at) => ({ line, prompt: String(at) }));
  const { shots } = await scriptRows(SCRIPT, 24, 15, answered);
  const under = (picture: string) => shots.filter(({ prompt }) => prompt === picture).map(({ line }) => line);
  // A picture may cover several rows, so their lines are joined before comparing, and the test
  // does not depend on where a row was cut.
  expect(["0", "1"].map((picture) => `${under(picture).join("")} ${picture}`)).toEqual(rows);
});

/**
 * Two sentences begin with 上个月. A search for a line's first letters alone would find the wrong
 * one, which the cases below rely on.
 */
const HOME = [
  "上个月我去了外地，家里只剩爸爸一个人。",
  "他说他会做饭，让我别担心。",
  "上个月底我回家，看见厨房冒着烟。",
  "他笑着说，你回来得正好。",
];
// The last case is the hardest: without 底 the third line begins 上个月我, exactly like the first
// sentence, and still has to be found at its own place.
test.each([
  ["another order", 0, "我去了外地", "我去外地了"],
  ["no first letter", 1, "他说他", "说他"],
  ["a letter too many", 1, "让我别", "你让我别"],
  ["a wrong first letter", 2, "上个", "下个"],
  ["a wrong letter in a phrase that stood before", 2, "月底我回家", "月我回家"],
])("a copied line with %s moves no picture of a script", async (_, at, letters, copied) => {
  // `with` returns a changed copy, so HOME remains the correct script for the comparison and the
  // other cases.
  const lines = HOME.with(at, HOME[at].replace(letters, copied));
  const answered = lines.map((line, picture) => ({ line, prompt: String(picture) }));
  const { shots } = await scriptRows(HOME.join(""), 40, 15, answered);
  expect(shots.map(({ line, prompt }) => `${line} ${prompt}`)).toEqual(
    HOME.map((line, picture) => `${line} ${picture}`),
  );
});

// Three descriptions are wanted. A short answer is sent back once and replaced only by a complete
// one; fewer, or a failed request, leave the first in use. A picture refused twice becomes empty
// instead of being dropped, so the third keeps its place.
test.each([
  ["as many as asked", [answer(3)], ["画0", "画1", "画2"]],
  ["too few, then all", [answer(2), answer(3)], ["画0", "画1", "画2"]],
  ["too few, then fewer", [answer(2), answer(1)], ["画0", "画1"]],
  ["twice with a refusal", Array(2).fill(answer(3).replace("画1", "我无法生成这个画面")), ["画0", "", "画2"]],
  ["too few, then nothing", [answer(2), new Error("断了")], ["画0", "画1"]],
])("the shots of a reference video are described: %s", async (_, answers: (string | Error)[], pictures) => {
  const left = [...answers];
  const ask = async () => {
    const content = left.shift() ?? expect.unreachable();
    if (content instanceof Error) throw content;
    return { content };
  };
  // Cuts at 10 and 20 make three events of 10 seconds, and with them the three shots that the
  // answers are measured against.
  const plan = planShots({
    events: buildEvents({ duration: 30, sceneCuts: [10, 20] }).events,
    duration: 30,
    modelMax: 15,
  });
  const { beats } = await requestLongfilmRefShots(ask, "创意", plan);
  expect([beats.map(({ prompt }) => prompt), left]).toEqual([pictures, []]);
});

test("notes find their frames by number when some are missing", () => {
  const note = (i: unknown) => ({ i, observed: `画${i}` });
  // The comma before the closing brace is not valid JSON; the notes have to be read regardless.
  const seen = (notes: unknown[]) =>
    samplesOf([1, 3, 5], `{"frames":${JSON.stringify(notes)},}`).map(
      ({ time, observed }) => `${time} ${observed}`,
    );
  // Numbers count from one and may be strings: 3 belongs to the third frame, at 5 seconds,
  // although it is the second note.
  expect(seen([note(1), note("3")])).toEqual(["1 画1", "5 画3"]);
  // None of these numbers fits one of the three frames, so the notes are taken in order and the
  // fourth is left over.
  expect(seen([note(7), note(8), note(9), note(10)])).toEqual(["1 画7", "3 画8", "5 画9"]);
});

test("sentences are packed whole", () => {
  const lines = (script: string, count: number) => splitScriptLocally(script, count).map(({ line }) => line);
  // Three equal sentences do not halve evenly; the first part gets two instead of a sentence being
  // split.
  expect(lines(SENTENCE.repeat(3), 2)).toEqual([SENTENCE.repeat(2), SENTENCE]);
  // The line break becomes a space, without which the two English sentences would run together.
  expect(lines("Good morning!\nCome in", 1)).toEqual(["Good morning! Come in"]);
});
