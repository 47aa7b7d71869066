/*
 * Registers the table kind, whose cells carry their row and column in data-table-cell, and marks a
 * table as scrolled once it has left its top.
 */
import { html, icon } from "../../html";
import type { Canvas } from "../core/canvas";
import { normalizeTableData } from "../core/tables";
import type { CanvasNode } from "../core/types";

export function installTableNodes(canvas: Canvas) {
  const stick = ({ target }: Event) => {
    const isTable = target instanceof Element && target.matches(".node-table");
    if (isTable) target.classList.toggle("is-scrolled", target.scrollTop > 0);
  };
  // Scroll events of an element do not bubble, so one listener on the container has to capture
  // them.
  canvas.element("canvasNodes").addEventListener("scroll", stick, { capture: true, passive: true });

  canvas.kinds.add({
    type: "table",
    title: "表格",
    width: 420,
    height: 240,
    word: "表格",
    icon: "table",
    menu: { order: 2 },
    byAgents: true,
    resizable: true,
    // Without a cell there would be nothing to write in.
    blank: () => ({ columns: ["列 1", "列 2", "列 3"], rows: [0, 1, 2].map(() => ["", "", ""]) }),
    write: (node) => void canvas.focusTableCell(node.id, 0, 0),
    body(node: CanvasNode) {
      const table = normalizeTableData(node.columns, node.rows, { keepEmptyRows: true });
      if (!table.ok) {
        return html`<div class="node-body node-placeholder">${icon("table")}<strong>还没有表格数据</strong><p>让 AI 带完整表头和数据行重新写入；有数据后双击单元格就能直接改。</p></div>`;
      }
      // The row is fixed first, and map then supplies text and column. Headings use row -1, so
      // "-1,2" is the third heading and "0,2" the cell below it.
      const cell = (tag: string, row: number) => (text: string, column: number) =>
        html`<${tag} data-table-cell="${row},${column}">${text}</${tag}>`;
      const head = table.columns.map(cell("th", -1));
      const rows = table.rows.map((row, index) => html`<tr>${row.map(cell("td", index))}</tr>`);
      return html`<div class="node-body node-table"><table><thead><tr>${head}</tr></thead><tbody>${rows}</tbody></table></div>`;
    },
  });
}
