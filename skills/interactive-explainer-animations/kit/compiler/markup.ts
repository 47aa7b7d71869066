// A part at rest, with one element for each of its roles. From here on the page only rewrites attributes.
import { rounded } from "../geometry/numbers";
import { element, flag, leaf } from "../iso/markup";
import { rampPlace } from "../turning/levels";
import type { TurnFrame, TurnRun } from "../turning/records";
import type { TurnPart } from "./records";

/**
 * Matched literally in the drawn SVG by `partMarkup`, so it must stay equal to how the outline
 * path begins there, attribute order included.
 */
const OUTLINE = '<path class="iso-line iso-edge"';

/**
 * `at` indexes the run's roles and each of the frame's arrays alike. The role name goes into
 * `data-r`.
 */
function roleMarkup(part: TurnPart, run: TurnRun, frame: TurnFrame, at: number): string {
  const { name, type, cls, tone, shade } = run.roles[at];
  const d = frame.d[at];
  switch (type) {
    case "path":
      return leaf("path", { class: cls, "data-shade": shade, "data-tone": tone, "data-r": name, d });
    case "face": {
      const [band, mix] = rampPlace(frame.q[at]);
      // A mix of zero and a negative width are left out, while a width of 0 is written. A mix of 0
      // with a width of 0.5 gives just "stroke-width:0.5".
      const style = [mix && `--f:${mix}`, frame.w[at] >= 0 && `stroke-width:${frame.w[at]}`]
        .filter(Boolean)
        .join(";");
      return leaf("path", {
        class: "iso-tn",
        "data-r": name,
        "data-b": band || null,
        style: style || null,
        d,
      });
    }
    case "slot":
      return leaf("path", {
        class: cls,
        "data-tone": tone,
        "data-r": name,
        opacity: rounded(frame.o[at], 3),
        d,
      });
    case "xform":
      return leaf("path", {
        class: cls,
        "data-r": name,
        transform: frame.t[at],
        d: part.kind === "prism" && part.planPath,
      });
    case "plane":
      // The plane roles follow one another from `plane0` in the order of the part's planes: with
      // `plane0` at 4, role 6 draws plane 2.
      return element(
        "g",
        { "data-r": name, transform: frame.t[at], opacity: frame.o[at] },
        part.planes[at - run.role.plane0].svg,
      );
    // Dots are drawn by `dotsMarkup`, and other roles have no element of their own here.
    default:
      return "";
  }
}

function dotsMarkup({ roles }: TurnRun, { cx, cy, o }: TurnFrame): string {
  const groups: { tone?: string; circles: string[] }[] = [];
  for (const [at, { name, type, tone, size }] of roles.entries()) {
    if (type !== "dot") continue;
    // Only neighbours of one tone share a group, which keeps the order of the dots: mid, mid, lo,
    // mid makes three groups.
    if (groups.at(-1)?.tone !== tone) groups.push({ tone, circles: [] });
    const circle = {
      "data-r": name,
      cx: rounded(cx[at], 2),
      cy: rounded(cy[at], 2),
      r: size,
      "fill-opacity": o[at],
    };
    groups.at(-1)!.circles.push(leaf("circle", circle));
  }
  return groups
    .map(({ tone, circles }) => element("g", { class: "iso-dots", "data-tone": tone }, circles))
    .join("");
}

export function partMarkup(part: TurnPart, run: TurnRun, frame: TurnFrame): string {
  const named = { "data-p": run.index, "data-name": part.name };
  // An item gets an empty group that carries only its index and name.
  if (part.kind === "item") return element("g", { class: "iso-item", ...named }, "");
  const common = { ...named, "data-mat": part.material, "data-lit": flag(part.lit) };
  const roles = run.roles.map((_, at) => roleMarkup(part, run, frame, at)).join("");
  // Tubes leave before the dots are made, so their markup holds roles alone.
  if (part.kind === "tube") return element("g", { class: "tb", ...common, "data-hue": part.hue }, roles);
  const dots = dotsMarkup(run, frame);
  // These parts consist of their roles with the dots on top; a fixed part also has a finished
  // drawing, which is handled below.
  if (part.kind !== "fixed") {
    return element("g", { class: "iso-solid", ...common, "data-seamless": flag(part.kind !== "prism") }, [
      roles,
      dots,
    ]);
  }
  // Ribs and planes lie under the outline of the part's own drawing.
  const under = part.svg.includes(OUTLINE) ? part.svg.lastIndexOf(OUTLINE) : part.svg.length;
  const transform = frame.t[run.role.move] || null;
  // The drawing is cut just before its last outline and the roles go into the gap. Without an
  // outline the cut falls at the end, so the roles cover the drawing. Dots come last in both
  // cases.
  return element("g", { class: "iso-part", ...common, transform }, [
    part.svg.slice(0, under),
    roles,
    part.svg.slice(under),
    dots,
  ]);
}

export interface LayerSize {
  width: number;
  height: number;
  label?: string;
}

export const layerElement = (name: string, parts: string, { width, height, label }: LayerSize) =>
  element(
    "svg",
    {
      xmlns: "http://www.w3.org/2000/svg",
      class: "iso-svg iso-live iso-layer",
      "data-live": name,
      viewBox: `0 0 ${width} ${height}`,
      "aria-hidden": "true",
      "aria-label": label || null,
    },
    parts,
  );
