/*
 * Checks how the people of a film that is made clip by clip are told apart, named and matched with
 * voices. Small builders turn prompts into a film, speakersOf names who speaks in it, and
 * whoSpeaksIn gives a question with numbered entries, or undefined where nothing is open. The
 * question's read turns a JSON answer into `called`, which goes back into the same film or a later
 * one to show what it settles. The numbers in an answer follow the order of people, lines and
 * voices, so reordering a film changes what its answers mean.
 */
import { expect, test } from "vitest";
import { type FilmTalk, speakersOf, withVoiceOf } from "./film-speakers";
import { whoSpeaksIn } from "./speaker-question";

const TITLES: Record<string, string> = { a: "图1_角色_1_婆婆", b: "图2_角色_2_小姑", c: "IMG_2.jpg" };
/**
 * Clip ids are positions as text, so clips.get("0") is the first prompt. `more` is spread last and
 * can replace any default, titleOf included.
 */
const filmOf = (prompts: string[], more: Partial<FilmTalk> = {}): FilmTalk => ({
  clips: prompts.map((prompt, at) => ({ id: `${at}`, prompt })),
  voices: [],
  titleOf: (id) => TITLES[id] ?? "",
  ...more,
});
/**
 * Each person gets a shot and one line, counted anew in every clip: 第1句话 is the first person's
 * line wherever it occurs. The blank line ends the definitions, and a test below inserts another
 * subject there.
 */
const clipOf = (...people: string[]) =>
  `subject_definitions:\n${people.map((who, at) => `<Subject ${at + 1}>: ${who}`).join("\n")}\n\ndetailed_description:\n${people
    .map((_, at) => `[Shot ${at + 1}] 中景，<Subject ${at + 1}> speaks in Chinese: "第${at + 1}句话"`)
    .join("\n")}`;
const peopleIn = (talk: FilmTalk) =>
  [...speakersOf(talk).clips.values()].map((clip) => clip.map(({ name }) => name).join());

// The picture marker and the words that tie it to the name are cut out, then the name ends at the
// first comma: "来自 @<ref:a> 的婆婆，花白头发" gives 婆婆. The 中 of 中间 is not taken for such a word.
test.each([
  [
    ["来自 @<ref:a> 的婆婆，花白头发", "@<ref:c> 中间的小林", "Grandma Rose from @<ref:b>, grey bun"],
    "婆婆,中间的小林,Grandma Rose",
  ],
  // Without a name of their own they are called after their picture.
  [["Character from @<ref:a>."], "婆婆"],
  [["胖橘猫「局长」，来自 @<ref:c>"], "胖橘猫「局长」"],
])("who speaks in a clip that defines %j", (people, names) => {
  expect(peopleIn(filmOf([clipOf(...people)]))).toEqual([names]);
});

// The sentence names only 新娘, and its last clause, after 雨里，, begins with her; both are needed
// before a line is given to anybody.
test("a line in plain words is that of whoever says it in its clause", () => {
  const couple = clipOf("@<ref:c> 里的新娘", "@<ref:c> 里的新郎");
  const talk = filmOf([couple, "雨里，新娘说：「下雨了，快走吧」"]);
  expect([peopleIn(talk), whoSpeaksIn(talk)]).toEqual([["新娘,新郎", "新娘"], undefined]);
});

// Each sentence fails one condition: nobody is named beside 她, two people are named, the last
// clause begins with 伴郎, or nothing at all stands before the quote.
test.each([
  "新郎撑开伞。新娘抬起头。她说：「走吧」",
  "新娘撑开伞，对新郎说：「走吧」",
  "雨里，新郎身旁的新娘说：「走吧」",
  "新娘撑开伞，伴郎说：「走吧」",
  "「走吧」新娘对新郎说。",
])("whose line it is in another sentence a reader tells, and nobody's voice is guessed: %s", (prompt) => {
  const couple = clipOf("@<ref:c> 里的新娘", "@<ref:c> 里的新郎");
  const talk = filmOf([couple, prompt]);
  expect(peopleIn(talk)[1]).not.toMatch(/^新[娘郎]$/);
  const question = whoSpeaksIn(talk)!;
  expect(question.message).toContain(`3. 第 2 段的${prompt.replace(/。$/, "")}\n`);
  // The couple are entries 1 and 2, so the open line is 3, and the answer joins it to 新娘.
  expect(peopleIn({ ...talk, called: question.read('{"same":{"3":1}}') })[1]).toBe("新娘");
});

test("of whom only sentences tell is called as the reader says, and a sign that is quoted speaks with nobody's voice", () => {
  const talk = filmOf([
    "巷口挂着“深夜面馆”的招牌。老板娘掀开帘子，对食客说：“进来坐”",
    "她端上面：“趁热吃”食客埋头吃面：“真香”",
  ]);
  // The quotes count through both clips: 1 is the sign, 2 进来坐, 3 趁热吃 and 4 真香. Joining 3 to 2
  // carries 老板娘 into the second clip.
  const answer = '{"same":{"3":2},"names":{"2":"老板娘","4":"食客"},"written":[1]}';
  expect(peopleIn({ ...talk, called: whoSpeaksIn(talk)!.read(answer) })).toEqual(["老板娘", "老板娘,食客"]);
});

// Two subjects before "speaks" make the line unclear. It is entry 2, and 阿泽, who is defined but
// has no clear line, follows as 3. Once joined, the speaker takes over the subject number of the
// definition.
test("somebody who only speaks in a sentence that a reader has to understand is the one who is defined", () => {
  const clip = clipOf("店长，来自 @<ref:c>", "阿泽，来自 @<ref:c>");
  const talk = filmOf([clip.replace("中景，<Subject 2>", "<Subject 1>身后的<Subject 2>")]);
  const question = whoSpeaksIn(talk)!;
  expect(question.message).toContain("3. 第 1 段的阿泽\n");
  const { clips } = speakersOf({ ...talk, called: question.read('{"same":{"2":3}}') });
  expect(clips.get("0")).toMatchObject([{ name: "店长" }, { name: "阿泽", subject: "2" }]);
});

test("the same word on another picture is another name, and a long line is one, too", () => {
  const line = "这句话说得很长，".repeat(12);
  const talk = filmOf([
    clipOf("对手，来自 @<ref:a>"),
    clipOf("对手，来自 @<ref:b>").replace("第1句话", line),
  ]);
  // The picture is part of a person's key, so these are two. The first takes the plain name, and
  // the second adds its picture's title because the name is taken.
  expect(peopleIn(talk)).toEqual(["对手", "对手（图2_角色_2_小姑）"]);
  expect(whoSpeaksIn(talk)?.message).toMatch(
    /1\. .*对手（照片「婆婆」）.*\n2\. .*对手（照片「小姑」）：「这句/,
  );
});

test("nobody is asked where facts tell: the same name on the same picture, and two in one clip", () => {
  const both = clipOf("新郎，来自 @<ref:c>", "新娘，来自 @<ref:c>");
  expect(whoSpeaksIn(filmOf([both, both]))).toBeUndefined();
});

test("an answer holds for the film, but two who speak in one clip are two, whatever it says", () => {
  const talk = filmOf(
    [clipOf("小学男生，来自 @<ref:c>", "妈妈，来自 @<ref:c>"), clipOf("小学生，来自 @<ref:c>")],
    { voices: [{ id: "v", label: "男孩", heard: "第1句话" }] },
  );
  const question = whoSpeaksIn(talk)!;
  expect(question.read("好的，这几个人都很有特点！")).toBeUndefined();
  // Entries 1 to 3 are the speakers and 4 is the voice. Joining 1 and 3 to 4 makes them one person
  // who owns it, while 2 stays apart from 1 since both speak in the first clip.
  const called = question.read('{"same":{"2":1,"3":4,"1":4},"names":{"1":"男孩","3":"小学生"},"written":[]}');
  const known = { ...talk, called };
  expect(peopleIn(known)).toEqual(["小学男生,妈妈", "小学男生"]);
  expect(speakersOf(known).voices.get("v")).toBe("小学男生");
  expect(whoSpeaksIn(known)).toBeUndefined();
});

test("whoever takes another's place is asked about beside the voice that is left, and lends it to nobody", () => {
  const [boy, man] = ["小学生，来自 @<ref:c>", "老大爷，来自 @<ref:c>"].map((who) => clipOf(who));
  const before = whoSpeaksIn(filmOf([boy], { voices: [{ id: "v", label: "童声", heard: "第1句话" }] }))!;
  const called = before.read('{"same":{"2":1}}');
  const voice = { id: "v", label: "童声", of: "小学生，清脆的童声", heard: "第1句话" };
  const talk = filmOf([man], { voices: [voice], called });
  const question = whoSpeaksIn(talk)!;
  expect(question.message).toContain("2. 声音「童声」（小学生，清脆的童声）：念的是「第1句话」");
  const answers = ['{"same":{}}', '{"same":{"1":2}}'].map((answer) =>
    speakersOf({ ...talk, called: question.read(answer) }).voices.get("v"),
  );
  // Without a join any other owner, or none, will do for the voice; only the explicit answer hands
  // it to 老大爷.
  expect(answers).toEqual([expect.not.stringMatching(/^老大爷$/), "老大爷"]);
});

test("whoever was drawn anew on their card is who they were, unless a reader knows better", () => {
  const clips = ["婆婆", "花白头发的老太太"].map((who) => clipOf(`${who}，来自 @<ref:a>`));
  const called = whoSpeaksIn(filmOf(clips, { srcOf: () => "old" }))!.read('{"same":{"2":1}}')!;
  // A new image changes the hash at the end of the key. Such a key is looked up without its hash
  // and finds the old person, but an entry of its own in `called` comes first.
  const now = (answers = {}) =>
    speakersOf(filmOf([clips[1]], { called: { ...called, ...answers }, srcOf: () => "new" }));
  const [was] = Object.keys(called);
  const [
    {
      speaking: [{ key }],
    },
  ] = now().told;
  expect([now(), now({ [key]: key })].map(({ rootOf }) => rootOf(key) === rootOf(was))).toEqual([
    true,
    false,
  ]);
});

test("a voice that a definition names, or that was noted when it was cut, is its person's", () => {
  const clip = clipOf("婆婆，来自 @<ref:a>，声音用 @<ref:v>", "小姑，来自 @<ref:b>");
  const voices = ["v", "w"].map((id) => ({ id, label: "录音", heard: "" }));
  const called = withVoiceOf({}, "w", "小姑@<ref:b>");
  // Both labels are 录音, which matches nobody, so v can only follow its definition and w only its
  // note.
  expect([...speakersOf(filmOf([clip], { voices, called })).voices.values()]).toEqual(["婆婆", "小姑"]);
});

test("a recording that a definition names stays its person's when the film's names are asked about", () => {
  const clips = [clipOf("婆婆，来自 @<ref:a>，声音用 @<ref:v>"), clipOf("老太太，来自 @<ref:a>")];
  const talk = filmOf(clips, { voices: [{ id: "v", label: "录音", heard: "" }] });
  const question = whoSpeaksIn(talk)!;
  expect(question.message).not.toContain("录音");
  // A note that would point the voice at itself is dropped by withVoiceOf, so the definition still
  // decides.
  for (const called of [question.read('{"same":{"2":1}}'), withVoiceOf({}, "v", "声音@<ref:v>")])
    expect(speakersOf({ ...talk, called }).voices.get("v")).toBe("婆婆");
  // One that was cut for somebody who is called otherwise by now tells a reader who that is.
  const cut = whoSpeaksIn({ ...talk, called: withVoiceOf({}, "v", "外婆@<ref:b>") })!;
  expect(cut.message).toContain("声音「录音」");
});

test("a recording that was nobody's is whose a later answer says, also once it is noted again", () => {
  const voices = [{ id: "v", label: "录音", heard: "" }];
  const before = whoSpeaksIn(filmOf([clipOf("婆婆")], { voices }))!.read('{"same":{}}');
  const talk = filmOf([clipOf("婆婆"), clipOf("小姑")], { voices, called: before });
  const called = whoSpeaksIn(talk)!.read('{"same":{"3":2}}')!;
  // The first answer left the voice with nobody. In the longer film it is entry 3, after both
  // people, and a later note replaces the earlier one.
  for (const noted of [called, withVoiceOf(called, "v", "小姑")])
    expect(speakersOf({ ...talk, called: noted }).voices.get("v")).toBe("小姑");
});

// With one title for all, the second becomes 顾客（图片）, and the third finds both names taken and
// falls back to its number, 顾客（3）. The empty answer matters, as it keeps them from being joined by
// name and title.
test("three people of one name on photos of one title are three", () => {
  const clips = ["x", "y", "z"].map((id) => clipOf(`顾客，来自 @<ref:${id}>`));
  const talk = filmOf(clips, { titleOf: () => "图片" });
  const names = peopleIn({ ...talk, called: whoSpeaksIn(talk)!.read('{"same":{}}') });
  expect(new Set(names).size).toBe(3);
});

test.each([
  '[Shot 2] At 00:10.700 <Subject 2>, hoarse older voice, speaks in Chinese with brisk 1.3x cadence: "走吧"',
  '[Shot 2] At 00:10.700, <Subject 2> (hoarse, older), speaks immediately on the cut in Chinese: "走吧"',
  '[Shot 2] Tight close-up, <Subject 2> knots her brows, speaks in Chinese: "走吧"',
])("how a line sounds stands beside its speaker, and nobody is asked about it: %s", (shot) => {
  const talk = filmOf([`${clipOf("婆婆，来自 @<ref:a>", "小姑，来自 @<ref:b>")}\n${shot}`]);
  expect([peopleIn(talk), whoSpeaksIn(talk)]).toEqual([["婆婆,小姑"], undefined]);
});

test("a stranger's voice beside somebody is not theirs", () => {
  const shot = '[Shot 2] <Subject 1> freezes, an off-screen voice, hoarse, speaks in Chinese: "走吧"';
  expect(whoSpeaksIn(filmOf([`${clipOf("婆婆，来自 @<ref:a>")}\n${shot}`]))).toBeDefined();
});

// Nobody is defined and each clip has one speaker, so both lines belong to one person, called by
// the clause after the shot.
test("the shot that a sentence begins with is no part of its speaker's name", () => {
  expect(peopleIn(filmOf(["中景，何阿姨说：「坐下」", "特写，何阿姨说：「吃饭」"]))).toEqual([
    "何阿姨说",
    "何阿姨说",
  ]);
});

// A colon, comma or semicolon right before "<Subject 2> speaks" ends the sentence once the tone is
// taken out, so subjects named earlier no longer count.
test.each([
  'At 00:10.700 Referencing <Subject 3>, 50mm snap push-in: <Subject 2>, calm soft voice, speaks immediately on the cut in Chinese: "走吧"',
  'over the shoulder of <Subject 1>: <Subject 2> (calm, soft) speaks in Chinese: "走吧"',
  '<Subject 1> freezes; <Subject 2>, calm soft voice, speaks in Chinese: "走吧"',
])("whoever stands directly before what is spoken says it, whatever the shot shows before: %s", (shot) => {
  const keyframe = "Single-frame keyframe reference from @<ref:c> anchoring the matching shot composition";
  const told = clipOf("婆婆，来自 @<ref:a>", "小姑，来自 @<ref:b>").replace(
    "\n\n",
    `\n<Subject 3>: ${keyframe}\n\n`,
  );
  const talk = filmOf([`${told}\n[Shot 4] ${shot}`]);
  expect(speakersOf(talk).clips.get("0")).toMatchObject([
    { lines: ["第1句话"] },
    { lines: ["第2句话", "走吧"] },
  ]);
  expect(whoSpeaksIn(talk)).toBeUndefined();
});

// In the first, both subjects stay in one sentence; in the second, the clause begins with the
// voice and not with the subject.
test.each([
  '<Subject 1>, facing <Subject 2>, hoarse voice, speaks in Chinese: "走吧"',
  'An off-screen voice behind <Subject 2> speaks in Chinese: "走吧"',
])("whom somebody only faces or stands behind does not say the line: %s", (shot) => {
  const talk = filmOf([`${clipOf("婆婆，来自 @<ref:a>", "小姑，来自 @<ref:b>")}\n[Shot 4] ${shot}`]);
  expect(whoSpeaksIn(talk)).toBeDefined();
});

test("a voice that is called as its person is only in a later clip is theirs", () => {
  const [first, later] = ["外婆，花白头发", "老人，蓝布衫"];
  const voices = [{ id: "v", label: "老人", heard: "第1句话" }];
  // Without pictures the whole definition is the key. The label 老人 matches the later definition,
  // whose root is the first, so the voice goes to 外婆.
  const talk = filmOf([clipOf(first), clipOf(later)], { voices, called: { [first]: first, [later]: first } });
  expect(speakersOf(talk).voices.get("v")).toBe("外婆");
});
