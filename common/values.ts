/** How values that came from outside are read. */

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Empty for what is absent. Models put an object or a list where a text is meant: then it is what that one says. */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return "";
  if (Array.isArray(value)) return value.map(asText).filter(Boolean).join("\n");
  if (Object.prototype.toString.call(value) !== "[object Object]") return String(value);
  const { text, line, content } = value as Fields;
  return asText(text ?? line ?? content);
}

export const trimmedText = (value: unknown) => asText(value).trim();

/** Whether there is anything to send on; 0 and false count. */
export const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

/** No text, or one of blanks only. */
export const isBlank = (value: unknown) => typeof value !== "string" || value.trim() === "";

/** Half a character at the end would make some gateways refuse the whole chat, and every later one that repeats it. */
export const cutTo = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, "");

/** Why something failed, whatever was thrown. */
export const reasonOf = (error: unknown): string => {
  // An error that came over a bridge is a plain record.
  const { message } = fieldsOf(error);
  return typeof message === "string" ? message : String(error);
};

/** The number within its bounds. */
export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

/** Times and lengths are kept to this precision. */
export const hundredths = (seconds: number) => Math.round(seconds * 100) / 100;
export const tenths = (seconds: number) => Math.round(seconds * 10) / 10;

/** 0 for what does not read as a number. */
export const asNumber = (value: unknown) => Number(value) || 0;

/** On one line, with single blanks. */
export const cleanText = (value: unknown) => asText(value).replace(/\s+/g, " ").trim();

export const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

export type Fields = Record<string, unknown>;

/** The fields of what should be a record; none when it is something else. */
export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});

/** The items of what should be a list; none when it is something else. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** What lies deep in a value; undefined when the way there ends early. */
export const at = (value: unknown, ...way: (string | number)[]): unknown =>
  way.reduce((inner, step) => (inner as Fields | null | undefined)?.[step], value);

/** The records of a list; what else it holds is left out. */
export const recordsOf = (value: unknown): Fields[] => listOf(value).filter(isRecord);

/** The texts of a list that are not empty. */
export const textsOf = (value: unknown): string[] =>
  listOf(value).filter((item): item is string => typeof item === "string" && item !== "");

/** A figure that may be absent, such as a price. */
export const numberOrNull = (value: unknown): number | null =>
  isGiven(value) && Number.isFinite(Number(value)) ? Number(value) : null;

/** A text that may be absent. */
export const textOrNull = (value: unknown): string | null => (isGiven(value) ? String(value) : null);

/** What the system's errors and our own may carry. */
export interface Failure {
  name?: string;
  message?: string;
  code?: string;
  status?: number;
  hint?: string;
  syscall?: string;
  cause?: unknown;
  /** The words of the service behind the gateway. */
  upstream?: string;
  requestId?: string;
  recoveryId?: string;
  oversizedPrompt?: boolean;
  /** It may have been charged. */
  noRetrySameRequest?: boolean;
  /** What it has cost, where that is known. */
  credits?: number | null;
  /** The gateway itself has answered this, and not somebody between. */
  isGatewaysWord?: boolean;
}

/** Whatever was thrown, as far as it has the fields of an error. */
export const failureOf = (error: unknown): Failure => fieldsOf(error);
