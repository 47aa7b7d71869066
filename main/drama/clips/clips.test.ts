/*
 * Holds the clip audit, the extraction of specs, the repair of compiled prompts and the parallel
 * compiler to one fixture film. `CLIP` passes the audit as it is, and most tests change one thing
 * in it or in the storyboard table, so that whatever is reported or rewritten comes from that
 * change. `worded` changes the prompt, `tableWith` the table, and `guardAt` sets up another film
 * state. The guard made at the top is shared, so a test that alters its rows must make one of its
 * own.
 */
import { expect, test } from "vitest";
import { CLIP, guardAt, PICTURES, TABLE, tableWith } from "../film.fixture";
import { auditStoryboardDialogue } from "../storyboard/audit";
import { compileAllClipsParallel } from "./compiler";
import { normalizeCompiledH3Prompt, parseCompiledPrompt, withDroppedLines } from "./normalize";
import { extractClipSpecs, formatSlotEnglishDesc } from "./specs";

const { guard } = guardAt(6);
/**
 * Puts type and reason of each issue into one string. It is empty only when nothing was found, so
 * a test can ask for a clean report with `toBe("")` or for one reason with `toContain`. The change
 * is spread last and wins over the fields of `CLIP`.
 */
const reasonsAgainst = (change: object, judge = guard) =>
  judge
    .auditVideoPrompt({ ...CLIP, ...change })
    .issues.map(({ issue_type, reason }) => issue_type + reason)
    .join("\n");
/**
 * With a string or a regex without the g flag only the first match is replaced. When `old` is not
 * in the prompt nothing changes, and a row that expects a clean report would then pass without
 * testing its wording. In `text`, `$1` stands for the first group.
 */
const worded = (old: string | RegExp, text: string) => ({ prompt: CLIP.prompt.replace(old, text) });
const specsOf = (storyboardTable = TABLE, { state } = guard) =>
  extractClipSpecs({ storyboardTable, generatedImages: state.generatedImages });

// The other tests lean on this one: if the untouched clip had an issue, a reason found after a
// change would prove nothing.
test("a clean clip passes", () => expect(reasonsAgainst({})).toBe(""));

// Each row gives a piece of the expected message and the change that must cause it. Other issues
// may come along, as only `toContain` is asked. In the last row 7000 characters take the place of
// one word, which lifts the prompt over the limit of 7400.
test.each([
  ["不能为空", { prompt: " " }],
  ["overall_soundscape", worded("overall_soundscape:", "")],
  ["必须严格输出 N/A", worded("N/A", "Soft piano")],
  ["no subtitles", worded("A still hold", "There are no subtitles. A still hold")],
  ["不在分镜表里", worded("三年的菜钱都是我出的，您翻翻看", "我明天就搬回娘家再也不来")],
  ["起始时间", worded("00:04.000", "00:16.000")],
  ["首镜", worded("[Shot 1]", "[Shot 1] At 00:01.000,")],
  ["4–15 秒", { seconds: 20 }],
  ["@图4", { reference_node_ids: ["lead", "rival", "room"] }],
  ["Clip02_KF1", { reference_node_ids: ["lead", "rival", "room", "frame2"] }],
  ["7400", worded("Quiet", "Quiet. ".repeat(1000))],
])("a clip is refused for %s", (reason, change) => expect(reasonsAgainst(change)).toContain(reason));

// Forbidden wordings stand beside harmless ones that look alike: "8K" is refused and "8kg" is not,
// an apron is refused in a film about a mop and not in one that sells aprons. The user's message
// tells which product is sold. An empty last column means that no issue may be found.
test.each([
  ["a garment that nobody wears", "产品：旋转拖把", "apron", "围裙"],
  ["an apron that is sold", "产品：防油围裙", "apron", ""],
  ["a word that makes films look generated", "产品：旋转拖把", "8K", "8K"],
  ["a weight", "产品：旋转拖把", "8kg", ""],
  ["a label", "产品：旋转拖把", 'bottle, whose label reads "春风牌去油洗涤剂",', ""],
  ["a sign", "产品：旋转拖把", "hand 指向木匾，匾上刻着「老王牛肉面馆」，and", ""],
  ["a hand that is no camera", "产品：旋转拖把", "arm slowly pushes the ledger across; it", ""],
  ["hot water", "产品：养生壶", "hand tips the kettle and pours; it", ""],
  ["an accident", "产品：养生壶", "hand knocks over the glass kettle; it", "带盖茶壶"],
  ["steam", "产品：养生壶", "steam slowly drifts up; it", ""],
  ["a slow camera", "产品：旋转拖把", "face: a slow push in; it", "slow push"],
])("%s in a clip", (_, message, word, reason) => {
  // The wording lands in a sentence of its own before the still hold, so the row with "8kg" reads
  // "Her 8kg moves."
  const found = reasonsAgainst(
    worded("A still hold", `Her ${word} moves. A still hold`),
    guardAt(6, { message }).guard,
  );
  // An empty string as the pattern would match every report. `/^$/` matches only the empty one, so
  // harmless rows demand that nothing at all is reported.
  expect(found).toMatch(reason || /^$/);
});

// The false rows hold the traps: 响 within 影响 and 响应, 声 within 大声 and 无声, and a voice that trembles
// are no sound effects.
test.each([
  ["门铃叮当一响", true],
  ["窗外有滴水声", true],
  ["火锅咕嘟冒泡", true],
  ["雨打窗的声音传来", true],
  ["账本落在桌上", false],
  ["她大声说话", false],
  ["影响不大，一片无声，无人响应", false],
  ["她的声音发抖", false],
])("a clip in whose shots %s has a sound in them: %s", (what, isHeard) => {
  const shots = `全程保持画面干净。\n[Shot 1] 近景，她眉峰一挑，${what}。\n[Shot 2] At 00:04.000, 反打，<Subject 2> 嘴角一抿。\n`;
  // Only the body between the two headings is replaced. The headings stay, so the clip is not
  // reported for a missing field instead.
  const reasons = reasonsAgainst(
    worded(/(?<=detailed_description:\n)[\s\S]*?(?=\noverall_soundscape)/, shots),
  );
  // The issue is expected where no sound is heard, hence the negation.
  expect(reasons.includes("纯画面动作")).toBe(!isHeard);
});

// The thud is the sound that the fixture names. Without it the English clip must still pass,
// unlike a Chinese one whose shots name no sound.
test("an English clip is not searched for words that are heard", () =>
  expect(reasonsAgainst(worded("with a thud", "while the kettle sings"))).toBe(""));

test("a clip that its storyboard marks 无产品 may show a parcel, and a first clip that it does not may show the product", () => {
  const parcel = worded("A still hold", "A courier's package lands on the desk. A still hold");
  // Title, segment index and keyframe move to the second clip together, so that the clip agrees
  // with itself and with the rows of the storyboard that belong to it.
  const late = {
    ...parcel,
    title: "Clip02｜加码",
    segment_index: 2,
    reference_node_ids: ["lead", "rival", "room", "frame2"],
  };
  const marked = (flag: string) => {
    const { guard: its } = guardAt(6);
    // The rows are changed in place, which is why `marked` makes a new guard for each flag. A cell
    // that has neither 含产品 nor 无产品 stays as it is.
    for (const row of its.state.storyboardTableSnapshot!.rows) row[1] = row[1]!.replace(/[含无]产品/, flag);
    return its;
  };
  expect(reasonsAgainst(late, marked("无产品"))).not.toContain("产品白底图");
  expect(reasonsAgainst(late, marked("含产品"))).toContain("产品白底图");
  // The first clip carries the product picture here and must come out wholly clean, not merely
  // free of the one reason.
  expect(
    reasonsAgainst({ reference_node_ids: ["lead", "rival", "room", "frame1", "cloth"] }, marked("含产品")),
  ).toBe("");
});

// The product picture `cloth` is bound to the second clip alone. The cell also shows what counts
// as spoken: of 无尘【冷笑】「这个家不归你管」2s only the words in quotes become a dialogue line, without name,
// mood or length.
test("each clip gets its own shots and keyframes, and the product only where it is shown", () => {
  const specs = specsOf(tableWith([1, 3, "无尘【冷笑】「这个家不归你管」2s"]));
  expect(specs).toMatchObject([
    { seconds: 15, reference_node_ids: ["lead", "rival", "room", "frame1"] },
    { seconds: 15, reference_node_ids: ["lead", "rival", "room", "frame2", "cloth"] },
  ]);
  expect(specs[0].dialogue_lines[0]).toBe("这个家不归你管");
  // Starts are counted from the beginning of the clip and not of the film, so the second clip
  // begins at 0 again.
  expect(specs[1].shots.map(({ relStartSec }) => relStartSec)).toEqual([0, 4, 8, 11.5]);
});

const CAST = {
  ...PICTURES,
  uncle: ["角色_3_沈国强", ""],
  chen: ["角色_4_陈志远", ""],
  keeper: ["角色_5_宿管赵阿姨", ""],
  aunt: ["角色_6_李阿姨", ""],
  // Nobody is there twice.
  dressed: ["角色_2_周桂芬_礼服", ""],
} satisfies typeof PICTURES;
// A person joins the clip by speaking or by being seen in the action, not by being talked about:
// 「你去问陈志远要钱」 adds nobody. Part of a name is enough where it fits one picture, as 宿管 does for
// 宿管赵阿姨, but 王阿姨 must not be taken for 李阿姨.
test.each([
  ["陈志远【怒】「把钱还我」2s（4字）", "", ["chen"]],
  ["丈夫陈志远：把钱还我", "", ["chen"]],
  ["林晚【怒】「还钱」电话里（陈志远）：「没有」", "", ["chen"]],
  ["陈志远对林晚说：「把钱还我」", "", ["chen"]],
  ["宿管【冷】「关门了」", "", ["keeper"]],
  ["楼下李阿姨【急】「关门了」", "", ["aunt"]],
  ["王阿姨【急】「关门了」", "", []],
  ["林晚【怒】「你去问陈志远要钱」3s（8字）", "", []],
  ["林晚：你去问陈志远要钱", "林晚说「找陈志远去」，一位阿姨走过", []],
  ["「把钱还我」", "陈志远拍桌", ["chen"]],
])("beside the first three a clip has whoever else speaks or is seen: %s %s", (cell, action, others) => {
  const { guard: its } = guardAt(6, {}, CAST);
  const specs = specsOf(tableWith([1, 3, cell], [1, 2, action]), its);
  const people = specs.map(({ slots }) => slots.filter(({ category }) => category === "base_character"));
  const first = ["lead", "rival", "uncle"];
  // The changed row belongs to the first clip, so the second one keeps just the first three. This
  // also shows that people found in one clip do not spill into the next.
  expect(people.map((slots) => slots.map(({ node_id }) => node_id))).toEqual([[...first, ...others], first]);
});

// The last column says whether the line calls her the lead and whether it has words on her figure.
// Those words need a woman clearly over twenty: 28 and 二十八 qualify, while 18, 十七八 and 二十岁不到 do
// not. A child in the description rules them out even beside an age of 28.
test.each([
  ["28 岁女性，穿开衫", "lead figure"],
  ["二十八岁，女，有个当兵的男友", "lead figure"],
  ["高一女生，穿蓝白校服", "lead"],
  ["高二学姐，穿百褶裙校服", ""],
  ["16-18 岁女生，穿校服", "lead"],
  ["18 岁高三女生，穿校服", "lead"],
  ["十七八岁的女孩，扎着辫子", "lead"],
  ["二十岁不到的女生，穿校服", "lead"],
  ["高二女生，旁边是 35 岁的女老师", "lead"],
  ["28 岁女性领着的 8 岁女儿", "lead"],
  ["30 岁男性，爱着一个女人", ""],
  ["32 岁，林家女婿，穿西装", ""],
  ["45 岁面馆老板，围裙，络腮胡", ""],
])("what is said of the lead who was drawn from %s: %s", (prompt, told) => {
  // The title 角色_1_主角 tells no sex, so what the test sees has to come from the description the
  // picture was drawn from.
  const its = guardAt(6, { message: "女主要漂亮" }, { ...PICTURES, lead: ["角色_1_主角", prompt] }).guard;
  const [spec] = specsOf(TABLE, its);
  const line = formatSlotEnglishDesc(spec.slots[0]);
  // Each half is `false` or its label, so a failure shows which of the two went wrong.
  expect([line.includes("female lead") && "lead", line.includes("silhouette") && "figure"]).toEqual([
    told.includes("lead") && "lead",
    told.includes("figure") && "figure",
  ]);
  // A model that leaves the words out is put right, or left alone.
  const bare = "<Subject 1>: Character from @图1; keep exact wardrobe.";
  const written = worded(/<Subject 1>: .*/, bare);
  // The audit and the normaliser must agree with the spec: the missing words are reported and put
  // in for the same rows, and for no others.
  expect(reasonsAgainst(written, its).includes("身材比例")).toBe(told.includes("figure"));
  expect(normalizeCompiledH3Prompt(written.prompt, spec).includes("silhouette")).toBe(
    told.includes("figure"),
  );
});

test("what a model leaves out is put in, and its lines stay as they are", () => {
  const [spec] = specsOf();
  // These words are refused in the prose of a prompt. Here they are part of what somebody says,
  // and spoken lines must come through unchanged.
  const line = "no subtitles 这个家的钱";
  const careless = CLIP.prompt
    .replace("N/A", "Soft piano")
    .replace(/^Raw unedited.*\n/m, "")
    .replace("这个家的钱", line);
  const prompt = normalizeCompiledH3Prompt(careless, spec);
  // Asks for the opening statement right below its heading, the two shots after it, and N/A back
  // at the very end in place of the piano.
  expect(prompt).toMatch(
    /detailed_description:\nRaw unedited.*\n\[Shot 1\].*\n\[Shot 2\].*\n+overall_soundscape:[\s\S]*N\/A$/,
  );
  expect(prompt).toContain(line);
});

const [ASKS, ANSWERS] = ["这个家不归你管", "那账本归谁管"];
// The columns after the name are the storyboard cell, the lines the model wrote, the lines
// expected afterwards and the tag that must speak the restored line. With the first line written
// and the second dropped, both are expected, the second from `<Subject 1>`. A line that the model
// has reworded is left alone, and nothing is added beside it.
test.each([
  [
    "the second speaker",
    `周桂芬【冷笑】「${ASKS}」3.2s（7字）林晚：「${ANSWERS}」`,
    [ASKS],
    [ASKS, ANSWERS],
    "<Subject 1>",
  ],
  ["the first speaker", `周桂芬：${ASKS}；林晚：${ANSWERS}`, [ANSWERS], [ASKS, ANSWERS], "<Subject 2>"],
  ["nobody", `周桂芬：「${ASKS}」林晚：「${ANSWERS}」`, [ASKS, ANSWERS], [ASKS, ANSWERS], ""],
  [
    "a line that it has changed",
    `周桂芬：「${ASKS}」林晚：「${ANSWERS}」`,
    ["家里不归你管"],
    ["家里不归你管"],
    "",
  ],
  ["somebody without a picture", `周桂芬：「${ASKS}」邻居：「${ANSWERS}」`, [ASKS], [ASKS], ""],
  ["whoever speaks to another", `周桂芬：「${ASKS}」邻居对林晚：「${ANSWERS}」`, [ASKS], [ASKS], ""],
])("where two speak in a shot and the model leaves out %s", (_, cell, written, spoken, speaker) => {
  const [spec] = specsOf(tableWith([1, 3, cell]));
  // Only the first quoted line of the clip is replaced, so all the written lines stand in the
  // first shot.
  const { prompt } = worded(/"[^"]+"/, written.map((line) => `"${line}"`).join(" "));
  const [shot] = withDroppedLines(prompt, spec, false).split("[Shot 2]");
  expect([...shot.matchAll(/"([^"]+)"/g)].map(([, line]) => line)).toEqual(spoken);
  if (speaker)
    expect(shot).toMatch(
      new RegExp(`${speaker} speaks in Chinese [^"]*"${spoken.find((line) => !written.includes(line))}"`),
    );
  const [last] = withDroppedLines(prompt, spec, true).split("[Shot 2]");
  // With `true` as the last argument, the line of a speaker who has no picture comes back as an
  // off-screen voice. With `false`, above, it stays out.
  expect(last.includes("off-screen voice")).toBe(cell.includes("邻居"));
});

const SPEAKS = "speaks in Chinese with brisk 1.3x rapid short-drama cadence without mid-sentence pause:";
// The last two columns are what the shot must contain and what it must not. A wrong tag goes
// together with its voice: when the line of `<Subject 2>` turns out to be the lead's, "hoarse" has
// to disappear too. Where the sentence names two people, or the speaker has no picture, the
// model's wording stands.
test.each<[string, string, string, string, string]>([
  [
    "takes the rival for the lead",
    `林晚：「${ASKS}」`,
    `<Subject 2>, with a hoarse voice, ${SPEAKS} "${ASKS}"`,
    `<Subject 1> ${SPEAKS}`,
    "hoarse",
  ],
  [
    "is right",
    `周桂芬：「${ASKS}」`,
    `<Subject 2>, with a hoarse voice, ${SPEAKS} "${ASKS}"`,
    `<Subject 2>, with a hoarse voice, ${SPEAKS}`,
    "<Subject 1> speaks",
  ],
  [
    "is right of whoever speaks to another",
    `林晚→周桂芬：「${ASKS}」`,
    `<Subject 1> ${SPEAKS} "${ASKS}"`,
    "<Subject 1> speaks",
    "<Subject 2>",
  ],
  [
    "is right of whoever is seen as somebody else",
    `林晚（在周桂芬身体里）：「${ASKS}」`,
    `<Subject 2> ${SPEAKS} "${ASKS}"`,
    "<Subject 2> speaks",
    "<Subject 1>",
  ],
  [
    "names who is spoken to",
    `林晚：「${ASKS}」`,
    `She turns to <Subject 2>, ${SPEAKS} "${ASKS}"`,
    "turns to <Subject 2>,",
    "<Subject 1> speaks",
  ],
  [
    "names two",
    `周桂芬：「${ASKS}」`,
    `<Subject 2>, in the doorway, hears how <Subject 1> ${SPEAKS} "${ASKS}"`,
    "hears how <Subject 1>",
    "<Subject 2> speaks",
  ],
  [
    "has somebody without a picture",
    `邻居：「${ASKS}」`,
    `<Subject 2> ${SPEAKS} "${ASKS}"`,
    "<Subject 2> speaks",
    "<Subject 1> speaks",
  ],
  [
    "has a short answer that stands in another line, too",
    "周桂芬：「好不好」林晚：「好」",
    `<Subject 2> ${SPEAKS} "好不好" <Subject 1> ${SPEAKS} "好"`,
    `<Subject 1> ${SPEAKS} "好"`,
    "<Subject 3>",
  ],
])("a line is said by whom the storyboard names where the model %s", (_, cell, written, kept, gone) => {
  const [spec] = specsOf(tableWith([1, 3, cell]));
  // `$1` puts the shot marker back, and the lookahead leaves the second shot where it is.
  const { prompt } = worded(/(\[Shot 1\])[\s\S]*?(?=\n\[Shot 2\])/, `$1 ${written}`);
  // Cuts out the first shot alone, as the tags also stand in the definitions and in other shots.
  const shot = normalizeCompiledH3Prompt(prompt, spec).split("[Shot 1]")[1].split("[Shot 2]")[0];
  expect(shot).toContain(kept);
  expect(shot).not.toContain(gone);
});

// 老板 is the beginning of 老板娘, so a search for the shorter name also hits the longer one. The model
// gives the second line to the lead, and each line must end up with its own speaker.
test("老板 says their own line also where 老板娘 is in the clip", () => {
  const its = guardAt(6, {}, { ...PICTURES, boss: ["角色_3_老板", ""], wife: ["角色_4_老板娘", ""] }).guard;
  const [spec] = specsOf(tableWith([1, 3, `老板：「${ASKS}」老板娘：「${ANSWERS}」`]), its);
  const { prompt } = worded(/"[^"]+"/, `"${ASKS}" <Subject 1> ${SPEAKS} "${ANSWERS}"`);
  const shot = normalizeCompiledH3Prompt(prompt, spec).split("[Shot 1]")[1].split("[Shot 2]")[0];
  expect(shot).toContain(`<Subject 3> ${SPEAKS} "${ASKS}"`);
  expect(shot).toContain(`<Subject 4> ${SPEAKS} "${ANSWERS}"`);
});

test("who speaks is known by the picture, also where the model numbers the people itself", () => {
  const [spec] = specsOf();
  const { prompt } = worded("from @图1 (", "from @图1, the daughter-in-law of the woman in @图2 (");
  // `3 - at` turns 1 into 2 and 2 into 1. Numbering the people the other way round and then
  // normalising must give the same text as normalising first, which proves that no step relies on
  // the fixed numbers.
  const swapped = (text: string) => text.replace(/<Subject ([12])>/g, (_, at) => `<Subject ${3 - at}>`);
  expect(normalizeCompiledH3Prompt(swapped(prompt), spec)).toBe(
    swapped(normalizeCompiledH3Prompt(prompt, spec)),
  );
  // Takes out what the lead says, so that the restored line has to find her tag under either
  // numbering.
  const silent = prompt.replace(/<Subject 1> speaks immediately[^"]*"[^"]+"/, "");
  expect(withDroppedLines(swapped(silent), spec, false)).toBe(swapped(withDroppedLines(silent, spec, false)));
});

// The film has two clips, so two calls start. The first fails with status 402 and the second gets
// an unreadable answer, which would normally call for another try. Exactly two calls show that
// neither a retry nor the fallback model was used, and the 2 credits of the useless answer still
// count.
test("after a fatal error no other clip asks again, and every answer is counted", async () => {
  const { guard: xijuGuard } = guardAt(6);
  const broke = Object.assign(new Error("额度不足"), { status: 402 });
  let [calls, credits] = [0, 0];
  async function chatStream() {
    calls += 1;
    if (calls === 1) throw broke;
    // Holds the second answer back until the failure of the first call has been noticed.
    await new Promise(setImmediate);
    return { content: "读不懂", credits: 2 } as any;
  }
  const onCredits = (spent: number) => void (credits += spent);
  const compile = compileAllClipsParallel({
    xijuGuard,
    onCredits,
    storyboardTable: TABLE,
    model: "a",
    fallbackModel: "b",
    mirabo: { chatStream },
  });
  // `toBe` asks for the very same error object, so its status reaches the caller unwrapped.
  await expect(compile).rejects.toBe(broke);
  expect([calls, credits]).toEqual([2, 2]);
});

// Long runs of one piece are what makes a careless regular expression backtrack. The pieces are
// those that the patterns look for: quotes, numbers, tags, negations, sides and names.
test.each([" ", "「", '"', "1", "1.", "no ", "<Subject 1> ", "[Shot 1] ", "@图1", "左侧林晚", "Shot 1｜"])(
  "no audit hangs on a flood of '%s'",
  (piece) => {
    // `repeat` drops the fraction, so "no " is repeated 2333 times.
    const flood = piece.repeat(7000 / piece.length);
    // Counts processor time and not the clock, so other work on the machine matters less. The
    // value is in microseconds, and the limit below is 1.5 seconds for all steps together.
    const began = process.cpuUsage();
    reasonsAgainst(worded("Referencing", flood));
    normalizeCompiledH3Prompt(worded("Referencing", flood).prompt, specsOf()[0]);
    withDroppedLines(worded("Referencing", flood).prompt, specsOf(tableWith([1, 3, flood]))[0], true);
    auditStoryboardDialogue(tableWith([1, 0, flood], [2, 2, flood], [3, 3, flood]), {
      includeStructure: true,
    });
    guard.validateToolCall("generate_image", { title: "Clip01_KF2", prompt: flood, ratio: "9:16" });
    expect(process.cpuUsage(began).user / 1000).toBeLessThan(1500);
  },
);

const H3 = "subject_definitions:\na\ndetailed_description:\nb";
// The draft within the thoughts has a `prompt` key as well and must not be taken for the answer. A
// prompt given as a list of lines is joined with line breaks.
test.each([
  ["alone", H3],
  ["behind thoughts about another", `<think>{"prompt":"subject_definitions: 草稿"}</think>${H3}`],
  ["wrapped in something", JSON.stringify({ response: { prompt: H3 } })],
  ["in pieces", JSON.stringify({ prompt: H3.split("\n") })],
])("a compiled prompt is found %s", (_, answer) => expect(parseCompiledPrompt(answer)).toBe(H3));
