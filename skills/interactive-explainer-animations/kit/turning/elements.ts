// The page's side of a mount: the elements of the parts, and what was last written to each.
import { rounded } from "../geometry/numbers";
import { rampPlace } from "./levels";
import { keptOf } from "./order-graph";
import type { PreparedScene, TurnFrame, TurnRole } from "./records";

/**
 * One drawn element of a part. The number `at` is the role's place in the run, which is also its
 * index in the frame's arrays.
 */
interface BoundRole {
  at: number;
  type: TurnRole["type"];
  element: SVGElement;
  /** By attribute or property; null when it was removed. */
  written: Record<string, string | number | null>;
}

export function bindElements(stage: Element, scene: PreparedScene) {
  const svgs = [...stage.querySelectorAll<SVGSVGElement>("svg[data-live]")];
  const containerOf = new Map(
    svgs.map((svg) => [svg.getAttribute("data-live"), svg.querySelector(".iso-parts") ?? svg]),
  );
  // Lined up with the scene's layers; undefined where the page has no svg for a layer.
  const containers = scene.layers.map(({ name }) => containerOf.get(name));
  const nodes: (SVGElement | undefined)[] = [];
  for (const [layer, container] of containers.entries()) {
    const standing: number[] = [];
    for (const node of container?.querySelectorAll<SVGElement>("[data-p]") ?? []) {
      const part = Number(node.getAttribute("data-p"));
      // Skips numbers that belong to another layer or to no part. When two nodes carry the same
      // number, the first one found is used.
      if (scene.runs[part]?.layer !== layer || nodes[part]) continue;
      nodes[part] = node;
      standing.push(part);
      // A slide of an earlier mount. Only fixed parts and items have a transform of their own.
      if (!["fixed", "item"].includes(scene.runs[part].kind)) node.removeAttribute("transform");
    }
    // An earlier mount leaves the order of its last pose, and a render moves only what changes from the rest order.
    const rest = scene.layers[layer].rest.filter((part) => nodes[part]);
    // Nodes are moved only when they stand in another order than the rest order. The call can come
    // before the function's text because declarations are hoisted, and arrange needs just
    // `containers` and `nodes`, which are filled for this layer by now.
    if (rest.some((part, at) => part !== standing[at])) arrange(layer, rest);
  }
  const roles = scene.runs.map((run): BoundRole[] => {
    const node = nodes[run.index];
    const marked = [...(node?.querySelectorAll<SVGElement>("[data-r]") ?? [])];
    const named = new Map(marked.map((element) => [element.getAttribute("data-r"), element]));
    // A role without an element is left out, but `at` keeps the original index, so the others
    // still read their own frame values.
    return run.roles.flatMap(({ name, type }, at) => {
      const element = type === "self" ? node : named.get(name);
      return element ? [{ at, type, element, written: {} }] : [];
    });
  });
  // Starts as null, meaning no transform, so a part that has not slid costs no write. The roles
  // start empty instead, and their first value is written even when it is null.
  const slides = nodes.map((element) => element && { element, written: { transform: null } });
  const counts = { writes: 0, moved: 0 };

  type Target = Pick<BoundRole, "element" | "written">;
  // Compares with the last value written, not with the page, so an attribute changed from
  // elsewhere stays until the value itself changes.
  const isNew = ({ written }: Target, name: string, value: string | number | null) => {
    if (written[name] === value) return false;
    written[name] = value;
    counts.writes++;
    return true;
  };
  const attribute = (target: Target, name: string, value: string | number | null) => {
    if (!isNew(target, name, value)) return;
    if (value === null) target.element.removeAttribute(name);
    else target.element.setAttribute(name, String(value));
  };
  const style = (target: Target, name: string, value: number | null) => {
    if (!isNew(target, name, value)) return;
    if (value === null) target.element.style.removeProperty(name);
    else target.element.style.setProperty(name, String(value));
  };

  function write(part: number, frame: TurnFrame) {
    for (const role of roles[part]) {
      const { at, type } = role;
      if (type === "path" || type === "face" || type === "slot") attribute(role, "d", frame.d[at]);
      else if (type !== "dot") attribute(role, "transform", frame.t[at] || null);
      if (type === "face") {
        // A tone level of 96 gives band 1 and mix 0.5, as one band has 64 steps.
        const [band, mix] = rampPlace(frame.q[at]);
        attribute(role, "data-b", band);
        style(role, "--f", mix || null);
        // A negative width means that the face has none of its own, so the property is removed and
        // the stylesheet decides.
        style(role, "stroke-width", frame.w[at] < 0 ? null : frame.w[at]);
      } else if (type === "slot" || type === "plane") attribute(role, "opacity", rounded(frame.o[at], 3));
      else if (type === "dot") {
        attribute(role, "cx", rounded(frame.cx[at], 2));
        attribute(role, "cy", rounded(frame.cy[at], 2));
        attribute(role, "fill-opacity", frame.o[at]);
      }
    }
  }

  function slide(part: number, dx: number, dy: number) {
    // Rounding comes before the comparison, so a shift too small to show causes no write, and one
    // that rounds to zero removes the attribute.
    const [x, y] = [rounded(dx, 2), rounded(dy, 2)];
    if (slides[part]) attribute(slides[part], "transform", x || y ? `translate(${x} ${y})` : null);
  }

  /** Goes from one order to the other with the fewest moves; gives the moved parts, the frontmost first. */
  function reorder(layer: number, from: Int32Array, to: Int32Array): number[] {
    const places = new Map(Array.from(from, (part, at) => [part, at]));
    // Both orders must hold the same parts. From 1 2 3 4 to 1 4 2 3 the old places read 0 3 1 2;
    // the rising run 0 1 2 stays, and part 4 alone is moved.
    const kept = keptOf(to.map((part) => places.get(part)!));
    const moved: number[] = [];
    let anchor: Element | null = null;
    // Runs from the front to the back, so the anchor already stands in its final place. A null
    // anchor puts the frontmost node at the end of the container.
    for (let at = to.length - 1; at >= 0; at--) {
      const node = nodes[to[at]];
      if (!node) continue;
      if (!kept[at]) {
        containers[layer]!.insertBefore(node, anchor);
        moved.push(to[at]);
      }
      anchor = node;
    }
    counts.moved += moved.length;
    return moved;
  }

  function arrange(layer: number, order: Int32Array) {
    // Appending a node that is already in the page moves it, so one pass in order leaves the nodes
    // in that order.
    for (const part of order) if (nodes[part]) containers[layer]!.append(nodes[part]);
  }

  return { containers: [...containerOf.values()], nodes, counts, write, slide, reorder, arrange };
}
