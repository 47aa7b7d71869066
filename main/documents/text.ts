export { decodeText } from "../../common/decode-text";

function withoutTrailingBlanks(line: string): string {
  let end = line.length;
  while (end > 0 && (line[end - 1] === " " || line[end - 1] === "\t")) end -= 1;
  return line.slice(0, end);
}

/**
 * Line ends and blank space as every reader hands them out: at most one empty line in a row. Goes from line to
 * line, since patterns take long for a file of nothing but blanks.
 */
export function tidy(source: string, cleanLine = withoutTrailingBlanks): string {
  const text = source.includes("\r") ? source.replace(/\r\n?/g, "\n") : source;
  const lines: string[] = [];
  let at = 0;
  while (at <= text.length) {
    const found = text.indexOf("\n", at);
    const end = found < 0 ? text.length : found;
    const line = end > at ? cleanLine(text.slice(at, end)) : "";
    if (line || lines.at(-1)) lines.push(line);
    at = end + 1;
  }
  return lines.join("\n").trim();
}
