import { join } from "node:path";
import { asksForCards } from "../../common/film-sentences";
import { beginsWithCards, isBlessingVideoSkill } from "../../common/skill-groups";
import { asNumber } from "../../common/values";
import { type FilmFlow, filmOf } from "../agent/run/earlier-films";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { blessingFlow, wantsOtherLength } from "./blessing/flow";
import { onFilm } from "./film";
import { createGrowthIdeaDeck } from "./growth/deck";
import { growthFlow } from "./growth/flow";
import { ideaChat } from "./hosting";

export interface IdeaOptions {
  /** Without a folder the decks remember only while the program runs. */
  userData?: string;
  /** Asked first to write cards; empty: the run's own model. */
  ideaModel?: string;
  log(line: string): void;
}

/** Blessing and growth videos begin with four idea cards, of which the user picks one. All runs share the two decks. */
export function createIdeaFlows({ userData = "", ideaModel, log }: IdeaOptions): FilmFlow {
  const fileOf = (name: string) => userData && join(userData, name);
  const blessings = createBlessingIdeaDeck({ stateFile: fileOf("blessing-ideas.json"), log });
  const growth = createGrowthIdeaDeck({ stateFile: fileOf("growth-ideas.json"), log });
  return (run, meant) => {
    if (!beginsWithCards(run.skillId)) return undefined;
    const isBlessing = isBlessingVideoSkill(run.skillId);
    const chat = ideaChat(run, ideaModel);
    const { film, wants, unheardOrder, form, wantsCards } = meant;
    const isTalk = wants === "other";
    // Said again in other words, the order stands as it was.
    if (unheardOrder && !film) run.userGoal = `${unheardOrder}\n${run.input.message}`;
    const kept = film ?? run.input.resume ?? undefined;
    // Who was stopped at other cards still wants them, until they wish for something else.
    const isWish = film && wants === "change";
    const isOpen = kept?.growthRedraw === true || asNumber(kept?.redrawSeconds) > 0;
    const { message } = run.input;
    const isOtherLength = isBlessing && film && !isTalk && wantsOtherLength(run, film, form);
    const wantsAnother = isOtherLength || (isWish ? wantsCards || asksForCards(message) : isOpen);
    // Who goes on, or wants another form, finds the cards that were open; who asks for others has seen them.
    const wantsOthers = wantsAnother || (!form && film && !filmOf(film)?.title);
    const before = kept && isWish && wantsOthers ? { ...kept, openCards: [] } : kept;
    const flow = isBlessing
      ? blessingFlow(run, blessings, chat, before, wantsAnother, form)
      : growthFlow(run, growth, chat, before, wantsAnother, isTalk ? "" : form);
    // The form of a blessing's clips holds for its making; what is changed in them later is the user's to say.
    return onFilm(run, flow, { film, wantsAnother: wantsAnother && !isTalk }, !isBlessing);
  };
}
