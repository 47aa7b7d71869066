import { innerPart } from "../core/canvas";
import type { CanvasNode } from "../core/types";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** Lets the user add files to what a node's generation refers to. */
  pickReferences(node: CanvasNode, accept?: string): void;
  /** The same with files that are already at hand. */
  addReferences(node: CanvasNode, files: File[]): Promise<void>;
}

export const inner = innerPart<Inner>();
