import { inflateRawSync, inflateSync } from "node:zlib";
import { failureOf } from "../../common/values";
import { DocError } from "./errors";
import { pdfContentToText } from "./pdf-content";
import { createPdfObjects, type PdfStream } from "./pdf-objects";
import { pdfPageToText } from "./pdf-page";
import { tidy } from "./text";

/** What one stream may unfold to, and all of them together. */
const STREAM_MAX = 64 * 1024 ** 2;
const DOCUMENT_MAX = 2 * STREAM_MAX;
const MOST_STREAMS = 200_000;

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
  if (data.length === 0) return null;
  for (const inflate of [inflateSync, inflateRawSync]) {
    try {
      return inflate(data, { maxOutputLength: maxBytes });
    } catch (error) {
      if (failureOf(error).code === "ERR_BUFFER_TOO_LARGE") return null;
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
  const objects = createPdfObjects();
  const streams: PdfStream[] = [];
  let left = DOCUMENT_MAX;
  function contentOf(dictionary: string, data: Buffer): Buffer | null {
    if (left <= 0 || NO_CONTENT.test(dictionary)) return null;
    const max = Math.min(STREAM_MAX, left);
    const content = unpack(data, max);
    left -= content?.length ?? max;
    return content;
  }

  let at = 0;
  let searched = 0;
  while (streams.length < MOST_STREAMS) {
    const keyword = bytes.indexOf("stream", searched, "latin1");
    searched = keyword + 6;
    if (keyword >= 0 && !isKeyword(bytes, keyword)) continue;
    const end = keyword < 0 ? -1 : bytes.indexOf("endstream", searched, "latin1");
    const between = bytes.toString("latin1", at, end < 0 ? bytes.length : keyword);
    const id = objects.addText(between);
    if (end < 0) break;
    let start = searched;
    if (bytes[start] === 13) start += 1;
    if (bytes[start] === 10) start += 1;
    const dictionary = between.slice(between.lastIndexOf("obj") + 1);
    let content: Buffer | null | undefined;
    const stream = {
      id,
      dictionary,
      content: () => (content ??= contentOf(dictionary, bytes.subarray(start, end))),
    };
    streams.push(stream);
    objects.addStream(stream);
    at = end + 9;
    searched = at;
  }

  const texts = streams.map((stream) => {
    const fonts = objects.fontsOf(stream);
    const parts = fonts.size > 0 ? objects.pageOf(stream) : [stream];
    const contents = parts.flatMap((part) => part.content() ?? []);
    if (fonts.size === 0) return contents[0] ? pdfContentToText(contents[0]) : "";
    return pdfPageToText(Buffer.concat(contents.flatMap((content) => [content, Buffer.from("\n")])), fonts);
  });
  const text = tidy(texts.filter((one) => one.trim()).join("\n\n"));
  if (text) return text;
  throw new DocError(
    "这份 PDF 读不出文字（多半是扫描件或图片型页面）",
    "PDF_NO_TEXT",
    "可以先把页面导出成图片，再把图片拖进画布",
  );
}
