/*
 * Checks that documents turn into the text a person would see, and that damaged, oversized or
 * hostile ones end soon with a known code. The inputs are built in memory: zip packs the parts of
 * an Office file, while pdf and chinesePdf lay out the objects of a PDF. From there read hands
 * back the bare text, and failure hands back the DocError of a refusal so that its code, message
 * or hint can be compared. The last test alone goes through a path on disk, where the checks made
 * before reading matter.
 */
import { mkdtempSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { deflateRawSync, deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { zip as pack } from "../../build/zip.mjs";
import { DocError, documentExtension, extractDocumentText, extractDocumentTextFromBuffer, listZip } from ".";
import { pdf } from "./files.fixture";

const zip = (parts: Record<string, string | Buffer>, comment = "") => pack(Object.entries(parts), comment);
const read = (bytes: Uint8Array, name: string) => extractDocumentTextFromBuffer(bytes, name).text;

/**
 * The closing throw stands outside the try, so a document that is read by mistake fails the test
 * instead of being caught as its own error.
 */
function failure(bytes: Uint8Array, name: string): DocError {
  try {
    read(bytes, name);
  } catch (error) {
    expect(error).toBeInstanceOf(DocError);
    return error as DocError;
  }
  throw new Error("it was read");
}

test("plain files come out in the encoding they were written in", () => {
  // 你好，世界 in the encoding of older Chinese files.
  const old = Buffer.from("c4e3bac3a3accac0bde7", "hex");
  // Ten bytes make five characters, repeated to 400 bytes. The upper-case extension must count as
  // txt too.
  expect(read(Buffer.concat(Array(40).fill(old)), "旧稿.TXT")).toBe("你好，世界".repeat(40));
  expect(read(Buffer.concat([Buffer.from([0xff, 0xfe]), Buffer.from("你好", "utf16le")]), "a.txt")).toBe(
    "你好",
  );
  // The mark FE FF puts the high byte first, so 4F 60 is U+4F60.
  expect(read(Buffer.from([0xfe, 0xff, 0x4f, 0x60]), "a.txt")).toBe("你");
  expect(read(Buffer.from("\uFEFF 一 \r\n\n\n\n二\t\n"), "a.md")).toBe("一\n\n二");
  // Three bytes that are invalid in UTF-8 follow 300 good ones. They must become three replacement
  // characters and not tip the whole file into the older encoding.
  const stray = Buffer.concat([Buffer.from("你好".repeat(50)), Buffer.from([0xff, 0xff, 0xff])]);
  expect(read(stray, "a.txt")).toBe(`${"你好".repeat(50)}\uFFFD\uFFFD\uFFFD`);
  expect(read(Buffer.from(" \n "), "a.txt")).toBe("");
});

test("an unknown file is read when it is text, and its first part only", () => {
  // The text stops at 2 MB, but the reported size stays that of the whole 3 MB source.
  const long = extractDocumentTextFromBuffer(Buffer.alloc(3 * 1024 ** 2, "a"), "a.dat");
  expect([long.text.length, long.bytes, long.extension]).toEqual([2 * 1024 ** 2, 3 * 1024 ** 2, "dat"]);
  expect(read(Buffer.from("说明"), "README")).toBe("说明");
  expect(failure(Buffer.from([1, 2, 3]), "a.bin").message).toBe("不支持解析 .bin 格式");
  expect(failure(Buffer.from("{\\rtf1\\ansi \\'c4\\'e3}"), "a.rtf").code).toBe("LEGACY_OFFICE");
  expect(failure(Buffer.from([1, 2, 3]), "a").message).toBe("不支持解析 .未知 格式");
  expect([".bashrc", "a.", "x.y/b", "C.MD"].map(documentExtension)).toEqual(["", "", "", "md"]);
});

test("a Word document keeps paragraphs, tabs, breaks and table rows", () => {
  // The empty w:tabs must not count as a w:tab, so names are compared whole. The blank line before
  // the table comes from the paragraph's end plus the line break in this template.
  const body = `<w:body>
    <w:p><w:pPr><w:tabs/></w:pPr><w:r><w:t>甲 &amp; &#20057;</w:t><w:tab/><w:t>丙</w:t><w:br w:type="x"/><w:t>丁</w:t></w:r></w:p>
    <w:tbl><w:tr><w:tc><w:p><w:t>一</w:t></w:p></w:tc></w:tr></w:tbl></w:body>`;
  expect(read(zip({ "word/document.xml": body }), "a.docx")).toBe("甲 & 乙\t丙\n丁\n\n一");
  expect(failure(zip({ "word/other.xml": body }), "a.docx").code).toBe("BAD_DOCX");
  expect(failure(Buffer.from("no archive at all, only text"), "a.docx").code).toBe("BAD_ZIP");
});

test("a Word document says what it shows, once: no deleted words, no field codes, no measures, no copies", () => {
  const box = (text: string) => `<w:txbxContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:txbxContent>`;
  // This fallback is nested in another one below, with one more box after it. Leaving out must run
  // to the outer closing tag; stopping at the inner one would show the box text twice.
  const copy = `<mc:Fallback><w:pict>${box("限时价")}</w:pict></mc:Fallback>`;
  // The character comes from the code 1F60A in the tag, and its fallback is dropped, so it appears
  // once.
  const emoji = `<mc:AlternateContent><mc:Choice><w16se:symEx w16se:char="1F60A"/></mc:Choice><mc:Fallback><w:t>😊</w:t></mc:Fallback></mc:AlternateContent>`;
  // The range marks share their first letters with w:moveFrom but enclose nothing themselves, and
  // the self-closing w:instrText must not swallow what follows it.
  const body = `<w:p><w:r><mc:AlternateContent><mc:Choice><wp:positionH><wp:posOffset>2160</wp:posOffset></wp:positionH>
    <wp:positionV><wp:align>top</wp:align></wp:positionV>${box("限时价")}<wp14:pctWidth>0</wp14:pctWidth></mc:Choice>
    <mc:Fallback><mc:AlternateContent>${copy}</mc:AlternateContent>${box("限时价")}</mc:Fallback></mc:AlternateContent></w:r></w:p>
    <w:p><w:del><w:r><w:delText xml:space="preserve">旧词</w:delText></w:r></w:del><w:ins><w:r><w:t>新词</w:t></w:r></w:ins></w:p>
    <w:p><w:moveFromRangeStart w:id="1"/><w:moveFrom><w:r><w:t>移走</w:t></w:r></w:moveFrom><w:moveFromRangeEnd/></w:p>
    <w:p><w:r><w:instrText/><w:instrText> PAGE </w:instrText></w:r><w:r><w:t>三</w:t></w:r></w:p>
    <w:p><w:r><w:fldChar><w:fldData>CNDJ6nn5</w:fldData></w:fldChar><w:t>开心</w:t>${emoji}</w:r></w:p>`;
  expect(read(zip({ "word/document.xml": body }), "a.docx")).toBe("限时价\n\n新词\n\n三\n\n开心😊");
});

test("an archive opens with the longest comment and with a directory cut short", () => {
  const parts = { a: "1", b: "2" };
  // 65535 is the most that the two-byte length of a comment can hold, which puts the end record as
  // far from the end of the file as it can be.
  expect(listZip(zip(parts, "x".repeat(65535)))).toHaveLength(2);
  const cut = zip(parts);
  // The end record takes 22 bytes and the last directory entry 46 plus its one-letter name.
  // Zeroing that entry's signature leaves "a" as the only readable one.
  cut.writeUInt32LE(0, cut.length - 22 - 47);
  expect(listZip(cut).map(({ name }) => name)).toEqual(["a"]);
});

test("slides come in the order of their numbers, without the empty ones", () => {
  const slide = (text: string) =>
    `<a:p><a:pPr/><a:r><a:t>${text}</a:t></a:r><a:r><a:t>&lt;</a:t></a:r></a:p>`;
  // The archive holds slide10 first, so neither archive order nor alphabetical order gives the
  // right result. Page numbers count positions: slide10 is third, and the empty slide2 keeps its
  // number though it is not shown.
  const deck = zip({
    "ppt/slides/slide10.xml": slide("十"),
    "ppt/slides/slide2.xml": "<a:p/>",
    "ppt/slides/slide1.xml": slide("一"),
  });
  expect(read(deck, "a.pptx")).toBe("【第 1 页】\n一<\n\n【第 3 页】\n十<");
});

test("cells of a workbook stand in their columns", () => {
  // Cells without a reference take the next free column, and so does ZZZZZZ4, which lies past the
  // last column: it lands in the fourth, after 7. A shared index that does not exist gives an
  // empty cell. The 18-digit number must stay as written, since a JavaScript number cannot hold
  // all its digits.
  const sheet = `<cols><col/></cols><row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1" s="1"/><c r="c1"><v>3.5</v></c></row>
    <row><c r="A2"><v> </v></c></row><row/>
    <row><c t="inlineStr"><is><t>甲</t></is></c><c t="s"><v>9</v></c><c><f>A1</f><v>7</v></c><c r="ZZZZZZ4"><v>8</v></c></row>
    <row><c><v>19.899999999999999</v></c><c t="n"><v>440106199001011234</v></c><c t="str"><v>1.50</v></c></row>`;
  const book = zip({
    "xl/sharedStrings.xml": "<sst><si><t>共</t><t>享</t></si><si/></sst>",
    "xl/worksheets/sheet1.xml": sheet,
  });
  expect(read(book, "a.xlsx")).toBe("【工作表 1】\n共享\t\t3.5\n甲\t\t7\t8\n19.9\t440106199001011234\t1.50");
});

test("a PDF gives the text of its streams, whatever state its tables are in", () => {
  // A kern of -20 is too small for a space. The second line holds an escaped bracket, the octal
  // code 101 for A, and a backslash that joins two lines.
  const first = "BT [(Hel) -20 (lo)] TJ 0 -14 Td (a\\)\\101\\\n) Tj ET";
  // This stream is not packed. An odd count of hex digits is filled up with a zero, so 486 becomes
  // 48 60.
  const second = { dictionary: "", data: Buffer.from("BT <00480069> Tj T* <486> Tj ET") };
  expect(read(pdf(first, second), "a.pdf")).toBe("Hello\na)A\n\nHi\nH`");
  // The word "stream" inside a title must not be taken for the start of one.
  const title = Buffer.from("<< /Title (a stream of words) >>\n");
  expect(read(Buffer.concat([title, pdf(first)]), "a.pdf")).toBe("Hello\na)A");
});

/** A page whose font says what its codes mean; its objects are packed, as most programs write them. */
function chinesePdf(page: string, more?: string): Buffer {
  // Codes 1 and 2 are named singly, 3 and 4 count up from 4E00, and 5 and 6 take their characters
  // from a list.
  const codes =
    "1 begincodespacerange <0000> <FFFF> endcodespacerange 2 beginbfchar <0001> <4F60> <0002> <597D> endbfchar 2 beginbfrange <0003> <0004> <4E00> <0005> <0006> [<4E09> <56DB>] endbfrange";
  // The four objects are numbered 10 to 13. The page has no font itself: it is found through its
  // parent 11, then 12 and 13, whose map is stream 2. The streams are numbered by their place in
  // the call to pdf, which is why the extra one is 4.
  const objects = [
    `<< /Type /Page /Contents [1 0 R${more ? " 4 0 R" : ""}] /Parent 11 0 R >> `,
    "<< /Type /Pages /Resources << /Font 12 0 R >> >> ",
    "<< /F1 13 0 R >> ",
    "<< /ToUnicode 2 0 R >> ",
  ];
  // Pairs of object number and offset, the offset counted from the first object; /First is
  // therefore the length of this list.
  const offsets = objects
    .map((_, index) => `${10 + index} ${objects.slice(0, index).join("").length} `)
    .join("");
  const data = deflateSync(offsets + objects.join(""));
  const stored = { dictionary: `/Type /ObjStm /N 4 /First ${offsets.length}`, data };
  return more ? pdf(page, codes, stored, more) : pdf(page, codes, stored);
}

test("a PDF's codes are read as the characters they stand for, and lines as they stand on the page", () => {
  // The replacement text 9875 stands in for code 3 in the marked part. A kern of -300 is wide
  // enough for a space, one of 20 is not.
  const page = `BT /F1 9 Tf 1 0 0 1 5 90 Tm <0001> Tj 9 0 Td <0002> Tj ET
    BT 1 0 0 1 23 90 Tm /Span << /ActualText <FEFF9875> >> BDC <0003> Tj EMC 0 -12 Td [<0003> -300 <0004> 20 <00050006>] TJ ET`;
  expect(read(chinesePdf(page), "a.pdf")).toBe("你好页\n一 丁三四");
});

test("a font that is set in one of a page's streams holds in the next", () => {
  // The second stream sets no font, so its code can only be read with the one from the first.
  const bytes = chinesePdf("BT /F1 9 Tf 5 90 Td <0001> Tj ET", "BT 5 70 Td <0002> Tj ET");
  expect(read(bytes, "a.pdf")).toBe("你\n好");
});

test.each([
  ["9 0 Td <0002> Tj", "你好"],
  ["100 0 Td <0002> Tj", "你\t好"],
  ["14 0 Td <0002> Tj 14 0 Td <0003> Tj", "你好一"],
  ["14 0 Td <0002> Tj 20 0 Td <0003> Tj", "你\t好\t一"],
  ["1 0 0 1 19 90 Tm <0002> Tj", "你\t好"],
  ["1 0 0 1 100 90 Tm <0002> Tj", "你\t好"],
  ["1 0 0 1 100 91 Tm <0002> Tj", "你\t好"],
  ["/F2 9 Tf 9 0 Td (a) Tj 8 0 Td (b) Tj", "你a b"],
  // Side by side, with the first cell drawn last.
  ["-50 0 Td <0002> Tj", "你\t好"],
])("cells of a row in a PDF stand apart: %s", (second, text) => {
  // The first character is 9 units wide and ends at x 14. A step of 9 therefore touches it, while
  // a step of 14 leaves a gap of 5, which counts as spacing when it repeats evenly.
  const page = `BT /F1 9 Tf 1 0 0 1 5 90 Tm <0001> Tj ${second} ET`;
  expect(read(chinesePdf(page), "a.pdf")).toBe(text);
});

test("pictures and sealed pages of a PDF give no garbage", () => {
  // The text operators follow control bytes, once in an image and once in a stream that does not
  // say what it is; neither may be shown as text.
  const data = Buffer.from("\u0001\u0002\u0003BT (garbage) Tj ET");
  const scan = pdf({ dictionary: "/Subtype /Image /Filter /DCTDecode", data }, { dictionary: "", data });
  const error = failure(scan, "a.pdf");
  expect([error.code, error.hint]).toEqual(["PDF_NO_TEXT", "可以先把页面导出成图片，再把图片拖进画布"]);
});

const MB = 1024 ** 2;
/**
 * Joins the local header of one archive, 30 bytes plus a 17-letter name, to a 100 MB bomb and the
 * directory of another. The packed size, the unpacked size and the directory's offset are then
 * overwritten, so the budget is charged ten bytes and only the limit while unpacking can stop it.
 */
const lying = () => {
  const bytes = zip({ "word/document.xml": "x" });
  const bomb = deflateRawSync(Buffer.alloc(100 * MB));
  const honest = zip({ "word/document.xml": Buffer.alloc(0) });
  // The directory promises ten bytes.
  const end = honest.subarray(honest.length - 22 - 46 - 17);
  const local = bytes.subarray(0, 30 + 17);
  end.writeUInt32LE(bomb.length, 20);
  end.writeUInt32LE(10, 24);
  end.writeUInt32LE(local.length + bomb.length, end.length - 6);
  return Buffer.concat([local, bomb, end]);
};
const sheetOf = (rows: string, strings = "") =>
  zip({ "xl/sharedStrings.xml": strings, "xl/worksheets/sheet1.xml": rows });

// An empty code means that the document is read. In the far cells each row costs 16385, one
// character and 16384 columns, so the 64 MB budget runs out at row 4096.
test.each([
  ["a part of gigabytes", "a.docx", () => zip({ "word/document.xml": Buffer.alloc(100 * MB) }), "TOO_LARGE"],
  ["a part larger than it says", "a.docx", lying, "BAD_DOCX"],
  ["brackets that never close", "a.docx", () => zip({ "word/document.xml": Buffer.alloc(10 * MB, "<") }), ""],
  [
    "text boxes that never close",
    "a.docx",
    () => zip({ "word/document.xml": "<mc:Fallback>".repeat(MB) }),
    "",
  ],
  ["lines without end", "a.docx", () => zip({ "word/document.xml": Buffer.alloc(20 * MB, " \n") }), ""],
  [
    "one text in a million cells",
    "a.xlsx",
    () => sheetOf(`<row>${'<c t="s"><v>0</v></c>'.repeat(1e5)}</row>`, `<si>${"长".repeat(1e6)}</si>`),
    "TOO_LARGE",
  ],
  [
    "a million far cells",
    "a.xlsx",
    () => sheetOf('<row><c r="XFD1"><v>1</v></c></row>'.repeat(1e6)),
    "TOO_LARGE",
  ],
  [
    "PDF streams of gigabytes",
    "a.pdf",
    () => pdf(...Array(20).fill({ dictionary: "", data: deflateSync(Buffer.alloc(100 * MB)) })),
    "PDF_NO_TEXT",
  ],
  ["PDF texts that never close", "a.pdf", () => pdf(`BT ET (${"\\(".repeat(4 * MB)}`), "PDF_NO_TEXT"],
  ["a PDF page of nothing but numbers", "a.pdf", () => chinesePdf("1 ".repeat(10 * MB)), "PDF_NO_TEXT"],
  ["spaces without end", "a.txt", () => Buffer.concat([Buffer.alloc(40 * MB, " "), Buffer.from("x")]), ""],
])("%s end soon", (_what, name, make, code) => {
  // Built before the clock starts, so packing the input is not counted.
  const bytes = make();
  const began = process.cpuUsage();
  let ended = "";
  try {
    read(bytes, name);
  } catch (error: any) {
    // An error without a code leaves undefined here, which matches no expected value.
    ended = error.code;
  }
  expect(ended).toBe(code);
  // Its own work, not what others do on the machine.
  expect(process.cpuUsage(began).user).toBeLessThan(15_000_000);
});

test("files are refused before they are read", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  const file = join(folder, "a.txt");
  writeFileSync(file, "文");
  expect(await extractDocumentText(file)).toEqual({ text: "文", kind: "text", extension: "txt", bytes: 3 });
  // Lengthens the file to one byte over the limit.
  truncateSync(file, 80 * MB + 1);
  // A path that was read after all would put a document in this list and fail the comparison.
  const codes = [file, folder, join(folder, "none"), ""].map((path) =>
    extractDocumentText(path).catch((error) => error.code),
  );
  expect(await Promise.all(codes)).toEqual(["TOO_LARGE", "NOT_FOUND", "NOT_FOUND", "EMPTY_PATH"]);
});
