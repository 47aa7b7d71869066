/*
 * Keeps a group's frame wrapped around its children. The frame is derived from the union of the
 * children's boxes plus padding and a header, whose height depends on the planner data the group
 * carries. Callers that moved several nodes pass their ids, and the affected groups are collected
 * first and then fitted one by one. Only the node's fields change here; painting is left to the
 * caller.
 */
import { unionBox } from "../core/boxes";
import { type Canvas, extend } from "../core/canvas";
import {
  GROUP_HEADER_HEIGHT,
  GROUP_MIN_HEIGHT,
  GROUP_MIN_WIDTH,
  GROUP_PADDING,
  LONGFORM_HEADER_HEIGHT,
  LONGFORM_MIN_WIDTH,
  PLEVIK_HEADER_HEIGHT,
  REPLICATE_HEADER_HEIGHT,
  SPLIT_HEADER_HEIGHT,
} from "../core/constants";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /** The header grows by the bar of the planner that made the group. */
    groupHeaderHeight(group: CanvasNode | undefined): number;
    /** Fits an expanded group's frame to its children. */
    syncGroupBounds(group: CanvasNode | undefined): void;
    /** Refits every group that a batch of moved nodes touches. */
    syncGroupsOf(nodeIds: Iterable<string>): void;
  }
}

export function installGroupGeometry(canvas: Canvas) {
  function groupHeaderHeight(group: CanvasNode | undefined) {
    // A collapsed group does not show its planner's bar, so it needs no room for it.
    if (!group || !canvas.isGroup(group) || group.collapsed) return GROUP_HEADER_HEIGHT;
    if (group.plevik) return GROUP_HEADER_HEIGHT + PLEVIK_HEADER_HEIGHT;
    if (group.split) return GROUP_HEADER_HEIGHT + SPLIT_HEADER_HEIGHT;
    if (group.longform) return GROUP_HEADER_HEIGHT + LONGFORM_HEADER_HEIGHT;
    if (group.replicate) return GROUP_HEADER_HEIGHT + REPLICATE_HEADER_HEIGHT;
    return GROUP_HEADER_HEIGHT;
  }

  function syncGroupBounds(group: CanvasNode | undefined) {
    if (!group || !canvas.isGroup(group) || group.collapsed) return;
    const children = canvas.groupChildren(group.id);
    // With nothing to wrap, the frame stays where it is and only grows to the minimum; a missing
    // size counts as 0.
    if (children.length === 0) {
      group.width = Math.max(group.width || 0, GROUP_MIN_WIDTH);
      group.height = Math.max(group.height || 0, GROUP_MIN_HEIGHT);
      return;
    }
    const box = unionBox(children);
    const header = groupHeaderHeight(group);
    group.x = Math.round(box.left - GROUP_PADDING);
    // The header lies above the children inside the frame, so it moves the top up here and is
    // added to the height below.
    group.y = Math.round(box.top - header - GROUP_PADDING);
    const narrowest = group.longform ? LONGFORM_MIN_WIDTH : GROUP_MIN_WIDTH;
    // Padding counts on both sides. When the minimum is larger, the extra width falls to the
    // right, since x is already fixed by the children.
    group.width = Math.round(Math.max(narrowest, box.right - box.left + 2 * GROUP_PADDING));
    group.height = Math.round(Math.max(GROUP_MIN_HEIGHT, box.bottom - box.top + 2 * GROUP_PADDING + header));
  }

  // Their header has grown since the first projects were saved.
  canvas.hooks.beforeDraw.add(() => {
    for (const node of canvas.state.nodes) if (node.replicate) syncGroupBounds(node);
  });

  extend(canvas, {
    groupHeaderHeight,
    syncGroupBounds,
    syncGroupsOf(nodeIds) {
      // A set, so a group with many moved children is fitted once.
      const groups = new Set<string>();
      for (const id of nodeIds) {
        const node = canvas.nodeById(id);
        if (canvas.isGroup(node)) groups.add(id);
        else if (node?.parentId) groups.add(node.parentId);
      }
      // An id that no longer names a node is harmless: syncGroupBounds returns on undefined.
      for (const id of groups) syncGroupBounds(canvas.nodeById(id));
    },
  });
}
