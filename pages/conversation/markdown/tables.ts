export interface MarkdownTable {
  columns: string[];
  rows: string[][];
}

export const markdownLines = (text: unknown): string[] =>
  String(text ?? "")
    .replace(/\r\n?/g, "\n")
    .split("\n");

function isTableLine(line: string | undefined): boolean {
  const text = line?.trim() ?? "";
  return text.length > 1 && text.startsWith("|") && text.endsWith("|");
}

/** The line of dashes below a table's header. */
const isMarkdownTableDivider = (line: string | undefined): boolean =>
  line !== undefined && splitMarkdownTableRow(line).every((cell) => /^:?-+:?$/.test(cell));

/** The cells of one line; "\|" is a bar inside a cell. */
function splitMarkdownTableRow(line: string): string[] {
  const inner = line
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "");
  return inner.split(/(?<!\\)\|/).map((cell) => cell.replaceAll("\\|", "|").trim());
}

/** The table that begins at `at`, with the line after its last row; nothing when none begins there. */
export function tableAt(lines: string[], at: number): { table: MarkdownTable; end: number } | undefined {
  if (!isTableLine(lines[at]) || !isMarkdownTableDivider(lines[at + 1])) return undefined;
  const rows: string[][] = [];
  let end = at + 2;
  for (; isTableLine(lines[end]); end += 1) {
    const cells = splitMarkdownTableRow(lines[end]);
    if (cells.some(Boolean)) rows.push(cells);
  }
  return { table: { columns: splitMarkdownTableRow(lines[at]), rows }, end };
}

/** The tables that really stand in a text. */
export function extractMarkdownTables(content: unknown): MarkdownTable[] {
  const lines = markdownLines(content);
  const tables: MarkdownTable[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const found = tableAt(lines, at);
    if (!found) continue;
    if (found.table.rows.length > 0) tables.push(found.table);
    at = found.end - 1;
  }
  return tables;
}
