/*
 * Deletes, duplicates and tidies up nodes, and puts these and other commands into the node and
 * canvas menus. Each of the three pushes a history step before it touches the state, then renders
 * and reports the change. Deletion first lets the remaining nodes keep what their prompts name.
 * Duplication goes through copyNode, which leaves behind what belongs to the original or to its
 * run.
 */
import { connectedNodes } from "../../../common/models/inputs";
import { withOwnReferences } from "../../../common/models/prompt-text";
import { ownReferences } from "../../../common/models/references";
import type { GenerationRecord } from "../../../common/models/types";
import { inReadingOrder } from "../../../common/planning/reading-order";
import { promptMarkers } from "../../../common/prompts/prompt-tokens";
import { isRunning } from "../../../common/records/node-status";
import { sum } from "../../../common/values";
import { canImportPortrait, importPortrait } from "../../characters/from-canvas";
import { type Canvas, extend } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { fieldsWhere } from "../core/fields";
import { timeMark } from "../core/lookups";
import { withRoomToGrow } from "../core/room";
import { setFields } from "../core/set-fields";
import { HEADER_RISE, stripHeaders } from "../core/strip-headers";
import type { CanvasNode, Reference } from "../core/types";
import { inner } from "./inner";

declare module "../core/canvas" {
  interface Canvas {
    deleteSelected(): void;
    duplicateSelected(): void;
    /** An independent copy with an id of its own, which no running generation and no outside caller owns. */
    copyNode(node: CanvasNode, changes?: Partial<CanvasNode>): CanvasNode;
  }
}

/** What prompts name of a node: of a subject each of its pictures. */
const shownBy = ({ id, title: name, type: kind, src, members = [] }: GenerationRecord) =>
  (kind === "subject"
    ? members.map((member) => ({ ...member, kind: "image" }))
    : [{ id, name, kind, src }]) as Reference[];

/** Whoever names a node that is about to go names what it showed last. */
export function noteLastSeen({ scene, state }: Canvas, gone: Set<string>) {
  for (const node of state.nodes) {
    const named = promptMarkers(node.prompt).map(({ refId }) => refId);
    // Found by way of the edges, which therefore must still be there. A node that goes itself
    // needs no references.
    const wired = gone.has(node.id) ? [] : connectedNodes(scene, node);
    for (const { id, name, kind, src } of wired.filter(({ id = "" }) => gone.has(id)).flatMap(shownBy)) {
      const isKept = node.references?.some((one) => one.id === id);
      // Only a picture the prompt names is kept, with its source and once. If a and b are wired
      // and the prompt names a, deleting both leaves a reference to a alone.
      if (named.includes(id) && src && !isKept)
        node.references = [...(node.references ?? []), { id, name, kind, src, viaPrompt: true }];
    }
    // A reference without a subject is judged by the node it is of, and without that by its own
    // id.
    if (node.references?.some(({ id, of = id, subjectId = of }) => gone.has(of) || gone.has(subjectId)))
      node.references = ownReferences(scene, node) as Reference[];
  }
}

/**
 * Width and height are the least size of a cell, and a node's gap counts towards it: 240 wide
 * needs 270 and gets 330, 400 wide gets 430.
 */
const GRID = { x: 80, y: 90, columns: 3, width: 330, height: 300, gap: 30 };
const COPY_OFFSET = 35;

export function installSelectionCommands(canvas: Canvas) {
  const { state, page, hooks } = canvas;
  const ofRun = fieldsWhere(canvas, ({ fate }) => fate === "ofRun");
  const own = fieldsWhere(canvas, ({ fate }) => fate === "ofOriginal" || fate === "passing");

  // The original is left untouched. The changes are applied last, so they win over everything
  // copied, the new id included.
  function copyNode(node: CanvasNode, changes: Partial<CanvasNode> = {}) {
    const copy = clonePlain(withOwnReferences(canvas.scene, node));
    const running = isRunning(copy);
    // What was paid for and may still come lands on the original.
    const isOwed = copy.status === "error" && (copy.remoteTaskId || copy.remotePollUrl || copy.recoveryId);
    // This rests on the task fields, so it comes before they are deleted. A failure with nothing
    // left to fetch stays an error on the copy.
    if (running || isOwed) copy.status = copy.src ? "ready" : "empty";
    for (const field of [...own, ...(running || isOwed ? ofRun : [])]) delete copy[field];
    page.counter += 1;
    return { ...copy, id: `node-${page.counter}-${timeMark()}`, ...changes };
  }

  function deleteSelected() {
    if (state.selected.size === 0) {
      canvas.toast("请先选择要删除的节点", "alert");
      return;
    }
    canvas.pushHistory();
    const gone = new Set(state.selected);
    // The children of a selected group go with it, even when they are not selected themselves.
    for (const node of state.nodes) if (node.parentId && gone.has(node.parentId)) gone.add(node.id);
    // Collected while the nodes are still in the list; afterwards nothing would tell which groups
    // have lost a child.
    const left = new Set(state.nodes.filter((node) => gone.has(node.id)).map((node) => node.parentId));
    // Needs the nodes and edges that the next lines remove, and comes after pushHistory so that an
    // undo takes the added references back, too.
    noteLastSeen(canvas, gone);
    state.nodes = state.nodes.filter((node) => !gone.has(node.id));
    state.edges = state.edges.filter((edge) => !gone.has(edge.from) && !gone.has(edge.to));
    state.selected = new Set();
    // Timer and record go together, or the timer would still fire for a record that is gone.
    clearTimeout(state.tidyUndo?.timer);
    state.tidyUndo = null;
    for (const id of left) canvas.syncGroupBounds(canvas.nodeById(id));
    canvas.renderAll();
    hooks.edgesChanged.run();
    hooks.changed.run(state);
    canvas.toast("已删除选中的演示节点，可使用 Ctrl+Z 撤销");
  }

  function duplicateSelected() {
    const chosen = state.nodes.filter((node) => state.selected.has(node.id));
    if (chosen.length === 0) return;
    canvas.pushHistory();
    // From the original's id to its copy, so that the hook below can tell which copy stands for
    // which node.
    const copied = new Map<string, CanvasNode>();
    // Without a parentId of its own the copy of a child stays in the same group as the original.
    function shifted(node: CanvasNode, parentId = node.parentId) {
      const copy = copyNode(node, {
        x: node.x + COPY_OFFSET,
        y: node.y + COPY_OFFSET,
        parentId,
        title: node.title ? `${node.title} 副本` : node.title,
      });
      copied.set(node.id, copy);
      return copy;
    }
    const groups = chosen.filter(canvas.isGroup);
    const groupIds = new Set(groups.map((group) => group.id));
    // A child that is selected beside its group is copied once, with the group.
    const loose = chosen.filter((node) => !canvas.isGroup(node) && !groupIds.has(node.parentId ?? ""));
    // Passing shifted itself to map would hand it the index as parentId.
    const copies = loose.map((node) => shifted(node));
    for (const group of groups) {
      const copy = shifted(group);
      // The group is copied first because its children need the new id. All move by the same 35,
      // so they keep their places within it.
      copies.push(copy, ...canvas.groupChildren(group.id).map((child) => shifted(child, copy.id)));
    }
    state.nodes.push(...copies);
    hooks.copied.run(copied, state.edges);
    state.selected = new Set(copies.map((copy) => copy.id));
    canvas.syncGroupsOf(state.selected);
    canvas.renderAll();
    hooks.changed.run(state);
    canvas.toast("已创建节点副本");
  }

  /** Whoever has laid films in a row finds them in the same order. */
  function layoutNodes() {
    // Checked before the history, so that an empty canvas gains no undo step.
    if (state.nodes.length === 0) return;
    canvas.pushHistory();
    // Children get no cell; they travel with their group.
    const whole = inReadingOrder(state.nodes.filter((node) => !node.parentId));
    const headers = stripHeaders(whole);
    // A header strip shares the cell of the node below it and takes none of its own.
    const under = new Set(headers.values());
    const loose = whole.filter((node) => !under.has(node));
    // Cells fill row by row: index 4 is column 1, row 1.
    const cells = loose.map((_, index) => [index % GRID.columns, Math.floor(index / GRID.columns)]);
    // A column or row is wider than usual when one of its nodes needs it.
    const widths: number[] = [];
    const heights: number[] = [];
    // Filled only for rows in which some node has a header, so the list may have holes.
    const rises: number[] = [];
    for (const [index, [column, row]] of cells.entries()) {
      const { width, height } = withRoomToGrow(loose[index]);
      widths[column] = Math.max(widths[column] ?? GRID.width, width + GRID.gap);
      heights[row] = Math.max(heights[row] ?? GRID.height, height + GRID.gap);
      if (headers.has(loose[index])) rises[row] = HEADER_RISE;
    }
    // A second pass, since a place depends on the final widths and heights of all cells before it.
    // With widths of 330, 930 and 330 the third column starts at 80 + 330 + 930 = 1340.
    for (const [index, [column, row]] of cells.entries()) {
      const node = loose[index];
      const x = GRID.x + sum(widths.slice(0, column));
      // The rise of the node's own row counts as well, which leaves space for the header above it.
      // Object.values passes over the holes.
      const y = GRID.y + sum(heights.slice(0, row)) + sum(Object.values(rises.slice(0, row + 1)));
      // Before the group itself is set, because the shift is measured from its old place: a group
      // going from 500 to 80 takes a child from 520 to 100.
      for (const child of canvas.isGroup(node) ? canvas.groupChildren(node.id) : []) {
        child.x += x - node.x;
        child.y += y - node.y;
      }
      setFields(node, { x, y });
      const header = headers.get(node);
      if (header) setFields(header, { x, y: y - HEADER_RISE });
    }
    // Waits until groups and children have all reached their places.
    for (const node of state.nodes) canvas.syncGroupBounds(node);
    canvas.renderAll();
    canvas.fit();
    hooks.changed.run(state);
    canvas.toast("已整理演示节点布局");
  }

  extend(canvas, { deleteSelected, duplicateSelected, copyNode });
  extend(inner(canvas), { layoutNodes });

  // Grouping takes at least two selected nodes that are content and not groups themselves.
  const groupable = () =>
    state.nodes.filter(
      (node) => state.selected.has(node.id) && !canvas.isGroup(node) && canvas.isContent(node),
    ).length > 1;
  const portrait = () => {
    const node = state.selected.size === 1 ? canvas.nodeById([...state.selected][0]) : undefined;
    return node?.type === "image" && node.src ? node : undefined;
  };
  canvas.menuEntries.push(
    {
      action: "group",
      label: "编组",
      icon: "group",
      menu: "node",
      order: 100,
      when: groupable,
      run: () => void canvas.createGroupFromSelection(),
    },
    {
      action: "ungroup",
      label: "解组",
      icon: "ungroup",
      menu: "node",
      order: 110,
      when: () => !!canvas.selectedGroup(),
      run: () => canvas.ungroupNode([...state.selected][0]),
    },
    {
      action: "import-character",
      label: "导入人物库",
      icon: "user-plus",
      menu: "node",
      order: 120,
      // Asked again in run, which needs the picture itself and does nothing without one.
      when: () => !!portrait() && canImportPortrait(),
      run() {
        const picture = portrait();
        if (picture) importPortrait(picture);
      },
    },
    {
      action: "duplicate",
      label: "创建副本",
      icon: "layers",
      menu: "node",
      order: 140,
      run: duplicateSelected,
    },
    {
      action: "delete",
      label: "删除",
      icon: "trash",
      menu: "node",
      order: 200,
      danger: true,
      run: deleteSelected,
    },
    {
      action: "upload",
      label: "上传文件",
      icon: "upload",
      menu: "canvas",
      order: 110,
      when: () => canvas.addActions.has("upload"),
      run: () => void canvas.addNode("upload"),
    },
    {
      action: "add",
      label: "添加节点",
      icon: "plus",
      menu: "canvas",
      order: 120,
      run: () => canvas.openAddMenu(page.pendingPosition ?? undefined),
    },
    { action: "undo", label: "撤销", icon: "undo", menu: "canvas", order: 200, run: canvas.undo },
    { action: "redo", label: "重做", icon: "redo", menu: "canvas", order: 210, run: canvas.redo },
  );
}
