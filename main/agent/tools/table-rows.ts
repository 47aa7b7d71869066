/*
 * Turns the shot rows that a model sends into lists of cells in column order, or into one error
 * text that tells the model what to correct. The table as a whole is checked first; then read
 * takes one row after another, and the first bad one ends the work. Callers tell the two outcomes
 * apart by which of rows and error is set, and a table is never returned in part.
 */
import { isRecord } from "../../../common/values";

export type TableCell = string | number | boolean;
/** Rows that were not looked into keep what the model wrote. */
type Rows = { rows: unknown[]; error?: undefined } | { rows?: undefined; error: string };

const isCell = (value: unknown): value is TableCell =>
  typeof value === "string" || typeof value === "boolean" || Number.isFinite(value);

const quoted = (names: string[]) => `「${names.join("、")}」`;

/**
 * Brings rows, written as lists of cells or as records keyed by the columns' names, into lists of cells. Unless strict,
 * a table of lists alone is passed on as it is.
 */
export function normalizeTableRows(
  columns: unknown,
  rows: unknown,
  { strict = true }: { strict?: boolean } = {},
): Rows {
  if (!Array.isArray(rows) || rows.length === 0) return { error: "rows 必须是非空的分镜行数组" };
  const hasRecords = rows.some(isRecord);
  // Leaves before columns are looked at, so uneven rows and odd cells pass through here unchecked.
  if (!strict && !hasRecords) return { rows };
  if (hasRecords && !(Array.isArray(columns) && columns.length > 0)) {
    return { error: "对象行必须同时提交完整 columns，每个键须与列名完全相同" };
  }
  const isGiven = columns !== undefined && columns !== null;
  const names: string[] = Array.isArray(columns) ? columns : [];
  // Names are compared trimmed: 镜号 with and without a trailing space give one title for two names
  // and fail the size check below, as blank or non-text names do.
  const titles = new Set(names.map((name) => typeof name === "string" && name.trim()).filter(Boolean));
  if (isGiven && (titles.size === 0 || titles.size !== names.length)) {
    return { error: "columns 须使用非空且不重复的完整列名" };
  }
  // Without columns the first row sets the width. Records cannot come this far without columns, so
  // a first row that is no list is refused in read.
  const width = isGiven ? names.length : Array.isArray(rows[0]) ? rows[0].length : 0;

  function read(row: unknown, index: number): TableCell[] | string {
    const shot = `第 ${index + 1} 镜`;
    if (!Array.isArray(row) && !isRecord(row)) return `${shot} 必须是数组或以列名为键的对象`;
    let cells: unknown[];
    if (Array.isArray(row)) cells = row;
    else {
      const missing = names.filter((name) => !Object.hasOwn(row, name));
      const extra = Object.keys(row).filter((key) => !names.includes(key));
      if (missing.length > 0 || extra.length > 0) {
        const lacks = missing.length > 0 ? `缺少${quoted(missing)}。` : "";
        const exceeds = extra.length > 0 ? `多出${quoted(extra)}。` : "";
        return `${shot} 的字段与 columns 不一致。${lacks}${exceeds}请按原列名逐项填写`;
      }
      cells = names.map((name) => row[name]);
    }
    // Width 0 means that the first row was empty; its length would match, so it needs its own
    // test.
    if (cells.length !== width || width === 0) {
      return `${shot} 有 ${cells.length} 个单元格，按表头应有 ${width || "完整一行"} 个`;
    }
    const bad = cells.findIndex((cell) => !isCell(cell));
    if (bad < 0) return cells as TableCell[];
    return `${shot}「${names[bad] ?? bad + 1}」应填写文本或数值，请勿使用空值、对象或嵌套数组`;
  }

  const result: TableCell[][] = [];
  for (const [index, row] of rows.entries()) {
    const cells = read(row, index);
    if (typeof cells === "string") return { error: cells };
    result.push(cells);
  }
  return { rows: result };
}
