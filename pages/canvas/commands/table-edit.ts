/*
 * Lets a table node's cells be edited in place on the canvas and adds menu entries that insert or
 * delete rows and columns. One open edit and the last context-menu cell are shared by all
 * handlers. Each input event writes the cell's text into the node at once, and ending the edit
 * either settles that value or puts the old one back. Menu actions end an open edit first, then
 * check, record history, change the node and redraw. Cells are found by node id, row and column,
 * because a redraw may replace their elements.
 */
import { clamp } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import { TABLE_CELL_LIMIT, TABLE_MAX_COLUMNS, TABLE_MAX_ROWS } from "../core/constants";
import { normalizeTableData, tableCellText } from "../core/tables";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

interface CellPlace {
  nodeId: string;
  row: number;
  col: number;
}

interface CellEdit extends CellPlace {
  cell: HTMLElement;
  beforeText: string;
  /** What was stored when the first letter was typed; without one the cell writes nothing. */
  beforeValue?: string;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Starts editing a cell; false when it is not on the page. */
    focusTableCell(nodeId: string, row: number, col: number): boolean;
  }
}

/** The header is row -1. */
const tableCellValue = (node: CanvasNode, row: number, col: number): string =>
  (row < 0 ? node.columns?.[col] : node.rows?.[row]?.[col]) ?? "";

const CELLS = ["columns", "rows"] as const;

/**
 * A non-empty text refuses the action and is shown as the toast; anything falsy lets it go on.
 */
type Refusal = string | false | undefined;
/**
 * Both functions may get row -1, the header. `refuse` is asked before history is pushed, and
 * `apply` changes the node's arrays in place.
 */
interface TableAction {
  label: string;
  done: string;
  refuse(node: CanvasNode, row: number): Refusal;
  apply(node: CanvasNode, row: number, col: number): void;
  /** The inserted row, which is there to be filled. */
  opens?(row: number): number;
}

/**
 * These casts rely on `act`, which checks that both fields are arrays before it calls an action.
 */
const rowsOf = (node: CanvasNode) => node.rows as string[][];
const columnsOf = (node: CanvasNode) => node.columns as string[];
/**
 * The new row gets one empty text per column, so it is as wide as the header.
 */
const insertRow = (node: CanvasNode, at: number) =>
  void rowsOf(node).splice(
    at,
    0,
    columnsOf(node).map(() => ""),
  );
function insertColumn(node: CanvasNode, at: number) {
  // The name counts the columns before the insertion, wherever the new one goes: with three
  // columns it is "列 4", even at the far left.
  columnsOf(node).splice(at, 0, `列 ${columnsOf(node).length + 1}`);
  for (const row of rowsOf(node)) row.splice(at, 0, "");
}
const fullRows = (node: CanvasNode) => rowsOf(node).length >= TABLE_MAX_ROWS && `最多 ${TABLE_MAX_ROWS} 行`;
const fullColumns = (node: CanvasNode) =>
  columnsOf(node).length >= TABLE_MAX_COLUMNS && `最多 ${TABLE_MAX_COLUMNS} 列`;

const ACTIONS: Record<string, TableAction> = {
  "table-row-above": {
    label: "上方插入行",
    done: "已在上方插入一行",
    refuse: fullRows,
    // From the header, row -1, this inserts at 0, the same place as "below" does with -1 + 1.
    apply: (node, row) => insertRow(node, Math.max(0, row)),
    opens: (row) => Math.max(0, row),
  },
  "table-row-below": {
    label: "下方插入行",
    done: "已在下方插入一行",
    refuse: fullRows,
    apply: (node, row) => insertRow(node, row + 1),
    opens: (row) => row + 1,
  },
  "table-row-delete": {
    label: "删除本行",
    done: "已删除一行",
    refuse: (node, row) => (row < 0 ? "表头行不能删除" : rowsOf(node).length <= 1 && "至少保留一行"),
    apply: (node, row) => void rowsOf(node).splice(row, 1),
  },
  "table-col-left": {
    label: "左侧插入列",
    done: "已在左侧插入一列",
    refuse: fullColumns,
    apply: (node, _, col) => insertColumn(node, col),
  },
  "table-col-right": {
    label: "右侧插入列",
    done: "已在右侧插入一列",
    refuse: fullColumns,
    apply: (node, _, col) => insertColumn(node, col + 1),
  },
  "table-col-delete": {
    label: "删除本列",
    done: "已删除一列",
    refuse: (node) => columnsOf(node).length <= 1 && "至少保留一列",
    apply(node, _, col) {
      columnsOf(node).splice(col, 1);
      for (const row of rowsOf(node)) row.splice(col, 1);
    },
  },
};

/** Tables are edited where they stand; typing touches only the cell, a committed change is one undo step. */
export function installTableEditing(canvas: Canvas) {
  const { state } = canvas;
  const host = canvas.element("canvasNodes");
  const viewport = canvas.element("canvasViewport");
  let edit: CellEdit | null = null;
  // Set anew at each context target and null off a table cell, which hides the table entries.
  let context: CellPlace | null = null;

  function writeTableCell(node: CanvasNode, row: number, col: number, value: string) {
    const list = row < 0 ? node.columns : node.rows?.[row];
    // An equal value returns before `beginTyping`, so that writing what is already stored starts
    // no typing step.
    if (!Array.isArray(list) || list[col] === value) return;
    canvas.beginTyping(node, CELLS);
    list[col] = value;
  }

  function cellHit(target: EventTarget | null): (CellPlace & { cell: HTMLElement; node: CanvasNode }) | null {
    const cell = target instanceof Element ? target.closest<HTMLElement>("[data-table-cell]") : null;
    const node = canvas.nodeById(cell?.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId);
    // "-1,2" gives header column 2. Without the attribute, the empty text splits into a single
    // part, `col` stays undefined and the integer check rejects it.
    const [row, col] = (cell?.dataset.tableCell ?? "").split(",").map(Number);
    if (!cell || node?.type !== "table" || !Number.isInteger(row) || !Number.isInteger(col)) return null;
    return { cell, node, nodeId: node.id, row, col };
  }

  const cellElement = ({ nodeId, row, col }: CellPlace) =>
    canvas.nodeElement(nodeId)?.querySelector<HTMLElement>(`[data-table-cell="${row},${col}"]`) ?? null;

  function begin(place: CellPlace): boolean {
    if (edit) endTableCellEdit();
    // The commit may have redrawn the table.
    const cell = cellElement(place);
    const node = canvas.nodeById(place.nodeId);
    if (!cell || !node) return false;
    if (state.selected.size !== 1 || !state.selected.has(node.id)) canvas.selectNode(node.id);
    // `cell` stands after the spread because a double press passes a whole hit, whose own element
    // may be gone since the commit above.
    edit = { ...place, cell, beforeText: cell.textContent ?? "" };
    cell.contentEditable = "plaintext-only";
    cell.spellcheck = false;
    cell.classList.add("is-cell-editing");
    cell.focus({ preventScroll: true });
    // With everything selected, the first letter typed replaces the old text.
    getSelection()?.selectAllChildren(cell);
    cell.scrollIntoView?.({ block: "nearest", inline: "nearest" });
    return true;
  }

  function endTableCellEdit(mode: "commit" | "cancel" = "commit", next?: { row: number; col: number }) {
    const ended = edit;
    if (!ended) return;
    // Cleared before the focus moves below: that fires `focusout`, whose handler would otherwise
    // end the same edit a second time.
    edit = null;
    const { cell, nodeId, row, col, beforeText, beforeValue } = ended;
    const typed = cell.textContent ?? "";
    if (cell.contains(document.activeElement)) viewport.focus({ preventScroll: true });
    cell.removeAttribute("contenteditable");
    cell.classList.remove("is-cell-editing");
    const node = canvas.nodeById(nodeId);
    if (!node) return;
    // An emptied header falls back to its position, so column index 2 becomes "列 3"; a body cell
    // may stay empty.
    const value = tableCellText(typed) || (row < 0 ? `列 ${col + 1}` : "");
    // Nothing typed, cancelled, or back at the old value: no change is announced. If "a" became
    // "ab" and Escape is pressed, the input handler has already stored "ab", so "a" is written
    // back here.
    if (beforeValue === undefined || mode === "cancel" || value === beforeValue) {
      cell.textContent = beforeText;
      if (beforeValue !== undefined) writeTableCell(node, row, col, beforeValue);
      canvas.endTyping();
      // An agent may have written there meanwhile.
      canvas.renderNode(node);
    } else {
      writeTableCell(node, row, col, value);
      canvas.endTyping();
      canvas.renderNodes();
      canvas.hooks.changed.run(state);
    }
    if (next) begin({ nodeId, ...next });
  }

  function move(rows: number, columns: number) {
    const node = canvas.nodeById(edit?.nodeId);
    if (!edit || !node) return;
    const table = normalizeTableData(node.columns, node.rows, { keepEmptyRows: true });
    // Worked out before the edit ends, since ending it clears `edit`. In a table of three rows,
    // Enter on row 2 clamps 3 back to 2, so the edit just ends; Shift+Enter on row 0 reaches the
    // header at -1. Tab does not wrap to another row.
    const next = table.ok && {
      row: clamp(edit.row + rows, -1, table.rows.length - 1),
      col: clamp(edit.col + columns, 0, table.columns.length - 1),
    };
    const stays = !next || (next.row === edit.row && next.col === edit.col);
    endTableCellEdit("commit", stays ? undefined : next);
  }

  function act(action: TableAction) {
    const place = context;
    const node = canvas.nodeById(place?.nodeId);
    if (!place || node?.type !== "table" || !Array.isArray(node.columns) || !Array.isArray(node.rows)) return;
    // Commits typed text while the row and column still point at its cell; after a splice they
    // could mean another one.
    endTableCellEdit();
    const refusal = action.refuse(node, place.row);
    if (refusal) {
      canvas.toast(refusal, "alert");
      return;
    }
    // Comes after the refusal, so a refused action leaves no undo step, and before `apply` changes
    // the arrays.
    canvas.pushHistory();
    action.apply(node, place.row, place.col);
    canvas.renderNodes();
    canvas.hooks.changed.run(state);
    // Needs the redraw above, because `begin` looks for the new row's element on the page.
    if (action.opens) begin({ nodeId: node.id, row: action.opens(place.row), col: 0 });
    canvas.toast(action.done);
  }

  canvas.hooks.doublePress.add((element) => {
    const hit = cellHit(element);
    return hit ? { key: `cell:${hit.nodeId}:${hit.row}:${hit.col}`, open: () => void begin(hit) } : undefined;
  });
  host.addEventListener("input", (event) => {
    const node = canvas.nodeById(edit?.nodeId);
    if (!edit || !node || event.target !== edit.cell) return;
    // Must run before the write, which overwrites the stored value. `??=` keeps the first one
    // through later letters, even when it is an empty text.
    edit.beforeValue ??= tableCellValue(node, edit.row, edit.col);
    writeTableCell(node, edit.row, edit.col, edit.cell.textContent ?? "");
  });
  host.addEventListener("keydown", (event) => {
    // A key that chooses a candidate of an input method ends nothing.
    if (!edit || !edit.cell.contains(event.target as Node) || event.isComposing || event.keyCode === 229)
      return;
    const back = event.shiftKey ? -1 : 1;
    const keys: Record<string, () => void> = {
      Escape: () => endTableCellEdit("cancel"),
      Enter: () => move(back, 0),
      Tab: () => move(0, back),
    };
    const run = keys[event.key];
    if (!run) return;
    event.preventDefault();
    event.stopPropagation();
    run();
  });
  host.addEventListener("paste", (event) => {
    if (!edit || !edit.cell.contains(event.target as Node)) return;
    event.preventDefault();
    event.stopPropagation();
    const text = tableCellText(event.clipboardData?.getData("text/plain"), TABLE_CELL_LIMIT);
    // The browser's own insertion keeps the caret and the field's undo.
    if (text) document.execCommand("insertText", false, text);
  });
  host.addEventListener("focusout", (event) => {
    if (edit && event.target === edit.cell) endTableCellEdit();
  });
  canvas.hooks.nodesDrawn.add(() => {
    // A redraw that removed the cell drops the edit without a commit; the letters typed so far are
    // already in the node.
    if (edit && !edit.cell.isConnected) edit = null;
  });
  canvas.hooks.contextTarget.add((target) => void (context = cellHit(target)));

  Object.entries(ACTIONS).forEach(([action, own], index) => {
    canvas.menuEntries.push({
      action,
      label: own.label,
      icon: action.endsWith("delete") ? "trash" : "table",
      menu: "node",
      order: index,
      section: "表格",
      when: () => !!context && state.selected.has(context.nodeId),
      // Only deleting the header is greyed out beforehand; the size limits are checked in `act`
      // and answered with a toast.
      disabled: () => action === "table-row-delete" && (context?.row ?? 0) < 0,
      run: () => act(own),
    });
  });

  extend(canvas, { focusTableCell: (nodeId, row, col) => begin({ nodeId, row, col }) });
  extend(inner(canvas), { endTableCellEdit });
}
