import type { ScheduledTask } from "../../common/records/schedules";
import { trimmedText } from "../../common/values";
import type { createScheduleStore } from "./store";

export type TaskList = ReturnType<typeof createTaskList>;

/** The tasks and their past runs, as they are stored. */
export function createTaskList(store: ReturnType<typeof createScheduleStore>) {
  const { file, runs } = store.read();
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
    saveRuns: () => store.saveRuns(runs),
  };
}
