/** Text, and beside it the same as markup for programs that show it. */
export interface Copied {
  text: string;
  html?: string;
}

let copies = 0;

/** Counts a copy; answers whether it is still the last one. What is ready late must not displace what was copied since. */
export function beginCopy(): () => boolean {
  copies += 1;
  const own = copies;
  return () => own === copies;
}

/** A paste that comes before the copy has reached the clipboard waits for it, whichever script of the page takes it. */
export function copyUnderWay<Done>(copy: Promise<Done>): Promise<Done> {
  const ended = copy.finally(() => {
    if (window.copyUnderWay === ended) delete window.copyUnderWay;
  });
  window.copyUnderWay = ended;
  return ended;
}

async function writeInBrowser({ text, html }: Copied): Promise<boolean> {
  try {
    if (!html) await navigator.clipboard.writeText(text);
    else {
      const forms = Object.entries({ "text/plain": text, "text/html": html });
      const blobs = forms.map(([type, content]) => [type, new Blob([content], { type })]);
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
    }
    return true;
  } catch {
    return false;
  }
}

/** The main process writes without the window needing the focus. */
const writeInProgram = async (copied: Copied): Promise<boolean> =>
  (await window.kelvoDesktop?.clipboard.write(copied).catch(() => undefined))?.ok === true;

export const isOwnWindow = () => "ownWindow" in document.documentElement.dataset;

/** Answers whether the user can paste it now. */
export async function writeClipboard(copied: Copied): Promise<boolean> {
  beginCopy();
  if (isOwnWindow()) return (await writeInProgram(copied)) || writeInBrowser(copied);
  // A browser's tab pastes from the browser's clipboard, which the program may not reach; the canvas reads the program's.
  const [isWritten] = await Promise.all([writeInBrowser(copied), writeInProgram(copied)]);
  return isWritten;
}

/** The same for a picture of the media folder; `draw` makes the PNG that a browser's tab has to hand on itself. */
export async function writePicture(image: string, draw: () => Promise<Blob>): Promise<boolean> {
  beginCopy();
  const answer = await window.kelvoDesktop?.clipboard.write({ image }).catch(() => undefined);
  // What is no picture to the program is written as a text.
  const isHeld = answer?.ok === true && answer.data.kind !== "text";
  if (!isHeld || isOwnWindow()) return isHeld;
  try {
    await navigator.clipboard.write([new ClipboardItem({ "image/png": await draw() })]);
    return true;
  } catch {
    return false;
  }
}

/** Answers whether the text is on the clipboard now. */
export async function copyPlainText(value: unknown): Promise<boolean> {
  const text = String(value ?? "");
  return text.trim() !== "" && copyUnderWay(writeClipboard({ text }));
}
