import { SKILL_ROLES } from "../../../common/skill-groups";
import { asNumber, isRecord } from "../../../common/values";
import { lacksClips } from "../../agent/run/earlier-films";
import type { Checkpoint, Run, RunEnd, RunFlow } from "../../agent/run/state";
import { anyOf } from "../chance";
import {
  askQuietly,
  commitPick,
  drawShowing,
  handOver,
  picksByItself,
  REDRAW_IDEAS,
  unavailable,
} from "../hosting";
import type { IdeaChat } from "../writer";
import { BLESSING_DECK, type BlessingDeck, type BlessingSelection } from "./deck";
import { blessingVideoToolError } from "./gate";
import { type BlessingCard, SEGMENT_SECONDS } from "./library";
import {
  blessingDeckExhaustedQuestion,
  blessingIdeaContext,
  blessingIdeaQuestion,
  lengthQuestion,
  RESET_BLESSING_IDEAS,
} from "./messages";

const WRITING: [string, string] = ["blessing-ideas", "正在现写祝福创意和台词，并检查字数与合规……"];

/** The one length that the request names, unless an answer has named one since. */
function readBlessingVideoSelection(
  skillId: string,
  message: string,
  answers: unknown[] = [],
): BlessingSelection {
  const named = new Set(message.match(/(?<!\d)(?:15|30|45)(?=\s*(?:秒|s(?!\w)))/gi));
  const answered = answers
    .map((answer) => /^(15|30|45)\s*秒$/.exec(String(answer).trim())?.[1])
    .findLast(Boolean);
  return {
    role: SKILL_ROLES[skillId] ?? "",
    seconds: Number(answered ?? (named.size === 1 ? [...named][0] : 0)),
  };
}

/** The user picks a card before the model plans anything; from then on the gate holds the clips to their form. */
export function blessingFlow(run: Run, deck: BlessingDeck, chat: IdeaChat, resume?: Checkpoint): RunFlow {
  const { message } = run.input;
  const read = () =>
    readBlessingVideoSelection(
      run.skillId,
      message,
      run.state.questions.map(({ answer }) => answer),
    );
  let blessingIdea = isRecord(resume?.blessingIdea)
    ? (resume.blessingIdea as unknown as BlessingCard)
    : undefined;
  let selection = { ...read(), ...(blessingIdea && { seconds: asNumber(resume?.blessingSeconds) }) };
  const draw = () => drawShowing(run, chat, WRITING, (options) => deck.drawFresh(selection, options));

  function commit(card: BlessingCard) {
    blessingIdea = card;
    const recipe = commitPick(
      run,
      BLESSING_DECK,
      () => deck.pickRecipe(selection.role),
      (its) => deck.commit(selection, card, its),
    );
    return handOver(run, blessingIdeaContext(card, selection, recipe));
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
    selection.seconds ||= SEGMENT_SECONDS;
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
    return reset() ? undefined : unavailable("暂时无法重置抽卡记录。请重试。");
  }

  async function chooseBlessingIdea(): Promise<RunEnd | undefined> {
    selection = read();
    if (picksByItself(run)) return pickAlone();
    if (!run.input.askQuestion) return unavailable("请在 Kelvo 画布选择一张祝福创意卡后开始制作。");
    if (!selection.seconds) {
      const answer = await askQuietly(run, lengthQuestion());
      if (typeof answer !== "string") return answer;
      selection = read();
      if (!selection.seconds) return unavailable("请选择 15 秒、30 秒或 45 秒。");
    }
    while (!run.state.cancelled) {
      const cards = await draw().catch(() => undefined);
      if (!cards) return unavailable("暂时无法保存或读取抽卡记录。请重试。");
      const answer =
        cards.length > 0
          ? await askQuietly(run, blessingIdeaQuestion(cards, selection.seconds))
          : await offerNewRound();
      if (typeof answer === "object") return answer;
      if (answer === undefined || answer === REDRAW_IDEAS) continue;
      const card = cards.find(({ title }) => title === answer);
      return card ? commit(card) : unavailable("请从本批卡片中选择一张创意。");
    }
    return { stopReason: "cancelled" };
  }

  return {
    begin: async () => (blessingIdea ? undefined : chooseBlessingIdea()),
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
    isHalfDone: () => blessingIdea !== undefined && lacksClips(run, selection.seconds / SEGMENT_SECONDS),
    save: () => ({ blessingIdea, blessingSeconds: selection.seconds }),
  };
}
