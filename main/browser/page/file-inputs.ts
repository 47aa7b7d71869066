/*
 * Lists the file inputs of a page and picks the one an upload should use. The functions that run
 * in the page share one query, so an input's `idx` leads back to the same element as long as the
 * page has not changed in between. The choice itself works on plain records and touches no
 * element.
 */
import type { FileInputItem } from "../../../common/records/browser";
import type { Kit } from "./kit";
import { KIND_EXTENSIONS, type UploadKind } from "./upload-files";

/** In the page: all file inputs, and the places of those that match the selector. */
export function scanFileInputs({ all, visible }: Kit, selector: string) {
  const elements = all<HTMLInputElement>('input[type="file" i]');
  // An `aria-label` wins over a label that names the input's id, and that over one wrapped around
  // it. The id is escaped, since a quote in it would break the selector.
  const labelOf = (input: HTMLInputElement) => {
    const named = input.id && document.querySelector(`label[for="${CSS.escape(input.id)}"]`);
    const label = (named || input.closest("label"))?.textContent?.trim();
    return (input.getAttribute("aria-label") || label || "").slice(0, 60);
  };
  const inputs = elements.map(
    (input, idx): FileInputItem => ({
      idx,
      id: input.id,
      name: input.name,
      accept: input.accept,
      multiple: input.multiple,
      disabled: input.disabled,
      visible: visible(input),
      label: labelOf(input),
    }),
  );
  try {
    // An empty selector keeps all inputs. An invalid one makes `matches` throw, and the caller
    // then gets the message together with the full list.
    const matching = inputs.filter(({ idx }) => !selector || elements[idx].matches(selector));
    return { inputs, matching, selectorError: "" };
  } catch (error) {
    return { inputs, matching: [], selectorError: (error as Error).message || "无效 CSS 选择器" };
  }
}

/** In the page. */
export const fileInputAt = ({ all }: Kit, position: number) => all('input[type="file" i]')[position];

/**
 * The kind's word or one of its extensions anywhere in `accept` is enough. An empty `accept` suits
 * no kind and is left to `takesAnything`.
 */
export const suits = ({ accept }: FileInputItem, kind: UploadKind) =>
  [kind, ...KIND_EXTENSIONS[kind]].some((word) => accept.toLowerCase().includes(word));

export const takesAnything = ({ accept }: FileInputItem) => accept.trim() === "" || accept.includes("*/*");

/** Never a disabled one. */
export function chooseFileInput(
  pool: FileInputItem[],
  kind?: UploadKind,
  index?: number,
): FileInputItem | undefined {
  // In a pool with `idx` 2 and 5, index 5 finds the second by `idx`, and index 1 finds the same
  // one by position. If the named input is disabled, no other takes its place.
  if (index !== undefined && Number.isInteger(index) && index >= 0) {
    const named = pool.find(({ idx }) => idx === index) ?? pool[index];
    return named?.disabled ? undefined : named;
  }
  const usable = pool.filter(({ disabled }) => !disabled);
  const firstVisible = (inputs: FileInputItem[]) => inputs.find(({ visible }) => visible) ?? inputs.at(0);
  // Inputs that suit the kind come first, visible ones ahead of hidden; then one that takes
  // anything; and last any usable input.
  const fitting =
    kind && (firstVisible(usable.filter((one) => suits(one, kind))) ?? usable.find(takesAnything));
  return fitting ?? firstVisible(usable);
}
