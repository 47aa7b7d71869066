import type { Fields } from "../../../common/values";
import type { GeneratedImages } from "../../agent/generation/picture-nodes";
import type { PublicJob } from "../types";

export type JobStatus =
  /** Images: recorded, nothing sent. */
  | "queued"
  /** Videos: recorded; checks and the user's approval are pending. */
  | "waiting_approval"
  /** The gateway may have the request and may have charged it. */
  | "submitting"
  /** The gateway has accepted the video. */
  | "running"
  /** Paid for; the canvas does not have it yet. */
  | "saving"
  | "succeeded"
  /** Video drafts: being written, and written. */
  | "drafting"
  | "draft"
  | "failed"
  /** Nobody can tell whether the gateway took the request, so it is never sent again by itself. */
  | "interrupted"
  | "declined";

/** A film that has to reach the canvas yet. */
export interface GeneratedVideo {
  src: string;
  durationSec: number | null;
}

/** All that is remembered of one request of an outside agent. */
export interface Job extends PublicJob {
  status: JobStatus;
  /** Tells a repeated request from another one under the same id. */
  signature: string;
  /** The tool's arguments, as long as somebody needs them. */
  args?: Fields;
  /** The account that pays; absent for programs on this computer. */
  owner_key?: string;
  estimated_credits?: number;
  generated?: GeneratedImages | GeneratedVideo;
  /** Names pictures at the gateway client that are paid for and could not be fetched yet. */
  recovery_id?: string;
  task_id?: string;
  /** How long its task has been followed. */
  watched_ms?: number;
  credits?: number;
}

const PUBLIC = [
  "job_id",
  "project_id",
  "kind",
  "status",
  "model",
  "node_id",
  "node_ids",
  "requested_images",
  "requested_seconds",
  "error",
  "created_at",
  "updated_at",
] as const satisfies (keyof PublicJob)[];

export const publicJob = (job: Job): PublicJob =>
  Object.fromEntries(
    PUBLIC.filter((name) => job[name] !== undefined).map((name) => [name, job[name]]),
  ) as unknown as PublicJob;

/** A refusal in words that are meant for the agent; of any other failure it only hears in general. */
export class Refusal extends Error {}
