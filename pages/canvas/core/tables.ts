import { clamp, cutTo, isRecord } from "../../../common/values";
import { TABLE_CELL_LIMIT, TABLE_HEADER_LIMIT, TABLE_MAX_COLUMNS, TABLE_MAX_ROWS } from "./constants";

export type TableData = { ok: true; columns: string[]; rows: string[][] } | { ok: false; error: string };

const textsIn = (value: unknown): string[] =>
  typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [String(value ?? "")];

/** Models put lists and records into cells; a reader wants to see what these hold. */
export const tableCellText = (value: unknown, limit = TABLE_CELL_LIMIT): string =>
  cutTo(textsIn(value).join(" ").replace(/\s+/g, " ").trim(), limit);

/** The one gate through which tables are written and drawn. */
export function normalizeTableData(
  givenColumns: unknown,
  givenRows: unknown,
  { keepEmptyRows = false } = {},
): TableData {
  const headers = Array.isArray(givenColumns) ? givenColumns.slice(0, TABLE_MAX_COLUMNS) : [];
  if (headers.length === 0) return { ok: false, error: "表格缺少表头：columns 必须是非空字符串数组" };
  if (!Array.isArray(givenRows) || givenRows.length === 0) {
    return { ok: false, error: "表格缺少数据行：rows 必须是二维数组，且至少有一行有内容" };
  }
  const columns = headers.map(
    (header, index) => tableCellText(header, TABLE_HEADER_LIMIT) || `列 ${index + 1}`,
  );
  const keys = headers.map((header) => tableCellText(header, TABLE_HEADER_LIMIT));

  const cellOf = (row: unknown, column: number): unknown => {
    // A row with more cells than there are columns keeps its end.
    if (Array.isArray(row)) return column === keys.length - 1 ? row.slice(column) : row[column];
    if (!isRecord(row)) return column === 0 ? row : "";
    return Object.hasOwn(row, keys[column]) ? row[keys[column]] : Object.values(row)[column];
  };
  const rows = givenRows
    .slice(0, TABLE_MAX_ROWS)
    .map((row) => columns.map((_, column) => tableCellText(cellOf(row, column))))
    .filter((row) => keepEmptyRows || row.some((cell) => cell !== ""));
  if (rows.length === 0) return { ok: false, error: "表格所有数据行都是空的，没有可展示的内容" };
  return { ok: true, columns, rows };
}

/** A box that grows with what the table holds. */
export function tableNodeSize(columns: string[], rows: string[][]): { width: number; height: number } {
  const widths = columns.map((header, column) => {
    const longest = Math.max(header.length, ...rows.map((row) => (row[column] ?? "").length));
    return clamp(longest * 13 + 26, 84, 240);
  });
  const lines = rows.map((row) =>
    Math.max(1, ...row.map((cell, column) => Math.ceil((cell.length * 13) / (widths[column] - 22)))),
  );
  const width = widths.reduce((sum, one) => sum + one, 0) + 2;
  const height = 23 + 34 + lines.reduce((sum, count) => sum + 14 + 18 * Math.min(count, 4), 0) + 10;
  return { width: clamp(width, 280, 960), height: clamp(height, 140, 640) };
}

/** Room for a new text node's content. */
export function textNodeSize(text: string): { width: number; height: number } {
  const length = text.length;
  const width = length > 220 ? 400 : length > 90 ? 320 : 260;
  const paragraphs = text.split("\n");
  // One paragraph may be reckoned roughly; of many, each could need a further line.
  const perLine = Math.floor(paragraphs.length > 1 ? (width - 26) / 13 : (width - 30) / 12);
  const lines = paragraphs.reduce((sum, one) => sum + Math.max(1, Math.ceil(one.length / perLine)), 0);
  return { width, height: clamp(52 + 20 * lines, 150, 520) };
}
