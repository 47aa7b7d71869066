import { withoutMarks } from "../../../common/film-names";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds } from "../../../common/planning/storyboard-times";
import type { QuestionCard } from "../../../common/records/agent";
import { reasonOf } from "../../../common/values";
import { questionCard } from "../../agent/run/hosting";
import { askUserQuestion } from "../../agent/run/questions";
import { readMessage } from "../../agent/run/reading";
import { saysOnlyOneShot } from "../../agent/run/stage-gate";
import type { RunEnd } from "../../agent/run/state";
import { answerText } from "../guard/answers";
import type { DramaImageRecord } from "../pictures";
import { filmTitleOf, type StoryboardSnapshot } from "../storyboard/table";
import { distinct } from "../text";
import { readPace, settleOneShot, unclearPace } from "./pace";
import { isStepByStep, type Production } from "./production";

/** The two cards that the host asks itself in a run that has no pauses. The last option of each confirms nothing. */

export const hostAsks = ({ run, guard }: Production) =>
  guard.isDaihuoShipin &&
  run.input.askQuestion !== undefined &&
  !isStepByStep(run) &&
  !guard.state.oneShotMode;

function clipSummary(rows: string[][]): string {
  const clipOf = (row: string[]) => extractRowClipNumber(row) || 1;
  return distinct(rows.map(clipOf))
    .sort((one, other) => one - other)
    .map((clip) => {
      const spans = rows.filter((row) => clipOf(row) === clip).map(([cell]) => parseRowTimeBounds(cell));
      return `Clip${clip}（${spans[0]?.start ?? 0}–${spans.findLast(Boolean)?.end ?? 0}s，${spans.length} 镜）`;
    })
    .join("｜");
}

export const storyboardCard = ({ title, rows }: StoryboardSnapshot, notice = "") =>
  questionCard(
    "Stage 3 分镜确认",
    `《${withoutMarks(filmTitleOf(title))}》分镜已通过结构与台词双审并写入画布（共 ${rows.length} 镜）：\n${clipSummary(rows)}${notice && `\n${notice}`}`,
    [
      { label: "确认分镜，出视觉基座与关键帧", description: "按已过审分镜进入 Stage 4/5 并发出图" },
      { label: "⚡ 确认并一键直出剩余全流程", description: "自动完成出图与 H3 视频分段建点" },
      { label: "需要调整分镜", description: "告诉我需要修改的镜头或台词" },
    ],
    true,
  );

export function picturesPreview(images: readonly DramaImageRecord[]): string {
  const listed = (isKeyframe: boolean) =>
    images
      .filter(({ category }) => (category === "keyframe") === isKeyframe)
      .map(({ title, node_id }) => title || node_id)
      .join("｜") || "已就绪";
  return `全套视觉资产已出齐（共 ${images.length} 张）：\n【基座】${listed(false)}\n【关键帧】${listed(true)}`;
}

export const picturesCard = (images: readonly DramaImageRecord[], words = "") =>
  questionCard(
    "Stage 5 视觉资产确认",
    words ? `${words}\n\n${picturesPreview(images)}` : picturesPreview(images),
    [
      {
        label: "确认全套视觉资产，批量生成 H3 分段视频",
        description: "并发编译全部分段 H3 提示词并落盘视频节点",
      },
      { label: "重绘指定资产", description: "告诉我需要重绘的图号与修改意见" },
    ],
    true,
  );

const PLAIN_YES = /^(?:确认|可以|好的?|没问题)[吧了啦]?$/;

const ANSWERED =
  "消息是对助手上一条提问的回答：同意进入下一步才写 go_on。同意的是别的事，例如问的是「换成红色可以吗」「要再试一次吗」，写 change。";

/** Whether an answer in the user's own words, or to a question of the model, wants nothing else than that the film goes on. */
async function agrees(
  { run, guard }: Production,
  { question, options }: QuestionCard,
  answer: string,
): Promise<boolean> {
  // Who is not at the window cannot choose, and has approved the run beforehand.
  if (run.input.unattended || saysOnlyOneShot(answer)) return true;
  const asked = [question, ...options.map(({ label }) => `- ${label}`)].join("\n");
  const input = { ...run.input, attachments: [], history: [{ role: "assistant", content: asked }] };
  const [done, next] =
    guard.state.generatedImages.length > 0 ? ["图片已出齐", "用现有的图建视频节点"] : ["分镜已写好", "出图"];
  try {
    const film = `《${guard.activeSkillLabel}》：${done}，等用户确认。下一步是「${next}」`;
    return (await readMessage({ ...run, input }, answer, [film], ANSWERED))?.wants === "go_on";
  } catch (error) {
    // The answer is the model's to act on, as any other.
    run.services.log(`[agent] ${reasonOf(error)}`);
    return false;
  }
}

/** Asks, and goes on with `then` when the user confirms; any other answer is the model's to act on. */
export async function confirm(
  production: Production,
  card: QuestionCard,
  then: () => Promise<RunEnd | undefined>,
): Promise<RunEnd | undefined> {
  const { run, guard } = production;
  const answer = await askUserQuestion(run, card);
  if (answer === null) return { stopReason: "question_timeout" };
  const text = answerText(answer);
  const option = card.options.findIndex(({ label }) => label === text);
  const confirms =
    PLAIN_YES.test(text.replace(/[\s，。！,.!]/g, "")) ||
    (option < 0 ? await agrees(production, card, text) : option < card.options.length - 1);
  if (run.state.cancelled) return { stopReason: "cancelled" };
  production.isRevised = !confirms && guard.isStage5CompleteForOneShot();
  if (confirms) {
    guard.recordQuestion(card, answer);
    return then();
  }
  if (option < 0) guard.state.laterWishes.push(text);
  guard.hear(text);
  return undefined;
}

/** Once there is a storyboard the next step costs money. Answers whether the user wants it. */
export async function recordModelQuestion(
  production: Production,
  card: QuestionCard,
  answer: string | string[],
): Promise<boolean> {
  const { guard, lacksPictures } = production;
  const text = answerText(answer);
  if (guard.isDaihuoShipin && guard.state.wroteStoryboard) {
    const goesOn = await agrees(production, card, text);
    // Who does without a picture that has failed is shown first what there is.
    if (goesOn && lacksPictures) production.lacksPictures = !guard.isStage5CompleteForOneShot();
    if (!goesOn || lacksPictures) {
      guard.state.laterWishes.push(text);
      guard.hear(text, card);
      return false;
    }
  }
  const { oneShotMode } = guard.state;
  guard.recordQuestion(card, answer);
  const isOffered = card.options.some(({ label }) => label === text);
  if (!oneShotMode && !isOffered)
    await settleOneShot(production, readPace(production, unclearPace(production, text), card.question));
  return true;
}
