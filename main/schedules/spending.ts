import { isDeepStrictEqual } from "node:util";
import type { ScheduledTask } from "../../common/records/schedules";
import { mostRunsADay, runsAWeek } from "./times";

/** What one run may buy by itself: other tasks buy nothing, or ask for each purchase. */
export const spends = ({ confirmPolicy, maxCredits }: ScheduledTask) =>
  confirmPolicy === "auto-budget" ? maxCredits : 0;
export const runsADay = ({ schedule }: ScheduledTask) => mostRunsADay(schedule, Date.now());

const spentADay = (task: ScheduledTask) => spends(task) * runsADay(task);
const spentAWeek = (task: ScheduledTask) => spends(task) * runsAWeek(task.schedule, Date.now());

const workOf = ({ prompt, skillId, attachments, pipeline, workspaceRoot }: ScheduledTask) => ({
  prompt,
  skillId,
  attachments,
  pipeline,
  workspaceRoot,
});

/** On no further platform, and publicly only as it did before. */
function postsNoMore({ autoPublish: now }: ScheduledTask, { autoPublish: before }: ScheduledTask): boolean {
  const platforms = now.enabled ? now.platforms : [];
  const isPublic = platforms.length > 0 && now.submitMode === "direct";
  return (
    platforms.every((id) => before.enabled && before.platforms.includes(id)) &&
    (!isPublic || isDeepStrictEqual({ ...now, platforms }, { ...before, platforms }))
  );
}

/** It has another name or time, and else does what it did, for no more. The weeks that are counted begin on any day. */
export const doesNoMore = (task: ScheduledTask, old: ScheduledTask): boolean =>
  isDeepStrictEqual(workOf(task), workOf(old)) &&
  postsNoMore(task, old) &&
  spentADay(task) <= spentADay(old) &&
  spentAWeek(task) <= spentAWeek(old) * 1.05;
