/*
 * Requests files from a small temporary folder by the app's own address scheme and checks status
 * and content type, then tries the HTML check alone. Plain paths resolve in pages and those under
 * plugins/ in plugins, so secret.txt, beside both, must stay out of reach.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { looksLikeHtml, serveAppFiles } from "./app-files";

let root: string;
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), "kelvo-"));
  mkdirSync(join(root, "plugins"), { recursive: true });
  mkdirSync(join(root, "pages"));
  writeFileSync(join(root, "secret.txt"), "secret");
  writeFileSync(join(root, "pages", "index.html"), "\uFEFF\n\n<!DOCTYPE html><p>页面");
  writeFileSync(join(root, "plugins", "a.js"), "1");
  writeFileSync(join(root, "pages", "broken.html"), Buffer.from([0x3c, 0xff, 0xfe, 0x00]));
});

// The encoded slash keeps "%2e%2e%2fsecret.txt" one path segment, so URL parsing does not resolve
// it and the server itself has to refuse it.
test.each([
  ["kelvo-app://app/", 200, "text/html; charset=utf-8"],
  ["kelvo-app://app/plugins/a.js", 200, "text/javascript"],
  ["kelvo-app:///app/plugins/a.js", 200, "text/javascript"],
  ["kelvo-app://app/plugins", 404, undefined],
  ["kelvo-app://other/index.html", 404, undefined],
  ["kelvo-app://app/%2e%2e%2fsecret.txt", 404, undefined],
  ["kelvo-app://app/plugins/%2e%2e%2fsecret.txt", 404, undefined],
  ["kelvo-app://app/%E0%A4%A", 400, undefined],
  ["kelvo-app://app/broken.html", 409, "text/html; charset=utf-8"],
])("%s answers %i", async (address, status, type) => {
  const response = await serveAppFiles(root)({ url: address } as Request);
  expect(response.status).toBe(status);
  if (type) expect(response.headers.get("content-type")).toBe(type);
});

test("a character on the cut is no sign of garbage", () => {
  // 页 takes three bytes in UTF-8, so these shifts bring a fixed cut among them to every position
  // within a character.
  for (let padding = 0; padding < 4; padding += 1) {
    expect(looksLikeHtml(Buffer.from(`<!doctype html>${"a".repeat(padding)}${"页".repeat(300)}`))).toBe(true);
  }
  expect(looksLikeHtml(Buffer.from("{}"))).toBe(false);
});
