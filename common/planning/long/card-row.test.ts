/*
 * Checks that a card's edited prompt is read back into the pieces it was composed from. A prompt
 * is written by longfilmShotPrompt or compileLongfilmH3Prompt, changed by plain text replacement
 * as a user would change it, and given to rowOnCard with a record that holds the prompt as
 * `written`. The results are compared with the looks, text, line, inner shots or exchanged people
 * that the edit should have reached. Some cases compile the result again, because the order of
 * words in the new prompt is what counts there.
 */
import { expect, test } from "vitest";
import { turnsOf } from "../../prompts/turns";
import { rowOnCard } from "./card-row";
import { compileLongfilmH3Prompt } from "./segment-prompt";
import { longfilmShotPrompt } from "./shot-prompts";

const shot = { index: 0, start: 0, end: 10, span: 10, seconds: 10 };

const FIRST = longfilmShotPrompt(
  { ...shot, prompt: "她推开门。", line: "妈，我回来了。" },
  { hasAnchor: true },
);
/**
 * Must equal the sentence that longfilmShotPrompt writes around the line, sign by sign. Otherwise
 * the replacement in the "no line" case finds nothing, the line stays and that case fails.
 */
const LINE = "Spoken dialogue — say exactly: “妈，我回来了。”";
// Words typed into the program's own sentences belong to what happens: 慢镜头 within "Spoken" comes
// out behind 她推开门。 Words within the quoted line stay in the line, even with quotes of their own.
// In the last row nothing of the first prompt is left, so its quoted words stay in the text and
// the line is empty.
test.each([
  ["as it was written", FIRST, "她推开门。", "妈，我回来了。"],
  ["other words", FIRST.replace("推开", "关上"), "她关上门。", "妈，我回来了。"],
  ["another line", FIRST.replace("我回来了", "开门"), "她推开门。", "妈，开门。"],
  [
    "a line that quotes somebody",
    FIRST.replace("我回来了", "他说“到家”了"),
    "她推开门。",
    "妈，他说“到家”了。",
  ],
  ["a sign at the end", `${FIRST} 路牌上写着“回家”。`, "她推开门。 路牌上写着“回家”。", "妈，我回来了。"],
  [
    "another line and a sign",
    `${FIRST.replace("我回来了", "开门")} 写着“回家”`,
    "她推开门。 写着“回家”",
    "妈，开门。",
  ],
  [
    "a word within what the planner says",
    FIRST.replace("Spoken", "Spo慢镜头ken"),
    "她推开门。 慢镜头",
    "妈，我回来了。",
  ],
  ["a line in other quotes", FIRST.replace(/“.*?”/, '"妈，开门。"'), "她推开门。", "妈，开门。"],
  ["a word behind the line", FIRST.replace("” ", "” 忽然 "), "她推开门。 忽然", "妈，我回来了。"],
  ["no line", FIRST.replace(LINE, ""), "她推开门。", ""],
  ["a text with its own line", "她笑着说：“真香！”", "她笑着说：“真香！”", ""],
])("a first prompt in which the user has put %s", (_, prompt, text, line) => {
  const record = { written: FIRST, rawPrompt: "她推开门。", dialogue: "妈，我回来了。" };
  const turns = turnsOf(record.dialogue, []);
  const now = rowOnCard(prompt, record, { turns });
  expect([now.text, now.line]).toEqual([text, line]);
});

test.each([
  ["right behind them", (typed: string) => FIRST.replace("” ", `” ${typed} `)],
  ["at the end", (typed: string) => `${FIRST} ${typed}`],
])("what was typed behind the lines of a first card happens after them: %s", (_, typedIn) => {
  const record = { written: FIRST, rawPrompt: "她推开门。", dialogue: "妈，我回来了。" };
  // Edits the card, reads it and compiles the result again. `change` alters only the text, not
  // `ending`, as when somebody edits what happens after the card was read.
  const compiled = (typed: string, change = (text: string) => text) => {
    const film = { turns: turnsOf(record.dialogue, []), people: ["阿远"] };
    const { text, ending, line } = rowOnCard(typedIn(typed), record, film);
    return compileLongfilmH3Prompt({ shot: { rawPrompt: change(text), ending, line } });
  };
  expect(compiled("阿远笑着说：「我也是。」")).toMatch(
    /她推开门。 .*妈，我回来了.* 阿远笑着说：「我也是。」/,
  );
  // The typed words equal the planned ones, so they must stand twice, before and behind the line,
  // and not be taken for one.
  expect(compiled("她推开门。"), "the same happens again").toMatch(/她推开门。 .*妈，我回来了.*她推开门。/);
  // The text holds the typed words, too, or this change could not reach them. Once it no longer
  // agrees with `ending`, the changed words are told before the line.
  expect(compiled("他笑了。", (text) => text.replace("他笑了", "她笑了"))).toMatch(/她笑了。 .*妈，我回来了/);
});

test("how a line is said stands before it, and what a stranger answers behind it, also with inner shots", () => {
  const record = { rawPrompt: "她推开门。 他抬头。", dialogue: "阿宁：妈，我回来了。" };
  const written = longfilmShotPrompt({ ...shot, prompt: record.rawPrompt, line: record.dialogue });
  // Two edits around one line: 笑着 goes into its speaker's label, and a stranger's answer goes
  // inside the closing quote with an action behind it. The label's words must come out before the
  // line, the answer and the action after it.
  const card = written.replace("阿宁：", "阿宁笑着：").replace("了。”", "了。\n快递员：签收。” 他递过笔。");
  const film = { turns: turnsOf(record.dialogue, ["阿宁"]), people: ["阿宁"] };
  const { text, ending, line } = rowOnCard(card, { ...record, written }, film);
  const told = /他抬头。 阿宁笑着。 .*妈，我回来了.* 快递员：「签收。」 他递过笔。/;
  expect(compileLongfilmH3Prompt({ shot: { rawPrompt: text, ending, line } })).toMatch(told);
  // The lookahead splits without removing anything, so 他抬头 opens the second inner shot. Two beats
  // need one cut between them.
  const beats = text.split(/(?=他抬头)/).map((prompt) => ({ prompt }));
  const timed = { rawPrompt: text, ending, line, beats, cuts: [{ offset: 3 }] };
  expect(compileLongfilmH3Prompt({ shot: timed })).toMatch(told);
});

test("a word that is changed in an inner shot is changed there", () => {
  const beats = ["推门", "坐下"].map((prompt) => ({ prompt, line: "" }));
  const record = { beats, cuts: [{ at: 3, offset: 3, label: "" }], rawPrompt: "推门 坐下" };
  const cuts = record.cuts.map((cut) => ({ ...cut, kinds: [] }));
  const written = longfilmShotPrompt(
    { ...shot, ...record, prompt: "推门 坐下", line: "", cuts },
    { hasRef: true },
  );
  // Read without turns or people: the inner shots have to be told apart by the record's beats
  // alone. 推门 must stay as it was.
  const { beats: now } = rowOnCard(written.replace("坐下", "转身"), { ...record, written }, {});
  expect(now?.map(({ prompt }) => prompt)).toEqual(["推门", "转身"]);
});

/**
 * 老周 stands in the looks, the action and the dialogue, 阿梅 only in the dialogue. A replacement by a
 * string changes the first match only, so the cases below search for longer pieces such as 老周推 or
 * 阿梅清晰 to hit the right place.
 */
const PLANNED = {
  looks: "老周：白发，蓝布衫。",
  rawPrompt: "老周推开木门",
  dialogue: "老周：外面下雨了。\n阿梅：快进来。",
};
const turns = turnsOf(PLANNED.dialogue, ["老周", "阿梅"]);
const written = compileLongfilmH3Prompt({
  shot: { ...PLANNED, line: PLANNED.dialogue },
  turns,
  storyBible: { styleBible: "胶片质感", characters: [{ name: "老周" }, { name: "阿梅" }] },
});
// Each row has its replacements and then only those pieces that should differ from the plan. An
// empty object means that looks, text and line all stay: another style or music must not leak into
// them, nor do spaces, line ends or other quotation marks count as a change. Stray words go to the
// nearer end of the text: 慢镜头 before the looks opens it, 镜头推近 behind the music closes it.
test.each([
  ["nothing", [], {}],
  ["other looks", [["蓝布衫", "红裙子"]], { looks: "老周：白发，红裙子。" }],
  ["words before the looks", [["老周：白", "慢镜头老周：白"]], { text: "慢镜头老周推开木门" }],
  [
    "looks, action and a line at once",
    [
      ["白发，蓝布衫", "换成了新的"],
      ["推开木门", "坐下"],
      ["外面下雨了", "雨停了"],
    ],
    { looks: "老周：换成了新的。", text: "老周坐下", line: "老周：雨停了。\n阿梅：快进来。" },
  ],
  [
    "words in place of the looks and whoever follows",
    [["老周：白发，蓝布衫。老周", "推近，阿梅"]],
    { looks: "", text: "推近，阿梅推开木门" },
  ],
  ["another speaker", [["阿梅清晰", "老周清晰"]], { line: "老周：外面下雨了。\n老周：快进来。" }],
  ["an empty line", [["快进来。", ""]], { line: "老周：外面下雨了。" }],
  ["another style", [["胶片质感", "水彩"]], {}],
  ["music", [["N/A", "钢琴"]], {}],
  ["words right behind the music", [["N/A", "N/A镜头推近"]], { text: "老周推开木门 镜头推近" }],
  ["only another space", [["木门 ", "木门"]], {}],
  ["how somebody speaks", [["阿梅清晰", "阿梅笑着清晰"]], {}],
  [
    "a speaker whom the film does not know",
    [["阿梅清晰", "隔壁的大爷清晰"]],
    { line: "老周：外面下雨了。\n隔壁的大爷：快进来。" },
  ],
  [
    "one more line, and what somebody does before theirs",
    [
      ["」。阿梅", "」。阿梅摇摇头，阿梅"],
      ["。最后", "。老周清晰自然地说出台词一遍：「来了。」。最后"],
    ],
    { text: "老周推开木门 阿梅摇摇头，", line: `${PLANNED.dialogue}\n老周：来了。` },
  ],
  ["no second line", [[/阿梅清晰.*?。」。/, ""]], { line: "老周：外面下雨了。" }],
  [
    "another opening and no first line",
    [
      ["老周推", "深夜，老周推"],
      [/ 老周清晰.*?。」。/, " "],
    ],
    { text: "深夜，老周推开木门", line: "阿梅：快进来。" },
  ],
  [
    "another action, and how the first line is said",
    [
      ["推开木门", "坐下"],
      ["清晰自然地说", "压低声音说"],
    ],
    { text: "老周坐下" },
  ],
  ["fewer line ends", [[/\n\n/g, "\n"]], {}],
  ["no full stop between two lines", [["」。阿梅", "」阿梅"]], {}],
  ["other quotation marks", [[/「(.*?)」/g, "“$1”"]], {}],
  [
    "a line that quotes somebody and goes on",
    [["快进来。", "妈说「别来」。我不听。"]],
    { line: "老周：外面下雨了。\n阿梅：妈说「别来」。我不听。" },
  ],
  ["a second line in short words", [["阿梅清晰自然地说出台词一遍", "阿梅轻声说"]], {}],
  [
    "an answer in short words",
    [["。最后", "。老周：「来了。」最后"]],
    { line: `${PLANNED.dialogue}\n老周：来了。` },
  ],
  [
    "an answer without quotation marks",
    [["。最后", "。老周：来了！最后"]],
    { line: `${PLANNED.dialogue}\n老周：来了！` },
  ],
  ["how a line is said, right before it", [["：「外面", "：（小声）「外面"]], {}],
  [
    "a line before the first one",
    [["老周清晰", "阿梅清晰自然地说出台词一遍：「喂！」。老周清晰"]],
    { line: `阿梅：喂！\n${PLANNED.dialogue}` },
  ],
  [
    "something that is done 一遍, and another line",
    [
      ["推开木门", "把钱又数了一遍"],
      ["快进来", "别数了"],
    ],
    { text: "老周把钱又数了一遍", line: "老周：外面下雨了。\n阿梅：别数了。" },
  ],
] as [string, [string | RegExp, string][], object][])(
  "on an ordered segment's card in which the user has put %s",
  (_, changes, expected) => {
    // The replacements run one after another on the same text, so a later one sees what an earlier
    // one has put there.
    const prompt = changes.reduce((text, [from, to]) => text.replace(from, to), written);
    const { looks, rawPrompt: text, dialogue: line } = PLANNED;
    const now = rowOnCard(prompt, { ...PLANNED, written }, { turns, people: ["老周", "阿梅"] });
    // The planned values come first and `expected` last, so that a row overrides just what it
    // names and everything else is checked as unchanged.
    expect(now).toMatchObject({ looks, line, text, ...expected });
  },
);

test("whoever is quoted in a first text's line does not say it", () => {
  const row = { rawPrompt: "老周推开木门，阿梅坐下", dialogue: "老周：阿梅说：“下雨了。”\n阿梅：没有。" };
  const people = ["老周", "阿梅"];
  const last = longfilmShotPrompt({ ...shot, prompt: row.rawPrompt, line: row.dialogue });
  // The edit touches the action alone. The line has to come back whole, although 阿梅说： within it
  // looks like the label of another speaker.
  const now = rowOnCard(
    last.replace("坐下", "起身"),
    { ...row, written: last },
    { turns: turnsOf(row.dialogue, people), people },
  );
  expect(now).toMatchObject({ text: "老周推开木门，阿梅起身", line: row.dialogue });
});

test("a stranger who takes somebody's place in all of an ordered card is no one of the others there", () => {
  const people = ["老周", "阿梅"];
  const images = people.map((name) => ({ id: name, role: "character", name }));
  const row = { ...PLANNED, rawPrompt: "老周推开木门，阿梅坐下" };
  const last = compileLongfilmH3Prompt({ shot: { ...row, line: row.dialogue }, turns, refs: { images } });
  const card = last.replaceAll("阿梅", "邮差").replace("木门", "木门笑了");
  // A second edit beside the exchange: 阿梅 must still be matched with 邮差, and not with 老周, when
  // other words have changed as well.
  const now = rowOnCard(card, { ...row, written: last }, { turns, people });
  expect(now).toMatchObject({ exchanged: { 阿梅: "邮差" }, line: "老周：外面下雨了。\n邮差：快进来。" });
});

/**
 * The names have spaces, and one begins with a word of its own, so they cannot be read as single
 * words. The quoted words end in the middle of the line, and what follows them still belongs to
 * it.
 */
const ROSE = {
  looks: "Grandma Rose：silver bun。Jack：grey hoodie。",
  rawPrompt: "Grandma Rose pours tea，Jack sits down",
  dialogue: "Grandma Rose：She said “in a minute”, right?",
};
test.each([
  [
    "left",
    [/，Jack sits down|Jack：.*?。/g, ""],
    { looks: "Grandma Rose：silver bun。", text: "Grandma Rose pours tea", line: ROSE.dialogue },
  ],
  [
    "another way to speak",
    [/清晰自然地/, "压低声音"],
    { looks: ROSE.looks, text: ROSE.rawPrompt, line: ROSE.dialogue },
  ],
] as [string, [RegExp, string], object][])(
  "a card of people with long names, of whom one quotes somebody, and on which one has %s",
  (_, change, expected) => {
    const people = ["Grandma Rose", "Jack"];
    const last = compileLongfilmH3Prompt({ shot: { ...ROSE, line: ROSE.dialogue, characters: people } });
    const film = { turns: turnsOf(ROSE.dialogue, people), people };
    expect(rowOnCard(last.replace(...change), { ...ROSE, written: last }, film)).toMatchObject(expected);
  },
);

/**
 * A first prompt with looks. Pass an empty string as `looks` for a card that tells of none.
 */
const firstOf = (prompt: string, line: string, looks = PLANNED.looks) =>
  longfilmShotPrompt({ ...shot, prompt, line }, { hasAnchor: true, looks });
// The user has replaced the whole card. 画面： and 0-4秒： have a colon like a speaker's label but are
// no speakers, so the line is empty there. Looks stay even where the new text is silent about
// them, except in the last row, whose text is another segment's complete first prompt without
// looks.
test.each([
  ["what happens", "老周推开木门，慢慢笑了", { text: "老周推开木门，慢慢笑了", line: "" }],
  [
    "a list of shots",
    "0-4秒：老周推开木门。 画面：外面下着雨。",
    { text: "0-4秒：老周推开木门。 画面：外面下着雨。", line: "" },
  ],
  [
    "its first text, with another word",
    firstOf("老周推开铁门", PLANNED.dialogue),
    { text: "老周推开铁门", line: PLANNED.dialogue },
  ],
  [
    "another segment's first text",
    firstOf("阿梅 ties the boat to the pier", "阿梅：Storm is coming.", ""),
    { looks: "", text: "阿梅 ties the boat to the pier", line: "阿梅：Storm is coming." },
  ],
])("a card on which nothing stands but %s keeps its people's looks", (_, prompt, expected) => {
  const own = "[Shot 1] 老周推开木门，说：「外面下雨了。」";
  // The same edit must give the same result whatever stood on the card before: a compiled prompt,
  // a first prompt, or a text that the user had laid out.
  const lasts = [
    { written },
    { written: firstOf(PLANNED.rawPrompt, PLANNED.dialogue) },
    { written: own, rawPrompt: own, structured: true },
  ];
  const kept = { looks: PLANNED.looks };
  for (const last of lasts)
    expect(rowOnCard(prompt, { ...PLANNED, ...last }, { turns, people: ["老周", "阿梅"] })).toMatchObject({
      ...kept,
      ...expected,
    });
});

test("whoever takes the place of somebody whose name has a sign in common leaves nothing of either name", () => {
  // Builds the three pieces for either name, so the expected result is the same row with the other
  // name. 裴老师 and 孟师傅 share 师: a comparison sign by sign could keep it and leave a mixture of both
  // names.
  const rowOf = (name: string) => ({
    looks: `${name}：白发。`,
    text: `${name}推开木门`,
    line: `${name}：下雨了。`,
  });
  const { looks, text, line } = rowOf("裴老师");
  const last = firstOf(text, line, looks);
  const record = { looks, rawPrompt: text, dialogue: line, written: last };
  const people = ["裴老师", "孟师傅"];
  const now = rowOnCard(last.replaceAll("裴老师", "孟师傅"), record, {
    turns: turnsOf(line, people),
    people,
  });
  expect(now).toMatchObject({ ...rowOf("孟师傅"), exchanged: { 裴老师: "孟师傅" } });
});

test("how somebody speaks is told in what happens, and each line of a first text stays its speaker's", () => {
  const last = firstOf(PLANNED.rawPrompt, PLANNED.dialogue);
  // Two kinds of edits in one label and line: （喘着气） tells how he speaks and moves to the text with
  // his name, while 外头 is part of what he says and stays in the line.
  const card = last.replace("老周：外面", "老周（喘着气）：外头").replace("阿梅：快", "阿梅（小声）：快");
  const now = rowOnCard(card, { ...PLANNED, written: last }, { turns, people: ["老周", "阿梅"] });
  const line = PLANNED.dialogue.replace("外面", "外头");
  expect(now).toMatchObject({ text: "老周推开木门 老周（喘着气）。 阿梅（小声）。", line });
});

test.each([
  ["慢慢来。\n不急。", "老周：慢慢来。\n阿梅：不急。"],
  ["老周：外面下雨了。\n快把伞收好。", "老周：外面下雨了。\n阿梅：快把伞收好。"],
  ["阿梅：慢慢来。", "阿梅：慢慢来。"],
])("lines that are typed anew in a first text as %s are said by whoever had them", (typed, line) => {
  const last = firstOf(PLANNED.rawPrompt, PLANNED.dialogue);
  const film = { turns, people: ["老周", "阿梅"] };
  // Replaces the whole dialogue, labels included. Lines without a label then get their speakers by
  // position, the first 老周 and the second 阿梅, but a label that is typed decides by itself: 阿梅
  // alone leaves 老周 without a line.
  const now = rowOnCard(last.replace(PLANNED.dialogue, typed), { ...PLANNED, written: last }, film);
  expect(now).toMatchObject({ text: PLANNED.rawPrompt, line });
});

test("a list of shots in place of a text that is composed is what happens there", () => {
  for (const last of [written, firstOf(PLANNED.rawPrompt, PLANNED.dialogue)]) {
    const shots = "老周推开舱门。 [Shot 2] At 00:05.000, 阿梅回头说：「你来了。」";
    const now = rowOnCard(
      `[Shot 1] ${shots}`,
      { ...PLANNED, written: last },
      { turns, people: ["老周", "阿梅"] },
    );
    // The opening [Shot 1] mark is dropped, the later one stays. What 阿梅 says remains quoted in
    // the text, so an empty line keeps it from being said twice.
    expect(now).toMatchObject({ text: shots, looks: PLANNED.looks, line: "" });
    expect(now.isOwn).toBeUndefined();
  }
});

test("a line that was planned off-screen stays so when another one of the first text is changed", () => {
  const dialogue = "阿梅（画外音）：快进来。\n老周：外面下雨了。";
  const last = firstOf(PLANNED.rawPrompt, dialogue);
  const people = ["老周", "阿梅"];
  const record = { ...PLANNED, dialogue, written: last };
  // （画外音） was planned as part of the label, so it stays in the line. A remark in brackets that the
  // user adds to a label goes to the text instead.
  const now = rowOnCard(last.replace("外面", "外头"), record, { turns: turnsOf(dialogue, people), people });
  expect(now).toMatchObject({ text: PLANNED.rawPrompt, line: dialogue.replace("外面", "外头") });
});

test("how somebody looks is nothing that they say where their line was taken out of a first text", () => {
  const [line] = PLANNED.dialogue.split("\n");
  const { looks, rawPrompt: prompt } = PLANNED;
  const last = longfilmShotPrompt({ ...shot, prompt, line }, { looks });
  // Takes out the whole spoken sentence. What is left of the form "name, colon, words" is the
  // looks, and these must not be read as his line.
  const card = last.replace(/Spoken.*?”/, "");
  const people = ["老周"];
  const record = { ...PLANNED, dialogue: line, written: last };
  const now = rowOnCard(card, record, { turns: turnsOf(line, people), people });
  expect(now).toMatchObject({ looks, text: prompt, line: "" });
});

test("whoever answers the only line does so behind it", () => {
  const [said, answer] = PLANNED.dialogue.split("\n");
  const record = { rawPrompt: PLANNED.rawPrompt, dialogue: said };
  const last = compileLongfilmH3Prompt({ shot: { ...record, line: said, characters: ["老周"] } });
  // The space at the end of the pattern ties it to the close of the last line, so the answer lands
  // right behind it. The record knows one line, and the new one must be added to it rather than
  // replace it.
  const card = last.replace("。」。 ", "。」。阿梅清晰自然地说出台词一遍：「快进来。」。 ");
  const people = ["老周", "阿梅"];
  const now = rowOnCard(card, { ...record, written: last }, { turns: turnsOf(said, people), people });
  expect(now).toMatchObject({ text: record.rawPrompt, line: `${said}\n${answer}` });
});

test("lines in another order are their speakers', also one whose voice was left out", () => {
  const audios = ["老周", "阿梅"].map((name) => ({ id: name, speaker: name }));
  const shot = { ...PLANNED, line: PLANNED.dialogue };
  const last = compileLongfilmH3Prompt({ shot, turns, refs: { audios } });
  // Swaps the two lines and drops the words about the voice between 阿梅 and her comma. A line must
  // therefore be matched with its speaker without relying on its place or on that clause.
  const card = last.replace(/(老周按.*?」。)阿梅按.*?，(.*?」。)/, "阿梅$2$1");
  const now = rowOnCard(card, { ...PLANNED, written: last }, { turns, people: ["老周", "阿梅"] });
  const line = "阿梅：快进来。\n老周：外面下雨了。";
  expect(now).toMatchObject({ text: PLANNED.rawPrompt, line });
});

test("two people who are exchanged in all of an ordered card are told anew, and not with each other's picture and voice", () => {
  const names = ["老周", "阿梅"];
  const audios = names.map((name) => ({ id: name, speaker: name }));
  const images = names.map((name) => ({ id: name, role: "character", name }));
  const last = compileLongfilmH3Prompt({
    shot: { ...PLANNED, line: PLANNED.dialogue },
    turns,
    refs: { images, audios },
  });
  // Both names are exchanged in one pass. Two replacements in a row would turn the first result
  // back and leave a single name.
  const swapped = (text: string) => text.replace(/老周|阿梅/g, (name) => names[1 - names.indexOf(name)]);
  // The ids are swapped first and then again with the rest of the text, so they end as they were.
  // Each name now stands beside the other's picture and voice, which is the state this case needs.
  const card = swapped(last.replace(/(?<=@<ref:)[^>]+/g, (id) => swapped(id)));
  const now = rowOnCard(card, { ...PLANNED, written: last }, { turns, people: names });
  expect(now).toMatchObject({ text: "阿梅推开木门", line: swapped(PLANNED.dialogue) });
});

test("a segment that is written anew in fields has each of its words once, and loses none", () => {
  const prompt = `integrated_multimodal_description: 电影感画面。 [Shot 1] 阿梅翻着旧书，暖光落在书页上。

overall_soundscape: 雨声

non_diegetic_music: N/A`;
  // Here the looks stand within the user's own text. They have to be kept as looks even though the
  // new prompt does not repeat them.
  const own = `${PLANNED.looks}[Shot 1] 老周推开木门，说：「外面下雨了。」`;
  const lasts = [
    { written },
    { written: firstOf(PLANNED.rawPrompt, PLANNED.dialogue) },
    { written: own, rawPrompt: own, structured: true },
  ];
  for (const last of lasts) {
    const now = rowOnCard(prompt, { ...PLANNED, ...last }, { turns, people: ["老周", "阿梅"] });
    // The text is the prompt as it was typed, fields included, and the looks come back beside it.
    // Nothing of the earlier action or line may be mixed in.
    expect(now).toMatchObject({ text: prompt, looks: PLANNED.looks, isOwn: true });
  }
});

test.each([written, firstOf(PLANNED.rawPrompt, PLANNED.dialogue)])(
  "what was typed at a card's end happens there, also once other words are changed, too",
  (last) => {
    const film = { turns, people: ["老周", "阿梅"] };
    const typed = `${last} 镜头慢慢推近`;
    const { text: rawPrompt } = rowOnCard(typed, { ...PLANNED, written: last }, film);
    expect(rawPrompt).toBe("老周推开木门 镜头慢慢推近");
    const prompt = typed.replace("推开木门", "坐下").replace("推近", "拉远");
    // The second edit of a card. `written` still lacks the typed words while `rawPrompt` already
    // has them, and `readAs` holds the card as it was last read. So 推近 can be changed to 拉远 at the
    // end without being added a second time.
    const now = rowOnCard(prompt, { ...PLANNED, rawPrompt, written: last, readAs: typed }, film);
    expect(now).toMatchObject({ text: "老周坐下 镜头慢慢拉远", before: rawPrompt });
  },
);

test("a word at the end of a first prompt that an older version has read is not lost when another is changed", () => {
  const last = `${firstOf(PLANNED.rawPrompt, PLANNED.dialogue)} 镜头慢慢推近`;
  // The typed words are in both `written` and `rawPrompt`, and there is no `readAs`. An edit
  // elsewhere must leave them at the end of the text.
  const record = { ...PLANNED, rawPrompt: "老周推开木门 镜头慢慢推近", written: last };
  const now = rowOnCard(last.replace("推开", "关上"), record, { turns, people: ["老周", "阿梅"] });
  expect(now.text).toMatch(/^老周关上木门.*镜头慢慢推近$/);
});

test("a segment that was changed in an older version, which noted only a hash of its text, is sent as it stands", () => {
  const prompt = written.replace("推开木门", "坐下");
  // An empty `written` leaves nothing to compare with, so the card counts as the user's own. The
  // planned line and looks are kept from the record.
  const now = rowOnCard(prompt, { ...PLANNED, written: "" }, { turns, people: ["老周"] });
  expect(now).toMatchObject({ isOwn: true, line: PLANNED.dialogue, looks: PLANNED.looks });
  // The looks are given apart from the text, so they are cut out of it. `before` equals `text`, or
  // the segment would seem to have been changed again.
  const text = prompt.replace(PLANNED.looks, "");
  expect([now.before, now.text], "nobody has changed it since").toEqual([text, text]);
});

test("a word that is changed in an inner shot of an ordered segment is changed there", () => {
  const beats = ["推门", "坐下"].map((prompt) => ({ prompt, line: "" }));
  const record = { beats, cuts: [{ at: 3, offset: 3, label: "" }], rawPrompt: "推门 坐下" };
  const compiled = compileLongfilmH3Prompt({ shot: record });
  const now = rowOnCard(compiled.replace("坐下", "转身"), { ...record, written: compiled }, {});
  expect(now).toMatchObject({ beats: [{ prompt: "推门" }, { prompt: "转身" }] });
});

test("whoever is called otherwise in a first prompt says their line, also where the first one comes in behind them", () => {
  const last = firstOf("老周推开木门", "老周：下雨了。", "");
  // The order matters: 老周 is added after the renaming, or he would become 阿梅, too. His name then
  // stands in the action again, yet the line belongs to 阿梅, who took his place at its start.
  const prompt = last.replaceAll("老周", "阿梅").replace("木门", "木门，老周走在后面");
  const record = { rawPrompt: "老周推开木门", dialogue: "老周：下雨了。", written: last };
  const people = ["老周", "阿梅"];
  const { text, line } = rowOnCard(prompt, record, { turns: turnsOf(record.dialogue, people), people });
  expect([text, line]).toEqual(["阿梅推开木门，老周走在后面", "阿梅：下雨了。"]);
});

test("how somebody looks is read where an older version has told it, behind other sentences", () => {
  const rawPrompt = `${written} 镜头慢慢推近`;
  const record = { ...PLANNED, rawPrompt, written: rawPrompt, structured: true };
  const now = rowOnCard(rawPrompt.replace("蓝布衫", "红裙子"), record, { turns, people: ["老周"] });
  // The looks are found in the middle of a long text that the record holds as the user's own. They
  // are read with the new words and taken out, and the rest stays unchanged.
  expect([now.looks, now.text]).toEqual(["老周：白发，红裙子。", rawPrompt.replace(PLANNED.looks, "")]);
});

test("a stranger who takes somebody's place everywhere is not called after the picture of the lead, also with other looks", () => {
  const looks = "老周：白发。";
  const rawPrompt = "老周推开木门，说：“下雨了。”";
  // The picture's name is not the person's, while the voice's speaker is. The exchange must be
  // found from 老周 to 送奶工, and 定妆参考 must not pass for anybody's new name.
  const refs = {
    images: [{ id: "a", role: "character", name: "定妆参考" }],
    audios: [{ id: "b", speaker: "老周" }],
  };
  const last = compileLongfilmH3Prompt({ shot: { looks, rawPrompt, line: "" }, refs });
  const prompt = last.replace("白发", "黑色短发，蓝马甲").replaceAll("老周", "送奶工");
  const now = rowOnCard(prompt, { looks, rawPrompt, written: last }, { people: ["老周"] });
  expect(now).toMatchObject({ exchanged: { 老周: "送奶工" } });
});

test("whoever is named only beside their photo is exchanged there", () => {
  const rawPrompt = "[Shot 1] 她擦着柜台。";
  // 老周 stands nowhere but in this binding sentence. The action says just 她, so the exchange can be
  // read from here alone.
  const last = `${rawPrompt}\n\n参考图顺序绑定：@<ref:a>（老周）；严格保持已绑定人物五官服饰。`;
  const record = { rawPrompt, written: last, structured: true };
  const { exchanged } = rowOnCard(last.replace("老周", "阿梅"), record, { people: ["老周", "阿梅"] });
  expect(exchanged).toEqual({ 老周: "阿梅" });
});

test("a word that is typed before the first speaker of a first text leaves everybody their line", () => {
  const last = firstOf(PLANNED.rawPrompt, PLANNED.dialogue);
  const people = ["老周", "阿梅"];
  const now = rowOnCard(
    last.replace("“老周", "“（低声）老周"),
    { ...PLANNED, written: last },
    { turns, people },
  );
  expect(now).toMatchObject({ text: "老周推开木门 （低声）", line: PLANNED.dialogue });
});
