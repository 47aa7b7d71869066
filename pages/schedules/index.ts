/*
 * Runs the screen of scheduled tasks and hands its two entry points to the rest of the page
 * through `window`. The last snapshot from the program is the one source for the cards: `refresh`
 * fetches it and `onChanged` replaces it. Clicks are matched to a task in that snapshot and sent
 * on as requests, which repaint nothing themselves; the cards change with the next snapshot. The
 * screen also ties together the tabs for bots and knowledge, and showing it brings the tasks and
 * the bots up to date.
 */
import type { ScheduledTask, ScheduleSnapshot, TaskInput } from "../../common/records/schedules";
import { escapeHtml, icon } from "../markup";
import { wireTabs } from "../shell/account/tabs";
import { confirmRemoval } from "../shell/dialog-parts";
import { repaint } from "../shell/markup";
import { startBots } from "./bots";
import { openTaskEditor } from "./editor";
import { startKnowledge } from "./knowledge";
import { openRuns } from "./runs";
import { openScheduleSettings } from "./settings";
import { emptyMarkup, STARTERS, taskMarkup } from "./tasks";

/** A preset opens a new task with `isTemplate`, else the task that has its id. */
export type TaskPreset = TaskInput & { isTemplate?: boolean };

export interface SchedulesPage {
  show(): void;
  openTaskModal(preset?: TaskPreset): void;
}

/** The screen of scheduled tasks. Absent when the page runs without the program. */
function startSchedules(): SchedulesPage | undefined {
  const shell = window.replica;
  const { schedules, channels, knowledge, browser } = window.kelvoDesktop ?? {};
  // The screen needs all of these parts; if one is missing, no listener is attached at all.
  if (!shell || !schedules || !channels || !knowledge || !browser) return undefined;
  const element = (id: string) => document.getElementById(id)!;
  const list = element("scheduleList");
  const pause = element("schedulePause");
  let snapshot: ScheduleSnapshot | undefined;

  function paint() {
    // Before the first snapshot there is nothing to paint, and a failure message in the list
    // stays.
    if (!snapshot) return;
    const { tasks, globalPaused } = snapshot;
    element("schedulePaused").hidden = !globalPaused;
    pause.hidden = tasks.length === 0;
    pause.innerHTML = globalPaused ? `${icon("play")}恢复全部` : `${icon("pause")}暂停全部`;
    const projects = new Set(shell!.state.projects.map(({ name }) => name));
    const markup = tasks.map((task) => taskMarkup(task, globalPaused, projects));
    repaint(list, markup.join("") || emptyMarkup);
  }

  // Looks upwards from the clicked element, since a click may land on an icon inside the button.
  const actionOf = (target: Element) => target.closest<HTMLElement>("[data-schedule]")?.dataset.schedule;

  async function refresh() {
    const answer = await schedules!.list().catch(() => undefined);
    if (answer?.ok) snapshot = answer.data;
    else
      repaint(
        list,
        `<div class="empty"><strong>定时任务没有读到</strong><span>请稍后再打开这一页。</span></div>`,
      );
    // After a failed read this puts the last known tasks back in place of the message, which
    // therefore stays only if none were ever read.
    paint();
  }

  /** Shows why something was refused; answers whether it was done. */
  async function done(request: Promise<{ ok: boolean; error?: string }>, success = ""): Promise<boolean> {
    // A call that breaks is treated like a refusal without a reason and gets the general message.
    const answer = await request.catch(() => undefined);
    if (answer?.ok) {
      if (success) shell!.showToast(success);
    } else shell!.showToast(answer?.error || "操作没有完成，请重试", "alert");
    return answer?.ok === true;
  }

  function remove({ id, name, running }: ScheduledTask & { running: unknown }) {
    const stops = running ? "正在进行的执行会一起停止。" : "";
    confirmRemoval(shell!, {
      title: "删除定时任务",
      text: `<p>「<strong>${escapeHtml(name)}</strong>」删除后不再执行，无法恢复。${stops}已经生成的项目会保留。</p>`,
      action: "删除",
      run: () => done(schedules!.delete({ id }), `已删除「${name}」`),
    });
  }

  function openTaskModal(given: TaskPreset = {}) {
    // The default limit comes first so that a task's or template's own limit wins. Before the
    // first snapshot it is undefined, and the editor falls back to 10.
    const preset = { maxCredits: snapshot?.settings.defaultMaxCredits, ...given };
    openTaskEditor({
      shell: shell!,
      schedules: schedules!,
      browser: browser!,
      bots: bots.snapshot(),
      preset,
      // Goes to the first tab, where the new task is listed; `choose` also reads the tasks again.
      created: () => choose(tabs[0]),
    });
  }

  // The keys are the values of `data-schedule` on the buttons. Each action gets the task as it was
  // last painted, not as it may be by now.
  const actions: Record<string, (task: ScheduleSnapshot["tasks"][number]) => unknown> = {
    // Asks for the opposite of the painted state: a task shown as enabled is sent with false.
    toggle: ({ id, enabled }) => done(schedules.toggle({ id, enabled: !enabled })),
    run: ({ id, name }) => done(schedules.runNow({ id }), `「${name}」开始执行`),
    stop: ({ id, name }) => done(schedules.stopRun({ id }), `正在停止「${name}」`),
    edit: (task) => openTaskModal(task),
    runs: (task) => openRuns({ shell, schedules, task }),
    delete: remove,
    // The project of a run under way comes before that of the last one.
    open: ({ running, lastWorkspace }) => shell.openWorkspace(running?.workspace || lastWorkspace),
  };

  // One listener on the list serves all cards, so it keeps working when `paint` replaces them.
  list.addEventListener("click", (event) => {
    const target = event.target as Element;
    const starter = target.closest<HTMLElement>("[data-starter]")?.dataset.starter;
    // The attribute is text, so the first starter's "0" still counts as set. `isTemplate` makes
    // the editor create a task instead of changing one.
    if (starter) openTaskModal({ ...STARTERS[Number(starter)]!.preset, isTemplate: true });
    const id = target.closest<HTMLElement>("[data-task]")?.dataset.task;
    const task = snapshot?.tasks.find((one) => one.id === id);
    const action = actionOf(target);
    // Nothing happens if the task is no longer in the snapshot or the action is unknown.
    if (task && action) void actions[action]?.(task);
  });
  // Called without arguments on purpose: passed directly, `openTaskModal` would take the click
  // event for a preset.
  element("scheduleCreate").addEventListener("click", () => openTaskModal());
  element("scheduleSettings").addEventListener("click", () => openScheduleSettings({ shell, schedules }));
  pause.addEventListener("click", () => {
    void done(schedules.setGlobalPaused({ paused: !snapshot?.globalPaused }));
  });
  schedules.onChanged((next) => {
    // Kept even while the page is hidden, so the editor's default limit stays current; only the
    // painting is saved.
    snapshot = next;
    if (!element("schedulesPage").hidden) paint();
  });

  // `openTaskModal` and `choose` use `bots`, `tabs`, `mark` and `refreshKnowledge`, which exist
  // only from here on. They must not be called earlier during the start.
  const bots = startBots(shell, channels, element("scheduleChannels"));
  const refreshKnowledge = startKnowledge(shell, knowledge, element("scheduleKnowledge"));
  const tabs = [...element("scheduleTabs").querySelectorAll<HTMLElement>("[role='tab']")];
  const mark = wireTabs(element("scheduleTabs"), choose);
  function choose(chosen: HTMLElement) {
    mark(chosen);
    // Each tab names its panel in `aria-controls`; all but the chosen one are hidden.
    for (const tab of tabs) element(tab.getAttribute("aria-controls")!).hidden = tab !== chosen;
    show();
  }
  // Only marks the tab. Nothing is read until `show` is called.
  mark(tabs[0]);

  function show() {
    void refresh();
    // The editor offers the bots' recipients, whichever tab is open.
    void bots.refresh();
    if (!element("scheduleKnowledge").hidden) void refreshKnowledge();
  }

  return { show, openTaskModal };
}

window.kelvoSchedulesPage = startSchedules();
// Without this the property would exist with the value undefined, and a check with `in` would find
// a page that is not there.
if (!window.kelvoSchedulesPage) delete window.kelvoSchedulesPage;
