import type { QuestionCard } from "../../common/records/agent";
import { hundredths, reasonOf, sum } from "../../common/values";
import { saveCheckpoint } from "../agent/run/checkpoints";
import { estimateCredits, standardPrice } from "../agent/run/digests";
import { CHANGE_NOTE } from "../agent/run/earlier-films";
import { openHostCard } from "../agent/run/hosting";
import { messageText } from "../agent/run/messages";
import { DEFAULT_CHAT_MODEL, fallbackModelFor } from "../agent/run/model-fallback";
import { askUserQuestion } from "../agent/run/questions";
import type { Checkpoint, Run, RunEnd } from "../agent/run/state";
import { throwIfUpstreamSoftError } from "../gateway/errors";
import { type DrawOptions, SHOW_COUNT } from "./deck";
import type { IdeaChat } from "./writer";

/** What the flows of both decks do inside a run. */

export const REDRAW_IDEAS = "换一批创意";
/** Cards are written before anybody has wished for anything, and recipes are drawn by lot. */
export const USER_FIRST =
  "创意和配方是抽来的，写它们时还没有用户的话。用户说了送给谁、拍谁、在哪里、说什么，或者要什么声音、光线、镜头的，照用户说的改，没说到的照抽到的做。故事因此变了的，在首帧标题最后写上新片名：《片名》。";
/** The same for the user, who chooses among other people's dogs. */
export const AS_YOU_SAID = "你说过拍谁、送给谁、拍什么的，照你说的拍。";
const DEFAULT_TOKENS = 6000;

export const unavailable = (reply: string): RunEnd => ({ stopReason: "question_unavailable", reply });
/** A chat has no buttons: it answers every question with the same words. */
export const picksByItself = ({ input }: Run) =>
  input.unattended === true && (!input.askQuestion || !!input.channelContext);
export const redrawOption = (cards: unknown[]) =>
  cards.length === SHOW_COUNT ? [{ label: REDRAW_IDEAS }] : [];

/** The model call of the writers: the model for ideas, then the run's own, then its substitute. */
export const ideaChat =
  (run: Run, ideaModel = ""): IdeaChat =>
  async (system, user, { maxTokens, abandoned }) => {
    const current = run.model.active || DEFAULT_CHAT_MODEL;
    let failure: unknown;
    for (const model of new Set([
      ideaModel.trim(),
      current,
      fallbackModelFor(current, run.settings.fallbackModel),
    ])) {
      // A further answer would be bought for nobody.
      if (!model || run.state.cancelled || abandoned?.aborted) continue;
      try {
        const {
          content,
          credits = 0,
          cancelled,
        } = await run.services.mirabo.chat({
          model,
          system,
          maxTokens: maxTokens || DEFAULT_TOKENS,
          quotaScope: run.id,
          signal: run.input.signal,
          rawMessages: [{ role: "user", content: user }],
          reasoningEffort: /^gemini/i.test(model) ? "auto" : "low",
        });
        run.state.modelCredits += credits ?? 0;
        throwIfUpstreamSoftError(content);
        if (!cancelled && content.trim()) return { text: content, model };
      } catch (error) {
        failure = error;
      }
    }
    if (failure) throw failure;
    return { text: "", model: "" };
  };

/** Draws; while the user waits for a model, a card says what is being written. */
export async function drawShowing<Cards>(
  run: Run,
  chat: IdeaChat,
  [tool, message]: [string, string],
  draw: (options: DrawOptions) => Promise<Cards>,
) {
  let close: ReturnType<typeof openHostCard> | undefined;
  function onProgress() {
    const id = `${tool}-${run.state.steps}-${run.state.toolCalls.length}`;
    close = openHostCard(run, { id, tool, title: "撰写创意卡" });
    run.emit({ type: "agent:tool_progress", id, tool, phase: "running", message });
  }
  try {
    const cards = await draw({ chat, onProgress, signal: run.input.signal });
    close?.({ ok: true });
    return cards;
  } catch (error) {
    close?.({ ok: false, error: run.input.signal?.aborted ? "已停止" : reasonOf(error) });
    throw error;
  }
}

/** The answer as a text, or how the run ends without one. The model learns the choice from the context message alone. */
export async function askQuietly(run: Run, card: QuestionCard): Promise<string | RunEnd> {
  const answer = await askUserQuestion(run, card, { silent: true });
  if (run.state.cancelled) return { stopReason: "cancelled" };
  return answer === null ? { stopReason: "question_timeout" } : [answer].flat().join(" ").trim();
}

const MOMENT = /[第前后头尾间了]\s*\d+\s*秒|\d+\s*秒钟?(?:[处时后]|的时)/g;
/** What a message says of the form of its film. For one that is under way, 前 15 秒 is a moment and no length. */
export const formIn = ({ input }: Run, kept?: Checkpoint) =>
  kept ? input.message.replace(MOMENT, "") : input.message;

/** A pick that cannot be recorded is made all the same, and one without a recipe is recorded. */
export function commitPick<Recipe>(
  run: Run,
  deckName: string,
  pickRecipe: () => Recipe,
  commit: (recipe?: Recipe) => void,
): Recipe | undefined {
  function trying<Result>(work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      run.services.log(`[${deckName}] 记录所选创意失败：${reasonOf(error)}`);
      return undefined;
    }
  }
  const recipe = trying(pickRecipe);
  trying(() => commit(recipe));
  return recipe;
}

/**
 * What somebody in a chat must hear before the first frame is bought: their message cannot pay for the film. It may be so
 * long without their word, so the model cannot know it earlier.
 */
export async function tooDearNote(
  run: Run,
  clips: number[],
  videoModelId = run.context.videoModelId,
): Promise<string> {
  const { input, services, context, limit, state } = run;
  const draw = services.registry.get("generate_image");
  if (!input.channelContext || !draw) return "";
  const film = { ...context, videoModelId };
  const prices = await Promise.all([
    estimateCredits(draw, {}, context),
    ...clips.map((seconds) => standardPrice({ name: "generate_video" }, { seconds }, film)),
  ]);
  const total = hundredths(sum(prices.map(Number)));
  run.isTooDear = total > limit.maxCredits - state.toolCredits;
  return run.isTooDear
    ? `\n首帧和视频共约 ${total} 点：超过补充规则里的上限、对方还不知道的，先不要画，照那里说的告诉对方。`
    : "";
}

/** Hands the run back to the model with this message. */
export function handOver(run: Run, content: string): undefined {
  run.conversation.push({ role: "user", content });
  saveCheckpoint(run);
}

/** What was said and made for the idea before this one is no part of the film any more. */
export function forgetIdea(run: Run, contextMark: string) {
  const isOld = (text: string) => text.startsWith(contextMark) || text === `[system] ${CHANGE_NOTE}`;
  run.conversation = run.conversation.filter((said) => said.role !== "user" || !isOld(messageText(said)));
  for (const call of run.state.toolCalls) if (call.isEarlier) call.ok = false;
}
