/*
 * Draws the character on the ground point (x, y), in body units of u pixels with negative y
 * upwards. pebbo() gathers the options into one Figure that the part painters share, then draws
 * the shadow and the smear outside the body's transform. Inside it, which holds flip, squash and
 * turn, come the arms behind, the legs, the trunk with face and hat, and the arms in front. Depth
 * comes from this order alone, and a seed set before a part decides its wobble, so calls cannot be
 * swapped freely.
 */
import {
  boilSeed,
  clamp,
  drawAt,
  fillOnly,
  hash,
  jit,
  mixCol,
  nextPebbo,
  PAL,
  PEN,
  type Pen,
  paint,
  penOf,
  rectPts,
  rotate,
  scale,
  T,
  TAU,
  translate,
  upTo,
  washOnly,
} from "../core";
import { EMOTE_TOP, emote } from "./emotes";
import { eyes } from "./eyes";
import { blush, gloom, mouth } from "./face";
import { faceHat, hat } from "./hats";
import { bellyShade, lunchbox } from "./lunchbox";
import { type BodyColours, type PebboOptions, tintCols } from "./options";
import { type Arm, type Face, type KeyView, VIEWS } from "./views";

/**
 * The pen already contains u and sw, so its coordinates are plain body units; drawAt() and
 * translate() work in pixels and need the factor u.
 */
interface Figure extends BodyColours {
  o: PebboOptions;
  V: KeyView;
  u: number;
  sw: number;
  smear: number;
  pen: Pen;
  seed(part: string): void;
}

/** How far a corner of the body wobbles, in body units. */
const BODY_JITTER = 0.07;

/**
 * Turns the arm about its shoulder and then moves the origin to the hand. The shoulder shift
 * begins at an angle of 0.7: at 1.15 it is 0.55 * 0.5 = 0.275 units outward, and it stays 0 for an
 * arm with dir 0.
 */
function pebboArm({ o, u, sw, pen, seed, col, dk }: Figure, [pivot, dir, which, layer]: Arm) {
  const a = o[`a${which}`] ?? 0.2;
  const style = { wash: layer === 2 ? mixCol(col, dk, 0.4) : col, fill: dk, fillOp: 60, tex: 0.5, sw: 0.8 };
  // A steep arm moves outward, or it would vanish behind the body.
  const root = pivot + 0.55 * dir * clamp((Math.abs(a) - 0.7) / 0.9);
  seed(`arm${which}`);
  drawAt(root * u, -4.5 * u, 0, () => {
    if (dir === 0) {
      translate(0, 0.3 * u);
      rotate(0.7 - a);
      pen.box(-0.2, -0.45, 2.3, 0.9, style, 0.6 * BODY_JITTER);
      translate(2.1 * u, 0);
    } else {
      rotate(-dir * a);
      pen.box(dir < 0 ? -2.2 : 0, -0.5, 2.2, 1, style, 0.6 * BODY_JITTER);
      translate(2.2 * u * dir, 0);
      // Mirrors the left hand's axes, so that one drawing of a held thing fits either hand.
      scale(dir, 1);
    }
    o[`arm${which}`]?.(u, sw);
  });
}

function pebboLegs({ o: { walk }, V, pen, seed, dk }: Figure) {
  for (const [i, [x, far]] of V.legs.entries()) {
    let [swing, lift] = [0, 0];
    if (typeof walk === "number" && V === VIEWS.side) {
      const phase = TAU * (walk + [0, 0.5, 0.5, 0][i]);
      // Legs lift while they swing forward and stand while they go back. At walk = 0 the first leg
      // passes the middle lifted by 0.8, while the second, half a cycle later, is on the ground.
      // The first and fourth legs move together, as do the second and third.
      [swing, lift] = [0.55 * Math.sin(phase), 0.8 * Math.max(0, Math.cos(phase))];
    } else if (typeof walk === "number") lift = 0.9 * Math.max(0, Math.sin(TAU * (walk + (i % 2) / 2)));
    seed(`leg${i}`);
    // The top stays at -2.4 and lifting shortens the box from below, so a raised leg never comes
    // away from the body.
    pen.box(
      x + swing,
      -2.4,
      1,
      2.2 - lift,
      { wash: far ? mixCol(dk, PAL.ink, 0.22) : dk, sw: 0.8 },
      0.6 * BODY_JITTER,
    );
  }
}

function pebboBlock({ V, u, sw, pen, col, dk, lt }: Figure) {
  const { L, R, strip, seam = 0 } = V;
  // One list serves both the wash and the last outline; a second call would jitter differently and
  // pull them apart.
  const block = rectPts(L * u, -8 * u, (R - L) * u, 6 * u, BODY_JITTER * u);
  paint(block, washOnly(col));

  let [lightX, lightWidth] = [-0.16 * (R - L), 0.34 * (R - L)];
  // With a strip the light moves to one part of the body: right of the seam when the seam is
  // negative, else left of it.
  if (strip) [lightX, lightWidth] = [seam < 0 ? (seam + R) / 2 - 1.2 : (L + seam) / 2 - 0.6, 3.4 * 0.75];
  const light = fillOnly(lt, V.back ? 80 : 120, { bleed: 0.2, tex: 0.85, border: 0.8 });
  pen.oval(lightX, -6.4, lightWidth, 1.5, light, 18, 2 * BODY_JITTER, -0.08);
  pen.box(L + 0.2, -3.8, R - L - 0.4, 1.6, bellyShade(dk), BODY_JITTER);
  if (strip) {
    const shade = fillOnly(dk, 150, { bleed: 0.04, tex: 0.6, border: 0.4 });
    pen.box(strip[0], -8, strip[1] - strip[0], 6, shade, BODY_JITTER / 2);
    const edge = [-7.9, -5, -2.1].flatMap((y) => [seam + jit(BODY_JITTER), y]);
    pen.fine(edge, 0.55);
  }
  paint(block, { sw });
}

/**
 * Order matters here: blush and mask go under the eyes, and faceHat() over them. The horizontal
 * scale fw narrows or widens all of them together about the face's centre.
 */
function pebboFace({ o, u, sw, smear, pen, seed }: Figure, face: Face) {
  scale(face.fw, 1);
  if (o.blush) blush(u, sw, face, Number(o.blush));
  if (o.hat === "mask" && face.sides.length > 1) {
    pen.shape([-5.5, -7.7, 5.5, -7.7, 4.4, -4.7, 0.6, -5.4, -0.6, -5.4, -4.4, -4.7], {
      wash: PAL.violet,
      sw: 0.7,
    });
  }
  seed("eyes");
  eyes(u, o, sw, face.sides, smear);
  seed("mouth");
  drawAt(face.mx * u, 0, 0, () => mouth(u, o.mouth, sw));
  faceHat(u, o.hat, sw, face.sides);
}

function pebboTrunk(figure: Figure) {
  const { o, V, u, sw, seed, col, dk, lt } = figure;
  const { face } = V;
  seed("body");
  // An open lid in the front view replaces the whole trunk: the return also skips gloom, face and
  // hat. Other views ignore the lid.
  if (V === VIEWS.front && o.lid && o.lid > 0.01)
    return lunchbox(u, o, sw, BODY_JITTER * u, o.lid, col, dk, lt);
  pebboBlock(figure);
  if (o.gloom && o.gloom > 0.02) gloom(u, sw, V, o.gloom);
  if (face) drawAt(face.cx * u, 0, 0, () => pebboFace(figure, face));
  seed("hat");
  drawAt(V.hat * u, 0, 0, () => {
    scale(V.hw, 1);
    hat(u, o.hat, sw);
  });
}

/** Dry streaks on the side that the character comes from; on both when `dir` is 0. */
export function smearTrail(x: number, y: number, u: number, V: KeyView, k: number, dir: number, col: string) {
  for (const s of dir === 0 ? [-1, 1] : [-dir]) {
    for (const i of upTo(4)) {
      // Four rows run from 7.2 to 2.7 units above the feet. Each streak starts half a unit inside
      // the edge, so no gap shows beside the body.
      const [x0, row] = [x + s * (V.R - 0.5) * u, y - (7.2 - 1.5 * i) * u];
      const reach = s * (3 + 3 * hash(i + 7 * s)) * u * k;
      PEN.line([x0, row, x0 + reach / 2, row + jit(0.1 * u), x0 + reach, row], 2.2 * k, 0.3, col, "dry");
      if (i % 2) PEN.fine([x0 + 0.3 * reach, row + u / 2, x0 + 1.1 * reach, row + u / 2], 0.6);
    }
  }
}

export function pebbo(x: number, y: number, u: number, o: PebboOptions = {}) {
  // Each part boils from a seed of its own: a moving arm leaves the body's strokes as they are.
  const id = o.boilKey ?? nextPebbo();
  const seed = (part: string) => boilSeed(`pebbo ${id} ${part}`);
  const V = VIEWS[o.view ?? "front"] ?? VIEWS.front;
  // Line weight follows size within limits: u = 30 gives 2, while u = 60 would give 4 and is held
  // at 2.4. The multiplier swMul comes after the limits.
  const sw = clamp(u / 15, 0.45, 2.4) * (o.swMul ?? 1);
  const smear = clamp(o.smear ?? 0);
  const figure = { o, V, u, sw, smear, seed, pen: penOf(u, sw), ...tintCols(o) };
  const facing = o.flip ? -1 : 1;
  const sq = (o.sq ?? 0) + (o.take ?? 0);
  const [feetX, feetY] = [x + (o.dx ?? 0) * u, y + (o.dy ?? 0) * u];

  seed("shadow");
  if (!o.noShadow) {
    // The shadow stays at ground level y while dy lifts the body, and shrinks by 6% a unit: a hop
    // of 4 units leaves 0.76 of it, and it never falls below half.
    const size = u * (1 - Math.min(0.5, 0.06 * Math.abs(o.dy ?? 0)));
    const shadow = fillOnly(PAL.ink, 90, { bleed: 0.25, tex: 0.3, border: 0.1 });
    PEN.oval(feetX, y + 0.15 * u, 0.56 * size * (V.R - V.L), size, shadow, 22);
  }
  if (smear > 0.05) smearTrail(feetX, feetY, u, V, smear, o.smearDir ?? facing, figure.col);

  drawAt(feetX, feetY, o.rot ?? 0, () => {
    // Squashing widens as it flattens: sq = 0.1 gives 1.06 of the width and 0.9 of the height. The
    // origin is at the feet, so they stay on the ground.
    scale(facing * (o.sx ?? 1) * (1 + 0.6 * sq) * (1 + 0.35 * smear), (o.sy ?? 1) * (1 - sq));
    for (const arm of V.arms) if (arm[3] !== 1) pebboArm(figure, arm);
    if (!o.noLegs) pebboLegs(figure);
    pebboTrunk(figure);
    for (const arm of V.arms) if (arm[3] === 1) pebboArm(figure, arm);
    seed("draw");
    o.draw?.(u, sw);
  });

  // Outside the body's transform: a question mark is never mirrored.
  if (o.emote) {
    // Marks over the head are centred on the hat's place, the others stand just past the body's
    // right edge. Facing is applied to the position alone, and the height shrinks with the squash.
    const [across, up] = EMOTE_TOP.includes(o.emote) ? [V.hat, 10.4] : [V.R + 0.4, 8.6];
    seed("emote");
    emote(
      o.emote,
      feetX + facing * across * u,
      feetY - up * u * (1 - sq),
      0.9 * u,
      o.emoteK ?? 1,
      o.emoteAge ?? T,
    );
  }
  // Strokes drawn after the character then do not depend on which of its parts were drawn last.
  seed("after");
}
