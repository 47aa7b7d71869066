/*
 * Switches between the shell's pages and keeps the canvas in step when it is entered or left. A
 * name is matched to a known route, the state takes it over, the page is shown, and then the steps
 * for the canvas, the home page, the projects or a page with its own script follow. Opening a
 * workspace gives the canvas its project first and then takes the same path.
 */
import { canvas } from "../reach";
import type { NavigateOptions } from "../replica";
import type { Shell } from "../shell";
import { ROUTES, type Route } from "../state";

/** These have scripts of their own. */
function openOtherPage(route: Route, entry: NavigateOptions & { previousRoute: Route }): void {
  if (route === "skills") window.kelvoSkillsPage?.show();
  if (route === "characters") window.kelvoCharactersPage?.show();
  if (route === "schedules") window.kelvoSchedulesPage?.show();
  if (route === "viral") window.kelvoViralPage?.show(entry);
}

export function installNavigate(shell: Shell): void {
  const { state } = shell;
  const content = document.getElementById("content");
  const appBody = document.getElementById("appBody");

  function showPage(route: Route): void {
    document.body.dataset.page = route;
    // Goes through all routes, so the page shown before is hidden without having to be known.
    for (const name of ROUTES) {
      const page = document.getElementById(`${name}Page`);
      if (page) page.hidden = name !== route;
    }
    content?.scrollTo?.(0, 0);
    for (const button of document.querySelectorAll<HTMLElement>("[data-route]")) {
      const active = button.dataset.route === route;
      button.classList.toggle("active", active);
      if (active) button.setAttribute("aria-current", "page");
      else button.removeAttribute("aria-current");
    }
    shell.markActiveRows();
  }

  function navigate(name: string, options?: NavigateOptions): void {
    // Any string may arrive here; an unknown one changes nothing, not even the open picker.
    const route = ROUTES.find((known) => known === name);
    if (!route) return;
    shell.closeComposerPicker();
    const previous = state.route;
    // Set before the canvas steps, because what they draw depends on it: internal models, for one,
    // are offered only while the route is "canvas".
    state.route = route;
    showPage(route);
    shell.closeNativeMenu();

    if (route === "canvas") {
      const banner = document.getElementById("canvasDemoBanner");
      if (banner) banner.hidden = true;
      // Only on a real entry. Repeated while on the canvas, it would find the unlock already spent
      // and lock the models again.
      if (previous !== "canvas") shell.enterCanvasUnlock();
      shell.ensureCanvasProject();
      canvas()?.afterNavigate();
      shell.renderRecentProjects();
      shell.renderCanvasFolderBar();
    } else if (previous === "canvas") {
      shell.saveCanvasProjectOnExit();
      shell.leaveCanvasUnlock();
    }

    if (route === "home") document.getElementById("homePrompt")?.focus({ preventScroll: true });
    openOtherPage(route, { ...options, previousRoute: previous });
    if (route === "projects") {
      shell.render();
      // Waits a frame, so the scrolling follows the drawing that render has just started.
      requestAnimationFrame(() => document.getElementById("projectsPage")?.scrollTo?.(0, 0));
    }
  }

  function openWorkspace(rawName: string): void {
    const name = String(rawName ?? "").trim();
    if (!name) return;
    // Must come before setProject, while the canvas still holds the project that is being left.
    if (state.route === "canvas") shell.keepCanvasCovers();
    // The canvas that waits for its name is shown already.
    if (!shell.isComing(name)) canvas()?.setProject(name);
    // From the canvas to the canvas neither entry nor exit steps run, but the project list and
    // folder bar are drawn again.
    navigate("canvas");
  }

  function toggleSidebar(): void {
    state.sidebarCollapsed = !state.sidebarCollapsed;
    appBody?.classList.toggle("sidebar-collapsed", state.sidebarCollapsed);
    // The label names what the next press does, not the present state.
    const label = state.sidebarCollapsed ? "展开侧边栏" : "收起侧边栏";
    const toggle = document.getElementById("sidebarToggle");
    toggle?.setAttribute("aria-label", label);
    toggle?.setAttribute("title", label);
    canvas()?.resize();
  }

  // Binds the buttons that exist now, so they must be in the page before this is installed.
  for (const button of document.querySelectorAll<HTMLElement>("[data-route]")) {
    button.addEventListener("click", () => navigate(button.dataset.route!));
  }
  document.getElementById("sidebarToggle")?.addEventListener("click", toggleSidebar);

  Object.assign(shell, { toggleSidebar });
  Object.assign(shell.replica, { navigate, openWorkspace });
}
