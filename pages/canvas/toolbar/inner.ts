import { innerPart } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { Zone } from "./layout";
import type { Frame, Size } from "./place";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** The canvas area as it was last measured, how much of its top the bars there need, and where the dock begins. */
  readonly pictureArea: Size & { topRoom: number; dockTop: number };
  /** A node's box in the canvas area. */
  screenFrame(node: CanvasNode): Frame;

  /** Moves a tool on the toolbar; answers whether it stands elsewhere now. */
  moveImageToolbarItem(toolId: string, zone: Zone, index?: number): boolean;
  /** Takes the mark of a new tool away for good. */
  markToolSeen(toolId: string): void;

  /** Where the open panel stands, for those who must not cover it. */
  imageToolPanelFrame(): Frame | undefined;
}

export const inner = innerPart<Inner>();
