/*
 * Decides whether a run may enter a stage, and if not, which single thing is missing. The state is
 * condensed into a few facts, the skill's family picks one of the rule lists, and the first rule
 * that applies and does not hold supplies the refusal. The order inside a list is therefore part
 * of the logic: earlier stages come first, and within a stage reading usually precedes confirming.
 * Nothing here changes the state.
 */
import type { Guard } from "./state";

/** The order of the stages. Every text tells the model what to call next. */

/** From this stage on, that must hold; else the text. */
type Rule = [from: number, holds: boolean, refusal: string];

/**
 * Pasted into the refusals as it stands, to show the model the shape of the card it should send.
 */
const ASK = '{"kind":"question",...}';

/**
 * `stage` must be a key of the family's stageFiles, since the path is put into the text unchecked.
 */
export const readCall = (guard: Guard, stage: number) =>
  `read_skill_file(id="${guard.stageFileSkillId}", path="${guard.stageFiles[stage]}")`;

function factsOf(guard: Guard, target: number, batch: readonly string[]) {
  const { state, isDaihuoShipin, isDramaGenre } = guard;
  // Only for these runs does a read earlier in the same step count before it is recorded, so
  // reading and going on may share one step.
  const countsBatch = isDaihuoShipin && (state.oneShotMode || isDramaGenre);
  // A cover or poster is filed as `other` and does not satisfy hasImages, so it cannot open the
  // way to the video stage.
  return {
    guard,
    target,
    read: (marker: string) => state.readStages.has(marker) || (countsBatch && batch.includes(marker)),
    confirmed: (stage: number) => state.stageQuestions.has(stage),
    call: (stage: number) => readCall(guard, stage),
    isWritten: state.wroteStoryboard,
    hasImages: state.generatedImages.some(({ category }) => category !== "other"),
  };
}
type Facts = ReturnType<typeof factsOf>;

function drama({ guard, read, confirmed, call, isWritten, hasImages }: Facts): Rule[] {
  // One-shot mode waives the user's confirmations and nothing else: the reads, the written
  // storyboard and the pictures are still demanded.
  const agreed = (stage: number) => guard.state.oneShotMode || confirmed(stage);
  // A storyboard that is written and confirmed also stands in for the choice of an outline. With
  // nothing done, a call for stage 5 is answered by the missing stage 1 file, since `find` stops
  // at the first failing rule.
  return [
    [2, read("stage-01"), `请先调用 ${call(1)} 完成 Stage 1 产品价值拆解，严禁跨步！`],
    [
      2,
      agreed(1),
      "Stage 1 尚未通过 question 让用户确认卖点、题材与时长（当前为逐步确认模式），严禁抢跑进入后续阶段！如用户要一次跑完，可提示回复「一键直出」。",
    ],
    [
      3,
      read("stage-02") && (!guard.isDaihuoShipin || read("stage-02-story-ideas")),
      `尚未读取 Stage 2 规范与剧情原型库（${guard.stageFiles[2]} 与 references/story-ideas.md），严禁跳过抽卡大纲直接进入 Stage 3！`,
    ],
    [
      3,
      agreed(2) || (isWritten && confirmed(3)),
      `Stage 2 尚未通过 question 让用户 5 选 1 选定大纲（当前为逐步确认模式），严禁跳过大纲确认直接写分镜！请先读取 references/story-ideas.md 绑定对应题材的 5 个不重复爆款原型并通过 ${ASK} 让用户 5 选 1。`,
    ],
    [4, isWritten, "Stage 3 尚未调用 canvas_write_table 把逐镜分镜剧本写到画布，严禁直接生图！"],
    [4, agreed(3), "Stage 3 分镜与 Clip 拆分写完后，尚未通过 question 请用户确认，严禁直接生成资产！"],
    [5, read("stage-04"), `尚未读取 Stage 4/5 规范（${guard.stageFiles[4]}），严禁跳到视频编译！`],
    [5, hasImages, "Stage 4/5 尚未在画布生成基础资产与关键帧参考图，严禁直接调用 generate_video！"],
    [5, agreed(4), "视觉资产与关键帧生成后，尚未通过 question 请用户确认，严禁直接生成视频！"],
  ];
}

/**
 * There is no storyboard in this family, so targets 2 and 3 pass freely. The confirmations hold in
 * one-shot mode too, because oneShotMode is not consulted.
 */
const growth = ({ read, confirmed, hasImages }: Facts): Rule[] => [
  [
    4,
    read("baokuan-ref"),
    '请先调用 read_skill_file(id="baokuan-zhuanfen", path="references/topic-card-pools.md") 读取抽卡池与赛道导演规范，并通过 question 让用户确认赛道、子标签与时长后再生成首帧图 @图1。',
  ],
  [
    4,
    confirmed(1),
    `尚未通过 question 让用户点击选择赛道、子标签抽卡创意与时长规格，严禁直接调用 generate_image！请先输出 ${ASK} 让用户选择。`,
  ],
  [
    5,
    hasImages,
    "尚未在画布生成首帧实拍图 @图1（generate_image），严禁跳去生成视频！请先调用 generate_image 生成 @图1。",
  ],
  [
    5,
    confirmed(4),
    `首帧图 @图1 已生成，但尚未通过 question 询问用户是否确认满意（或微调重绘 @图1），严禁直接调用 generate_video！请先输出 ${ASK} 让用户确认 @图1。`,
  ],
];

/**
 * The user confirms after stages 1, 2 and 4; the storyboard of stage 3 only has to be written.
 * `target` appears in the texts as the stage the model tried to enter.
 */
const store = ({ target, read, confirmed, call, isWritten, hasImages }: Facts): Rule[] => [
  [2, read("stage-01"), `请先调用 ${call(1)} 进入 Stage-01「门店立项与 12 大不跳戏题材匹配」。`],
  [
    2,
    confirmed(1),
    `Stage-01 尚未通过 question 让用户确认门店信息并从 12 大纯血红果题材中选 1，严禁提前进入 Stage-0${target}！请先输出 ${ASK} 让用户选择。`,
  ],
  [
    3,
    read("stage-02"),
    `尚未读取并完成 Stage-02（单世界观 3 套大纲与千剧千面衔接），严禁提前进入 Stage-0${target}！请先调用 ${call(2)}。`,
  ],
  [
    3,
    confirmed(2),
    `Stage-02 尚未通过 question 让用户选定 3 套大纲之一及成片时长（15s/30s）（确认 ①），严禁提前进入 Stage-0${target}！请先输出 ${ASK} 让用户选择。`,
  ],
  [
    4,
    read("stage-03"),
    `尚未读取 Stage-03（15s与30s逐镜分镜与活人感台词表），严禁提前生成图片/视频！请先调用 ${call(3)}。`,
  ],
  [
    4,
    isWritten,
    "Stage-03 尚未调用 canvas_write_table 将逐镜分镜表落到画布，严禁跳去生图！请先写好分镜表再进入 Stage-04。",
  ],
  [
    5,
    read("stage-04"),
    `尚未进入 Stage-04 生成固定 9 张参考图（@图1~@图9），严禁跨步跳到 Stage-05 / 生成视频！请先调用 ${call(4)}。`,
  ],
  [
    5,
    hasImages,
    "Stage-04 尚未生成 @图1~@图9 参考图资产，严禁跳到 Stage-05 / generate_video！请先分两批调用 generate_image 生成 9 张参考图。",
  ],
  [
    5,
    confirmed(4),
    "Stage-04 的参考图生成后，必须先调用 question 显式询问用户是否确认生成视频（确认 ②，支持单张独立修改重绘），严禁未询问确认直接进入 Stage-05 或调用 generate_video！",
  ],
];

/**
 * The story step spans stages 1 and 2, so reading either file and confirming either stage is
 * enough, and target 2 passes freely. After the pictures no confirmation is demanded before the
 * video.
 */
const threeSteps = ({ read, confirmed, call, isWritten, hasImages }: Facts): Rule[] => [
  [3, read("stage-02") || read("stage-01"), `请先调用 ${call(2)} 进入第 1 步「选故事与大纲」。`],
  [
    3,
    confirmed(1) || confirmed(2),
    `第 1 步尚未调用 \`question\` 请用户选定故事大纲（确认 ①），严禁直接写分镜或生图！请先输出 ${ASK} 让用户挑好故事。`,
  ],
  [4, read("stage-03"), `尚未读取 Stage-03（分镜与拆段规划），严禁提前生成图片/视频！请先调用 ${call(3)}。`],
  [4, isWritten, "Stage-03 尚未调用 canvas_write_table 将分镜脚本与分段规划落到画布，严禁跳去生图！"],
  [
    4,
    confirmed(3),
    `第 2 步分镜写完后尚未用 \`question\` 请用户确认（确认 ②），严禁直接开算力生图！请先输出 ${ASK} 请求确认。`,
  ],
  [5, read("stage-04"), `尚未进入 Stage-04 按固定槽位生图，严禁直接出视频！请先调用 ${call(4)}。`],
  [
    5,
    hasImages,
    "Stage-04 尚未生成基础与关键帧参考图，严禁跳去出视频！请先调用 generate_image 补齐NPC白底/空镜与POV交互关键帧。",
  ],
];

/**
 * Two rules ask for the confirmation of stage 1 and differ in their text. With isRiju set the
 * first one fails and answers; otherwise it holds and the second answers. The length is then a
 * separate question for isRiju, due after the outline is chosen and before stage 3.
 */
const usual = ({
  guard: { isRiju, state },
  target,
  read,
  confirmed,
  call,
  isWritten,
  hasImages,
}: Facts): Rule[] => [
  [
    2,
    read("stage-01"),
    `当前必须从分区 1 开始逐步执行，严禁跳过前面步骤直接进入分区 ${target}！请立刻调用 ${call(1)} 加载 Stage-01。`,
  ],
  [
    2,
    confirmed(1) || !isRiju,
    `Stage-01 尚未完成用户确认（10 大爆款选题选 1 的 \`question\`），严禁提前进入分区 ${target}！请先输出 ${ASK} 让用户选好题材后再推进。`,
  ],
  [
    2,
    confirmed(1),
    `Stage-01 尚未完成用户确认（题材方向与 4s–120s 时长滑杆 \`question\`），严禁提前进入分区 ${target}！请先输出 ${ASK} 让用户选择后再推进。`,
  ],
  [
    3,
    read("stage-02"),
    `尚未读取并完成 Stage-02（反套路抽卡与 5 大纲），严禁提前进入分区 ${target}！请先调用 ${call(2)}。`,
  ],
  [
    3,
    confirmed(2),
    `Stage-02 尚未停下来通过 5 选 1 \`question\` 让用户确定具体大纲，严禁提前进入分区 ${target}！请先输出 ${ASK} 供用户选大纲。`,
  ],
  [
    3,
    !isRiju || state.rijuDurationConfirmed,
    "用户已选定大纲，但尚未选择成片时长！请紧接着调用一次 `question`（带 `slider`：4s–120s）让用户选择目标成片时长后，再读取 Stage-03 写完整分镜脚本。",
  ],
  [
    4,
    read("stage-03"),
    `尚未读取 Stage-03（三明治高密度逐镜分镜表），严禁提前生成图片/视频！请先调用 ${call(3)}。`,
  ],
  [
    4,
    isWritten,
    "Stage-03 尚未调用 canvas_write_table 将逐镜分镜剧本落到画布，严禁跳去生图！请先写好分镜表与锚点卡再请用户确认。",
  ],
  [
    4,
    confirmed(3),
    `Stage-03 分镜表写完后尚未用 \`question\` 请用户确认分镜即可生图，严禁直接跳去 Stage-04！请先输出 ${ASK} 请求确认。`,
  ],
  [
    5,
    read("stage-04"),
    `尚未进入 Stage-04 生成参考图，严禁跨步跳到 Stage-05 / 生成视频！请先调用 ${call(4)}。`,
  ],
  [
    5,
    hasImages,
    "Stage-04 尚未成功生成任何参考图 / 关键帧资产（generate_image 一次都没成功），严禁跳到 Stage-05 / generate_video！请先按 Stage-04 分两批调用 generate_image 生成图片资产。",
  ],
];

/**
 * The flags are tried in this order, and a family with none of them gets the usual list.
 */
function rulesFor({ isDuanju, isBaokuan, isShitidian, isJinbu }: Guard) {
  if (isDuanju) return drama;
  if (isBaokuan) return growth;
  if (isShitidian) return store;
  return isJinbu ? threeSteps : usual;
}

/** The first thing that is missing before a stage; `batch` holds the markers of reads earlier in the same step. */
export function missingStagePrereqMessage(
  guard: Guard,
  target: number,
  batch: readonly string[] = [],
): string {
  // Also the way out when the user was allowed to jump: no order is enforced at all.
  if (!guard.strictSequence) return "";
  // A rule counts if its stage lies after the finished one and not beyond the target. With
  // finishedStage 2 and target 4, only the rules from 3 and 4 are looked at, so finished work is
  // not demanded again.
  const missing = rulesFor(guard)(factsOf(guard, target, batch)).find(
    ([from, holds]) => target >= from && from > guard.state.finishedStage && !holds,
  );
  return missing ? `拦截：${missing[2]}` : "";
}
