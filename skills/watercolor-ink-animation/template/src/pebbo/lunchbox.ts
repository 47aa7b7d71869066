import { drawAt, fillOnly, PAL, penOf, polar, translate, upTo, washOnly } from "../core";
import { eyes } from "./eyes";
import { gloom, MOUTH_DARK } from "./face";
import { hat } from "./hats";
import type { PebboOptions } from "./options";
import { VIEWS } from "./views";

export const bellyShade = (dk: string) => fillOnly(dk, 120, { bleed: 0.03, tex: 0.7, border: 0.5 });

/** The front of the body with its upper part swung open like a lid. J is the jitter in pixels. */
export function lunchbox(
  u: number,
  o: PebboOptions,
  sw: number,
  J: number,
  lid: number,
  col: string,
  dk: string,
  lt: string,
) {
  const pen = penOf(u, sw);
  const [jaw, opening, j] = [-5.1, 1.25 * lid, J / u];
  const gapAt = (x: number) => (x + 5) * Math.sin(opening);
  // A tooth is as tall as the gap at its place allows, so the two rows never meet.
  function tooth(x: number, direction: number) {
    const h = Math.min(0.8, 0.42 * gapAt(x + 0.65));
    if (h >= 0.12)
      pen.shape([x, jaw, x + 1.3, jaw, x + 0.65, jaw + direction * h], { wash: PAL.cream, sw: 0.45 });
  }

  pen.box(-5, jaw, 10, 3.1, washOnly(col), j);
  pen.box(-4.8, -3.8, 9.6, 1.6, bellyShade(dk), j);
  pen.shape([-5, jaw, 5, jaw, ...polar(-5, jaw, 10, -opening)], washOnly(MOUTH_DARK));
  const tongue = Math.min(0.5, 0.3 * gapAt(1.8));
  if (tongue > 0.08)
    pen.oval(1.8, jaw - 0.7 * tongue, 2.2, tongue, fillOnly("#E2476E", 60, { wash: PAL.rose }), 16);
  for (const i of upTo(6)) tooth(-4.4 + 1.6 * i, -1);
  pen.box(-5, jaw, 10, 3.1, {}, j);

  drawAt(-5 * u, jaw * u, -opening, () => {
    translate(5 * u, -jaw * u);
    pen.box(-5, -8, 10, 2.9, washOnly(col), j);
    pen.oval(-1.6, -6.9, 3.2, 1, fillOnly(lt, 110, { bleed: 0.15, tex: 0.8, border: 0.8 }), 16, j);
    for (const i of upTo(5)) tooth(-3.6 + 1.6 * i, 1);
    pen.box(-5, -8, 10, 2.9, {}, j);
    if (o.gloom && o.gloom > 0.02) gloom(u, sw, VIEWS.front, o.gloom);
    eyes(u, o, sw, [-1, 1]);
    hat(u, o.hat, sw);
  });
}
