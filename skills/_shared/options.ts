import { CommandError } from "./front";

export interface Options {
  /** The arguments that belong to no option. */
  words: string[];
  has(name: string): boolean;
  /** The last value given; undefined for a switch and for an option that is absent. */
  text(name: string): string | undefined;
  all(name: string): string[];
  /** Fails, naming the option, when it is given without a number. */
  number(name: string, fallback: number): number;
  names(): string[];
}

/** Reads `--name value` and `--name=value`. The `switches` take no value, and no value begins with "--". */
export function readOptions(args: string[], switches: string[] = []): Options {
  const words: string[] = [];
  const given = new Map<string, string[]>();
  for (let at = 0; at < args.length; at++) {
    const [, name, joined] = args[at].match(/^--([^=]+)(?:=(.*))?$/s) ?? [];
    if (!name) {
      words.push(args[at]);
      continue;
    }
    const next = args[at + 1];
    const takesNext = !switches.includes(name) && next !== undefined && !next.startsWith("--");
    const value = joined ?? (takesNext ? args[++at] : undefined);
    given.set(name, [...(given.get(name) ?? []), ...(value === undefined ? [] : [value])]);
  }
  const text = (name: string) => given.get(name)?.at(-1);
  return {
    words,
    text,
    has: (name) => given.has(name),
    all: (name) => given.get(name) ?? [],
    names: () => [...given.keys()],
    number(name, fallback) {
      if (!given.has(name)) return fallback;
      const value = Number(text(name)?.trim() || Number.NaN);
      if (!Number.isFinite(value)) throw new CommandError(`--${name} needs a number`);
      return value;
    },
  };
}

/** Pairs of one of these options and its value, each at most once; null when the arguments are anything else. */
export function readPairs(args: string[], names: string[]): Partial<Record<string, string>> | null {
  const given: Record<string, string> = {};
  for (let at = 0; at < args.length; at += 2) {
    const [name, value] = args.slice(at, at + 2);
    if (!names.includes(name) || !value || name in given) return null;
    given[name] = value;
  }
  return given;
}
