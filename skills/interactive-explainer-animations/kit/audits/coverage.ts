// Every check judges an item by its shapes, so the shapes must be about as large as what it draws.
import type { Projection } from "../geometry/camera";
import { pointOf } from "../geometry/frames";
import { TAU, times } from "../geometry/numbers";
import { type Box, boxOf } from "../geometry/polygons";
import { type CameraBasis, cameraBasis, grownBox, onScreen, prismCorners, screenBox } from "./bounds";
import { matches, type NamePattern } from "./names";
import type { AuditShape } from "./shapes";
import {
  attributeOf,
  boxOfPoints,
  boxOfShape,
  cornersOfBox,
  IDENTITY,
  type Matrix,
  matrixOf,
  multiply,
} from "./svg-text";

type MaybeBox = Box | null | undefined;

/**
 * A missing box adds nothing, so this can fold a list that starts from null. Two missing boxes
 * give null.
 */
export function unionBox(a: MaybeBox, b: MaybeBox): Box | null {
  return a && b ? boxOf([...cornersOfBox(a), ...cornersOfBox(b)]) : (a ?? b ?? null);
}

/** The part of a within b; without b, all of it. */
export function meetBox(a: MaybeBox, b: MaybeBox): Box | null {
  if (!a || !b) return a ?? null;
  const box: Box = [Math.max(a[0], b[0]), Math.max(a[1], b[1]), Math.min(a[2], b[2]), Math.min(a[3], b[3])];
  // Boxes that only touch give a box of no area, and boxes apart give null. As `b`, null means no
  // limit, so a caller that passes the result on as a clip must handle an empty meeting itself.
  return box[0] <= box[2] && box[1] <= box[3] ? box : null;
}

export const areaOf = (box: MaybeBox): number =>
  box ? Math.max(0, box[2] - box[0]) * Math.max(0, box[3] - box[1]) : 0;

interface Tag {
  closing: boolean;
  name: string;
  attributes: string;
  empty: boolean;
}

function tagsOf(markup: string): Tag[] {
  // Quoted values are matched whole, so a ">" inside an attribute does not end the tag. The lazy
  // match leaves a final "/" to the last group, which marks a tag without content.
  return [...markup.matchAll(/<(\/?)([A-Za-z]+)((?:[^>"']|"[^"]*"|'[^']*')*?)(\/?)>/g)].map(
    ([, closing, name, attributes, empty]) => ({ closing: !!closing, name, attributes, empty: !!empty }),
  );
}

const ownMatrix = ({ attributes }: Tag) => matrixOf(attributeOf(attributes, "transform"));

/**
 * All clip paths are gathered before anything is drawn, so one may be used ahead of its
 * definition. Each is reduced to the box around its shapes; one without shapes stays null, which
 * differs from an unknown id.
 */
function clipsOf(tags: Tag[]): Map<string, Box | null> {
  const clips = new Map<string, Box | null>();
  let open: string | undefined;
  for (const tag of tags) {
    if (tag.name === "clipPath") {
      const id = tag.closing ? undefined : attributeOf(tag.attributes, "id");
      if (id !== undefined) clips.set(id, null);
      open = tag.empty ? undefined : id;
    } else if (open !== undefined && !tag.closing) {
      clips.set(open, unionBox(clips.get(open), boxOfShape(tag.name, tag.attributes, ownMatrix(tag))));
    }
  }
  return clips;
}

const NOT_DRAWN = new Set([
  "defs",
  "clipPath",
  "mask",
  "linearGradient",
  "radialGradient",
  "pattern",
  "text",
  "title",
]);

/** The screen box of what SVG markup draws, with its transforms and clip paths; null when it draws nothing. */
export function markupBox(markup: string): Box | null {
  const tags = tagsOf(markup);
  const clips = clipsOf(tags);
  // One entry per open element holds what its children inherit. The root entry is never popped,
  // even when closing tags outnumber opening ones.
  const stack: { matrix: Matrix; clip: Box | null; skipped: boolean }[] = [
    { matrix: IDENTITY, clip: null, skipped: false },
  ];
  let all: Box | null = null;
  for (const tag of tags) {
    if (tag.closing) {
      if (stack.length > 1) stack.pop();
      continue;
    }
    let { matrix, clip, skipped } = stack[stack.length - 1];
    matrix = multiply(matrix, ownMatrix(tag));
    const own = clips.get(attributeOf(tag.attributes, "clip-path")?.match(/url\(#([^)]*)\)/)?.[1] ?? "");
    if (own !== undefined) {
      // The clip's corners go through the matrix of the element that uses it, and the result is
      // narrowed by the inherited clip.
      clip = meetBox(own && boxOfPoints(cornersOfBox(own), matrix), clip);
      // An empty clip must set `skipped`, because a null `clip` would leave the element and its
      // children unclipped.
      skipped ||= areaOf(clip) === 0;
    }
    skipped ||= NOT_DRAWN.has(tag.name) || !!attributeOf(tag.attributes, "class")?.includes("iso-halo");
    if (!skipped) all = unionBox(all, meetBox(boxOfShape(tag.name, tag.attributes, matrix), clip));
    // A self-closing tag has no closing tag to pop its entry, so it pushes none.
    if (!tag.empty) stack.push({ matrix, clip, skipped });
  }
  return all;
}

/** Tighter than `screenBox`, which goes by the shape's bounds. */
export function footprintOf(shape: AuditShape, cam: CameraBasis): Box {
  if (shape.kind !== "body" && shape.kind !== "prism") return screenBox(shape, cam);
  // A prism gives its exact corners. A body gives 16 points around each circle of its profile,
  // which fall short of the true outline by at most about 2% of the radius.
  const points =
    shape.kind === "prism"
      ? prismCorners(shape)
      : shape.poly.flatMap(([s, r]) => times(16, (j) => pointOf(shape.F, s, r, (TAU * j) / 16)));
  return boxOf(points.map((point) => onScreen(cam, point)));
}

export interface CoverageEntry {
  name: string;
  share: number;
  drawn: Box;
  shapes: Box;
}

export function coverage(
  items: readonly { name: string; svg?: unknown; shapes?: readonly AuditShape[] }[],
  P: Projection,
  { least = 0.6, pad = 1, allow }: { least?: number; pad?: number; allow?: readonly NamePattern[] } = {},
): CoverageEntry[] {
  const cam = cameraBasis(P);
  return items
    .flatMap(({ name, svg, shapes: recorded = [] }) => {
      const drawn = typeof svg === "string" && !matches(allow, name) && markupBox(svg);
      const shapes = recorded.map((shape) => footprintOf(shape, cam)).reduce<Box | null>(unionBox, null);
      // An item that is allowed, draws nothing measurable or has no shapes is passed over, not
      // reported.
      if (!drawn || !shapes) return [];
      // The share is taken of the drawn box, so shapes that are too large still pass. With pad 1,
      // a drawing of 10 × 10 grows to 144; shapes over its left 4 × 10 meet 6 × 12 = 72 of it, and
      // 0.5 is reported against 0.6. The pad also gives a flat line some area, and the 1 prevents
      // a division by zero when there is none.
      const share =
        areaOf(meetBox(grownBox(drawn, pad), grownBox(shapes, pad))) / (areaOf(grownBox(drawn, pad)) || 1);
      return share < least ? [{ name, share, drawn, shapes }] : [];
    })
    .sort((a, b) => a.share - b.share);
}
