import { type FieldsOf, kept } from "../../../common/node-fields";

export const kindFields = {
  /** The icon of a label. */
  sticker: kept<string>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof kindFields> {}
}
