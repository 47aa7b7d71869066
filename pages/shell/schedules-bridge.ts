/*
 * Carries events about scheduled tasks from the desktop API into the shell's state and views. A
 * prepare event registers a project the shell does not know yet, a sync event appends a run's
 * report to its chat, and a drop event removes the project unless the user has taken it up. The
 * chat sessions in shell.state are the shared ground: addReport writes the entries that
 * dropProject later inspects. Where window.kelvoDesktop is absent, initSchedulesBridge does
 * nothing.
 */
import type { ScheduledChat } from "../../common/channels/schedules";
import type { ScheduleSnapshot } from "../../common/records/schedules";
import { canvas } from "./reach";
import type { Shell } from "./shell";

declare module "./shell" {
  interface Shell {
    initSchedulesBridge(): void;
  }
}

const triggers: Record<string, string> = { manual: "手动触发", misfire: "补跑执行", retry: "失败重试" };

/**
 * Opens the user entry that addReport writes, and dropProject recognises such entries by it. Both
 * must share this text, or a task's own prompt would count as written by the user.
 */
const HEADING = "[定时任务「";

/** What scheduled tasks and agents at work in the main process ask of the page. */
export function installSchedulesBridge(shell: Shell): void {
  function paintBadge(snapshot: ScheduleSnapshot | undefined): void {
    const badge = document.getElementById("schedulesBadge");
    const count = snapshot?.enabledCount ?? 0;
    if (!badge) return;
    badge.hidden = count === 0;
    badge.textContent = String(count);
    badge.title = `${count} 个已启用的定时任务`;
  }

  function prepareProject(rawName: string | undefined, isNew = false): void {
    const name = String(rawName ?? "").trim();
    // The name may have been that of a project which was deleted or renamed here.
    if (name && isNew) canvas()?.projectMade(name);
    if (name && !shell.projectByName(name)) shell.registerProject(name);
  }

  /** Whoever has opened it, or written there, keeps it; reports of failed tries alone do not. */
  function dropProject(name: string): void {
    const entries = shell.state.chatSessions[name] ?? [];
    const isWritten = entries.some(
      (one) => "role" in one && one.role === "user" && !String(one.content).startsWith(HEADING),
    );
    const isUsed = canvas()?.getProjectName() === name || isWritten;
    if (isUsed) return;
    shell.deleteProjects([shell.projectByName(name)]);
    shell.render();
  }

  function addReport(report: ScheduledChat): void {
    const name = shell.touchProject(report.workspace);
    if (!name) return;
    const { taskName = "定时任务", trigger = "", prompt = "", reply, error, status, elapsedMs = 0 } = report;
    const session = (shell.state.chatSessions[name] ??= []);
    if (prompt.trim()) {
      // Task 日报 with trigger misfire gives [定时任务「日报」· 补跑执行]; a trigger outside the table reads
      // 定时触发.
      const heading = `${HEADING}${taskName}」· ${triggers[trigger] ?? "定时触发"}]`;
      session.push({ role: "user", content: `${heading}\n${prompt}` });
    }
    // The first non-empty of reply and error is the text, and after them the status decides, so an
    // empty reply still yields a sentence. 61500 ms shows as 62s.
    session.push({
      role: "assistant",
      content:
        reply || (error ? `执行失败：${error}` : status === "cancelled" ? "任务已取消。" : "任务已完成。"),
      failed: status === "failed",
      meta: `定时任务 · 耗时 ${Math.round(elapsedMs / 1000)}s`,
    });
    if (shell.shownProjectName() === name) shell.renderChatSession(name);
    shell.renderRecentProjects();
    void shell.persistChatSessionSave(name, "schedule");
  }

  function initSchedulesBridge(): void {
    const schedules = window.kelvoDesktop?.schedules;
    if (!schedules) return;
    // Handlers are attached before the list is asked for, since asking releases what was waiting.
    schedules.onChanged(paintBadge);
    schedules.onProjectPrepare(({ workspace, isNew }) => prepareProject(workspace, isNew));
    schedules.onProjectDropped(({ workspace }) => dropProject(workspace));
    schedules.onProjectSync(addReport);
    schedules.onOpenTarget(({ workspace, route }) => {
      if (workspace) shell.openWorkspace(workspace);
      else if (route) shell.navigate(route);
    });
    // Who has asked also hears what waited for a page, and needs the canvas to keep it.
    const ask = () =>
      schedules
        .list()
        .then((answer) => paintBadge(answer.data))
        .catch(() => {});
    if (document.readyState === "complete") void ask();
    else document.addEventListener("DOMContentLoaded", ask, { once: true });
  }

  Object.assign(shell, { initSchedulesBridge });
}
