/** Characters of one message; a longer one is dropped. */
const MAX_LINE = 8 * 1024 * 1024;
/** More than this within the time is no conversation. Each line counts for more than its length: it is work for us. */
const FLOOD_CHARS = 64 * 1024 * 1024;
const FLOOD_MS = 10_000;
const LINE_COST = 200;

interface LineReaderOptions {
  onLine(line: string): void;
  onTooLong?(): void;
  /** A server that writes without end would keep the whole program busy. */
  onFlood(): void;
  longest?: number;
}

/** Cuts a stream into its lines; what has no line end yet waits for it. */
export function createLineReader(options: LineReaderOptions): (text: string) => void {
  const { onLine, onTooLong, onFlood, longest = MAX_LINE } = options;
  let pieces: string[] = [];
  let length = 0;
  let skipping = false;
  let since = 0;
  let cost = 0;

  return (text) => {
    const lines = text.split("\n");
    if (Date.now() - since > FLOOD_MS) [since, cost] = [Date.now(), 0];
    cost += text.length + lines.length * LINE_COST;
    if (cost > FLOOD_CHARS) return onFlood();

    const rest = lines.pop()!;
    for (const line of lines) {
      const whole = pieces.join("") + line;
      const isRest = skipping;
      [pieces, length, skipping] = [[], 0, false];
      if (!isRest && whole.trim()) onLine(whole);
    }
    if (skipping || !rest) return;
    pieces.push(rest);
    length += rest.length;
    if (length <= longest) return;
    [pieces, length, skipping] = [[], 0, true];
    onTooLong?.();
  };
}
