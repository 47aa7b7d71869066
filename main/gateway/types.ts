/** What the parts of the gateway client and its callers share. */

/** The in-memory configuration; all keys are plain and never leave the main process. */
export interface MiraboConfig {
  apiKeys: string[];
  /** The first key of the pool; empty when there is none. */
  apiKey: string;
  accountKeys: Record<string, string[]>;
  orphanKeys: string[];
  accountKeyOwner: string;
  /** Always ends in "/v1". */
  baseUrl: string;
  mossKeys: string[];
  mossBaseUrl: string;
  mossRoute: "gateway";
  rawSeedAudio: Record<string, unknown> | null;
  keySource: "stored" | "env" | "none";
}

export interface ConfigPatch {
  apiKeys?: string[];
  apiKey?: string;
  accountKeys?: Record<string, string[]>;
  orphanKeys?: string[];
  accountKeyOwner?: string;
  baseUrl?: string;
  mossApiKeys?: string[];
  mossBaseUrl?: string;
}

export interface QuotaCell {
  left: number;
  total: number;
}
export type QuotaBucket = "images" | "videoSeconds" | "tokens";
export type QuotaBuckets = Record<QuotaBucket, QuotaCell>;

/** The account of one outside agent's job, captured when the job began. */
export interface BillingScope {
  assertCurrent(): void;
  verify(): Promise<boolean>;
  credential(): Promise<{ baseUrl: string; key: string }>;
}

export interface RequestEndpoint {
  baseUrl: string;
  apiKeys: string[];
}

/** Hears how a chat request went, for time-outs and diagnosis. */
export interface TimingProbe {
  start?(model: unknown): void;
  headers?(response: Response): void;
  timeout?(kind: string): void;
  packet?(packet: { finishReason?: string; requestId?: string }): void;
}

export interface MiraboRequestOptions {
  method?: string;
  body?: Record<string, unknown>;
  key?: string;
  timeout?: number;
  signal?: AbortSignal;
  endpoint?: RequestEndpoint;
  billingScope?: BillingScope;
  quotaScope?: string;
  timing?: TimingProbe;
}

/** One file in the media folder. */
export interface SavedMediaFile {
  name: string;
  filePath: string;
  mediaUrl: string;
  bytes: number;
  kind?: "image" | "video" | "audio" | "asset";
  [field: string]: unknown;
}

/** Who asked for a generation: the node and project that wait for it. */
export interface GenerationClient {
  nodeId?: string;
  projectName?: string;
  externalJobId?: string;
  [field: string]: unknown;
}

/** What the gateway client reports once a video or speech task exists. */
export interface GenerationSubmission {
  kind: "video" | "audio";
  taskKey: string;
  pollUrl?: string;
  vendor: string;
  model: string;
  seconds: number | null;
  client: GenerationClient | null;
}

export interface GenerationHooks {
  onSubmitting?(client: GenerationClient | undefined): void;
  onSubmitEnd?(client: GenerationClient | undefined): void;
  onSubmitted?(submission: GenerationSubmission): void;
}
