/*
 * Checks the workspace manager on real folders, files and symbolic links below the system's
 * temporary directory, without mocks. The tests that need a disk take a fresh tree and manager
 * from setUp and so share no state, while the table of line ends runs applyEdits on plain strings.
 * Refusals come back as values, so errorOf turns a reply into its message or "ok", and the exact
 * wording of most messages is part of what is checked. Within one test the order of calls matters,
 * because later lines look at what earlier writes left behind.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { applyEdits, type WorkspaceEdit } from "./edits";
import { createWorkspaceManager } from "./guard";

function setUp(files: Record<string, string | Buffer> = {}, options = {}) {
  // The temporary directory may itself lie behind a link, as on macOS. The manager keeps real
  // paths, so without realpathSync the expected paths would not equal the ones it answers.
  const base = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-")));
  const root = join(base, "work");
  const outside = join(base, "outside");
  mkdirSync(root);
  mkdirSync(outside);
  for (const [name, content] of Object.entries(files)) {
    // The ".." takes off the file name: "src/lib/d.txt" makes the folders src and src/lib.
    mkdirSync(join(root, name, ".."), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  // The empty entry and the folder that does not exist must be passed over without a throw, which
  // leaves root as the one authorised folder.
  const guard = createWorkspaceManager({ allowList: [root, "", join(base, "gone")], ...options });
  const text = (name: string) => readFileSync(join(root, name), "utf8");
  return { guard, base, root, outside, text };
}
const errorOf = (reply: any) => reply.error ?? "ok";

test("nothing leaves the authorised folder, whatever the path says or the links do", () => {
  const { guard, root, outside, base } = setUp({ "a.txt": "a" });
  writeFileSync(join(outside, "secret.txt"), "secret");
  symlinkSync(outside, join(root, "door"));
  symlinkSync(join(outside, "secret.txt"), join(root, "hole.txt"));
  symlinkSync(join(outside, "new.txt"), join(root, "dangling.txt"));
  symlinkSync(join(root, "a.txt"), join(root, "alias.txt"));
  // The spellings climb with "..", name an absolute path or go through a link. In the last two the
  // part behind the link does not exist, once 70 folders deep, so the link has to be noticed from
  // far below it.
  const escapes = [
    "../outside/secret.txt",
    join(outside, "secret.txt"),
    "door/secret.txt",
    "hole.txt",
    "door/x/y.txt",
    `door/${"x/".repeat(70)}y.txt`,
  ];
  for (const path of escapes) {
    const refused = `路径越界：${path}`;
    expect([errorOf(guard.read(path)), errorOf(guard.write(path, "x")), errorOf(guard.stat(path))]).toEqual([
      refused,
      refused,
      refused,
    ]);
  }
  expect(errorOf(guard.read("a\0b"))).toBe("路径非法");
  expect(errorOf(guard.list("door"))).toBe("路径越界：door");
  // The reply is left open here; what counts is that no new.txt appears where the broken link
  // points.
  guard.write("dangling.txt", "x");
  expect(readdirSync(outside)).toEqual(["secret.txt"]);
  expect(readFileSync(join(outside, "secret.txt"), "utf8")).toBe("secret");

  // Writing through a link inside the folder changes its target and keeps the link, and rel names
  // the real file.
  expect(guard.write("alias.txt", "b")).toMatchObject({ ok: true, data: { rel: "a.txt" } });
  expect(lstatSync(join(root, "alias.txt")).isSymbolicLink()).toBe(true);
  // The array must match in length too, so this also proves that door, hole.txt and alias.txt are
  // not listed.
  expect(guard.list("", { depth: 3 })).toMatchObject({
    data: {
      entries: [{ name: ".kelvo-backup", skipped: true }, { name: "a.txt" }, { name: "dangling.txt" }],
    },
  });
  expect(guard.isInside(root, join(root, "door/x"))).toBe(false);
  expect(guard.isInside(root, join(root, "not/yet"))).toBe(true);
  // The base folder holds the root but was never authorised itself, so it cannot serve as a scope.
  expect(guard.isInside(base, join(root, "a.txt"))).toBe(false);
});

test("credential files are listed by name and otherwise closed", async () => {
  // Letter case, a trailing dot and a stream suffix of Windows must not get a name past the check.
  const names = [
    ".env",
    ".env.local",
    "Server.PEM",
    "credentials.json",
    "keys/ID_RSA",
    "id_rsa.",
    "a.key::$DATA",
  ];
  // Near misses that have to stay readable, so that the check does not grow too wide.
  const open = ["id_rsa.pub", ".envrc"];
  const { guard } = setUp(Object.fromEntries([...names, ...open].map((name) => [name, "token"])));
  for (const name of names) {
    expect(errorOf(guard.read(name)), name).toBe("该文件被策略禁止读取");
    expect(errorOf(guard.write(name, "")), name).toBe("该文件被策略禁止写入");
  }
  const found: any = await guard.search("TOKEN");
  expect(found.data.matches.map(({ rel }: any) => rel).sort()).toEqual([...open].sort());
  expect(JSON.stringify(guard.list())).toContain(".env.local");
});

test("roots are registered once, the innermost serves a path, and without one nothing works", () => {
  const { guard, root, base } = setUp({ "sub/x.txt": "inner", "x.txt": "outer" });
  symlinkSync(root, join(base, "link"));
  // Registering through a link answers the existing record with its real path, hence the count of
  // two after sub is added.
  expect(guard.register(join(base, "link"))).toEqual({ ok: true, root, name: "work" });
  expect(guard.register(join(root, "sub"))).toMatchObject({ name: "sub" });
  expect(guard.listRoots().length).toBe(2);
  // The folder deep does not exist, and still the innermost root is found for it.
  expect(guard.resolve(join(root, "sub/deep"))).toEqual({ ok: true, root: join(root, "sub") });
  expect(guard.read("x.txt")).toMatchObject({ data: { text: "outer" } });
  expect(guard.read("x.txt", { root: join(root, "sub") })).toMatchObject({ data: { text: "inner" } });
  expect(guard.isInside(join(root, "sub"), join(root, "x.txt"))).toBe(false);
  expect(errorOf(guard.read("x.txt", { root: base }))).toBe(`工作区未授权：${base}`);
  // A relative root is refused even though a folder of that name is registered.
  expect(errorOf(guard.read("x.txt", { root: "sub" }))).toBe("工作区未授权：sub");
  expect(errorOf(guard.register(join(root, "x.txt")))).toBe(`不是目录：${join(root, "x.txt")}`);
  expect(errorOf(guard.register(join(root, "none")))).toBe(`目录不存在：${join(root, "none")}`);
  // listRoots answers a new array, so removing roots during the loop skips none.
  for (const { root: each } of guard.listRoots()) guard.unregister(each);
  expect(guard.unregister(root)).toEqual({ ok: true, removed: false });
  expect(errorOf(guard.read("x.txt"))).toBe("工作区未授权：尚未登记任何目录");
});

test("a listing goes folders first, stops at its limit and leaves heavy folders closed", () => {
  const { guard } = setUp({
    "b.txt": "1",
    "a.txt": "1",
    "src/c.txt": "1",
    "src/lib/d.txt": "1",
    ".git/config": "1",
  });
  const list = (options: object) => {
    const { data }: any = guard.list(".", options);
    return [data.entries.map(({ rel }: any) => rel).join(" "), data.truncated];
  };
  expect(list({})).toEqual([".git src a.txt b.txt", false]);
  expect(list({ depth: 2 })).toEqual([".git src src/lib src/c.txt a.txt b.txt", false]);
  // Exactly six entries exist, and a limit of six is no truncation; a seventh would be needed for
  // that.
  expect(list({ depth: 2, limit: 6 })[1]).toBe(false);
  // A folder's content follows it at once, so the four places are used up inside src before a.txt
  // is reached.
  expect(list({ depth: 99, limit: 4 })).toEqual([".git src src/lib src/lib/d.txt", true]);
});

test("reading gives pieces and refuses what is no text", () => {
  const { guard } = setUp(
    {
      "a.txt": "0123456789",
      "sea.txt": "0123456🌊",
      "b.bin": Buffer.from([65, 0, 66]),
      "big.txt": "x".repeat(21),
      "full.txt": "x".repeat(20),
    },
    { maxFileBytes: 20, maxReadBytes: 8 },
  );
  const read = (options: object, name = "a.txt") => {
    const { data }: any = guard.read(name, options);
    return [data.text, data.nextOffset, data.truncated];
  };
  expect(read({})).toEqual(["01234567", 8, true]);
  // A limit of 100 is lowered to the 8 of maxReadBytes; two characters are left from offset 8, so
  // there is no next offset.
  expect(read({ offset: 8, limit: 100 })).toEqual(["89", null, false]);
  expect(read({ offset: 50 })).toEqual(["", null, false]);
  // The wave takes two UTF-16 units, at 7 and 8. A cut at 8 would halve it, so the piece ends at 7
  // and the next one starts there.
  expect(read({}, "sea.txt")).toEqual(["0123456", 7, true]);
  expect(errorOf(guard.read("full.txt"))).toBe("ok");
  expect(errorOf(guard.read("big.txt"))).toContain("文件过大（21 字节，上限 20）");
  expect(errorOf(guard.read("b.bin"))).toBe("二进制文件不支持读取");
  expect(errorOf(guard.read("."))).toBe("这是目录，请改用 list");
  // Asking below a file fails with another error than a missing entry, but must read as missing
  // all the same.
  expect(errorOf(guard.read("a.txt/b"))).toBe("文件不存在：a.txt/b");
  expect(errorOf(guard.write("a.txt", "x".repeat(21)))).toContain("内容过大（21 字节");
});

test("a table that an older Chinese program saved is read and found as it was written", async () => {
  const text = "镜号,画面,时长";
  const { guard } = setUp({ "分镜.csv": Buffer.from("beb5bac52cbbadc3e62ccab1b3a4", "hex") });
  // totalChars counts the decoded characters, here 8, and not the 14 bytes on disk.
  expect(guard.read("分镜.csv")).toMatchObject({ data: { text, totalChars: text.length } });
  expect(await guard.search("画面")).toMatchObject({ data: { matches: [{ rel: "分镜.csv", text }] } });
});

const CRLF = "甲\r\n乙\r\n丙\r\n";
// Each row holds the text, the edits and the result. A plain "\n" is widened to "\r\n" in a CRLF
// text, unless find names "\r" itself. The fourth row mixes both ends: "丁\n" occurs as written and
// is taken literally, while "乙\n丙" does not and is widened. In the fifth row the first edit
// removes each "\r", so the second one works on plain ends.
test.each<[string, WorkspaceEdit[], string]>([
  [CRLF, [{ find: "甲\n乙", replace: "甲\n丁" }], "甲\r\n丁\r\n丙\r\n"],
  [CRLF, [{ find: "乙", replace: "乙\n丁" }], "甲\r\n乙\r\n丁\r\n丙\r\n"],
  [CRLF, [{ find: "甲\r\n乙", replace: "甲" }], "甲\r\n丙\r\n"],
  [`${CRLF}丁\n`, [{ find: "乙\n丙" }, { find: "丁\n", replace: "戊\n" }], "甲\r\n\r\n戊\n"],
  [
    CRLF,
    [
      { find: "\r\n", replace: "\n", all: true },
      { find: "甲\n乙", replace: "甲\n丁" },
    ],
    "甲\n丁\n丙\n",
  ],
  ["甲\n乙\n", [{ find: "\n", replace: "\r\n", all: true }], "甲\r\n乙\r\n"],
])("lines of %j are changed with its own line ends", (text, edits, changed) => {
  expect(applyEdits(text, edits)).toBe(changed);
});

test("a write keeps what was there, and a change that does not fit changes nothing", () => {
  const { guard, root, text } = setUp({ "产品 说明.md": "a\nc", "gbk.txt": Buffer.from([0xc4, 0xe3, 0x61]) });
  const written: any = guard.write("产品 说明.md", "a\nb");
  expect(written.data).toMatchObject({ created: false, diffSummary: { added: 1, removed: 1, lines: 2 } });
  // Five characters of the name, the space among them, become one underscore each.
  expect(basename(written.data.backupPath)).toMatch(/^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-_____\.md$/);
  expect(readFileSync(written.data.backupPath, "utf8")).toBe("a\nc");
  expect(guard.write("new/dir/x.md", "x")).toMatchObject({ data: { created: true, backupPath: null } });
  // Only the file itself may remain, so the temporary file must be gone after the write.
  expect(readdirSync(join(root, "new/dir"))).toEqual(["x.md"]);

  guard.write("p.txt", "one two two $&", { backup: false });
  const patch = (...edits: any[]) => errorOf(guard.patch("p.txt", edits));
  // The first edit fits and the second does not; the file read below must still be untouched by
  // either. The message folds white space into single blanks.
  expect(patch({ find: "one", replace: "1" }, { find: " no\n such " })).toBe("片段未匹配： no such ");
  expect(patch({ find: "one" }, { replace: "x" })).toBe("第 2 条编辑缺少 find 片段");
  expect(patch(null)).toBe("第 1 条编辑缺少 find 片段");
  expect(text("p.txt")).toBe("one two two $&");
  // "$&" has a meaning in String.replace and must be taken literally here: the first edit gives
  // "one $& two $&", the second turns both into 3.
  expect(patch({ find: "two", replace: "$&" }, { find: "$&", replace: "3", all: true })).toBe("ok");
  expect(text("p.txt")).toBe("one 3 two 3");
  expect(errorOf(guard.patch("gbk.txt", [{ find: "a", replace: "b" }]))).toBe("二进制文件不支持修改");
  expect(existsSync(join(root, ".kelvo-backup"))).toBe(true);

  // With the root renamed, a write must fail and not create the old folder again.
  renameSync(root, `${root} 2`);
  expect(errorOf(guard.write("late.txt", "x"))).toBe(`目录不存在：${root}`);
  expect(existsSync(root)).toBe(false);
});

test("a search finds lines below the folder, filtered by a pattern", async () => {
  const { guard } = setUp({
    "README.md": "Hello\r\n  hello there  ",
    "docs/guide.md": "HELLO",
    "docs/a/b.ts": "hello",
    "dist/x.md": "hello",
    "large.md": `hello${"x".repeat(600_000)}`,
  });
  const files = async (glob: string) => {
    const { data }: any = await guard.search("hello", { glob });
    return [...new Set(data.matches.map(({ rel }: any) => rel))].sort();
  };
  expect(await files("*.md")).toEqual(["README.md"]);
  expect(await files("**/*.md")).toEqual(["README.md", "docs/guide.md"]);
  expect(await files("docs\\**")).toEqual(["docs/a/b.ts", "docs/guide.md"]);
  // large.md and the file in dist are not searched, which leaves three scanned files.
  expect(await guard.search("there")).toMatchObject({
    data: { matches: [{ rel: "README.md", line: 2, text: "hello there" }], truncated: false, scanned: 3 },
  });
  // Just four lines match in those files, so reaching maxResults already counts as truncated,
  // unlike the limit of a listing.
  expect(await guard.search("hello", { maxResults: 4 })).toMatchObject({ data: { truncated: true } });
});

test("the program goes on while a large folder is searched, and the search ends with its run", async () => {
  const page = "雨夜的街头\n".repeat(30_000);
  const { guard } = setUp(Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`${at}.txt`, page])));
  const run = new AbortController();
  // The timer can only fire if the search gives way to the event loop. One that ran through
  // without a pause would find nothing and answer ok before the abort.
  setTimeout(() => run.abort());
  expect(await guard.search("晴", { signal: run.signal })).toMatchObject({ ok: false });
});
