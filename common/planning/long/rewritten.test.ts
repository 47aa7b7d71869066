/*
 * Pins down what `asRewritten` makes of a shot row after its user has changed the prompt or the
 * line. Each test passes the changed row, the texts from before and the names of the known people;
 * some add a table of other names, or what a model has read in the new prompt. The results show
 * how cast, spoken line, quoted words and `said` are kept in step with one another. Where the text
 * alone does not settle who speaks, `said` is expected to be undefined rather than guessed.
 */
import { expect, test } from "vitest";
import type { Called } from "./people";
import type { LongfilmPlanShot } from "./records";
import { asRewritten } from "./rewritten";

/**
 * The cast lets a case give only the fields it is about; the timing fields of a real row are
 * missing here.
 */
const row = (fields: Partial<LongfilmPlanShot>) => fields as LongfilmPlanShot;

// The columns are the new prompt, the cast and the first frame. A pronoun, a general word such as
// 女孩 or a prompt that names nobody keeps the cast as it was; only a known name changes it.
test.each([
  ["老周拿起一只木碗端详", ["老周"], ""],
  ["老周看着林夏", ["林夏", "老周"], ""],
  ["她笑了", ["林夏"], ""],
  ["空无一物的阳台", ["林夏"], ""],
  ["女孩拿起一只木碗", ["林夏"], ""],
  ["坐在窗边给妈妈打电话", ["林夏"], ""],
  ["林夏拿起一只木碗", ["林夏"], "林夏站在厨房"],
])("a row that is changed to %s shows %j", (prompt, characters, firstFramePrompt) => {
  const before = { prompt: "林夏拿起一只木碗", line: "好看。" };
  const told = { firstFramePrompt: "林夏站在厨房", sfx: "木碗轻碰桌面" };
  const given = row({ ...before, prompt, characters: ["林夏"], ...told });
  // The `&&` ties the sound to the first frame: a row that expects no first frame expects no sound
  // either. The last row, whose prompt is the same as before, keeps both.
  expect(asRewritten(given, before, ["林夏", "老周"])).toMatchObject({
    characters,
    firstFramePrompt,
    sfx: firstFramePrompt && told.sfx,
  });
});

// The columns are the old prompt, the new one, the cast before and the cast after. A known name
// can take the place of a general word (女孩坐着 to 爸爸坐着 swaps 小雅 for 爸爸) or join it (妈妈推门进来 adds 妈妈).
// 一个人 drops whoever is not named with it, and a stranger such as 医生 changes nobody.
test.each([
  ["两人碰杯，妈妈笑着摇头", "两人碰杯，妈妈笑着点头", ["小雅", "妈妈"], ["小雅", "妈妈"]],
  ["两人碰杯，妈妈笑着摇头", "母女俩碰杯，妈妈笑着点头", ["小雅", "妈妈"], ["小雅", "妈妈"]],
  ["小雅和妈妈碰杯", "小雅一个人举杯", ["小雅", "妈妈"], ["小雅"]],
  ["@图2 在揉面，抬头微笑", "@图2 在揉面，小雅从背后抱住她", ["妈妈"], ["妈妈", "小雅"]],
  ["她拿起碗", "妈妈拿起碗，和其他客人弹吉他", ["小雅"], ["妈妈"]],
  ["她放下她的包", "妈妈放下他的包", ["小雅"], ["妈妈"]],
  ["她在哪", "小雅在哪", undefined, undefined],
  ["包饺子，热气腾腾", "包饺子，小雅偷吃", ["小雅", "妈妈"], ["小雅", "妈妈"]],
  ["女儿回头，妈妈挥手", "女儿回头，爸爸挥手", ["小雅", "妈妈"], ["小雅", "爸爸"]],
  ["女孩坐着", "爸爸坐着", ["小雅"], ["爸爸"]],
  ["小雅给爸爸打电话", "爸爸接起电话", ["小雅"], ["爸爸"]],
  ["她送别老人", "她送别医生", ["小雅"], ["小雅"]],
  ["女孩给客人倒水", "女孩给老人倒水", ["小雅"], ["小雅"]],
  ["小雅放下她的包", "小雅放下包", ["小雅", "妈妈"], ["小雅", "妈妈"]],
  ["两人在公园，小雅骑着车", "妈妈一个人推着车", ["小雅", "妈妈"], ["妈妈"]],
  ["女孩写作业", "女孩看漫画，妈妈推门进来", ["小雅"], ["小雅", "妈妈"]],
  ["老太太收衣服", "老太太收衣服，爸爸关窗", ["妈妈"], ["妈妈", "爸爸"]],
])("%s that is changed to %s", (before, prompt, characters, expected) => {
  const given = row({ prompt, line: "", characters });
  // `toEqual` holds the order, too: those who were in the cast stay in front, so 妈妈 comes before
  // 小雅 when 小雅 joins her, although the list of names has them the other way round.
  expect(asRewritten(given, { prompt: before, line: "" }, ["小雅", "妈妈", "爸爸"]).characters).toEqual(
    expected,
  );
});

/**
 * Other names and picture marks lead to the names of the cast; one mark can stand for two people,
 * joined by 、.
 */
const CALLED = { 朵朵: "孙女", "@图2": "孙女", "@图3": "爷爷、孙女", "@图4": "" };
test.each([
  ["朵朵骑远了", ["孙女"]],
  ["@图2 骑远了", ["孙女"]],
  ["@图3 骑远了", ["爷爷", "孙女"]],
  ["朵朵拿起 @图4", ["孙女"]],
  ["爷爷推着朵朵", ["爷爷", "孙女"]],
  ["爷爷看着朵朵的妈妈", ["爷爷"]],
])("whoever is called otherwise is who they are: %s", (prompt, characters) => {
  // Only the speaker in front of the colon is turned into 孙女. The 朵朵 within the spoken words has
  // to stay, since that is what is heard.
  const given = row({ prompt, line: "朵朵：朵朵会骑车啦！", characters: ["爷爷"] });
  const changed = asRewritten(given, { prompt: "爷爷抹眼泪", line: "" }, ["爷爷", "孙女"], CALLED);
  expect(changed).toMatchObject({ prompt, line: "孙女：朵朵会骑车啦！" });
  // Both sides are sorted, so this test says who is in the cast and nothing about their order.
  expect(changed.characters?.toSorted()).toEqual(characters.toSorted());
});

/**
 * Two speakers with one quote each. `TOLD` has the same words with a speaker before each, while
 * the `line` field used below runs them together without names.
 */
const CAFE = "[Shot 1] 女孩笑着说：「一杯拿铁。」 店员点头：「好的，稍等。」";
const TOLD = "女孩：一杯拿铁。\n店员：好的，稍等。";

// The new field has to be dealt out to the two quotes again. What still matches shows where one
// speaker ends: 谢谢！ between the two goes to the girl, behind both to the clerk, and 今天 joins the
// clerk's sentence that it opens. Whoever is left without words gets （不出声） in the prompt and no
// row in `said`.
test.each([
  [
    "一杯美式。好的，稍等。",
    "「一杯美式。」 店员点头：「好的，稍等。」",
    "女孩：一杯美式。\n店员：好的，稍等。",
  ],
  ["一杯拿铁。马上来！", "「一杯拿铁。」 店员点头：「马上来！」", "女孩：一杯拿铁。\n店员：马上来！"],
  ["一杯美式。没有了。", "「一杯美式。」 店员点头：「没有了。」", "女孩：一杯美式。\n店员：没有了。"],
  ["一杯拿铁。", "「一杯拿铁。」 店员点头：（不出声）", "女孩：一杯拿铁。"],
  ["", "（不出声） 店员点头：（不出声）", ""],
  [
    "一杯拿铁。好的，稍等。谢谢！",
    "「一杯拿铁。」 店员点头：「好的，稍等。谢谢！」",
    "女孩：一杯拿铁。\n店员：好的，稍等。谢谢！",
  ],
  [
    "一杯拿铁。今天好的，稍等。",
    "「一杯拿铁。」 店员点头：「今天好的，稍等。」",
    "女孩：一杯拿铁。\n店员：今天好的，稍等。",
  ],
  [
    "一杯拿铁。谢谢！好的，稍等。",
    "「一杯拿铁。谢谢！」 店员点头：「好的，稍等。」",
    "女孩：一杯拿铁。谢谢！\n店员：好的，稍等。",
  ],
  [
    "你好，一杯拿铁。好的，稍等。",
    "「你好，一杯拿铁。」 店员点头：「好的，稍等。」",
    "女孩：你好，一杯拿铁。\n店员：好的，稍等。",
  ],
])("what the field of a written shot says is said once: %s", (line, quoted, said) => {
  const before = { prompt: CAFE, line: "一杯拿铁。好的，稍等。" };
  const changed = asRewritten(row({ ...before, line, said: TOLD }), before, ["女孩"]);
  expect([changed.prompt, changed.said]).toEqual([`[Shot 1] 女孩笑着说：${quoted}`, said]);
});

// The old words are replaced only where the prompt quotes them. The sign 营业中 is a quote as well,
// but not the old line, so it stays.
test.each([
  ["女孩大喊：“我站起来了！”", "女孩大喊：“冲啊！”"],
  ["女孩推开门，门牌上写着「营业中」", "女孩推开门，门牌上写着「营业中」"],
])("a changed line is said in place of the old one, also where a director quotes it: %s", (prompt, now) => {
  const before = { prompt, line: "我站起来了！" };
  expect(asRewritten(row({ ...before, line: "冲啊！" }), before, ["小海"]).prompt).toBe(now);
});

// New words go to whoever stands in the same place, as long as the same people come in the same
// order. When they trade places or one is gone, `said` is dropped.
test.each([
  ["她小声说「回家吧」，老人点头「走。」", "女孩：回家吧\n老人：走。"],
  ["她说「好的」，老人点头「走吧」", "女孩：好的\n老人：走吧"],
  ["老人说「走吧」，她点头「好的」", undefined],
  ["她说「走吧」", undefined],
])("with the same people in their places each says what stands there: %s", (prompt, said) => {
  const before = { prompt: "她说「走吧」，老人说「好的」", line: "" };
  const given = row({ ...before, prompt, said: "女孩：走吧\n老人：好的" });
  expect(asRewritten(given, before, ["女孩"]).said).toBe(said);
});

// The other direction: an edited quote is carried into `line`. A sign is not, as it was never part
// of the line, and moving or deleting a quote leaves the line as it was.
test.each([
  ["小雅喊：“下雪啦！”，跑出门", "小雅喊：“放烟花啦！”，妈妈回头", "小雅：放烟花啦！妈妈：慢点。"],
  ["门上写着「营业中」，小雅推门", "门上写着「休息中」，小雅推门", "小雅：下雪啦！妈妈：慢点。"],
  ["小雅喊「下雪啦」，妈妈说「慢点」", "妈妈说「慢点」，小雅喊「下雪啦」", "小雅：下雪啦！妈妈：慢点。"],
  ["小雅喊「下雪啦」，妈妈说「慢点」", "妈妈说「慢点」", "小雅：下雪啦！妈妈：慢点。"],
])("whoever changes a line where the text quotes it has changed the line: %s", (prompt, now, line) => {
  const before = { prompt, line: "小雅：下雪啦！妈妈：慢点。" };
  expect(asRewritten(row({ ...before, prompt: now }), before, ["小雅", "妈妈"]).line).toBe(line);
});

test("a line that two people share in a written shot follows its text, too", () => {
  const before = { prompt: CAFE, line: "一杯拿铁。好的，稍等。" };
  // The list of names is empty, so the half that was changed has to be found by its words alone;
  // the clerk's half stays.
  const changed = asRewritten(row({ ...before, prompt: CAFE.replace("拿铁", "美式") }), before, []);
  expect(changed.line).toBe("一杯美式。好的，稍等。");
});

test("a changed line is said, too, in a prompt that was written without pictures", () => {
  // The quote sits inside a prompt made of labelled sections, and nothing around it may change.
  const fields =
    "integrated_multimodal_description: [Shot 1] 女孩说：「雨停了再走。」\n\noverall_soundscape: 雨声";
  const before = { prompt: fields, line: "雨停了再走。" };
  const changed = asRewritten(row({ ...before, line: "锅里还有半碗。" }), before, []);
  expect(changed.prompt).toBe(fields.replace("雨停了再走。", "锅里还有半碗。"));
});

const LINE = "小雅：下雪啦！妈妈：慢点。";
// The columns are the new prompt, what the model read, the cast and the line. The reading goes
// before the guess from the text: an empty `seen` clears the cast, whereas the empty balcony in
// the first test, which has no reading, keeps it.
test.each([
  ["小雅和她碰杯", { seen: ["小雅", "妈妈"] }, ["小雅", "妈妈"], LINE],
  [
    "爸爸和妈妈碰杯",
    { seen: ["爸爸", "妈妈"], says: "爸爸" },
    ["爸爸", "妈妈"],
    "爸爸：下雪啦！妈妈：慢点。",
  ],
  ["小雅看着妈妈的照片", { seen: ["小雅"] }, ["小雅"], LINE],
  ["阿兰和妈妈碰杯", { seen: ["小雅", "妈妈"], renamed: { 阿兰: "小雅" } }, ["小雅", "妈妈"], LINE],
  ["空荡荡的阳台", { seen: [] }, [], LINE],
])(
  "whoever a model has read in %s is there, and says what the other has said",
  (prompt, read, cast, line) => {
    const before = { prompt: "小雅和妈妈碰杯", line: LINE };
    // The cases differ in which fields they give, so they are cast to one shape; the speaker is 小雅
    // unless a case says otherwise.
    const { seen, says = "小雅", renamed = {} } = read as { seen: string[]; says?: string; renamed?: Called };
    const present = { seen, renamed, says: [{ speaker: says, text: "下雪啦！" }] };
    const given = row({ ...before, prompt, characters: ["小雅", "妈妈"] });
    expect(asRewritten(given, before, ["小雅", "妈妈", "爸爸"], {}, present)).toMatchObject({
      characters: cast,
      line,
      isRead: true,
    });
  },
);

// The new speaker is taken from the reading even if the line was changed as well or the model
// gives only part of it, 下雪 for 下雪啦！. A speaker that the user has typed, 妈妈 in place of 小雅, wins
// over the reading.
test.each([
  ["whose line was changed, too", "小雅：下雨啦！", "下雨啦！", "爸爸：下雨啦！"],
  ["whose line is not told word for word", "小雅：下雪啦！", "下雪", "爸爸：下雪啦！"],
  ["whose speaker was written", "妈妈：下雪啦！", "下雪啦！", "妈妈：下雪啦！"],
])("whoever has taken somebody's place speaks as a model has read it: one %s", (_, line, text, said) => {
  const before = { prompt: "小雅推开窗", line: "小雅：下雪啦！" };
  const present = { seen: ["爸爸"], renamed: {}, says: [{ speaker: "爸爸", text }] };
  const given = row({ prompt: "爸爸推开窗", line, characters: ["小雅"] });
  expect(asRewritten(given, before, ["小雅", "妈妈", "爸爸"], {}, present).line).toBe(said);
});

// The cast has the long name and the line the short one. Both must count as the same person, or 爸爸
// would not take over the line.
test.each(["小雅（女主，8岁）", "班长小雅"])(
  "somebody else says what %s has said under a shorter name",
  (name) => {
    const before = { prompt: "小雅推开窗", line: "小雅：下雪啦！" };
    const present = { seen: ["爸爸"], renamed: {}, says: [{ speaker: "爸爸", text: "下雪啦！" }] };
    const given = row({ ...before, prompt: "爸爸推开窗", characters: [name] });
    expect(asRewritten(given, before, [name, "爸爸"], {}, present).line).toBe("爸爸：下雪啦！");
  },
);

test("a written shot whose speaker is another is nobody's whom its film was told of", () => {
  const before = { prompt: "[Shot 1] 女孩坐在门槛上，说「坐吧」", line: "坐吧" };
  const given = row({
    ...before,
    prompt: "[Shot 1] 老人蹲在门槛上，说「坐吧」",
    said: "女孩：坐吧",
    characters: ["女孩"],
  });
  // 老人 is not among the known names. Without a reading the words can be given to nobody, though
  // they are unchanged; with one, both cast and `said` name 老人.
  const present = { seen: ["老人"], says: [{ speaker: "老人", text: "坐吧" }], renamed: {} };
  expect(asRewritten(given, before, ["女孩"]).said).toBeUndefined();
  expect(asRewritten(given, before, ["女孩"], {}, present)).toMatchObject({
    characters: ["老人"],
    said: "老人：坐吧",
  });
});

// The quote that is the same as before is still the sign and leaves `said` alone. New words in its
// place might be speech, so `said` is no longer settled.
test.each([
  ["营业中", ""],
  ["有人吗", undefined],
])("who takes another's place beside a sign does not read it out: %s", (quote, said) => {
  const before = { prompt: "[Shot 1] 女孩推开门，门上写着「营业中」", line: "" };
  const prompt = before.prompt.replace("女孩", "老人").replace("营业中", quote);
  const given = row({ ...before, prompt, said: "", characters: ["女孩"] });
  expect(asRewritten(given, before, ["女孩", "老人"])).toMatchObject({ said, characters: ["老人"] });
});

test("a subject of a written shot is whoever is defined so", () => {
  // Both prompts define both people and differ only in the number that is used in the shot.
  // Finding a name among the definitions is therefore not enough: 2 leads to 老周, 1 to 林夏.
  const told = (subject: number) =>
    `subject_definitions:\n<Subject 1> 林夏，短发\n<Subject 2> 老周，白发\n\ndetailed_description: [Shot 1] <Subject ${subject}> 说「坐吧」`;
  const before = { prompt: told(2), line: "坐吧" };
  const given = { ...before, prompt: told(1), said: "老周：坐吧", characters: ["老周"] };
  expect(asRewritten(row(given), before, ["林夏", "老周"])).toMatchObject({
    characters: ["林夏"],
    said: undefined,
  });
});

test("a narrator who reads a line without a name before it goes on when somebody comes into the shot", () => {
  const before = { prompt: "江水入海", line: "水回家了。", characters: ["旁白"] };
  // The narrator is heard and not seen, so the reading leaves him out. He has to stay in the cast
  // all the same, with 小水滴 added behind him, and keep his line.
  const present = { seen: ["小水滴"], says: [], renamed: {} };
  const now = asRewritten({ ...before, prompt: "小水滴入海" }, before, ["小水滴", "旁白"], {}, present);
  expect(now).toMatchObject({ line: "水回家了。", characters: ["旁白", "小水滴"] });
});
