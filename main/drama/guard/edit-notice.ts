/*
 * Compares two states of a storyboard and words the difference as a notice to the model. The plain
 * comparison goes row by row; `diffByClips` first lines the old rows up with the new clips, so
 * that an added or removed clip does not make the rows after it look edited.
 * `buildStoryboardEditNotice` then joins the changes, the result of the dialogue audit, the
 * current table and the duties that follow from them.
 */
import {
  clipNumbers,
  extractRowClipNumber,
  lengthIn,
  renumbered,
  rowsOfClip,
} from "../../../common/planning/storyboard-rows";
import { cleanText } from "../../../common/values";
import type { DialogueReport } from "../storyboard/audit";
import type { StoryboardSnapshot, Table } from "../storyboard/table";
import { distinct, shortened } from "../text";
import { markdownTable } from "./briefs";

/** What the user changed in a storyboard, and how the model is told. */

export function diffStoryboardTables(before: Table, after: Table) {
  const shotOf = (row: string[]) => (row[0] ?? "").trim().slice(0, 24) || "?";
  // Walks the longer of the two rows, so a cell that only one of them has is compared with an
  // empty text. Both sides are trimmed: added spaces are no edit.
  const differing = (one: string[], other: string[]) =>
    (one.length > other.length ? one : other)
      .map((_, index) => ({ index, before: (one[index] ?? "").trim(), after: (other[index] ?? "").trim() }))
      .filter((cell) => cell.before !== cell.after);
  // Rows past the other table's length. Called both ways round, it gives the added rows and the
  // removed ones.
  const beyond = (table: Table, other: Table) =>
    table.rows.map((cells, row) => ({ row, cells, shot: shotOf(cells) })).slice(other.rows.length);
  // Rows are paired by position alone: one row inserted at the top would show nearly the whole
  // table as changed and only the last row as added. A column without a name in either header is
  // called by its place, the third being 列3.
  return {
    changedCells: after.rows.slice(0, before.rows.length).flatMap((cells, row) =>
      differing(before.rows[row], cells).map(({ index, ...texts }) => ({
        row,
        index,
        shot: shotOf(cells),
        ...texts,
        column: after.columns[index] || before.columns[index] || `列${index + 1}`,
      })),
    ),
    addedRows: beyond(after, before),
    removedRows: beyond(before, after),
    columnsChanged:
      before.columns.length !== after.columns.length || differing(before.columns, after.columns).length > 0,
  };
}

export type StoryboardDiff = ReturnType<typeof diffStoryboardTables>;

/** The same where a part has come, gone or changed places: the others are only numbered and timed anew. */
function diffByClips(before: Table, after: Table): StoryboardDiff {
  const moved = renumbered(before.rows, clipNumbers(before.rows, after.rows));
  // If no row's clip cell changes through the renumbering, the clips still match and the simple
  // comparison will do.
  if (moved.every((row, index) => row[1] === before.rows[index]![1]))
    return diffStoryboardTables(before, after);
  // Taken from both tables, so a clip that exists in only one of them is compared with no rows and
  // comes out as wholly added or removed.
  const clips = distinct([...after.rows, ...moved].map(extractRowClipNumber));
  const diffs = clips.map((clip) =>
    diffStoryboardTables(
      { ...before, rows: rowsOfClip(moved, clip) },
      { ...after, rows: rowsOfClip(after.rows, clip) },
    ),
  );
  // Within a clip the rows count from 0, so their place in the full table is looked up again.
  // `indexOf` compares by identity: a copied row would be given -1, and the notice would speak of
  // row 0.
  const placed = (name: "addedRows" | "removedRows", rows: string[][]) =>
    diffs.flatMap((diff) => diff[name].map((one) => ({ ...one, row: rows.indexOf(one.cells) })));
  // A change in the first column counts only if the length differs, as shot numbers and times
  // shift when clips move. The `row` of a changed cell still counts within its clip; the notice
  // names the shot instead.
  return {
    changedCells: diffs
      .flatMap(({ changedCells }) => changedCells)
      .filter(({ index, before: old, after: now }) => index > 0 || lengthIn(old) !== lengthIn(now)),
    addedRows: placed("addedRows", after.rows),
    removedRows: placed("removedRows", moved),
    columnsChanged: diffs.some(({ columnsChanged }) => columnsChanged),
  };
}

export const isEdited = ({ changedCells, addedRows, removedRows, columnsChanged }: StoryboardDiff) =>
  columnsChanged || changedCells.length + addedRows.length + removedRows.length > 0;

/**
 * An emptied cell shows as （空）, so a deletion can be read in "before → after".
 */
const short = (text: string | undefined, limit: number) => shortened(cleanText(text), limit) || "（空）";
const MOST_CELLS = 16;

/**
 * Lists six issues at most, while the audit text gives the full count: with eight found it says 8
 * and shows six.
 */
export const issueLines = ({ issues }: DialogueReport) =>
  issues
    .slice(0, 6)
    .map(
      ({ shot, issue_type, line, reason, suggestion }) =>
        `- 镜 ${shot || "?"}｜${issue_type || "问题"}｜${short(line, 40)}｜${short(reason, 80)}｜建议：${short(suggestion, 60)}`,
    );

function auditLines(audit: DialogueReport): string[] {
  if (audit.passed)
    return [
      "宿主已对最新台词重跑 audit_dialogue：✅ 通过（语速、尾镜字数、因果等规则全部合格），可以直接沿用，无需再审。",
    ];
  return [
    `宿主已对最新台词重跑 audit_dialogue：❌ 命中 ${audit.issues.length} 项：`,
    ...issueLines(audit),
    "这些是用户亲手写的话，不得擅自改回。先把问题告诉用户，并给出只改台词的替换句（方案 A），或回到上游改动作或剧情（方案 B）；用户决定之后，再经 audit_dialogue 和 canvas_write_table 重新落表。",
  ];
}

/**
 * Comes last in the notice, after the table it refers to.
 */
const DUTIES = [
  "接下来你必须做到：",
  "1. 后续所有阶段（关键帧生图提示词、Clip 拆分、六字段视频提示词）都以最新表为准，Stage 6 的台词与它逐字一致（宿主已把 A02 的基准刷新为最新台词）。",
  "2. 检查每个改动镜头的前后镜是否仍然连贯（道具状态、座位、时间线、40% 与 50% 的产品入场线、每段尾镜 ≤ 14 字、前 40% 不出现产品或品类词）；有断裂就列出受影响的镜头并询问用户怎么改，不要悄悄改写用户的修改。",
  "3. 受影响的 Clip 已有关键帧或视频时，按技能的回退矩阵只重做这些 Clip 的 Stage 5 和 Stage 6，其余已确认的资产保留。",
];

export function buildStoryboardEditNotice(
  table: StoryboardSnapshot,
  earlier: Table,
  audit: DialogueReport | null,
): string {
  const { node_id, title, columns, rows } = table;
  const { changedCells, addedRows, removedRows, columnsChanged } = diffByClips(earlier, table);
  // Long edits are cut: of 20 changed cells 16 are listed, and the notice says that 4 more are to
  // be read from the node. The table stops after 36 rows though its heading counts them all.
  // Without an audit, nothing is said about the dialogue rules.
  const lines = [
    `[system·画布分镜表已被用户手动修改] 用户直接在画布上修改了分镜表「${short(title, 40)}」（node_id=${node_id}），宿主已逐格比对。**从现在起画布上的最新表是唯一基准，对话里此前的分镜和台词全部作废。**`,
    changedCells.length > 0 && "改动明细（镜号｜列｜改前 → 改后）：",
    changedCells
      .slice(0, MOST_CELLS)
      .map(
        ({ shot, column, before, after }) =>
          `- 镜 ${shot}｜${column}｜${short(before, 60)} → ${short(after, 90)}`,
      ),
    changedCells.length > MOST_CELLS &&
      `另有 ${changedCells.length - MOST_CELLS} 处改动，请用 canvas_get_node 读取 ${node_id} 的整张表。`,
    addedRows.length > 0 &&
      `新增行：${addedRows
        .slice(0, 6)
        .map(({ row, cells }) => `第 ${row + 1} 行「${short(cells.filter(Boolean).join(" ｜ "), 80)}」`)
        .join("；")}`,
    removedRows.length > 0 &&
      `删除行：${removedRows
        .slice(0, 8)
        .map(({ row, shot }) => `原第 ${row + 1} 行（镜 ${shot}）`)
        .join("；")}`,
    columnsChanged && "表头的列有增删或改名，请按最新表头理解各列。",
    audit && auditLines(audit),
    `当前画布最新完整分镜表（共 ${rows.length} 镜，唯一基准）：`,
    markdownTable({ columns, rows: rows.slice(0, 36) }, (cell) => short(cell, 120).replaceAll("|", "\\|")),
    DUTIES,
  ];
  return lines.flat().filter(Boolean).join("\n");
}
