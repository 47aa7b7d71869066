// A combination dial with a robot hand on it: parts that turn, hinge and fly, drawn and ordered anew each frame.
// The checking tools import this file; it writes its page only as the program.
import { runAsProgram } from "../../../_shared/front";
import { type AllowPair, recorder, settle } from "../../kit/audit";
import { glCamera } from "../../kit/gl";
import { figureSvg, plateHtml } from "../../kit/iso-kit";
import { turning } from "../../kit/turn-build";
import { glScript, turnScript } from "../../scripts/inline-kit";
import { liveScript, moduleScript, styleBlock } from "../shared/page";
import { cables, hose } from "./cables";
import { breakAt, follow, TAP_SECONDS, tapAt } from "./coupling";
import { fingers } from "./fingers";
import { dial, lock, lockGroups, pawl } from "./lock";
import { palm, piston, pod, thumb } from "./palm";
import { FACE_R, FACE_Z, HUB_R, INDEX_AT, P, POD_AT, SIZE } from "./sizes";
import { auditsOrExit, itemsOf, layerCounts, publish, staticLayer, verify, verifyLine } from "./stage";
import { backPosts, base, baseHalo, midStatic } from "./stand";

export { follow, P, POD_AT };

const BREAK_END = 2.2;
/** After four turns of the dial the wheel is back at its start. */
const PERIOD = 1440;

const TITLE = "Turning dial";
const LABEL =
  "A combination dial on a raised door plate. A small robot hand lies on the dial's hub and turns with it: a palm with a cover plate, a connector block, a piston on two saddles with a ball joint, three jointed fingers whose tips rest on the dial face, and a thumb on a ball knuckle.";
const CAPTION =
  "The optional 3D mode: every part on the dial is re-projected and re-shaded each frame by the kit's own rules, and painted in an order solved from separating planes.";
const HOW_TO =
  "Combination dial: drag around the dial or use the arrow keys to turn it, press B to break the pod off";

/** The cables end on the fingers, so they come near the links around their ports. */
const CROWD: AllowPair[] = [
  ["cable.red", "hand.f1.p2"],
  ["cable.red", "hand.f2.p1"],
  ["cable.red", "hand.f2.p2"],
  ["cable.red", "hand.thumb.link"],
  ["cable.blue", "hand.f2.p1"],
  ["cable.blue", "hand.f3.p2"],
  // Each port stands on that very link.
  ["cable.red", "hand.f1.p1"],
  ["cable.blue", "hand.f3.p1"],
  // The cover plate has no more room between the green cable and the valve.
  ["hand.hose", "hand.piston.body"],
];

const R = recorder(P);
export const T = turning(P, { recorder: R });
for (const layer of ["lock", "dial", "hand"]) T.layer(layer);
T.stack(["back", "lock", "mid", "dial", "hand", "front"]);
lockGroups(T);
lock(T);
dial(T);
pawl(T);
palm(T);
piston(T);
const { ports, led, links } = fingers(T);
cables(T, ports);
hose(T);
thumb(T);
pod(T);
base(R);
backPosts(R);
midStatic(R);

/** Every lift comes at every side of the dial, and the pod flies past the finger both raised and lowered. */
const poses = [
  ...Array.from({ length: PERIOD / 3 }, (_, i) => ({ dial: 3 * i, lift: (i % 11) / 10 })),
  ...[0, 0.5, 1].flatMap((lift) =>
    Array.from({ length: 60 * BREAK_END + 1 }, (_, i) => ({
      dial: 47 * i + 120 * lift,
      lift,
      pod: breakAt(i / 60),
    })),
  ),
].map(follow);

export const out = T.build({ statics: R.items, poses, verify });
settle(R, P);
auditsOrExit(T, R, {
  sweep: { to: PERIOD, at: (x) => follow({ dial: x }) },
  clips: [
    { name: "tap", to: TAP_SECONDS, at: (t) => follow({ dial: 40 + 12 * t, lift: tapAt(t) }) },
    { name: "break", to: BREAK_END, at: (t) => follow({ dial: 100 + 12 * t, lift: 0.3, pod: breakAt(t) }) },
  ],
  crowd: CROWD,
});

const DATA = {
  turn: out.data,
  index: INDEX_AT,
  pod: POD_AT,
  breakEnd: BREAK_END,
  links,
  gl: {
    W: SIZE.width,
    H: SIZE.height,
    camera: glCamera(P),
    led,
    faceZ: FACE_Z,
    faceR: FACE_R,
    hubR: HUB_R,
    socket: POD_AT,
  },
};
export type Data = typeof DATA;

const canvas = (name: string) =>
  `<canvas class="iso-layer td-gl" data-canvas="${name}" aria-hidden="true"></canvas>`;

await runAsProgram(import.meta.url, () => {
  const layers = [
    figureSvg({ ...SIZE, label: LABEL, body: baseHalo() + itemsOf(R, "back") }),
    out.layerSvg("lock", SIZE),
    staticLayer(R, "mid", SIZE),
    out.layerSvg("dial", SIZE),
    canvas("back"),
    out.layerSvg("hand", SIZE),
    canvas("front"),
    staticLayer(R, "front", SIZE),
  ];
  const stage = `<div class="iso-stage iso-turn td-stage" tabindex="0" role="slider" aria-label="${HOW_TO}" aria-valuemin="0" aria-valuemax="99" aria-valuenow="0" aria-valuetext="dial at 0">${layers.join("")}</div>`;
  const body = plateHtml({
    fig: "Fig 3D",
    title: TITLE,
    hint: "Drag the dial · arrow keys · B breaks the pod",
    readout: "dial 0 · 0.0°",
    keys: [
      { mark: "raised", label: "The dial and the hand on it: one rigid group" },
      { mark: "lit", label: "The index" },
    ],
    caption: CAPTION,
    body: `<style>${out.css}</style>${styleBlock("dial")}${stage}`,
  });
  const script = turnScript() + glScript() + verifyLine(out) + moduleScript("coupling") + liveScript(DATA);
  publish("turning-dial", { title: TITLE, body, script, width: 680 }, [
    `${out.report.parts} parts`,
    ...layerCounts(out),
    `build ${out.report.seconds.toFixed(1)} s`,
  ]);
});
