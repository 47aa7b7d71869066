import type { QuickCutState } from "../../../common/quickcut/timeline";
import type { CanvasNode } from "../core/types";

/**
 * What other subsystems give to the operations that agents and programs use. An operation says so when it needs what
 * is not installed; the owner declares its member again in its own module, without the question mark.
 */
export interface ToolNeighbours {
  openQuickCutWorkspace?(options?: { anchor?: CanvasNode }): unknown;
  /** The open editor of the project's cut. */
  readonly quickWorkspace?: { send(type: string, payload: unknown): void } | null;
  quickCutInitPayload?(state: QuickCutState): unknown;
}

declare module "../core/canvas" {
  interface Canvas extends ToolNeighbours {}
}
