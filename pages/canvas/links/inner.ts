import { innerPart } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { LinkWork } from "./resolve";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  extractLinkAudio(node: CanvasNode): Promise<void>;
  openLinkTrim(node: CanvasNode): void;
  closeLinkTrim(node: CanvasNode): void;
  /** Records the chosen part into a clip of its own, which takes as long as the part. */
  applyLinkTrim(node: CanvasNode): Promise<void>;

  /** What is being done for which link right now. */
  readonly linkWork: Map<string, LinkWork>;
  /** Finds the work behind a link and puts its film or pictures beside the card. */
  resolveLinkNode(node: CanvasNode): Promise<void>;

  /** Links can be resolved by a service; only the cards' words depend on it. */
  readonly linkServiceReady: boolean;
  refreshTikhubStatus(): Promise<boolean>;
  openTikhubSettings(): Promise<void>;
  installYtdlp(node: CanvasNode): Promise<void>;
}

export const inner = innerPart<Inner>();
