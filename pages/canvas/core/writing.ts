const FIELDS = "input, textarea, [contenteditable]:not([contenteditable='false'])";

/** Whether somebody writes: a field with text in it has the keyboard; with `orBegins` also one that is still empty. */
export function isWriting(orBegins = false): boolean {
  const field = document.activeElement;
  if (!field?.matches(FIELDS)) return false;
  return orBegins || !!("value" in field ? field.value : field.textContent);
}
