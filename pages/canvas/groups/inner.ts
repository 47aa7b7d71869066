import { innerPart } from "../core/canvas";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** Ends the offer to take a tidy back; with `keep` false the children return to their old places. */
  confirmTidy(keep: boolean): void;
  beginGroupRename(id: string): void;
  /** Leaves the rename field; without a text the old name stays. */
  endGroupRename(id: string, text?: string): void;
  setGroupColor(id: string, color: string): void;
}

export const inner = innerPart<Inner>();
