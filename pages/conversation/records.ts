import type { AgentAttachment, CountsAs, QuestionCard, RunNode } from "../../common/records/agent";

/** What a composer holds and a sent message shows. */
export interface ChatAttachment {
  id: string;
  title: string;
  name: string;
  kind: string;
  mime: string;
  /** A media, web or inline data address; empty for texts and tables. */
  src: string;
  /** Where the file lies, when `src` is a copy to be sent. */
  original?: string;
  /** The node of the subject whose picture it is. */
  subjectId?: string;
  url: string;
  poster: string;
  text: string;
  size: number;
}

/** What a message or an answer knows of the canvas as it was then. */
export interface Pressed {
  /** The nodes that were selected; the same list as long as nothing else is. */
  pressed?: string[];
  /** The node that had come last. */
  newest?: string;
}

export interface UserEntry extends Pressed {
  role: "user";
  kind?: undefined;
  content: string;
  mentions?: ChatAttachment[];
  /** The same attachments as they were sent; shown in place of `mentions` when there are any. */
  attachments?: AgentAttachment[];
}

export interface AssistantEntry {
  role: "assistant";
  kind?: undefined;
  content: string;
  /** The result line below the last reply. */
  meta?: string;
  model?: string;
  /** What the run has really done, whatever the reply says of it. */
  record?: string;
  /** What the run has made or changed, and the skill that it worked with. */
  nodes?: RunNode[];
  skillId?: string;
  /** The other canvas on which the run has ended. */
  workspace?: string;
  failed?: boolean;
  canResume?: boolean;
  stagePause?: boolean;
  hasImages?: boolean;
  canvasSkillId?: string;
  stageLabel?: string;
  stageDoneLabel?: string;
  nextStage?: number;
  resumeRunId?: string;
  resumeStep?: number;
  requestedModel?: string;
  resumedAt?: number;
  stageSkillId?: string;
  autoResumeDeadline?: number;
  extendedTo3Min?: boolean;
}

export interface ThinkingStep {
  label: string;
  text: string;
  sub: boolean;
  state: string;
  /** The tool cards show it; the rail's own list leaves it out. */
  fromTool: boolean;
}

/** The rail beside a run: its steps and its clock. Times in milliseconds since 1970. */
export interface ThinkingEntry {
  kind: "thinking";
  runId: string;
  steps: ThinkingStep[];
  running: boolean;
  open: boolean;
  startedAt: number;
  finishedAt: number;
  pauseStartedAt: number;
  pausedMs: number;
  elapsedMs?: number;
  stepStartedAt?: number;
  stepPausedMs?: number;
  stepPauseStartedAt?: number;
  railOpen?: boolean;
  railUserToggled?: boolean;
}

export interface ReasoningEntry {
  kind: "reasoning";
  id: string;
  text: string;
  streaming: boolean;
  userExpanded?: boolean;
}

export interface ToolEntry {
  kind: "tool";
  id: string;
  tool: string;
  title: string;
  status: "running" | "waiting" | "done" | "failed" | "interrupted";
  note?: string;
  elapsedMs?: number;
  node_id?: string | null;
  countsAs?: CountsAs;
  thought?: string;
  args?: unknown;
  data?: unknown;
  error?: string;
  /** The model's step; its calls run side by side. */
  step?: number;
  userOpened?: boolean;
}

export interface QuestionEntry extends QuestionCard, Pressed {
  kind: "question";
  id: string;
  runId: string;
  title?: string;
  canvasSkillId?: string;
  projectName?: string;
  answered?: boolean;
  answer?: string | string[];
  /** What came with the answer. */
  mentions?: ChatAttachment[];
  attachments?: AgentAttachment[];
  autoSelected?: boolean;
  /** When the runtime answers in the user's place; 0 or absent: never. */
  autoSelectDeadline?: number;
  autoSelectLabel?: string;
  extendedTo3Min?: boolean;
  submitting?: boolean;
}

export interface SubtaskEntry {
  kind: "subtask";
  taskId: string;
  agent: string;
  status: "running" | "completed" | "blocked" | "cancelled" | "error" | "interrupted" | "done";
  brief: string;
  steps: { tool: string; text: string; ok?: boolean }[];
  result?: {
    summary?: string;
    filesChanged?: { rel: string; created?: boolean; deleted?: boolean }[];
    error?: string;
  };
}

/** One entry of a project's conversation, oldest first in `state.chatSessions`. */
export type ChatEntry =
  UserEntry | AssistantEntry | ThinkingEntry | ReasoningEntry | ToolEntry | QuestionEntry | SubtaskEntry;

export interface SendOptions {
  mentions?: ChatAttachment[];
  /** As the canvas was when it was written. */
  canvas?: Pressed;
  projectName?: string;
  skillId?: string;
  videoModelId?: string;
  modelId?: string;
  resumeModel?: { id?: string; upstreamId?: string };
  resumeRunId?: string;
  resumeStep?: number;
  stageLabel?: string;
  fromQueue?: boolean;
}

/** The project's run in progress, and the messages that wait for its end. */
export interface RunRecord {
  runId: string;
  cancelRequested: boolean;
  stoppable: boolean;
  status: { text: string; stoppable: boolean; runId: string } | null;
  /** The current step's reply so far, not yet an entry. */
  streamText: string;
  /** Of the run in progress. */
  skillId?: string;
  queued: { text: string; options: SendOptions }[];
}
