import type { ChatMessage, ChatRequest } from "../../common/chat";
import type { TimingRecord } from "./timing";

/** What callers in the main process may add to a request. */
export interface ChatCall extends ChatRequest {
  /** Chats of one scope share their quota check. */
  quotaScope?: string;
  signal?: AbortSignal;
  textPhase?: string;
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

/** The drama storyboard step waits by rules of its own. */
export const isStoryboardStep = (request: ChatCall) => request.textPhase === "duanju-storyboard";

export const isBlank = (value: unknown) => typeof value !== "string" || value.trim() === "";

/** A page's request may carry anything in place of a signal. */
export const listening = (signal: AbortSignal | undefined) =>
  typeof signal?.addEventListener === "function" ? signal : undefined;
