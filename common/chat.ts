/** Records of the chat and prompt services that pages and the main process both read. */

export interface ChatTextPart {
  type: "text";
  text: string;
}
export interface ChatImagePart {
  type: "image_url";
  image_url: { url: string };
}
export type ChatPart = ChatTextPart | ChatImagePart;

export interface ChatMessage {
  role: "system" | "user" | "assistant";
  content: string | ChatPart[];
}

export interface ChatAttachment {
  kind: "image" | "video" | "audio" | "text" | "table";
  /** A picture's data or web address. */
  src?: string;
  /** The content of a text or table. */
  text?: string;
  name?: string;
  title?: string;
  mime?: string;
}

/** Needs a message, a list of raw messages or an attachment. */
export interface ChatRequest {
  message?: string;
  /** The conversation so far; only what user and assistant said is sent. */
  messages?: { role: string; content: unknown }[];
  attachments?: ChatAttachment[];
  /** A message list that the caller prepared; the three fields above then play no part. */
  rawMessages?: ChatMessage[];
  /** Replaces the canvas conversation's system text. */
  system?: string;
  skillId?: string;
  model?: string;
  maxTokens?: number;
  /** "none", "low", "medium" or "high"; anything else leaves it to the model. */
  reasoningEffort?: string;
  /** Limits in milliseconds in place of the computed ones; 0 switches one off. */
  timeout?: number;
  firstTokenTimeout?: number;
  idleTimeout?: number;
  reasoningOnlyTimeout?: number;
  maxReasoningOnlyChars?: number;
}

export interface ChatResult {
  /** The answer, or the calls of a model that answered with tool calls, as {"tool", "args"} or {"tools"}. */
  content: string;
  reasoning: string;
  model: string;
  requestedModel: string;
  /** The gateway did not know the requested model; `notice` says so. */
  modelFallback: boolean;
  notice: string;
  skillName: string;
  credits: number | null;
  budget?: unknown;
  streamed?: true;
  /** The answer ends where the model had to stop, not where it wanted to. */
  cutOff?: true;
  /** The caller stopped it; the content is what had come so far. */
  cancelled?: true;
}

export interface PlanChatRequest {
  message: string;
  /** Shown before it, each under the label by which it speaks of them. */
  pictures?: { label: string; src: string }[];
  /** The answer is kept under this name, also for a page that was loaded anew, until it is forgotten. */
  once?: string;
  system?: string;
  model?: string;
  maxTokens?: number;
  timeout?: number;
}

export interface PlanChatResult {
  content: string;
  model: string;
  credits: number | null;
}

export interface OptimizeReference {
  /** The prompt names it as "@" and this. */
  label: string;
  kind: "image" | "video" | "audio";
  src: string;
}

export interface OptimizeRequest {
  /** Comes back with every event of this optimisation. */
  id?: string;
  prompt: string;
  kind?: "image" | "video";
  /** Preferred models, the first one first. */
  chain?: string[];
  seconds?: number | string;
  ratio?: string;
  references?: OptimizeReference[];
  /** A segment of a longer video, whose speech and voice are told by the two fields below. */
  workflow?: "product-video" | "video-replica";
  /** The segment's video model. An answer that is longer than it takes is refused, and not paid for. */
  videoModelId?: string;
  spokenLanguage?: string;
  voiceDescription?: string;
  /** Details that make a photograph look taken rather than made. */
  realism?: { name?: string; items?: string[] };
}

export interface OptimizeResult {
  prompt: string;
  kind: "image" | "video";
  model: string;
  requestedModel: string;
  modelFallback: boolean;
  /** The models that failed before. */
  degraded: { model: string; message: string; status: number }[];
  adultContentDetected: boolean;
  quotaCharge: { bucket: "tokens"; units: number; chargeId: string | null };
  /** What the gateway charged for the calls of `model`, beside the fee. */
  upstreamCredits: number | null;
}

/** News of a running optimisation; `id` is that of the request which started it. */
export type OptimizeEvent = { id: string } & (
  | { type: "start"; model: string; index: number; total: number; vision: boolean }
  | { type: "delta" | "reasoning"; model: string; text: string }
  | { type: "waiting"; model: string; at: number }
  /** The text so far is to be forgotten. */
  | { type: "reset"; model: string }
  | { type: "fallback"; from: string; to: string; reason: string }
);

export interface ImagePromptResult {
  prompt: string;
  credits: number | null;
  model: string;
}

export interface StoryboardRequest {
  story?: string;
  /** Up to four pictures, whose roles stand at the same places of `roles`. */
  images?: string[];
  roles?: string[];
  image?: string;
  scheme?: string;
  style?: string;
  ratio?: string;
  beats?: string[];
}

export interface StoryboardResult {
  /** Nine descriptions. */
  shots: string[];
  credits: number | null;
  model: string;
  usedImage: boolean;
}

export interface LayerCandidate {
  id: string;
  name: string;
  kind: "subject" | "text" | "decoration" | "background";
  /** Left, top, right and bottom in thousandths of the picture, 0 to 999. */
  box: [left: number, top: number, right: number, bottom: number];
  note: string;
}

export interface LayerScanResult {
  layers: LayerCandidate[];
  credits: number | null;
  model: string;
}
