import { SKILL_ROLES } from "../../../common/skill-groups";
import { asNumber, isRecord, recordsOf } from "../../../common/values";
import { filmOf, lacksClips } from "../../agent/run/earlier-films";
import type { Checkpoint, Run, RunEnd, RunFlow } from "../../agent/run/state";
import { anyOf } from "../chance";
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
import { BLESSING_DECK, type BlessingDeck, type BlessingSelection } from "./deck";
import { blessingVideoToolError } from "./gate";
import { type BlessingCard, SEGMENT_SECONDS, segmentsOf } from "./library";
import {
  BLESSING_CONTEXT_MARK,
  blessingDeckExhaustedQuestion,
  blessingIdeaContext,
  blessingIdeaQuestion,
  lengthQuestion,
  RESET_BLESSING_IDEAS,
} from "./messages";

const WRITING: [string, string] = ["blessing-ideas", "正在现写祝福创意和台词，并检查字数与合规……"];

/** The one length that the text names. */
function secondsIn(text: string): number {
  const named = new Set(text.match(/(?<!\d)(?:15|30|45)(?=\s*(?:秒|s(?!\w)))/gi));
  return named.size === 1 ? Number([...named][0]) : 0;
}

/** `form`: what a model has read of it, "半分钟" too. */
const secondsSaid = (run: Run, form: string, kept?: Checkpoint) =>
  secondsIn(formIn(run, kept)) || secondsIn(form);

/** The cards are written for their length. What is said of a film with clips may name a moment in it. */
export function wantsOtherLength(run: Run, film: Checkpoint, form = ""): boolean {
  const wanted = secondsSaid(run, form, film);
  const hasClips = filmOf(film)?.isDone || !lacksClips({ state: { toolCalls: film.toolCalls ?? [] } });
  return wanted > 0 && wanted !== film.blessingSeconds && !hasClips;
}

/** The user picks a card before the model plans anything; from then on the gate holds the clips to their form. */
export function blessingFlow(
  run: Run,
  deck: BlessingDeck,
  chat: IdeaChat,
  kept: Checkpoint | undefined,
  wantsAnother: boolean,
  form = "",
): RunFlow {
  const earlier = asNumber(kept?.redrawSeconds) || asNumber(kept?.blessingSeconds);
  /** An answer counts before the message, and this before what the film was ordered with. */
  function read(): BlessingSelection {
    const answered = run.state.questions
      .map(({ answer }) => /^(15|30|45)\s*秒$/.exec(String(answer).trim())?.[1])
      .findLast(Boolean);
    const ordered = secondsSaid(run, form, kept) || earlier || secondsIn(run.userGoal);
    return { role: SKILL_ROLES[run.skillId] ?? "", seconds: Number(answered) || ordered };
  }
  let blessingIdea = isRecord(kept?.blessingIdea)
    ? (kept.blessingIdea as unknown as BlessingCard)
    : undefined;
  /** The user wants another idea, and has not chosen it yet. */
  let isRedrawing = wantsAnother;
  /** Of the idea that was picked, and of the cards that are shown. */
  let selection = { ...read(), ...(blessingIdea && { seconds: asNumber(kept?.blessingSeconds) }) };
  let wanted = isRedrawing ? read() : selection;
  /** Shown, and nothing chosen yet. Who agrees to them in another length needs others. */
  let openCards = recordsOf(wanted.seconds === earlier && kept?.openCards) as unknown as BlessingCard[];
  /** The user has said all that is needed, and was asked to try again later. */
  let isPutOff = false;
  function putOff(reply: string): RunEnd {
    isPutOff = true;
    return unavailable(reply);
  }
  const draw = () => drawShowing(run, chat, WRITING, (options) => deck.drawFresh(wanted, options));

  async function commit(card: BlessingCard) {
    if (blessingIdea) forgetIdea(run, BLESSING_CONTEXT_MARK);
    blessingIdea = card;
    openCards = [];
    selection = wanted;
    isRedrawing = false;
    const recipe = commitPick(
      run,
      BLESSING_DECK,
      () => deck.pickRecipe(selection.role),
      (its) => deck.commit(selection, card, its),
    );
    const clips = Array(segmentsOf(selection.seconds)).fill(SEGMENT_SECONDS);
    return handOver(run, blessingIdeaContext(card, selection, recipe) + (await tooDearNote(run, clips)));
  }

  function reset(): boolean {
    try {
      deck.reset(selection.role);
      return true;
    } catch {
      return false;
    }
  }

  async function pickAlone(): Promise<RunEnd | undefined> {
    wanted.seconds ||= SEGMENT_SECONDS;
    let cards = await draw().catch(() => []);
    if (cards.length === 0 && !run.state.cancelled && reset()) cards = await draw().catch(() => []);
    return cards.length > 0 ? commit(anyOf(cards)) : unavailable("暂时无法抽取祝福创意卡，请重试。");
  }

  /** Answers nothing when a new round has begun. */
  async function offerNewRound(): Promise<RunEnd | undefined> {
    const answer = await askQuietly(
      run,
      blessingDeckExhaustedQuestion(selection.role, deck.stats(selection.role).total),
    );
    if (typeof answer !== "string") return answer;
    if (answer !== RESET_BLESSING_IDEAS)
      return unavailable("这个角色的本轮创意卡已抽完。下次可以直接选择「开启新一轮抽卡」重新抽卡。");
    return reset() ? undefined : putOff("暂时无法重置抽卡记录。请重试。");
  }

  async function chooseBlessingIdea(): Promise<RunEnd | undefined> {
    wanted = read();
    if (picksByItself(run)) return pickAlone();
    if (!run.input.askQuestion) return unavailable("请在 Kelvo 画布选择一张祝福创意卡后开始制作。");
    if (!wanted.seconds) {
      const answer = await askQuietly(run, lengthQuestion());
      if (typeof answer !== "string") return answer;
      wanted = read();
      if (!wanted.seconds) return unavailable("请选择 15 秒、30 秒或 45 秒。");
    }
    while (!run.state.cancelled) {
      const cards = openCards.length > 0 ? openCards : await draw().catch(() => undefined);
      if (!cards) return putOff("暂时无法保存或读取抽卡记录。请重试。");
      openCards = cards;
      const answer =
        cards.length > 0
          ? await askQuietly(run, blessingIdeaQuestion(cards, wanted.seconds))
          : await offerNewRound();
      if (typeof answer === "object") return answer;
      if (answer === undefined || answer === REDRAW_IDEAS) {
        openCards = [];
        continue;
      }
      const card = cards.find(({ title }) => title === answer);
      return card ? commit(card) : unavailable("请从本批卡片中选择一张创意。");
    }
    return { stopReason: "cancelled" };
  }

  return {
    begin: async () => (blessingIdea && !isRedrawing ? undefined : chooseBlessingIdea()),
    leads: () => blessingIdea !== undefined,
    screen({ tool, args }) {
      const refusal = blessingVideoToolError(tool, args, selection);
      // A single clip is no group.
      if (tool === "generate_video" && selection.seconds === SEGMENT_SECONDS) {
        delete args.segment_group;
        delete args.segment_index;
      }
      return refusal;
    },
    stage: () => ({
      images: true,
      videos: run.state.toolCalls.some(({ tool, ok }) => ok && tool === "generate_image"),
    }),
    isHalfDone: () =>
      isPutOff || (blessingIdea !== undefined && lacksClips(run, selection.seconds / SEGMENT_SECONDS)),
    save: () => ({
      blessingIdea,
      openCards,
      blessingSeconds: (blessingIdea ? selection : wanted).seconds,
      redrawSeconds: isRedrawing ? wanted.seconds : 0,
    }),
  };
}
