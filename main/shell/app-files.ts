import { createReadStream, readFileSync, statSync } from "node:fs";
import { extname, join, normalize, sep } from "node:path";
import { Readable } from "node:stream";
import type { SchemeHandler } from "../../host";
import { BROKEN_ENTRY_PAGE } from "./broken-entry";

export const APP_SCHEME = "kelvo-app";

const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".mjs": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
  ".wasm": "application/wasm",
  ".map": "application/json",
  ".txt": "text/plain",
  ".webmanifest": "application/manifest+json",
};

const HEAD = 512;
const LONGEST_CHARACTER = 4;

/**
 * Whether the bytes begin like a page. When the installed files are replaced while the program runs, a read can
 * give bytes of other files, and an entry page would show as a screen of garbage that answers nothing.
 */
export function looksLikeHtml(bytes: Uint8Array): boolean {
  let end = Math.min(bytes.length, HEAD);
  for (let back = 0; back < LONGEST_CHARACTER && end < bytes.length; back += 1) {
    if ((bytes[end] & 0xc0) !== 0x80) break;
    end -= 1;
  }
  const text = Buffer.from(bytes.subarray(0, end))
    .toString("utf8")
    .replace(/^\uFEFF/, "")
    .trimStart()
    .toLowerCase();
  return text.startsWith("<") && !text.includes("\uFFFD") && /<!doctype|<html|<head|<!--/.test(text);
}

/** The file of an address, or undefined when it names none of the pages' and plugins' files. */
function resolveAppPath(appRoot: string, address: string): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol.toLowerCase() !== `${APP_SCHEME}:` || !["", "app"].includes(url.host)) return undefined;
  let path = decodeURIComponent(url.pathname).replace(/^\/+/, "");
  if (path.startsWith("app/")) path = path.slice("app/".length);
  const file = normalize(join(appRoot, path.startsWith("plugins/") ? "" : "pages", path || "index.html"));
  return ["pages", "plugins"].some((folder) => file.startsWith(join(appRoot, folder) + sep))
    ? file
    : undefined;
}

/** Serves the application's own files to the pages that are framed in the main window. */
export function serveAppFiles(appRoot: string): SchemeHandler {
  const open = { "access-control-allow-origin": "*" };
  return async (request) => {
    try {
      const file = resolveAppPath(appRoot, request.url);
      const stats = file === undefined ? undefined : statSync(file, { throwIfNoEntry: false });
      if (file === undefined || !stats?.isFile()) return new Response("Not found", { status: 404 });
      const extension = extname(file).toLowerCase();
      if (extension === ".html") {
        const bytes = readFileSync(file);
        const headers = { "content-type": "text/html; charset=utf-8" };
        return looksLikeHtml(bytes)
          ? new Response(bytes, { headers: { ...headers, ...open } })
          : new Response(BROKEN_ENTRY_PAGE, {
              status: 409,
              headers: { ...headers, "cache-control": "no-store" },
            });
      }
      return new Response(Readable.toWeb(createReadStream(file)) as ReadableStream, {
        headers: {
          "content-type": TYPES[extension] ?? "application/octet-stream",
          "content-length": String(stats.size),
          ...open,
        },
      });
    } catch {
      return new Response("Bad request", { status: 400 });
    }
  };
}
