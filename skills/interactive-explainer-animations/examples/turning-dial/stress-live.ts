import { TURN } from "../../kit/turn";
import type { TurnData } from "../../kit/turning/data";
import { find } from "../shared/dom";
import { figureLoop } from "../shared/loop";
import { mix } from "../shared/numbers";
import { follow } from "./stress-coupling";

declare const __DATA__: TurnData;
const DATA = __DATA__;

/** Degrees a second. */
const SPEED = 14;
/** Milliseconds for an update: above the first every other frame is left out, below the second none is. */
const [SLOW, FAST] = [14, 9];

const stage = find(".ts-stage");
let [time, cost] = [0, 0];
let skip = false;

function tick(dt: number) {
  if (!loop.touring) return false;
  time += dt;
  skip = !skip;
  if (cost > SLOW && skip) return false;
  const start = performance.now();
  figure.set({ table: SPEED * time, lift: 1, time });
  cost = mix(cost, performance.now() - start, 0.1);
  if (cost < FAST) skip = false;
  return false;
}

const loop = figureLoop({ stage, tick, margin: "0px" });
const figure = TURN.mount(stage, DATA, { follow, onHold: loop.hold });
