import type { Canvas } from "../core/canvas";
import { GROUP_PADDING, GROUP_TIDY_GAP } from "../core/constants";
import type { CanvasNode } from "../core/types";
import { newGroup } from "../groups/groups";

/** The clips of one film stand in one group of its name, in their order. */

const BELOW_THE_REST = 120;

/** The film's group; a new one lies below everything else. */
export function segmentGroupOf(canvas: Canvas, name: string): CanvasNode {
  const { nodes } = canvas.state;
  const known = canvas.nodeById(
    nodes.findLast((node) => node.segment_group === name && node.parentId)?.parentId,
  );
  if (known) return known;
  const x = nodes.reduce((left, node) => Math.min(left, node.x), nodes[0]?.x ?? 0);
  const y = nodes.reduce(
    (bottom, node) => Math.max(bottom, node.y + node.height + BELOW_THE_REST),
    nodes[0]?.y ?? 0,
  );
  const group = { ...newGroup(canvas), label: name, x, y };
  nodes.push(group);
  return group;
}

export function addSegment(canvas: Canvas, group: CanvasNode, clip: CanvasNode) {
  const { nodes } = canvas.state;
  clip.parentId = group.id;
  const place = (node: CanvasNode) => node.segment_index || Number.MAX_SAFE_INTEGER;
  const clips = nodes
    .filter((node) => node.parentId === group.id && node.segment_group === clip.segment_group)
    .sort((one, other) => place(one) - place(other));
  let x = group.x + GROUP_PADDING;
  for (const node of clips) {
    node.x = x;
    node.y = group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING;
    x += node.width + GROUP_TIDY_GAP;
  }
  canvas.syncGroupBounds(group);
}
