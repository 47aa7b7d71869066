// What the page is told about the figure.
import { glCamera } from "../../kit/gl";
import { BEAT, causticOf, magnificationOf, RANGE, REACH, SLOPE } from "./model";
import {
  BALL,
  BAR,
  BAR_Z,
  BASE,
  BASE_ROUND,
  BEACH,
  BEAM,
  BEAM_Z,
  BOX,
  BOX_TOP,
  CLAMP,
  H,
  INSIDE,
  KNOB,
  LAMP,
  LAMP_R,
  LEG,
  METER,
  MOTOR,
  OUTSIDE,
  P,
  PAPER,
  PAPER_ROUND,
  POST,
  W,
  XS,
  Z,
} from "./sizes";

const middle = ([low, high]: number[]) => (low + high) / 2;

export const DATA = {
  W,
  H,
  P,
  camera: glCamera(P),
  range: RANGE,
  start: { frequency: 16, spacing: 50 },
  optics: {
    magnification: magnificationOf(LAMP[2], Z.paper, Z.water),
    caustic: causticOf(LAMP[2], Z.paper, Z.water, Z.floor, Z.bed),
  },
  beat: BEAT,
  slope: SLOPE,
  /** Seconds between two slots of the wave history. */
  histDt: 0.05,
  phase: 0.9,
  pattern: { xs: XS, inside: INSIDE, lamp: LAMP, zWater: Z.water, zPaper: Z.paper },
  reach: REACH,
  xs: XS,
  inside: INSIDE,
  outside: OUTSIDE,
  paper: PAPER,
  base: BASE,
  round: [PAPER_ROUND, BASE_ROUND],
  z: [Z.paper, Z.rail, Z.water, Z.bed],
  top: Z.top,
  bed: Z.bed,
  floor: Z.floor,
  rim: Z.rim,
  lamp: LAMP,
  lampR: LAMP_R,
  /** What the lamp's size blurs on the paper, at the water's scale. */
  blur: (0.5 * LAMP_R * (Z.water - Z.paper)) / (LAMP[2] - Z.paper),
  /** The growth of the light cone for each millimetre of drop. */
  spread: 0.94,
  /** The beach's middle height and inset, and the share of light that passes it. */
  foam: [middle([Z.floor, Z.water]), BEACH / 2, 0.12],
  beach: BEACH,
  legs: [LEG.x, LEG.y, LEG.r, Z.rail],
  post: [POST.x, POST.y, POST.r, POST.top],
  bar: [BAR[0] - CLAMP, BAR[1], BAR[2] + CLAMP, BAR[3]],
  beam: BEAM,
  motor: [MOTOR.from - 1.6, -MOTOR.r, MOTOR.face, MOTOR.r],
  high: [middle(BAR_Z), middle(BEAM_Z), MOTOR.z],
  box: BOX,
  boxTop: BOX_TOP,
  near: INSIDE.slice(2),
  /** A little outside the circle that a dipper's ball wets. */
  contact: Math.sqrt(BALL.r ** 2 - BALL.over ** 2) + 0.35,
  eccentric: [MOTOR.face, MOTOR.z],
  knob: KNOB,
  meter: METER,
};

export type Data = typeof DATA;
