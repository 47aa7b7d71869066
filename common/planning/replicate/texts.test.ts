/*
 * Fixes the behaviour of the text helpers for replicating a film: speech rate, hashes, naming of
 * replaced people, speakers and their turns, heard lines corrected by a model, and rewrites. Most
 * tests are tables whose rows each hold one edge case, so a changed rule tends to fail in a single
 * row. Lines are often compared through soundOf, which leaves punctuation out of the comparison.
 */
import { describe, expect, it } from "vitest";
import { soundOf } from "../../prompts/structured-prompt";
import { lineReader } from "../../prompts/turns";
import {
  heardLines,
  parseDialogueSpeakers,
  repeatsSource,
  rewordsLine,
  splitDialogueEvenly,
  toldSpeakers,
  turnOf,
} from "./dialogue";
import { computeAssetHash, computeCompileHash, shortHash } from "./hashes";
import { buildRewriteMessages, parseRewriteJson } from "./rewrite";
import { bindReplacedRolesInVisual } from "./roles";
import { evaluateSpeechRate } from "./speech-rate";

// With the default reference of 285, 40 characters in 8 s are 300 a minute, a drift of 0.05, and
// 20 are 150, a drift of -0.47. The rows for 60 s stand on both sides of the tolerance.
it.each([
  [40, 8, "贴合"],
  [60, 8, "偏快 +58%"],
  [20, 8, "偏慢 -47%"],
  [357, 60, "贴合"],
  [358, 60, "偏快 +26%"],
  [30, 0, "贴合"],
  [0, 8, "无台词"],
])("%i characters in %i s read %s", (chars, span, label) => {
  // The added marks must not count: three more characters would push the row of 357 over the
  // limit, and the row of 0 would no longer be empty.
  expect(evaluateSpeechRate(`${"字".repeat(chars)}……！`, span).label).toBe(label);
});

it("hashes as stored projects expect", () => {
  // Literal values, so that a change in how input is prepared or hashed shows up here before
  // stored hashes stop matching. Missing input has a fixed hash as well.
  expect([shortHash("abc"), shortHash(undefined), computeAssetHash(), computeCompileHash()]).toEqual([
    "1a47e90b97952334",
    "77074ba4a5efa126",
    "f367b925253251dc",
    "4f947cfbeb8468db",
  ]);
  const slots = [
    { kind: "role", key: "A", src: "a" },
    { kind: "product", key: "P", src: "p" },
  ];
  // Neither the order of the slots nor an additional one without a key and source may change the
  // hash.
  expect(computeAssetHash({ slots })).toBe(
    computeAssetHash({ slots: [{ kind: "scene" }, ...slots.toReversed()] }),
  );
});

// The outfit goes whether it stands before the name, in brackets, after a comma or after a dot,
// but the comma before 微笑 stays. 妈妈的朋友 comes second in the list and keeps its tag S1, although
// longer labels are bound first.
it.each([
  ["穿白色衬衫的店员站在柜台后，顾客在左侧", ["店员"], "<S0>(店员)站在柜台后，顾客在左侧"],
  ["店员（白色衬衫）递给顾客一杯咖啡", ["店员"], "<S0>(店员)递给顾客一杯咖啡"],
  ["店员，穿浅蓝针织衫，微笑", ["店员"], "<S0>(店员)，微笑"],
  ["店员·白衬衫把杯子放下", ["店员"], "<S0>(店员)把杯子放下"],
  ["妈妈的朋友和妈妈聊天", ["妈妈", "妈妈的朋友"], "<S1>(妈妈的朋友)和<S0>(妈妈)聊天"],
  ["店员看着B", ["店员", "B"], "<S0>(店员)看着<S1>(B)"],
])("binds the replaced people of %s", (visual, names, bound) => {
  const bindings = names.map((name, at) => ({
    tag: `<S${at}>`,
    roleLabel: name,
    targetName: `${name}·白衬衫`,
  }));
  expect(bindReplacedRolesInVisual(visual, bindings)).toBe(bound);
});

// Names that stay are set aside before the replaced one is sought, so 老板 is not found inside 老板娘,
// and 红裙 remains. 店员·黑围裙 is kept by its full name only, since its short form is the replaced
// label. Anna is in neither list; there the whole-word match protects her.
it.each([
  ["老板", ["老板娘·红裙"], "老板娘在柜台后算账，老板端茶走来", "老板娘在柜台后算账，<S>(老板)端茶走来"],
  ["老板", ["老板娘·红裙"], "穿红裙的老板娘·红裙看着老板，穿灰西装", "穿红裙的老板娘·红裙看着<S>(老板)"],
  ["女孩妈妈", ["女孩·校服"], "女孩拉着女孩妈妈", "女孩拉着<S>(女孩妈妈)"],
  ["店员", ["店员·黑围裙"], "店员·黑围裙看着店员·白衬衫", "店员·黑围裙看着<S>(店员)"],
  ["Ann", ["顾客"], "Anna和Ann看着顾客", "Anna和<S>(Ann)看着顾客"],
])("only %s is replaced, and %j stay", (name, unreplaced, visual, bound) => {
  const bindings = [{ tag: "<S>", roleLabel: name, targetName: `${name}·白衬衫` }];
  expect(bindReplacedRolesInVisual(visual, bindings, unreplaced)).toBe(bound);
});

// Either colon will do, and a name may end in a digit. A clock time is no speaker, nor is a name
// of 15 characters. One line without a speaker is enough to make allMatched false.
it.each([
  ["A：你好\r\nB: 再见", 2, true, true],
  ["店员：欢迎光临", 1, true, false],
  ["店员：欢迎\n今天有优惠", 1, false, false],
  ["今晚8:30直播间见", 0, false, false],
  ["角色1：30块一杯\n角色2: 20行吗", 2, true, true],
  [`${"长".repeat(15)}：不是人名`, 0, false, false],
])("finds the speakers of %j", (dialogue, count, allMatched, isMultiSpeaker) => {
  const found = parseDialogueSpeakers(dialogue);
  expect({ ...found, entries: found.entries.length }).toEqual({ entries: count, allMatched, isMultiSpeaker });
});

// A shorter or longer form of a name may answer for it, as 店员小李 for 店员 and 店员 for 短发店员. But 老板
// gets nothing from the line of 老板娘, who is a known person of her own.
it.each([
  ["老板", "老板娘：收账。\n老板：我来。", "我来。"],
  ["老板", "老板娘：收账。", undefined],
  ["店员", "店员小李：您好。", "您好。"],
  ["短发店员", "店员：您好。", "您好。"],
])("%s says in %j: %s", (name, dialogue, line) => {
  const { entries } = parseDialogueSpeakers(dialogue);
  expect(turnOf(name, entries, [name, "老板娘"])?.line).toBe(line);
});

// When a turn is divided, its speaker is repeated in each share, but 重点来了 is not treated as one.
// The point in 3.5 ends no sentence. Commas serve as borders when there are too few sentences, and
// shares stay empty when there are no commas either.
it.each([
  ["A：一\nB：二\nA：三\nB：四", 2, ["A：一\nB：二", "A：三\nB：四"]],
  ["店员：欢迎光临！今天半价。", 2, ["店员：欢迎光临！", "店员：今天半价。"]],
  ["重点来了：只要九十九！今天半价。", 2, ["重点来了：只要九十九！", "今天半价。"]],
  ["It costs 3.5 yuan. Buy it.", 2, ["It costs 3.5 yuan.", "Buy it."]],
  ["只有一句", 3, ["只有一句", "", ""]],
  [
    "这款保温杯早上七点倒的开水，到晚上十点还是烫嘴的，孩子半夜喝奶粉再也不用等了",
    3,
    ["这款保温杯早上七点倒的开水，", "到晚上十点还是烫嘴的，", "孩子半夜喝奶粉再也不用等了"],
  ],
  [
    "店员：欢迎光临，里面请。\n老板：今天半价！",
    3,
    ["店员：欢迎光临，", "店员：里面请。", "老板：今天半价！"],
  ],
  ["很长很长很长很长很长的一句。短。短。", 3, ["很长很长很长很长很长的一句。", "短。", "短。"]],
])("shares %j out among %i frames", (dialogue, count, shares) => {
  const read = lineReader(["短发店员"], { lines: [dialogue] });
  expect(splitDialogueEvenly(dialogue, count, read)).toEqual(shares);
});

describe("what was heard", () => {
  // The first sentence runs over the cut between the first two shots, the second shot holds two
  // sentences, and the third is silent.
  const heard = ["我家以前天天跪着擦地，后来换了这台洗地鸡", "推一遍就干净了。你也试试", "", "好"];
  it.each([
    ["as sentences", ["我家以前天天跪着擦地。", "后来换了这台洗地鸡，推一遍就干净了。", "你也试试！", "好"]],
    [
      "a sentence later",
      ["", "我家以前天天跪着擦地。", "后来换了这台洗地鸡，推一遍就干净了。你也试试！", "好。"],
    ],
    ["too short", ["我家以前天天跪着擦地，后来换了这台洗地鸡。", "推一遍就干净了。", "", ""]],
    ["twice", ["后来换了这台洗地机。", "后来换了这台洗地机，推一遍就干净了。你也试试", "你也试试", "好"]],
    ["not at all", []],
  ])("keeps each word in its shot when a model tells it %s", (_, told) => {
    // Only the words are compared, so marks from the model are free to differ. The silent shot
    // must stay silent even when the model puts words there, and in the row told twice 洗地鸡 stays
    // as it was heard.
    expect(heardLines(heard, told).map(soundOf)).toEqual(heard.map(soundOf));
  });

  it("takes the speakers and marks of the model, also over a cut, and a word that it corrects", () => {
    // The model puts the whole turn of 亲家母 into the second shot, although its beginning was heard
    // in the first.
    const told = [
      "婆婆：往后开销全听我的！",
      "亲家母：大妹子，省过头了，回头招待客人也不体面呀。\n婆婆：那就买洗地机。",
      "婆婆：推一遍就干净了。",
    ];
    const lines = ["往后开销全听我的大妹子省过头了", "回头招待客人也不体面呀那就买洗地鸡", "推一便就干净了"];
    // The turn is divided where the cut was heard, and its speaker is named on both sides. 洗地鸡 and
    // 一便 are corrected from what the model wrote.
    expect(heardLines(lines, told, toldSpeakers(told, lines.join("")))).toEqual([
      "婆婆：往后开销全听我的！\n亲家母：大妹子，省过头了，",
      "亲家母：回头招待客人也不体面呀。\n婆婆：那就买洗地机。",
      told[2],
    ]);
  });

  // The errors 华 and 山 stand right at a cut, where a correction could easily land in the
  // neighbouring shot. In the first row the model has also moved 滑的 forward, yet it must come back
  // to the second shot.
  it.each([
    ["in whole sentences", ["青柚手工皂，洗完不干，脸上滑滑的。", "我妈用了三年，换季也不起皮。", ""]],
    ["shot by shot", ["青柚手工皂，洗完不干，脸上滑", "滑的。我妈用了三", "年，换季也不起皮。"]],
  ])("corrects misheard words, also the first and last of a shot, when the model writes %s", (_, told) => {
    const lines = ["青油手工皂洗完不干脸上华", "滑的我妈用了山", "年换季也不起批"];
    expect(heardLines(lines, told).map(soundOf)).toEqual([
      "青柚手工皂洗完不干脸上滑",
      "滑的我妈用了三",
      "年换季也不起皮",
    ]);
  });

  // The word They was heard as day just after a cut, and that shot stays as heard, with t and
  // knight. The third shot is corrected by its own sentence, although the first begins with the
  // same words. In the last row the missing 家 inside the line is added, but not the 地 after its
  // end.
  it.each([
    [
      [
        "buy one today and get it free i ride to walk",
        "day said it keeps the t hot at knight",
        "by one today",
      ],
      [
        "Buy one today and get it free. I ride to work.",
        "They said it keeps the tea hot at night.",
        "Buy one today.",
      ],
      [/ride to work\.$/, /^day said it keeps the t hot at knight$/, /^Buy one today\.$/],
    ],
    [["我以前天天跪着擦"], ["我家以前天天跪着擦地。"], [/^我家以前天天跪着擦$/]],
  ])("takes no half of a word, and no word of another shot: %j", (lines, told, said) => {
    expect(heardLines(lines, told)).toEqual(said.map((line) => expect.stringMatching(line)));
  });

  // 三十九 and 39 share no character, so the words around them have to hold the match in place. 真的假的
  // is cut in the middle, and both halves go to 主持人.
  it("keeps both speakers where the model has written a number in digits", () => {
    const told = [
      "主持人：多少钱买的？\n李总：39块钱。",
      "主持人：真的假的？\n李总：骗你干嘛，骨架翻过去也不会断。",
    ];
    const lines = ["多少钱买的三十九块钱真的", "假的骗你干嘛伞骨翻过去也不会断"];
    expect(heardLines(lines, told, ["主持人", "李总"])).toEqual([
      "主持人：多少钱买的？\n李总：39块钱。\n主持人：真的",
      "主持人：假的？\n李总：骗你干嘛，骨架翻过去也不会断。",
    ]);
  });

  it("names no speaker that was said", () => {
    // 重点来了 is among the words that were heard, so it is speech in spite of its colon. The two
    // names were not heard and therefore count as speakers.
    expect(
      toldSpeakers(["重点来了：一按就开。", "老板：进来！\n小美：好。"], "重点来了一按就开进来好"),
    ).toEqual(["老板", "小美"]);
  });

  it("is what the model reads in the pictures where nothing was heard", () => {
    expect(heardLines(["", ""], ["你好", ""])).toEqual(["你好", ""]);
  });
});

describe("a rewrite", () => {
  // A span of 2 s is budgeted as 4 and one of 0 as 8. Italian gets the same budget in characters
  // as Chinese here, and the original language gets advice in place of a number.
  it.each([
    ["zh", 8, "8s (建议 27–36 字)"],
    ["en", 15, "15s (建议 26–37 词)"],
    ["pt-BR", 2, "4s (建议 6–8 词)"],
    ["it", 0, "8s (建议 27–36 字)"],
    ["original", 7.5, "7.5s (按原片语速说完，段末留出收声时间)"],
  ])("in %s gives %d s a budget", (language, span, budget) => {
    const { message } = buildRewriteMessages({
      language,
      shots: [{ span }],
      analysis: { shotRoles: ["钩子"] },
    });
    // Shots are numbered from 0, and one without a line is marked as having none.
    expect(message).toContain(`段 0: 时长 ${budget} | 原片职责:钩子 | 原台词: （无台词）`);
  });

  // A reply may be fenced, be a bare list, end in a stray comma or hold a line as text or as an
  // object. An index given as a string is used, and a missing one is the place in the list. A
  // reply made up of refusals gives undefined, but an apology within a story is kept: a beat
  // beside it or an ordinary line after it is enough.
  it.each([
    [
      '好的\n```JSON\n{"shots":[{"index":"2","text":" a\\nb "},{"text":"c"}]}\n```\n```{}```',
      ["2 a b", "1 c"],
    ],
    [
      '{"shots":[{"text":"（无台词）"},{"text":"甲：无"},{"text":"无糖的"}]}',
      ["0 （无台词）", "1 甲：无", "2 无糖的"],
    ],
    ['[{"text":{"speaker":"小林","text":"你好"}},"走",]', ["0 你好", "1 走"]],
    ['{"shots":[{"text":"抱歉，我无法完成这个请求。"},{"text":"抱歉，我无法完成"}]}', undefined],
    ['{"shots":[{"text":"对不起，我不能再帮你了。","beat":"她转身离开"}]}', ["0 对不起，我不能再帮你了。"]],
    ['{"shots":[{"text":"抱歉，我来晚了。"},{"text":"没关系。"}]}', ["0 抱歉，我来晚了。", "1 没关系。"]],
    ['{"shots":[{"line":{"小林":"甲"}}]}', ["0 甲"]],
    ['{"shots":[]}', undefined],
    ['{"shots":[{}]} 或 {"shots":[{}]}', undefined],
  ])("is read from %j", (reply, lines) => {
    expect(parseRewriteJson(reply)?.shots.map(({ index, text }) => `${index} ${text}`)).toEqual(lines);
  });
});

// Only speech counts, so the sign 清仓, sound effects and written notices are no rewording. A line
// in another language than the one asked for may be translated, while one already in it may not be
// changed or left out. Quotes interrupted by narration are read together, and 99 equals 九十九.
it.each<[string, string, string, boolean]>([
  ["你终于回来了，我等了三年。", "original", 'she says: "你可算回来了，我等了三年。"', true],
  ["你终于回来了。", "zh", "She smiles and says nothing.", true],
  ["You came back.", "en", 'she says: "You are back at last."', true],
  ["小美：你终于回来了。【哽咽】我等了三年❤️", "zh", '"你终于…" she sobs, "回来了，我等了三年。"', false],
  ["音效：门铃响", "zh", "A doorbell rings.", false],
  ["你终于回来了。", "en", 'she says: "You finally came back."', false],
  ["Hola, amigo mío.", "original", 'she says: "Hello, my friend."', false],
  ["门口写着「今日特价」", "zh", 'a sign at the door reads "今日特价"', false],
  ["只要99元！", "zh", 'she says: "只要九十九元！"', false],
])("%j in %s is worded otherwise in %j: %s", (line, language, prompt, isReworded) =>
  expect(rewordsLine(prompt, `牌子: "清仓". She speaks: "${line}"`, language)).toBe(isReworded),
);

// True only when the whole dialogue was heard before; speaker names and punctuation make no
// difference. One new sentence beside a repeated one gives false, and so does an empty dialogue.
it.each([
  ["这瓶精华，抹两滴就顺滑了！", true],
  ["小林：你好。\n阿远：这瓶精华抹两滴就顺滑了", true],
  ["每天早上喝一口。现在下单，还会多送一份旅行装。", false],
  ["这只杯子六小时保温。你好。", false],
  ["", false],
])("%j repeats what was heard: %s", (dialogue, repeats) => {
  const heard = "你好。这瓶精华抹两滴就顺滑了。现在下单，还会多送一份旅行装。";
  expect(repeatsSource(dialogue, heard)).toBe(repeats);
});
