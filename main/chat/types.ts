import type { ChatMessage, ChatRequest } from "../../common/chat";

/** What callers in the main process may add to a request. */
export interface ChatCall extends ChatRequest {
  /** Chats of one scope share their quota check. */
  quotaScope?: string;
  signal?: AbortSignal;
  textPhase?: string;
  /** Tool calls are carried out, also those that come beside a text. */
  takesCalls?: boolean;
  /** Hears how the requests of the storyboard step go. */
  onTiming?(record: TimingRecord): void;
}

/** A request as it goes to the gateway, before the model of each attempt is known. */
export interface BuiltRequest {
  model: string;
  messages: ChatMessage[];
  skill: { name: string; content: string } | null;
  maxTokens?: number;
}

/** How long a chat may take, in milliseconds; 0 is for ever. */
export interface ChatLimits {
  /** Characters sent, system texts included. */
  inputChars: number;
  firstTokenTimeoutMs: number;
  /** How long a model may only think. */
  noContentTimeoutMs: number;
  /** The longest silence within an answer. */
  streamIdleMs: number;
  totalTimeoutMs: number;
  nonStreamTimeoutMs: number;
}

/** What has been measured of the running request; told whole at every phase. */
export interface TimingRecord extends ChatLimits {
  phase: "request_start" | "first_reasoning" | "first_content" | "end" | "error";
  elapsedMs: number;
  /** With the last two phases: "OK" or what went wrong. */
  code?: string;
  model?: string;
  stream: boolean;
  reasoningEffort: string;
  requestStarted: boolean;
  reasoningChars: number;
  contentChars: number;
  httpStatus?: number;
  requestId?: string;
  finishReason?: string;
  /** The limit that struck last. */
  timeoutKind?: string;
  firstReasoningMs?: number;
  firstContentMs?: number;
}
