const MAX_BYTES = 64 * 1024 * 1024;

/** References travel as data addresses or as web addresses; one that cannot be read is null. */
export async function readReference(address: unknown): Promise<Buffer | null> {
  const text = String(address ?? "");
  const data = text.match(/^data:[^,]*;base64,/i);
  if (data) return Buffer.from(text.slice(data[0].length), "base64");
  if (!/^https?:\/\//i.test(text)) return null;
  try {
    const response = await fetch(text, { signal: AbortSignal.timeout(15_000) });
    const bytes = Buffer.from(await response.arrayBuffer());
    return response.ok && bytes.length <= MAX_BYTES ? bytes : null;
  } catch {
    return null;
  }
}

export async function readReferences(addresses: unknown): Promise<Buffer[]> {
  const found = await Promise.all((Array.isArray(addresses) ? addresses : []).map(readReference));
  return found.filter((bytes) => bytes !== null);
}
