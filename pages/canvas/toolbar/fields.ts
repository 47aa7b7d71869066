import { type FieldsOf, kept } from "../../../common/node-fields";

export const toolbarFields = {
  /** The settings of a picture's tools, by tool. */
  toolDraft: kept<Record<string, object>>(),
  /** Those of a film's. */
  videoDraft: kept<Record<string, object>>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof toolbarFields> {}
}
