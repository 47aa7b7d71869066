import type { QuestionOption } from "../../../common/records/agent";
import { chatChoiceFields, choiceOptionName } from "./options";

/** "list": few options, each with room; "pills": short words side by side; "rows": one below the other. */
export type ChoiceLayout = "list" | "pills" | "rows" | "wall" | "carousel";

const MANY = 8;
/** A text of this length is worth a card. */
const LONG_TEXT = 48;
const SHORT_NAME = 8;
/** Its ideas are told in fields, also when there are only one or two. */
const IDEA_HEADER = "抽一组祝福创意";

export function choiceLayout(options: QuestionOption[], header: string): ChoiceLayout {
  const count = options.length;
  if (count >= MANY) return "carousel";
  const hasFields = options.some((option) => chatChoiceFields(option).length > 0);
  const hasLongText = options.some(({ description = "" }) => description.length >= LONG_TEXT);
  if (hasFields && (count >= 3 || header === IDEA_HEADER)) return "wall";
  if (hasLongText && count >= 4) return "wall";
  if (count <= 3) return "list";
  const isShort = options.every(
    (option) => !option.description?.trim() && choiceOptionName(option).length <= SHORT_NAME,
  );
  return isShort ? "pills" : "rows";
}
