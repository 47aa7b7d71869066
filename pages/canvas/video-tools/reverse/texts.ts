/*
 * Chooses and words the texts of a reverse-prompt result, without touching the canvas or keeping
 * state. A `PromptChoice` decides which prompt is meant: one method returns it as it is shown for
 * reading, another returns what a single take can use, with its seconds and whether the first
 * frame is needed. The report ignores the choice and writes the summary, the shots and the prompts
 * into one Markdown text.
 */
import type { DnaShot, ReversePromptResult, SummaryField } from "../../../../common/records/reverse-prompt";
import { trimmedText } from "../../../../common/values";

export type PromptFormat = "h3" | "seedance" | "i2v";

/** Which of a result's prompts is looked at. */
export interface PromptChoice {
  format: PromptFormat;
  /** Bound to the first frame, or by words alone. */
  h3Mode: "ref" | "t2v";
}

/** A model makes no more in one take. */
const LONGEST = 15;

export const SUMMARY_ROWS: [SummaryField, string][] = [
  ["productionMethod", "制作手法"],
  ["hookAnalysis", "前 3 秒钩子"],
  ["pacingStyle", "节奏与剪辑"],
  ["editingBreakdown", "切镜与转场"],
  ["cameraAndLens", "机位与运镜"],
  ["trajectorySummary", "运动轨迹规律"],
  ["lightingAndColor", "光线与色彩"],
  ["packagingAndEffects", "字幕与包装"],
  ["soundAndMusic", "声音与配乐"],
];

/**
 * Follows the choice alone: `ref` gives its prompt even when the result has no first frame, unlike
 * `activeReversePromptForMakeSame`. For `i2v` both parts are joined under headings, and an empty
 * part is left out with its heading.
 */
export function activeReversePromptText({ prompts }: ReversePromptResult, { format, h3Mode }: PromptChoice) {
  if (format === "seedance") return trimmedText(prompts.seedance);
  if (format === "h3") return trimmedText(h3Mode === "ref" ? prompts.h3Ref2va : prompts.h3T2va);
  return [
    prompts.firstFrame && `【首帧生图提示词】\n${prompts.firstFrame}`,
    prompts.i2v && `【图生视频（I2V）运动提示词】\n${prompts.i2v}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** The prompt for one take: of a longer film its first part. */
export function activeReversePromptForMakeSame(
  { prompts, meta, firstFrameUrl }: ReversePromptResult,
  { format, h3Mode }: PromptChoice,
) {
  // 24.4 s gives 15 and 12.3 s gives 12; a length that is 0 or unknown gives `otherwise`.
  const whole = (otherwise: number) => Math.min(LONGEST, Math.round(meta.durationSec) || otherwise);
  if (format === "i2v")
    return { text: trimmedText(prompts.i2v), seconds: whole(10), useRefFrame: !!firstFrameUrl };
  const useRefFrame = format === "h3" && h3Mode === "ref" && !!firstFrameUrl;
  const kind = format === "seedance" ? "seedance" : useRefFrame ? "h3Ref2va" : "h3T2va";
  // Segments may be missing altogether or for this kind; `first` is then undefined and both
  // fallbacks below apply.
  const first = prompts.segments?.[kind]?.[0];
  // Text and seconds fall back separately, so a segment with blank text still sets the length. Its
  // seconds are used as they stand, without the `LONGEST` limit.
  return {
    text: trimmedText(first?.text) || trimmedText(prompts[kind]),
    seconds: first?.seconds || whole(LONGEST),
    useRefFrame,
  };
}

function shotReport(shot: DnaShot): string {
  const camera = shot.cameraPrimitiveZh || shot.cameraMovement;
  // A shot without a transition label is called a hard cut, the first one included.
  const head = [`#${shot.index} (${shot.clock})`, shot.transitionLabel || "硬切", shot.shotSize, camera];
  const paths = (shot.trajectories ?? []).map(({ description }) => description).filter(Boolean);
  const lines: [string, string | undefined][] = [
    ["运镜细节", shot.cameraMovement],
    ["动作", shot.subjectAction],
    ["前景轨迹", paths.join("；")],
    ["环境动态", shot.environmentMotion],
    ["光影", shot.lightingMood],
    ["台词", shot.spoken],
  ];
  // Empty fields get no line at all, so a shot with nothing told is just its heading.
  const told = lines.filter(([, text]) => text).map(([label, text]) => `- **${label}**：${text}`);
  return [`### ${head.filter(Boolean).join(" · ")}`, ...told].join("\n");
}

export function buildReversePromptMarkdownReport(title: string, result: ReversePromptResult): string {
  const { meta, summary, prompts, shots, model } = result;
  const size = `${meta.width || "?"}×${meta.height || "?"} (${meta.ratio || "9:16"})`;
  const facts = [
    `${(meta.durationSec || 0).toFixed(1)}s`,
    size,
    meta.hasAudio ? "含音轨" : "无音轨",
    `模型：${model}`,
  ];
  // The third value marks a row that disappears when empty; the others stay and show a dash.
  const rows: [string, string | undefined, boolean?][] = [
    ["制作方式判断", summary.productionMethod],
    ["核心主体锚点", summary.subjectSummary],
    ["前 3 秒钩子", summary.hookAnalysis],
    ["节奏与剪辑", summary.pacingStyle],
    ["切镜与转场", summary.editingBreakdown, true],
    ["机位与成像质感", summary.cameraAndLens],
    ["运动轨迹规律", summary.trajectorySummary, true],
    ["光线与色彩", summary.lightingAndColor],
    ["字幕花字与包装", summary.packagingAndEffects],
    ["声音与配乐", summary.soundAndMusic],
  ];
  // The fence keeps marks inside a prompt from being read as Markdown, and the empty last entry
  // leaves a blank line before the next heading.
  const fenced = (heading: string, text: string) => [`### ${heading}`, "```text", text ?? "", "```", ""];
  return [
    `# 视频拆解与反推提示词报告 · ${title}`,
    "",
    `> **一句话定性**：${summary.verdict || "—"}`,
    `> **参数**：${facts.join(" · ")}`,
    "",
    "## 一、它是怎么做的（制作手法拆解）",
    ...rows
      .filter(([, text, isOptional]) => text || !isOptional)
      .map(([label, text]) => `- **${label}**：${text || "—"}`),
    "",
    "## 二、逐镜拆解",
    ...shots.map(shotReport),
    "",
    "## 三、反推提示词（可直接复用）",
    ...fenced("1. MiniMax H3 纯文本版（T2VA 三字段）", prompts.h3T2va),
    ...fenced("2. MiniMax H3 带首帧参考版（Ref2VA 六字段，搭配 @图1）", prompts.h3Ref2va),
    ...fenced("3. 通用时间戳分镜词（Seedance / 可灵 / Sora）", prompts.seedance),
    "### 4. 首帧生图词 + 图生视频运动词",
    `- **首帧生图词**：${prompts.firstFrame}`,
    `- **I2V 运动词**：${prompts.i2v}`,
  ].join("\n");
}
