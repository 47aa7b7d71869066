/*
 * Ends what runs for a project and then, when the whole conversation goes, deletes its history,
 * redraws and saves. `forgetChatRun` does the first half and can be called alone through the
 * shell; `clearChatSession` calls it before it touches the history.
 */
import type { Shell } from "../../shell/shell";

declare module "../../shell/shell" {
  interface Shell {
    forgetChatRun(projectName: string): void;
  }
}

/** Forgetting a conversation, with everything that hangs on it. */
export function installClearing(shell: Shell): void {
  const { state } = shell;

  /** Stops the project's run and drops what the pane keeps beside the conversation. */
  function forgetChatRun(projectName: string): void {
    const record = shell.runRecord(projectName);
    // Without a run only this block is skipped: timers, queue, question and spending are cleared
    // all the same.
    if (record?.runId) {
      void shell.stopRun(record.runId, { forget: true });
      shell.clearStopTimer(projectName);
      shell.closeLiveRun(record.runId);
      shell.clearStreamNode(projectName);
      shell.endRun(projectName, record.runId);
    }
    shell.clearStagePauseAutoTimer(projectName, { clearBadge: true });
    shell.cancelQueuedChat(projectName, true);
    shell.setPendingQuestion(projectName, null);
    delete state.agentSpent?.[projectName];
  }

  function clearChatSession(given = shell.currentChatProject()): void {
    const projectName = given.trim();
    // Looked up first, while both the run and the history are still there.
    const pause = shell.activeStagePause(projectName);
    if (pause) shell.syncDramaStage(projectName, pause, false, "对话已清空");
    forgetChatRun(projectName);
    delete state.chatSessions[projectName];
    // The input belongs to the shown project, so clearing another one must leave its draft alone.
    if (projectName === shell.currentChatProject()) {
      shell.clearChatMentions();
      (document.getElementById("chatInput") as HTMLTextAreaElement).value = "";
      shell.resetChatComposerState();
    }
    shell.syncChatBusyUi();
    // With the history deleted this draws an empty list; for a project that isn't shown it returns
    // at once.
    shell.renderChatSession(projectName);
    void shell.persistChatSessionSave(projectName, "chat");
  }

  Object.assign(shell, { forgetChatRun });
  Object.assign(shell.replica, { clearChatSession });
}
