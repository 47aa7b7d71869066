import { escapeRegExp } from "./names-in-text";
import { isRecord } from "./values";

/**
 * Answers what names other nodes wherever a record names these: alone, behind the mark of a reference ("lf-ref-…",
 * "image:…") or in a text, but not in the names of files.
 */
export function renamer(ids: ReadonlyMap<string, string>): <Value>(value: Value) => Value {
  const known = [...ids.keys()].map(escapeRegExp).join("|");
  const named = new RegExp(`(?<![\\w./\\\\])(?:${known})(?!\\w|(?:-\\d+)?\\.\\w)`, "g");
  const retold = (text: string) => text.replace(named, (id) => ids.get(id)!);
  function renamed(value: unknown): unknown {
    if (typeof value === "string") return retold(value);
    if (Array.isArray(value)) return value.map(renamed);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, held]) => [retold(name), renamed(held)]));
  }
  return <Value>(value: Value) => renamed(value) as Value;
}
