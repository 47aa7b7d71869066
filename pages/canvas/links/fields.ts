import { type FieldsOf, kept, measured } from "../../../common/node-fields";
import type { LinkRoute } from "../../../common/records/media";

const always = {
  /** What the user pasted: a link, a whole share text, or the number of a work. */
  url: kept<string>({ isRead: true, take: String }),
  /** What came of it last. Work under way is never a field: no reload or undo can bring it back. */
  linkStatus: kept<"idle" | "ready" | "error">(),
  trim: kept<{ open: boolean; start: number; end: number }>(),
};
export type LinkFields = Required<FieldsOf<typeof always>>;

export const linkFields = {
  ...always,
  linkTitle: kept<string>(),
  linkVia: kept<LinkRoute | "">(),
  platform: kept<string>({ isRead: true, take: String }),
  isImageNote: kept<boolean>(),
  resolvedMediaUrl: kept<string>({ isRead: true, take: String }),
  bytes: kept<number>(),
  errorCode: kept<string>(),
  errorTitle: kept<string>(),
  /** The content for which its height was measured. */
  linkFitKey: measured<string>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof linkFields> {}
}
