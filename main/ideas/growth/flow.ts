/*
 * Lets the user choose an idea card for a run and keeps that pick in step with what is said later.
 * On begin, cards are drawn and offered until one is chosen, the pick is recorded and a context
 * message is handed to the model; if no card can be had, the run is left to the model's own flow.
 * A restored pick is either replaced or brought in line with a changed format. The closure's
 * variables hold the progress, and save puts them into the checkpoint from which a later flow
 * starts again.
 */
import { asksForCards, keepsIdea } from "../../../common/film-sentences";
import { asText, isRecord, reasonOf, recordsOf } from "../../../common/values";
import { filmOf, lacksClips } from "../../agent/run/earlier-films";
import { addNote } from "../../agent/run/hosting";
import { messageText } from "../../agent/run/messages";
import { readFrameWish } from "../../agent/run/reading";
import type { Checkpoint, Run, RunEnd } from "../../agent/run/state";
import { wishesIn } from "../../agent/unattended";
import { anyOf } from "../chance";
import type { IdeaFlow } from "../film";
import {
  askQuietly,
  commitPick,
  drawShowing,
  forgetIdea,
  formIn,
  handOver,
  picksByItself,
  REDRAW_IDEAS,
  tooDearNote,
  unavailable,
} from "../hosting";
import type { IdeaChat } from "../writer";
import { GROWTH_DECK, type GrowthDeck } from "./deck";
import { formatWords, type GrowthFormat, readGrowthFormat, videoModelFor } from "./format";
import {
  GROWTH_CONTEXT_MARK,
  type GrowthPick,
  growthIdeaContext,
  growthIdeaQuestion,
  isGrowthStep4Question,
  KEEP_GROWTH_IDEA,
  STEP_4_HEADER,
} from "./messages";
import { trackOfSkill } from "./tracks";
import type { GrowthCard } from "./writing";

/**
 * Completes the note in changeFormat that begins 片子现在, so both texts must read on from there.
 */
const VOICE_WORDS = { narration: "有旁白", silent: "全片不开口" };

/** The user picks a card before the model plans anything, and may ask for another when the first frame is there. */
export function growthFlow(
  run: Run,
  deck: GrowthDeck,
  chat: IdeaChat,
  kept: Checkpoint | undefined,
  wantsAnother: boolean,
  read?: string,
): IdeaFlow {
  /** What the message says of the form, where a model has read it. */
  const saved = run.input.resume?.growthForm;
  // A form passed in wins over the one saved with the resumed run. If neither is a string,
  // ordered() searches the message itself.
  let form = read ?? (typeof saved === "string" ? saved : undefined);
  const track = trackOfSkill(run.skillId);
  const isAlone = picksByItself(run);
  let growthPick = isRecord(kept?.growthPick) ? (kept.growthPick as unknown as GrowthPick) : undefined;
  /** Without cards the model follows the skill's own flow. */
  let hasSteppedAside = kept?.growthHostFallback === true && !wantsAnother;
  /** The user wants another idea, and has not chosen it yet. */
  let isRedrawing = wantsAnother;
  /** Shown, and nothing chosen yet. */
  let openCards = recordsOf(kept?.openCards) as unknown as GrowthCard[];
  /** What the message leaves open stays as it was ordered before. */
  function ordered(): GrowthFormat {
    // With a pick, its own format in words is the fallback: after 15秒，9:16，旁白, a message that
    // names only 30秒 changes the length and keeps ratio and voice.
    const first = growthPick
      ? formatWords(growthPick.spec)
      : `${form ?? run.userGoal}\n${wishesIn(run.input.extraSystemRules)}`;
    // An order saved while the choice was open goes before `first`. Once an idea has settled, save
    // writes it as empty, and `first` applies.
    const stopped = wantsAnother || !growthPick ? asText(kept?.growthOrder) : "";
    return readGrowthFormat(form ?? formIn(run, kept), track, stopped || first);
  }

  async function draw(isRedraw: boolean): Promise<GrowthCard[]> {
    const words = `正在为该赛道${isRedraw ? "重新" : ""}现写创意与台词示范，并检查合规……`;
    // A failed draw ends as an empty list, so choose has one case to handle for no cards.
    return drawShowing(run, chat, ["growth-ideas", words], (options) =>
      deck.drawFresh(track.key, options),
    ).catch((error) => {
      run.services.log(
        `[${GROWTH_DECK}] ${isRedraw ? "换创意抽卡失败，保留当前创意" : "抽卡失败，回退到模型驱动流程"}：${reasonOf(error)}`,
      );
      return [];
    });
  }

  /** The card, how the run ends, or why there is no new card. */
  async function choose(keepCard?: GrowthCard): Promise<GrowthCard | RunEnd | string> {
    for (;;) {
      const cards = openCards.length > 0 ? openCards : await draw(keepCard !== undefined);
      // Has to come before the check for an empty list, because a draw that was stopped may also
      // bring no cards and would pass for a failed one.
      if (run.state.cancelled) return { stopReason: "cancelled" };
      if (cards.length === 0) return "没有抽到新的创意";
      if (isAlone) return anyOf(cards);
      // Stored before asking, so that a run that ends without an answer still saves this batch and
      // can show it again instead of drawing a new one.
      openCards = cards;
      const answer = await askQuietly(run, growthIdeaQuestion(cards, track, ordered().seconds, keepCard));
      if (typeof answer !== "string") return answer;
      openCards = [];
      if (keepCard && answer === KEEP_GROWTH_IDEA) return "用户决定不换";
      // Only the redraw answer goes round the loop again. Any other must equal a title of this
      // batch, or the run ends as question_unavailable.
      if (answer !== REDRAW_IDEAS)
        return cards.find(({ title }) => title === answer) ?? unavailable("请从本批创意中选择一套。");
    }
  }

  async function commit(card: GrowthCard) {
    const replaced = growthPick;
    // Must run before the new context is pushed: it removes the messages that start with the mark,
    // and the new one starts with it too.
    if (replaced) forgetIdea(run, GROWTH_CONTEXT_MARK);
    const recipe = commitPick(
      run,
      GROWTH_DECK,
      () => deck.pickRecipe(track.key),
      (its) => deck.commit(track.key, card, its),
    );
    // A replacement chosen at step 4 keeps the old spec. Otherwise ordered() runs before this
    // assignment, so it can still fall back on the format of the old pick.
    growthPick = {
      trackKey: track.key,
      card,
      // At step 4 the message may speak of something else.
      spec: replaced && !wantsAnother ? replaced.spec : ordered(),
      recipe,
    };
    const { spec } = growthPick;
    const model = videoModelFor(spec, run.context.videoModelId);
    // Priced for the model that the film's length calls for, which may not be the one the user
    // chose.
    const note = await tooDearNote(run, [spec.seconds], model);
    return handOver(run, growthIdeaContext(growthPick, replaced?.card, isAlone) + note);
  }

  async function redraw({ card, spec }: GrowthPick): Promise<RunEnd | undefined> {
    // Stays set when the run ends during the choice; save then writes growthOrder although a pick
    // exists.
    isRedrawing = true;
    const chosen = await choose(card);
    // Whoever continues the run still wants one.
    if (typeof chosen !== "string" && "stopReason" in chosen) return chosen;
    isRedrawing = false;
    if (typeof chosen !== "string") return commit(chosen);
    const isDone = wantsAnother && kept !== undefined && filmOf(kept)?.isDone === true;
    const next = isDone
      ? "片子保持原样，简短告诉用户就好。"
      : isAlone
        ? "直接往下做，不要提问。"
        : `请再发起一次第 4 步确认：header 写「${STEP_4_HEADER}」，选项不变。`;
    // The `spec` passed in may be older than growthPick's, since answered changes the format
    // first. With 9:16 before and 16:9 now, the card stays but the frame is redrawn at 16:9.
    const ratio = growthPick?.spec.ratio;
    const frame = ratio === spec.ratio ? "不必重画" : `只照 ${ratio} 重画`;
    return handOver(run, `[system] ${chosen}，继续使用当前创意「${card.title}」，@图1 ${frame}。${next}`);
  }

  /** An idea is of no length, so it stays with another. `isDone`: only what is asked for is made anew. */
  function changeFormat(pick: GrowthPick, isDone = false): undefined {
    const spec = ordered();
    // A film that is silent only because it is wide reads 旁白 here, so an explicit 纯音乐 still counts
    // as a change.
    if (formatWords(spec) === formatWords(pick.spec)) return;
    growthPick = { ...pick, spec };
    const content = growthIdeaContext(growthPick, undefined, isAlone);
    // Rewritten in place, so the model finds one set of numbers and not an old and a new one.
    run.conversation = run.conversation.map((said) =>
      messageText(said).startsWith(GROWTH_CONTEXT_MARK) ? { ...said, content } : said,
    );
    // The frame depends on the ratio alone; another length or voice leaves it usable.
    const isRedrawn = !isDone && spec.ratio !== pick.spec.ratio;
    if (isRedrawn) addNote(run, `画幅改成了 ${spec.ratio}，@图1 要照它重画。`);
    if (isDone && spec.voiceMode !== pick.spec.voiceMode)
      addNote(run, `片子现在${VOICE_WORDS[spec.voiceMode]}，视频节点的提示词要照上面的规格改。`);
  }

  return {
    async begin() {
      if (growthPick) return isRedrawing ? redraw(growthPick) : changeFormat(growthPick);
      if (hasSteppedAside) return undefined;
      const chosen = await choose();
      // A string means that no card could be had. The flag then goes into the checkpoint, so a
      // resumed run does not draw again unless another idea is wanted.
      hasSteppedAside = typeof chosen === "string";
      if (typeof chosen === "string") return undefined;
      return "stopReason" in chosen ? chosen : commit(chosen);
    },
    async beginChange() {
      // Unread, a number in a wish may be any moment of the film.
      if (growthPick && form !== undefined) changeFormat(growthPick, true);
    },
    leads: () => !hasSteppedAside,
    screen({ tool, args }) {
      // Without a pick the call's own seconds count: 30 is taken as it is, while 20 or a missing
      // value matches neither known length and gives the track's default.
      const spec = growthPick?.spec ?? readGrowthFormat(`${Number(args.seconds)}秒`, track);
      if (tool === "generate_video") run.context.videoModelId = videoModelFor(spec, run.context.videoModelId);
      return "";
    },
    async answered(question, answer) {
      if (!growthPick || !isGrowthStep4Question(question)) return undefined;
      const said = [answer].flat().join(" ");
      // Models write the options in their own words, too.
      const isKnown = keepsIdea(said) || asksForCards(said);
      const isPressed = isKnown && question.options.some(({ label }) => label === said);
      // The label of a pressed option needs no model to read it. A known phrase in the user's own
      // words is still read, as it may carry a wish about the form.
      const wish = isAlone || isPressed ? undefined : await readFrameWish(run, said);
      if (run.state.cancelled) return undefined;
      // Held before changeFormat replaces growthPick, so that redraw can compare the ratio of the
      // existing frame with the new one.
      const shown = growthPick;
      if (wish?.form) {
        form = wish.form;
        changeFormat(shown);
      }
      // Plain words outrank the model's reading: an answer that keeps the idea starts no redraw
      // merely because wantsOther is set.
      const wantsOther = asksForCards(said) || (wish?.wantsOther && !keepsIdea(said));
      return wantsOther ? redraw(shown) : undefined;
    },
    // forgetIdea clears `ok` on earlier calls, so a frame carried over from before does not open
    // the video stage for a new idea.
    stage: () =>
      growthPick && {
        images: true,
        videos: run.state.toolCalls.some(({ tool, ok }) => ok && tool === "generate_image"),
      },
    isHalfDone: () => growthPick !== undefined && lacksClips(run),
    // growthForm is read back through run.input.resume, but the pick, the open cards, the fallback
    // flag and the order through `kept`.
    save: () => ({
      growthPick,
      openCards,
      growthHostFallback: hasSteppedAside,
      growthRedraw: isRedrawing,
      growthForm: form,
      /** For the cards that are still to be chosen. */
      growthOrder: growthPick && !isRedrawing ? "" : formatWords(ordered()),
    }),
  };
}
