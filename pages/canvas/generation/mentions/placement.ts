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

/** Below the caret's line, or above it where the canvas ends; never over the words that are being typed. */
export function placePicker(picker: HTMLElement, editor: HTMLElement, card: HTMLElement, area: HTMLElement) {
  const frame = card.getBoundingClientRect();
  const line = caretLine(editor);
  const width = Math.min(288, Math.max(200, frame.width - 2 * MARGIN));
  // Names wrap at the new width, so the height is read after it.
  picker.style.width = `${width}px`;
  const height = Math.min(TALLEST, picker.offsetHeight || 200);

  const left = Math.max(frame.left + MARGIN, Math.min(line.left, frame.right - width - MARGIN));
  const room = area.getBoundingClientRect();
  const below = line.bottom + GAP;
  const above = line.top - GAP - height;
  const top = below + height <= room.bottom - MARGIN || above < room.top + MARGIN ? below : above;

  const origin = (picker.offsetParent ?? card).getBoundingClientRect();
  picker.style.left = `${Math.round(left - origin.left)}px`;
  picker.style.top = `${Math.round(top - origin.top)}px`;
}
