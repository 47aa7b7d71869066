// A film's page with all its local files inside it.
import { readFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { isFile } from "../../_shared/files";
import { MEDIA_EXTENSIONS, mediaTypeOf } from "../../_shared/media-types";
import { markupOf, scriptElement } from "../vendor/palvex-motion/cli/lib/composition";
import { filesOf } from "../vendor/palvex-motion/cli/lib/sources";
import { decoded, isRemote, replaceUrls, withoutQuery } from "./addresses";

/**
 * Passed to filesOf for the runtime map alone. A reference in the page to a file in one of these
 * folders is still inlined, since locate does not consult the list.
 */
const NOT_MAPPED = ["out", "snapshots", "qa", "node_modules"];
/**
 * Matches a quoted string that is a media path from end to end, closed by the quote that opened
 * it: `"img/a.png"` fits, `"see img/a.png"` does not, because of the spaces.
 */
const QUOTED_PATH = new RegExp(
  `(["'\`])([\\w./%\\u4e00-\\u9fff-]+\\.(?:${MEDIA_EXTENSIONS.join("|")}))\\1`,
  "gi",
);
/**
 * The value is in group 2. The leading space keeps `data-src` from passing for `src`.
 */
const attribute = (name: string) => new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`, "is");

function filmFiles(root: string, withAudio: boolean) {
  // Keyed by full path, so a file used twice is read once and counted once.
  const encoded = new Map<string, string>();
  const missing = new Set<string>();

  /** `isGuess`: the address is only some text of the page. Libraries list bare font names that no film ships. */
  function locate(address: string, base = root, isGuess = false): string | undefined {
    // The query is cut before decoding, so an encoded `%3F` stays part of the file name.
    const file = join(base, decoded(withoutQuery(address)));
    if (isFile(file)) return file;
    const name = relative(root, file).replaceAll("\\", "/");
    if (!isGuess || name.includes("/")) missing.add(name);
    return undefined;
  }

  function encode(file: string): string {
    const type = mediaTypeOf(file);
    const head = `data:${type};base64,`;
    // With audio off, the address becomes a data URI without content, so the page has nothing to
    // fetch. It skips the map of encoded files and so is not counted as inlined.
    if (!withAudio && type?.startsWith("audio/")) return head;
    const uri = encoded.get(file) ?? head + readFileSync(file, "base64");
    encoded.set(file, uri);
    return uri;
  }

  function dataUri(address: string, base = root, isGuess = false): string | undefined {
    if (isRemote(address) || !mediaTypeOf(decoded(withoutQuery(address)))) return undefined;
    const file = locate(address, base, isGuess);
    return file && encode(file);
  }

  /** The local file that a tag's attribute names. */
  function named(tag: string, name: string): string | undefined {
    const address = tag.match(attribute(name))?.[2];
    return address && !isRemote(address) ? locate(address) : undefined;
  }
  return { encoded, missing, encode, dataUri, named };
}
type FilmFiles = ReturnType<typeof filmFiles>;

function inlineScripts(html: string, files: FilmFiles): string {
  const deferred: string[] = [];
  // Comments come first in the pattern, so a script tag inside one is swallowed with it and
  // returned unchanged.
  const page = html.replace(
    /<!--[\s\S]*?-->|<script\b([^>]*)>\s*<\/script\s*>/gi,
    (whole, attributes = "") => {
      const file = files.named(attributes, "src");
      if (!file) return whole;
      const others = attributes.replace(attribute("src"), "").replace(/\s+/g, " ").trimEnd();
      const element = scriptElement(readFileSync(file, "utf8"), others);
      // An inline script ignores `defer`, and would run before the elements that it expects.
      if (!/\sdefer(?:[\s=]|$)/i.test(others)) return element;
      deferred.push(element);
      return "";
    },
  );
  // The index is found in markupOf's text but cuts `page`, so the two must keep the same character
  // positions. Deferred scripts land there in document order, or at the end if no closing body tag
  // is found.
  const end = /<\/body\s*>/i.exec(markupOf(page))?.index ?? page.length;
  return page.slice(0, end) + deferred.join("") + page.slice(end);
}

function inlineStyles(html: string, files: FilmFiles): string {
  const resolve = (css: string, base?: string) => replaceUrls(css, (address) => files.dataUri(address, base));
  // In one pass, so that a sheet's references are looked for beside it only.
  return html.replace(
    /<link\b[^>]*>|<style\b[^>]*>[\s\S]*?<\/style\s*>|(\sstyle=")([^"]*url\([^"]*)"/gi,
    (whole, start, css) => {
      // Quotes are unescaped so that `url(&quot;a.png&quot;)` is recognised, and escaped again
      // because replaceUrls writes double quotes, which would end the attribute.
      if (start) return `${start}${resolve(css.replaceAll("&quot;", '"')).replaceAll('"', "&quot;")}"`;
      if (/^<style/i.test(whole)) return resolve(whole);
      const isSheet = whole.match(attribute("rel"))?.[2].toLowerCase() === "stylesheet";
      const file = isSheet && files.named(whole, "href");
      // Relative addresses in a sheet count from the sheet's own folder, not from the film's.
      return file ? `<style>${resolve(readFileSync(file, "utf8"), dirname(file))}</style>` : whole;
    },
  );
}

export function inlineFilm(root: string, composition: string, { withAudio }: { withAudio: boolean }) {
  const files = filmFiles(root, withAudio);
  // Scripts go in first, then styles, then the quoted paths that remain, so paths inside the
  // scripts just inlined are replaced too. Finished data URIs do not match again, as the pattern
  // allows no colon or comma.
  const html = inlineStyles(inlineScripts(composition, files), files).replace(
    QUOTED_PATH,
    (whole, quote, path) => {
      const uri = files.dataUri(path, root, true);
      return uri ? quote + uri + quote : whole;
    },
  );
  // Finds files whose address a script puts together: in `"assets/" + "a.png"` the whole path
  // never appears, but the quoted base name does.
  const isNamed = (path: string) =>
    [path, `"${basename(path)}"`, `'${basename(path)}'`].some((text) => html.includes(text));
  const mapped = filesOf(root, NOT_MAPPED).filter((path) => mediaTypeOf(path) && isNamed(path));
  const map = Object.fromEntries(mapped.map((path) => [path, files.encode(join(root, path))]));
  // The count is read after the map is built, because encoding for the map adds files to it.
  return { html, map, inlinedFiles: files.encoded.size, missing: [...files.missing] };
}
