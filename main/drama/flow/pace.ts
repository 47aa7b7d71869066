import { DRAMA_START } from "../../../common/film-sentences";
import type { QuestionCard } from "../../../common/records/agent";
import { addNote } from "../../agent/run/hosting";
import { wantsAllAtOnce } from "../../agent/run/reading";
import { saysOnlyOneShot } from "../../agent/run/stage-gate";
import { widenLimits } from "../../agent/run/tool-step";
import { isStepByStep, type Production } from "./production";

/** Whether the user wants all without being asked. Only what must be read costs a short call. */

/**
 * 分镜没问题的话，一键直出 wants to see the storyboard: what stands beside the words is for a model to read. Answers what is
 * to be read.
 */
export function unclearPace(
  { run, guard: { state } }: Pick<Production, "run" | "guard">,
  said: string,
): string {
  const isChosen = said.startsWith("一键直出") && DRAMA_START.test(said);
  const isClear = isChosen || state.wroteStoryboard || saysOnlyOneShot(said) || !run.input.askQuestion;
  return state.oneShotMode && !isClear ? said : "";
}

export const readPace = async ({ run }: Production, said: string, question?: string) =>
  said ? wantsAllAtOnce(run, said, question) : undefined;

/** Without an answer it stays as it is: who has said 一键直出 means it. */
export async function settlePace(production: Production, pace: Promise<boolean | undefined>) {
  const { run, guard } = production;
  const wantsAll = await pace;
  if (wantsAll) takeAll(production);
  if (wantsAll !== false || !guard.state.oneShotMode) return;
  guard.state.oneShotMode = false;
  // Its skill would have the model ask nothing.
  addNote(run, "用户说了「一键直出」，但要先看过才往下做：大纲、分镜和图片照常请用户确认。");
}

/** Said in other words, which the skills do not know. */
export function takeAll({ run, guard: { state, isDuanju } }: Production) {
  if (state.oneShotMode || state.autoStagePipeline) return;
  state.oneShotMode = true;
  widenLimits(run, true);
  if (isDuanju) addNote(run, "用户要的就是「一键直出」：一次做完，中途不再提问。");
}

/** What an answer in the user's own words says of it. */
export function hearPace(production: Production, said: string, { question, slider }: QuestionCard) {
  const { run, guard } = production;
  // Elsewhere it only takes away the pauses: their stages have questions that they need.
  const mayMatter =
    guard.active && !guard.state.oneShotMode && !slider && (guard.isDuanju || isStepByStep(run));
  const unclear = mayMatter ? said : unclearPace(production, said);
  return settlePace(production, readPace(production, unclear, question));
}
