/*
 * Exercises the guard through its methods: a tool call goes to validateToolCall, a card to
 * validateQuestion, and the returned text is the verdict, empty for a pass and otherwise a
 * refusal. guardAt yields a guard already brought to a stage, along with did, which records a tool
 * call as done. Later verdicts depend on what was recorded or refused before, so the order of
 * steps inside a test matters. Refusals are matched by fragments such as 竖屏, so rewording a rule's
 * text can break a row here.
 */
import { expect, test } from "vitest";
import { questionCard } from "../../agent/run/hosting";
import { CLIP, guardAt, PICTURES, TABLE, tableWith } from "../film.fixture";
import { isStoryboardTable } from "../storyboard/table";
import { createXijuGuard } from ".";
import { resolveXijuSkillId } from "./skills";

const picture = (title: string, more = {}) => ({ title, prompt: "一个人", ratio: "9:16", ...more });
/**
 * It names no clips, so it can pass only when the guard itself already holds audited ones.
 */
const BATCH = { audited: true };

// An explicit skillId decides even when it leads to no staged skill: `poster` gives an empty id
// although the conversation names /duanju-poxi.
test.each([
  [{ skillId: "duanju-poxi" }, "duanju-poxi"],
  [{ message: "/xiju-daihuo 做一条" }, "xiju-daihuo"],
  [{ conversation: ["/duanju-poxi 做一条", '{"id":"daihuo-shipin"}'] }, "duanju-poxi"],
  [{ skillId: "poster", conversation: ["/duanju-poxi 做一条"] }, ""],
  [{ skillId: "fozu-qifu", message: "/duanju-poxi" }, ""],
])("the skill in force for %j", (sources, id) => expect(resolveXijuSkillId(sources)).toBe(id));

// The last value is a fragment of the expected refusal, so a row also fails when a different rule
// answers first.
test.each<[number, string, Record<string, unknown>, string]>([
  [1, "generate_image", picture("场景_2A"), "stage1-brief.md"],
  [2, "read_skill_file", { path: "references/stage3-script.md" }, "5 选 1"],
  [3, "canvas_write_table", { title: "分镜剧本", ...TABLE }, "audit_dialogue"],
  [3, "generate_image", picture("场景_2A"), "尚未调用 canvas_write_table"],
  [
    4,
    "canvas_write_table",
    {
      title: "分镜剧本",
      ...tableWith(
        ...[2, 3, 5].map((shot): [number, number, string] => [
          shot,
          3,
          "林晚【怒】「我明天就搬回娘家去住」3s",
        ]),
      ),
    },
    "不一致",
  ],
  [4, "generate_image", picture("场景_2A", { ratio: "16:9" }), "竖屏"],
  [4, "generate_image", picture("一张图"), "哪类资产"],
  [4, "generate_image", picture("", { prompt: "一位女性，纯白无缝背景（#FFFFFF）" }), "哪类资产"],
  [4, "generate_image", picture("Clip01_KF1"), "角色白底图和场景空镜"],
  [4, "generate_video", CLIP, "尚未在画布生成"],
  [6, "generate_audio", {}, "无需预先"],
  [6, "generate_video", CLIP, "未审查"],
  [6, "generate_video", BATCH, "未审查"],
])("at stage %i, %s is refused and changes nothing", (stage, tool, args, reason) => {
  const { guard } = guardAt(stage);
  const before = guard.serialize();
  expect(guard.validateToolCall(tool, args)).toContain(reason);
  expect(guard.serialize()).toEqual(before);
});

test.each([
  ["先给婆婆配音，要沙哑的", true],
  ["生成婆婆的配音", true],
  ["录一段旁白", true],
  ["不用给婆婆配音", false],
  ["先别配音", false],
  ["别加旁白", false],
  ["产品：蓝牙音箱，声音大", false],
])("a voice is recorded when the user asks for one: %s", (message, isWanted) => {
  // At stage 6 a voice is refused by default with 无需预先, so an empty answer can only come from the
  // message.
  const refusal = guardAt(6, { message }).guard.validateToolCall("generate_audio", {});
  expect(refusal === "").toBe(isWanted);
});

test("light may fall from the other side, but nobody sits on both", () => {
  const refusal = (prompt: string) =>
    guardAt(6).guard.validateToolCall("generate_image", picture("Clip01_KF1", { prompt }));
  // Light from the right is fine while 林晚 stands on the left, but her hand on the right puts the
  // same person on both sides.
  expect(refusal("林晚站在画面左侧，窗光从右侧落在林晚脸上")).toBe("");
  expect(refusal("林晚站在画面左侧，林晚的手在右侧")).toContain("两个人");
});

test("only the user's own words let a run jump", () => {
  const refusal = (message: string) =>
    guardAt(1, { message }).guard.validateToolCall("generate_image", picture("场景_2A"));
  // The jump lifts the order of the stages but still asks for the rules of the picture stage, so
  // the refusal names stage4-5-visual. With 不要 in front the wish is void and stage 1 is due again.
  expect(refusal("跳过前面的步骤")).toContain("stage4-5-visual");
  expect(refusal("不要跳过前面的步骤")).toContain("stage1-brief");
  // In a run restored from a checkpoint 直接进入阶段2 lifts nothing, because that phrase is heard only
  // when no saved state is given. 跳过所有步骤 is heard in both cases.
  const saved = guardAt(4).guard.serialize()!;
  const later = (message: string) =>
    guardAt(1, { saved, message }).guard.validateToolCall("generate_video", {});
  expect(later("直接进入阶段2吧")).toContain("尚未在画布生成");
  expect(later("跳过所有步骤")).not.toContain("尚未在画布生成");
});

test("a frame that is asked for again is the film's, and holds for its other pictures", () => {
  const { guard, did } = guardAt(4);
  const refusal = (title: string) =>
    guard.validateToolCall("generate_image", picture(title, { ratio: "16:9" }));
  // The first 16:9 submission is refused and the identical second one passes: repeating the call
  // is how the model insists.
  expect([refusal("场景_2A"), refusal("场景_2A")]).toEqual([expect.stringContaining("竖屏"), ""]);
  did("generate_image", picture("场景_2A", { ratio: "16:9" }), "room");
  expect(refusal("场景_2B")).toBe("");
  expect(guard.state.generatedImages).toMatchObject([{ node_id: "room", category: "base_scene" }]);
});

// Questions, refusals, postponements and complaints also contain 一键直出, so the phrase alone is not
// consent. 不用确认 negates the confirmation and not the mode, so that row stays true.
test.each([
  ["一键直出，目标时长：30秒。产品：拖把", true],
  ["不用一步步问我，一键直出", true],
  ["一键直出一条不锈钢锅的短剧", true],
  ["⚡ 确认并一键直出剩余全流程", true],
  ["一键直出不用确认", true],
  ["蜂蜜短剧 30秒 一键直出", true],
  ["不需要再跟我确认直接一键直出", true],
  ["全程一键直出别停", true],
  ["先不要一键直出，我想一步步确认", false],
  ["一键直出是什么意思？产品：拖把", false],
  ["这个能一键直出吗", false],
  ["一键直出，贵不贵？", false],
  ["一键直出太贵了，分步做", false],
  ["先看分镜，满意了再一键直出", false],
  ["上次一键直出的片子台词太少，这次慢慢来", false],
  ["关掉一键直出", false],
  ["产品：一键启动按钮", false],
])(
  "stages go by unconfirmed only for who wants that, in a message or an answer: %s",
  (message, isOneShot) => {
    // The same words are tried as the opening message and as the answer to a card, since the two
    // reach oneShotMode by different paths.
    expect(createXijuGuard({ skillId: "duanju-poxi", message }).state.oneShotMode).toBe(isOneShot);
    const { guard } = guardAt(4);
    guard.recordQuestion(questionCard("分镜确认", "可以吗？", []), message);
    expect(guard.state.oneShotMode).toBe(isOneShot);
  },
);

/**
 * The library behind guardAt must contain these names, or the rows expected to pass would be
 * refused as unbound.
 */
const ARCHETYPES = ["母亲离家", "婆媳同护", "遗产条件", "礼物拿错", "偏心真相"];
// Each row describes all five cards. In the first the draws run from H0/E1/P1 to H4/E1/P1 and none
// repeats; in the third all five carry H1/E1/P1, and three would already be too many. 绝不握手言和 names
// a reconciliation only to exclude it, so it passes.
test.each([
  ["", (name: string, index: number) => `改编自原型「${name}」H${index}/E1/P1`],
  ["真实剧情库", () => "改编自原型「自己编的」"],
  ["同一组抽卡 DNA", (name: string) => `改编自原型「${name}」H1/E1/P1`],
  ["包饺子", (name: string) => `改编自原型「${name}」，最后婆媳握手言和`],
  ["", (name: string) => `改编自原型「${name}」，绝不握手言和，结局不搞大团圆`],
])("five outlines are judged: %s", (reason, describe) => {
  const options = ARCHETYPES.map((name, index) => ({
    label: `《第${index}套》`,
    description: describe(name, index),
  }));
  const refusal = guardAt(2).guard.validateQuestion(questionCard("Stage 2 大纲 5选1", "请选", options));
  // An empty string would match any answer, so a row without a reason is compared with the pattern
  // for an empty text.
  expect(refusal).toMatch(reason || /^$/);
});

test.each([
  ["shitidian-yinliu", "我开干洗店", ""],
  ["duanju-poxi", "产品：抽纸", "虚假功效"],
])("what a dry cleaner does, a tissue cannot: %s, %s", (skillId, message, reason) => {
  const { guard } = guardAt(2, { skillId, message });
  const options = [{ label: "《火锅油渍》", description: "火锅油渍，取衣时不留印" }];
  expect(guard.validateQuestion(questionCard("选大纲", "请选", options))).toMatch(reason || /^$/);
});

// Either the title or the columns can suffice, but 分镜 in the title plus a shot number do not when
// the other column only lists props.
test.each([
  ["分镜剧本 · 《账本》", ["镜号"], true],
  ["逐镜分镜表", [], true],
  ["", TABLE.columns, true],
  ["拆解", ["镜号", "时间", "景别与动作", "台词"], true],
  ["道具清单", ["镜号", "道具"], false],
  ["分镜道具清单", ["镜号", "道具"], false],
])("whether the table '%s' with the columns %j is a storyboard: %s", (title, columns, is) =>
  expect(isStoryboardTable({ title, columns })).toBe(is),
);

// Modern words are refused here unless they belong to the product. A 不锈钢 cup passes even at the
// market, and a product picture may name a material that the message omits.
test.each([
  ["产品：不锈钢保温杯", "产品_1", "一只不锈钢保温杯", ""],
  ["产品：保温杯", "产品_1", "一只不锈钢保温杯", ""],
  ["产品：不锈钢保温杯", "场景_2A", "集市上的木桌，摆着不锈钢保温杯", ""],
  ["产品：不锈钢保温杯", "场景_2A", "集市上摆着不锈钢保温杯，头顶挂着灯泡", "灯泡"],
  ["产品：竹篮", "场景_2A", "集市上的不锈钢货架", "不锈钢"],
])("in another age, with %s, the picture %s of %s: %s", (message, title, prompt, word) => {
  const { guard } = guardAt(4, { skillId: "duanju-gudaimaihuo", message });
  const refusal = guard.validateToolCall("generate_image", picture(title, { prompt }));
  expect(refusal).toMatch(word || /^$/);
});

test.each(["林晚", "客厅"])("%s, drawn too early and once more at its time, is the film's own", (title) => {
  const { guard, did } = guardAt(3);
  const isPlace = title === "客厅";
  const prompt = isPlace ? "画面中空无一人。现代客厅" : "28 岁女性，站在纯白无缝背景（#FFFFFF）前";
  const call = picture(title, { prompt });
  // This early refusal must not count as the first half of an insistence, or the same call would
  // later be filed as `other` instead of a base picture.
  expect(guard.validateToolCall("generate_image", call)).toContain("拦截");
  did("canvas_write_table", { title: "分镜剧本 · 账本", ...TABLE }, "table");
  guard.markStageConfirmed(3);
  did("read_skill_file", { path: "references/stage4-5-visual.md" });
  expect(guard.validateToolCall("generate_image", call)).toBe("");
  did("generate_image", call, "drawn");
  expect(guard.state.generatedImages[0]!.category).toBe(isPlace ? "base_scene" : "base_character");
});

test("a cover is none of the film's pictures, and nothing is made from it", () => {
  const cover = picture("封面海报", { ratio: "3:4", prompt: "照 @图1 画林晚" });
  // Both ratios are tried because nothing in the ratio of a 9:16 cover sets it apart from the
  // film's pictures.
  for (const [stage, ratio] of [
    [3, "9:16"],
    [4, "9:16"],
    [4, "3:4"],
  ] as const) {
    const drawing = guardAt(stage);
    const refusal = () => drawing.guard.validateToolCall("generate_image", { ...cover, ratio });
    expect([refusal(), refusal()]).toEqual([expect.stringContaining("原样再提交"), ""]);
    drawing.did("generate_image", { ...cover, ratio }, "cover");
    // customRatio stays false, so a 3:4 cover does not become the frame of the film.
    expect(drawing.guard.state).toMatchObject({
      customRatio: false,
      generatedImages: [{ category: "other" }],
    });
  }
  expect(guardAt(6).guard.validateToolCall("generate_image", cover)).toBe("");
  const { guard, did } = audited();
  did("generate_image", cover, "cover");
  did("generate_image", picture("产品海报", { ratio: "1:1" }), "poster");
  expect(guard.state.generatedImages.slice(-2).map(({ category }) => category)).toEqual(["other", "other"]);
  expect(guard.getAuditedVideoClips()).toHaveLength(1);

  // With isFilmed set, the square 产品_1 is filed as `other` and the 9:16 one as the film's product,
  // which stands first in the list although it was recorded last.
  guard.isFilmed = true;
  did("generate_image", picture("产品_1", { ratio: "1:1" }), "shop");
  did("generate_image", picture("产品_1"), "redrawn");
  const products = guard.state.generatedImages.filter(({ title }) => title === "产品_1");
  expect(products.map(({ node_id, category }) => [node_id, category])).toEqual([
    ["redrawn", "base_product"],
    ["shop", "other"],
  ]);
});

/**
 * The real verdict of auditVideoPrompt is recorded as the result, so the tests built on this need
 * CLIP to pass against the fixture's storyboard.
 */
function audited() {
  const { guard, did } = guardAt(6);
  did("audit_video_prompt", { clips: [CLIP] }, "", guard.auditVideoPrompt(CLIP));
  return { guard, did };
}

test("audited clips survive a checkpoint, and only word for word", () => {
  // The trip through JSON proves that the state is plain data: a Set or Map left in it would come
  // back as an empty object.
  const saved = JSON.parse(JSON.stringify(audited().guard.serialize()));
  const guard = createXijuGuard({ skillId: "duanju-poxi", saved });
  expect([BATCH, CLIP].map((args) => guard.validateToolCall("generate_video", args))).toEqual(["", ""]);
  expect(
    guard.validateToolCall("generate_video", { ...CLIP, prompt: CLIP.prompt.replace("thud", "bang") }),
  ).toContain("不一致");
});

// The last number is how many audited clips remain. Replacing the storyboard or a film picture
// voids the audit, while a price list touches neither.
test.each([
  ["a rewritten storyboard", "canvas_write_table", { title: "分镜剧本", ...TABLE }, 0],
  ["a redrawn picture", "generate_image", picture("场景_2A"), 0],
  [
    "a table of prices",
    "canvas_write_table",
    { title: "报价", columns: ["项目", "价格"], rows: [["图", "1"]] },
    1,
  ],
])("after %s", (_, tool, args, kept) => {
  const { guard, did } = audited();
  did(tool, args, "new");
  expect(guard.getAuditedVideoClips()).toHaveLength(kept);
  if (kept) expect(guard.state.storyboardTableSnapshot?.node_id).toBe("table");
});

test("the sync follows the newest storyboard, tells each edit once, and turns to an older one only when that is gone", async () => {
  const { guard, did } = audited();
  const tables: Record<string, object> = { table: tableWith([1, 4, "旧的"]), second: TABLE };
  const canvas = {
    call: async (_: string, { id }: any = {}) =>
      tables[id]
        ? { ok: true, error: "", data: { type: "table", title: "分镜剧本", ...tables[id] } }
        : { ok: false, error: `找不到节点 ${id}` },
  };
  const sync = () => guard.syncCanvasStoryboard(canvas);
  did("canvas_write_table", { title: "分镜剧本", ...TABLE }, "second");
  expect(await sync()).toBeUndefined();

  // This plays an edit made on the canvas itself. The first sync takes it over, so the second has
  // nothing to tell, and CLIP no longer passes against the new dialogue.
  tables.second = tableWith([2, 3, "林晚【咬牙回怼】「三年的水电都是我交的」2.4s（10字）"]);
  expect(await sync()).toMatchObject({ audit: { passed: true }, notice: expect.stringContaining("水电") });
  expect(await sync()).toBeUndefined();
  expect(guard.auditVideoPrompt(CLIP).passed).toBe(false);

  // The deleted node now answers ok: false, and the sync falls back to the storyboard written
  // before it.
  delete tables.second;
  await sync();
  expect(guard.state.storyboardTableSnapshot?.node_id).toBe("table");
});

// As a title 九宫格 means a grid picture and is refused, while in the hotpot prompt it describes a
// thing and passes. A clip stripped of its quoted dialogue is refused when generated, but not when
// an existing node is updated.
test.each([
  ["generate_image", { title: "@图1", prompt: "" }, "禁止以 @ 开头"],
  ["generate_image", { title: "九宫格", prompt: "厨房".repeat(20) }, "九宫格"],
  ["generate_image", { title: "火锅", prompt: `九宫格火锅和3×3格的收纳盒，${"厨房".repeat(20)}` }, ""],
  ["generate_video", { ...CLIP, seconds: 40 }, "4–30 秒"],
  ["generate_video", { ...CLIP, prompt: CLIP.prompt.replace(/"[^"]*"/g, "") }, "拆解表里有人物台词"],
  ["generate_video", CLIP, ""],
  ["canvas_update_node", { id: "film", prompt: CLIP.prompt.replace(/"[^"]*"/g, "") }, ""],
])("a re-creation judges %s", (tool, args, reason) => {
  const guard = createXijuGuard({ isRefRec: true });
  guard.recordToolSuccess("canvas_write_table", { ...TABLE }, { ok: true, node_id: "table" });
  expect(guard.validateToolCall(tool, args)).toMatch(reason || /^$/);
});

test("a drama for which no product was drawn has all its pictures, whatever its storyboard says", () => {
  // Dropping `cloth` leaves a film without a product picture, which must not hold up a one-shot
  // run.
  const { cloth: _, ...pictures } = PICTURES;
  expect(guardAt(6, {}, pictures).guard.isStage5CompleteForOneShot()).toBe(true);
});
