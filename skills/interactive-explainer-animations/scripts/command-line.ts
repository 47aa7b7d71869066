// What the tools' command lines have in common. Each refusal comes before a browser starts.
import { CommandError } from "../../_shared/front";
import type { Options } from "../../_shared/options";
import type { FloatingEnd } from "./page/line-ends";

/** Prints the usage when it is asked for or `needed`, and then answers the exit status. */
export function usageStatus(args: string[], usage: string, needed = !args.length): number | undefined {
  const asked = args.includes("--help") || args.includes("-h");
  if (!asked && !needed) return undefined;
  console.log(usage);
  return asked ? 0 : 1;
}

/** A mistyped switch would otherwise check nothing and pass. */
export function refuseUnknown(options: Options, known: readonly string[]): void {
  const unknown = options.names().find((name) => !known.includes(name));
  if (unknown) throw new CommandError(`unknown option --${unknown}`);
}

export function textOf(options: Options, name: string): string | undefined {
  if (options.has(name) && options.text(name) === undefined)
    throw new CommandError(`--${name} needs a value`);
  return options.text(name);
}

export function positive(options: Options, name: string, fallback: number): number {
  const value = options.number(name, fallback);
  if (value <= 0) throw new CommandError(`--${name} must be above 0`);
  return value;
}

/** The numbers of a list with commas; `count` is how many it must have. */
export function numbersOf(options: Options, name: string, count?: number): number[] | undefined {
  const text = textOf(options, name);
  if (!text) return undefined;
  const numbers = text.split(",").map((one) => Number(one.trim() || Number.NaN));
  if (numbers.every(Number.isFinite) && numbers.length === (count ?? numbers.length)) return numbers;
  throw new CommandError(`--${name} needs ${count ?? "a list of"} numbers, separated by commas`);
}

export function viewportOf(options: Options, height: number, scale: number) {
  return {
    width: Math.round(positive(options, "width", 1440)),
    height: Math.round(positive(options, "height", height)),
    scale: positive(options, "scale", scale),
  };
}

export const tellEnd = ({ what, end, gap, at }: FloatingEnd): string =>
  `${what} ${end} ${(gap ?? Infinity).toFixed(2)} px at ${at}`;
