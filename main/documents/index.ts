/*
 * Turns a document, given as a path or as bytes, into plain text, choosing the reader by the
 * extension of its name. The path variant checks the file on disk first and then hands its bytes
 * to the buffer variant, where the choice is made. Known text, old Office formats and the four
 * packed formats are settled in that order; what remains is judged by its first part. Refusals
 * made here are DocErrors with a code.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import type { DocumentText } from "../../common/records/media";
import { DocError } from "./errors";
import { docxToText, pptxToText, xlsxToText } from "./office";
import { pdfToText } from "./pdf";
import { decodeText, tidy } from "./text";

export { DocError } from "./errors";
export { listZip, readZipEntry, type ZipEntryInfo } from "./zip";
export type { DocumentText };

const MAX_SOURCE_BYTES = 80 * 1024 ** 2;
/** How much of an unknown file is looked at, and read. */
const SNIFFED_BYTES = 2 * 1024 ** 2;

/**
 * Each piece but the last ends in a space; without it two extensions would merge into one.
 */
export const TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  (
    "txt text md markdown mdx csv tsv json jsonl ndjson yaml yml xml html htm css scss less js mjs cjs jsx ts " +
    "tsx vue svelte py java kt c h cc cpp hpp cs go rs rb php swift sh bash ps1 bat cmd sql log ini toml conf " +
    "env properties srt vtt ass"
  ).split(" "),
);
const LEGACY_HINT =
  "旧版 Office 二进制格式（.doc/.xls/.ppt）无法直接解析，请另存为 .docx/.xlsx/.pptx 后再拖入";

/**
 * A key also becomes the kind of the result, so a new one must be a valid kind.
 */
const READERS: Record<string, (bytes: Buffer) => string> = {
  pdf: pdfToText,
  docx: docxToText,
  pptx: pptxToText,
  xlsx: xlsxToText,
};

/** Lower-cased and without its dot; empty when the name has none. */
export const documentExtension = (path: string) => extname(path).slice(1).toLowerCase();

const tooLarge = () => new DocError("文档超过 80 MB，暂不支持", "TOO_LARGE");

/** The text of a document that has no path here; only the extension of its name counts. */
export function extractDocumentTextFromBuffer(source: Uint8Array, name = ""): DocumentText {
  if (!source?.length) throw new DocError("这个文件是空的", "EMPTY_FILE");
  if (source.length > MAX_SOURCE_BYTES) throw tooLarge();
  // A view of the same memory, not a copy; the offset matters when the source is a window into a
  // larger buffer.
  const bytes = Buffer.from(source.buffer, source.byteOffset, source.length);
  const extension = documentExtension(name);
  const result = (text: string, kind: DocumentText["kind"] = "text") => ({
    text,
    kind,
    extension,
    bytes: bytes.length,
  });
  if (TEXT_EXTENSIONS.has(extension)) return result(tidy(decodeText(bytes)));
  if (["doc", "xls", "ppt"].includes(extension)) throw new DocError(LEGACY_HINT, "LEGACY_OFFICE");
  // Own keys only, or a name ending in ".constructor" would find an inherited function.
  if (Object.hasOwn(READERS, extension)) {
    return result(READERS[extension](bytes), extension as DocumentText["kind"]);
  }
  const text = tidy(decodeText(bytes.subarray(0, SNIFFED_BYTES)));
  if (text.startsWith("{\\rtf")) throw new DocError(LEGACY_HINT, "LEGACY_OFFICE");
  // Tabs and line breaks are allowed. An unknown file with no text is refused, while an
  // empty-looking .txt gives "".
  if (text && !/[\u0000-\u0008\u000e-\u001f]/.test(text.slice(0, 400))) return result(text);
  throw new DocError(`不支持解析 .${extension || "未知"} 格式`, "UNSUPPORTED");
}

export async function extractDocumentText(path: string): Promise<DocumentText> {
  const file = String(path ?? "");
  if (!file) throw new DocError("没有收到文件路径", "EMPTY_PATH");
  // Whatever makes stat fail is reported as not found.
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile()) throw new DocError("文件不存在或已被移动", "NOT_FOUND");
  // Checked before the file is loaded into memory.
  if (found.size > MAX_SOURCE_BYTES) throw tooLarge();
  return extractDocumentTextFromBuffer(await readFile(file), file);
}
