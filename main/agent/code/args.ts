import { asText, cutTo, isGiven, isRecord, recordsOf, trimmedText } from "../../../common/values";

/** Models name arguments in many ways. */
const ALIASES = {
  rel: ["rel", "path", "file", "filePath", "filename", "target"],
  content: ["content", "text", "code", "body", "source"],
  query: ["query", "q", "pattern", "keyword", "search"],
  edits: ["edits", "patches", "replacements", "changes"],
  find: ["find", "search", "old", "from", "oldText", "old_string"],
  replace: ["replace", "new", "to", "newText", "new_string"],
  command: ["command", "cmd", "exec", "shell", "program"],
  argv: ["argv", "args", "arguments"],
};

export type Args = Record<string, unknown>;

export const argOf = (args: Args, name: keyof typeof ALIASES): unknown =>
  ALIASES[name].map((alias) => args[alias]).find(isGiven);

export function clamped(value: unknown, fallback: number, least: number, most: number): number {
  const number = isGiven(value) ? Number(value) : Number.NaN;
  return Number.isNaN(number) ? fallback : Math.min(most, Math.max(least, Math.trunc(number)));
}

export const cut = (text: string, length: number) =>
  text.length > length ? `${cutTo(text, length)}…（已截断，共 ${text.length} 字符）` : text;

export function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 * 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 / 1024).toFixed(2)} MB`;
}

/** Empty for what does not stay in the folder. */
export function relativePath(args: Args): string {
  const path = trimmedText(argOf(args, "rel"));
  const leaves = /^(?:[a-z]:)?[\\/]/i.test(path) || path.split(/[\\/]/).includes("..");
  return leaves ? "" : path;
}

/** Undefined when something else than a text is given: taken for an empty one, it would wipe out what is there. */
export function textOf(args: Args, name: "content" | "replace"): string | undefined {
  const value = argOf(args, name) ?? "";
  return typeof value === "string" ? value : undefined;
}

export function editsOf(args: Args): { find: string; replace?: string }[] {
  return recordsOf(argOf(args, "edits")).flatMap((edit) => {
    const find = argOf(edit, "find");
    return typeof find === "string" ? [{ find, replace: textOf(edit, "replace") }] : [];
  });
}

/** A call as it stays in the conversation: what was written is not fed back. */
export function compacted(tool: string, args: Args): Args {
  if (tool === "ws_write") {
    return { rel: args.rel, content: `…（省略 ${asText(args.content).length} 字符全文）` };
  }
  if (tool !== "ws_patch" || !Array.isArray(args.edits)) return args;
  const edits = args.edits.filter(isRecord).map(({ find, replace }) => ({
    find: cut(asText(find), 160),
    replace: cut(asText(replace), 160),
  }));
  return { rel: args.rel, edits };
}
