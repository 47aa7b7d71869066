// The pieces' springs, and the drawn items that follow them.
import { isCalm } from "../../shared/loop";
import type { Data } from "../build";

/**
 * `x` is the share of the way apart, 0 at home and 1 fully out. `pending` holds a target that
 * waits for its start time.
 */
interface Spring {
  x: number;
  v: number;
  target: number;
  pending: { value: number; at: number } | null;
}

/**
 * Ten times looser than the resting limit in `steer`, so a piece stops counting as travelling
 * before its spring has quite settled.
 */
const NEAR = 0.002;

export function pieceSprings({
  pieces,
  stagger,
  spring: { stagger: delay, stiffness, damping, substeps },
}: Data) {
  const springs = new Map(
    Object.keys(pieces).map((id): [string, Spring] => [id, { x: 0, v: 0, target: 0, pending: null }]),
  );
  // `step` maps over the whole list before it looks for a mover; a short-circuiting test would
  // leave the later springs without their frame.
  const all = [...springs.values()];

  function steer(spring: Spring, dt: number, clock: number) {
    if (spring.pending && clock >= spring.pending.at)
      [spring.target, spring.pending] = [spring.pending.value, null];
    for (let step = 0; step < substeps; step++) {
      // Speed is updated before position, and position uses the new speed. This order and the
      // substeps keep a stiff spring from gaining energy over a long frame.
      spring.v += (((spring.target - spring.x) * stiffness - spring.v * damping) * dt) / substeps;
      spring.x += (spring.v * dt) / substeps;
    }
    // Both limits are needed: a spring that swings through its target is close to it but still
    // fast.
    const resting = isCalm() || (Math.abs(spring.target - spring.x) < 0.0002 && Math.abs(spring.v) < 0.0002);
    if (resting) [spring.x, spring.v] = [spring.target, 0];
    // A waiting piece counts as movement, or the frame loop could sleep before its start time.
    return !resting || spring.pending !== null;
  }

  return {
    /** Sends the pieces off one after another; they come back in the opposite order. */
    aim(apart: boolean, clock: number) {
      const value = Number(apart);
      let waiting = 0;
      for (const id of apart ? stagger : [...stagger].reverse()) {
        const spring = springs.get(id)!;
        // Only pieces that must turn round use up a delay: if the second of three is already
        // headed there, the others start at 0 and 1 `delay`. Clearing `pending` also cancels a
        // departure that had not begun when the direction flipped.
        spring.pending =
          spring.target === value ? null : { value, at: isCalm() ? clock : clock + waiting++ * delay };
      }
    },
    /** Answers whether any still moves. */
    step: (dt: number, clock: number) => all.map((spring) => steer(spring, dt, clock)).includes(true),
    shareOf: (id: string) => springs.get(id)!.x,
    travelling: () => all.some(({ x, target, pending }) => pending || Math.abs(x - target) > NEAR),
    home: () => all.every(({ x, pending }) => x < NEAR && !pending),
  };
}

export function itemNodes(engine: SVGElement, { V, EX, EY, EZ }: Data) {
  const nodes = [...engine.querySelectorAll<SVGElement>(".it")].map((element) => {
    // `ride` names the spring that moves the item and `piece` the one that selects it; they differ
    // only when the markup says so.
    const { piece = "", ride = piece, k, m = "" } = element.dataset;
    const [x, y, z] = m.split(",").map(Number);
    const shift = [0, 1].map((axis) => EX[axis] * x + EY[axis] * y + EZ[axis] * z);
    return {
      element,
      piece,
      ride,
      key: Number(k),
      shift,
      lift: V[0] * x + V[1] * y + V[2] * z,
      transform: "",
      now: 0,
    };
  });
  let order = nodes;

  return {
    place(shareOf: (id: string) => number) {
      for (const node of nodes) {
        const share = shareOf(node.ride);
        const transform =
          share === 0 ? "" : `translate(${node.shift.map((by) => (by * share).toFixed(2)).join(" ")})`;
        // The rule by which the build settled the keys.
        node.now = node.key + node.lift * share;
        if (transform === node.transform) continue;
        node.transform = transform;
        if (transform) node.element.setAttribute("transform", transform);
        else node.element.removeAttribute("transform");
      }
      // Sorting starts from document order and the sort is stable, so equal keys keep that order.
      // An item with key 5 and lift 10 reaches 10 at share 0.5 and is then drawn over one at 8.
      const sorted = [...nodes].sort((a, b) => a.now - b.now);
      if (sorted.every((node, i) => node === order[i])) return;
      order = sorted;
      // Appending existing nodes moves them, and later siblings paint on top, so the whole list
      // goes in order. The check above avoids this DOM work on frames without a swap.
      engine.append(...order.map(({ element }) => element));
    },
    mark(selected: string | null) {
      for (const { element, piece } of nodes) element.toggleAttribute("data-on", piece === selected);
    },
  };
}
