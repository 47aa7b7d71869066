import type { CanvasToolRequest } from "../../../common/channels/canvas";
import type { Fields } from "../../../common/values";
import { innerPart } from "../core/canvas";
import type { ToolResult } from "../core/operations";
import type { CanvasNode, Point } from "../core/types";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** Runs an operation on a project by its name, shown or not, and sees to it that a change is saved. */
  applyToolForWorkspace(
    name: string,
    args: Fields,
    workspace?: string,
    marks?: Pick<CanvasToolRequest, "durable" | "mutationKey" | "deadline">,
  ): Promise<ToolResult>;

  /** Puts the header over the first picture of a strip. */
  ensureStripLabel(key: string, anchor: Point): CanvasNode | undefined;
  stripKeyOf(node: CanvasNode): string;
}

export const inner = innerPart<Inner>();
