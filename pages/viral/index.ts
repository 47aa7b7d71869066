/*
 * Builds the workshop page once at load and puts it on `window`, where `show` opens it. The active
 * tab and the route the user came from are kept here. All tabs get one `workshop` object for
 * drawing, switching and messages, and reach each other only through the callbacks handed over
 * here. A redraw makes the markup of the bar, the heading and the active tab, and patches it into
 * the host.
 */
import { failureOf } from "../../common/values";
import { friendlyMessage } from "../friendly-message";
import { html, icon } from "../html";
import { patch } from "../patch";
import type { NavigateOptions } from "../shell/replica";
import type { Route } from "../shell/state";
import { button, switches } from "./controls";
import { createDeconstructTab } from "./deconstruct";
import { bindEvents } from "./events";
import { createLibraryTab } from "./library";
import { createStudioTab } from "./studio";
import type { Tab, Workshop, WorkshopTask } from "./workshop";

export interface ViralPage {
  show(entry: NavigateOptions & { previousRoute: Route }): void;
}

const WORKSHOP_TASKS: Record<WorkshopTask, { title: string; hint: string }> = {
  library: { title: "爆款案例库", hint: "挑一个结构，换成你的商品" },
  deconstruct: { title: "拆解参考视频", hint: "把一条视频拆成镜头和台词，存成自己的模板" },
  studio: { title: "合成台", hint: "填好商品，改写脚本，核对额度后逐段出片" },
};
/**
 * The order of the keys above is the order of the switches.
 */
const TASKS = Object.keys(WORKSHOP_TASKS) as WorkshopTask[];
const RETURN_LABELS: Partial<Record<Route, string>> = {
  home: "返回首页",
  canvas: "返回画布",
  projects: "返回项目",
};

/** The workshop of product films. Absent when the page runs without the program. */
function startWorkshop(): ViralPage | undefined {
  const [shell, bridge, host] = [window.replica, window.kelvoDesktop, document.getElementById("viralPage")];
  if (!shell || !bridge?.viralStudio || !host) return undefined;
  let activeTab: WorkshopTask = "library";
  let source: Route = "home";

  const workshop: Workshop = {
    shell,
    bridge,
    render() {
      // While hidden, work changes only the state; openWorkshopTask draws it when the page is
      // shown again.
      if (!host.hidden) patch(host, pageMarkup());
    },
    enterWorkshop(workshopTask) {
      if (host.hidden) shell.navigate("viral", { workshopTask });
      else openWorkshopTask(workshopTask);
    },
    openWorkshopTask,
    focus(id, reveal = id) {
      document.getElementById(id)?.focus({ preventScroll: true });
      document.getElementById(reveal)?.scrollIntoView({ block: "nearest" });
    },
    toast: (text) => shell.showToast(text),
    warn: (text) => shell.showToast(text, "alert"),
    fail(error, otherwise) {
      const failure = failureOf(error);
      // The spread keeps the failure's other fields, such as its code, and `otherwise` steps in
      // only for an empty message.
      const message = friendlyMessage({ ...failure, message: failure.message || otherwise });
      workshop.warn(message);
      void shell.handleModelAuthError(error);
      return message;
    },
  };

  // Made now, not at the first visit: what was paid for before a reload arrives wherever the user is.
  const studio = createStudioTab(workshop);
  const { applyTemplate, isTaking } = studio;
  const deconstruct = createDeconstructTab(workshop, {
    applyTemplate,
    isTaking,
    // `library` is declared further down, so it may be read only when this is called; passing
    // `library.add` directly would throw here.
    saved: (template) => library.add(template),
  });
  const library = createLibraryTab(workshop, {
    applyTemplate,
    isTaking,
    deconstruct: deconstruct.openDeconstructUrl,
  });
  const tabs: Record<WorkshopTask, Tab> = { library, deconstruct, studio };

  function pageMarkup() {
    const { title, hint } = WORKSHOP_TASKS[activeTab];
    const studied = activeTab === "deconstruct" && deconstruct.studied();
    return html`<nav class="viral-bar">
        ${button(html`${icon("arrow-left")}${RETURN_LABELS[source] ?? "返回"}`, "go", { value: source, look: "quiet small" })}
        ${switches(
          "工坊工具",
          "task",
          TASKS.map((task) => [task, WORKSHOP_TASKS[task].title]),
          activeTab,
        )}
        <span>${source !== "canvas" && button("打开画布", "go", { value: "canvas", look: "quiet small" })}</span>
      </nav>
      <header class="page-title"><h1 id="viralTitle" tabindex="-1">${title}</h1>${studied && html`<p>正在研究：${studied}</p>`}<p>${hint}</p></header>
      <div class="viral-body" data-key="${activeTab}">${tabs[activeTab].markup()}</div>`;
  }

  function openWorkshopTask(name: string) {
    // Names also arrive as text from the buttons, and an unknown one changes nothing.
    const task = TASKS.find((known) => known === name);
    if (!task) return;
    activeTab = task;
    // Comes before the drawing, so that what the tab changes on opening is already in it.
    tabs[task].opened?.();
    workshop.render();
    host?.scrollTo(0, 0);
    document.getElementById("viralTitle")?.focus({ preventScroll: true });
  }

  // Put together anew for each event, so it follows the active tab. The page's own two actions
  // come last and win over any of the same name in a tab.
  bindEvents(host, workshop, () => {
    const tab = tabs[activeTab];
    return {
      ...tab,
      actions: { ...tab.actions, go: (route) => shell.navigate(route), task: openWorkshopTask },
    };
  });

  return {
    show({ workshopTask = activeTab, previousRoute, restoreWorkshopSource }) {
      // Coming from the page itself must not count, or the back button would lead nowhere. With
      // restoreWorkshopSource the earlier origin stays as well.
      if (!restoreWorkshopSource && previousRoute !== "viral") source = previousRoute;
      // A missing or unknown task falls back to the tab that was last open.
      openWorkshopTask(TASKS.find((task) => task === workshopTask) ?? activeTab);
    },
  };
}

window.kelvoViralPage = startWorkshop();
// Removes the property altogether, so that a test with `in` fails too.
if (!window.kelvoViralPage) delete window.kelvoViralPage;
