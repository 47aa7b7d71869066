/*
 * Runs asset listing, media sniffing, address resolution, CSV formatting and deliveries against
 * real files and a small local web server. One red JPEG, made before the tests, is the content
 * behind the picture names, the data addresses and the server's replies, so an expected extension
 * shows whether the bytes, the name or a declared type decided it. Tests that need a store take
 * their own from `folderRig`, bind a directory with `bind` and pass the resulting id in each
 * request.
 */
import { readdirSync, readFileSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { sniffMediaExtension } from "../base/file-kinds";
import { formatTableAsCsv } from "./canvas-archive";
import { folderRig } from "./folder.fixture";
import { resolveMediaSource } from "./media-source";

/**
 * Filled in `beforeAll`, so it can be read inside tests and request handlers but not while the
 * file is being loaded.
 */
let jpeg: Buffer;
/**
 * Each path but `/gone` gets JPEG bytes labelled as MP4. The `.mp4` expected for `/a.webm` further
 * down therefore comes from the header, without its `codecs` parameter, and from neither the
 * address nor the bytes.
 */
const web = createServer((request, response) => {
  const status = request.url === "/gone" ? 404 : 200;
  response.writeHead(status, { "content-type": "video/mp4; codecs=x" }).end(jpeg);
});
let site = "";
beforeAll(async () => {
  jpeg = await sharp({ create: { width: 200, height: 100, channels: 3, background: "red" } })
    .jpeg()
    .toBuffer();
  // Port 0 lets the system pick a free port, so the address can be read only after `listen` has
  // called back.
  await new Promise<void>((resolve) => web.listen(0, "127.0.0.1", resolve));
  site = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
});
afterAll(() => void web.close());

test("a folder's files are listed newest first, with small pictures", async () => {
  const { store, dir, bind } = folderRig();
  const files = {
    "old.jpg": jpeg,
    "b.png": "no picture",
    "a.svg": "<svg/>",
    "sub/plan.pdf": "x",
    ".kelvo/project.md": "x",
    ".hidden.png": "x",
    "Thumbs.db": "x",
    "run.exe": "x",
    ".git/x.md": "x",
  };
  const path = dir("a", files);
  // Times rise by a second in the order of the keys: `old.jpg` gets 1000 and `.kelvo/project.md`
  // 1004. The next line puts `a.svg` back to 1001, level with `b.png`, so that the path has to
  // settle their order.
  for (const [index, name] of Object.keys(files).entries()) utimesSync(join(path, name), 1000, 1000 + index);
  utimesSync(join(path, "a.svg"), 1000, 1001);
  // The link's target lies in the folder itself, yet `link.jpg` is absent from the lists expected
  // below.
  symlinkSync(join(path, "old.jpg"), join(path, "link.jpg"));
  const { id } = bind(path);
  const list = async (request: object) => {
    const { data }: any = await store.listAssets({ folderId: id, ...request });
    return data.items.map(({ rel }: any) => rel);
  };
  expect(await list({})).toEqual([".kelvo/project.md", "sub/plan.pdf", "a.svg", "b.png", "old.jpg"]);
  expect(await list({ kind: "media" })).toEqual(["a.svg", "b.png", "old.jpg"]);
  expect(await list({ query: " SUB " })).toEqual(["sub/plan.pdf"]);
  // A negative limit is raised to 1, which leaves the newest file alone.
  expect(await list({ limit: -5 })).toEqual([".kelvo/project.md"]);

  const { data }: any = await store.listAssets({ folderId: id, kind: "image" });
  const thumbs = Object.fromEntries(data.items.map(({ name, thumb }: any) => [name, thumb]));
  // `a.svg` is never converted, and `b.png` holds text that cannot be decoded; both stay in the
  // list with an empty thumbnail.
  expect([thumbs["a.svg"], thumbs["b.png"]]).toEqual(["", ""]);
  const small = Buffer.from(thumbs["old.jpg"].replace("data:image/jpeg;base64,", ""), "base64");
  // 200 by 100 scaled to a width of 96 gives a height of 48.
  expect(await sharp(small).metadata()).toMatchObject({ format: "jpeg", width: 96, height: 48 });
  expect(await store.listAssets({ folderId: "x" })).toMatchObject({ ok: false, error: "找不到指定文件夹" });
});

test("a signature names the kind of a file", () => {
  // Latin-1 turns `\xff\xfb` into exactly two bytes, where UTF-8 would make four; the padding
  // brings short samples to twelve bytes.
  const bytes = (text: string) => Buffer.from(text.padEnd(12, " "), "latin1");
  for (const [text, ext] of [
    ["RIFF1234AVI ", ".avi"],
    ["RIFF1234WEBP", ".webp"],
    ["1234ftypqt  ", ".mov"],
    ["1234ftypM4A ", ".m4a"],
    ["1234ftypisom", ".mp4"],
    ["\xff\xfb", ".mp3"],
    ["text", undefined],
  ] as const) {
    expect(sniffMediaExtension(bytes(text)), text).toBe(ext);
  }
  // These eleven bytes end before the last letter of the `WEBP` mark, so the container alone must
  // not be taken for a kind.
  expect(sniffMediaExtension(Buffer.from("RIFF1234WEB"))).toBeUndefined();
});

test("an address leads to its file, and never out of the media folder and the bound ones", async () => {
  const { dir, mediaDir, userData } = folderRig();
  writeFileSync(join(mediaDir, "图 1.png"), jpeg);
  writeFileSync(join(userData, "mirabo.json"), "secret");
  const bound = dir("a", { "x.txt": "text", "empty.png": "" });
  const other = dir("b", { "x.txt": "text" });
  // Gives the extension of what was found, or null for an address that leads nowhere or is not
  // allowed.
  const find = async (address: string) =>
    (await resolveMediaSource(address, { mediaDir, roots: [bound] }))?.ext ?? null;
  for (const [address, ext] of [
    [`kelvo-media://media/${encodeURIComponent("图 1.png")}`, ".jpg"],
    ["kelvo-media://media/..%2F..%2Fmirabo.json", null],
    ["media/图 1.png", ".jpg"],
    [join(bound, "x.txt"), ".txt"],
    [`file://${join(bound, "x.txt")}`, ".txt"],
    [join(other, "x.txt"), null],
    [`${bound}/../b/x.txt`, null],
    [join(userData, "mirabo.json"), null],
    [bound, null],
    [`data:image/png;base64,\n${jpeg.toString("base64")}`, ".png"],
    [`${site}/a.webm`, ".mp4"],
    [`${site}/gone`, null],
    ["", null],
  ] as const) {
    expect(await find(address), address.slice(0, 60)).toBe(ext);
  }
});

test("a table becomes a file that spreadsheets open", () => {
  // A row that is null is dropped, while a row with one null cell stays as an empty quoted cell.
  expect(formatTableAsCsv({ columns: ["a", "b"], rows: [[1, 'say "x"'], null, [null]] })).toBe(
    '\ufeff"a","b"\r\n"1","say ""x"""\r\n""',
  );
});

// The first text already opens with its title as a heading, so none is added. The second heading
// merely begins with the same words, so the title is put above it.
test.each([
  ["# 第一集 脚本\n\n夜", "# 第一集 脚本\n\n夜\n"],
  ["# 第一集 脚本大纲\n夜", "# 第一集 脚本\n\n# 第一集 脚本大纲\n夜\n"],
])("a delivered text has its title once: %j", async (text, written) => {
  const { store, dir, bind } = folderRig();
  const { id } = bind(dir("a"));
  const items = [{ kind: "text", title: "第一集 脚本", text }];
  const { data }: any = await store.archiveCanvas({ folderId: id, items });
  expect(readFileSync(data.files[0].absPath, "utf8")).toBe(written);
});

test("a delivery numbers what was written, says what was not, and never replaces a file", async () => {
  const { store, dir, bind, mediaDir } = folderRig();
  const { id, rootPath } = bind(dir("a"));
  writeFileSync(join(mediaDir, "v.mp4"), "0000ftypisom");
  // The mixed list covers the outcomes: a table without rows is written, a blank text is skipped,
  // `V` is taken from `resolvedMediaUrl` although its `src` cannot be reached, and a group has no
  // file form.
  const items = [
    { kind: "table", title: "T", columns: ["a"], rows: [] },
    { kind: "text", title: "空", text: " " },
    { kind: "image", title: "cover.png", src: `data:image/png;base64,${jpeg.toString("base64")}` },
    { type: "Video", title: "V", src: "http://127.0.0.1:2/x", resolvedMediaUrl: "kelvo-media://media/v.mp4" },
    { kind: "audio", title: "A", src: "http://127.0.0.1:2/x" },
    { kind: "group" },
  ];
  const archive = (): Promise<any> => store.archiveCanvas({ folderId: id, canvasName: "短片/1", items });
  // Both deliveries want the same names at the same time. Which of them gets a plain name is left
  // open, so the names are pooled and sorted before they are compared.
  const [first, second] = await Promise.all([archive(), archive()]);
  const names = [...first.data.files, ...second.data.files].map(({ name }: any) => name).sort();
  // Numbers count written files, not items: the blank text in second place uses none, and the
  // cover becomes 02.
  expect(names).toEqual(
    [
      ...["01_T.csv", "02_cover.png", "03_V.mp4", "README_交付清单.md"],
      ...["01_T (2).csv", "02_cover (2).png", "03_V (2).mp4", "README_交付清单 (2).md"],
    ].sort(),
  );
  expect(first.data.relDir).toBe("outputs/短片_1");
  expect(readdirSync(first.data.dir).sort()).toEqual(names);
  expect(first.data.skipped).toEqual([
    { title: "空", reason: "空文稿" },
    { title: "A", reason: "素材下载失败：ECONNREFUSED" },
    { title: "group", reason: "不支持的节点类型 group" },
  ]);
  const text = readFileSync(first.data.files.at(-1).absPath, "utf8");
  expect(text).toContain("# 短片/1 · 交付归档清单\n\n- 所属文件夹：a (`");
  expect(text.match(/^\| \d/gm)?.length).toBe(3);

  // With its single item skipped the delivery is refused as a whole, and the answer carries the
  // reason.
  expect(await store.archiveCanvas({ folderId: id, subdir: "", items: [items[1]] })).toEqual({
    ok: false,
    error: "没有成功归档的交付物（空文稿）",
  });
  // The link's path lies below the bound folder but its target does not, so the place must be
  // judged by where it really leads.
  symlinkSync(mediaDir, join(rootPath, "door"));
  expect(await store.archiveCanvas({ folderId: id, subdir: "door", items })).toEqual({
    ok: false,
    error: "归档路径越界，已阻止写入",
  });
});
