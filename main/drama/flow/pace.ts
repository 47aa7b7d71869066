import { DRAMA_START } from "../../../common/film-sentences";
import { addNote } from "../../agent/run/hosting";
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
): string {
  const isChosen = said.startsWith("一键直出") && DRAMA_START.test(said);
  const isClear = isChosen || state.wroteStoryboard || saysOnlyOneShot(said) || !run.input.askQuestion;
  if (!state.oneShotMode || isClear) return "";
  state.oneShotMode = false;
  return said;
}

export async function settleOneShot({ run, guard }: Production, held: string, question = "") {
  if (!held) return;
  guard.state.oneShotMode = await wantsAllAtOnce(run, held, question);
  // Its skill would have the model ask nothing.
  if (!guard.state.oneShotMode)
    addNote(run, "用户说了「一键直出」，但要先看过才往下做：大纲、分镜和图片照常请用户确认。");
}
