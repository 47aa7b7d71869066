/**
 * Sorts, trims and decodes the addresses found in a page or style sheet; anything with a scheme,
 * `data:` included, a leading `//` or a bare `#` counts as remote.
 */
export const isRemote = (address: string) => /^(?:[a-z]+:|\/\/|#)/i.test(address);

export const withoutQuery = (address: string) => address.split(/[?#]/, 1)[0];

export function decoded(address: string): string {
  try {
    // A stray percent sign, as in `100%.png`, makes this throw, and the name is then kept as
    // written.
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** Rewrites each `url(…)` for which `resolve` has an answer. */
export const replaceUrls = (css: string, resolve: (address: string) => string | undefined) =>
  css.replace(/url\(\s*(?:"([^"]*)"|'([^']*)'|([^)'"]*?))\s*\)/gi, (whole, double, single, bare) => {
    const address = resolve(double ?? single ?? bare);
    return address ? `url("${address}")` : whole;
  });
