/*
 * Paints the page light or dark and keeps the choice. The toggle and the restoring at start both
 * end in one function, which changes the state first and then brings the page, the store and the
 * desktop's plugins in line with it. Pictures are looked up at each change, so one added later
 * keeps its own source until the next.
 */
import { icon } from "../markup";
import type { Shell } from "../shell";
import { readStored, store } from "../storage";

const THEME_KEY = "kelvo-ui-theme";

export function installTheme(shell: Shell): void {
  const { state } = shell;
  const toggle = document.getElementById("themeToggle");

  function setTheme(theme: string): void {
    // Anything but "dark" counts as light, so an unknown stored value ends as light and is stored
    // that way.
    const dark = theme === "dark";
    state.theme = dark ? "dark" : "light";
    document.documentElement.dataset.theme = state.theme;
    if (toggle) {
      const label = dark ? "切换浅色模式" : "切换深色模式";
      toggle.innerHTML = icon(dark ? "sun" : "moon");
      toggle.title = label;
      toggle.setAttribute("aria-label", label);
    }
    for (const image of document.querySelectorAll<HTMLImageElement>("img[data-logo-light][data-logo-dark]")) {
      image.src = (dark ? image.dataset.logoDark : image.dataset.logoLight)!;
    }
    const empty = document.getElementById("emptyImage") as HTMLImageElement | null;
    if (empty) empty.src = shell.ASSETS[dark ? "emptyDark" : "emptyLight"];
    store(THEME_KEY, state.theme);
    window.kelvoDesktop?.plugins.syncTheme({ theme: dark ? "dark" : "light" });
  }

  toggle?.addEventListener("click", () => setTheme(state.theme === "dark" ? "light" : "dark"));
  Object.assign(shell, {
    /** Who never chose a theme gets the one of the system. */
    restoreTheme() {
      const system = window.matchMedia?.("(prefers-color-scheme: dark)").matches ? "dark" : "light";
      setTheme(readStored(THEME_KEY) ?? system);
    },
  });
  Object.assign(shell.replica, { setTheme });
}
