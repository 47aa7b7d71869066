// One digit of the stress hand: three hinged links under plates, bosses, blocks and cables. 47 parts.
import type { AllowPair } from "../../kit/audit";
import type { Point3 } from "../../kit/iso-kit";
import { add3, cross3, mul3 } from "../../kit/lathe";
import type { TurnScene } from "../../kit/turn-build";
import { along, rectangle } from "./frames";

/**
 * The radius of a link's barrel. Spine, pad and side plates start from this surface, so they
 * follow when it changes.
 */
const RL = 1.5;
const LINKS = [
  { length: 10, bosses: 3, blocks: 2, cables: true },
  { length: 8, bosses: 1, blocks: 1, cables: true },
  { length: 6, bosses: 1, blocks: 1, cables: false },
];
const SIDES = [
  { sign: "-", side: -1, hue: "blue" },
  { sign: "+", side: 1, hue: "red" },
];

type Span = [from: number, to: number];

/** The middles of `count` equal stretches. */
const spread = (count: number, from: number, to: number) =>
  Array.from({ length: count }, (_, i) => from + ((to - from) * (i + 0.5)) / count);

/** It runs from `root` along `d` and bends about `w`. Answers the pairs of a cable and a link that it may crowd. */
export function digit(T: TurnScene, tag: string, root: Point3, d: Point3, w: Point3, parent: string) {
  // For the fingers, X × Y gives +Z; for the thumb, -Y × X gives +Z as well. Swapping the sign of
  // `d` or `w` alone would put the spine below and the pad on top.
  const up = cross3(d, w);
  // Turns distance along the digit, offset across it and height into a point of the unbent pose.
  const at = (s: number, across = 0, height = 0) =>
    [mul3(d, s), mul3(w, across), mul3(up, height)].reduce(add3, root);
  const crowd: AllowPair[] = [];
  // `start` is the current joint's distance from the root, and `before` the group that the joint
  // hangs on.
  let [start, before] = [0, parent];

  for (const [i, { length, bosses, blocks, cables }] of LINKS.entries()) {
    const [link, group] = [`${tag}.p${i}`, `${tag}.j${i}`];
    // Plates keep 2.4 clear of both joints, just more than the knuckles' radius of 2.2. The links
    // get 2.4 to 7.6, 12.4 to 15.6 and 20.4 to 21.6.
    const [a0, a1] = [start + 2.4, start + length - 2.4];
    // The polygon lies in the plane of `d` and `w` and is raised along `up` from s0 to s1. Spans
    // on the minus side run downward, as -1.5 to -2.1, so their ends are sorted first.
    const box = (name: string, span: Span, across: Span, [s0, s1]: Span, material: string, more = {}) =>
      T.prism({
        name: `${link}.${name}`,
        group,
        F: { o: root, a: up, u: d, v: w },
        polygon: rectangle(...span, Math.min(...across), Math.max(...across)),
        s0,
        s1,
        tone: "mid",
        material,
        ...more,
      });

    // Hanging each joint on the one before makes bends add up toward the tip. The range matches
    // `follow`, which drives the joints from -5 to 5.
    T.group(group, { parent: before, hinge: { point: at(start), axis: w, range: [-5, 5] } });
    T.round({
      name: link,
      group,
      ...along(at(start + 1.8), d, length - 3.6),
      r: RL,
      ends: ["dome", "dome"],
      crease: "lo",
      material: "gold",
      details: { seams: [0.8, length - 4.4] },
    });
    box("spine", [a0, a1], [-0.9, 0.9], [RL, RL + 0.8], "gunmetal", { bevel: 0.15 });
    // On the last link both ends of this stretch meet at 21, so its single block sits there.
    for (const [b, c] of spread(blocks, a0 + 0.6, a1 - 0.6).entries())
      box(`block${b}`, [c - 0.5, c + 0.5], [-0.6, 0.6], [RL + 0.8, RL + 1.5], b % 2 ? "brass" : "steel");
    box("pad", [a0 + 0.2, a1 - 0.2], [-0.8, 0.8], [-RL - 0.6, -RL], "rubber");

    for (const { sign, side, hue } of SIDES) {
      const outward = mul3(w, side);
      const across: Span = [side * RL, side * (RL + 0.6)];
      // The knuckle belongs to the group before the joint, so it stays still while the link turns
      // about it.
      T.round({
        name: `${tag}.k${i}${sign}`,
        group: before,
        ...along(at(start, side * RL), outward, 1),
        r: 2.2,
        tone: "mid",
        material: "chrome",
        details: { dots: [{ at: [1, 0, 0], normal: outward, size: 0.45 }] },
      });
      const plate = box(`plate${sign}`, [a0, a1], across, [-1.2, 1.2], "gold", { tone: "hi", bevel: 0.15 });
      for (const [b, s] of spread(bosses, a0 + 0.8, a1 - 0.8).entries()) {
        const place = along(at(s, across[1]), outward, 0.4);
        T.round({ name: `${link}.boss${sign}${b}`, group, ...place, r: 0.4, tone: "mid", material: "steel" });
      }
      // The last link has neither clips nor cables. `1 - i` below names the other cabled link only
      // while those are links 0 and 1.
      if (!cables) continue;
      box(`clip${sign}0`, [a0, a0 + 0.6], across, [1.2, 2], "brass");
      box(`clip${sign}1`, [a1 - 0.6, a1], across, [1.2, 2], "brass");
      const name = `${link}.cable${sign}`;
      // The cable runs between the clips' inner faces. Its height is the plate's edge at 1.2 plus
      // its own radius of 0.35, so it rests on that edge.
      const route = [a0 + 0.6, a1 - 0.6].map((s) => at(s, side * 1.8, 1.55));
      T.tube({ name, group, route, r: 0.35, hue, material: "rubber", touch: [plate.name] });
      crowd.push([name, link]);
      // The two cabled links face each other across one joint, and a cable's end is within reach of the other.
      crowd.push([name, `${tag}.p${1 - i}`]);
    }
    // Moved on only after both sides are built, because the knuckles still need the old `before`.
    [start, before] = [start + length, group];
  }
  return crowd;
}
