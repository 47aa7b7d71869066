/*
 * Describes the values an action takes. A check made with kind still waits for the argument's
 * name, and then gives an Argument with that name, the wording for the usage and a type guard. The
 * guards test unknown values without converting them, so "5" is not a number here.
 */
import type { Region } from "../browser/hands";
import type { LineOptions } from "../page/line-ends";

/** One argument of an action: how the usage names it, and which values it takes. */
export interface Argument<Value> {
  name: string;
  wanted: string;
  optional?: boolean;
  fits(value: unknown): value is Value;
}

const kind =
  <Value>(wanted: string, test: (value: unknown) => boolean) =>
  (name: string): Argument<Value> => ({ name, wanted, fits: (value): value is Value => test(value) });

const isNumber = (value: unknown): value is number => Number.isFinite(value);

export const text = kind<string>("a text", (value) => typeof value === "string" && value !== "");
export const number = kind<number>("a number", isNumber);
export const amount = kind<number>("a number of 0 or more", (value) => isNumber(value) && value >= 0);
export const positive = kind<number>("a number above 0", (value) => isNumber(value) && value > 0);
export const stride = kind<number>("a number other than 0", (value) => isNumber(value) && value !== 0);
export const count = kind<number>(
  "a whole number above 0",
  (value) => Number.isInteger(value) && Number(value) > 0,
);

export const region = kind<Region>(
  "[x, y, w, h]",
  (value) =>
    Array.isArray(value) && value.length === 4 && value.every(isNumber) && value[2] > 0 && value[3] > 0,
);

const LINE_OPTIONS = ["tolerance", "root", "mark", "least", "cover"];

/**
 * An empty record passes. One unknown name, or one value that is not a finite number, turns down
 * the whole record.
 */
export const lineOptions = kind<LineOptions>(
  `a record of numbers for ${LINE_OPTIONS.join(", ")}`,
  (value) =>
    typeof value === "object" &&
    Object.entries(value ?? {}).every(([name, one]) => LINE_OPTIONS.includes(name) && isNumber(one)),
);

/**
 * Copies the argument and leaves fits as it was, so undefined still fails fits; whoever checks a
 * call must look at the optional flag first.
 */
export const optional = <Value>(argument: Argument<Value>): Argument<Value | undefined> => ({
  ...argument,
  optional: true,
});
