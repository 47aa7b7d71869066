import { questionCard } from "../../agent/run/hosting";
import { askUserQuestion } from "../../agent/run/questions";
import type { RunEnd } from "../../agent/run/state";
import type { RequestedCall } from "../../agent/types";
import { wishesIn } from "../../agent/unattended";
import type { ToolArgs } from "../../base/tools/record";
import { plannedSpan } from "../clips/picture-checks";
import { answerText } from "../guard/answers";
import { clipNumberOf } from "../pictures";
import { isDialogueExcerpt } from "../storyboard/audit";
import { durationFrom, FILM_SECONDS, impossibleLength, possibleLength } from "../storyboard/lengths";
import { readShots } from "../storyboard/shots";
import { isStoryboardTable, type Table, tableOf } from "../storyboard/table";
import { positive } from "../text";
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
  const answer = await askUserQuestion(run, card);
  if (answer === null) return { stopReason: "question_timeout" };
  guard.hear(answerText(answer), card);
  return undefined;
}

/** How long the film is to be; undefined when nothing tells, and 0 when the model has to choose among several times. */
export function wantedLength({ run, guard }: Production): number | undefined {
  const { filmSeconds, stageChoices } = guard.state;
  const choices = stageChoices.filter(({ stage }) => stage === 1 || stage === 2);
  const texts = [
    run.userGoal,
    wishesIn(run.input.extraSystemRules),
    ...choices.map(({ summary }) => summary),
  ];
  return filmSeconds.length > 1 ? 0 : filmSeconds[0] || texts.map(durationFrom).find(Boolean);
}

export const secondsOf = (table: Table | null, isDuanju: boolean) =>
  (table && readShots(table, isDuanju)[0]?.totalSec) || 0;

/** Who changes the times of their storyboard on the canvas wants the film to last so long. */
export function takeLength({ guard, namesLength }: Production, before: Table | null) {
  const { state, isDuanju } = guard;
  const seconds = secondsOf(state.storyboardTableSnapshot, isDuanju);
  if (!before || seconds === 0 || seconds === secondsOf(before, isDuanju)) return;
  // What was said about it came after that.
  state.filmSeconds = [...(namesLength ? state.filmSeconds : []), seconds];
}

/** A clip without a length would get that of any other video node. */
function withoutLength(production: Production, args: ToolArgs): string {
  if (args.audited || positive(args.seconds)) return "";
  const { storyboardTableSnapshot: table } = production.guard.state;
  const planned = table ? plannedSpan(table, clipNumberOf(args))?.seconds : wantedLength(production);
  return planned ? `拦截（分段时长）：这一段应长 ${planned}s，请给 generate_video 写上 seconds。` : "";
}

/**
 * Why this is not the film that was ordered, or not the clip that its storyboard has: models like to leave out lengths
 * and last rows.
 */
export function wrongLength(production: Production, { tool, args }: RequestedCall): string {
  const { isDuanju, isRefRec, state } = production.guard;
  // The shots of a source last as long as they do.
  if (isRefRec) return "";
  if (tool === "generate_video" && !production.isChange) return withoutLength(production, args);
  const isWhole =
    (tool === "canvas_write_table" && isStoryboardTable(args)) ||
    (tool === "audit_dialogue" && isDuanju && !isDialogueExcerpt(args));
  if (production.isChange || !isWhole) return "";
  const shots = readShots(tableOf(args), isDuanju);
  const seconds = shots[0]?.totalSec;
  const ordered = state.filmSeconds;
  // Tables round their times.
  const fits = ordered.some((length) => Math.abs(length - seconds) < 1);
  if (ordered.length === 0 || fits || shots.every(({ shotSec }) => shotSec === 0)) return "";
  // Of a storyboard that is there a shot may have been unwanted: then the model has only to say so.
  const isChanged = state.storyboardTableSnapshot !== null;
  if (isChanged && production.refusedSeconds === seconds) {
    state.filmSeconds.push(seconds);
    return "";
  }
  production.refusedSeconds = seconds;
  const isMeant = isChanged ? "用户要改的就是这个时长时，原样再提交一次。" : "";
  return `拦截（时长）：这张分镜表一共 ${seconds}s，约定的成片是 ${ordered.join("s 或 ")}s。请补齐缺少的镜头或调整各镜时长，再提交完整的分镜表。${isMeant}`;
}
