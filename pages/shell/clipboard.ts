/** Text, and beside it the same as markup for programs that show it. */
export interface Copied {
  text: string;
  html?: string;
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
  (await window.kelvoDesktop?.clipboard?.write(copied).catch(() => undefined))?.ok === true;

/** Answers whether the user can paste it now. */
export async function writeClipboard(copied: Copied): Promise<boolean> {
  if ("ownWindow" in document.documentElement.dataset)
    return (await writeInProgram(copied)) || writeInBrowser(copied);
  // A browser's tab pastes from the browser's clipboard, which the program may not reach; the canvas reads the program's.
  const [isWritten] = await Promise.all([writeInBrowser(copied), writeInProgram(copied)]);
  return isWritten;
}

/** Answers whether the text is on the clipboard now. */
export async function copyPlainText(value: unknown): Promise<boolean> {
  const text = String(value ?? "");
  return text.trim() !== "" && writeClipboard({ text });
}
