// 一张完整的小图：点一下就拆开的泵。node references/figure.mjs [--audit] [--light]，写出 pump.html。
// 抄到工作目录的根下改写时，把 "../kit/" 改成 "./kit/"。
import { writeFileSync } from "node:fs";
import * as A from "../kit/audit.mjs";
import * as K from "../kit/iso-kit.mjs";
import * as G from "../kit/lathe.mjs";
import * as T from "../kit/tube.mjs";

// 1. 描述：模型单位，z 朝上。
const base = { x: 0, y: 0, w: 90, d: 60, r: 4 };
/**
 * The lid's axis at 23, 35 is the centre of this plan: 8 + 15 and 20 + 15. Move one and the other
 * must follow.
 */
const housing = { x: 8, y: 20, w: 30, d: 30, r: 3 };
const inlet = { x: 50, y: 44, w: 8, d: 10, r: 0 };
const outlet = { x: 77, y: 6, w: 10, d: 8, r: 0 };
/**
 * Pairs of distance along the axis and radius. The frame starts at z 4, so the wall runs straight
 * to z 18 and narrows to radius 4 at z 24.
 */
const tank = [
  [0, 9],
  [14, 9],
  [20, 4],
];
/**
 * The lid rests on the housing at z 20. Fully apart, the housing's top is at 34 and the lid's
 * underside at 50, which opens a gap of 16. The piece names are those in the recorder's order.
 */
const lid = { piece: "lid", move: [0, 0, 30] };
const body = { piece: "body", move: [0, 0, 14] };

// 2. 取景：拆开后的位置也要框进去。
const [width, height] = [600, 420];
const P = K.fitProjection([...K.boxCorners(base, 0, 4), ...K.boxCorners(housing, 4, 50)], width, height);

// 3. 画，4. 记录：每画一件东西，就记下代表它的形状。先后随意。
const R = A.recorder(P, { order: ["lid", "body"] });
/**
 * Drawing and audit shape are recorded under one name. Without a motion the spread adds nothing,
 * and the part stays where it is.
 */
const part = (name, svg, shape, motion) =>
  R.put({ name, svg, shapes: [R.solid({ ...shape, name })], ...motion });
/**
 * The same plan, z and height go to the drawing and to the audit, so the audit judges what is
 * drawn.
 */
const slab = (name, plan, z, h, motion) =>
  part(name, K.solidSvg(K.slabOf(plan, z, h, P, 8, 0.6)), A.slab(plan, z, h), motion);

/**
 * Uses the lid's centre, radius and z range from 20 to 24. It is joined to the lid's SVG, so it
 * shares the lid's key and moves with it.
 */
const knurl = K.lineSvg(K.knurl(23, 35, 10, 20, 24, 48, P), { free: true });
part(
  "lid",
  K.solidSvg(K.cylinder(23, 35, 10, 20, 4, P, 48), { lit: true }) + knurl,
  A.cylinder(23, 35, 10, 20, 4),
  lid,
);

/**
 * Runs from the middle of the inlet's side (x 50 + 8, y 44 + 5) to the middle of the outlet's (x
 * 77 + 5, y 6 + 8). Both blocks span z 4 to 12, hence z 8. Changing a block means changing these
 * ends.
 */
const cable = G.fillet(
  [
    [58, 49, 8],
    [82, 49, 8],
    [82, 14, 8],
  ],
  10,
);
R.route("cable", cable, 1.4);
// Each piece becomes an item of its own, so the cable can pass behind one part and in front of
// another. The chunk number keeps its place along the route.
T.tubePieces(cable, 1.4, P, { rings: { pitch: 2 } }).forEach((piece, chunk) => {
  const shapes = [A.tube(piece.points, piece.radii)];
  R.put({ name: R.nameFor("cable"), svg: T.tubeSvg(piece), at: piece.mid, shapes, route: "cable", chunk });
});

const F = G.frameAlong([60, 20, 4], [0, 0, 1]);
part("tank", K.solidSvg(G.solidOf(tank, F, P)) + K.lineSvg(G.arcOf(F, 7, 9, P)), A.solid(F, tank));
slab("housing", housing, 4, 16, body);
slab("inlet", inlet, 4, 8);
slab("outlet", outlet, 4, 8);
slab("stand.base", base, 0, 4); // 名字以 "stand." 开头的立在地上

// 5. 排序，6. 审查。
A.settle(R);
// Has to stay ahead of the file write: if the audit ends the process, no page is written.
A.auditOrExit(R);

// 7. 写页面：按 key 从小到大画。移动的零件，key 随它走过的份额变化。
const groups = [...R.items]
  .sort((a, b) => a.key - b.key)
  .map(({ name, svg, key, move, ride }) =>
    K.groupSvg(svg, {
      "data-name": name,
      "data-key": key,
      "data-lift": K.depthOf(move, P),
      "data-move": K.axisVector(P, move).join(),
      "data-ride": ride,
    }),
  );
// 零件按 order 一件接一件出发，弹簧和审查用的一样：画面经过的姿态，审查都看过。
const script = `
const svg = document.querySelector(".iso-svg");
const springs = ${JSON.stringify(R.order)}.map((ride) => ({ ride, share: 0, speed: 0, goal: 0, wait: 0 }));
let goal = 0, last = null, moving = false;
const shareOf = ({ dataset }) => springs.find(({ ride }) => ride === dataset.ride)?.share ?? 0;
const keyOf = (group) => Number(group.dataset.key) + group.dataset.lift * shareOf(group);
function frame(now) {
  const dt = last === null ? 1 / 60 : Math.min((now - last) / 1000, 1 / 30);
  last = now;
  for (const spring of springs) {
    spring.wait -= dt;
    if (spring.wait <= 0) spring.goal = goal;
    for (let step = 0; step < 4; step++) {
      spring.speed += ((spring.goal - spring.share) * 64 - spring.speed * 14.2) * dt / 4;
      spring.share += spring.speed * dt / 4;
    }
  }
  moving = springs.some(({ share, speed }) => Math.abs(goal - share) > 0.001 || Math.abs(speed) > 0.001);
  if (!moving) for (const spring of springs) Object.assign(spring, { share: goal, speed: 0 });
  const sorted = [...svg.children].sort((a, b) => keyOf(a) - keyOf(b));
  for (const group of sorted) {
    const by = group.dataset.move.split(",").map((way) => way * shareOf(group));
    group.setAttribute("transform", "translate(" + by + ")");
  }
  // 顺序变了才重排：在按下和松开之间被移动的元素收不到点击。
  if (sorted.some((group, at) => group !== svg.children[at])) svg.append(...sorted);
  if (moving) return requestAnimationFrame(frame);
  last = null;
  document.querySelector("[data-readout]").textContent = goal ? "已拆开" : "已装好";
}
function toggle() {
  goal = 1 - goal;
  let wait = 0;
  for (const spring of goal ? springs : [...springs].reverse())
    spring.wait = spring.goal === goal ? 0 : 0.035 * wait++;
  if (!moving) requestAnimationFrame(frame);
  moving = true;
}
svg.addEventListener("click", toggle);
addEventListener("keydown", ({ key }) => key === "Enter" && toggle());`;
/**
 * The first readout is the text the script writes when its goal is 0, so the page starts in
 * agreement with its state.
 */
const plate = K.plateHtml({
  fig: "图 1",
  title: "泵",
  hint: "点击或回车拆开",
  readout: "已装好",
  keys: [
    { mark: "lit", label: "盖" },
    { mark: "raised", label: "泵体和储罐" },
  ],
  body: K.figureSvg({ width, height, label: "底板上的泵、储罐和一根电缆", body: groups }),
});
const theme = process.argv.includes("--light") ? "light" : "dark";
// The path is relative to the working directory, and an existing pump.html is overwritten.
writeFileSync("pump.html", K.pageHtml({ title: "泵", theme, body: plate, script }));
