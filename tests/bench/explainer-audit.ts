/*
 * Measures what settling and auditing add to drawing a figure. Drawing alone is the figure beside
 * both rows, so a ratio of 3 means that the check costs twice the drawing. Each run draws into a
 * new recorder, so no run starts from items that an earlier one has settled.
 */
import * as A from "../../skills/interactive-explainer-animations/kit/audit";
import * as K from "../../skills/interactive-explainer-animations/kit/iso-kit";
import * as G from "../../skills/interactive-explainer-animations/kit/lathe";
import * as T from "../../skills/interactive-explainer-animations/kit/tube";
import { type Row, timed, usual } from "./rows";

const BASE = { x: 0, y: 0, w: 220, d: 100, r: 4 };
const P = K.fitProjection(K.boxCorners(BASE, 0, 24), 640, 480);

/** A base with 33 stations of a block, a knob and a cable to a post: 100 items. */
function figure(): A.AuditRecorder {
  // Drawing and recorded shape are given the same numbers at each call below. If one changes
  // without the other, the audit judges something that is not drawn.
  const R = A.recorder(P);
  const put = (paths: K.SolidPaths, shape: A.AuditShape) =>
    R.put({ name: shape.name, svg: K.solidSvg(paths), shapes: [R.solid(shape)] });
  put(K.slabOf(BASE, 0, 4, P), A.slab(BASE, 0, 4, { name: "stand.base" }));
  for (let i = 0; i < 33; i++) {
    // Eleven columns by three rows: i = 12 is column 1, row 1, at x = 23.5 and y = 37. The last
    // block ends at 199 + 14 = 213, inside the base's width of 220.
    const [x, y] = [4 + (i % 11) * 19.5, 6 + Math.floor(i / 11) * 31];
    const plan = { x, y, w: 14, d: 12, r: 2 };
    const F = G.frameAlong([x + 7, y + 6, 14], [0, 0, 1]);
    const knob: G.Meridian = [
      [0, 5],
      [4, 4, 1],
      [8, 2],
    ];
    // Leaves the block at its edge, y + 12, runs 10 further and drops from 10 to 4, the height
    // given to the base.
    const route = G.fillet(
      [
        [x + 7, y + 12, 10],
        [x + 7, y + 22, 10],
        [x + 7, y + 22, 4],
      ],
      4,
    );
    put(K.slabOf(plan, 4, 10, P), A.slab(plan, 4, 10, { name: `block${i}` }));
    put(G.solidOf(knob, F, P), A.solid(F, knob, { name: `knob${i}` }));
    R.put({
      svg: T.tubeSvg(T.tubePieces(route, 1, P)[0]),
      route: `cable${i}`,
      shapes: R.route(`cable${i}`, route, 1),
    });
  }
  return R;
}

export async function measureExplainerAudit(): Promise<Row[]> {
  const often = async (work: () => unknown) =>
    usual([await timed(work), await timed(work), await timed(work)]);
  const beside = await often(figure);
  return [
    {
      name: "explainer: draw and settle 100 items",
      value: await often(() => A.settle(figure())),
      beside,
      unit: "ms",
    },
    {
      name: "explainer: draw, settle and audit 100 items",
      value: await often(() => A.audit(figure())),
      beside,
      unit: "ms",
    },
  ];
}
