// A scene far heavier than a figure needs, on which the compiler, the runtime and the checking tools are timed.
// They import this file; it writes its page only as the program.
import { runAsProgram } from "../../../_shared/front";
import { recorder, settle } from "../../kit/audit";
import { boxCorners, figureSvg, fitProjection, plateHtml } from "../../kit/iso-kit";
import { turning } from "../../kit/turn-build";
import { turnScript } from "../../scripts/inline-kit";
import { liveScript, moduleScript } from "../shared/page";
import { auditsOrExit, itemsOf, layerCounts, publish, staticLayer, verify, verifyLine } from "./stage";
import { follow } from "./stress-coupling";
import { hand } from "./stress-hand";
import { BENCH, BENCH_BOTTOM, BENCH_TOP, benchHalo, workshop } from "./stress-workshop";

export { follow };

const SIZE = { width: 760, height: 560 };
const TITLE = "Stress hand";
const LABEL = "A dense robot hand on a turntable in a workshop: a stress scene for the 3D mode.";
const CAPTION =
  "A stress scene for the 3D mode: a dense hand of hinge chains on a turntable among static workshop clutter.";

/**
 * The frame is fitted to the corners of the bench and to one point 30 up on the turning axis, so a
 * part that rises well above that point or reaches far beyond the bench is not accounted for in
 * the fit.
 */
export const P = fitProjection(
  [...boxCorners(BENCH, BENCH_BOTTOM, BENCH_TOP), [0, 0, 30]],
  SIZE.width,
  SIZE.height,
  {
    pad: 20,
    azimuth: 40,
    elevation: 31,
  },
);
export const R = recorder(P);
/**
 * The turning scene and the static scene share the recorder `R`: `hand` draws through `T`,
 * `workshop` straight into `R`. Both must have run before `R.items` is read for the build below.
 */
export const T = turning(P, { recorder: R });
T.layer("hand");
T.stack(["back", "hand", "front"]);
const crowd = hand(T);
workshop(R);

/** One turn while the hand flexes, and one at rest. */
export const poses = () =>
  [
    ...Array.from({ length: 720 }, (_, i) => ({ table: 0.5 * i, lift: 1, time: 0.11 * i })),
    ...Array.from({ length: 72 }, (_, i) => ({ table: 5 * i, lift: 0 })),
  ].map(follow);

/**
 * The clock starts once the hand and the workshop are drawn, so the printed build time covers the
 * build, settling, the audits and the page, but not the drawing.
 */
const started = performance.now();
/**
 * `poses` gives 792 states: 720 flexing ones half a degree apart, from 0 to 359.5, then 72 at
 * rest, 5 degrees apart.
 */
export const out = T.build({ statics: R.items, poses: poses(), verify });
settle(R, P);
// This runs at module level, so an importer also waits for the build and the audits; only the page
// is held back for the program. The clip turns the table from 30 to 30 + 18 · 6 = 138 while the
// hand flexes.
auditsOrExit(T, R, {
  sweep: { at: (x) => follow({ table: x, lift: 0 }) },
  clips: [
    { name: "flex", to: 6, frame: 1 / 30, at: (t) => follow({ table: 30 + 18 * t, lift: 1, time: t }) },
  ],
  crowd,
});

await runAsProgram(import.meta.url, () => {
  const { parts, groups, proofs } = out.report;
  // The order matches `T.stack`: the static back with the halo, then the live hand, then the
  // static front.
  const layers = [
    figureSvg({ ...SIZE, label: LABEL, body: benchHalo(P) + itemsOf(R, "back") }),
    out.layerSvg("hand", SIZE),
    staticLayer(R, "front", SIZE),
  ];
  const body = plateHtml({
    fig: "Fig 3D·S",
    title: TITLE,
    hint: "Tour only",
    readout: `${parts} live parts`,
    caption: CAPTION,
    body: `<style>${out.css}\n.ts-stage{outline:none}</style><div class="iso-stage iso-turn ts-stage" tabindex="0" role="img" aria-label="A dense robot hand turning on a turntable">${layers.join("")}</div>`,
  });
  const script =
    turnScript() + verifyLine(out) + moduleScript("stress-coupling") + liveScript(out.data, "stress-live");
  publish("turning-stress", { title: TITLE, body, script, width: SIZE.width + 40 }, [
    `${parts} parts`,
    `${T.routes.length} routes`,
    `${groups} groups`,
    ...layerCounts(out),
    `${proofs.length} layer proofs`,
    `data ${Math.round(JSON.stringify(out.data).length / 1024)} KB`,
    `build ${((performance.now() - started) / 1000).toFixed(1)} s`,
  ]);
});
