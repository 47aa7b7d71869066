import { isOwnWindow } from "../clipboard";

const FIELDS = "input, textarea:not([data-holds-copy]), [contenteditable]:not([contenteditable='false'])";

async function heldNow(): Promise<DataTransfer | undefined> {
  const answer = await window.kelvoDesktop?.clipboard.read().catch(() => undefined);
  if (!answer?.ok) return undefined;
  const { text, html, image } = answer.data;
  const held = new DataTransfer();
  if (text) held.setData("text/plain", text);
  if (html) held.setData("text/html", html);
  if (image) {
    const picture = await fetch(`data:${image.mime};base64,${image.base64}`);
    held.items.add(new File([await picture.blob()], "image.png", { type: image.mime }));
  }
  return held;
}

/** A field takes what the clipboard holds at that moment; what was copied just before may still be on its way there. */
export function installLatePaste(): void {
  // What a field copies is there at once, and newer.
  for (const type of ["copy", "cut"]) document.addEventListener(type, () => delete window.copyUnderWay, true);
  document.addEventListener(
    "paste",
    (event) => {
      const copying = window.copyUnderWay;
      const target = event.target as Element;
      const field = target.closest?.<HTMLElement>(FIELDS);
      if (!copying || !field || !isOwnWindow()) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const pasteAgain = async () => {
        const clipboardData = await heldNow();
        if (!clipboardData || !target.isConnected) return;
        const again = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
        const text = clipboardData.getData("text/plain");
        // A large photo comes late: its user may be writing elsewhere by then.
        if (!target.dispatchEvent(again) || !text) return;
        field.focus({ preventScroll: true });
        document.execCommand("insertText", false, text);
      };
      void copying.then(pasteAgain, pasteAgain);
    },
    true,
  );
}
