/*
 * Checks the way of a file to a page: which entries are resolved or refused, what a person may
 * pick that an agent may not, which file input is chosen, and which extension a download gets. The
 * files are real ones below a temporary folder, with `data` as the application's own folder and
 * `data/media` as its library. They have to exist because resolving asks the disk for type and
 * size.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, expect, test, vi } from "vitest";
import type { FileInputItem } from "../../../common/records/browser";
import { createAttendance } from "../attendance";
import { sniffMediaExtension } from "./download";
import { chooseFileInput } from "./file-inputs";
import { resolveUploadFiles } from "./upload-files";

const root = mkdtempSync(join(tmpdir(), "kelvo-upload-"));
const places = { userDataDir: join(root, "data"), mediaDir: join(root, "data", "media") };
/**
 * Truncating upwards sets the size without writing the bytes, which keeps files of 600 MB and 3 GB
 * quick to make.
 */
const file = (name: string, bytes = 1) => {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "");
  truncateSync(path, bytes);
  return path;
};
/**
 * The target is made by `file` before the link. An innocent name such as "a.png" then leads to a
 * forbidden place, and it is the place that must decide.
 */
const link = (name: string, target: string) => {
  symlinkSync(target, join(root, name));
  return join(root, name);
};
afterAll(() => rmSync(root, { recursive: true }));

test("one file under three names is uploaded once", () => {
  const filePath = file("data/media/a b.png");
  const names = ["kelvo-media://media/a%20b.png", filePath, pathToFileURL(filePath).href];
  expect(resolveUploadFiles(names, places)).toEqual([{ filePath, fileName: "a b.png", bytes: 1 }]);
});

// The files in this table are made while the module loads, before the first test runs. Each second
// column is a part of the expected message.
test.each([
  ["kelvo-media://media/%2e%2e/preferences.json", "非法的媒体库地址"],
  ["kelvo-media://other/a.png", "非法的媒体库地址"],
  ["kelvo-media://media/sub%2Fa.png", "非法的媒体库文件名"],
  ["https://example.com/a.png", "远程协议地址"],
  [file("data/preferences.json"), "软件内部配置"],
  [file(".ENV.local"), "敏感配置文件（.ENV.local）"],
  [link("a.png", file(".ssh/config")), "敏感凭证目录"],
  [link("b.png", file("data/host/spaces/default/key.png")), "软件内部配置"],
  [file("empty.png", 0), "上传文件为空"],
  [file("huge.mp4", 600 * 1024 ** 2), "体积（600MB）超过 500MB 上限"],
  [root, "不支持目录"],
  [join(root, "none.png"), "找不到要上传的文件"],
])("%s is refused", (entry, why) => {
  // The good file beside it shows that one refused entry refuses the whole list.
  expect(() => resolveUploadFiles([file("fine.png"), entry], places)).toThrow(why);
});

test("whoever chooses files in a page's own dialog may choose a long film, and still no credentials", async () => {
  const tell = vi.fn();
  const film = file("long.mp4", 3 * 1024 ** 3);
  // Stands in for the native dialog with one that picks this path at once.
  const chosen = (path: string) => {
    const dialogs: any = { pickFiles: async () => [path] };
    return createAttendance({ dialogs, places, tell })(() => true).choosesFiles!(false);
  };
  expect(await chosen(film)).toEqual([film]);
  // The same three paths pass when a person picks them and are refused when they come as a plain
  // request.
  const named = ["年度汇报.key", "公司印章.pfx", "schedules.json"].map((name) => file(name));
  for (const path of named) {
    expect(await chosen(path)).toEqual([path]);
    expect(() => resolveUploadFiles([path], places)).toThrow("敏感配置文件");
  }
  // The last is an ordinary image, refused for its place: inside the data folder but outside the
  // library.
  const secrets = [".ssh/config", "id_rsa", ".env.local", "Cookies", "credentials.json", "data/x.png"];
  for (const name of secrets) expect(await chosen(file(name))).toEqual([]);
  // Once for each refusal, so the accepted picks above were silent.
  expect(tell).toHaveBeenCalledTimes(secrets.length);
});

/**
 * `idx` is the position unless a row sets its own.
 */
const inputs = (...each: Partial<FileInputItem>[]) =>
  each.map((one, idx) => ({ idx, accept: "", ...one }) as FileInputItem);

// The last column is the `idx` expected. Where inputs 2, 5 and 7 are asked for 2, the `idx` wins
// over the position, which would give 7; where no `idx` is 1, the position counts and gives 5. A
// disabled input that is asked for is not replaced by its neighbour.
test.each([
  [inputs({ accept: "image/*", visible: true }, { accept: ".MP4" }), "video", undefined, 1],
  [inputs({ accept: "video/*" }, { accept: "video/*", visible: true }), "video", undefined, 1],
  [inputs({ accept: "image/*", visible: true }, {}), "video", undefined, 1],
  [inputs({}, { visible: true }), undefined, undefined, 1],
  [inputs({ accept: "video/*", disabled: true }), "video", undefined, undefined],
  [inputs({ idx: 2 }, { idx: 5 }), undefined, 1, 5],
  [inputs({ idx: 2 }, { idx: 5 }, { idx: 7 }), undefined, 2, 2],
  [inputs({ disabled: true }, {}), undefined, 0, undefined],
] as const)("choice of an input, case %#", (pool, kind, index, chosen) => {
  expect(chooseFileInput(pool, kind, index)?.idx).toBe(chosen);
});

// The declared type wins over the first bytes, these over the address, and the kind comes last.
// Six bytes of a GIF are too few to decide, so the third row falls to the path of its address,
// without the query.
test.each([
  ["GIF89a......", "video/quicktime", "https://a.example/a.png", ".mov"],
  ["RIFF\n...WEBP", "application/octet-stream", "https://a.example/a.png", ".webp"],
  ["GIF89a", "", "https://a.example/a.JPEG?b.png", ".jpg"],
  ["", "", "https://a.example/a.html", ".mp4"],
])("%j as %s from %s is saved as %s", (head, type, address, extension) => {
  expect(sniffMediaExtension(Buffer.from(head), type, address, "video")).toBe(extension);
});
