/*
 * Words the questions that a user answers by picking an option, and the instructions that a model
 * gets once a card is picked. Answers come back as the label of an option, so labels are more than
 * display text: the flow compares them with the reset label, the card titles and a pattern for the
 * length. The instructions repeat the limits that the gate enforces on tool calls, and the two
 * have to agree, or a model that obeys would be refused.
 */
import { questionCard } from "../../agent/run/hosting";
import { SHOW_COUNT } from "../deck";
import { AS_YOU_SAID, redrawOption, USER_FIRST } from "../hosting";
import { isAi } from "../writer";
import type { BlessingSelection } from "./deck";
import { type BlessingCard, segmentsOf } from "./library";
import type { BlessingRecipe } from "./recipes";

/** What the user is asked and the model is told. The pane and the automatic answers know the headers word for word. */

export const RESET_BLESSING_IDEAS = "开启新一轮抽卡";
export const BLESSING_CONTEXT_MARK = "【本次选定的祝福创意】";

/**
 * The flow reads the length back from the label and accepts just 15, 30 or 45 before 秒; another
 * wording would leave the length open.
 */
export const lengthQuestion = () =>
  questionCard(
    "选择祝福视频时长",
    "这条祝福视频要做多长？",
    ["15秒", "30秒", "45秒"].map((label) => ({ label })),
  );

export const blessingDeckExhaustedQuestion = (role: string, total: number) =>
  questionCard(
    "本轮创意卡已抽完",
    `「${role}」题材库的全部${total ? ` ${total} 张` : ""}创意卡本轮已抽完。可以清空本角色抽卡记录并开启新一轮，或稍后再来。`,
    [{ label: RESET_BLESSING_IDEAS }, { label: "暂不制作" }],
  );

function optionOf({
  title,
  style,
  scriptGuide,
  hook,
  recipient,
  setting,
  development,
  closing,
  segments = [],
}: BlessingCard) {
  // The segment number is written only where there are several. A library card has no segments, so
  // this stays empty and the field is left out below.
  const lines = segments
    .map((segment, index) => `${segments.length > 1 ? `第${index + 1}段：` : ""}${segment.lines.join("／")}`)
    .join("；");
  const fields = Object.entries({
    "前 3 秒": hook,
    送给谁: recipient,
    场景: setting,
    故事与收尾: `${development} ${closing}`,
    台词: lines,
  });
  return {
    label: title,
    badge: style,
    description: scriptGuide,
    fields: fields.flatMap(([label, value]) => (value ? { label, value } : [])),
  };
}

export function blessingIdeaQuestion(cards: BlessingCard[], seconds: number) {
  // Three cases follow: all cards written, some written, or none. With 1 written of 4, the note
  // names that one and promises lines for the chosen story.
  const written = cards.filter(isAi).length;
  const mixed = written > 0 ? `其中 ${written} 张由 AI 现场撰写（台词已写好），其余来自创意库，` : "";
  const note =
    written === cards.length
      ? "这几张创意由 AI 现场撰写，台词已写好，选中后直接使用。"
      : `${mixed}台词会按选中的故事现写。`;
  const few = cards.length < SHOW_COUNT ? `本批只有 ${cards.length} 张。` : "";
  // The title is the label and the flow finds the card by it, taking the first match, so two cards
  // in a batch should not share a title.
  return questionCard("抽一组祝福创意", `选一张卡制作 ${seconds} 秒祝福视频。${note}${AS_YOU_SAID}${few}`, [
    ...cards.map(optionOf),
    ...redrawOption(cards),
  ]);
}

/**
 * These times lie inside the gate's windows: 4.4 between 3 and 6.5, 8.8 between 7.5 and 10.
 */
const MARKERS = "[Shot 1]、[Shot 2] At 00:04.400, 和 [Shot 3] At 00:08.800,";

export function blessingIdeaContext(
  card: BlessingCard,
  { role, seconds }: BlessingSelection,
  recipe?: BlessingRecipe,
): string {
  const { title, style, scriptGuide, recipient, setting, hook, development, closing, segments } = card;
  // For 45 seconds this is 3, so the text asks for three nodes with one segment_group and indexes
  // 1 to 3. For 15 seconds the group is not mentioned.
  const count = segmentsOf(seconds);
  const lines = [
    `${BLESSING_CONTEXT_MARK}${title} · ${role} · ${seconds}秒`,
    `风格与脚本型：${style}（${scriptGuide}）`,
    [
      `祝福对象：${recipient}`,
      `场景：${setting}`,
      `开场动作：${hook}`,
      `发展：${development}`,
      `收尾：${closing}`,
    ],
    recipe && [
      "【本次造像与视听配方（区别于往期，优先于技能默认固定模板）】",
      `- 造像材质与形制：${recipe.statue}`,
      `- 光影与天气：${recipe.weather.label}`,
      `- 分镜运镜骨架（${recipe.camera.label}）：${recipe.camera.desc}`,
      `- 旁白声线与配乐：${recipe.voiceMusic.voice}；配乐 ${recipe.voiceMusic.music}`,
    ],
    USER_FIRST,
    segments &&
      "【台词已写好，逐字使用】用户没有说送给谁、在哪里、说什么的，不得改写、增删或调换顺序。每个视频节点的 dialogue_lines 填本段的三句，同样的句子逐字写进视频提示词对应镜头的 <Subject 2> speaks in Chinese 之后。",
    segments?.flatMap(({ action, lines: said }, index) => [
      `第 ${index + 1} 段动作：${action}`,
      `第 ${index + 1} 段 dialogue_lines：${JSON.stringify(said)}`,
    ]),
    `全部规则已写在技能里，不需要 read_skill_file。第 1 步：立刻调用 generate_image 生成一张 9:16 首帧，记作 @图1。第 2 步：拿到它的 node_id 后，调用 generate_video 创建 ${count} 个 15 秒、9:16 的视频节点${count > 1 ? `，共用同一个 segment_group，segment_index 依次为 1 至 ${count}` : ""}。`,
    segments
      ? `上面的台词已经符合规则（每句 8–20 字，每 15 秒 38–55 字，三句不同），不要无故替换，改写的也要符合；依次绑定到 ${MARKERS}。`
      : `每 15 秒现写 3 句不同的中文台词，每句 14–18 字（不要写 8–10 字的短句），合计 42–52 字（硬性 38–55，只数汉字和数字，不数标点），逐字填进 dialogue_lines，并在 detailed_description 里依次绑定到 ${MARKERS}。`,
    "节点建好后用 200 字以内简短回复：节点 id、台词和一段发布文案。",
  ];
  // Flattening opens the nested blocks by one level; the filter then drops the recipe or the
  // segments where the card came without them.
  return lines.flat().filter(Boolean).join("\n");
}
