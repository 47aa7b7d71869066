import { innerPart } from "../core/canvas";
import type { CanvasNode, Point } from "../core/types";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  copySelected(): Promise<void>;
  /** Pastes what was copied last: nodes, files, a picture or a text; answers whether there was anything. */
  performPaste(options?: { event?: ClipboardEvent; anchor?: Point | null }): Promise<boolean | undefined>;

  closeContextMenu(): void;

  /** Puts the caret into the node, near enough to be read. */
  writeIn(node: CanvasNode): void;

  setTool(tool: "select" | "hand"): void;

  showPopover(kind: "help" | "stickers" | "settings"): void;
  /** A small visual mark on the canvas. */
  addSpecialNode(kind: string): void;

  /** Lays all top-level nodes out on a grid. */
  layoutNodes(): void;

  endTableCellEdit(mode?: "commit" | "cancel", next?: { row: number; col: number }): void;
}

export const inner = innerPart<Inner>();
