import { type BrowserPane, createBrowserPane } from "./pane";

declare global {
  interface Window {
    /** Absent when the page runs without the program. */
    kelvoBrowserPane?: BrowserPane;
    /** Closes a panel that is open over the canvas. */
    kelvoClosePluginWorkbench?(): void;
  }
}

const { replica: shell, kelvoDesktop: desktop } = window;
if (shell && desktop) window.kelvoBrowserPane = createBrowserPane(shell, desktop);
else {
  document
    .getElementById("chatBrowserButton")
    ?.addEventListener("click", () => shell?.showToast("内置浏览器仅在 Kelvo Design 桌面版可用", "alert"));
}
