import { type FieldsOf, kept } from "../../../common/node-fields";

export const cutFields = {
  /** Of a cut's film: the earlier exports, newest first. */
  versions: kept<{ src: string; durationSec: number; at: number }[]>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof cutFields> {}
}
