/*
 * Reads and writes the system's clipboard by running small scripts in a browser page through
 * `evaluate`. Content crosses as base64, keyed by MIME type, and is decoded or encoded on this
 * side; the paths of copied files come from a second source that is asked at the same time. When
 * either source fails, a read goes on with nothing from it, while a failing write rejects.
 */
import type { Clipboard, ClipboardContent } from "../clipboard";
import type { Evaluate } from "./unseen-page";

export interface BrowserClipboardOptions {
  evaluate: Evaluate;
  /** Paths of files that were copied in a file manager. */
  copiedFiles(): Promise<string[]>;
}

const EMPTY = { text: "", html: "", image: null, files: [] };

// These run in the page: its functions get text and base64, because that is what the debugger carries.
const READ = `(async () => {
  const found = {};
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type).catch(() => null);
      if (!blob) continue;
      const address = await new Promise((resolve) => {
        const reader = new FileReader();
        reader.onload = () => resolve(reader.result);
        reader.readAsDataURL(blob);
      });
      found[type] = address.slice(address.indexOf(",") + 1);
    }
  }
  return found;
})()`;
/**
 * Only a function expression: `write` appends the call, with the parts as a JSON literal for its
 * argument.
 */
const WRITE = `(async (parts) => {
  const blobs = {};
  for (const [type, base64] of Object.entries(parts)) {
    blobs[type] = await (await fetch("data:" + type + ";base64," + base64)).blob();
  }
  await navigator.clipboard.write([new ClipboardItem(blobs)]);
})`;

/** The system's clipboard, reached through a page that has the right to it. */
export function createBrowserClipboard({ evaluate, copiedFiles }: BrowserClipboardOptions): Clipboard {
  return {
    async read() {
      const [found, files] = await Promise.all([
        evaluate(READ).catch(() => ({})),
        copiedFiles().catch(() => []),
      ]);
      // A type that was not found gives an empty buffer and so an empty text. The image is tested
      // on its own, to be null instead.
      const bytes = (type: string) => Buffer.from(found[type] ?? "", "base64");
      return {
        ...EMPTY,
        text: bytes("text/plain").toString("utf8"),
        html: bytes("text/html").toString("utf8"),
        image: found["image/png"] ? bytes("image/png") : null,
        files,
      };
    },
    async write({ text, html, image }: Partial<ClipboardContent>) {
      const parts: Record<string, string> = {};
      if (image) parts["image/png"] = Buffer.from(image).toString("base64");
      if (html) parts["text/html"] = Buffer.from(html).toString("base64");
      // A ClipboardItem needs at least one type, so a call without any content writes an empty
      // text.
      if (text || Object.keys(parts).length === 0) {
        parts["text/plain"] = Buffer.from(text ?? "").toString("base64");
      }
      await evaluate(`${WRITE}(${JSON.stringify(parts)})`);
    },
  };
}
