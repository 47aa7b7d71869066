import type { LinkRoute } from "../../../common/records/media";

export interface LinkFields {
  /** What the user pasted: a link, a whole share text, or the number of a work. */
  url: string;
  /** What came of it last. Work under way is never a field: no reload or undo can bring it back. */
  linkStatus: "idle" | "ready" | "error";
  linkTitle?: string;
  linkVia?: LinkRoute | "";
  platform?: string;
  isImageNote?: boolean;
  resolvedMediaUrl?: string;
  bytes?: number;
  trim: { open: boolean; start: number; end: number };
  errorCode?: string;
  errorTitle?: string;
  /** The content for which its height was measured. */
  linkFitKey?: string;
}

declare module "../core/types" {
  interface CanvasNode extends Partial<LinkFields> {}
}
