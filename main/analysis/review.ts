/*
 * Lets a model judge how shots were made and gives its judgement back to the engine. runReview
 * first has the engine prepare the tasks, then sends one sheet at a time with the text of
 * reviewPrompt, and answerOf brings each reply into the form that is merged. The answers are
 * written to the result folder before the engine is called again to apply them. One note gathers
 * credits, model and reason on the way and is the base of every later result, so costs are
 * reported even when nothing could be merged.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { outermostObject } from "../../common/lenient-json";
import { LABEL_ZH, LABELS, type ReviewNote } from "../../common/records/decomposition";
import {
  asNumber,
  asText,
  at,
  cutTo,
  type Fields,
  fieldsOf,
  listOf,
  reasonOf,
  recordsOf,
  sum,
} from "../../common/values";
import type { DescribeFrames } from "../video/split/recognition";
import type { Engine } from "./engines";
import type { Tell } from "./progress";
import type { ResultFolder } from "./results";
import { rounded } from "./words";

/**
 * The engine runs both of its commands on the folder, and describeFrames is the call that costs
 * credits. The job's id only goes into the names of the pictures shown.
 */
export interface ReviewOptions {
  engine: Engine;
  folder: ResultFolder;
  jobId: string;
  describeFrames: DescribeFrames;
  tell: Tell;
  /** Nothing more is paid after it; what was paid for is still used. */
  signal?: AbortSignal;
}

/**
 * The limit on paid looks for one job. Of 11 tasks 8 are taken, and the note says 3 were skipped.
 */
const MAX_REVIEW_SHOTS = 8;
/**
 * Stands in the answers file and in the command that applies it, so both name the same reviewer.
 */
const REVIEWER = "Kelvo 逆向视频";

/**
 * Tried from top to bottom, and the first match wins: a message with both "quota" and "timeout" is
 * told as a lack of credit. Keep the patterns without the g flag, or test would remember its
 * position between calls.
 */
const REASONS: [RegExp, string][] = [
  [/NO_KEY|尚未配置|no api key/i, "没有可用的模型 Key，只给了确定性结论"],
  // "暂时无法核对账户额度" is no sign that it has run out.
  [
    /积分|余额|额度(?:不足|不够|已?用[完尽]|耗尽)|balance|insufficient|quota/i,
    "账户额度不足，已保留本地分析结果",
  ],
  [/timeout|超时|ETIMEDOUT/i, "看图超时，只给了确定性结论"],
  [/NO_IMAGE|读不出这些画面/, "画面读不出来，只给了确定性结论"],
];
const reviewFailureReason = (message: string) =>
  REASONS.find(([words]) => words.test(message))?.[1] ?? `看图复核中断：${message || "未知错误"}`;

/**
 * Also the blank that runReview starts its note from, with an empty reason.
 */
export const unreviewed = (reason: string): ReviewNote => ({
  used: false,
  shots: 0,
  credits: 0,
  model: "",
  skipped: 0,
  reason,
});

/**
 * The sentence about 11 keys is fixed text while the keys come from LABELS, so a change of the
 * labels has to be carried over there by hand.
 */
function reviewPrompt(task: Fields): string {
  const tool = fieldsOf(task.tool);
  const evidence = listOf(tool.evidence).slice(0, 3).join("；");
  // The keys are the ones that answerOf reads back; rename them in both places.
  const template = {
    label_probs: Object.fromEntries(LABELS.map((label) => [label, 0])),
    evidence: ["看到的具体证据，一条一句"],
    description: "主体、动作、场景、运镜",
  };
  return [
    "这是一条视频里的一个镜头。图是这个镜头的关键帧联系表，按时间从左到右、从上到下。",
    "只判断一件事：这个镜头的底层画面是怎么做出来的。",
    "可选类别（键名必须原样使用）：",
    LABELS.map((label) => `${label}=${LABEL_ZH[label]}`).join("，"),
    "判断要点：",
    "· 实拍有传感器噪点、手持微抖、真实材质；AI 生成常见手指/文字/物体形变、纹理逐帧游移、运镜过于平滑；",
    "· 3D 渲染几何稳定、材质干净但没有真实噪点；卡通风格的 3D 既可能是 AI 也可能是 3D，看有无形变闪烁；",
    "· 代码/模板渲染：大块纯色或渐变、横竖直边、背景逐像素不变只有局部元素在动；",
    "· 录屏/截图：大面积浅色界面、密集小字号文字；影视片段：黑边版式、认得出的演员或台标。",
    `工具测量（可能有误，仅供参考）：${asText(tool.label_zh)} ${Math.round(asNumber(tool.confidence) * 100)}%`,
    evidence && `工具证据：${evidence}`,
    "只输出 JSON，不要 Markdown 代码块、不要解释：",
    JSON.stringify(template),
    "label_probs 的 11 个键都要有，概率之和为 1。看不出就把最可能的两个类别写成接近的两个数。",
  ]
    .filter(Boolean)
    .join("\n");
}

/** Undefined when it gives no label any chance. */
function answerOf(text: string) {
  const { label_probs: given, evidence, description } = fieldsOf(outermostObject(text));
  // Only known labels count; a negative or unreadable chance becomes 0.
  const chances = LABELS.map((label) => Math.max(0, rounded(at(given, label), 8)));
  const all = sum(chances);
  // Without this a reply of nothing but zeros would be divided by zero below.
  if (!(all > 0)) return undefined;
  // Scaled to a sum of 1, whatever scale the model used: 60 and 20 become 0.75 and 0.25. Evidence
  // may come as a single text or as a list.
  return {
    label_probs: Object.fromEntries(LABELS.map((label, index) => [label, rounded(chances[index] / all, 4)])),
    evidence: [evidence].flat().map(asText).filter(Boolean).slice(0, 6),
    description: cutTo(asText(description), 400),
  };
}

/** A model looks at the shots that need it most, and the engine merges what it says. Every failure is only a reason. */
export async function runReview({
  engine,
  folder,
  jobId,
  describeFrames,
  tell,
  signal,
}: ReviewOptions): Promise<ReviewNote> {
  // Never rejects: a command that could not run gives null, which matches none of the exit codes
  // compared below.
  const exitOf = (timeout: number, ...args: string[]) =>
    engine(args, { timeout }).then(
      ({ code }) => code,
      () => null,
    );
  if ((await exitOf(120_000, "review", folder.path)) !== 0)
    return unreviewed("复核任务生成失败，只给确定性结论");
  const listed = await folder.read("review_tasks.json").catch(() => undefined);
  if (!listed) return unreviewed("读不到复核任务，只给确定性结论");

  const urgency = ({ priority }: Fields) => Number(priority === "high");
  // High priority first, then the longer shot. A high one of 2 s, a normal one of 9 s and a high
  // one of 5 s come out as 5, 2, 9.
  const all = recordsOf(listed.shots).sort(
    (a, b) => urgency(b) - urgency(a) || asNumber(b.duration) - asNumber(a.duration),
  );
  const tasks = all.slice(0, MAX_REVIEW_SHOTS);
  // Counts only the shots beyond the limit, not those passed over below for want of a sheet.
  const note = { ...unreviewed(""), skipped: all.length - tasks.length };
  const answers = [];
  for (const [place, task] of tasks.entries()) {
    const prefix = `reverse-${jobId}-s${asNumber(task.index)}`;
    const sheet = await folder.show(at(task, "images", "sheet"), prefix).catch(() => "");
    // Without a picture there is nothing to judge, so no call is paid for.
    if (!sheet) continue;
    const line = `第 ${place + 1}/${tasks.length} 镜：${task.id}`;
    // Moves from 0.91 towards 0.97, where merging begins: the fifth of eight shots stands at 0.94.
    tell({ stage: "看图复核", percent: 0.91 + (0.06 * place) / tasks.length, line });
    try {
      // Thrown inside the try so that cancelling takes the same way as a failed call. A call
      // already under way is not cut short.
      if (signal?.aborted) throw new Error("已取消");
      const reply = await describeFrames({ images: [sheet], prompt: reviewPrompt(task), timeout: 90_000 });
      // Added before the answer is read, because an unusable reply has been charged as well.
      note.credits = rounded(note.credits + (reply.credits ?? 0), 3);
      note.model ||= reply.model;
      const answer = answerOf(reply.text);
      if (answer) answers.push({ id: task.id, ...answer });
    } catch (error) {
      note.reason = reviewFailureReason(reasonOf(error));
      // One failure ends the looking, but the answers gathered so far still go on to be merged.
      break;
    }
  }
  if (answers.length === 0)
    return { ...note, reason: note.reason || "看图复核没有拿到可用答案，只给确定性结论" };

  tell({ stage: "并入结论", percent: 0.97, line: `并入 ${answers.length} 个镜头的看图判断` });
  const merged = await writeFile(
    join(folder.path, "review_answers.json"),
    JSON.stringify({ by: REVIEWER, shots: answers }, null, 2),
  ).then(
    () => exitOf(180_000, "apply-review", folder.path, "--by", REVIEWER),
    () => null,
  );
  // Exit code 1 counts as merged too; null, from a failed write or run, and other codes do not.
  if (merged !== 0 && merged !== 1) return { ...note, reason: "看图判断没能并入，只给确定性结论" };
  // The reason may be filled even here, when the loop broke off after some answers.
  return { ...note, used: true, shots: answers.length };
}
