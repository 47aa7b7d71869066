/** What the relay and this computer say to each other: one JSON text a frame, bodies in base64. */

export interface RequestFrame {
  type: "request";
  id: string;
  headers?: Record<string, unknown>;
  body?: unknown;
}

export interface ResponseFrame {
  type: "response";
  id: string;
  status: number;
  headers: Record<string, string>;
  body: string;
}

export type IncomingFrame =
  | RequestFrame
  | { type: "ready"; url: string }
  /** Whoever asked has gone. */
  | { type: "cancel"; id: string }
  /** The new token counts. */
  | { type: "rotated"; id: string };

export type OutgoingFrame = ResponseFrame | { type: "rotate"; id: string; tokenHash: string };

export const CLOUD_PATH = "/mcp/cloud";

export const MAX_REQUEST_BYTES = 524_288;
export const MAX_RESPONSE_BYTES = 8_388_608;
/** Room for the names around a body. */
const FRAME_MARGIN = 32_768;
export const base64Length = (bytes: number) => Math.ceil(bytes / 3) * 4;
export const MAX_INCOMING_FRAME = base64Length(MAX_REQUEST_BYTES) + FRAME_MARGIN;
export const MAX_WAITING_TO_BE_SENT = Math.ceil((MAX_RESPONSE_BYTES * 4) / 3) + FRAME_MARGIN;

/** 32 random bytes: a ticket, or the token of an address. */
export const isSecret = (value: unknown): value is string =>
  typeof value === "string" && /^[\w-]{43}$/.test(value);
