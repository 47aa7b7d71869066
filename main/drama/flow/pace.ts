import { DRAMA_START } from "../../../common/film-sentences";
import { addNote } from "../../agent/run/hosting";
import { wantsAllAtOnce } from "../../agent/run/reading";
import { saysOnlyOneShot } from "../../agent/run/stage-gate";
import type { Production } from "./production";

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

export const readPace = ({ run }: Production, unclear: string, question?: string) =>
  unclear ? wantsAllAtOnce(run, unclear, question) : true;

export async function settleOneShot({ run, guard }: Production, pace: boolean | Promise<boolean>) {
  if (await pace) return;
  guard.state.oneShotMode = false;
  // Its skill would have the model ask nothing.
  addNote(run, "用户说了「一键直出」，但要先看过才往下做：大纲、分镜和图片照常请用户确认。");
}
