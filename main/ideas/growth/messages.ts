/*
 * Builds the question cards from which the user picks an idea, and the context message that tells
 * the model what to shoot. For a question, each idea becomes an option labelled with its title,
 * followed by a redraw option for a full batch and, when an idea is being replaced, one that keeps
 * it. For the model, a GrowthPick becomes a text that opens with a fixed mark and goes on with
 * card, format, recipe and numbered instructions. growthFlow compares those labels and that mark
 * word for word, so changing them changes its control flow.
 */
import { questionCard } from "../../agent/run/hosting";
import { SHOW_COUNT } from "../deck";
import { AS_YOU_SAID, redrawOption, USER_FIRST } from "../hosting";
import { isAi } from "../writer";
import { type GrowthFormat, voiceCap } from "./format";
import type { GrowthRecipe } from "./recipes";
import { type GrowthTrack, trackOf } from "./tracks";
import type { GrowthCard } from "./writing";

/** What the user is asked and the model is told. The automatic answers know the headers word for word. */

export const KEEP_GROWTH_IDEA = "保留当前创意，不换了";
/**
 * Must remain the very start of the context message, because growthFlow finds, rewrites and
 * removes that message by this prefix.
 */
export const GROWTH_CONTEXT_MARK = "【本次选定的爆款转粉创意】";
/**
 * The model copies this into its question, and isGrowthStep4Question has to match it, or the
 * answer at step 4 goes unnoticed.
 */
export const STEP_4_HEADER = "第4步 | 确认首帧图 @图1 并生成视频";

export interface GrowthPick {
  trackKey: string;
  card: GrowthCard;
  spec: GrowthFormat;
  /**
   * Undefined when no recipe could be drawn; the context then leaves out the whole recipe section.
   */
  recipe?: GrowthRecipe;
}

/**
 * Looks at the step number alone, with or without spaces, so a header that the model has reworded
 * after 第 4 步 still counts.
 */
export const isGrowthStep4Question = ({ header }: { header: string }) => /第\s*4\s*步/.test(header);

/**
 * The title is the only thing that comes back as the answer, so titles have to differ within a
 * batch.
 */
function optionOf({ title, tagLabel, tagHint, subject, light, hook, voiceDemo }: GrowthCard) {
  const fields = Object.entries({
    子标签: tagLabel,
    主体载体: subject,
    环境光影: light,
    开屏钩子: hook,
    声线台词: voiceDemo,
  });
  return {
    label: title,
    badge: tagLabel,
    description: tagHint,
    fields: fields.map(([label, value]) => ({ label, value })),
  };
}

export function growthIdeaQuestion(
  cards: GrowthCard[],
  { name }: GrowthTrack,
  seconds: number,
  keepCard?: GrowthCard,
) {
  const written = cards.filter(isAi).length;
  // With 3 of 4 cards written, the note says 其中 3 套由 AI 现场撰写，其余来自创意库; with none, just 来自创意库.
  const mixed = written > 0 ? `其中 ${written} 套由 AI 现场撰写，其余` : "";
  const note = written === cards.length ? "这几套创意由 AI 现场撰写。" : `${mixed}来自创意库。`;
  const few = cards.length < SHOW_COUNT ? `本批只有 ${cards.length} 套。` : "";
  const options = [...cards.map(optionOf), ...redrawOption(cards)];
  if (!keepCard)
    return questionCard(
      "第2步 | 选子标签与抽卡创意（4选1）",
      `「${name}」赛道，选一套去拍。${note}${AS_YOU_SAID}创意与时长无关，这部做 ${seconds} 秒。${few}`,
      options,
    );
  const keep = { label: KEEP_GROWTH_IDEA, description: `继续用「${keepCard.title}」，不重画首帧图` };
  return questionCard(
    "换一套创意 | 重新抽卡（4选1）",
    `「${name}」赛道，换一套去拍。${note}${AS_YOU_SAID}选中后会按新创意重新生成首帧图 @图1，时长规格沿用。${few}`,
    [...options, keep],
  );
}

const STEP_4 = `@图1 保存后发起一次 question，header 写「${STEP_4_HEADER}」，三个选项：①「确认 @图1 满意」，生成 H3 视频和发布文案；②「微调」@图1 的提示词重画，创意不变；③「换一套创意」重出 @图1。选③后宿主会重新抽卡并发来新的上下文，你不要自己编创意，也不要让用户重新启动技能。`;
const STEP_4_ALONE = "@图1 保存后直接做下一步：用户这时不能选择，不要发起 question，也不要停下来等确认。";

/**
 * The context numbers these in order, so they must follow the work: frame, confirmation, video,
 * closing reply. A narrated film of 30 seconds is allowed 115 characters and one of 15 seconds 42,
 * while a silent one is told to pass an empty dialogue list.
 */
const requirements = (
  { card, spec: { seconds, ratio, voiceMode } }: GrowthPick,
  isReplacing: boolean,
  isAlone: boolean,
) => [
  "选题和规格（赛道、创意、时长、画幅）已由宿主定好：不要再用 question 询问，也不要读任何参考文档。",
  "本赛道的导演规则和六字段提示词格式就在当前技能里，按它们写 @图1 的提示词和视频提示词。",
  `立刻调用 generate_image 生成首帧实拍图 @图1：title 写「@图1_首帧实拍主图_${card.tagLabel}」，ratio 写 ${ratio}，prompt 120–260 字，只描写第 0 秒定格的那一帧（不写连续动作，不分格，不做三联图或前后对比），融合主体载体、环境光影和起幅机位，遵守赛道规则，并以「单幅实拍画面，画面干净，无文字无水印。」结尾。${isReplacing ? "旧的 @图1 已作废，不要沿用上一套创意的主体、光影和钩子；不要提问，直接调用 generate_image。" : ""}`,
  isAlone ? STEP_4_ALONE : STEP_4,
  `${isAlone ? "然后" : "确认后"}调用 generate_video：reference_node_ids 填 @图1 的 node_id，seconds 写 ${seconds}，ratio 写 ${ratio}，prompt 严格按六字段格式：subject_definitions: 下每个「<Subject N>：」各占一行；detailed_description: 以「全程保持画面干净，原生全画幅实拍，仅有真实物体与主体动作。」开头，不写任何关于字幕的否定句。`,
  voiceMode === "narration"
    ? `全片台词最多 ${voiceCap(seconds)} 个汉字，只写在 detailed_description 里，不得写进 overall_soundscape；subject_definitions 里单独一行把 <Subject 2> 定义为只有声音的画外旁白，写明年龄、性别和胸腔或口腔共鸣；每句台词在所属镜头里写成 <Subject 2> speaks in Chinese: 加引号里的台词；如果传 dialogue_lines，必须与这些台词逐字一致。`
    : "全片不开口：没有任何台词，dialogue_lines 传空列表 []，声音只靠真实的环境音和无人声的音乐。",
  "最后的回复附上发布文案：引导关注和收藏，带 3–4 个热门话题标签；内容属于 AI 生成、摆拍或演示的，按合规要求明确注明。",
];

/** `isAlone`: nobody can be asked at step 4. */
export function growthIdeaContext(pick: GrowthPick, replacing?: GrowthCard, isAlone = false): string {
  const { trackKey, card, spec, recipe } = pick;
  // The pick stores only the key, and trackOf throws if it does not know it.
  const { name } = trackOf(trackKey);
  // Also decides whether the recipe's voice is mentioned, so that a silent film is given no
  // narrator to cast.
  const isNarrated = spec.voiceMode === "narration";
  const lines = [
    `${GROWTH_CONTEXT_MARK}${name} · ${card.tagLabel} · ${card.title}`,
    replacing &&
      `（用户在第 4 步选择了换创意：上一套「${replacing.title}」作废，宿主已重新抽卡并记录了下面这一套。）`,
    `赛道：${name}（key=${trackKey}）；子标签：${card.tagLabel}`,
    [`主体载体：${card.subject}`, `环境光影：${card.light}`, `开屏钩子：${card.hook}`],
    `声线示范：${card.voiceDemo}（沿用音色和语气，台词请按所选时长重写，不要照抄这一句）`,
    `成片规格：${spec.seconds} 秒 · ${spec.ratio}${spec.ratio === "16:9" ? "横屏" : "竖屏"} · ${isNarrated ? "原声旁白口播" : "纯音乐与环境音（全片不开口）"} · 视频模型 ${spec.model.label}（${spec.model.id}）`,
    recipe && [
      "\n【本次导演视听配方（强制区别于往期，优先于技能默认固定模板）】",
      `- @图1 起幅机位与构图：${recipe.framing.label}`,
      `- @图1 时辰与光影色温：${recipe.weather.label}`,
      `- 分镜运镜母版（${recipe.camera.label}）：${recipe.camera.desc}`,
      isNarrated && `- 配音音色设定（<Subject 2>）：${recipe.voice}`,
      `- 配乐编配（non_diegetic_music）：${recipe.music}`,
    ],
    USER_FIRST,
    "\n执行要求：",
    requirements(pick, replacing !== undefined, isAlone).map((text, index) => `${index + 1}. ${text}`),
  ];
  // Flattening comes first, so that the filter also drops a false entry inside the recipe's list.
  // Parts that don't apply, such as the note on a replaced idea, leave no blank line.
  return lines.flat().filter(Boolean).join("\n");
}
