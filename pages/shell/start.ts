import type { Shell } from "./shell";

/** Shows the controls whose owner has come; a control that can do nothing stays hidden. */
function revealOffered(shell: Shell): void {
  for (const control of document.querySelectorAll<HTMLElement>("[data-needs]")) {
    const name = control.dataset.needs!;
    control.hidden = !(name in shell || name in window);
  }
}

/** Runs once, when every module is installed. The canvas and the other page scripts come later. */
export function startShell(shell: Shell): void {
  revealOffered(shell);
  document.addEventListener("DOMContentLoaded", () => revealOffered(shell));

  shell.render();
  shell.renderComposerControls();
  shell.restoreTheme();
  shell.navigate("home");
  shell.renderAccount?.();
  void Promise.resolve(shell.refreshAccountSession?.()).finally(() => {
    void shell.provisionKelvoKey?.();
    // After the account, so that nothing it opens can cover the consent gate.
    void shell.initLegalConsent?.();
  });
  void shell.syncWorkspaceAndProjects();
  void shell.initUpdater?.();
  shell.initSchedulesBridge?.();
}
