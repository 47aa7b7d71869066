import type { Fields } from "../values";
import { event, notice } from "./define";

/** A canvas operation that the main process asks of the page. */
export interface CanvasToolRequest {
  requestId: string;
  tool: string;
  args: Fields;
  /** The project that is meant; absent: the one that is shown. */
  workspace?: string;
  /** Marks a program outside, which works on exactly this project. */
  workspaceId?: string;
  /** A change must be on disk before it is answered. */
  durable?: boolean;
  /** A repeated request of the same key makes nothing new … */
  mutationKey?: string;
  /** … and is refused when it wants something else. */
  mutationFingerprint?: string;
  /** Whoever asked gives up soon after this time; what has not begun by then must not. */
  deadline?: number;
}

/** The page's one answer. */
export interface CanvasToolResult {
  requestId: string;
  ok: boolean;
  data?: unknown;
  /** The node that was made or changed. */
  node_id?: string;
  error?: string;
  code?: string;
}

export const canvasTools = {
  onCanvasToolRequest: event<CanvasToolRequest>("kelvo:tool:canvas"),
  sendCanvasToolResult: notice<CanvasToolResult>("kelvo:tool:canvas:result"),
  /** The user has come to a project in this page. */
  tellCanvasProject: notice<{ projectName: string }>("kelvo:tool:canvas:project"),
};
