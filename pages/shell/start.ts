import type { Shell } from "./shell";

/** Runs once, when every module is installed. The canvas and the other page scripts come later. */
export function startShell(shell: Shell): void {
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
