import { join } from "node:path";
import { isBlessingVideoSkill, isGrowthVideoSkill } from "../../common/skill-groups";
import type { Run, RunFlow } from "../agent/run/state";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { blessingFlow } from "./blessing/flow";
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
  return (run: Run): RunFlow | undefined => {
    if (isBlessingVideoSkill(run.skillId)) return blessingFlow(run, blessings, ideaChat(run, ideaModel));
    return isGrowthVideoSkill(run.skillId) ? growthFlow(run, growth, ideaChat(run, ideaModel)) : undefined;
  };
}
