/*
 * Draws an opening cut into an upright face so that it looks sunk in: the inner walls in view,
 * then the back at the given depth, then anything nested deeper. All of this is clipped to the
 * rim, because the shifted back would otherwise spill over the face around it. The result is an
 * SVG string, so one opening can be passed into another.
 */
import { cameraOf, groupSvg, pathOf, roundedPlan, SHADES } from "../../kit/iso-kit";
import { clamp } from "../shared/numbers";
import { L } from "../shared/pen";
import { at, FAINT, flat, P, planeOf } from "./view";

export interface Opening {
  x0: number;
  x1: number;
  z0: number;
  z1: number;
  r: number;
  depth: number;
}

/**
 * Numbers the clip paths across all calls. Ids must differ within a page, or one opening would be
 * clipped by another's rim.
 */
let made = 0;

/** An opening sunk into the upright face at y. `back` is flat drawing on its back; `nested` lies deeper in it. */
export function recess(
  { x0, x1, z0, z1, r, depth }: Opening,
  y: number,
  { backClass = "pc-well", back = "", nested = "" },
) {
  const id = `pc-clip-${made++}`;
  const ring = roundedPlan({ x: x0, y: z0, w: x1 - x0, d: z1 - z0, r }, 6);
  const rim = pathOf(
    ring.map(([x, z]) => at([x, y, z])),
    true,
  );

  let top = "";
  const shades: string[] = Array(SHADES).fill("");
  ring.forEach(([ax, az], i) => {
    const [bx, bz] = ring[(i + 1) % ring.length];
    const length = Math.hypot(bx - ax, bz - az);
    if (length < 1e-9) return;
    // Compares the edge's normal with the direction to the opening's centre, so the walls face
    // inward whichever way the ring runs.
    const inward = Math.sign((az - bz) * (x0 + x1 - ax - bx) + (bx - ax) * (z0 + z1 - az - bz));
    const [nx, nz] = [(inward * (az - bz)) / length, (inward * (bx - ax)) / length];
    // Only walls facing right or up are in view. The right and upper walls turn away and are left
    // out.
    if (nx <= 0 && nz <= 0) return;
    const wall = pathOf(
      [at([ax, y, az]), at([bx, y, bz]), at([bx, y - depth, bz]), at([ax, y - depth, az])],
      true,
    );
    // Walls that face mostly upward take the top tone. The others go into a shade band by how far
    // they turn sideways, and the clamp keeps the extreme value inside the array.
    if (nz >= nx) top += wall;
    else shades[clamp(Math.floor(((1 - nx * cameraOf(P).sinA) / 2) * SHADES), 0, SHADES - 1)] += wall;
  });

  const outline = flat(x0, z0, x1, z1, r);
  const inside = [
    `<path class="iso-top" d="${top}"/>`,
    ...shades.map((d, shade) => d && `<path class="iso-shade" data-shade="${shade}" d="${d}"/>`),
    groupSvg([`<path class="${backClass}" d="${outline}"/>`, back, L(outline, FAINT)], {
      transform: planeOf(y - depth),
    }),
    nested,
  ];
  // The rim is stroked after the clipped group and outside it, since the clip would cut away the
  // outer half of the line.
  return `<clipPath id="${id}"><path d="${rim}"/></clipPath>${groupSvg(inside, { "clip-path": `url(#${id})` })}${L(rim)}`;
}
