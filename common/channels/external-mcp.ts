import { call } from "./define";

export type McpPermission = "read" | "write" | "generate";
export type McpGrants = Record<string, Partial<Record<McpPermission, boolean>>>;

/** What the user decides about outside agents; a save carries all of it. */
export interface McpPreferences {
  enabled: boolean;
  port: number;
  allowAllProjects: boolean;
  /** By project id. */
  grants: McpGrants;
  /** The most that one request for images may cost; null is any amount. */
  maxImageCredits: number | null;
  requireVideoApproval: boolean;
  /** Only a folder that was picked through `pickExportDirectory` is taken. */
  exportDirectory: string;
}

/** The local service for outside agents, and the way to it from the cloud. */
export interface McpStatus extends McpPreferences {
  running: boolean;
  error: string;
  projects: { project_id: string; name: string; updated_at: string; node_count: number }[];
  /** Canvases that belong to no account; only while one is signed in. */
  legacyProjects?: { projectId: string; name: string }[];
  /** How an agent connects, with the token; null while nothing listens. */
  workBuddyConfig: Record<string, unknown> | null;
  agentPrompt: string;
  cloudUrl: string;
  cloudToken: string;
  /** For the screen: the token's place is left open. */
  cloudAgentPrompt: string;
  /** For the clipboard: with the token. */
  cloudAgentCopyPrompt: string;
  /** The address is the gateway's own and ready. */
  cloudAutomatic: boolean;
  cloudPublicVerified: boolean;
  cloudStarting: boolean;
  cloudAccountRequired: boolean;
  cloudSignedIn: boolean;
  cloudError: string;
}

/** `canceled`: the user declined a dialog. */
export type McpReply<Data = McpStatus> =
  | { ok: true; data: Data }
  | { ok: false; canceled: true }
  | { ok: false; canceled?: undefined; error: string };

export const externalMcp = {
  status: call<void, McpReply>("kelvo:mcp-server:status"),
  save: call<McpPreferences, McpReply>("kelvo:mcp-server:save"),
  rotate: call<void, McpReply>("kelvo:mcp-server:rotate"),
  startCloud: call<void, McpReply>("kelvo:mcp-server:start-cloud"),
  /** The empty text disconnects the address. */
  saveCloud: call<string, McpReply>("kelvo:mcp-server:save-cloud"),
  rotateCloud: call<void, McpReply>("kelvo:mcp-server:rotate-cloud"),
  claimProject: call<string, McpReply>("kelvo:mcp-server:claim-project"),
  pickExportDirectory: call<void, McpReply<{ path: string }>>("kelvo:mcp-server:pick-export-directory"),
};
