import { type FieldsOf, kept } from "../../../common/node-fields";

export const panelFields = {
  /** On a card that waits for a panel's picture: the node or panel instance that it was made for. */
  placeholderFor: kept<string>(),
  /** When that card was made, in milliseconds. */
  createdAt: kept<number>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof panelFields> {}
}
