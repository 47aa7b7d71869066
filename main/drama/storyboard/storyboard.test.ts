/*
 * Tests the audit, the reading of lengths, the submission of drafts and the choice of shots to
 * repair. Audit cases take the fixture TABLE and swap single cells with tableWith, so whatever is
 * found comes from the swapped cell. Draft cases send a chain of calls through submitDraft,
 * starting from EMPTY, because a batch needs a plan before it and a repair needs rows and issues.
 */
import { expect, test } from "vitest";
import { parseRowSeconds } from "../../../common/planning/storyboard-times";
import { TABLE, tableWith } from "../film.fixture";
import { auditStoryboardDialogue } from "./audit";
import { submitDraft } from "./draft";
import { buildDraftPrompt } from "./draft-prompts";
import type { StoryboardDraft } from "./draft-rows";
import { durationFrom, impossibleLength } from "./lengths";
import { repairRange } from "./repairs";
import { DIALOGUE_COLUMN, findColumnIndex, type Table, tableOf } from "./table";

const issuesOf = (table: Table) => auditStoryboardDialogue(table, { includeStructure: true }).issues;
/**
 * The seconds are what the cell notes for the line; the length of the shot stands in the time cell
 * and does not change with them.
 */
const says = (line: string, seconds = 3) => `林晚【回怼】「${line}」${seconds}s`;

test("a clean storyboard passes, and is measured", () => {
  // The cases below rest on this one: if TABLE had findings of its own, their exact lists would
  // fail.
  const report = auditStoryboardDialogue(TABLE, { includeStructure: true });
  expect(report).toMatchObject({ passed: true, total_sec: 30, total_spoken_chars: 93 });
});

test("a column without a name keeps its place", () => {
  const { columns, rows } = tableOf({ columns: ["", "台词"], rows: [["1", "你把话说清楚"]] });
  expect(rows[0]![findColumnIndex(columns, DIALOGUE_COLUMN)]).toBe("你把话说清楚");
});

// Each case gives the type, the shot counted from one, the column counted from zero and the new
// cell. The 27 characters noted as 6s would pass by the note, which allows 35, so that case shows
// that speech is capped at the length of the shot.
test.each<[string, number, number, string]>([
  ["台词过短偏拖", 2, 3, says("我不给")],
  ["语速超限", 2, 3, says("三年的菜钱水电煤气都是我出的", 2)],
  ["语速超限", 2, 3, says("三年的菜钱水电煤气哪样不是我掏的您倒好意思来问我要账本", 6)],
  ["字数标注失真", 2, 3, `${says("三年的菜钱都是我出的")}（14字）`],
  ["提前催单", 6, 3, says("想要的话就赶紧下单吧")],
  ["空格", 2, 4, ""],
  ["收尾镜字数超标", 8, 3, says("想要的话就自己去店里下单")],
  ["分段尾镜句首停顿易截断", 4, 3, says("妈，这块旧抹布根本不吸水")],
  ["时码", 3, 0, "Shot 3｜9–11.5s"],
  ["产品提前入场", 3, 1, "Clip1｜加码｜含产品"],
  ["Clip 拆分", 5, 1, "Clip1｜亮品实测｜含产品"],
])("%s is found in its shot", (issue_type, shot, column, text) => {
  // Matching against an array also fixes its length, so a second finding would fail the case.
  expect(issuesOf(tableWith([shot, column, text]))).toMatchObject([{ shot, issue_type }]);
});

// Neighbouring cases differ in one thing, be it product, shot or wording, to mark where a rule
// ends. Talk of one family passes in shot 2 and is found in shot 6, while settling old debts is
// found in both unless it is denied or asked. The last field is empty when nothing may be found.
test.each<[string, number, string, string]>([
  ["厨房去油喷雾", 6, "油渍一喷一抹就擦净", ""],
  ["抽纸", 6, "油渍一喷一抹就擦净", "伪功效"],
  ["植物纤维抽纸，比喷雾好用", 6, "您倒过来看，滴水未漏", "伪功效"],
  ["抽纸盒", 6, "您倒过来看，滴水未漏", ""],
  ["抽纸\n产品换成保温杯", 6, "您倒过来看，滴水未漏", ""],
  ["旋转拖把，不用纸巾", 2, "拿张纸巾把眼泪擦了再说话", ""],
  ["湿巾", 2, "拿张湿巾把眼泪擦了再说话", "前40%提前事故/品类泄漏"],
  ["旋转拖把", 2, "都是一家人你跟我算什么账", ""],
  ["旋转拖把", 6, "都是一家人就别再算账了吧", "强行包饺子和解"],
  ["旋转拖把", 2, "过去的账咱们一笔勾销好吧", "强行包饺子和解"],
  ["旋转拖把", 6, "这笔账你休想就一笔勾销了", ""],
  ["旋转拖把", 6, "你也别指望我原谅你这一回", ""],
  ["旋转拖把", 6, "一句对不起就一笔勾销了？", ""],
  ["饼干", 6, "你看，一点都不掉渣", ""],
  ["旋转拖把", 2, "明天咱们一起火锅你来不来", ""],
  ["旋转拖把", 2, "灶台上起火了你还坐得住啊", "前40%提前事故/品类泄漏"],
  ["旋转拖把", 2, "小红包一发就想让我闭嘴啊", ""],
  ["旋转拖把", 2, "小红，这本账不归你来管了", "平庸禁用人名"],
  ["旋转拖把，主角小红被同事抢了方案", 2, "小红，这本账不归你来管了", ""],
  ["旋转拖把，第二句改成：你给我站住！", 2, "你给我站住", ""],
  [
    "旋转拖把，第二句改成「菜钱水电煤气哪样不是我掏的您倒好意思来问我」",
    2,
    "菜钱水电煤气哪样不是我掏的您倒好意思来问我",
    "语速超限",
  ],
  ["旋转拖把", 2, "你骑小黄车来就想进我的门", ""],
  ["旋转拖把", 2, "想要的就点小黄车自己去拍", "提前催单"],
  ["旋转拖把", 2, "三年前我就不该答应你进门", ""],
  ["旋转拖把", 2, "你抓手机干什么心虚了吧", ""],
  ["旋转拖把", 2, "他比以前活泼了你看不见吗", ""],
  ["旋转拖把", 2, "上次你打翻的碗还没赔我呢", ""],
  ["旋转拖把", 2, "是我糊涂当初才嫁进你们家", ""],
  ["旋转拖把", 2, "昨晚吃饭，他说的可不是这样", ""],
])("in a film that sells %s somebody may say in shot %d '%s', or not: %s", (product, shot, line, type) => {
  // The product stands inside the user's own words, so a name or a line given there counts as
  // ordered. The long ordered line is still too fast: 21 characters in 3s, where 18 are allowed.
  const said = `目标时长：30秒。产品：${product}`;
  const { issues } = auditStoryboardDialogue(tableWith([shot, 3, says(line)]), { said });
  expect(issues.map(({ issue_type }) => issue_type)).toEqual(type ? [type] : []);
});

// Blaming somebody is wrong only for the one who did it, so the doer must be told from others
// named in the picture.
test.each([
  ["周桂芬挥手打翻林晚的水杯", "林晚", ""],
  ["林晚站在桌边，周桂芬甩手碰翻汤碗", "林晚", ""],
  ["林晚转身，挥手打翻水杯", "林晚", "因果视角倒挂"],
  ["周桂芬不由得相视一笑", "林晚", "强行包饺子和解"],
  ["两人没有握手言和", "林晚", ""],
])("when %s, %s may ask to be paid: %s", (action, speaker, type) => {
  // Shot 7 is late enough for the check on reconciling gestures, which skips early shots.
  const table = tableWith(
    [7, 2, `过肩反打，${action}，眉峰拧紧`],
    [7, 3, `${speaker}【回怼】「你赔我的杯子这是我妈留的」3s`],
  );
  expect(issuesOf(table).map(({ issue_type }) => issue_type)).toEqual(type ? [type] : []);
});

// 林晚 has the last word in the fixture and so is the lead, who may admit a mistake.
test.each([
  ["周桂芬", ["反派降智检讨"]],
  ["林晚", []],
])("who says that it was their fault: %s", (speaker, types) => {
  const { issues } = auditStoryboardDialogue(
    tableWith([3, 3, `${speaker}【失声】「是我糊涂，当初看错了人」3s`]),
  );
  expect(issues.map(({ issue_type }) => issue_type)).toEqual(types);
});

// An empty dialogue cell means silence, whereas an empty cell in column 4 is reported in the cases
// above.
test.each(["", "无对话", "静音"])("a shot whose dialogue cell holds '%s' is silent", (cell) => {
  expect(issuesOf(tableWith([2, 3, cell]))).toEqual([]);
});

test("a ragged table is no storyboard", () => {
  // Copies the rows, since TABLE is shared by the other tests.
  const report = auditStoryboardDialogue({ ...TABLE, rows: [...TABLE.rows, ["Shot 9", "Clip3"]] });
  expect(report).toMatchObject({ ok: false, issues: [{ issue_type: "表格格式" }] });
});

test.each([
  ["Shot 1｜0秒-12秒", 12],
  ["Shot 12｜26.5–30s", 3.5],
  ["00:04-00:09", 5],
])("%s lasts %d seconds", (cell, seconds) => expect(parseRowSeconds("", cell)).toBe(seconds));

// 0 stands for no usable length, be it that none is given, that the figure belongs to something
// else, or that no drama can be so long, as with 120秒.
test.each([
  ["目标时长：45秒。", 45],
  ["做一条 1.5 分钟的", 90],
  ["120秒", 0],
  ["前3秒要抓人，一共45秒", 45],
  ["半分钟", 30],
  ["1分30秒", 90],
  ["二十五秒", 25],
  ["十分好用", 0],
  ["两段，每段15秒", 0],
  ["产品：1分钟快干指甲油", 0],
  ["产品：指甲油 20秒够了", 20],
])("the length in %s", (text, seconds) => expect(durationFrom(text)).toBe(seconds));

// The counterpart of durationFrom: it returns the length asked for when that is too long or too
// short, and 0 when there is nothing to object to.
test.each([
  ["目标时长：120秒。产品：旋转拖把", 120],
  ["目标时长：30秒。产品：旋转拖把，拍3分钟的", 180],
  ["目标时长：30秒。产品：旋转拖把，特写改成5秒", 0],
  ["卖拖把的短剧 3分钟", 180],
  ["拍一条10秒的广告", 10],
  ["不要3分钟，要45秒", 0],
  ["卖5分钟快手面的短剧", 0],
  ["空气炸锅，180度，12分钟，外酥里嫩", 0],
])("the length that no drama can have in %s", (text, length) => expect(impossibleLength(text)).toBe(length));

const EMPTY: StoryboardDraft = { fastMode: true, brief: "", batchBrief: "", duration: 30, rows: [] };
/**
 * The end is a point in the film, not a length: ends of 15 and 30 make two clips of 15s.
 */
const clip = (end: number, product: boolean, shots = 4) => ({ end, product, shots, beat: "交锋" });
const plan = (...clips: object[]) => ({
  phase: "plan",
  title: "账本",
  continuity: "两人",
  duration: 30,
  clips,
});
const batch = (rows: string[][]) => ({ phase: "batch", rows });

/**
 * Throws the refusal, so that a case can match its text with toThrow; otherwise each call gets the
 * draft left by the one before.
 */
function draftAfter(...calls: object[]) {
  return calls.reduce<StoryboardDraft>((draft, call) => {
    const outcome = submitDraft(draft, call);
    if (!outcome.ok) throw new Error(outcome.error);
    return outcome.draft;
  }, EMPTY);
}
/**
 * Fits the fixture: four shots to a clip, and the product enters at 15s, half of the film.
 */
const PLAN = plan(clip(15, false), clip(30, true));

// In order: the product at 10s comes before the half, a clip of 16s is too long, 4 shots are too
// few for 30s, rows come before a plan, 8 rows are sent where 4 are due, and the third row leaves
// a gap after 8s.
test.each([
  ["产品首次入场", [plan(clip(10, false), clip(20, true), clip(30, true))]],
  ["单段 4–15 秒", [plan(clip(16, false), clip(30, true))]],
  ["补足镜数", [plan(clip(15, false, 2), clip(30, true, 2))]],
  ["请先提交 phase: plan", [batch(TABLE.rows.slice(0, 4))]],
  ["一共 4 行", [PLAN, batch(TABLE.rows)]],
  ["应从 8s 接续", [PLAN, batch(tableWith([3, 0, "Shot 3｜9–11.5s"]).rows.slice(0, 4))]],
])("a draft refuses with %s", (error, calls) => expect(() => draftAfter(...calls)).toThrow(error));

test("a plan needs a half with the product, and who sells nothing is told what that means", () => {
  expect(() => draftAfter(plan(clip(15, false), clip(30, false)))).toThrow("产品首次入场");
  for (const duration of [0, 30])
    expect(buildDraftPrompt({ ...EMPTY, duration }, "")).toContain("不要编出商品");
});

test("a draft takes figures, answers and rows as models write them", () => {
  const written = { ...PLAN, phase: undefined, duration: "30秒", continuity: { 人物: ["林晚", "周桂芬"] } };
  // Shots may be a count or a list of their numbers: four in the first clip and the list 5 to 8
  // both lead to a last shot of 8 in the second.
  const clips = [
    { end: "0–15s", shots: "4", beat: ["交锋", "绝境"], product: "无产品" },
    { end: "30", shots: [5, 6, 7, 8], beat: "交锋", product: "true" },
  ];
  const rows = TABLE.rows
    .slice(0, 4)
    .map((row) => Object.fromEntries(row.map((cell, at) => [`c${at}`, cell])));
  expect(draftAfter({ ...written, clips }, { phase: "BATCH", rows })).toMatchObject({
    duration: 30,
    continuity: "人物：林晚；周桂芬",
    clips: [
      { end: 15, last: 4, product: false, beat: "交锋；绝境" },
      { end: 30, last: 8, product: true },
    ],
    rows: TABLE.rows.slice(0, 4),
  });
});

const everyShot = (column: number, text: string) =>
  tableWith(...TABLE.rows.map((_, index): [number, number, string] => [index + 1, column, text]));

test.each([
  ["缺少正反打", everyShot(2, "俯拍，两人对峙，眉峰拧紧")],
  ["景别失衡", everyShot(2, "中景，两人对峙，眉峰拧紧")],
  ["微表情", everyShot(2, "85mm单人特写，两人对峙")],
  ["情绪张力不足", everyShot(3, "林晚【平静】「这本账我不会交给你」2s")],
  ["全片台词超预算", everyShot(3, says("这个家三年的菜钱水电煤气哪一样不是我自己掏的钱", 4))],
])("%s names no shot, and is laid on some", (type, table) => {
  const issues = issuesOf(table).filter(({ issue_type }) => issue_type.includes(type));
  expect(issues).toMatchObject([{ shot: 0 }]);
  // The repairs read type and wording of these findings, so a message changed in one place and not
  // in the other would leave this list empty.
  expect(repairRange({ ...EMPTY, rows: table.rows, issues })).not.toEqual([]);
});

test("a repair changes the faulty shot alone, and not its time", () => {
  const faulty = tableWith([6, 3, says("想要的话就赶紧下单吧")]);
  const written = draftAfter(PLAN, batch(faulty.rows.slice(0, 4)), batch(faulty.rows.slice(4)));
  // Each call starts from the same written draft, so the three attempts below do not affect one
  // another.
  const repair = (row: string[]) =>
    submitDraft({ ...written, issues: issuesOf(faulty) }, { phase: "repair", rows: [row] });
  // Shot 6 put back as it was completes the draft; next, a row of shot 5 is refused because that
  // shot has no issue, and then a changed time cell is refused too.
  expect(repair(TABLE.rows[5])).toMatchObject({ complete: true, draft: { rows: TABLE.rows } });
  expect(repair(TABLE.rows[4])).toMatchObject({ error: expect.stringContaining("本批可修改：6") });
  expect(repair(TABLE.rows[5].with(0, "Shot 6｜19–22s"))).toMatchObject({
    error: expect.stringContaining("原样保留"),
  });
});
