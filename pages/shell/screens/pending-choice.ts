/*
 * Looks for the one decision to announce for a project, in fixed order: a question pending on the
 * shell, an open one in a busy chat, a stage pause in an idle chat, then a confirmation. The first
 * hit wins, and null means none was found.
 */
import { at } from "../../../common/values";
import type { Shell } from "../shell";

export interface PendingChoice {
  kind: "question" | "stage" | "confirm";
  title: string;
}

/**
 * Blanks are collapsed before choosing, so a header of spaces gives way to the next text.
 */
const title = (candidates: unknown[], fallback: string): string => {
  const texts = candidates.map((value) =>
    String(value ?? "")
      .replace(/\s+/g, " ")
      .trim(),
  );
  return texts.find(Boolean) ?? fallback;
};

/** What a project waits for the user to decide, also when it is not the one shown. */
export function projectPendingChoiceInfo(shell: Shell, projectName: string): PendingChoice | null {
  const name = projectName.trim();
  if (!name) return null;
  const question = (entry: unknown): PendingChoice => ({
    kind: "question",
    title: title([at(entry, "header"), at(entry, "question")], "等待你选择"),
  });

  const asked = shell.getPendingQuestion(name);
  if (asked && !asked.answered) return question(asked);

  const session = shell.state.chatSessions[name];
  if (session && shell.isChatBusy(name)) {
    // Searches from the end, so of two unanswered questions the later one is taken.
    const open = session.findLast((entry) => entry?.kind === "question" && !entry.answered);
    if (open) return question(open);
  } else if (session) {
    const pause = shell.activeStagePause(name);
    if (pause) {
      return { kind: "stage", title: title([pause.stageDoneLabel, pause.stageLabel], "等待选择下一阶段") };
    }
  }

  for (const entry of shell.pendingConfirmUi.values()) {
    if (entry.projectName === name) return { kind: "confirm", title: title([entry.title], "等待你确认") };
  }
  return null;
}
