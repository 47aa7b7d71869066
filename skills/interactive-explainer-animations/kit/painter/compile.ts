// Turns the markup of a part into a list of draw ops, once. What changes from frame to frame is not read
// here: an op names it by its role.
import type { TurnRun } from "../turning/records";
import { type ColourReader, colourText } from "./colours";
import { type ChainLink, numbersIn, ownMatrix } from "./matrices";

/**
 * Keyed by class name: an element that carries the class gets the function added to its `varies`.
 */
export type Vary = Record<string, () => number>;

export interface DirtyRect {
  /** Whole device pixels. */
  dx0: number;
  dy0: number;
  dx1: number;
  dy1: number;
  /** The same in view-box units, a little wider, since strokes reach beyond a part's box. */
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** Draws a part in device pixels. Unless `always` is false it is drawn again at every incremental paint. */
export type Effect = ((
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  base: number[],
  rect: DirtyRect | null,
) => void) & { always?: boolean };

/** What an element takes over from its ancestors. */
interface Inherited {
  /**
   * Outermost link first. `chainMatrix` multiplies in this order, so the innermost transform acts
   * on a point first.
   */
  chain: ChainLink[];
  alpha: number;
  /** Roles whose opacity in the frame multiplies `alpha`. */
  roles: number[];
  /**
   * Kept as functions and not called here, so that a later paint can read the current number.
   */
  varies: (() => number)[];
}

export interface Ink {
  /**
   * Null, here and for the stroke, means that there is no such paint.
   */
  fill: string | null;
  stroke: string | null;
  width: number;
  cap: CanvasLineCap;
  join: CanvasLineJoin;
  miter: number;
  dash: number[] | null;
  dashOffset: number;
  evenodd: boolean;
  /** Width and dashes are CSS pixels. */
  nonScaling: boolean;
}

export interface Lettering {
  text: string;
  x: number;
  y: number;
  font: string;
  align: CanvasTextAlign;
  spacing: string;
  baseline: CanvasTextBaseline;
}

export interface DrawOp extends Inherited, Ink {
  kind: "shape" | "path" | "dot" | "text";
  /**
   * Index of the element's role in the run, or -1 for an element without one.
   */
  r: number;
  /** Faces: the colour of each tone level. */
  table: string[] | null;
  size: number;
  /**
   * Filled here only for the kind "shape". Role paths start with null, because their outline comes
   * from the frame.
   */
  path: Path2D | null;
  /** The text that `path` was parsed from. */
  last: string;
  lettering: Lettering | null;
}

export type Program = DrawOp[] | Effect;

/**
 * Reads a leading number, so "2px" gives 2, while null, "" and "none" give the fallback.
 */
const numberOr = (text: string | null, otherwise: number) => {
  const value = Number.parseFloat(text ?? "");
  return Number.isNaN(value) ? otherwise : value;
};

/**
 * Null tells `compilePart` that the tag cannot be drawn. Missing coordinates count as 0, as in
 * SVG.
 */
function geometryOf(element: Element): Path2D | null {
  const at = (name: string) => numberOr(element.getAttribute(name), 0);
  const path = new Path2D();
  switch (element.localName) {
    case "path":
      // `visit` drops a path without data before it gets here, so the attribute is present.
      return new Path2D(element.getAttribute("d")!);
    case "circle":
      // A canvas throws on a negative radius, which would stop the whole compilation.
      path.arc(at("cx"), at("cy"), Math.max(0, at("r")), 0, 2 * Math.PI);
      return path;
    case "ellipse":
      path.ellipse(at("cx"), at("cy"), Math.max(0, at("rx")), Math.max(0, at("ry")), 0, 0, 2 * Math.PI);
      return path;
    case "rect": {
      // In SVG a missing rx takes the value of ry. Where the browser has no `roundRect`, the
      // corners are drawn square.
      const radius = at("rx") || at("ry");
      if (radius > 0 && path.roundRect) path.roundRect(at("x"), at("y"), at("width"), at("height"), radius);
      else path.rect(at("x"), at("y"), at("width"), at("height"));
      return path;
    }
    case "line":
      path.moveTo(at("x1"), at("y1"));
      path.lineTo(at("x2"), at("y2"));
      return path;
    case "polyline":
    case "polygon": {
      const numbers = numbersIn(element.getAttribute("points") ?? "");
      // On an empty path the first `lineTo` only sets the starting point, so no `moveTo` is
      // needed. A last number without a partner is ignored.
      for (let i = 0; i + 1 < numbers.length; i += 2) path.lineTo(numbers[i], numbers[i + 1]);
      if (element.localName === "polygon") path.closePath();
      return path;
    }
    default:
      return null;
  }
}

/**
 * Works on the computed style, so stylesheet rules and inherited values are already in it. A dash
 * array of "none" contains no numbers and becomes null, a solid line.
 */
function inkOf(style: CSSStyleDeclaration, colours: ColourReader, fillOpacity: number): Ink {
  const fill = colours.read(style.fill);
  const stroke = colours.read(style.stroke);
  const dash = numbersIn(style.strokeDasharray);
  return {
    fill: fill && colourText(fill, fillOpacity),
    stroke: stroke && colourText(stroke, numberOr(style.strokeOpacity, 1)),
    width: numberOr(style.strokeWidth, 0),
    cap: (style.strokeLinecap || "butt") as CanvasLineCap,
    join: (style.strokeLinejoin || "miter") as CanvasLineJoin,
    miter: numberOr(style.strokeMiterlimit, 0) || 4,
    dash: dash.length ? dash : null,
    dashOffset: numberOr(style.strokeDashoffset, 0),
    evenodd: style.fillRule === "evenodd",
    nonScaling: style.vectorEffect === "non-scaling-stroke",
  };
}

const ALIGN: Record<string, CanvasTextAlign> = { middle: "center", end: "right" };
const BASELINE: Record<string, CanvasTextBaseline> = {
  central: "middle",
  middle: "middle",
  hanging: "hanging",
};

/**
 * The font parts must stand in the order of the CSS shorthand, or the canvas ignores the whole
 * string. Its letter spacing has to be a length, so "normal" becomes "0px".
 */
const letteringOf = (element: Element, style: CSSStyleDeclaration): Lettering => ({
  text: element.textContent ?? "",
  x: numberOr(element.getAttribute("x"), 0),
  y: numberOr(element.getAttribute("y"), 0),
  font: [style.fontStyle, style.fontWeight, style.fontSize, style.fontFamily].join(" "),
  align: ALIGN[style.textAnchor] ?? "left",
  spacing: style.letterSpacing === "normal" ? "0px" : style.letterSpacing,
  baseline: BASELINE[style.dominantBaseline] ?? "alphabetic",
});

/** Tags that cannot be drawn are left out and noted in `unsupported`. */
export function compilePart(
  node: Element,
  run: TurnRun,
  colours: ColourReader,
  unsupported: Set<string>,
  vary: Vary = {},
): DrawOp[] {
  const ops: DrawOp[] = [];
  // Walks the tree in document order, so the ops come out in the order in which SVG paints them,
  // back to front.
  const visit = (element: Element, outer: Inherited) => {
    const tag = element.localName;
    const style = getComputedStyle(element);
    // These drop the whole subtree. Hidden visibility is tested only further down, after the
    // groups, because a child of a hidden group can be visible again.
    if (tag === "title" || tag === "desc" || style.display === "none") return;
    const isRoot = element === node;
    // The root stands for the role "move". With -1 the lookup of the type finds nothing, and the
    // element is treated as fixed markup.
    const r = run.role[isRoot ? "move" : (element.getAttribute("data-r") ?? "")] ?? -1;
    const type = run.roles[r]?.type;
    // The first matching class wins. `Object.hasOwn` keeps a class such as "constructor" from
    // matching an inherited property.
    const varied = [...element.classList].find((name) => Object.hasOwn(vary, name));
    // The runtime moves a part through its frame, so the part's own transform is never read.
    const link =
      type === "self" || type === "plane" || type === "xform" ? r : isRoot ? null : ownMatrix(element);
    const fromFrame = type === "plane" || type === "slot" || type === "dot";
    // Where the frame or a `vary` function is to set the opacity, the style holds only a passing
    // value; baking it in would dim every later frame.
    const baked = !isRoot && !varied && type !== "plane" && type !== "slot";
    // Builds new arrays instead of extending the outer ones, so siblings do not affect each other.
    // Fixed opacities multiply: 0.8 inside a group of 0.5 gives 0.4.
    const own: Inherited = {
      chain: link === null ? outer.chain : [...outer.chain, link],
      alpha: outer.alpha * (baked ? numberOr(style.opacity, 1) : 1),
      roles: fromFrame ? [...outer.roles, r] : outer.roles,
      varies: varied ? [...outer.varies, vary[varied]] : outer.varies,
    };
    // A group makes no op of its own; its transform, opacity and roles live on in the ops of its
    // descendants.
    if (tag === "g" || tag === "svg") {
      for (const child of element.children) visit(child, own);
      return;
    }
    const isRolePath = type === "path" || type === "slot" || type === "face";
    // A role path may be empty now and get its outline from a later frame, so only other paths are
    // dropped for having no data.
    const isEmpty = tag === "path" && !isRolePath && !element.getAttribute("d");
    if (style.visibility === "hidden" || isEmpty) return;
    const kind = isRolePath ? "path" : type === "dot" ? "dot" : tag === "text" ? "text" : "shape";
    const path = kind === "shape" ? geometryOf(element) : null;
    // The tag is noted rather than thrown on, so the rest of the part is still compiled.
    if (kind === "shape" && !path) {
      unsupported.add(tag);
      return;
    }
    ops.push({
      kind,
      r,
      ...own,
      ...inkOf(style, colours, kind === "dot" ? 1 : numberOr(style.fillOpacity, 1)),
      table: type === "face" ? colours.tableOf(style) : null,
      size: numberOr(element.getAttribute("r"), 0) || 0.5,
      path,
      last: "",
      lettering: kind === "text" ? letteringOf(element, style) : null,
    });
  };
  visit(node, { chain: [], alpha: 1, roles: [], varies: [] });
  return ops;
}
