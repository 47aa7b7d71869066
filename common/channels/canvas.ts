import { event, notice } from "./define";

/** Canvas operations that the main process asks of the page, and the page's answers. */
export interface CanvasToolRequest {
  requestId: string;
  op: string;
  args: Record<string, any>;
  [field: string]: any;
}
export interface CanvasToolResult {
  requestId: string;
  [field: string]: any;
}

export const canvasTools = {
  onCanvasToolRequest: event<CanvasToolRequest>("kelvo:tool:canvas"),
  sendCanvasToolResult: notice<CanvasToolResult>("kelvo:tool:canvas:result"),
};
