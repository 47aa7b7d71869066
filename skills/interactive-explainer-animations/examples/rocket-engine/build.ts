// A rocket engine that comes apart and fires: hundreds of items ordered by the kit, and two shaders among them.
import { runAsProgram } from "../../../_shared/front";
import { type AllowPair, auditOrExit, settle } from "../../kit/audit";
import { glCamera } from "../../kit/gl";
import { axisVector, iso } from "../../kit/iso-kit";
import { glScript } from "../../scripts/inline-kit";
import { liveScript, styleBlock, writePage } from "../shared/page";
import { controller } from "./drawing/controller";
import { core } from "./drawing/core";
import { head } from "./drawing/head";
import { methaneSide } from "./drawing/methane";
import { oxygenDuct } from "./drawing/oxygen";
import { plumbing } from "./drawing/plumbing";
import {
  BEAM_H,
  BEAM_Z,
  COLUMN,
  COLUMN_AT,
  CONE_TIP,
  EXIT_R,
  H,
  ORDER,
  P,
  PIECES,
  R,
  SPRING,
  STAGGER,
  UP,
  V,
  W,
  X,
  Y,
  Z_EXIT,
} from "./drawing/scene";
import { figureHtml, NAME } from "./markup";

const CHAMBER_BAR = 300;
const SEA_LEVEL_TF = 230;
/** One standard atmosphere on the exit's area. */
const BACK_TF = (101_325 * Math.PI * 0.65 ** 2) / 9806.65;

const CROWD: AllowPair[] = [
  ["plumbing.lox-to-frpb", "controller.cable-block"],
  ["plumbing.lox-to-frpb", "controller.harness-frpb"],
];

type Counts = Record<string, Record<string, number>>;

/** Answers what the pieces' texts count. */
function draw(): Counts {
  head();
  const hosts = core();
  const oxygenValve = oxygenDuct(hosts);
  const { ftp, fuelValve } = methaneSide(hosts);
  return { plumbing: plumbing(hosts, ftp), controller: controller(hosts, ftp, { oxygenValve, fuelValve }) };
}

function dataOf(counts: Counts) {
  const [EX, EY, EZ] = [X, Y, UP].map((axis) => axisVector(P, axis));
  const pieces = Object.entries(PIECES).map(
    ([id, { name, say }]) =>
      [id, { name, say: say.replace(/\{(\w)\}/g, (_, key) => String(counts[id][key])) }] as const,
  );
  return {
    W,
    H,
    V,
    EX,
    EY,
    EZ,
    camera: glCamera(P),
    exit: iso([0, 0, Z_EXIT], P),
    zExit: Z_EXIT,
    exitR: EXIT_R,
    coneTip: CONE_TIP,
    plumeLength: Z_EXIT - CONE_TIP,
    chamberBar: CHAMBER_BAR,
    vacuumTf: SEA_LEVEL_TF + BACK_TF,
    backTf: BACK_TF,
    columns: COLUMN_AT,
    columnHalf: COLUMN / 2 + 0.4,
    columnTop: BEAM_Z + BEAM_H,
    pieces: Object.fromEntries(pieces),
    stagger: STAGGER as string[],
    spring: SPRING,
    order: ORDER as string[],
  };
}
export type Data = ReturnType<typeof dataOf>;

await runAsProgram(import.meta.url, () => {
  // The files are read before the order is settled, which takes long.
  const script = glScript() + liveScript(dataOf(draw()));
  const style = styleBlock("rocket-engine");
  settle(R);
  const { file, kb } = writePage("rocket-engine", {
    title: NAME,
    width: 980,
    body: style + figureHtml(R.items),
    script,
  });
  console.log(`wrote ${file} ${kb} KB ${R.items.length} items`);
  auditOrExit(R, P, { crowd: CROWD });
});
