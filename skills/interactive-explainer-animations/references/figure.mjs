import { writeFileSync } from "node:fs";
import * as K from "../kit/iso-kit.mjs";

const plan = { x: 0, y: 0, w: 80, d: 50, r: 4 };
const P = K.fitProjection(K.boxCorners(plan, 0, 6), 600, 400);
const body = K.figureSvg({
  width: 600,
  height: 400,
  label: "底座",
  body: K.solidSvg(K.slabOf(plan, 0, 6, P)),
});
writeFileSync("figure.html", K.pageHtml({ title: "底座", body: K.plateHtml({ fig: "图 1", body }) }));
