/*
 * Reads and writes the scheduler's state as two JSON files, one for tasks and settings, one for
 * runs. Webhook secrets are opened on reading and sealed on saving, so the rest of the program
 * works with the opened form. Stored values are checked on the way in, with defaults for missing
 * settings.
 */
import { join } from "node:path";
import type { ScheduledTask, ScheduleRun, ScheduleSettings } from "../../common/records/schedules";
import { fieldsOf, recordsOf } from "../../common/values";
import type { SecretStore } from "../base/secret-store";
import { createMirrorFile } from "../stores/mirror-file";
import { storedTask } from "./tasks";

export interface ScheduleFile {
  globalPaused: boolean;
  settings: ScheduleSettings;
  tasks: ScheduledTask[];
}

/**
 * A field that is missing or null falls back to `old`, then to the default. Only an explicit
 * `false` turns the tray off, and only `true` turns autostart on.
 */
export function readSettings(stored: unknown, old?: ScheduleSettings): ScheduleSettings {
  const given = fieldsOf(stored);
  // A given 0 is kept. 25000 is cut to 10000, -3 becomes 0 and "abc" gives 10.
  const credits = Number(given.defaultMaxCredits ?? old?.defaultMaxCredits ?? 10);
  return {
    trayKeepAlive: (given.trayKeepAlive ?? old?.trayKeepAlive) !== false,
    autoStart: (given.autoStart ?? old?.autoStart) === true,
    defaultMaxCredits: Number.isFinite(credits) ? Math.min(10_000, Math.max(0, credits)) : 10,
  };
}

/** `schedules.json` and `schedule-runs.json`; secrets are sealed on the disk. */
export function createScheduleStore({
  userData,
  secrets,
  log,
}: {
  userData: string;
  secrets: Pick<SecretStore, "seal" | "open">;
  log(line: string): void;
}) {
  const file = (name: string) =>
    createMirrorFile(join(userData, name), (message) => log(`[schedule] ${name} 写入失败：${message}`));
  const tasksFile = file("schedules.json");
  const runsFile = file("schedule-runs.json");
  const withSecret = (task: ScheduledTask, change: (secret: string) => string): ScheduledTask => ({
    ...task,
    notify: { ...task.notify, webhookSecret: change(task.notify?.webhookSecret ?? "") },
  });
  // What cannot be opened now may open again when the keychain does.
  const open = (secret: string) => secrets.open(secret) || secret;

  return {
    read(): { file: ScheduleFile; runs: ScheduleRun[] } {
      const found = tasksFile.read();
      // Settings come first, because `storedTask` needs their credit default. Records without an
      // id or a schedule are dropped below.
      const settings = readSettings(found?.settings);
      return {
        file: {
          globalPaused: found?.globalPaused === true,
          settings,
          tasks: recordsOf(found?.tasks)
            .filter((task) => task.id && task.schedule)
            .map((task) => withSecret(storedTask(task, settings.defaultMaxCredits), open)),
        },
        runs: recordsOf(runsFile.read()?.runs) as unknown as ScheduleRun[],
      };
    },
    // Seals copies, so the tasks in memory keep their opened secrets.
    saveTasks: (data: ScheduleFile) =>
      tasksFile.save({ ...data, tasks: data.tasks.map((task) => withSecret(task, secrets.seal)) }),
    saveRuns: (runs: ScheduleRun[]) => runsFile.save({ runs }),
    flush() {
      tasksFile.flush();
      runsFile.flush();
    },
  };
}
