import type { ChatMessage } from "../../../common/chat";
import type {
  AgentEvent,
  AgentHistoryEntry,
  AgentRunRequest,
  AgentRunSummary,
  GeneratedMedia,
  QuestionCard,
  QuestionRecord,
  RunNode,
  StopReason,
  SubtaskRecord,
  ToolCallRecord,
} from "../../../common/records/agent";
import type { ChatOrigin, RunCanvas, ToolArgs, ToolResult } from "../../base/tools/record";
import type { Page } from "../../channels";
import type { ChatCall } from "../../chat/types";
import type { ProjectMoves } from "../../stores/project-moves";
import type { WorkspaceManager } from "../../workspace/guard";
import type {
  AgentContext,
  AgentGateway,
  AgentTool,
  AskConfirm,
  AskQuestion,
  AuditedTable,
  CodeAgent,
  GenerationTools,
  Protocol,
  RequestedCall,
  SkillStore,
  ToolRegistry,
  ToolServices,
} from "../types";
import type { SaveMedia } from "./attached";
import type { ContactSheet } from "./digests";
import type { Judgement } from "./reading";

/** What a caller may set for all runs of its agent. */
export interface AgentSettings {
  maxSteps: number;
  /** What tools may spend in one run. */
  maxCredits: number;
  /** How often one tool may be called with the same arguments. */
  maxRepeatCalls: number;
  /** How many unreadable replies are sent back before the run gives up. */
  maxInvalidRetries: number;
  maxParallel: number;
  questionTimeoutMs: number;
  /** So many earlier messages of the project a new run gets to see however long they are. */
  historyLimit: number;
  /** Characters of a tool's result that the model gets when the tool says nothing else. */
  resultTruncate: number;
  /** Characters of a model request, its system prompt included. */
  contextCharBudget: number;
  stream: boolean;
  /** 0 leaves the length to the gateway. */
  maxTokens: number;
  /** Further tries of a step's model call. */
  modelRetries: number;
  /** Steps in for every model that fails, in place of the usual ones; empty: none does. */
  fallbackModel?: string;
  /** In place of the general push for a model that does not act. */
  nudgeHint?: string;
  stepByStep: boolean;
}

export const DEFAULTS: Readonly<AgentSettings> = Object.freeze({
  maxSteps: 16,
  maxCredits: 60,
  maxRepeatCalls: 3,
  maxInvalidRetries: 2,
  maxParallel: 16,
  questionTimeoutMs: 600_000,
  historyLimit: 16,
  resultTruncate: 4000,
  contextCharBudget: 60_000,
  stream: true,
  maxTokens: 0,
  modelRetries: 2,
  stepByStep: false,
});

/** The services that an agent works with; one record for all its runs. */
export interface AgentServices {
  mirabo: AgentGateway;
  registry: ToolRegistry;
  canvas: RunCanvas;
  protocol: Protocol;
  generation?: GenerationTools;
  skills?: SkillStore;
  runStore?: RunStore;
  workspace?: Pick<WorkspaceManager, "list">;
  /** Further services that every tool gets. */
  toolContext?: Omit<ToolServices, "generation">;
  mediaDir?: string;
  projectMoves?: ProjectMoves;
  listProjects?: () => Promise<{ projects: { name: string; nodes?: unknown }[] }>;
  /** Whether the account that is signed in may save the project of that name. */
  mayChange?: (projectName: string) => Promise<boolean>;
  /** A picture as a data or web address; empty when it cannot be read. */
  imageFor?: (address: string) => Promise<string>;
  sheetFor?: (address: string) => Promise<ContactSheet | null>;
  /** For what the user has attached, which becomes a card when a tool needs it. */
  saveMedia?: SaveMedia;
  /** What the user wrote for the agent about the folder, or about the one of the project. */
  folderContext?: (rootPath: string, projectName: string) => Promise<string>;
  /** Asked when a run brings no function of its own; without one, calls run unconfirmed. */
  confirm?: AskConfirm;
  /** Asks a panel's own agent. */
  askPlugin?: (
    request: { plugin: string; brief: string; emit(event: AgentEvent): void } & Pick<
      AgentRunInput,
      "runId" | "signal" | "confirm" | "askQuestion"
    >,
  ) => Promise<{
    ok: boolean;
    reply: string;
    error?: string;
    toolCalls?: RunState["toolCalls"];
    modelCredits?: number;
  }>;
  /** The user's message behind what the open panels say of themselves. */
  editingContext?: (message: string) => string;
  /** What the model must know of the services that are there at this moment. */
  extraRules?: () => string;
  /** A production that leads its runs itself. */
  flowFor?: (run: Run) => RunFlow | undefined;
  emit?(event: AgentEvent): void;
  log(line: string): void;
}

/** One run as it is ordered. */
export interface AgentRunInput extends Omit<AgentRunRequest, "resumeRunId">, ChatOrigin {
  runId: string;
  message: string;
  resume?: Checkpoint | null;
  history?: AgentHistoryEntry[];
  /** The chosen skill's text. */
  skillPrompt?: string;
  /** In place of the usual system prompt. */
  systemPrompt?: string;
  /** Added to the usual system prompt. */
  extraSystemRules?: string;
  codeAgent?: CodeAgent | null;
  confirm?: AskConfirm;
  askQuestion?: AskQuestion;
  onEvent?: ((event: AgentEvent) => void) | null;
  /** Where the user sits who has ordered the run. */
  page?: Page;
  /** Nobody is at the window. */
  unattended?: boolean;
  /** Only `onEvent` hears of the run. */
  suppressGlobalEmit?: boolean;
  signal?: AbortSignal;
}

export type Message = ChatMessage & { role: "user" | "assistant" };

/** What a run counts and collects. */
export interface RunState {
  steps: number;
  cancelled: boolean;
  toolCredits: number;
  modelCredits: number;
  toolCalls: ToolCallRecord[];
  questions: QuestionRecord[];
  subtasks: SubtaskRecord[];
  /** Call signature → how often it was asked for. */
  repeats: Map<string, number>;
  /** Call signature → why its tool has refused it. */
  refusals: Map<string, Set<string>>;
  /** Tools that spend and whose last call has an unknown outcome, with their titles. */
  unclear: Record<string, string>;
  /** What such calls were for, until the user has said yes to it again. */
  unclearWork: Set<string>;
  /** By their nodes the marks of the texts and tables that it was given or has written, as they were then. */
  seen: Record<string, string>;
  /** Replies that were sent back because the work was not done. */
  nudges: number;
  invalid: number;
  generatedMedia: GeneratedMedia[];
  /** Time that went by waiting for the user. */
  pausedMs: number;
}

/** Which model answers; the model call keeps this. */
export interface ModelState {
  /** The user's choice, to which each step returns; empty: the gateway's default. */
  preferred: string;
  active: string;
  /** The one that answered last. */
  actual: string;
  /** Model → failed steps in a row. */
  strikes: Record<string, number>;
  effort: string;
  /** Once it has had to answer a flow's own step, the later ones stay with it. */
  standIn?: string;
  /** What the user is told about the model that really answered. */
  notice: string;
}

type Unsent<Event> = Event extends AgentEvent ? Omit<Event, "runId"> : never;
export type RunEvent = Unsent<AgentEvent>;

/** One run: its order, its progress, and what it works with. Everybody in this folder gets this record. */
export interface Run {
  readonly id: string;
  readonly input: AgentRunInput;
  readonly services: AgentServices;
  readonly settings: AgentSettings;
  readonly startedAt: number;
  readonly state: RunState;
  readonly limit: { maxSteps: number; maxCredits: number; contextChars: number };
  readonly model: ModelState;
  /** Replaced as a whole when messages are left out. */
  conversation: Message[];
  userGoal: string;
  /** The skill in force; one that the model loads comes into force when none was chosen. */
  skillId: string;
  /** The text of that skill. */
  skillPrompt: string;
  /** What tools get; each call adds its own `callId`. */
  readonly context: AgentContext;
  /** Calls that failed after the user had approved them, by signature, with the price that was approved. */
  readonly retryableFailures: Map<string, number | null>;
  /** Calls that were carried out since the canvas has changed, by signature, with what they did in which program. */
  readonly justDone: Map<string, { program: string; deed: string }>;
  /** Tool → how often the user has not agreed to it since their last yes. */
  readonly declined: Map<string, number>;
  /** Tool → in how many steps in a row they have agreed to none of its calls. */
  readonly refusedSteps: Map<string, number>;
  /** How many calls of the last step's answer were not carried out, because only its first object counts. */
  leftOut: number;
  /** Calls that could not begin, with the number of those that had run by then; excused ones were not due. */
  readonly refused: (Pick<ToolCallRecord, "id" | "tool" | "title" | "sideEffect"> & {
    after: number;
    isExcused: boolean;
    /** The call was sound, and the user's limit, account or answer did not allow it. */
    isForbidden: boolean;
    /** Why it was not allowed with nobody at the window. */
    reason?: string;
  })[];
  /** A reply was sent back, and nothing was called or answered since. */
  isTold: boolean;
  /** What stood in such replies that the user wanted. */
  kept: string;
  /** How many calls had been made when one was last found to leave something undone. */
  sentAt: number;
  /** What the last reply leaves undone. */
  left: Judgement["left"];
  /** How many calls have only passed on what the user had changed on the canvas, or saved a storyboard as it was. */
  passedOn: number;
  /** What earlier messages have made, but for the film that this one is about. */
  others: string[];
  /** A chat's message cannot pay for its film: nobody presses to begin it. */
  isTooDear?: boolean;
  /** Nodes that the model has chosen to be posted. */
  chosen?: string[];
  /** Cards of the run that wait to be made, and that the user has ordered or deleted meanwhile. */
  settledCards: string[];
  /** How many films, pictures and sounds are still those that were made before the run has changed their prompts. */
  outdated: number;
  /** A film was joined before the run has made a part of it anew. */
  hasOldJoin: boolean;
  /** A storyboard table that may be written as it passed its check. */
  auditedTable: AuditedTable | null;
  flow?: RunFlow;
  /** Adds the run's id; never throws. */
  emit(event: RunEvent): void;
}

type Led = Promise<RunEnd | undefined>;

/**
 * Where a production joins in that leads its run itself, in stages or with flows of its own. A refusal is the text that
 * the model gets, and empty when there is none; what answers a `RunEnd`, or throws, ends the run.
 */
export interface RunFlow {
  /** Its film is done, and the user wants something of it: that may take any tool, and no stage is due. */
  isChange?: boolean;
  /** The message itself wants its film changed, whether that is done or not. */
  wantsChange?: boolean;
  /** Before the first step, or when the model has loaded the skill; the conversation is there. */
  begin?(): Led;
  /** Whether its own order holds, in place of the general gate. */
  leads(): boolean;
  beforeStep?(): Led;
  ownStep?(): OwnStep | undefined;
  /** Asked before a call is counted, and may change its arguments. */
  screen?(call: RequestedCall): string;
  /** Asked for each call of a batch, in order. */
  refuse?(call: RequestedCall, accepted: readonly RequestedCall[]): string;
  refuseQuestion?(question: QuestionCard): string;
  refuseDelegation?(): string;
  called?(call: RequestedCall, result: ToolResult): void;
  /** When the results of a step are in the conversation. */
  afterBatch?(entries: BatchEntry[]): Led;
  /** The model is about to reply or ask with these words; a finished stage ends the run there. */
  turnsToUser?(words: string): RunEnd | undefined;
  /**
   * The model's last words stand, and something of the flow's may have to follow them. Answers how the run ends then; without
   * an end it goes on.
   */
  closes?(words: string): Promise<{ end?: RunEnd } | undefined>;
  /** The user has answered a question of the model. */
  answered?(question: QuestionCard, answer: string | string[]): Led;
  /** What the work at hand asks of the model; undefined while none is under way. */
  stage?(): Stage | undefined;
  /** What is paid for is of no use yet, and only the checkpoint can finish it. */
  isHalfDone?(): boolean;
  /** A storyboard was written anew, and the clips still tell the old one. */
  isBehind?(): boolean;
  /** Leaves out what earlier stages have settled, before the conversation is fitted. */
  compact?(conversation: Message[]): Message[];
  /** A film that is not done and that this run leaves as it is: its buttons stand below the reply. */
  waiting?: Checkpoint;
  /** How the run goes on when its model has loaded a skill that makes no films; without it the message is read again. */
  withSkill?(): RunFlow;
  /** The reasoning effort for a model, where it is not the one that the user asked for. */
  effort?(model: string): string | undefined;
  /** Goes into the checkpoint, and comes back through `run.input.resume`. */
  save?(): Record<string, unknown>;
}

export interface Stage {
  /** What the model must do now, when its reply stops short of it. */
  nextStep?: string;
  /** Whether they are due; undefined leaves it to the words of the request. */
  images?: boolean;
  videos?: boolean;
  /** Why neither can be made yet. */
  blocked?: string;
}

/** A step in which the model gets a prompt of the flow's and nothing else. */
export interface OwnStep {
  system: string;
  prompt: Message["content"];
  /** What each attempt of the request needs beyond the usual. */
  call(attempt: number): Partial<ChatCall>;
  take(content: string): Led;
}

/** How a run ended. */
export interface RunEnd {
  stopReason: StopReason;
  reply?: string;
  /** By the model's own word, the user wanted nothing else. */
  wordsOnly?: boolean;
  error?: string;
  /** The model could not be paid. */
  isUnpaid?: boolean;
  /** Of a stage pause: the next stage begins with this conversation alone. */
  nextStage?: number;
  stageLabel?: string;
  stageDoneLabel?: string;
  handoffConversation?: Message[];
  /** The user has just said something else than to go on. */
  waitsForWord?: boolean;
}

// What the pieces of a step owe each other.

/** Asks the model for its next envelope: fits the conversation, retries, changes the model when it must. */
export type CallModel = (
  run: Run,
  request: {
    system: string;
    /** The id of this step's streamed message. */
    id: string;
    stream: boolean;
    own?: OwnStep;
  },
) => Promise<{ content: string; credits: number; cutOff?: boolean; cancelled?: boolean }>;

export interface BatchEntry {
  toolName: string;
  tool: AgentTool | null;
  args: ToolArgs;
  /** Of a call that was refused: `ok` false and the reason. */
  result: ToolResult;
}

/** Runs a step's calls, all at once; empty when the run was cancelled before they began. */
export type ExecuteToolBatch = (
  run: Run,
  calls: RequestedCall[],
  options: {
    thought: string;
    /** How many calls of this step earlier batches had. */
    firstIndex?: number;
    /** Refusals and approvals are through; these calls begin now. `asked`: all of the step, as the user has changed them. */
    onStart?(calls: RequestedCall[], asked: RequestedCall[]): void;
  },
) => Promise<BatchEntry[]>;

/** Null when nobody answered in time. The exchange joins the conversation unless `silent`. */
export type AskUserQuestion = (
  run: Run,
  question: QuestionCard,
  options?: { silent?: boolean },
) => Promise<string | string[] | null>;

/** What a stopped run needs to take its next step. */
export interface Checkpoint extends Partial<Omit<AgentRunRequest, "runId" | "history">> {
  runId: string;
  conversation: Message[];
  steps: number;
  updatedAt?: number;
  userGoal?: string;
  preferredModel?: string;
  actualModel?: string;
  toolCredits?: number;
  modelCredits?: number;
  toolCalls?: ToolCallRecord[];
  generatedMedia?: GeneratedMedia[];
  questions?: QuestionRecord[];
  subtasks?: SubtaskRecord[];
  unclear?: Record<string, string>;
  unclearWork?: string[];
  seen?: Record<string, string>;
  /** What it had really done by then. */
  record?: string;
  auditedTable?: AuditedTable | null;
  /** Those of its attachments that have one. */
  cards?: RunNode[];
  /** How the run ended, when no page was there to hear it. */
  ending?: AgentRunSummary;
  /** Counters, and what a staged flow keeps. */
  [field: string]: unknown;
}

export interface RunStore {
  save(runId: string, record: Checkpoint): { runId: string; path: string; bytes: number } | null;
  load(runId: string): Checkpoint | null;
  /** All that can be read, the oldest first. */
  list(): Checkpoint[];
  drop(runId: string): boolean;
  prune(now?: number): { removed: number };
}

/** Answers the id under which the run can be continued; empty when nothing was written. */
export type SaveCheckpoint = (
  run: Run,
  override?: Partial<RunEnd> & {
    steps?: number;
    conversation?: Message[];
    invalid?: number;
    /** Paid tools that have not answered yet. */
    underWay?: string[];
  },
) => string;

/** Gives a continued run back what its checkpoint holds. */
export type RestoreRun = (run: Run, checkpoint: Checkpoint) => void;

export interface Agent {
  run(input: AgentRunInput): Promise<AgentRunSummary>;
  settings: AgentSettings;
  DEFAULTS: Readonly<AgentSettings>;
}
