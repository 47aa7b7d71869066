/** The words after a command: its file first, then options, of which the first occurrence counts. */
export function commandWords(args: string[]) {
  const valueAt = (index: number) => (args[index + 1]?.startsWith("--") ? undefined : args[index + 1]);
  const has = (name: string) => args.includes(name);
  const text = (name: string) => (has(name) && valueAt(args.indexOf(name))) || undefined;

  function numberAt(index: number): number {
    const value = Number(valueAt(index)?.trim() || Number.NaN);
    if (!Number.isFinite(value)) throw new Error(`${args[index]} 要一个数字`);
    return value;
  }

  return {
    file: valueAt(-1),
    has,
    text,
    /** A switch that no word follows. */
    isOn: (name: string) => has(name) && text(name) === undefined,
    /** An option counts only when a value follows it. */
    number: (name: string) => (text(name) === undefined ? undefined : numberAt(args.indexOf(name))),
    numbers: (name: string) => args.flatMap((arg, index) => (arg === name ? [numberAt(index)] : [])),
  };
}
export type Words = ReturnType<typeof commandWords>;

/** Pairs of an option and its value; null when the words are anything else. */
export function optionPairs(args: string[], names: string[]): [string, string][] | null {
  const pairs: [string, string][] = [];
  for (let at = 0; at < args.length; at += 2) {
    const [name, value] = args.slice(at, at + 2);
    if (!names.includes(name) || !value || value.startsWith("--")) return null;
    pairs.push([name, value]);
  }
  return pairs;
}
