import { join } from "node:path";
import type { ScheduledChat } from "../../common/channels/schedules";
import type { Page } from "../../host";
import { createMirrorFile } from "../stores/mirror-file";

export interface ReportsOptions {
  userData: string;
  send(page: Page, report: ScheduledChat): void;
  /** Whether the project still is there. */
  isKnown(project: string): Promise<boolean>;
  log(line: string): void;
}

/**
 * What runs have to say in their projects' conversations. One page writes it down, since two would make two versions
 * of the project; while there is none it waits on the disk.
 */
export function createReports({ userData, send, isKnown, log }: ReportsOptions) {
  const file = createMirrorFile(join(userData, "schedule-reports.json"), (reason) =>
    log(`[schedule] schedule-reports.json 写入失败：${reason}`),
  );
  const stored = file.read()?.reports;
  let waiting: ScheduledChat[] = Array.isArray(stored) ? stored : [];
  const pages: Page[] = [];

  function deliver() {
    const page = pages.findLast(({ gone }) => !gone);
    if (!page || waiting.length === 0) return;
    const reports = waiting;
    waiting = [];
    for (const report of reports) send(page, report);
    file.save({ reports: waiting });
  }

  return {
    async add(report: ScheduledChat) {
      if (!(await isKnown(report.workspace))) return;
      waiting.push(report);
      file.save({ reports: waiting });
      deliver();
    },
    /** A page that can write into conversations. */
    hear(page: Page) {
      if (!pages.includes(page)) {
        pages.push(page);
        page.onGone(() => void pages.splice(pages.indexOf(page), 1));
      }
      deliver();
    },
    /** What waits follows its project to its new name. */
    projectMoved(from: string, to: string) {
      waiting = waiting.filter(({ workspace }) => to || workspace !== from);
      for (const report of waiting) if (report.workspace === from) report.workspace = to;
      file.save({ reports: waiting });
    },
  };
}
