import { loadOtherPages } from "./navigation/other-pages";
import type { Shell } from "./shell";

/**
 * Runs once, when every module is installed. The canvas and the other page scripts come later.
 * The markup shows the home page. Nothing here asks where anything lies, as the page would be laid out for the answer.
 */
export function startShell(shell: Shell): void {
  loadOtherPages();
  shell.render();
  shell.renderComposerControls();
  shell.restoreTheme();
  shell.renderAccount();
  void Promise.resolve(shell.refreshAccountSession()).finally(() => {
    void shell.provisionKelvoKey();
    // After the account, so that nothing it opens can cover the consent gate.
    void shell.initLegalConsent();
  });
  void shell.syncWorkspaceAndProjects();
  void shell.initUpdater();
  shell.initSchedulesBridge();
  window.addEventListener("load", () =>
    document.getElementById("homePrompt")?.focus({ preventScroll: true }),
  );
}
