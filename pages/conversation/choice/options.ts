import { cleanDisplayLabel } from "../../../common/option-label";
import type { QuestionOption } from "../../../common/records/agent";
import { escapeHtml } from "../../markup";

/** Options that answer nothing but ask for something else to choose from. */
const ACTIONS = /换一批|重抽|换一换|重新推荐|重推|查看其余|查看全部|跳过这一步/;
/** With fewer options the action is one of the choices. */
const ACTIONS_FROM = 3;

export const choiceOptionName = ({ label }: QuestionOption): string => cleanDisplayLabel(label ?? "");

/** Its name and its mark, as markup. */
export const optionName = (option: QuestionOption): string => escapeHtml(choiceOptionName(option));
export const optionBadge = ({ badge }: QuestionOption): string =>
  badge ? `<span class="badge accent">${escapeHtml(badge)}</span>` : "";

export const fieldRows = (fields: { label: string; value: string }[]): string =>
  fields
    .map(({ label, value }) => `<div><dt>${escapeHtml(label)}</dt><dd>${escapeHtml(value)}</dd></div>`)
    .join("");

export const chatChoiceFields = ({ fields }: QuestionOption): { label: string; value: string }[] =>
  (Array.isArray(fields) ? fields : []).filter((field) => field?.label && field.value);

export const isChoiceActionOption = (option: QuestionOption, count: number): boolean =>
  count >= ACTIONS_FROM &&
  chatChoiceFields(option).length === 0 &&
  (ACTIONS.test(choiceOptionName(option)) || ACTIONS.test(option.label));

export const choicePad = (number: number): string => String(number).padStart(2, "0");

/** What answers the question, and what asks for something else; both in their order. */
export function splitChoiceOptions(options: QuestionOption[]): {
  mainOptions: QuestionOption[];
  actionOptions: QuestionOption[];
} {
  const given = (Array.isArray(options) ? options : []).filter(({ label }) => label?.trim());
  const isAction = (option: QuestionOption) => isChoiceActionOption(option, given.length);
  const mainOptions = given.filter((option) => !isAction(option));
  if (mainOptions.length === 0) return { mainOptions: given, actionOptions: [] };
  return { mainOptions, actionOptions: given.filter(isAction) };
}
