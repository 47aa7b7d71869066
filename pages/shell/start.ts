import type { Shell } from "./shell";

/** A page whose script found nothing to show stays out of the navigation. */
function offerPages(): void {
  for (const button of document.querySelectorAll<HTMLElement>("[data-needs]")) {
    button.hidden = !(button.dataset.needs! in window);
  }
}

/** Runs once, when every module is installed. The canvas and the other page scripts come later. */
export function startShell(shell: Shell): void {
  document.addEventListener("DOMContentLoaded", offerPages);

  shell.render();
  shell.renderComposerControls();
  shell.restoreTheme();
  shell.navigate("home");
  shell.renderAccount();
  void Promise.resolve(shell.refreshAccountSession()).finally(() => {
    void shell.provisionKelvoKey();
    // After the account, so that nothing it opens can cover the consent gate.
    void shell.initLegalConsent();
  });
  void shell.syncWorkspaceAndProjects();
  void shell.initUpdater();
  shell.initSchedulesBridge();
}
