/*
 * Writes the text with which a stage starts in a fresh context, and judges whether the keyframe
 * stage is complete. `buildStageHandoffBrief` gathers what the guard state holds (goal, choices,
 * later wishes, table, pictures) and ends with the instruction that `closing` picks for the stage.
 * `isStage5CompleteForOneShot` reads the same state but only counts: base pictures, then keyframes
 * per clip. The table printer is shared with the notice about storyboard edits.
 */
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { cleanText, cutTo } from "../../../common/values";
import { extractClipNumFromTitle, ofCategory } from "../pictures";
import type { Table } from "../storyboard/table";
import { distinct } from "../text";
import { showsProduct } from "../words";
import { readCall } from "./prerequisites";
import type { Guard } from "./state";

/** What a stage hands to the next, which begins with nothing else. */

const HANDOFF_MARK = "[分步阶段交接]";

/**
 * Shared by both stage 5 rules below, so a change here reaches either kind of drama.
 */
const FACES_AND_CUPS =
  "每段先给开场说话人一张露脸近景（不要用无脸微距配沉默旁观者）；碰翻杯子的画面写五指伸直张开、小臂或手背横扫杯身（绝不是手握杯子倾倒）；";
const MACROS = "手部/桌面 30cm 微距不传 base_scene 空镜；换景别时不传 KF1";
/**
 * Goes into the stage 5 brief when `isDaihuoShipin` holds; other dramas get `MANY_KEYFRAMES`. The
 * fewer pictures asked for here match the lower count that `isStage5CompleteForOneShot` accepts
 * for such films.
 */
const FEW_KEYFRAMES = `- Stage-05 精简关键帧约束：30s 成片共 4–6 张关键帧，每次回复并发一批；4–7s 的 Clip 1 张，8–15s 的 2 张；${FACES_AND_CUPS}[base_scene] 的桌面材质与桌布全片不变；画布上有「场景_2B」时反打切到它，只有「场景_2A」时用 180° 视线（对手看向画右，主角看向画左）、50–85mm 浅景深和 30cm 微距区分正反打；${MACROS}；50% 之后的含品关键帧写全四个锚点（外形与朝向、颜色与材质分区、保留品牌标识与印刷文字、固定的开口或使用方向）。`;
const MANY_KEYFRAMES = `- Stage-05 视觉一致性硬约束（红果多机位反打）：${FACES_AND_CUPS}[base_scene] 锚点里的桌面材质与桌布全片固定（不得换成深色或裸木桌）；不要反复写「左窗右柜」把所有镜头锁在同一个墙角；守 180° 视线，正打用「场景_2A」，反打用「场景_2B」；单人特写用 50–85mm 浅景深，头肩占画面 55–70%；${MACROS}。`;
const SAME_ACROSS_SHOTS =
  "- Stage-06 跨镜一致性铁律：每个 <Subject N> 逐字沿用 [base_character] 锚点的英文服装颜色与款式；每个 [Shot N] 只绑定 1 张关键帧，镜内不写 hard cut；门侧 140° 反打机位不得绑定「场景_2A」正打底图；每段 seconds 等于分镜表里该 Clip 的秒数。";
/**
 * Part of the brief at whatever stage, drama or not.
 */
const TRUE_CLAIMS =
  "- 真实功效边界铁律：不编造跨品类功效，暗线和解法都要符合产品真实的物理能力；禁用四种事故模板（弄湿新衣、红酒或酱汁污渍、泡湿纸质单据、茶烫得端不住）。";
/**
 * Replaces the usual closing at stage 4 of these films. It tells the model not to look up nodes on
 * the canvas, so the brief leaves out its list of canvas documents in that case.
 */
const TWO_BATCHES =
  "终稿分镜随本交接附上，Stage 4–5 规范在进入本阶段时由宿主附上，不要再调用 read_skill_file 重读，也不要用 canvas_list_nodes / canvas_get_node 找分镜或旧图。全部资产恰好分两批并发（30s 成片最多 8 张）：第 1 批在同一条回复里出齐全部基座（2 个核心角色白底图和 1 张「场景_2A」空镜；用户的产品照带促销文字或杂物时加 1 张「产品_1」白底图，干净的原图直接复用其 node_id；不要把第三个角色或产品图留到后面）；第 2 批等拿到第 1 批的 node_id，在同一条回复里出齐全片关键帧（30s 成片 4 张：2 张无产品，2 张含产品）。";

/**
 * With a header each row is fitted to its width: for three columns the row ["a"] becomes "| a |  |
 * |", and cells beyond the third are dropped. Without columns there is no header and rows keep
 * their own length. `cellOf` must deal with any | in a cell, since nothing is escaped here.
 */
export function markdownTable({ columns, rows }: Table, cellOf: (cell: string) => string): string[] {
  const head = columns.length > 0 ? [columns.map(cellOf), columns.map(() => "---")] : [];
  return [
    ...head,
    ...rows.map((row) => (head.length > 0 ? columns : row).map((_, index) => cellOf(row[index] ?? ""))),
  ].map((cells) => `| ${cells.join(" | ")} |`);
}

function imageLines({ isDuanju, state: { generatedImages: images } }: Guard): string[] {
  if (images.length === 0) return [];
  const head = isDuanju
    ? "- 已生成图片资产清单（列表顺序不是固定的 @图N 槽位；每次 generate_image / generate_video 提示词里的 @图1..@图K 按那次调用的 reference_node_ids 从 1 编号）："
    : `- Stage-04 已生成图片资产（按实际 @图1..@图${images.length}顺序）：`;
  const lines = images.map(({ node_id, category, title, visualAnchor = "" }, index) => {
    // Outside dramas the anchor is cut to 90 characters and left out for characters; a drama gets
    // it whole, since later prompts must repeat it word for word.
    const short = category === "base_character" ? "" : cutTo(visualAnchor, 90);
    const anchor = isDuanju ? visualAnchor : short;
    return `  ${isDuanju ? "•" : `@图${index + 1}:`} ${node_id} [${category}] ${title}${anchor && ` ｜ 视觉锚点：${anchor}`}`;
  });
  return [head, ...lines];
}

function closing(guard: Guard, stage: number): string {
  if (guard.isDuanju && stage === 6) {
    return `请调用 ${readCall(guard, 5)} 读取 Stage 6 规范，用一次 audit_video_prompt 审查全部分段提示词，通过后调用 generate_video({ audited: true, segment_group }) 一次建好全部分段视频节点；不要重读 Stage 1–5。`;
  }
  if (guard.isDaihuoShipin && stage === 4) return TWO_BATCHES;
  // A stage without a file of its own falls back to the document of stage 4. The documents not to
  // be read again end at 03 for stage 4 and at 04 for stage 5.
  return `请调用 ${readCall(guard, stage in guard.stageFiles ? stage : 4)} 读取 Stage-0${stage} 指南并执行本阶段；不要重读 Stage-01 至 Stage-0${stage < 5 ? 3 : 4} 的文档。`;
}

export function buildStageHandoffBrief(guard: Guard, stage: number, userGoal: string): string {
  const { isDuanju, isDaihuoShipin, state } = guard;
  const {
    stageChoices,
    laterWishes,
    generationMode,
    attachmentImageIds,
    canvasArtifacts,
    storyboardTableSnapshot: table,
    audioNodeIds,
  } = state;
  const goal = cutTo(cleanText(userGoal), 260);
  // The outline's options are given only to stage 4, beside the choice that was made.
  const offered = stageChoices.find((choice) => choice.stage === 2)?.offered;
  // Entries that do not apply evaluate to false, undefined or an empty string and are dropped at
  // the end, so each line carries its own condition. Their order here is the order in the brief.
  const lines = [
    isDuanju && stage === 6
      ? `${HANDOFF_MARK} 上一阶段（全片视觉基座与关键帧）已确认，现在进入 Stage 6（视频提示词编译与分段建点，独立的精简上下文）。`
      : `${HANDOFF_MARK} 上一阶段已确认，现在在独立的精简上下文里进入 Stage-0${stage}；前面的长篇阶段文档和中间过程已清理。`,
    goal && `- 原始创作需求：${goal}`,
    laterWishes.length > 0 &&
      `- 用户后来要的修改（已经照做的不要重做，还没照做的先补上），与原始需求不同时以它们为准：${laterWishes.map((wish) => cutTo(cleanText(wish), 160)).join("；")}`,
    stageChoices.length > 0 &&
      `- 已确认决策：${stageChoices.map((choice) => `Stage-0${choice.stage}: ${choice.summary}`).join(" | ")}`,
    // The clock may have chosen in the user's place.
    stage === 4 && offered && `- 当时可选的大纲：${offered}`,
    generationMode &&
      `- 视频模式：${generationMode === "direct" ? "方式二（30s 直出）" : "方式一（按剧情拆段）"}`,
    attachmentImageIds.size > 0 &&
      `- 用户原始产品参考图 node_id：${[...attachmentImageIds].join(", ")}（产品白底图和视频里的产品都要保持这些图的外形、文字与质感）`,
    canvasArtifacts.length > 0 &&
      !(isDaihuoShipin && stage === 4) &&
      `- 画布已有文档节点（细节用 canvas_get_node 按 node_id 读取，不要重复创建）：${canvasArtifacts.map(({ title, node_id }) => `${title}(${node_id})`).join("、")}`,
    isDuanju &&
      table && [
        `- Stage 3 终稿分镜表完整快照（${table.title}，已随交接附上，无需 canvas_get_node）：`,
        ...markdownTable(table, (cell) =>
          cell
            .replaceAll("|", "｜")
            .replace(/[\r\n]+/g, " ")
            .trim(),
        ),
      ],
    imageLines(guard),
    audioNodeIds.size > 0 && `- 已准备音色/音频 node_id：${[...audioNodeIds].join(", ")}`,
    isDuanju && stage === 5 && (isDaihuoShipin ? FEW_KEYFRAMES : MANY_KEYFRAMES),
    isDuanju && stage === 6 && SAME_ACROSS_SHOTS,
    TRUE_CLAIMS,
    closing(guard, stage),
  ];
  // One level of `flat` is enough: the nested entries, table and pictures, are plain lists of
  // strings.
  return lines.flat().filter(Boolean).join("\n");
}

/** Whether every picture is there that the clips need. */
export function isStage5CompleteForOneShot({ isDaihuoShipin, state }: Guard): boolean {
  const { generatedImages: images, storyboardTableSnapshot: table, attachmentImageIds } = state;
  const hasBase =
    ofCategory(images, "base_character").length > 0 && ofCategory(images, "base_scene").length > 0;
  // Without a storyboard, a character and a scene, no number of keyframes will do.
  if (!state.wroteStoryboard || !hasBase) return false;
  const rows = table?.rows ?? [];
  const clips = distinct(rows.map(extractRowClipNumber)).filter(Boolean);
  // One clip number per keyframe, repeated where a clip has several; a title without a number
  // gives a falsy entry.
  const keyframes = ofCategory(images, "keyframe").map(({ title }) => extractClipNumFromTitle(title));
  // With fewer than two known clips there is nothing to share out, so only the total counts.
  const eachHas = (least: number) =>
    clips.length < 2 || clips.every((clip) => keyframes.filter((its) => its === clip).length >= least);
  // Nine keyframes over three clips pass as 3, 3, 3 but not as 4, 4, 1.
  if (!isDaihuoShipin) return keyframes.length >= 9 && eachHas(3);
  // Storyboards speak of a product in films that sell nothing, too.
  const lacksProduct =
    state.lostProduct &&
    rows.some((row) => showsProduct(row[1] ?? "")) &&
    attachmentImageIds.size + ofCategory(images, "base_product").length === 0;
  // Four clips need four keyframes with at least one each; a single clip still needs two. If no
  // title carries a clip number, the share per clip cannot be checked and the total decides.
  return (
    !lacksProduct && keyframes.length >= Math.max(2, clips.length) && (!keyframes.some(Boolean) || eachHas(1))
  );
}
