// 一张完整的转动图：转台上有摆臂、滑块、会翻跟头的方块、电缆、滚轴和木桶。写出 turntable.html。
// node references/turntable.mjs [--audit [--quick] [--only=order,depth] [--verbose]] [--verify] [--light]
// 抄到工作目录的根下改写时，把 "../" 改成 "./"。
import { realpathSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import * as A from "../kit/audit.mjs";
import * as K from "../kit/iso-kit.mjs";
import * as G from "../kit/lathe.mjs";
import { orbitOrExit } from "../kit/turn-audit.mjs";
import { turning } from "../kit/turn-build.mjs";
import { turnScript } from "../scripts/inline-kit.mjs";

/**
 * Matches whole arguments only, so --only=… needs its own prefix search further down.
 */
const has = (flag) => process.argv.includes(flag);
const size = { width: 480, height: 320 };
const base = { x: -42, y: -42, w: 84, d: 84, r: 4 };
export const P = K.fitProjection([...K.boxCorners(base, -4, 0), [-20, -20, 42]], size.width, size.height);
/**
 * One recorder takes the still items and is also handed to the turning build, so both are audited
 * together.
 */
const R = A.recorder(P);

// 1. 层和组。坐标都是静止时的世界坐标，组的值为 0 就是静止。
export const T = turning(P, { recorder: R });
// The stack runs from back to front. Still items use the same layer names, and the stage below
// repeats this order.
T.layer("works");
T.stack(["back", "works", "front"]);
/**
 * The arm, slider and die name this group as parent, so each adds its own motion to the table's
 * turn.
 */
const group = T.group("table", { turn: {} });
T.group("arm", { parent: group, hinge: { point: [-16, 0, 22], axis: [0, 1, 0], range: [-30, 0] } });
T.group("slider", { parent: group, slide: { direction: [1, 0, 0], travel: 20 } });
T.group("die", { parent: group, free: { origin: [11, 5, 5.5] } });

// 2. 零件。每个都必须是凸的；可以贴着，不能互相嵌入。
const block = (name, [x, y, w, d], h, more) =>
  T.prism({ name, group, plan: { x, y, w, d, r: 0 }, z: 3, h, ...more });
/**
 * A frame from a point on the axis and the axis direction; s0, s1 and the profiles are measured
 * from that point.
 */
const along = (o, a) => ({ o, a });
// Its top is at z 3, the height at which block places parts, so they stand flush on it.
T.round({
  name: "platter",
  group,
  F: along([0, 0, 0], [0, 0, 1]),
  s0: 0,
  s1: 3,
  r: 34,
  details: { ribs: { s0: 0.5, s1: 2.5, count: 60 }, bolts: [{ s: 3, r: 31.5, count: 8 }] },
});
// The top is at 3 + 16 = 19, exactly the arm's underside at 22 - 3, so the two touch without
// interlocking.
block("tower", [-20, -4, 8, 8], 16, { bevel: 0.5 });
block("post", [14, 21, 3, 3], 10);
// The group given here replaces the table group that block fills in, because the extra fields are
// spread last.
block("slider", [-8, 14, 8, 6], 5, { group: "slider", material: "brass" });
// Its centre is 11, 5, 5.5, the origin of the die group, so the somersault turns it about its own
// middle.
block("die", [8.5, 2.5, 5, 5], 5, { group: "die", lit: true });
// The frame's origin is also the hinge point, so the arm swings about its end over the tower.
T.round({
  name: "arm",
  group: "arm",
  F: along([-16, 0, 22], [1, 0, 0]),
  s0: 0,
  s1: 18,
  r: 3,
  ends: ["dome", "dome"],
  material: "copper",
});
// At its widest, radius 4, the barrel reaches down to 7 - 4 = 3 and rests on the platter.
T.lathe({
  name: "barrel",
  group,
  F: along([23, -8, 7], [0, 1, 0]),
  profile: [
    [-5, 3],
    [0, 4],
    [5, 3],
  ],
  // The smooth form of the profile: 4 at s = 0 and 4 - 25 / 25 = 3 at either end. The slope is its
  // derivative, -0.4 at s = 5. Change profile, radius and slope together.
  radius: (s) => 4 - (s * s) / 25,
  slope: (s) => (-2 * s) / 25,
});

// 审查报告 cycles 时，照它说的平面把一个零件切成两半；切口不会画出来。
const rolling = G.unit3([1, 0.2, 0]);
const roller = T.round({
  name: "roller",
  group,
  F: along([-2, -20, 6], rolling),
  s0: -12,
  s1: 12,
  r: 3,
  details: { seams: [-9, 9] },
});
// The plane is square to the roller's axis and passes through its frame origin, so it cuts at s =
// 0 into two halves of length 12.
T.split(roller, { n: rolling, d: G.dot3(rolling, [-2, -20, 6]) });

const diagonal = G.unit3([1, 1, 0]);
/**
 * Runs from -3 to 0 along the diagonal, so the front face lies at the frame's origin, where the
 * cable begins.
 */
const square = [
  [-3, -2],
  [0, -2],
  [0, 2],
  [-3, 2],
];
T.prism({
  name: "plug",
  group,
  F: { o: [-25, 8, 0], a: [0, 0, 1], u: diagonal },
  polygon: square,
  s0: 3,
  s1: 7,
});
block("socket", [-19, 24, 4, 3], 4);
/**
 * Leaves the plug square to its face and ends at the middle of the socket's side, x -19 + 2 and y
 * 24. Height 5 is halfway up both blocks, which span z 3 to 7.
 */
const route = G.fillet(
  [
    [-25, 8, 5],
    [-17, 16, 5],
    [-17, 24, 5],
  ],
  10,
);
T.tube({ name: "cable", group, route, r: 0.8, hue: "red" });

// 3. 不动的东西画一次，放进转动层后面或前面的层。
const still = (name, layer, paths, shape) =>
  R.put({ name, layer, svg: K.solidSvg(paths, { tone: "mid" }), shapes: [R.solid({ ...shape, name })] });
// The base's top is at z 0, flush with the platter's underside. Mast and bollard stand about 45
// from the axis, clear of the platter's radius of 34.
still("stand.base", "back", K.slabOf(base, -4, 4, P), A.slab(base, -4, 4));
still("mast", "back", K.cylinder(-34, -30, 3, 0, 14, P), A.cylinder(-34, -30, 3, 0, 14));
still("bollard", "front", K.cylinder(30, 34, 3, 0, 20, P), A.cylinder(30, 34, 3, 0, 20));

// 4. 运动。reach（0 到 1）带动摆臂和滑块；hop（0 到 1）让方块跳起来翻一个跟头。页面运行的也是这个函数。
export const follow = ({ reach = 0, hop = 0, ...rest }) => {
  // The die turns only while hop goes from 0.2 to 0.8. At 0.2 it is already 20 * 0.2 * 0.8 = 3.2
  // up, so its edges have room; the peak is 5 at 0.5. It lands turned by 90 degrees, where a cube
  // fills the same space.
  const flight = Math.min(1, Math.max(0, (hop - 0.2) / 0.6));
  const die = {
    axis: [0, 1, 0],
    angle: 90 * flight * flight * (3 - 2 * flight),
    t: [0, 0, 20 * hop * (1 - hop)],
  };
  // The factors match the arm's range and the slider's travel. The function's source text is
  // pasted into the page, so it must not use variables of this module.
  return { ...rest, arm: -30 * reach, slider: 20 * reach, die };
};
// poses 要覆盖页面能到达的每个姿态；转动以外的每种运动都要有一段 clip。
const poses = [0, 0.25, 0.5, 0.75, 1].flatMap((share) =>
  Array.from({ length: 36 }, (_, i) => follow({ table: 10 * i, reach: share, hop: share })),
);
/**
 * The poses above drive reach and hop together; each clip moves one of them alone at a fixed table
 * angle.
 */
export const clips = [
  { name: "reach", to: 1, at: (t) => follow({ table: 20, reach: t }) },
  { name: "hop", to: 1, at: (t) => follow({ table: 200, hop: t }) },
];

// 5. 编译，审查。
export const out = T.build({ statics: R.items, poses, verify: has("--verify") });
A.settle(R);
A.auditOrExit(R);
// The slice drops the seven characters of "--only=": order,depth gives two names, and without the
// flag the value is undefined.
orbitOrExit(T, R, P, {
  clips,
  quick: has("--quick"),
  only: process.argv
    .find((word) => word.startsWith("--only="))
    ?.slice(7)
    .split(","),
  log: has("--verbose") ? (line) => console.log(`  … ${line}`) : null,
});

// 6. 页面。舞台的第一个孩子撑出大小，带 iso-layer 的都叠在它上面。
const layer = (name) =>
  R.items
    .filter((item) => item.layer === name)
    .sort((a, b) => a.key - b.key)
    .map(({ svg }) => svg);
const stage = [
  `<style>${out.css}</style><div class="iso-stage iso-turn" tabindex="0" style="touch-action:none;outline:none">`,
  K.figureSvg({ ...size, label: "一个转台，上面有摆臂、滑块和电缆", body: layer("back") }),
  out.layerSvg("works", size),
  `<svg class="iso-svg iso-layer" viewBox="0 0 ${size.width} ${size.height}" aria-hidden="true">${layer("front").join("")}</svg></div>`,
].join("");
/**
 * A drag stores the table angle minus the pointer's angle, so the table doesn't jump when it is
 * gripped.
 */
const script = `${turnScript()}
${out.verify ? `globalThis.__isoVerify = ${JSON.stringify(out.verify)};` : ""}
const stage = document.querySelector(".iso-stage");
const readout = document.querySelector("[data-readout]");
const figure = TURN.mount(stage, ${JSON.stringify(out.data)}, {
  follow: ${follow},
  onFrame: ({ values }) => (readout.textContent = Math.round(values.table) + "°"),
});
let grip = null;
const pointed = (event) => figure.angleAt(event.clientX, event.clientY, 3);
stage.addEventListener("pointerdown", (event) => {
  grip = figure.values.table - pointed(event);
  stage.setPointerCapture(event.pointerId);
});
stage.addEventListener("pointermove", (event) => grip === null || figure.set(grip + pointed(event)));
stage.addEventListener("lostpointercapture", () => (grip = null));
function play(name, from, to) {
  let start;
  requestAnimationFrame(function frame(now) {
    const t = Math.min(1, (now - (start ??= now)) / 700);
    figure.set({ [name]: from + (to - from) * t });
    if (t < 1) requestAnimationFrame(frame);
  });
}
addEventListener("keydown", ({ key }) => {
  const { table, reach = 0 } = figure.values;
  if (key === "ArrowLeft" || key === "ArrowRight") figure.set(table + (key === "ArrowLeft" ? 15 : -15));
  if (key === "Enter") play("reach", reach, reach < 0.5 ? 1 : 0);
  if (key === "h") play("hop", 0, 1);
});`;

// 检查工具会把这个文件当模块载入，那时不写页面。
if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) {
  const body = K.plateHtml({
    fig: "图 1",
    title: "转台",
    hint: "拖动或方向键 · 回车伸出 · H 翻跟头",
    readout: "0°",
    body: stage,
  });
  // Each combination of flags has its own file, for example turntable-verify-light.html.
  const name = `turntable${has("--verify") ? "-verify" : ""}${has("--light") ? "-light" : ""}.html`;
  writeFileSync(name, K.pageHtml({ title: "转台", theme: has("--light") ? "light" : "dark", body, script }));
}
