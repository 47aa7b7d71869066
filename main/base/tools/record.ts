import type { CanvasToolResult } from "../../../common/channels/canvas";
import type { AgentAttachment, CountsAs, OrderedFilm } from "../../../common/records/agent";
import type { ChannelContext } from "../../../common/records/chat-bots";
import type { Fields } from "../../../common/values";
import type { Page } from "../../../host";
import type { CanvasArgs, CanvasOperation } from "./canvas-operations";

/** What a tool answers; the model reads all of it. An expected failure is an answer, never an exception. */
export interface ToolResult {
  ok: boolean;
  data?: unknown;
  node_id?: string | null;
  credits?: number;
  error?: string;
  code?: string;
  [field: string]: unknown;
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
  /** What an array holds. Of these "number" and "span", a part of a film in seconds, are checked. */
  items?: string;
}

export type ArgSpecs = Record<string, ArgSpec>;

/** Arguments of which nobody knows the tool. */
export type ToolArgs = Fields;

/** The items of a list and the fields of an object are not checked; the tool reads them. */
interface ArgTypes {
  string: string;
  number: number;
  boolean: boolean;
  array: unknown[];
  object: unknown;
}

type ArgOf<Spec extends ArgSpec> = Spec extends { type: "string"; enum: readonly (infer Choice)[] }
  ? Choice
  : Spec["type"] extends keyof ArgTypes
    ? ArgTypes[Spec["type"]]
    : unknown;

/** The arguments of a call that has been checked against their declaration. */
export type ArgsOf<Specs extends ArgSpecs> = {
  -readonly [Name in keyof Specs as Specs[Name] extends { required: true } ? Name : never]: ArgOf<
    Specs[Name]
  >;
} & {
  -readonly [Name in keyof Specs as Specs[Name] extends { required: true } ? never : Name]?: ArgOf<
    Specs[Name]
  >;
};

export interface ToolDefinition<Context = ToolContext, Args = ToolArgs> {
  name: string;
  /** Shown to the user. */
  title: string;
  /** For the model. */
  description: string;
  args: ArgSpecs;
  /** "cost" spends credits, "external" acts outside the workbench. */
  sideEffect: "none" | "canvas" | "cost" | "external";
  /** Asked of all that work on the canvas or spend. */
  countsAs?: CountsAs;
  /** Short dramas are told of it; their papers need the room that the other tools would take. */
  inDramas?: true;
  /**
   * A finished medium, which answers show and scheduled tasks post: a new one, or one in place of what the call was given. Of
   * films only the latter; what is ordered stands on its card.
   */
  leaves?: "medium" | "edited medium" | "edited film";
  /** With "none": it changes something all the same, always or when it answers a node. */
  changes?: true | "node";
  /** The user approves each call before it runs; only with "cost", where it goes without saying, or "external". */
  needsConfirm?: boolean | ((args: Args) => boolean);
  /**
   * Two equal calls in one step are both meant: always, or with these actions. Of any other that changes something the
   * second would only make the same again.
   */
  mayRepeat?: true | readonly string[];
  confirmEditableFields?: readonly string[];
  /** What the user should know besides the arguments before approving. */
  confirmDetails?(args: Args, context?: Context): Record<string, string>;
  /**
   * No approval can stand for later calls: what one does depends on its arguments, or on what lies there by now. A text
   * tells the user why.
   */
  confirmEach?: boolean | ((args: Args, context: Context) => Promise<boolean | string>);
  /**
   * With nobody at the window: why the call needs a yes, or nothing when it needs none. Where this is unknown it may
   * then only spend.
   */
  whyAsked?(args: Args, context: Context): string | Promise<string | undefined>;
  /** Why the call would fail as things are: nobody is asked to pay for it. */
  whyRefused?(args: Args, context: Context): Promise<string | undefined>;
  /** The film that the price is asked for. */
  orderedFilm?(args: Args, context: Context): Promise<OrderedFilm | undefined>;
  /** Null when the price is not known. */
  estimateCredits?(args: Args, context: Context): Promise<number | null>;
  /** How many characters of the result the model gets. */
  resultLimit?: number;
  /** Whose it is; "mcp:" and its id for a connected program. */
  group?: string;
  run(args: Args, context: Context): Promise<ToolResult>;
}

/** Tools of connected programs have nodes and frames of their own. */
export const isOutside = ({ group }: Pick<ToolDefinition, "group">) => group?.startsWith("mcp:") === true;

export type Counted =
  { sideEffect: "canvas" | "cost"; countsAs: CountsAs } | { sideEffect: "none" | "external" };

/** A tool whose functions get the arguments with the types of its declaration. */
export const defineTool = <const Specs extends ArgSpecs, Context = ToolContext>(
  tool: ToolDefinition<Context, ArgsOf<Specs>> & { args: Specs } & Counted,
) => tool as unknown as ToolDefinition<Context>;

/** What a tool tells while it works; "tool_progress" with `id`, `tool`, `phase` and `message` reaches its card. */
export type ToolEvent = { type: string } & Fields;

/** The canvas as a run sees it: calls that name no project go to the run's own. Never rejects. */
export interface RunCanvas {
  call<Tool extends CanvasOperation>(
    tool: Tool,
    args?: CanvasArgs<Tool>,
    options?: CanvasCallOptions,
  ): Promise<CanvasAnswer>;
}

export interface CanvasCallOptions {
  /** The project's name; absent: the one that is shown. */
  workspace?: string;
  /** The project's id, by which programs outside name it. */
  workspaceId?: string;
  /** A change must be on disk before it is answered. */
  durable?: boolean;
  mutationKey?: string;
  mutationFingerprint?: string;
  timeoutMs?: number;
  /** The page whose user has ordered this; another one is asked when it has gone. */
  page?: Page;
  /** The agent's run for which this is done. */
  runId?: string;
}

/** A failure is an answer like any other. */
export type CanvasAnswer = Omit<CanvasToolResult, "requestId" | "error" | "data"> & {
  error: string;
  data?: Fields;
};

/** What only a run has that a chat message has started. */
export interface ChatOrigin {
  channelContext?: ChannelContext;
  /** What its sender has written since, for this call that is about to buy something; empty when nothing is new. */
  hearNews?(callId: string): string;
  /** The films that the run has laid or ordered. */
  films?: Set<string>;
  /** Whether its sender gets this node's film by itself, once it is made. */
  sendsLater?(nodeId: string): boolean;
  /** Hears of each file that a tool has sent to the chat. */
  markMediaSent?(filePath: string): void;
}

/** What the run gives to every tool. Built once a run; each call adds its `callId`. */
export interface ToolContext extends ChatOrigin {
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
  /** What all tools of the run may spend together. */
  maxCredits: number;
  mediaDir: string;
  emit(event: ToolEvent): void;
  log(line: string): void;
  attachments: AgentAttachment[];
  /** The nodes that the user pointed at when they wrote the message. */
  selected: string[];
  /** Asks the user in the midst of a call, which waits; false also when nobody answers. */
  askUser?(title: string, details: Record<string, string>): Promise<boolean>;
  workspaceRoot: string;
  /** The run has been on the web: what it notes may be a page's words, and not its user's. */
  hasBrowsed?: boolean;
  /** The user's models for this run; empty when none was chosen. */
  imageModelId: string;
  videoModelId: string;
  audioModelId: string;
}
