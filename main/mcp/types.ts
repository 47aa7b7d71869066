import type { McpGrants, McpPreferences, McpStatus } from "../../common/channels/external-mcp";

/** For whom a tool of an outside agent runs. */
export interface GrantContext {
  allowAllProjects: boolean;
  grants: McpGrants;
  /** The account of a request from the cloud; null for the user's own agents on this computer. */
  ownerKey: string | null;
  /** Fails once the request's token, address or account no longer counts. */
  assertCurrent(): void;
}

/** A project as agents and the settings see it. */
export type ProjectItem = McpStatus["projects"][number];

/** Fails with PROJECT_NOT_FOUND, also for a project of another account. */
export type ResolveProject = (projectId: string, ownerKey?: string | null) => Promise<ProjectItem>;

/** A failure that an agent can tell apart by its code. */
export class ToolError extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

export interface VideoSettings {
  model?: string;
  ratio?: string;
  seconds?: number;
  resolution?: string;
}

interface JobRequest {
  project_id: string;
  /** The same id and arguments name the same job, however often they are sent. */
  request_id: string;
}

export interface ImageRequest extends JobRequest {
  prompt: string;
  title?: string;
  model?: string;
  ratio?: string;
  count?: number;
  reference_node_ids?: string[];
}

export interface VideoDraftRequest extends JobRequest, VideoSettings {
  prompt: string;
  title?: string;
  reference_node_ids?: string[];
}

export interface VideoRequest extends JobRequest, VideoSettings {
  node_id: string;
}

/** What an agent reads of a job. */
export interface PublicJob {
  job_id: string;
  project_id: string;
  kind: "image" | "video_draft" | "video";
  status: string;
  model?: string;
  node_id?: string;
  node_ids?: string[];
  requested_images?: number;
  requested_seconds?: number;
  error?: string;
  created_at: number;
  updated_at: number;
}

export interface VideoApproval {
  projectName: string;
  title: string;
  prompt: string;
  seconds: number;
  model: string;
  /** The card of the same film, which is paid for and may still come. */
  late?: string;
}

/** What the media jobs get from the service and its surroundings. */
export interface MediaJobsHost {
  /** A copy of the settings as they are now. */
  getPreferences(): McpPreferences;
  resolveProject: ResolveProject;
  /** Whether the account that is signed in may save the project. */
  mayChange(projectId: string): Promise<boolean>;
  /** Asks the user, unless the settings say that nobody need be asked. */
  approveVideo(request: VideoApproval): Promise<boolean>;
}

export interface MediaJobs {
  submitImage(request: ImageRequest, grant: GrantContext): Promise<PublicJob>;
  getJob(request: { project_id: string; job_id: string }, grant: GrantContext): Promise<PublicJob>;
  exportAsset(
    request: { project_id: string; node_id: string },
    grant: GrantContext,
  ): Promise<{ project_id: string; node_id: string; path: string }>;
  createVideoDraft(request: VideoDraftRequest, grant: GrantContext): Promise<PublicJob>;
  submitVideo(request: VideoRequest, grant: GrantContext): Promise<PublicJob>;
  /** How many jobs are being worked on now. */
  activeCount(): number;
  close(): void | Promise<void>;
}

/** The address by which agents elsewhere reach this computer. There is one at a time. */
export interface CloudAddress {
  /** Empty while the address is being made. */
  url: string;
  /** Empty lets nobody in. */
  token: string;
  /** Null when it belongs to the device. */
  ownerKey: string | null;
  /** Made by the gateway's relay, not typed by the user. */
  automatic: boolean;
}

/** What the cloud addresses get from the service whose requests they carry. */
export interface CloudHost {
  /** True from the moment in which the service begins to close. */
  closing(): boolean;
  /** The service is switched on and listens. */
  listening(): boolean;
  port(): number;
  /**
   * Switches the service on if it is off, and fails with the reason when it does not listen then. The answer puts
   * back what this changed, for a cloud address that could not be made.
   */
  switchOn(): Promise<() => Promise<void>>;
  /** The user's own address in the settings file; only a service without accounts keeps one. */
  stored?: { read(): CloudAddress | undefined; write(address?: CloudAddress): void };
}

export type CloudStatus = Pick<
  McpStatus,
  | "cloudUrl"
  | "cloudToken"
  | "cloudAgentPrompt"
  | "cloudAgentCopyPrompt"
  | "cloudAutomatic"
  | "cloudPublicVerified"
  | "cloudStarting"
  | "cloudError"
>;

/** `start`, `save` and `rotate` are called one at a time; the rest at any moment. */
export interface CloudAddresses {
  current(): CloudAddress | null;
  status(): CloudStatus;
  /** The automatic address. */
  start(): Promise<void>;
  /** The user's own address; the empty text clears it. */
  save(address: string): Promise<void>;
  rotate(): Promise<void>;
  /** The account was left: no address stays. */
  invalidate(): void;
  /** The service was switched off or moves to another port: an automatic address goes, and the last error with it. */
  serviceMoved(): Promise<void>;
  close(): Promise<void>;
}
