const MARGIN = 8;
const GAP = 4;
const TALLEST = 360;

/** The line on which the caret stands; an empty editor has none that could be measured. */
function caretLine(editor: HTMLElement) {
  const selection = getSelection();
  const boxes = selection?.rangeCount ? selection.getRangeAt(0).getClientRects() : [];
  const line = boxes[boxes.length - 1];
  if (line && (line.width > 0 || line.height > 0)) return line;
  const { left, top } = editor.getBoundingClientRect();
  return { left: left + 5, top: top + 9, bottom: top + 31 };
}

/** Below the caret's line, or above it where the card ends; never outside the canvas area. */
export function placePicker(picker: HTMLElement, editor: HTMLElement, card: HTMLElement, area: HTMLElement) {
  const frame = card.getBoundingClientRect();
  const line = caretLine(editor);
  const width = Math.min(288, Math.max(200, frame.width - 2 * MARGIN));
  // Names wrap at the new width, so the height is read after it.
  picker.style.width = `${width}px`;
  const height = Math.min(TALLEST, picker.scrollHeight || 200);

  const left = Math.max(MARGIN, Math.min(line.left - frame.left, frame.width - width - MARGIN));
  const below = line.bottom - frame.top + GAP;
  const above = line.top - frame.top - height - GAP;
  const wanted = below + height <= frame.height - MARGIN || above < MARGIN ? below : above;
  const inCard = Math.max(MARGIN, Math.min(wanted, frame.height - height - MARGIN));
  const lowest = area.getBoundingClientRect().bottom - frame.top - height - MARGIN;

  const origin = (picker.offsetParent ?? card).getBoundingClientRect();
  picker.style.left = `${Math.round(left + frame.left - origin.left)}px`;
  picker.style.top = `${Math.round(Math.min(inCard, lowest) + frame.top - origin.top)}px`;
}
