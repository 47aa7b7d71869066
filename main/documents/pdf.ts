import { inflateRawSync, inflateSync } from "node:zlib";
import { DocError } from "./errors";
import { pdfContentToText } from "./pdf-content";
import { tidy } from "./text";

/** What one stream may unfold to, and all of them together. */
const STREAM_MAX = 64 * 1024 ** 2;
const DOCUMENT_MAX = 2 * STREAM_MAX;

/**
 * Pictures, fonts, and data packed in ways that are not undone here. By chance their bytes hold text operators
 * too, and what stands between those is garbage.
 */
const NO_CONTENT =
  /\/(?:Subtype\s*\/(?:Image|Type1C|CIDFontType0C|OpenType)|Length1|(?:ASCII85|ASCIIHex|LZW|RunLength|CCITTFax|JBIG2|DCT|JPX)Decode)\b/;

/** Data that could not be unpacked is only worth reading when it was never packed. */
function looksBinary(bytes: Buffer): boolean {
  const start = bytes.subarray(0, 4096);
  const odd = start.filter(
    (byte) => byte < 9 || (byte > 13 && byte < 32) || (byte > 126 && byte < 160),
  ).length;
  return odd > start.length * 0.1;
}

/** The stream's content; null when there is nothing to read in it or it is larger than `maxBytes`. */
function unpack(data: Buffer, maxBytes: number): Buffer | null {
  for (const inflate of [inflateSync, inflateRawSync]) {
    try {
      return inflate(data, { maxOutputLength: maxBytes });
    } catch (error: any) {
      if (error.code === "ERR_BUFFER_TOO_LARGE") return null;
    }
  }
  return looksBinary(data) ? null : data;
}

/** The keyword that opens a stream stands after a dictionary or at the end of its line; else it is a word. */
function isKeyword(bytes: Buffer, at: number): boolean {
  const next = bytes[at + 6];
  return next === 10 || next === 13 || /(?:>>|^)\s*$/.test(bytes.toString("latin1", Math.max(0, at - 8), at));
}

export function pdfToText(bytes: Buffer): string {
  const texts: string[] = [];
  let left = DOCUMENT_MAX;
  let at = 0;
  while (left > 0) {
    const keyword = bytes.indexOf("stream", at, "latin1");
    if (keyword < 0) break;
    let start = keyword + 6;
    if (!isKeyword(bytes, keyword)) {
      at = start;
      continue;
    }
    if (bytes[start] === 13) start += 1;
    if (bytes[start] === 10) start += 1;
    const end = bytes.indexOf("endstream", start, "latin1");
    if (end < 0) break;
    const before = bytes.toString("latin1", Math.max(at, keyword - 2048), keyword);
    const dictionary = before.slice(before.lastIndexOf("obj") + 1);
    at = end + 9;
    if (NO_CONTENT.test(dictionary)) continue;
    const max = Math.min(STREAM_MAX, left);
    const content = unpack(bytes.subarray(start, end), max);
    left -= content?.length ?? max;
    const text = content ? pdfContentToText(content) : "";
    if (text.trim()) texts.push(text);
  }
  const text = tidy(texts.join("\n\n"));
  if (text) return text;
  throw new DocError(
    "这份 PDF 读不出文字（多半是扫描件或图片型页面）",
    "PDF_NO_TEXT",
    "可以先把页面导出成图片，再把图片拖进画布",
  );
}
