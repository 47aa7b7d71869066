/*
 * Declares the node field for a film's reverse prompt result and merges its type into
 * `CanvasNode`.
 */
import { type FieldsOf, ofMedium } from "../../../common/node-fields";
import type { ReversePromptResult } from "../../../common/records/reverse-prompt";

export const videoToolFields = {
  videoReverseData: ofMedium<ReversePromptResult>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof videoToolFields> {}
}
