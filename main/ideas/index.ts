import { join } from "node:path";
import { isBlessingVideoSkill, isGrowthVideoSkill } from "../../common/skill-groups";
import type { FilmFlow } from "../agent/run/earlier-films";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { blessingFlow } from "./blessing/flow";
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
  return (run, { film }) => {
    const isBlessing = isBlessingVideoSkill(run.skillId);
    if (!isBlessing && !isGrowthVideoSkill(run.skillId)) return undefined;
    const chat = ideaChat(run, ideaModel);
    const kept = film ?? run.input.resume ?? undefined;
    const flow = isBlessing ? blessingFlow(run, blessings, chat, kept) : growthFlow(run, growth, chat, kept);
    // The form of a blessing's clips holds for its making; what is changed in them later is the user's to say.
    return onFilm(run, flow, film, !isBlessing);
  };
}
