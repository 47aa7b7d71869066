/*
 * Reads the system clipboard into plain data and writes one picture, html or text to it, in that
 * order of preference. Writes take a number from a shared counter, and one that is overtaken while
 * it converts a picture or retries text gives up with SUPERSEDED. Text is read back after writing,
 * while pictures and html are written once.
 */
import { stat } from "node:fs/promises";
import { basename, extname, isAbsolute, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import {
  type ClipboardData,
  type ClipboardWrite,
  type ClipboardWritten,
  mediaKindOf,
} from "../../common/records/media";
import type { Clipboard, Pictures } from "../../host";
import { bytesOf } from "./bytes";
import { MediaError } from "./errors";
import type { Materials } from "./material";

export interface ClipboardServiceOptions {
  clipboard: Clipboard;
  pictures: Pick<Pictures, "convert" | "measure">;
  materials: Materials;
  mediaDir: () => string;
}

const MAX_TEXT = 200 * 1024;
const ATTEMPTS = 4;
const PAUSE_MS = 30;

const fileKindOf = (path: string) =>
  extname(path).toLowerCase() === ".opus" ? "audio" : (mediaKindOf(path) ?? "document");

/**
 * Line ends may come back changed, so "a\r\nb" counts as equal to "a\nb".
 */
const sameText = (a: string, b: string) => a.replaceAll("\r", "") === b.replaceAll("\r", "");

/** The system's clipboard, which every program on the desktop writes to. */
export function createClipboardService({
  clipboard,
  pictures,
  materials,
  mediaDir,
}: ClipboardServiceOptions) {
  let lastWrite = 0;

  async function read(): Promise<ClipboardData> {
    const held = await clipboard.read();
    const files: ClipboardData["files"] = [];
    // A path listed twice is reported once; folders and files that are gone are left out.
    for (const path of new Set(held.files)) {
      const stats = await stat(path).catch(() => undefined);
      if (!stats?.isFile()) continue;
      files.push({
        path,
        name: basename(path),
        bytes: stats.size,
        kind: fileKindOf(path),
      });
    }
    return {
      text: held.text.slice(0, MAX_TEXT),
      html: held.html.slice(0, MAX_TEXT),
      image: held.image && { base64: Buffer.from(held.image).toString("base64"), mime: "image/png" },
      files,
    };
  }

  /** The picture as PNG; nothing for what is none. */
  async function pictureOf(value: string): Promise<Buffer | null> {
    const toPng = (source: string | Buffer) => pictures.convert(source, { format: "png" });
    // Base64 has no dot, so bare picture data is never taken for a name such as "a.png".
    const isName = !value.includes("/") && /\.\w{2,5}$/.test(value);
    try {
      if (isName) return await toPng(join(mediaDir(), basename(value)));
      // Data addresses match here too, and so does the base64 of a JPEG, which begins with "/9j/"
      // and looks like an absolute path. Therefore only a result ends the search, and otherwise
      // the value is decoded below.
      if (/^[a-z][a-z-]+:/i.test(value) || isAbsolute(value)) {
        const found = await materials.withMaterial(value, toPng);
        if (found) return found;
      }
      return await toPng(bytesOf(value));
    } catch {
      // Every failure counts as no picture, so write goes on to the html or text that came along.
      return null;
    }
  }

  async function writeText(text: string, turn: number): Promise<ClipboardWritten> {
    // Another program may hold the clipboard for a moment, and then nothing was written.
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      // Checked before each attempt, or a retry could put old text over a newer copy.
      if (turn !== lastWrite) throw new MediaError("已有更新的复制操作", "SUPERSEDED");
      await clipboard.write({ text });
      const held = await clipboard.read();
      // A picture still on the clipboard means that the earlier content was not replaced, even if
      // the text matches.
      if (sameText(held.text, text) && !held.image) return { kind: "text", length: text.length };
      await sleep(PAUSE_MS);
    }
    throw new MediaError("未能写入系统剪贴板", "CLIPBOARD_FAILED");
  }

  async function write(value: ClipboardWrite): Promise<ClipboardWritten> {
    lastWrite += 1;
    const turn = lastWrite;
    const { text = "", html, image } = typeof value === "string" ? { text: value } : (value ?? {});
    const picture = image ? await pictureOf(image) : null;
    // Conversion takes time, and a later write may have begun meanwhile. Nothing is awaited
    // between this check and the write that follows.
    if (turn !== lastWrite) throw new MediaError("已有更新的复制操作", "SUPERSEDED");
    if (picture) {
      await clipboard.write({ image: picture });
      const { width = 0, height = 0 } = (await pictures.measure(picture)) ?? {};
      return { kind: "image", width, height };
    }
    if (html) {
      await clipboard.write({ text, html });
      return { kind: "html", length: text.length, htmlLength: html.length };
    }
    return writeText(text, turn);
  }

  return { read, write };
}
