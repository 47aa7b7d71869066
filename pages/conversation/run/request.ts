import { latestEntries } from "../../../common/latest-entries";
import type { AgentHistoryEntry, AgentRunRequest } from "../../../common/records/agent";
import type { Shell } from "../../shell/shell";
import { UNANSWERED } from "../question/over";
import type { AssistantEntry, ChatEntry, Pressed, QuestionEntry, SendOptions, UserEntry } from "../records";

/** The copies of pictures are large; older ones travel by their addresses. */
const WITH_COPIES = 16;

/** A saved conversation has lost the inline copy of a picture; the file itself lies where the composer had it from. */
function attachmentsOf(
  { attachments, mentions = [] }: Pick<UserEntry, "attachments" | "mentions">,
  withCopies: boolean,
) {
  return attachments?.map((one) => {
    const own = mentions.find(({ id }) => id && id === one.id);
    return { ...one, src: (!withCopies && one.original) || one.src || own?.src || one.original };
  });
}

const isQuestion = (entry: ChatEntry): entry is QuestionEntry => entry.kind === "question";
const answerTo = ({ answered, answer = "" }: QuestionEntry) =>
  answered && answer !== UNANSWERED ? [answer].flat().join("、") : "";

/** What was said, and what was agreed on cards. */
export function spokenHistory(history: ChatEntry[]): AgentHistoryEntry[] {
  // What the last run has asked in vain may be answered by the message that comes now.
  const latest = history.findLast((entry) => isQuestion(entry) || (entry as UserEntry).role === "user");
  const spoken = history.filter((entry) =>
    isQuestion(entry)
      ? answerTo(entry) || entry === latest
      : !entry.kind && (entry.content || (entry as UserEntry).attachments),
  );
  const withCopies = new Set(latestEntries(spoken, WITH_COPIES));
  return spoken.map((entry) => {
    const attachments = attachmentsOf(entry as UserEntry, withCopies.has(entry));
    const { pressed, newest } = entry as UserEntry;
    const given = { attachments, pressed, newest };
    if (isQuestion(entry))
      return { kind: "question", content: entry.question, answer: answerTo(entry), ...given };
    const { role, content, record, nodes, skillId, workspace } = entry as Omit<AssistantEntry, "role"> & {
      role: string;
    };
    return { role, content, ...given, record, nodes, skillId, workspace };
  });
}

/** What was selected, unless an earlier message has told so: then whatever came since is newer. */
export const untoldOf = (history: ChatEntry[], { pressed, newest }: Pressed): Pressed => ({
  pressed: history.some((entry) => (entry as Pressed).pressed === pressed) ? undefined : pressed,
  newest,
});

/** The folder that the run's code agent may work in. */
function workspaceRootOf(shell: Shell, project: string): string {
  if (project === shell.currentChatProject()) return shell.agentWorkspaceRoot() ?? "";
  return shell.activeFolderForProject(project)?.rootPath ?? "";
}

/** How a run works: everything but what is said. */
export function runSettings(shell: Shell, project: string, options: SendOptions): AgentRunRequest {
  const { state } = shell;
  const { resumeRunId, resumeModel } = options;
  // A stopped run keeps its own model when the composer only stands on its default.
  const isChosen = !resumeRunId || state.v3ModelChosen;
  const model = resumeModel ?? (isChosen ? shell.selectedV3Model() : undefined);
  return {
    model: model?.upstreamId || model?.id || "",
    skillId: options.skillId ?? (resumeRunId ? "" : state.skillId),
    workspace: project,
    workspaceRoot: workspaceRootOf(shell, project),
    stream: true,
    stepByStep: shell.isStepByStepMode(),
    reasoningEffort: state.thinkingLevel,
    imageModelId: state.imageModelId,
    videoModelId: options.videoModelId ?? state.videoModelId,
    audioModelId: state.audioModelId,
  };
}
