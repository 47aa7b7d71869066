import type { Kit } from "./kit";

/** In the page: whether something is written there that would be lost with it. */
export const holdsWriting = ({ all, visible, fold, searches }: Kit) =>
  all<HTMLTextAreaElement>("textarea, [contenteditable]").some((field) => {
    if (!visible(field) || searches(field)) return false;
    if (field.localName !== "textarea") return field.isContentEditable && fold(field.textContent) !== "";
    return field.value !== field.defaultValue && fold(field.value) !== "";
  });
