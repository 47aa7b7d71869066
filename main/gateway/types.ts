import type { QuotaBucket, QuotaBuckets, QuotaCell } from "../../common/channels/account";
import type { KeyEdit, MiraboPublicConfig } from "../../common/channels/mirabo";
import type { GenerationClient, SavedMediaFile } from "../../common/gateway";
import type { Pricing } from "../../common/models/types";

export type { GenerationClient, MiraboTask, SavedMediaFile, TaskFile } from "../../common/gateway";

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

export type { QuotaBucket, QuotaBuckets, QuotaCell };

/** The account of one outside agent's job, captured when the job began. */
export interface BillingScope {
  assertCurrent(): void;
  /** Fails, or answers false, when the account can no longer be confirmed. */
  verify(): Promise<boolean | void>;
  credential(): Promise<{ baseUrl: string; key: string }>;
}

/** What the gateway asks of the account service. */
export interface SignedInAccount {
  requireSignedIn(): Promise<{ user: AccountName | null }>;
  /** What is known without asking the site. */
  _readState(): { user: AccountName | null };
}
export interface AccountName {
  username?: string;
  phone?: string;
}

/** What the gateway asks of the points service. */
export interface KeyProvisioning {
  ensureKey(): Promise<{ ownsKey: boolean }>;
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
  /** The fee of an optimisation, which covers this call. */
  chargeId?: string | null;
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

/** The configuration, the key pool with its health and slots, and who last asked for a task. */
export interface GatewayConfig {
  readConfig(): MiraboConfig;
  writeConfig(patch: ConfigPatch): MiraboPublicConfig;
  /** Keys of the environment, which live only as long as the process. */
  envKeySet(): Set<string>;
  migrateSecrets(): { ok: boolean; migrated: boolean; changed: number; reason?: string };
  publicConfig(): MiraboPublicConfig;
  /** The edit that the model centre sends. */
  editKeys(edit: KeyEdit): MiraboPublicConfig;
  isKeyLevelError(error: unknown): boolean;
  /** Healthy keys first, the least busy first among them. */
  orderedKeysForGeneration(): string[];
  pickKeyForGeneration(): string;
  markKeyOk(key: string): void;
  markKeyFailed(key: string, status: number): void;
  /** Answers the release of the slot; releasing twice does nothing. */
  acquireSlot(key: string, waitTimeoutMs?: number): Promise<() => void>;
  bindTaskKey(id: string, key: string): void;
  boundTaskKey(id: string): string | undefined;
  markTaskTouch(key: string, source?: string): void;
  lastTaskTouch(key: string): { at: number; source: string } | null;
  withTaskQuery<T>(key: string, source: string | undefined, run: () => Promise<T>): Promise<T>;
  /** The model catalogue forgets its copy whenever the configuration changes. */
  onChanged(listener: () => void): void;
}

export interface CapturedCredential {
  key: string;
  endpoint: RequestEndpoint;
  billingScope: BillingScope;
}

/** Authenticated requests to the gateway with one error type. */
export interface GatewayRequests {
  /** The hint for a paid request whose fate is unknown. */
  checkFirst: string;
  apiRequest(pathname: string, options?: MiraboRequestOptions): Promise<unknown>;
  /** Tries the key that submitted the task first. */
  apiRequestForTask(pathname: string, taskId: string, options?: MiraboRequestOptions): Promise<unknown>;
  resilientFetch(url: string, init?: RequestInit): Promise<Response>;
  requireChatQuota(baseUrl: string, key: string, signal?: AbortSignal, scope?: string): Promise<QuotaBuckets>;
  invalidateChatQuotaCache(baseUrl: string, key: string, scope?: string): void;
  /** Every paid call of the user passes this gate first. */
  requireModelLogin(): Promise<unknown>;
  /** The gate of services that need no sign-in: the pool must not be that of an account that was left. */
  refuseForeignKey(): void;
  captureMcpCredential(scope?: BillingScope | null): Promise<CapturedCredential | null>;
}

/** The media folder and what is fetched into it. */
export interface MediaFolder {
  mediaDir(): string;
  addFile(name: string, write: (filePath: string) => Promise<unknown>): Promise<SavedMediaFile>;
  saveMedia(bytes: Uint8Array, prefix: string, extension: string): Promise<SavedMediaFile>;
  /** Fails when a result would find no place on the disk. */
  requireRoom(): Promise<void>;
  /**
   * Saves what is known by a key, unless its file is there: a program that was killed before it noted a result finds it
   * when it asks again.
   */
  saveOnce(
    key: string | Uint8Array,
    prefix: string,
    save: (prefix: string) => Promise<SavedMediaFile>,
  ): Promise<SavedMediaFile>;
  downloadToMedia(
    url: string,
    prefix: string,
    extension: string,
    timeout?: number,
    signal?: AbortSignal,
  ): Promise<SavedMediaFile>;
  logMediaDownloadError(stage: string, url: string, detail: string): void;
}

/** The gateway's list of models. */
export interface GatewayModels {
  /** A scope asks with its own account's key and leaves the kept list alone. */
  listModels(force?: boolean, scope?: BillingScope | null): Promise<MiraboModelCatalog>;
  /** The kept list, fresh or stale, without asking anybody. */
  cachedModels(): MiraboModelCatalog | undefined;
}

/** One model, exactly as the gateway sends it. */
export interface MiraboModelEntry {
  id: string;
  type: string;
  display_name?: string;
  endpoint?: string;
  accepts_prompt?: boolean;
  max_ref_images?: number;
  max_ref_audios?: number;
  pricing?: Pricing;
  [field: string]: unknown;
}

export interface MiraboModelCatalog {
  models: MiraboModelEntry[];
  image: MiraboModelEntry[];
  video: MiraboModelEntry[];
  audio: MiraboModelEntry[];
  chat: MiraboModelEntry[];
  fetchedAt: number;
}
