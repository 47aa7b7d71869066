import { type Box, overlaps } from "./boxes";
import { MEDIA_MAX_SIDE, NODE_HEADING } from "./constants";
import { isLaidOut } from "./media-size";
import type { CanvasNode } from "./types";

type Placed = Box & Partial<CanvasNode>;

/** As far as a new node stands from the handle's node. */
const GAP = 100;
const CLEARANCE = 24;

/** A card takes the shape of its picture or film when that arrives; until then any shape must find room. */
export function withRoomToGrow(box: Placed): Box {
  const { x, y, width, height, type, mediaWidth } = box;
  const grows = (type === "image" || type === "video") && !mediaWidth && !isLaidOut(box);
  if (!grows) return { x, y, width, height };
  return {
    x,
    y,
    width: Math.max(width, MEDIA_MAX_SIDE),
    height: Math.max(height, MEDIA_MAX_SIDE + NODE_HEADING),
  };
}

/** The place that is given, else the nearest one below it or (unless `column`) to its right where the box covers nothing. */
export function freePlace(given: Placed, others: Placed[], column = false): Box {
  const { x, y, width, height } = given;
  const needed = withRoomToGrow(given);
  const taken = others.map((box) => ({ box, room: withRoomToGrow(box) }));
  const covered = (at: Box) =>
    taken.find(
      ({ room }) =>
        at.x < room.x + room.width + CLEARANCE &&
        at.x + needed.width + CLEARANCE > room.x &&
        at.y < room.y + room.height + CLEARANCE &&
        at.y + needed.height + CLEARANCE > room.y,
    );
  const box = { x, y, width, height };
  const below = { ...box };
  for (let other = covered(below); other; other = covered(below))
    below.y = Math.max(other.box.y + other.box.height + GAP, other.room.y + other.room.height + CLEARANCE);
  if (column) return below;
  const right = { ...box };
  for (let other = covered(right); other; other = covered(right))
    right.x = Math.max(other.box.x + other.box.width + GAP, other.room.x + other.room.width + CLEARANCE);
  return right.x - box.x < below.y - box.y ? right : below;
}

/** Whatever stands nearer to a node that has grown seems to belong to it. */
const GROWN_CLEARANCE = 40;

/**
 * Whatever stood beyond an edge of a node that has grown moves on as far as that edge has, with all that it would then
 * cover. Answers what has moved.
 */
export function makeWay(nodes: CanvasNode[], grown: CanvasNode, before: Box): CanvasNode[] {
  const others = nodes.filter((node) => !node.parentId && node !== grown);
  const all = new Set<CanvasNode>();
  function pushAhead(side: "x" | "y", length: "width" | "height") {
    const edge = before[side] + before[length];
    const growth = grown[side] + grown[length] - edge;
    if (growth <= 0) return;
    const room = {
      x: grown.x,
      y: grown.y,
      width: grown.width + GROWN_CLEARANCE,
      height: grown.height + GROWN_CLEARANCE,
    };
    const moved = new Set(others.filter((node) => node[side] >= edge && overlaps(room, node)));
    const gap = Math.min(...[...moved].map((node) => node[side])) - edge - growth;
    // Where it had made room before, it goes no further each time.
    const shift = gap < 0 ? growth : Math.min(growth, GROWN_CLEARANCE - gap);
    // Those that are added are looked at, too.
    for (const node of moved) {
      const { x, y, width, height } = node;
      const ahead = { x, y, width, height, [side]: node[side] + shift };
      for (const other of others) if (overlaps(ahead, other) && !overlaps(node, other)) moved.add(other);
    }
    const ids = new Set([...moved].map(({ id }) => id));
    for (const node of nodes) {
      if (!ids.has(node.parentId || node.id)) continue;
      node[side] += shift;
      all.add(node);
    }
  }
  pushAhead("x", "width");
  pushAhead("y", "height");
  return [...all];
}
