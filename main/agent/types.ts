import type { ConfirmAnswer, ConfirmRequest, QuestionAnswer, QuestionCard } from "../../common/records/agent";
import type { ChatServices } from "../chat";
import type { Gateway } from "../gateway";
import type { CanvasAnswer, CanvasCallOptions } from "./canvas-bridge";
import type { CommandQuestion } from "./code/task";
import type { SkillStore } from "./skills";

export type { SkillStore };

/** The gateway as the agent and its tools use it. */
export type AgentGateway = Gateway & ChatServices;

/** What a tool answers; the model reads all of it. An expected failure is an answer, never an exception. */
export interface ToolResult {
  ok: boolean;
  data?: any;
  node_id?: string | null;
  credits?: number;
  error?: string;
  code?: string;
  [field: string]: any;
}

export interface ArgSpec {
  type?: "string" | "number" | "boolean" | "array" | "object";
  required?: boolean;
  enum?: readonly string[];
  min?: number;
  max?: number;
  maxLength?: number;
  /** One line for the model. */
  desc?: string;
  /** What an array holds: "string", "tableRow" or another word for the model's schema. */
  items?: string;
}

export type ToolArgs = Record<string, any>;

export interface ToolDefinition {
  name: string;
  /** Shown to the user. */
  title: string;
  /** For the model. */
  description: string;
  args: Record<string, ArgSpec>;
  /** "cost" spends credits, "external" acts outside the workbench. */
  sideEffect: "none" | "canvas" | "cost" | "external";
  /** The user approves each call before it runs; only with "cost" or "external". */
  needsConfirm?: boolean | ((args: ToolArgs) => boolean);
  confirmEditableFields?: readonly string[];
  /** What the user should know besides the arguments before approving. */
  confirmDetails?(args: ToolArgs): Record<string, string>;
  /** What a call does depends on its arguments alone, so no approval can stand for later ones. */
  confirmEach?: boolean;
  /** Null when the price is not known. */
  estimateCredits?(args: ToolArgs, context: ToolContext): Promise<number | null>;
  /** How many characters of the result the model gets. */
  resultLimit?: number;
  group?: string;
  run(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
}

/** The canvas as a run sees it: calls that name no project go to the run's own. Never rejects. */
export interface RunCanvas {
  call(tool: string, args?: ToolArgs, options?: CanvasCallOptions): Promise<CanvasAnswer>;
}

/** The tools that make media nodes. */
export interface GenerationTools {
  image(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
  /** Only places the node; the user or `submit_video_node` has it made. */
  video(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
  audio(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
  extractVoices(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
  stitchImageGrid(args: ToolArgs, context: ToolContext): Promise<ToolResult>;
  /** Null when nobody knows the price. The canvas is asked which references are ready. */
  creditsForImage(
    request: { model?: string; count?: number; refCount?: number; reference_node_ids?: string[] },
    canvas?: RunCanvas,
  ): Promise<number | null>;
  creditsForVideo(request: {
    modelId?: string;
    model?: string;
    seconds?: number;
    resolution?: string;
  }): Promise<number | null>;
}

/** A group of operations, each taking a tool's arguments and the run's context. */
export type ToolOperations<Name extends string> = Record<
  Name,
  (args: ToolArgs, context: ToolContext) => Promise<ToolResult>
>;

export type MediaToolOps = ToolOperations<"resolveVideoLink" | "muxRefAudio" | "exportMedia">;
export type ImageToolOps = ToolOperations<
  "aiTool" | "livePhoto" | "inspect" | "reversePrompt" | "scanLayers"
>;
export type VideoToolOps = ToolOperations<
  | "probe"
  | "extractFrame"
  | "extractAudio"
  | "editLocal"
  | "transcribe"
  | "stitchClips"
  | "whiteModel"
  | "splitStoryboard"
  | "submitVideoNode"
  | "audioVoiceOp"
  | "characterGalleryOp"
>;

/** What the run gives to every tool. Built once a run; each call adds its `callId`. */
export interface ToolContext {
  canvas: RunCanvas;
  /** The project that the run works on at this moment. */
  workspace: string;
  setWorkspace(name: string): void;
  runId: string;
  callId: string;
  /** The price for which this call was let through; null when nobody knew it. */
  plannedCredits?: number | null;
  signal?: AbortSignal;
  unattended: boolean;
  mirabo: AgentGateway;
  mediaDir: string;
  generation: GenerationTools;
  mediaToolOps?: MediaToolOps;
  imageTools?: ImageToolOps;
  videoOps?: VideoToolOps;
  skills?: SkillStore;
  emit(event: any): void;
  log(line: string): void;
  attachments: any[];
  workspaceRoot: string;
  /** The user's models for this run; empty when none was chosen. */
  imageModelId: string;
  videoModelId: string;
  audioModelId: string;
  /** Of a staged drama run. */
  xijuGuard?: any;
  [service: string]: any;
}

export interface ToolRegistry {
  get(name: string): ToolDefinition | null;
  list(): {
    name: string;
    title: string;
    description: string;
    args: Record<string, ArgSpec>;
    sideEffect: string;
    needsConfirm: boolean;
    group: string;
  }[];
  /** Replaces the group; an empty list removes it. */
  setToolGroup(group: string, tools: ToolDefinition[]): any;
  /** The tools as text for the system prompt. */
  catalogText(options?: { include?: readonly string[]; exclude?: readonly string[] }): string;
  validateArgs(
    tool: ToolDefinition,
    args: unknown,
    auditedTable?: AuditedTable | null,
  ): { ok: boolean; args: ToolArgs; errors: string[]; unknown: string[] };
}

export interface AuditedTable {
  columns: string[];
  rows: string[][];
}

export interface RequestedCall {
  tool: string;
  args: ToolArgs;
}

/** What one reply of the model asks for. */
export type StepAction =
  | ({
      action: "call";
      calls: RequestedCall[];
      thought: string;
      parallel: boolean;
      recoveredFromXml?: true;
    } & RequestedCall)
  | { action: "question"; question: QuestionCard; thought: string }
  | {
      action: "delegate";
      agent: string;
      brief: string;
      workspace: string;
      acceptance: string[];
      thought: string;
    }
  | { action: "plugin_delegate"; plugin: string; brief: string; thought: string }
  | { action: "final"; reply: string; canvasActions: any[]; thought: string }
  | { action: "invalid"; error: string; raw: string };

export interface SystemPromptParts {
  /** The registry's catalogue of tools. */
  tools: string;
  /** The chosen skill's text; empty when there is none. */
  skill: string;
  /** The skills that can be loaded, one a line. */
  skills: string;
  workspace: string;
  /** What lies on the canvas, in the local folder, and which projects there are. */
  canvas: string;
  folder: string;
  projects: string;
  extraRules: string;
  hasCodeAgent: boolean;
  unattended: boolean;
}

/** How the model is told to answer, and how its answers are read. */
export interface Protocol {
  parseEnvelope(text: string): StepAction;
  /** The reply written so far in a streamed envelope. */
  partialReply(text: string): string;
  buildSystemPrompt(parts: SystemPromptParts): string;
}

export type AskConfirm = (request: ConfirmRequest) => Promise<ConfirmAnswer>;
export type AskQuestion = (
  request: QuestionCard & { id: string; runId: string; skillId: string },
) => Promise<QuestionAnswer>;

/** The sub-agent that works in an authorised folder. */
export interface CodeAgent {
  run(task: {
    runId: string;
    taskId: string;
    brief: string;
    workspaceRoot: string;
    model?: string;
    signal?: AbortSignal;
    maxSteps?: number;
    acceptance?: string[];
    /** Asks the user before a command runs that needs their consent. */
    onConfirm?: (question: CommandQuestion) => Promise<boolean>;
  }): Promise<{
    ok: boolean;
    status: string;
    summary?: string;
    filesChanged?: any[];
    commands?: any[];
    verification?: any;
    steps?: number;
    /** What its model calls cost. */
    credits?: number;
    error?: string;
  }>;
}
