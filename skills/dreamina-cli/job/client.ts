// Runs the client, and reads what it prints.
import { runProcess as run } from "../../_shared/process";

export interface ClientResult {
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

export async function runProcess(
  executable: string,
  args: string[],
  options: { cwd?: string; timeout?: number } = {},
): Promise<ClientResult> {
  const limits = {
    cwd: options.cwd,
    timeoutMs: options.timeout ?? 60_000,
    graceMs: 2000,
    maxBytes: 4 * 1024 * 1024,
  };
  const { code, stdout, stderr, timedOut, error } = await run(executable, args, limits);
  // An error from the runner is folded into stderr, so callers find it there without a separate
  // field.
  return { code, stdout, stderr: error ? `${stderr}\n${error.message}` : stderr, timedOut };
}

/** The JSON values among the client's progress lines. */
export function jsonPayloads(printed: string): unknown[] {
  // The bracket of a colour code is never closed, and would swallow the task's id.
  const text = printed.replace(/\x1b\[[\d;?]*[a-z]/gi, "");
  const values: unknown[] = [];
  // `depth` counts braces and brackets alike, and `start` moves only when a value opens at depth
  // 0. Quotes matter only inside a value, so a stray quote in progress text cannot hide what
  // follows.
  let [start, depth, isQuoted] = [0, 0, false];
  for (let at = 0; at < text.length; at++) {
    const sign = text[at];
    if (isQuoted) {
      // The character after a backslash is skipped, so an escaped quote does not end the string.
      if (sign === "\\") at += 1;
      else isQuoted = sign !== '"';
    } else if (sign === "{" || sign === "[") {
      if (depth++ === 0) start = at;
    } else if (depth > 0 && sign === '"') isQuoted = true;
    else if (depth > 0 && (sign === "}" || sign === "]") && --depth === 0) {
      // For `[1/2] sending {"submit_id":"task-1"}` the slice `[1/2]` fails to parse and is
      // dropped, then the object is parsed and kept.
      try {
        values.push(JSON.parse(text.slice(start, at + 1)));
      } catch {
        // Progress in brackets.
      }
    }
  }
  return values;
}

/** Every text at any depth, in order, with the name under which it stands. */
export const textsIn = (value: unknown, name = ""): { name: string; text: string }[] => {
  if (typeof value === "string") return [{ name, text: value }];
  // `Object()` turns null, numbers and booleans into objects without entries, which ends the
  // recursion there.
  return Object.entries(Object(value)).flatMap(([key, inner]) =>
    textsIn(inner, Array.isArray(value) ? `${name}[]` : key),
  );
};

export interface TaskFacts {
  ambiguous?: true;
  submitId?: string;
  genStatus?: string;
  failReason?: string;
}

export function taskFacts(payloads: unknown[]): TaskFacts {
  const all = (field: string) =>
    textsIn(payloads)
      .filter(({ name }) => name === field)
      .map(({ text }) => text);
  // The same id repeated over several lines counts once; two different ids make the whole answer
  // ambiguous.
  const ids = [...new Set(all("submit_id").filter(Boolean))];
  const statuses = all("gen_status");
  const ends = ["fail", "success"].filter((end) => statuses.includes(end));
  if (ids.length > 1 || ends.length > 1) return { ambiguous: true };
  return {
    submitId: ids[0],
    genStatus: ends[0] ?? statuses.at(-1),
    failReason: all("fail_reason").findLast(Boolean),
  };
}

const PRIVATE_NAME = /token|cookie|secret|password|device_code|user_?id|phone|email|nickname/i;
const PRIVATE_TEXT =
  /(authorization["']?\s*[:=]\s*)(?:["']?[a-z]+[ \t]+)?[^\s,;]+|((?:access_token|refresh_token|device_code|cookie|password)["']?\s*[:=]\s*)[^\s,;]+/gi;

/** Whatever is printed goes into the conversation. */
export function redact<Value>(value: Value): Value {
  // Only one of the two groups takes part in a match and the other expands to nothing, so the
  // label stays: `cookie=x; ok` becomes `cookie=[redacted]; ok`.
  if (typeof value === "string") return value.replace(PRIVATE_TEXT, "$1$2[redacted]") as Value;
  if (Array.isArray(value)) return value.map(redact) as Value;
  if (typeof value !== "object" || value === null) return value;
  // A private name blanks its whole value, whatever its type, so numbers and nested objects under
  // it are covered too.
  const members = Object.entries(value).map(([name, inner]) => [
    name,
    PRIVATE_NAME.test(name) ? "[redacted]" : redact(inner),
  ]);
  return Object.fromEntries(members);
}
