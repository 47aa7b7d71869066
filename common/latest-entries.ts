/** The newest messages of a conversation. What has a kind, such as a question, comes along and takes no message's place. */
export function latestEntries<Entry extends { kind?: string }>(
  entries: readonly Entry[],
  count: number,
): Entry[] {
  let left = count;
  const from = entries.findLastIndex(({ kind }) => !kind && --left === 0);
  return entries.slice(Math.max(0, from));
}
