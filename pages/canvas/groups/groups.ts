/*
 * Puts the group operations on the canvas: making, dissolving, collapsing, tidying, renaming and
 * colouring groups, and dropping nodes into them. A node belongs to a group through its parentId,
 * and after a change of members or places the frame is fitted again with syncGroupBounds. Edits
 * made here push history before they touch a node, then end in a render and the changed hook,
 * while a drop leaves both to its caller. A tidy also leaves an offer in state.tidyUndo, which
 * stands until it is answered, replaced, timed out or ended by an ungroup.
 */
import { inReadingOrder } from "../../../common/planning/reading-order";
import { type Canvas, extend } from "../core/canvas";
import {
  GROUP_COLLAPSED_WIDTH,
  GROUP_HEADER_HEIGHT,
  GROUP_MIN_HEIGHT,
  GROUP_MIN_WIDTH,
  GROUP_PADDING,
  GROUP_TIDY_CONFIRM_MS,
  GROUP_TIDY_GAP,
} from "../core/constants";
import { withRoomToGrow } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

export type TidyKind = "grid" | "horizontal" | "vertical";

declare module "../core/canvas" {
  interface Canvas {
    groupLabel(group: CanvasNode): string;
    /** The group that alone is selected. */
    selectedGroup(): CanvasNode | undefined;
    groupAtClient(clientX: number, clientY: number, excludeId?: string | null): CanvasNode | null;
    setDropTargetGroup(id: string | null | undefined): void;
    /** A released node joins the group under the pointer; answers that group. */
    applyDropIntoGroup(node: CanvasNode, clientX: number, clientY: number): CanvasNode | null;
    createGroupFromSelection(): CanvasNode | null;
    ungroupNode(id: string | undefined): void;
    toggleGroupCollapsed(id: string): void;
    tidyGroup(id: string, kind?: TidyKind): void;
  }
}

/**
 * The least a tidy cell measures before the gap is added, so that a group of tiny nodes is still
 * laid out with room between them.
 */
const CELL_MIN = { width: 220, height: 160 };

/** An empty group that is not on the canvas yet. */
export const newGroup = (canvas: Canvas): CanvasNode => ({
  id: canvas.newNodeId("group"),
  type: "group",
  title: "",
  label: "",
  groupColor: "",
  collapsed: false,
  parentId: null,
  x: 0,
  y: 0,
  width: GROUP_MIN_WIDTH,
  height: GROUP_MIN_HEIGHT,
  text: "",
  references: [],
});

export function installGroups(canvas: Canvas) {
  const { state, hooks } = canvas;
  // Id of the group that now carries the drop highlight, empty for none; it is kept so that the
  // class can be taken off again when the target changes.
  let dropTarget = "";

  // Answers undefined for an id that is not a group's as well as for one that is not found, so
  // callers need a single check.
  const groupOf = (id: string | null | undefined) => {
    const node = canvas.nodeById(id);
    return canvas.isGroup(node) ? node : undefined;
  };

  // The menu is closed before the render, which would otherwise draw it open again.
  function changed() {
    state.groupMenu = "";
    canvas.renderAll();
    hooks.changed.run(state);
  }

  // The timer goes together with the offer; clearTimeout accepts undefined, so this may be called
  // when nothing is on offer.
  function dropTidyOffer() {
    clearTimeout(state.tidyUndo?.timer);
    state.tidyUndo = null;
  }

  function groupAtClient(clientX: number, clientY: number, excludeId?: string | null) {
    // Nodes are placed in world units, so the pointer has to be converted before it is compared
    // with them.
    const { x, y } = canvas.toWorld(clientX, clientY);
    const under = canvas
      .visibleNodes()
      .filter(
        (node) =>
          canvas.isGroup(node) &&
          !node.collapsed &&
          node.id !== excludeId &&
          x >= node.x &&
          x <= node.x + node.width &&
          y >= node.y &&
          y <= node.y + node.height,
      );
    // Where groups overlap, the last one in the order of visibleNodes wins.
    return under.at(-1) ?? null;
  }

  function applyDropIntoGroup(node: CanvasNode, clientX: number, clientY: number) {
    // Read before parentId is overwritten, because the group that the node leaves has to be fitted
    // again too.
    const before = groupOf(node.parentId);
    // The node's present group is excluded: a release inside it, with no other open group there,
    // answers null and changes nothing.
    const target = groupAtClient(clientX, clientY, node.parentId);
    if (!target) return null;
    node.parentId = target.id;
    canvas.syncGroupBounds(target);
    canvas.syncGroupBounds(before);
    return target;
  }

  function createGroupFromSelection() {
    const members = state.nodes.filter(
      (node) => state.selected.has(node.id) && !canvas.isGroup(node) && canvas.isContent(node),
    );
    // Refused before pushHistory, so that a failed attempt leaves no empty undo step.
    if (members.length < 2) {
      canvas.toast("选择至少两个节点再编组", "alert");
      return null;
    }
    canvas.pushHistory();
    const group = newGroup(canvas);
    // The former parents have to be collected before the next line overwrites them. Nodes that
    // stood free add a null.
    const left = new Set(members.map((node) => node.parentId));
    for (const node of members) node.parentId = group.id;
    // A selected group whose nodes have all gone over would stay as an empty frame. A planner's keeps its plan.
    const isEmptied = (node: CanvasNode) =>
      state.selected.has(node.id) &&
      left.has(node.id) &&
      canvas.groupChildren(node.id).length === 0 &&
      canvas.hooks.groupBar.ask(node) === undefined;
    // The members have moved by now, so a group counts as emptied when no child is left in it.
    const gone = state.nodes.filter(isEmptied);
    // Name and colour are inherited from a single emptied group; with two or more there is no one
    // heir to speak of, and the new group stays unnamed.
    if (gone.length === 1) setFields(group, { label: gone[0].label, groupColor: gone[0].groupColor });
    const emptied = new Set(gone.map(({ id }) => id));
    state.nodes = [...state.nodes.filter(({ id }) => !emptied.has(id)), group];
    // What was connected with the old one is so with its heir.
    const heirOf = (id: string) => (emptied.has(id) ? group.id : id);
    for (const edge of state.edges) Object.assign(edge, { from: heirOf(edge.from), to: heirOf(edge.to) });
    // An edge between two emptied groups now runs from the new group to itself, and is dropped.
    state.edges = state.edges.filter(({ from, to }) => from !== to);
    canvas.syncGroupBounds(group);
    for (const id of left) canvas.syncGroupBounds(groupOf(id));
    state.selected = new Set([group.id]);
    changed();
    canvas.toast(`已编组 ${members.length} 个节点`);
    return group;
  }

  function ungroupNode(id: string | undefined) {
    const group = groupOf(id);
    if (!group) return;
    canvas.pushHistory();
    // Taken before the parents are cleared, since the list is needed again for the selection and
    // the message.
    const children = canvas.groupChildren(group.id);
    for (const child of children) child.parentId = null;
    state.nodes = state.nodes.filter((node) => node !== group);
    // Edges of the frame itself go with it; those between its children stay.
    state.edges = state.edges.filter((edge) => edge.from !== group.id && edge.to !== group.id);
    state.selected = new Set(children.map((child) => child.id));
    dropTidyOffer();
    changed();
    canvas.toast(children.length > 0 ? `已解组，${children.length} 个节点回到画布` : "已删除空编组");
  }

  function toggleGroupCollapsed(id: string) {
    const group = groupOf(id);
    if (!group) return;
    canvas.pushHistory();
    group.collapsed = !group.collapsed;
    if (group.collapsed) {
      // The collapsed width is the upper limit and wins over the minimum, as min is applied last.
      // The open size is not stored: opening leaves it to syncGroupBounds.
      group.width = Math.min(GROUP_COLLAPSED_WIDTH, Math.max(GROUP_MIN_WIDTH, group.width));
      group.height = GROUP_HEADER_HEIGHT;
    } else canvas.syncGroupBounds(group);
    changed();
  }

  function tidyGroup(id: string, kind: TidyKind = "grid") {
    const group = groupOf(id);
    if (!group) return;
    const children = inReadingOrder(canvas.groupChildren(id));
    if (children.length === 0) {
      canvas.toast("编组里还没有节点", "alert");
      return;
    }
    canvas.pushHistory();
    // Copies of the numbers, taken before anything moves. The group is included because its frame
    // is fitted to the new layout as well.
    const before = [group, ...children].map(({ id: own, x, y, width, height }) => ({
      id: own,
      x,
      y,
      width,
      height,
    }));
    // Five children make a grid of 3 columns, as the root of 5 is about 2.24 and is rounded up;
    // horizontal gives 5 columns and vertical 1.
    const columns = { vertical: 1, horizontal: children.length, grid: Math.ceil(Math.sqrt(children.length)) }[
      kind
    ];
    const rooms = children.map(withRoomToGrow);
    // All cells share one size, set by the widest and the tallest room, so that no child reaches
    // into its neighbour's cell.
    const cell = {
      width: Math.max(CELL_MIN.width, ...rooms.map(({ width }) => width)) + GROUP_TIDY_GAP,
      height: Math.max(CELL_MIN.height, ...rooms.map(({ height }) => height)) + GROUP_TIDY_GAP,
    };
    const origin = {
      x: group.x + GROUP_PADDING,
      y: group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING,
    };
    children.forEach((child, index) => {
      // With 3 columns, index 4 lands in column 1 (4 % 3) and row 1 (4 / 3 rounded down), both
      // counted from 0.
      child.x = Math.round(origin.x + (index % columns) * cell.width);
      child.y = Math.round(origin.y + Math.floor(index / columns) * cell.height);
    });
    canvas.syncGroupBounds(group);
    dropTidyOffer();
    // The timer is compared with the one in the state, so that it can end its own offer but not a
    // later one. The selected hook then repaints the toolbar without the offer's buttons.
    const timer = setTimeout(() => {
      if (state.tidyUndo?.timer !== timer) return;
      state.tidyUndo = null;
      hooks.selected.run();
    }, GROUP_TIDY_CONFIRM_MS);
    // Set before changed(), so that whatever is drawn from there can already show the offer.
    state.tidyUndo = { before, groupId: id, timer };
    changed();
  }

  // The offer is held in a local because dropTidyOffer clears it from the state. Taking a tidy
  // back pushes history of its own, so that step can be undone too.
  function confirmTidy(keep: boolean) {
    const offer = state.tidyUndo;
    if (!offer) return;
    dropTidyOffer();
    if (!keep) {
      canvas.pushHistory();
      // Only the places go back: what was written or generated since stays.
      for (const { id, ...box } of offer.before) {
        const node = canvas.nodeById(id);
        // A node deleted since is skipped. The group gets its whole box back, a child just x and
        // y, so a size it has taken on meanwhile is kept.
        if (node) setFields(node, canvas.isGroup(node) ? box : { x: box.x, y: box.y });
      }
      canvas.syncGroupBounds(groupOf(offer.groupId));
    }
    changed();
  }

  function beginGroupRename(id: string) {
    const group = groupOf(id);
    if (!group) return;
    // The flag comes first and the render second, as the field must exist before it can be
    // focused.
    group.editing = true;
    canvas.renderNodes();
    const field = canvas.nodeElement(id)?.querySelector<HTMLInputElement>("[data-group-rename]");
    field?.focus();
    field?.select();
  }

  function endGroupRename(id: string, text?: string) {
    const group = groupOf(id);
    // Once the flag is gone a second call does nothing, so one rename cannot be ended twice.
    if (!group?.editing) return;
    const label = (text ?? group.label ?? "").trim();
    // Both sides are trimmed: "Plan " typed over "Plan" is no change and adds no undo step.
    if (label !== (group.label ?? "").trim()) {
      canvas.pushHistory();
      group.label = label;
      hooks.changed.run(state);
    }
    delete group.editing;
    // Focus is handed to the viewport before the redraw, and just when the field holds it, so that
    // it is not taken from something else.
    const field = canvas.nodeElement(id)?.querySelector("[data-group-rename]");
    if (field && field === document.activeElement)
      canvas.element("canvasViewport").focus({ preventScroll: true });
    canvas.renderNodes();
  }

  extend(canvas, {
    groupLabel: (group) => group.label?.trim() || "未命名编组",
    selectedGroup: () => (state.selected.size === 1 ? groupOf([...state.selected][0]) : undefined),
    groupAtClient,
    setDropTargetGroup(id) {
      // Null, undefined and an empty id all mean no target; repeating the same target touches no
      // element.
      if ((id ?? "") === dropTarget) return;
      canvas.nodeElement(dropTarget)?.classList.remove("is-drop-target");
      dropTarget = id ?? "";
      canvas.nodeElement(dropTarget)?.classList.add("is-drop-target");
    },
    applyDropIntoGroup,
    createGroupFromSelection,
    ungroupNode,
    toggleGroupCollapsed,
    tidyGroup,
  });
  extend(inner(canvas), {
    confirmTidy,
    beginGroupRename,
    endGroupRename,
    setGroupColor(id, color) {
      const group = groupOf(id);
      if (!group) return;
      canvas.pushHistory();
      // No colour is stored as an empty string, the same as in a new group.
      group.groupColor = color === "reset" ? "" : color;
      changed();
    },
  });
}
