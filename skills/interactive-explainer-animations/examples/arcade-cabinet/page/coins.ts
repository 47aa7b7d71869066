// The quarters on the tray, on their way and in the cash box, and the switch wire that they roll over.
import { groupSvg, iso, lineSvg, type Point3, pathOf, segment } from "../../../kit/iso-kit";
import { add3 } from "../../../kit/lathe";
import { partOf, show } from "../../shared/dom";
import { isCalm } from "../../shared/loop";
import { coinPose, FLAT, type Pose, pileSpot } from "./coin-path";
import { all, D, drawerOf, parts, svg } from "./figure";

const { P, tray, slot, mech, wire } = D;
/**
 * Damping squared, 81, is far below 4 × 900, so a released wire swings before it rests.
 */
const [STIFFNESS, DAMPING] = [900, 9];

const stacked = all("[data-stack]");
const layers = (["fly", "chute", "fall"] as const).map((name) => ({
  name,
  draw: drawerOf(partOf(`coin-${name}`)),
}));
const [drawPiled, drawWire] = ["pile", "wire"].map((name) => drawerOf(partOf(name)));

export const coins = {
  /** Oldest first. */
  flying: [] as { t: number; from: Point3; landAt: Point3; switched: boolean }[],
  pile: 0,
  stack: tray.count,
};
/** How far the wire's tip is down. */
const tip = { x: 0, v: 0 };

/** Everything on one side of the upright line through the coin's plane at y. */
function clipPath(name: string, y: number, by: number) {
  const [low, high] = [-100, 300].map((z) => iso([slot.x, y, z], P));
  // The sign of by picks the side that stays visible: 400 to the right for the door, −400 to the
  // left for the mech.
  const d = pathOf([low, high, [high[0] + by, high[1]], [low[0] + by, low[1]]], true);
  return `<clipPath id="ac-clip-${name}"><path d="${d}"/></clipPath>`;
}

function showStack() {
  for (const [i, coin] of stacked.entries()) show(coin, i < coins.stack);
}

const drawPile = () =>
  drawPiled(
    Array.from({ length: coins.pile }, (_, i) => parts.coin(pileSpot(i), FLAT, 1.7 * i, { lit: false })).join(
      "",
    ),
  );

export function refill() {
  Object.assign(coins, { pile: 0, stack: tray.count });
  showStack();
  drawPile();
}

export function insertCoin() {
  // An empty tray counts as full again, so there is a coin to take.
  coins.stack = (coins.stack || tray.count) - 1;
  showStack();
  const from: Point3 = [tray.x, tray.y, 1.8 + coins.stack * tray.step];
  // Coins in flight have their spots reserved: with 3 in the pile and 1 on its way, the next one
  // gets spot 4.
  coins.flying.push({ t: 0, from, landAt: pileSpot(coins.pile + coins.flying.length), switched: false });
}

function coinSvg({ centre, axis, spin, clip }: Pose) {
  const coin = parts.coin(centre, axis, spin);
  return clip ? groupSvg(coin, { "clip-path": `url(#ac-clip-${clip})` }) : coin;
}

function wirePush(poses: Pose[]) {
  const [x, y, z] = wire.from;
  // For a coin over the wire, the push is how far its lower rim hangs below the wire's rest
  // height. Straight above, a centre 2 units over the wire gives 2.426 − 2 = 0.426.
  const pushes = poses
    .filter(({ layer, centre }) => layer === "chute" && Math.abs(y - centre[1]) < parts.COIN_R)
    .map(({ centre }) => Math.min(1.2, z - centre[2] + Math.sqrt(parts.COIN_R ** 2 - (y - centre[1]) ** 2)));
  // The coin presses partway along the wire, so the tip moves further in proportion to the length.
  // With no coin the push is 0.
  return (Math.max(0, ...pushes) * wire.length) / (slot.x - x);
}

function wireStep(push: number, dt: number) {
  // Without a coin on it the wire may swing through its rest.
  if (push > 0 && push > tip.x) Object.assign(tip, { x: push, v: 0 });
  else {
    // Four small steps, velocity first, keep the stiff spring from swinging ever wider on a long
    // frame.
    for (let step = 0; step < 4; step++) {
      tip.v += ((-STIFFNESS * tip.x - DAMPING * tip.v) * dt) / 4;
      tip.x += (tip.v * dt) / 4;
    }
  }
  // Snaps a tiny swing to rest, or it would keep the loop running.
  if (Math.abs(tip.x) < 0.001 && Math.abs(tip.v) < 0.01) Object.assign(tip, { x: 0, v: 0 });
  const angle = Math.atan2(tip.x, wire.length);
  const end = add3(wire.from, [wire.length * Math.cos(angle), 0, -wire.length * Math.sin(angle)]);
  drawWire(lineSvg(segment(wire.from, end, P), { tone: tip.x > 0.3 ? "lit" : "hi", free: "end" }));
  return tip.x !== 0;
}

/** Answers whether a coin or the wire still moves. */
export function coinStep(dt: number, onSwitch: () => void) {
  const poses: Pose[] = [];
  coins.flying = coins.flying.filter((coin) => {
    coin.t += isCalm() ? 10 : dt;
    const pose = coinPose(coin);
    // The mech holds the coin, which stays in the list but is not drawn.
    if (!pose) return true;
    // The fall counts as well as the chute, so a coin that jumps past the chute, as with the 10 s
    // step of calm mode, still trips the switch, once.
    if (!coin.switched && pose.layer !== "fly" && pose.centre[1] < wire.from[1]) {
      coin.switched = true;
      onSwitch();
    }
    if (pose.settled) {
      coins.pile++;
      drawPile();
    } else poses.push(pose);
    return !pose.settled;
  });
  for (const { name, draw } of layers)
    draw(
      poses
        .filter(({ layer }) => layer === name)
        .map(coinSvg)
        .join(""),
    );
  // wireStep stands first because || would skip it while a coin is on its way.
  return wireStep(wirePush(poses), dt) || coins.flying.length > 0;
}

svg.insertAdjacentHTML(
  "afterbegin",
  `<defs>${clipPath("door", slot.y, 400)}${clipPath("mech", mech.y0, -400)}</defs>`,
);
refill();
wireStep(0, 0);
