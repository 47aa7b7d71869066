import { join } from "node:path";
import { isBlessingVideoSkill, isGrowthVideoSkill } from "../../common/skill-groups";
import { asText } from "../../common/values";
import type { Run, RunFlow } from "../agent/run/state";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { blessingFlow } from "./blessing/flow";
import { begunFilm, createFollowUps, goingOn } from "./follow-up";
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
export function createIdeaFlows({ userData = "", ideaModel, log }: IdeaOptions) {
  const fileOf = (name: string) => userData && join(userData, name);
  const blessings = createBlessingIdeaDeck({ stateFile: fileOf("blessing-ideas.json"), log });
  const growth = createGrowthIdeaDeck({ stateFile: fileOf("growth-ideas.json"), log });
  const followUps = createFollowUps();
  return (run: Run): RunFlow | undefined => {
    const film = begunFilm(run);
    if (film && !run.skillId) {
      run.skillId = asText(film.skillId);
      run.skillPrompt = run.services.skills?.resolve(run.skillId) ?? "";
    }
    const isBlessing = isBlessingVideoSkill(run.skillId);
    if (!isBlessing && !isGrowthVideoSkill(run.skillId)) return undefined;
    const chat = ideaChat(run, ideaModel);
    const kept = film ?? run.input.resume ?? undefined;
    const flow = isBlessing ? blessingFlow(run, blessings, chat, kept) : growthFlow(run, growth, chat, kept);
    if (film) return followUps.watching(run, goingOn(run, flow, film));
    // A blessing's clips have a length that only its own run knows.
    if (followUps.isMeant(run)) return followUps.flow(run, isBlessing ? {} : flow);
    return followUps.watching(run, flow);
  };
}
