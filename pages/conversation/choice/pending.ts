import { canBeChosen } from "../../../common/questions";
import type { Shell } from "../../shell/shell";
import type { QuestionEntry } from "../records";

declare module "../../shell/shell" {
  interface Shell {
    getPendingQuestion(projectName?: string): QuestionEntry | null;
    /** A new question is seen even when the one before was put aside. */
    setPendingQuestion(projectName: string, entry: QuestionEntry | null): void;
    /** The question that can be answered above the input; an open one is answered in the conversation. */
    pendingChoice(projectName?: string): QuestionEntry | null;
    isChoiceCollapsed(projectName?: string): boolean;
    setChoiceCollapsed(projectName: string, collapsed: boolean): void;
  }
}

/** The question that each project waits with, and whether the user has put its panel aside. */
export function installPendingChoice(shell: Shell): void {
  const { pendingQuestions, choiceCollapsedByProject } = shell.state;
  const named = (projectName = "") => projectName || shell.currentChatProject();

  const getPendingQuestion = (projectName?: string) => pendingQuestions[named(projectName)] ?? null;

  function setPendingQuestion(projectName: string, entry: QuestionEntry | null): void {
    const project = named(projectName);
    const previous = getPendingQuestion(project);
    if (previous === entry) return;
    delete choiceCollapsedByProject[project];
    if (entry) pendingQuestions[project] = entry;
    else delete pendingQuestions[project];
    if (previous) shell.syncDramaQuestion(project, previous, false);
    if (entry) shell.syncDramaQuestion(project, entry, true);
    shell.renderRecentProjects();
  }

  function pendingChoice(projectName?: string): QuestionEntry | null {
    const asked = getPendingQuestion(projectName);
    return asked && !asked.answered && canBeChosen(asked) ? asked : null;
  }

  Object.assign(shell, {
    getPendingQuestion,
    setPendingQuestion,
    pendingChoice,
    isChoiceCollapsed: (projectName?: string) => choiceCollapsedByProject[named(projectName)] === true,
    setChoiceCollapsed(projectName: string, collapsed: boolean) {
      if (collapsed) choiceCollapsedByProject[named(projectName)] = true;
      else delete choiceCollapsedByProject[named(projectName)];
    },
  } satisfies Partial<Shell>);
}
