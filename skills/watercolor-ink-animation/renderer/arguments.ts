/*
 * Turns the command line into readers for single options, and makes the error that the modes throw
 * on wrong use. readArguments only sorts the tokens into a map; a value is checked when a mode
 * asks for it, so an option that nobody reads raises nothing. The readers built on read answer
 * undefined for an absent option and throw for an unusable one.
 */
import { CommandError } from "../../_shared/front";

export type Stretch = [from: number, to: number];
export type Arguments = ReturnType<typeof readArguments>;

/** A failure that the user can mend: of the input with 1, of the installation with 2. */
export const refusal = (message: string, exitCode = 1) => new CommandError(`error: ${message}`, exitCode);

/**
 * Number("") is 0, which would let ":5" pass as 0 to 5; blank text becomes NaN instead.
 */
const numberIn = (text: string) => (text.trim() === "" ? Number.NaN : Number(text));

/**
 * Takes exactly two numbers: "5" and "1:2:3" give undefined. The order is left to the callers, so
 * "4:2" gives [4, 2].
 */
export function stretchIn(text: string): Stretch | undefined {
  const [from, to, ...more] = text.split(":").map(numberIn);
  return Number.isFinite(from) && Number.isFinite(to) && more.length === 0 ? [from, to] : undefined;
}

/** Numbers where they read as such, else expressions; a comma inside parentheses parts nothing. */
export function fieldsOf(text: string): (number | string)[] {
  const fields = [""];
  let depth = 0;
  for (const letter of text) {
    // "x,max(a,b),10,20" gives x, max(a,b), 10 and 20, since the depth is 1 at the inner comma.
    depth += Number(letter === "(") - Number(letter === ")");
    if (letter === "," && depth === 0) fields.push("");
    else fields[fields.length - 1] += letter;
  }
  return fields.map((field) => (Number.isFinite(numberIn(field)) ? Number(field) : field));
}

/** Every argument is one token, `--key` or `--key=value`. A reader fails, naming the option, on what it cannot use. */
export function readArguments(tokens: string[]) {
  const given = new Map(
    tokens.map((token) => {
      // Matches any token, hence the "!". The value starts after the first "=" and may hold more
      // of them. Of a repeated key the last value counts.
      const [, key, value] = token.match(/^-{0,2}([^=]*)(?:=(.*))?$/s)!;
      return [key, value as string | undefined];
    }),
  );
  function read<Value>(key: string, takes: string, reader: (text: string) => Value | undefined | false) {
    if (!given.has(key)) return undefined;
    const value = reader(given.get(key) ?? "");
    // Compares with undefined and false, not for truth, so that a reader may answer 0.
    if (value === undefined || value === false) throw refusal(`--${key} takes ${takes}`);
    return value;
  }
  const isSize = (field: number | string) => typeof field === "string" || field > 0;
  // Sizes that are numbers have to be above 0; expressions pass unchecked here.
  const rectangle = (fields: (number | string)[]) =>
    fields.length === 4 && !fields.includes("") && fields.slice(2).every(isSize) && fields;
  const numbers = (text: string) =>
    text.split(",").map(numberIn).every(Number.isFinite) && text.split(",").map(Number);
  return {
    // The readers use no "this", so they can be handed over bare, as in some(args.has).
    has: (key: string) => given.has(key),
    /** Undefined also for a bare flag. */
    text: (key: string) => given.get(key) || undefined,
    name: (key: string) => read(key, `a value (--${key}=…)`, (text) => text || undefined),
    positive: (key: string) =>
      read(
        key,
        "a number above 0",
        (text) => Number.isFinite(numberIn(text)) && Number(text) > 0 && Number(text),
      ),
    // Digits only: "007" is 7, while "0", "2.5" and "1e3" are refused.
    count: (key: string) =>
      read(key, "a whole number above 0", (text) => /^0*[1-9]\d*$/.test(text) && Number(text)),
    times: (key: string) => read(key, `times in seconds (--${key}=0.5,2)`, numbers),
    crop: (key: string) => read(key, "four numbers (x,y,w,h)", (text) => rectangle(numbers(text) || [])),
    place: (key: string) =>
      read(key, "four numbers or expressions (x,y,w,h)", (text) => rectangle(fieldsOf(text))),
    stretch: (key: string) =>
      read(key, `a stretch of seconds (--${key}=2:4.5)`, (text) => {
        // Equal ends are allowed: --strip=2:2 is a sheet of one frame.
        const stretch = stretchIn(text);
        return stretch && stretch[0] >= 0 && stretch[1] >= stretch[0] && stretch;
      }),
  };
}
