/*
 * Two readers are checked here: one tells whether anybody speaks in a line, the other cuts a line
 * into turns with their speakers. The tables for turns begin with the people's names alone, then
 * add what the pictures show and the film's other lines, since a name nobody listed needs such
 * evidence. Expected arrays are compared whole, so an extra turn fails just as a lost one does.
 */
import { expect, test } from "vitest";
import { isLine, turnsOf } from "./turns";

// Directions and labels go before the words are judged: 老周：（叹气） leaves nothing to say. 旁白：无，只有环境音
// is silent although a narrator may tell of sounds, because 无 denies them.
test.each([
  "（沉默）",
  "老周：（叹气）",
  "老周：（叹气）。",
  "Anna: (sighs)",
  "(she smiles)",
  "无",
  "林夏：无",
  "旁白：无，只有环境音",
  "林夏：笑声",
  "N/A",
  "—",
  "无对话",
  "无对话，只有环境音",
  "没有台词",
  "没有台词，只有音乐",
  "暂无台词",
  "全镜静默",
  "不说话",
  "静音",
  "无声",
  "空镜",
  "背景音乐",
  "仅背景音乐",
  "纯音乐",
  "笑声",
  "无人说话",
  "无台词，她看向窗外",
  "无台词（字幕：「三年后」）",
  "无对白，只有“咚咚”的敲门声",
  "无旁白：只有音乐",
  "字幕：三年后",
  "字幕「三年后」",
  "没人说话，字幕「三年后」",
  "No dialogue, only ambient sound.",
])("nobody says %s", (text) => expect(isLine(text)).toBe(false));

// One spoken row is enough, as in 无对话 followed by 林晚：你走. After 无对白 only a labelled part can still
// count, which is how 旁白【温暖】 gets its voice.
test.each([
  "（小声）快过来",
  "（笑）早啊（挥手）",
  "这杯（大杯）九块九",
  "今天谁也别想走",
  "林晚：你走",
  "「静音」",
  "两人【异口同声】「怎么又是你在管账」2.2s（11字）",
  "两人异口同声「怎么又是你在管账」",
  "无声，门牌上写着「营业中」",
  "旁白【静音】「三年后」",
  "无线耳机真好用",
  "无论如何，我都会回来。",
  "音乐关小一点",
  "音乐老师：同学们好",
  "对话框在哪",
  "别说话",
  "安静！",
  "没有。",
  "听我说：",
  "旁白：远处传来钟声。",
  "（旁白）只有风声。",
  "无对白，旁白【温暖】：“温暖回家。”",
  "无对话\n林晚：你走",
  "No music today",
])("somebody says %s", (text) => expect(isLine(text)).toBe(true));

/**
 * Endings must stay unique: 小赵 finds 外卖员小赵 only while no other person's name ends in 小赵.
 */
const PEOPLE = ["外卖员小赵", "李奶奶", "老板娘", "林溪（女主）", "Maya", "Grandpa Joe"];
// A bare （OS） goes on with the last speaker, but after 旁白 it belongs to nobody. 摊主 is accepted for
// standing between two turns of 林溪, while a lone 老板 stays in the text.
test.each<[string, string[]]>([
  [
    "李奶奶：孩子，你走错了吧？\n小赵：没有，今天是您生日。",
    ["李奶奶 孩子，你走错了吧？", "外卖员小赵 没有，今天是您生日。"],
  ],
  ["老板：收工。", ["- 老板：收工。"]],
  ["（旁白）出发那天，没有人送我。", ["旁白 off 出发那天，没有人送我。"]],
  ["【画外音】三年后。林溪：我回来了。", ["旁白 off 三年后。", "林溪（女主） 我回来了。"]],
  ["林溪（画外音）：我走了。", ["林溪（女主） off 我走了。"]],
  ["林溪（OS）：我走了。", ["林溪（女主） off 我走了。"]],
  ["林溪OS：我走了。林溪（画外音，哽咽）：再见。", ["林溪（女主） off 我走了。", "林溪（女主） off 再见。"]],
  ["MAYA (V.O.) (CONT'D): Ready?\nBEN (O.S.): Yes.", ["Maya off Ready?", "BEN off Yes."]],
  ["林溪（内心独白）：我走了。（画外）三年后。", ["林溪（女主） off 我走了。", "旁白 off 三年后。"]],
  ["林溪：（OS）我走了。", ["林溪（女主） off 我走了。"]],
  ["（OS）我不能输。", ["- off 我不能输。"]],
  ["旁白：发令枪响了。OS：我不能输。", ["旁白 off 发令枪响了。", "- off 我不能输。"]],
  ["林溪：走吧。（OS）我不想走。", ["林溪（女主） 走吧。", "林溪（女主） off 我不想走。"]],
  ["（内心OS）他还不走。林溪内心OS：烦。", ["- off 他还不走。", "林溪（女主） off 烦。"]],
  ["林溪旁白：那年我十八。", ["林溪（女主） off 那年我十八。"]],
  ["女声旁白：那年夏天。[旁白] 三年后。", ["旁白 off 那年夏天。", "旁白 off 三年后。"]],
  ["1. 林溪：慢点。\n2、李奶奶：好。", ["林溪（女主） 慢点。", "李奶奶 好。"]],
  ["1.洗脸：用温水。\n2.涂霜：轻轻按。", ["- 1.洗脸：用温水。\n2.涂霜：轻轻按。"]],
  ["（画外）林溪：我走了。", ["林溪（女主） off 我走了。"]],
  ["(V.O.) Maya: Ready?", ["Maya off Ready?"]],
  ["VO：三年后。", ["旁白 off 三年后。"]],
  ["鸿蒙OS：更流畅。", ["- 鸿蒙OS：更流畅。"]],
  ["搭载鸿蒙 OS：更流畅。", ["- 搭载鸿蒙 OS：更流畅。"]],
  ["[林溪]：我走了。", ["林溪（女主） 我走了。"]],
  ["林溪（解说）：这款锅不粘。", ["林溪（女主） 这款锅不粘。"]],
  ["主持人（解说）：比赛开始。", ["主持人 比赛开始。"]],
  ["林溪（低声）：我走了。", ["林溪（女主） 我走了。"]],
  ["MAYA: Ready?\nJOE: Born ready.", ["Maya Ready?", "Grandpa Joe Born ready."]],
  ["（笑）早啊", ["- （笑）早啊"]],
  ["小美：你怎么才来？\n小刚：路上堵车了。", ["小美 你怎么才来？", "小刚 路上堵车了。"]],
  [
    "Old Wang: Where were you?\nAnna: Stuck in traffic.",
    ["Old Wang Where were you?", "Anna Stuck in traffic."],
  ],
  ["林溪：你怎么才来？\n小刚：路上堵车了。", ["林溪（女主） 你怎么才来？", "小刚 路上堵车了。"]],
  [
    "林溪：多少钱？摊主：九块九。林溪：来两个！",
    ["林溪（女主） 多少钱？", "摊主 九块九。", "林溪（女主） 来两个！"],
  ],
  ["林溪：走吧。李奶奶：（叹气）", ["林溪（女主） 走吧。"]],
  ["Maya: Yes. Joe: No.", ["Maya Yes.", "Grandpa Joe No."]],
  ["李奶奶和老板娘：生日快乐！", ["李奶奶和老板娘 生日快乐！"]],
  [
    "旁白：那年夏天。林溪遇见了李奶奶：一切由此开始。",
    ["旁白 off 那年夏天。林溪遇见了李奶奶：一切由此开始。"],
  ],
  [
    "爸爸：回来啦！今天的菜：红烧肉。\n女儿：好香！\n爸爸：吃吧。",
    ["爸爸 回来啦！今天的菜：红烧肉。", "女儿 好香！", "爸爸 吃吧。"],
  ],
  ["第一：便宜。\n第二：好用。", ["- 第一：便宜。\n第二：好用。"]],
  [
    "今日特价：牛肉面18元\n地点：人民路\n电话：1380013",
    ["- 今日特价：牛肉面18元\n地点：人民路\n电话：1380013"],
  ],
  ["重点一：你要先洗脸。\n重点二：你再涂它。", ["- 重点一：你要先洗脸。\n重点二：你再涂它。"]],
  ["早上：喝一杯。晚上：再喝一杯。", ["- 早上：喝一杯。晚上：再喝一杯。"]],
  ["重点来了：今晚8:30见！", ["- 重点来了：今晚8:30见！"]],
])("who says what in %j", (line, turns) => {
  // A turn leaves out speaker when it has none, hence the default "-". The lead is not compared.
  const read = turnsOf(line, PEOPLE);
  expect(read.map(({ speaker = "-", isOff, text }) => `${speaker} ${isOff ? "off " : ""}${text}`)).toEqual(
    turns,
  );
});

test.each([
  ["店员：欢迎光临！林溪：一杯拿铁。", ["店员", "林溪"]],
  ["水光面霜：你的肌肤管家。", [undefined]],
  ["林溪：我每天都用它。水光面霜：你的肌肤管家。", ["林溪"]],
])("who is only seen in the film's pictures speaks in a dialogue: %s", (line, speakers) => {
  // 水光面霜 is seen as well, so being seen cannot decide alone: behind a full stop it remains part of
  // 林溪's words.
  const told = "店员把拿铁和水光面霜递给林溪";
  expect(turnsOf(line, ["林溪"], { told }).map(({ speaker }) => speaker)).toEqual(speakers);
});

// 店员 counts by speaking again in another line, 保安 by being seen and following a question. 很简单 also
// follows a question, but no picture shows it.
test.each([
  [
    ["林溪：一杯拿铁。店员：好的。", "店员：慢走！"],
    ["林溪", "店员", "店员"],
  ],
  [["林溪：这把伞能借我吗？保安：拿去吧！"], ["林溪", "保安"]],
  [["林溪：怎么洗？很简单：清水一冲。"], ["林溪"]],
  [
    ["林溪：车票。", "列车员：请进。", "小贴士：早到十分钟。"],
    ["林溪", "列车员", undefined],
  ],
  [["杭州：一座温柔的城。"], [undefined]],
])("a passer-by speaks beside somebody who is known: %j", (lines, speakers) => {
  const told = "列车员和保安在杭州的站台上";
  const turns = lines.flatMap((line) => turnsOf(line, ["林溪"], { lines, told }));
  expect(turns.map(({ speaker }) => speaker)).toEqual(speakers);
});

// With nobody known, every row must begin with a name, and there must be at least two rows. The
// same line read alone therefore keeps 小美 in its text.
test("the other lines of a film tell who speaks", () => {
  const lines = ["小美：早", "小刚：早", "小美：走吧"];
  expect(lines.map((line) => turnsOf(line, [], { lines })[0].speaker)).toEqual(["小美", "小刚", "小美"]);
  expect(turnsOf("小美：早", [])).toMatchObject([{ text: "小美：早" }]);
});

test.each([
  ["店员：要袋子吗？顾客：不用，谢谢。", "店员扫码，顾客掏出手机", ["店员", "顾客"]],
  ["早上：清爽。晚上：滋润。", "女孩涂上面霜，对镜微笑", [undefined]],
])("two who are seen may speak on one line: %s", (line, told, speakers) => {
  // The added line has no label, so the film is no script and only the pictures can vouch for the
  // names.
  const turns = turnsOf(line, [], { lines: [line, "风声渐大。"], told });
  expect(turns.map(({ speaker }) => speaker)).toEqual(speakers);
});

test.each([
  [
    [
      "早上灌的热水，下午还烫嘴。",
      "三个理由：轻、稳、不漏。",
      "链接：在下面，今晚涨价！",
      "你也试试：不贵。",
    ],
  ],
  [["三个理由：轻、稳、不漏。", "主播：快来。", "主播：链接在下面。"]],
  [["敲黑板：第一位是水。", "敲黑板：第二位是甘油。", "我用了三年。", "真的好用。"]],
])("what somebody announces in a film is said with the rest: %j", (lines) => {
  // Only the known 主播 is cut from the words; 敲黑板 stays although it comes twice, because unlabelled
  // rows stand beside it and nobody in that film is known.
  const said = lines.map((line) => line.replace(/^主播：/, ""));
  expect(lines.map((line) => turnsOf(line, ["主播"], { lines })[0].text)).toEqual(said);
});
