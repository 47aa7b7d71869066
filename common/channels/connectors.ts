import { call } from "./define";

/** An outside application or service, and how the workbench is connected to it. */
export interface ConnectorSummary {
  id: string;
  name: string;
  category: string;
  tagline: string;
  downloadUrl: string;
  integrationHint: "download" | "connect";
  installed: boolean;
  path: string;
  /** The program brings its server, or `mcp.json` lists one. */
  configured: boolean;
  /** `mcp.json` lists it. */
  registered: boolean;
  mcpConfigPath: string;
  state: "connected" | "connecting" | "disconnected" | "error";
  toolCount: number;
  /** What the user does to make the connection work. */
  hint: string;
  transport: "stdio" | "http";
  port: number;
  error: string;
}

type Reply<Data> = { ok: true; data: Data } | { ok: false; error: string };

/** Failures carry a plain text. */
export const connectors = {
  list: call<void, Reply<ConnectorSummary[]>>("kelvo:connectors:list"),
  connect: call<
    { id: string },
    | { ok: true; data: { id: string; name: string; [field: string]: unknown } }
    | {
        ok: false;
        error: string;
        /** How far it came; "manual": the user has to complete the entry in `mcp.json`. */
        stage?: "registration" | "manual" | "connect";
        data?: { id: string; path: string; entry?: object };
      }
  >("kelvo:connectors:connect"),
  disconnect: call<{ id: string }, Reply<{ id: string; state: "disconnected" }>>(
    "kelvo:connectors:disconnect",
  ),
  openDownload: call<{ id: string }, Reply<{ id: string; url: string }>>("kelvo:connectors:open-download"),
};
