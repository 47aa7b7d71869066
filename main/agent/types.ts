import type { VideoOrder } from "../../common/gateway";
import type { ConfirmAnswer, ConfirmRequest, QuestionAnswer, QuestionCard } from "../../common/records/agent";
import type { NodeView } from "../../common/records/node-view";
import type { UserFolder } from "../../host";
import type {
  ArgSpec,
  RunCanvas,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../base/tools/record";
import type { ChatServices } from "../chat";
import type { Gateway } from "../gateway";
import type { SkillStore } from "../skills";
import type { CommandQuestion } from "./code/task";

export type { SkillStore };

/** The gateway as the agent and its tools use it. */
export type AgentGateway = Gateway & ChatServices;

/** The tools that make media nodes. */
export interface GenerationTools {
  image(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  /** Only places the node; the user or `submit_video_node` has it made. */
  video(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  audio(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  extractVoices(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  stitchImageGrid(args: ToolArgs, context: AgentContext): Promise<ToolResult>;
  /** Null when nobody knows the price. The canvas is asked which references are ready. */
  creditsForImage(
    request: { model?: string; count?: number; refCount?: number; reference_node_ids?: unknown[] },
    canvas?: RunCanvas,
  ): Promise<number | null>;
  creditsForVideo(request: {
    modelId?: string;
    model?: string;
    seconds?: number;
    resolution?: string;
  }): Promise<number | null>;
  /** Why this film is not bought: it is paid for, and may still come. Empty when it is not. */
  whyOwed(film: { node: NodeView; request: VideoOrder }): Promise<string>;
  /** Whether a task that nobody waits for may still bring its film; with `seconds`, one of that length. */
  mayCome(task: string, seconds?: number | string): Promise<boolean>;
  /** Why the gateway would not take the film as it is ordered; empty when it would. */
  whyNoFilm(order: VideoOrder): Promise<string>;
  /** For all that will be read, connected texts included. Null when the list names no price; fails without the list. */
  creditsForSpeech(
    request: { prompt?: string; model?: string; reference_node_ids?: unknown[] },
    canvas: RunCanvas,
  ): Promise<number | null>;
  /** Waits for the pictures that are on their way to a project. */
  arrived(projectName: string, signal?: AbortSignal): Promise<void>;
}

/** A group of operations, each taking a tool's arguments and the run's context. */
export type ToolOperations<Name extends string> = Record<
  Name,
  (args: ToolArgs, context: AgentContext) => Promise<ToolResult>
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

/** A clip whose prompt has passed the audit. */
export interface AuditedClip {
  prompt: string;
  seconds: number;
  title?: string;
  ratio?: string;
  resolution?: string;
  segment_index?: number;
  segment_group?: string;
  reference_node_ids?: string[];
  dialogue_lines?: string[];
}

export interface AuditReport {
  /** False when there was nothing to audit. */
  ok?: boolean;
  passed?: boolean;
  issues?: { reason?: string }[];
}

type Audited = AuditReport | null | Promise<AuditReport | null>;

/** The audits of the short dramas. */
export interface DramaAudits {
  auditStoryboardDialogue(
    args: ToolArgs,
    options: { isDuanju: boolean; includeStructure: boolean; said?: string; earlier?: string[][] },
  ): Audited;
  auditVideoPrompt(args: ToolArgs, options: { isDuanju: boolean }): Audited;
  /** A table of lines alone has no structure to audit. */
  isDialogueExcerpt(table: { columns?: unknown[]; rows: unknown[] }): boolean;
}

/** What a staged drama run lends to the tools. */
export interface DramaGuard {
  isDuanju?: boolean;
  /** Cards of the film whose clips are now written anew, whatever they say. */
  renewed?: readonly string[];
  /** Those of them that stay as they are: their words name the pictures that they have. */
  kept?: readonly string[];
  /** All that the user has said of the film. */
  said?: string;
  /** The shots of its storyboard as they are. */
  shots?(): string[][] | undefined;
  auditVideoPrompt?(args: ToolArgs): AuditReport | null | Promise<AuditReport | null>;
  getAuditedVideoClips?(): AuditedClip[];
  /** What a picture is in the film; undefined for one that is none of its own. */
  titleInFilm?(id: string): string | undefined;
  /** The node of the storyboard that has this clip. */
  storyboardOf?(clip: ToolArgs): string | undefined;
}

/** The operations behind the tools, as every run's context carries them. */
export interface ToolServices {
  generation: GenerationTools;
  mediaToolOps: MediaToolOps;
  imageTools: ImageToolOps;
  videoOps: VideoToolOps;
  audits: DramaAudits;
  userFolder: UserFolder;
}

/** The context as the agent's own tools see it: with the services that do their work. */
export interface AgentContext extends ToolContext, ToolServices {
  mirabo: AgentGateway;
  skills?: SkillStore;
  /** Of a staged drama run. */
  xijuGuard?: DramaGuard;
  /** Of a scheduled run: what lay on the canvas when it began. */
  others?: readonly string[];
}

export type AgentTool = ToolDefinition<AgentContext>;

export interface ToolRegistry {
  get(name: string): AgentTool | null;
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
  setToolGroup(group: string, tools: AgentTool[]): unknown;
  /** The tools as text for the system prompt. */
  catalogText(options?: {
    include?: readonly string[];
    exclude?: readonly string[];
    inDramas?: boolean;
  }): string;
  validateArgs(
    tool: AgentTool,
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

/** What a model says of its own reply. */
export interface OwnWord {
  /** The user wanted nothing else. */
  wordsOnly?: boolean;
  /** It is still to be done. */
  isPromise?: boolean;
  /** It tells of something that has been changed, kept or set. Undefined when the model does not say. */
  isClaim?: boolean;
}

/** What one reply of the model asks for. */
export type StepAction =
  | ({
      action: "call";
      calls: RequestedCall[];
      thought: string;
      parallel: boolean;
      recoveredFromXml?: true;
      /** The text ends before the call does, which may lack something. */
      breaksOff?: true;
      /** Words for the user that stand beside a single call. */
      reply?: string;
      /** By its tool's name they may have been meant for somebody else. */
      mayBeWork?: boolean;
      /** How many more calls the text has, which are not carried out. */
      others?: number;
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
  | ({
      action: "final";
      reply: string;
      canvasActions: unknown[];
      thought: string;
      /** Nodes that it wants to be posted. */
      chosen?: string[];
      others?: number;
    } & OwnWord)
  | { action: "invalid"; error: string; raw: string; others?: number };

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
    filesChanged?: unknown[];
    commands?: unknown[];
    verification?: unknown;
    steps?: number;
    /** What its model calls cost. */
    credits?: number;
    error?: string;
  }>;
}
