// The right side: the methane pump over its preburner, the hot gas's way to the injector, and the downcomer.
import * as A from "../../../kit/audit";
import * as G from "../../../kit/lathe";
import { S } from "../../shared/pen";
import { type Core, finsOn, joint, MANIFOLD, ringsOn } from "./core";
import { pipe, valveOn } from "./lines";
import { along, beside, LEFT, P, put, RIGHT, UP, upright } from "./scene";
import { boltsOn, boss, curved, drum, elbow, strut, surfaceOf, swelling, tap, turned } from "./solids";

const PUMP_OUT = 80;
export const PUMP = beside(PUMP_OUT, 0);
const F = upright(PUMP);
/** From the pump's axis to the downcomer's. */
const DISCHARGE = 21;
const DIFFUSER = [226, 233];
const STRUT = 251;
const VALVE_OUT = 69.4;

function diffuser() {
  // The frame's first direction is RIGHT, so the outline stretches from the pump's axis to the
  // downcomer's, 21 further out. One plate thus covers both.
  const plan = G.frameOf(F.o, UP, RIGHT, G.cross3(UP, RIGHT));
  const outline = G.stadium(16, 7.4, DISCHARGE, 48);
  const [from, to] = DIFFUSER;
  // These bolts ring the downcomer's axis, at 80 + 21 = 101, not the pump's.
  const bolts = boltsOn(upright(beside(PUMP_OUT + DISCHARGE, 0)), to, 5.2, 8);
  const svg = S(G.prismOf(plan, outline, from, to, P)) + bolts;
  put("ftp", beside(PUMP_OUT, from + 3), svg, A.prism(plan, outline, from, to), { name: "ftp.diffuser" });
}

function pump({ otp }: Core) {
  turned(
    "ftp",
    F,
    [
      [153, 4],
      [160, 11],
    ],
    { name: "ftp.dome" },
  );
  const preburner = drum("ftp", F, 160, 183, 11, {
    name: "ftp.preburner",
    extra: finsOn(F, 162, 181, 11, 24),
  });
  joint("ftp", F, 183, 186, 15);
  const swell = swelling(186, 210, 11.5, 14);
  const turbine = curved("ftp", F, 186, 210, swell, {
    name: "ftp.turbine",
    inner: ringsOn(F, swell, [190, 206]),
  });
  const bearing = drum("ftp", F, 210, DIFFUSER[0], 9, { name: "ftp.bearing" });
  diffuser();
  const volute = curved("ftp", F, DIFFUSER[1], 246, swelling(DIFFUSER[1], 246, 11, 14), {
    name: "ftp.volute",
    extra: boltsOn(F, 246, 9.6, 16),
  });
  const inlet = drum("ftp", F, 246, 269, 8, { name: "ftp.inlet", inner: ringsOn(F, () => 8, [256, 258]) });
  joint("ftp", F, 269, 272, 11);
  drum("ftp", F, 272, 273.5, 7, { name: "ftp.cover", bevel: 0.8, tone: "mid" });
  // The strut's height, 251, must lie within both solids it joins: the oxygen volute spans 241 to
  // 261 and this inlet 246 to 269.
  strut("ftp", [
    [otp.volute, surfaceOf(otp.volute, beside(0, STRUT), RIGHT), RIGHT],
    [inlet, surfaceOf(inlet, beside(PUMP_OUT, STRUT), LEFT), LEFT],
  ]);
  return { preburner, turbine, bearing, volute, inlet };
}
export type Pump = ReturnType<typeof pump>;

function hotGas({ chamber }: Core, { turbine }: Pump) {
  const joined = { name: "hotgas.elbow", owner: "hotgas.elbow" };
  const port = tap(chamber.injector, beside(0, 189.5), RIGHT, 5.8, 1.6);
  const face = boss("hotgas", port, RIGHT, 6.4, 2.6, { ...joined, name: "hotgas.flange" });
  // The bend and the outlet share the height 198, the middle of the turbine, so the duct enters it
  // level.
  const [bend, outlet] = [beside(54, 198), tap(turbine, beside(PUMP_OUT, 198), LEFT, 6.4, 1.6)];
  // The elbow answers the point where the duct takes over. That joint is continuous, which is why
  // the duct has no flange at its start.
  const start = elbow("hotgas", face, RIGHT, 5.2, bend, 7, 4.6, joined);
  pipe("hotgas", [start, bend, outlet], 4.6, {
    name: "hotgas.duct",
    flanges: [false, true],
    flangeR: 1.38,
    free: [false, true],
  });
}

function downcomer({ manifold }: Core) {
  const r = 4;
  // The pipe runs out level at the manifold's middle, 112, and turns up under the diffuser. From
  // there it climbs 226 - 112 = 114 to the plate's underside.
  const corner = beside(PUMP_OUT + DISCHARGE, MANIFOLD.middle);
  const port = tap(manifold, beside(0, MANIFOLD.middle), RIGHT, 5.8, 3);
  // VALVE_OUT is measured from the engine's axis, but a pipe measures from its own start, so the
  // port's distance comes off: a port 50 out would give 19.4. The result has to stay above 1, or
  // it would be read as a share of the length.
  const fromPort = VALVE_OUT - Math.hypot(port[0], port[1]);
  const line = pipe("downcomer", [port, corner, along(corner, UP, DIFFUSER[0] - MANIFOLD.middle)], r, {
    name: "downcomer.pipe",
    flangeR: 1.45,
    bands: [0.45, 0.62],
    bellows: [0.8, 0.88, 6],
    valve: [fromPort, r],
    free: [true, true],
  });
  // The same position and radius go to pipe and to valveOn, so the body lands in the gap left for
  // it.
  return valveOn("downcomer", line, fromPort, r);
}

export function methaneSide(core: Core) {
  // The pump has to come first, because the hot gas duct ends on its turbine.
  const ftp = pump(core);
  hotGas(core, ftp);
  return { ftp, fuelValve: downcomer(core) };
}
