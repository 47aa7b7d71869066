import { DRAMA_START } from "../../../common/film-sentences";
import { wantsAllAtOnce } from "../../agent/run/reading";
import { saysOnlyOneShot } from "../../agent/run/stage-gate";
import type { Production } from "./production";

/**
 * 分镜没问题的话，一键直出 wants to see the storyboard. Until a model has read what stands beside the words, the film
 * stops at its stages. Answers what is to be read.
 */
export function holdOneShot(
  { run, guard: { state } }: Pick<Production, "run" | "guard">,
  said: string,
  isOrder = false,
): string {
  const isChosen = said.startsWith("一键直出") && DRAMA_START.test(said);
  const hasSeen = state.wroteStoryboard && !isOrder;
  const isClear = isChosen || hasSeen || saysOnlyOneShot(said) || !run.input.askQuestion;
  if (!state.oneShotMode || isClear) return "";
  state.oneShotMode = false;
  return said;
}

export async function settleOneShot({ run, guard }: Production, held: string, question = "") {
  if (held) guard.state.oneShotMode = await wantsAllAtOnce(run, held, question);
}
