// The joystick and the quarters. Build and page draw them with this one code, so nothing shifts when the page starts.
import type * as Kit from "../../kit/iso-kit";
import type { Plane, Point3, Projection } from "../../kit/iso-kit";
import type * as Lathe from "../../kit/lathe";

export interface Stick {
  /** On the panel's top, with the panel's normal and its way down the slope. */
  o: Point3;
  nc: Point3;
  dc: Point3;
  /** Along `nc`. */
  pivot: number;
  /**
   * An id has to be left, right, up or down to match switchesClosed. The lever sits on the side
   * opposite to out.
   */
  switches: { id: string; c: Point3; out: Point3 }[];
}

const COIN_R = 2.426;
const COIN_T = 0.35;
/**
 * The lean in radians that has to be exceeded; a diagonal lean can close two switches at once.
 */
const CLOSES_AT = 0.12;
const X: Point3 = [1, 0, 0];

/**
 * Takes half sizes, so rectangle(0.3, 0.35) is 0.6 by 0.7 about the origin.
 */
const rectangle = (u: number, v: number): Plane[] => [
  [-u, -v],
  [u, -v],
  [u, v],
  [-u, v],
];

/**
 * The kit's functions come in as arguments, and the returned parts share one projection and one
 * stick. The drawing functions return markup and leave it to the caller to place it.
 */
export function makeParts(
  k: Pick<typeof Kit, "iso" | "pathOf" | "solidSvg" | "lineSvg">,
  G: typeof Lathe,
  P: Projection,
  { stick }: { stick: Stick },
) {
  const { nc: UP, dc: ALONG } = stick;
  const V = G.viewOf(P);
  const step = (from: Point3, along: Point3, by: number) => G.add3(from, G.mul3(along, by));
  const stroke = (from: Point3, to: Point3) => k.pathOf([k.iso(from, P), k.iso(to, P)]);
  const pivot = step(stick.o, UP, stick.pivot);

  // Rodrigues' formula: turns v about axis by an angle in radians, and needs an axis of length 1.
  function rot(v: Point3, axis: Point3, angle: number) {
    const turned = step(G.mul3(v, Math.cos(angle)), G.cross3(axis, v), Math.sin(angle));
    return step(turned, axis, G.dot3(axis, v) * (1 - Math.cos(angle)));
  }

  // Leans sideways about the panel's slope first, then up or down about x. With both at 0 the axis
  // is the panel's normal.
  const axisOf = (tx: number, tv: number) => G.unit3(rot(rot(UP, ALONG, tx), X, -tv));

  /** The actuator under the pivot swings against the lean, so the opposite switch closes. */
  const switchesClosed = (tx: number, tv: number) =>
    Object.entries({ left: tx, right: -tx, up: tv, down: -tv })
      .filter(([, lean]) => lean > CLOSES_AT)
      .map(([id]) => id);

  function stickUpper(tx = 0, tv = 0) {
    const a = axisOf(tx, tv);
    // Distance along the shaft from the pivot to the panel's top. With the pivot at −10, say, it
    // is 10 upright and 10 / cos 0.21 ≈ 10.2 at a lean of 0.21, so the washer slides as the stick
    // leans.
    const t = -stick.pivot / G.dot3(a, UP);
    const washer = G.frameOf(step(pivot, a, t), UP, X, ALONG);
    return [
      k.solidSvg(G.disc(0, 0.4, 4.4, washer, P, { steps: 40 }), { tone: "mid" }),
      k.lineSvg(G.circleOf(washer, 0.4, 1.3, P, 20), { tone: "faint" }),
      k.solidSvg(G.disc(t + 0.4, t + 8.95, 0.85, G.frameAlong(pivot, a), P, { steps: 16 }), { tone: "mid" }),
      k.solidSvg(G.sphereOf(step(pivot, a, t + 12.4), 3.5, P, { steps: 40 }), { tone: "hi", lit: true }),
    ].join("");
  }

  function microswitch({ c, out }: Stick["switches"][number], on: boolean) {
    const side = G.cross3(UP, out);
    const block = (at: Point3, plan: Plane[], top: number, tone: Kit.Tone) =>
      k.solidSvg(G.prismOf(G.frameOf(at, UP, out, side), plan, -1, top, P), { tone });
    const tabs = [-1.1, 0, 1.1].map((by) =>
      block(step(step(c, UP, -1), side, by), rectangle(0.3, 0.35), 0, "lo"),
    );
    // Pressed, the lever's free end stands 0.2 off the block's face instead of 0.8.
    const lever = stroke(
      step(step(c, out, -0.65), side, 1.6),
      step(step(c, out, on ? -0.85 : -1.45), side, -1.2),
    );
    return [
      `<g class="ac-switch"${on ? ' data-on=""' : ""}>`,
      ...tabs,
      block(c, rectangle(0.65, 2), 1, "mid"),
      k.lineSvg(lever, { tone: on ? "lit" : "hi", free: true }),
      "</g>",
    ].join("");
  }

  function stickLower(tx = 0, tv = 0) {
    const a = axisOf(tx, tv);
    const F = G.frameAlong(pivot, a);
    const depthAt = (s: number) => G.dot3(step(pivot, a, s), V);
    const closed = switchesClosed(tx, tv);
    const actuator =
      k.solidSvg(G.disc(-8.6, -4.6, 2.4, F, P, { steps: 32, bevel: 0.3 }), { tone: "hi" }) +
      k.lineSvg(G.arcOf(F, -6.6, 2.4, P), { tone: "faint" });
    // Painted in order of depth along the view, because the lean can change which part covers
    // which. The extra 0.01 settles a near tie in the actuator's favour.
    return [
      { key: depthAt(-5), svg: k.solidSvg(G.disc(-9.4, -0.6, 0.85, F, P, { steps: 16 }), { tone: "mid" }) },
      { key: depthAt(-6.6) + 0.01, svg: actuator },
      { key: depthAt(-9.6), svg: k.solidSvg(G.disc(-10, -9.4, 1.5, F, P, { steps: 20 }), { tone: "lo" }) },
      ...stick.switches.map((one) => ({
        key: G.dot3(one.c, V),
        svg: microswitch(one, closed.includes(one.id)),
      })),
    ]
      .sort((one, other) => one.key - other.key)
      .map(({ svg }) => svg)
      .join("");
  }

  function coin(centre: Point3, axis: Point3, spin = 0, { lit = true } = {}) {
    const { a, u, v } = G.frameAlong(centre, axis);
    // Turning u and v about the axis leaves the disc in place but moves the mark on its face,
    // which makes the spin visible.
    const F = G.frameOf(centre, a, rot(u, a, spin), rot(v, a, spin));
    const body = k.solidSvg(G.disc(-COIN_T / 2, COIN_T / 2, COIN_R, F, P, { steps: 36 }), {
      tone: "hi",
      lit,
    });
    const facing = G.dot3(a, V);
    // Seen nearly edge-on, the coin has no face worth drawing, so the body is enough.
    if (Math.abs(facing) <= 0.2) return body;
    const face = (Math.sign(facing) * COIN_T) / 2;
    return (
      body +
      k.lineSvg(G.circleOf(F, face, COIN_R - 0.35, P, 28)) +
      k.lineSvg(stroke(G.pointOf(F, face, 0.3, 0), G.pointOf(F, face, 1.5, 0)), { free: true })
    );
  }

  return { stickUpper, stickLower, switchesClosed, coin, axisOf, COIN_R, COIN_T };
}
