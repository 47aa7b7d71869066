/** Nobody waits longer for a task, by the time that the program has run. What it brings later is taken all the same. */
export const LATEST_TASK_MS = 3 * 3_600_000;

/** One submitted video or speech generation that the main process follows until the page has its result. */
export interface GenerationJob {
  id: string;
  /** The kind, a colon and the task id, or the poll address where there is no task id. */
  key: string;
  kind: "video" | "audio";
  nodeId: string;
  projectName: string;
  /** Set for submissions of outside agents. */
  externalJobId?: string;
  /** The run of the node that submitted it, where that is known. */
  runId?: string;
  taskKey: string;
  pollUrl: string;
  vendor: string;
  model: string;
  seconds: number | null;
  state: "pending" | "succeeded" | "failed";
  result: GenerationResult | null;
  /** With the status by which the gateway has answered. */
  error: { message: string; status?: number; isGatewaysWord?: boolean } | null;
  /** It failed only because nobody could fetch it. It may be paid for, and the main process goes on asking. */
  unreached?: boolean;
  createdAt: number;
  updatedAt: number;
  queries: number;
}

export interface GenerationResult {
  /** Already in the media folder. */
  files: GenerationFile[];
  durationSec: number | null;
  credits: number | null;
  budget: unknown;
  /** The voice that a speech was given. */
  voiceId?: string;
}

export interface GenerationFile {
  mediaUrl: string;
  name?: string;
  [field: string]: unknown;
}

export interface GenerationChange {
  type: "succeeded" | "failed";
  job: GenerationJob;
}

export interface GenerationFilter {
  projectName?: string;
  nodeId?: string;
}

/** Every job that matches one of these goes; the node counts only when it stands alone. */
export interface GenerationSelector {
  key?: string;
  id?: string;
  taskKey?: string;
  pollUrl?: string;
  nodeId?: string;
}

/** A node whose submission has started and has no task id yet. */
export interface InflightNode {
  nodeId: string;
  projectName: string;
  at: number;
}
