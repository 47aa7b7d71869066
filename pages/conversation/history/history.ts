import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { endQuestion } from "../question/over";
import type { ChatEntry } from "../records";
import { savedEntries } from "./saved";

declare module "../../shell/shell" {
  interface Shell {
    /** The live conversation of a project: whoever adds to it changes the conversation. */
    chatHistoryFor(projectName: string): ChatEntry[];
  }
}

/** How many entries at the end of the stored conversation are the first ones of the live one. */
function overlap(stored: ChatEntry[], live: ChatEntry[]): number {
  const [before, after] = [stored, savedEntries(live)].map((list) =>
    list.map((entry) => JSON.stringify(entry)),
  );
  let count = Math.min(before.length, after.length);
  while (count > 0 && !before.slice(-count).every((entry, index) => entry === after[index])) count -= 1;
  return count;
}

/** Each project's conversation, in memory and in its document. */
export function installChatHistory(shell: Shell): void {
  const { state } = shell;
  const chatHistoryFor = (projectName: string) => (state.chatSessions[projectName] ??= []);

  const exportChatHistory = (projectName = shell.currentChatProject()) =>
    savedEntries(state.chatSessions[projectName]);

  function restoreChatSession(rawName: string, entries: unknown): ChatEntry[] {
    const name = String(rawName ?? "").trim();
    if (!name || !Array.isArray(entries)) return [];
    const live = chatHistoryFor(name);
    const stored = savedEntries(entries);
    // What was said before the document came goes on as it is: a run may be writing into it.
    const older = stored.slice(0, stored.length - overlap(stored, live));
    // Their run ended with the page that showed it.
    for (const entry of older) if (entry.kind === "question") endQuestion(entry);
    live.unshift(...older);
    shell.renderRecentProjects();
    void shell.hearMissedRuns(name).catch(() => {});
    return live;
  }

  async function persistChatSessionSave(rawName = shell.currentChatProject(), reason = "chat") {
    const name = String(rawName ?? "").trim();
    if (!name) return false;
    return Promise.resolve(canvas()?.flushSaveFor(name, reason)).then(Boolean, () => false);
  }

  Object.assign(shell, { chatHistoryFor });
  Object.assign(shell.replica, { exportChatHistory, restoreChatSession, persistChatSessionSave });
}
