import type { ScheduledTask } from "../../common/records/schedules";
import { trimmedText } from "../../common/values";
import type { createScheduleStore } from "./store";

export type TaskList = ReturnType<typeof createTaskList>;

/** The tasks and their past runs, as they are stored. */
export function createTaskList(store: ReturnType<typeof createScheduleStore>) {
  const { file, runs } = store.read();
  const saveRuns = () => store.saveRuns(runs);
  return {
    file,
    /** The newest first. */
    runs,
    find: (id: unknown) => file.tasks.find((task) => task.id === trimmedText(id)),
    /** The caller saves, once for all its changes. */
    put(task: ScheduledTask) {
      file.tasks = file.tasks.map((one) => (one.id === task.id ? task : one));
    },
    save: () => store.saveTasks(file),
    saveRuns,
    forgetRetry(id: string) {
      const waiting = runs.filter(({ taskId, retry }) => taskId === id && retry);
      for (const run of waiting) delete run.retry;
      if (waiting.length > 0) saveRuns();
    },
    /** A time that passed without a run; else nobody learns why there was none. */
    noteMissed({ id: taskId, name: taskName, nextRunAt }: ScheduledTask, error: string) {
      runs.unshift({
        runId: "",
        taskId,
        taskName,
        trigger: "schedule",
        status: "failed",
        workspace: "",
        credits: 0,
        modelCredits: 0,
        elapsedMs: 0,
        reply: "",
        error,
        startedAt: nextRunAt,
        finishedAt: nextRunAt,
      });
      saveRuns();
    },
  };
}
