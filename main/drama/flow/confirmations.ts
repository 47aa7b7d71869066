import { withoutMarks } from "../../../common/film-names";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds } from "../../../common/planning/storyboard-times";
import type { QuestionCard } from "../../../common/records/agent";
import { cleanText, reasonOf } from "../../../common/values";
import { addNote, questionCard } from "../../agent/run/hosting";
import { askUserQuestion } from "../../agent/run/questions";
import { readMessage } from "../../agent/run/reading";
import { saysOnlyOneShot } from "../../agent/run/stage-gate";
import type { RunEnd } from "../../agent/run/state";
import { madeAnything } from "../../agent/run/truth";
import { answerText } from "../guard/answers";
import type { DramaImageRecord } from "../pictures";
import { filmTitleOf, type StoryboardSnapshot } from "../storyboard/table";
import { distinct } from "../text";
import { howTo } from "./opening";
import { hearPace, takeAll } from "./pace";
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

const isPlainYes = (text: string) =>
  /^(?:确认|可以|好的?|没问题)[吧了啦]?$/.test(text.replace(/[\s，。！,.!]/g, ""));

const ANSWERED =
  "消息是对助手上一条提问的回答：同意进入下一步才写 go_on。同意的是别的事，例如问的是「换成红色可以吗」「要再试一次吗」，写 change。";

/** What an answer says of the film's next step. */
interface Consent {
  /** It wants nothing else. */
  goesOn: boolean;
  /** The model does first what else it wants. */
  goesOnAfter?: boolean;
  wantsAll?: boolean;
}

/** Of an answer in the user's own words, or to a question of the model. */
async function consentIn(
  { run, guard }: Production,
  { question, options }: QuestionCard,
  answer: string,
): Promise<Consent> {
  // Who is not at the window cannot choose, and has approved the run beforehand.
  if (run.input.unattended || saysOnlyOneShot(answer)) return { goesOn: true };
  const asked = [question, ...options.map(({ label }) => `- ${label}`)].join("\n");
  const input = { ...run.input, attachments: [], history: [{ role: "assistant", content: asked }] };
  const [done, next] =
    guard.state.generatedImages.length > 0 ? ["图片已出齐", "用现有的图建视频节点"] : ["分镜已写好", "出图"];
  try {
    const film = `《${guard.activeSkillLabel}》：${done}，等用户确认。下一步是「${next}」`;
    const asks = { on: true, all: true };
    const reading = await readMessage({ ...run, input }, answer, [film], ANSWERED, asks);
    return { ...reading, goesOn: reading?.wants === "go_on" };
  } catch (error) {
    // The answer is the model's to act on, as any other.
    run.services.log(`[agent] ${reasonOf(error)}`);
    return { goesOn: false };
  }
}

export const HOST_LAYS_CLIPS = "改完简短回复即可：视频节点由宿主接着建，不用你写提示词。";

/** Tells the model that its user agrees to the next step, and wants something changed before. */
export function noteWish({ run, guard, confirmedStage }: Production) {
  const then =
    guard.isDaihuoShipin && confirmedStage === 4 ? HOST_LAYS_CLIPS : "改完就接着做，不用再请他确认。";
  addNote(run, `用户同意往下做，同时还有要改的：先照他的话改好。${howTo(guard.isDuanju)}${then}`);
}

/** With a wish beside it, the model does that first. */
function takeYes(production: Production, card: QuestionCard, answer: string | string[], said: Consent) {
  const { run, guard } = production;
  guard.recordQuestion(card, answer);
  if (said.wantsAll) takeAll(production);
  if (said.goesOn) return;
  guard.state.laterWishes.push(answerText(answer));
  // Clips that were made at once would not show it.
  production.isRevised = guard.isStage5CompleteForOneShot();
  production.confirmedStage = production.isRevised ? 4 : 3;
  // What was made before does not answer it.
  run.passedOn = run.state.toolCalls.length;
  noteWish(production);
}

/** Whoever is still asked about their wish, or wants another, has not agreed to the next stage. */
export function takeBackYes(production: Production) {
  production.guard.state.stageQuestions.delete(production.confirmedStage);
  production.confirmedStage = 0;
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
  const said =
    option >= 0 || isPlainYes(text)
      ? { goesOn: option < card.options.length - 1 }
      : await consentIn(production, card, text);
  if (run.state.cancelled) return { stopReason: "cancelled" };
  const isYes = said.goesOn || said.goesOnAfter;
  production.isRevised = !isYes && guard.isStage5CompleteForOneShot();
  if (isYes) {
    takeYes(production, card, answer, said);
    return production.isRevised ? undefined : then();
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
  const { run, guard, lacksPictures } = production;
  const text = answerText(answer);
  if (guard.isDaihuoShipin && guard.state.wroteStoryboard) {
    const said = await consentIn(production, card, text);
    // Who does without a picture that has failed is shown first what there is.
    if (said.goesOn && lacksPictures) production.lacksPictures = !guard.isStage5CompleteForOneShot();
    if (!(said.goesOn || said.goesOnAfter) || lacksPictures) {
      guard.state.laterWishes.push(text);
      guard.hear(text, card);
      // Until something is made for their wish, they only tell what it is.
      if (production.confirmedStage === 4 && madeAnything(run, run.passedOn)) takeBackYes(production);
      return false;
    }
    takeYes(production, card, answer, said);
    return said.goesOn;
  }
  const { oneShotMode } = guard.state;
  guard.recordQuestion(card, answer);
  const labels = card.options.map(({ label }) => cleanText(label));
  const isOffered = [answer].flat().every((one) => labels.includes(cleanText(one)));
  // Nobody has said what the program itself answers to a phone's run.
  const isOwn = !run.input.unattended && !isOffered && !isPlainYes(text);
  if (!oneShotMode && isOwn) await hearPace(production, text, card);
  return true;
}
