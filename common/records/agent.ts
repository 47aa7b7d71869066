import type { Fields } from "../values";

/** What the agent and the conversation pane tell each other. */

export interface QuestionOption {
  id: string;
  /** Also the answer's text. */
  label: string;
  description: string;
  badge?: string;
  fields?: { label: string; value: string }[];
}

export interface QuestionSlider {
  min: number;
  max: number;
  step: number;
  value: number;
  unit: string;
  presets: { label: string; value: number }[];
}

/** A structured question of the agent. */
export interface QuestionCard {
  header: string;
  question: string;
  options: QuestionOption[];
  multiple: boolean;
  allowCustom: boolean;
  slider?: QuestionSlider;
}

export type QuestionAnswer =
  | string
  | string[]
  | {
      answer?: string;
      value?: string;
      selected?: string[];
      attachments?: AgentAttachment[];
      pressed?: string[];
    }
  | null;

/** An attachment as a message carries it. */
export interface AgentAttachment {
  id?: string;
  kind: string;
  title?: string;
  name?: string;
  mime?: string;
  /** For an image: its data or web address. */
  src?: string;
  /** Where the file itself lies, when `src` is a copy for the model. */
  original?: string;
  /** The node of the subject whose picture it is. */
  subjectId?: string;
  url?: string;
  poster?: string;
  text?: string;
}

/** A node that a run has made or changed. */
export interface RunNode {
  id: string;
  /** Of a card that shows what the user had attached: the attachment's id. */
  from?: string;
  /** The mark of its words as the run has left them. */
  seen?: string;
}

/** An earlier entry of the project's conversation. */
export interface AgentHistoryEntry {
  /** A question of the agent that was answered, or what was sent to the phone; neither has a role. */
  kind?: "question" | "sent";
  role?: string;
  content?: unknown;
  answer?: string;
  attachments?: AgentAttachment[];
  /** Of a message: the nodes that its user had selected since the one before. */
  pressed?: string[];
  /** Of a message: the node that had come onto the canvas last when it was written. */
  newest?: string;
  /** Of a reply: what its run has really done. */
  record?: string;
  /** Of a reply: the skill that its run worked with. */
  skillId?: string;
  /** Of a reply, or of what was sent: the newest last. */
  nodes?: RunNode[];
  /** Of a reply whose run has gone over to another canvas: its name. */
  workspace?: string;
}

/** Starts a run, or goes on with a stopped one; then what is left out comes from its checkpoint. */
export interface AgentRunRequest {
  runId?: string;
  resumeRunId?: string;
  message?: string;
  attachments?: AgentAttachment[];
  history?: AgentHistoryEntry[];
  model?: string;
  skillId?: string;
  /** The project's name; one run at a time works on it. */
  workspace?: string;
  /** An authorised local folder, for the code sub-agent. */
  workspaceRoot?: string;
  /** The nodes that the user had selected when they wrote the message; a selection goes with one message only. */
  pressed?: string[];
  /** Only an explicit false turns it off. */
  stream?: boolean;
  stepByStep?: boolean;
  autoStagePipeline?: boolean;
  maxSteps?: number;
  maxCredits?: number;
  /** "auto", "low" or "high". */
  reasoningEffort?: string;
  imageModelId?: string;
  videoModelId?: string;
  audioModelId?: string;
}

export type StopReason =
  "reply" | "max_steps" | "cancelled" | "question_timeout" | "question_unavailable" | "stage_pause" | "error";

/** How the line below the reply counts the node that a call answers. */
export type CountsAs = "new" | "changed" | "nothing";

export interface ToolCallRecord {
  id: string;
  tool: string;
  title: string;
  ok: boolean;
  node_id: string | null;
  /** Of a call that made several. */
  node_ids?: string[];
  /** Nodes that it took away. */
  deletedIds?: string[];
  /** Nodes that it was given to work on. */
  from?: string[];
  /** Of the project's folder, which it was to read or bring in. */
  file?: string;
  credits: number;
  sideEffect: string;
  /** It failed, and may have been carried out all the same. */
  isUnclear?: boolean;
  /** The account has nothing left for it. */
  isUnpaid?: boolean;
  /** What it was to make, where its arguments say so: another try at that makes a failure good. */
  about?: string;
  /** What its card is for, which waits to be made: "image", "video" or "audio". */
  laid?: string;
  /** It has filled in a post, and nobody has sent it. */
  unposted?: boolean;
  /** It has given its node another prompt. */
  rewords?: boolean;
  /** An earlier run of the same film has made it. */
  isEarlier?: boolean;
}

export interface GeneratedMedia {
  tool: string;
  nodeId: string;
  title: string;
  path: string;
  url: string;
}

export interface QuestionRecord {
  id: string;
  question: string;
  answer: string | string[] | null;
  slider?: true;
}

export interface SubtaskRecord {
  taskId: string;
  agent: string;
  status: string;
  ok: boolean;
  summary: string;
  filesChanged: unknown[];
}

export interface AgentRunSummary {
  ok: boolean;
  error?: string;
  runId: string;
  reply: string;
  /** What the run has really done, whatever the reply says of it. */
  record: string;
  /** There was work to do, and nothing of it has succeeded. */
  inVain: boolean;
  /** Nothing was bought or sent, so all of it may be done again. */
  isFree: boolean;
  /** It ended at a limit, a no of the user's or an empty account, where the same run would end again. */
  isForbidden: boolean;
  steps: number;
  credits: number;
  modelCredits: number;
  toolCalls: ToolCallRecord[];
  /** Calls that a limit or a slip in them has kept from being carried out. */
  refusedCalls: ToolCallRecord[];
  generatedMedia: GeneratedMedia[];
  /** Nodes that shall be posted, in this order; absent when it has chosen none. */
  chosen?: string[];
  /** What it has made or changed on the canvas, the newest last. */
  nodes?: RunNode[];
  /** The skill that it worked with, chosen or loaded. */
  skillId?: string;
  /** The project on which the run ended; a tool may have switched it. */
  workspace: string;
  questions: QuestionRecord[];
  subtasks: SubtaskRecord[];
  stopReason: StopReason;
  stepByStep: boolean;
  isStagePause: boolean;
  /** The next stage begins only when the user says so, not by itself. */
  waitsForWord: boolean;
  nextStage: number;
  stageLabel: string;
  stageDoneLabel: string;
  resumable: boolean;
  checkpointId: string;
  streamed: boolean;
  notice: string;
  model: string;
  requestedModel: string;
  resumed: boolean;
  resumeStep: number;
  /** Without the time that the user took to answer. */
  elapsedMs: number;
}

/** A run that did not begin, or that broke. */
export interface AgentRefusal {
  ok: false;
  runId?: string;
  error: string;
  stopReason: "no_checkpoint" | "workspace_denied" | "busy" | "error";
}

interface RunEvents {
  "agent:start": object;
  "agent:step": { step: number };
  "agent:stream_start": { id: string; step: number };
  /** `text` replaces what is shown of this step; `delta` is a reply that the program wrote itself. */
  "agent:delta": { id: string; text?: string; delta?: string };
  "agent:stream_end": { id: string; keep: boolean };
  "agent:reasoning": { id: string; text: string };
  "agent:reasoning_end": { id: string; chars: number };
  "agent:model_timing": { step: number; attempt: number; [field: string]: unknown };
  "agent:retry": {
    step: number;
    attempt: number;
    max: number;
    message: string;
    budget?: number;
    model: string;
  };
  "agent:invalid": { step: number; error: string; raw?: string };
  "agent:tool_call": {
    id: string;
    tool: string;
    title: string;
    args: Fields;
    thought: string;
    step: number;
  };
  "agent:tool_progress": {
    id: string;
    tool: string;
    phase: "submitting" | "retrying" | "running" | "done" | "failed";
    message: string;
    nodeId?: string;
    elapsed?: number;
  };
  "agent:tool_result": {
    id: string;
    tool: string;
    title: string;
    ok: boolean;
    error: string;
    data?: unknown;
    node_id?: string | null;
    countsAs?: CountsAs;
    credits?: number;
    step: number;
    /** Of a call that was refused before it ran. */
    args?: unknown;
  };
  "agent:confirm": ConfirmRequest & { step: number };
  "agent:confirm_timeout": { id: string; tool: string; defaultApproved: false; timeoutMs: number };
  "agent:question": QuestionCard & { id: string; skillId: string; step: number };
  "agent:question_deadline": {
    id: string;
    skillId: string;
    deadline: number;
    timeoutMs: number;
    extended: boolean;
    autoSelectLabel: string;
  };
  "agent:question_auto_selected": {
    id: string;
    skillId: string;
    answer: string;
    displayLabel: string;
    timeoutMs: number;
  };
  "agent:question_timeout": { id: string; timeoutMs: number };
  "agent:question_answered": { id: string; answer: string | string[] | null };
  "agent:cancelling": object;
  "agent:error": { message: string };
  "agent:done": AgentRunSummary;
  "subtask:start": { taskId: string; agent: string; brief: string };
  "subtask:step": { taskId: string; step: number; tool: string; thought: string; parent?: true };
  "subtask:tool": {
    taskId: string;
    step: number;
    tool: string;
    ok: boolean;
    brief: string;
    parent?: true;
  };
  "subtask:done": { taskId: string; result: { ok?: boolean; status?: string }; parent?: true };
}

/** News of a run; each carries the run's id. */
export type AgentEvent = {
  [Type in keyof RunEvents]: { type: Type; runId: string } & RunEvents[Type];
}[keyof RunEvents];
export type AgentEventOf<Type extends AgentEvent["type"]> = Extract<AgentEvent, { type: Type }>;

/** The film that a price is asked for, as it will be sent. */
export interface OrderedFilm {
  title: string;
  /** Model, length, shape and quality. */
  settings: string[];
  madeFrom: string[];
  prompt: string;
  /** It is cut short. */
  notice?: string;
}

/** A tool waits for the user's approval. */
export interface ConfirmRequest {
  /** The call's id. */
  id: string;
  runId: string;
  tool: string;
  title: string;
  args: Fields;
  /** What the program itself tells of the call, by its names; the arguments hold it, too. */
  details?: Record<string, string>;
  /** What the user may change before approving. */
  editableFields: string[];
  /** Whether it spends credits ("cost") or acts outside the workbench ("external"). */
  sideEffect: string;
  /** Null when the price is not known. */
  credits: number | null;
  /** Each call is asked for: an approval says nothing about the next one. */
  each?: boolean;
  film?: OrderedFilm;
  /** What the user should know of this very call. */
  warning?: string;
  /** The tool's last call may have been carried out and charged: nobody says yes to another one by habit. */
  mayBePaid?: boolean;
  /** With nobody at the window: why it needs a yes, or nothing when it needs none. */
  whyAsked?: string;
}

/** With a reason it is the program that refuses, and nobody was asked. */
export type ConfirmAnswer =
  | boolean
  | { approve: true; args: Fields }
  /** `advice`: what the model shall make of it. */
  | { approve: false; reason: string; advice?: string }
  /** Nobody has answered in time. */
  | null;
