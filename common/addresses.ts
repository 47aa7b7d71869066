/** Our own schemes; documents and channels only ever carry this form. */
const SCHEMES = /^(kelvo-(?:media|app|gallery|plugin)):\/\/([^/?#]*)/i;

/**
 * The form in which a page can load one of our addresses; every other address stays as it is. A page that reads the
 * content (pixels on a canvas, `fetch`) must send its cookie along: `crossOrigin = "use-credentials"`, or
 * `credentials: "include"`.
 */
export function servedAddress(address: string, port: string): string {
  return address.replace(SCHEMES, (_, scheme: string, host: string) => {
    const name = `${host || "local"}.${scheme}.kelvo.localhost`.toLowerCase();
    return `http://${name}${port ? `:${port}` : ""}`;
  });
}

const SERVED = /^http:\/\/([^./]+)\.(kelvo-[a-z]+)\.kelvo\.localhost(?::\d+)?/i;

/** The way back: what a page took out of an element becomes storable again. */
export function storedAddress(address: string): string {
  return address.replace(SERVED, (_, host: string, scheme: string) => `${scheme}://${host}`);
}

/** Older documents name media by a served address or a file of the media folder; today's form is `kelvo-media://`. */
export function normalizeKelvoMediaUrl(address: string): string {
  const stored = storedAddress(address);
  const file = /^file:\/\/.*\/media\/([^/?#]+)$/i.exec(stored);
  return file ? `kelvo-media://media/${file[1]}` : stored;
}
