// Runs first in a packed film: addresses that its scripts put together lead to the files that travel in the page.
import type { FilmWindow } from "../vendor/palvex-motion/runtime/contract";
import { decoded, replaceUrls, withoutQuery } from "./addresses";

/**
 * Read once, at load, so the page must assign `__omFiles` before this code runs. Keys are paths
 * relative to the film's folder.
 */
const files = (window as FilmWindow).__omFiles ?? {};

/**
 * Turns `./img/a%20b.png?v=1` into the key `img/a b.png`. URL and Request objects, like unknown
 * addresses, pass through unchanged.
 */
function resolved<Value>(value: Value): Value | string {
  if (typeof value !== "string") return value;
  const key = decoded(withoutQuery(value.replace(/^\.\//, "")));
  // An own-key test, so that an address such as `constructor` does not find an inherited member.
  return Object.hasOwn(files, key) ? files[key] : value;
}

const fetchAsBefore = window.fetch;
window.fetch = (address, init) => fetchAsBefore(resolved(address), init);

const { open } = XMLHttpRequest.prototype;
XMLHttpRequest.prototype.open = function (method: string, address: string | URL, ...rest: unknown[]) {
  // Spreading the rest keeps the argument count: an explicit undefined for `async` would make the
  // request synchronous.
  Reflect.apply(open, this, [method, resolved(address), ...rest]);
};

if (window.FontFace) {
  window.FontFace = new Proxy(FontFace, {
    construct: (Face, [family, source, descriptors]) =>
      new Face(family, typeof source === "string" ? replaceUrls(source, resolved) : source, descriptors),
  });
}

for (const { prototype } of [HTMLImageElement, HTMLMediaElement, HTMLSourceElement]) {
  const before = Object.getOwnPropertyDescriptor(prototype, "src");
  // The original getter is kept; just the setter is replaced.
  Object.defineProperty(prototype, "src", {
    ...before,
    set(value: unknown) {
      before?.set?.call(this, resolved(value));
    },
  });
}

const { setAttribute } = Element.prototype;
Element.prototype.setAttribute = function (name, value) {
  setAttribute.call(this, name, ["src", "href", "poster"].includes(name) ? resolved(value) : value);
};
