/*
 * Works out how a dragged box should shift to line up with other nodes, and draws the lines it
 * then meets. The calculation is pure and runs in world coordinates: each axis is searched on its
 * own for the closest pair of anchors, and the shift, the guides and the ids on them come back
 * together. Drawing is a separate step that turns those guides into screen pixels with the current
 * zoom and pan. It remembers which nodes it marked, so passing an empty list clears both lines and
 * marks.
 */
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

export interface AlignBox {
  left: number;
  top: number;
  right: number;
  bottom: number;
  centerX: number;
  centerY: number;
}

export interface Guide {
  axis: "x" | "y";
  position: number;
  from: number;
  to: number;
}

export interface Alignment {
  dx: number;
  dy: number;
  guides: Guide[];
  alignedIds: string[];
}

declare module "../core/canvas" {
  interface Canvas {
    /** Draws the lines that a dragged box snaps to, and marks the nodes on them. */
    renderGuides(guides: Guide[], alignedIds?: Iterable<string>): void;
  }
}

const boxOf = ({ x, y, width, height }: CanvasNode): AlignBox => ({
  left: x,
  top: y,
  right: x + width,
  bottom: y + height,
  centerX: x + width / 2,
  centerY: y + height / 2,
});

/**
 * Axis "x" compares positions across, so its guide is a vertical line and its extent is measured
 * from top to bottom; "y" is the reverse.
 */
const AXES = {
  x: { anchors: ["left", "centerX", "right"], from: "top", to: "bottom" },
  y: { anchors: ["top", "centerY", "bottom"], from: "left", to: "right" },
} as const;

/** Nearer by less than this is no nearer: ties go to the earlier node. */
const TIE = 0.001;
/**
 * World units within which another node's anchor counts as lying on the guide: for a line at 103,
 * 103.4 joins and 103.5 does not.
 */
const ON_LINE = 0.5;

/**
 * Drops anchors that are not finite. In `nearest` a NaN distance would fail both comparisons and
 * be taken as a hit.
 */
const anchorsOn = (box: AlignBox, axis: "x" | "y") =>
  AXES[axis].anchors.map((name) => box[name]).filter(Number.isFinite);

function nearest(axis: "x" | "y", box: AlignBox, others: AlignBox[], threshold: number) {
  const own = anchorsOn(box, axis);
  let hit: { delta: number; distance: number; position: number } | null = null;
  for (const other of others) {
    for (const position of anchorsOn(other, axis)) {
      for (const anchor of own) {
        const delta = position - anchor;
        const distance = Math.abs(delta);
        // The threshold itself still counts as near: with 6, a distance of 6 snaps.
        if (distance > threshold || (hit && distance >= hit.distance - TIE)) continue;
        hit = { delta, distance, position };
      }
    }
  }
  return hit;
}

/** How a dragged box should move to meet an edge or a centre of another node; null when none is near. */
export function findAlignment(box: AlignBox, candidates: CanvasNode[], threshold: number): Alignment | null {
  const others = candidates.map(boxOf);
  const hits = { x: nearest("x", box, others, threshold), y: nearest("y", box, others, threshold) };
  if (!hits.x && !hits.y) return null;
  const dx = hits.x?.delta ?? 0;
  const dy = hits.y?.delta ?? 0;
  // The guide has to span the box where it will be after the snap, so a dy found on one axis also
  // moves the ends of the other axis's line.
  const settled = { left: box.left + dx, right: box.right + dx, top: box.top + dy, bottom: box.bottom + dy };
  const aligned = new Set<string>();
  const guides: Guide[] = [];
  for (const axis of ["x", "y"] as const) {
    const hit = hits[axis];
    if (!hit) continue;
    const { from, to } = AXES[axis];
    const guide = { axis, position: hit.position, from: settled[from], to: settled[to] };
    // Not just the node that was hit: each candidate with an anchor on the line stretches the
    // guide and is reported. `others` keeps the order of `candidates`, so the index finds the id.
    others.forEach((other, index) => {
      if (!anchorsOn(other, axis).some((anchor) => Math.abs(anchor - hit.position) < ON_LINE)) return;
      guide.from = Math.min(guide.from, other[from]);
      guide.to = Math.max(guide.to, other[to]);
      aligned.add(candidates[index].id);
    });
    guides.push(guide);
  }
  return { dx, dy, guides, alignedIds: [...aligned] };
}

export function installGuides(canvas: Canvas) {
  const { state } = canvas;
  let marked = new Set<string>();

  function markAligned(ids: Iterable<string>) {
    const next = new Set(ids);
    // Unmarks only what has left the set; the element may be gone by now.
    for (const id of marked) if (!next.has(id)) canvas.nodeElement(id)?.classList.remove("is-aligning");
    for (const id of next) canvas.nodeElement(id)?.classList.add("is-aligning");
    marked = next;
  }

  extend(canvas, {
    renderGuides(guides, alignedIds = []) {
      markAligned(alignedIds);
      const layer = canvas.element("canvasGuides");
      // Comes after the marks are updated, since those may need clearing even when no line is
      // drawn.
      if (guides.length === 0 && layer.hidden) return;
      layer.hidden = guides.length === 0;
      layer.replaceChildren(
        ...guides.map(({ axis, position, from, to }) => {
          const line = document.createElement("i");
          // World length times zoom, so 300 to 5100 at zoom 0.5 is 2400px; at least one pixel
          // keeps a very short guide visible.
          const length = `${Math.max(1, (to - from) * state.zoom)}px`;
          const [x, y] = axis === "x" ? [position, from] : [from, position];
          line.style.left = `${x * state.zoom + state.panX}px`;
          line.style.top = `${y * state.zoom + state.panY}px`;
          line.style[axis === "x" ? "height" : "width"] = length;
          return line;
        }),
      );
    },
  });
}
