import { questionCard } from "../../agent/run/hosting";
import { askUserQuestion } from "../../agent/run/questions";
import type { RunEnd } from "../../agent/run/state";
import { FILM_SECONDS, impossibleLength, possibleLength } from "../storyboard/draft";
import type { Production } from "./production";

/** Whoever wants a length that a drama cannot have learns of it before anything is bought for another one. */
export async function settleLength({ run, guard }: Production): Promise<RunEnd | undefined> {
  const wanted = guard.isDuanju && !guard.state.wroteStoryboard ? impossibleLength(run.userGoal) : 0;
  const isSettled = run.state.questions.some(({ slider, answer }) => slider && answer !== null);
  if (!wanted || isSettled || !run.input.askQuestion) return undefined;
  const { min, max } = FILM_SECONDS;
  const presets = [15, 30, 45, 60, 90].map((value) => ({ label: `${value}秒`, value }));
  const card = {
    ...questionCard("成片时长", `短剧可以做 ${min}–${max} 秒，做不了 ${wanted} 秒。这部做多长？`, []),
    slider: { min, max, value: possibleLength(wanted), unit: "秒", step: 1, presets },
  };
  return (await askUserQuestion(run, card)) === null ? { stopReason: "question_timeout" } : undefined;
}
