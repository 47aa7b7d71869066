/*
 * Declares the fields a group adds and merges their types into every CanvasNode.
 */
import { type FieldsOf, kept } from "../../../common/node-fields";

export const groupFields = {
  label: kept<string>(),
  groupColor: kept<string>(),
  collapsed: kept<boolean>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof groupFields> {}
}
