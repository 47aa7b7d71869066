/*
 * Shows the runs of one task in a dialog that stays up to date while it is open. openRuns puts up
 * a reading hint, then its inner show fetches the runs and replaces the whole list, and does so
 * again whenever the schedules report a change. Each run becomes one list item through runMarkup,
 * which joins the trigger, the duration and the cost into a line of facts. A button in an item
 * closes the dialog and opens the project of that run.
 */
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { hundredths } from "../../common/values";
import { escapeHtml, modalTitle } from "../shell/markup";
import type { ScheduleDialog } from "./editor";
import { statusBadge, timeText } from "./tasks";

const TRIGGERS: Record<string, string> = {
  manual: "手动执行",
  misfire: "补做",
  retry: "重试",
  schedule: "到点执行",
};

/**
 * Rounds to whole seconds before splitting, so the seconds part stays below 60: 59,600 ms becomes
 * 60 and reads "1 分 0 秒".
 */
function duration(ms: number): string {
  const seconds = Math.round(ms / 1000);
  return seconds < 60 ? `${seconds} 秒` : `${Math.floor(seconds / 60)} 分 ${seconds % 60} 秒`;
}

/** The task's limit is only about what the run buys; the account also pays for the agent's answers. */
function costText({ credits, modelCredits }: ScheduleRun): string {
  const all = hundredths(credits + modelCredits);
  if (all === 0) return "";
  // The share in brackets is already contained in the total before it.
  return modelCredits > 0 ? `${all} 积分（其中对话 ${modelCredits}）` : `${all} 积分`;
}

export const runMarkup = (run: ScheduleRun, canOpen: boolean) => {
  const { runId, status, trigger, startedAt, elapsedMs, reply, error, workspace, undelivered = [] } = run;
  // Without a runId, the trigger, duration and cost are left out altogether. Empty facts, such as
  // the duration of a run still going on, are filtered out before joining.
  const facts = runId
    ? [TRIGGERS[trigger], status === "running" ? "" : duration(elapsedMs), costText(run)]
    : ["没有执行"];
  // An error takes the place of the reply; undelivered lines follow in either case.
  const text = [error || reply, ...undelivered].filter(Boolean).join("\n");
  return `<li class="schedule-run">${statusBadge(status)}<div>
    <p><strong>${escapeHtml(timeText(startedAt))}</strong> <span>${escapeHtml(facts.filter(Boolean).join(" · "))}</span></p>
    ${text ? `<p class="schedule-run-text">${escapeHtml(text)}</p>` : ""}</div>
    ${canOpen ? `<button class="button small" type="button" data-open-project="${escapeHtml(workspace)}">打开项目</button>` : ""}</li>`;
};

/** As many as the program keeps. */
const MOST_RUNS = 200;
/** Whoever reads so far looks for what is not there any more. */
const LONG = 20;

/** What became of a task's runs, newest first. */
export async function openRuns({ shell, schedules, task }: ScheduleDialog & { task: ScheduledTask }) {
  const dialog = shell.openModal(
    `${modalTitle(`执行记录 · ${task.name}`, "history")}<ul class="schedule-runs" role="status"><li class="field-hint">正在读取…</li></ul>`,
    { wide: true },
  );
  if (!dialog) return;
  const list = dialog.querySelector("ul")!;
  async function show() {
    // A rejected call becomes undefined and so ends in the same error line as a refused one.
    const answer = await schedules.runs({ id: task.id, limit: MOST_RUNS }).catch(() => undefined);
    if (!answer?.ok) list.innerHTML = `<li class="field-error">执行记录没有读到，请重试</li>`;
    else if (answer.data.length === 0)
      list.innerHTML = `<li class="field-hint">${task.lastRunAt ? "更早的执行记录已不再保留" : "还没有执行过"}</li>`;
    else {
      // Read anew for each drawing, so a button appears only where the run's workspace is among
      // the projects at that moment.
      const projects = new Set(shell.state.projects.map(({ name }) => name));
      const runs = answer.data.map((run) => runMarkup(run, projects.has(run.workspace)));
      const end = `<li class="field-hint">所有任务一共保留最近 ${MOST_RUNS} 次记录</li>`;
      list.innerHTML = [...runs, runs.length >= LONG ? end : ""].join("");
    }
  }
  // Whoever waits for a run sees its end.
  const stop = schedules.onChanged(() => (list.isConnected ? void show() : stop()));
  // The subscription already exists here, so a change during this first read draws the list again.
  // It ends itself on the first change after the list has left the document.
  await show();
  // Bound to the list and not to the buttons, because show replaces those each time.
  list.addEventListener("click", (event) => {
    const name = (event.target as Element).closest<HTMLElement>("[data-open-project]")?.dataset.openProject;
    if (!name) return;
    shell.closeModal();
    shell.openWorkspace(name);
  });
}
