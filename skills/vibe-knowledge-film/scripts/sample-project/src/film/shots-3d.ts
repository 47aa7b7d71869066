// ---- 3-D: the five shots. Each sets everything about what it shows, so no frame depends on another ----
import * as THREE from "three";
import { clamp, eio, eout, gone, lerp, rng, ss, times, win } from "./maths";
import { beatAt, data, rollLands, rollStarts, tossLands } from "./project";
import {
  camera,
  coin,
  coinPivot,
  coinTilt,
  die,
  FACE_UP,
  FIELD_LAYOUT,
  field,
  renderer,
  scene,
  setCamera,
  setOpacity,
  shadow,
  showShadow,
} from "./stage";
import { toss } from "./toss";

const between = (a: number[], b: number[], u: number) => a.map((value, i) => lerp(value, b[i], u));

/**
 * The pivot carries height and yaw, and the tilt inside it carries flip and wobble. The yaw
 * therefore turns the axis of the flip as well.
 */
function showCoin(
  { y, rx, wob = 0 }: { y: number; rx: number; wob?: number },
  yaw: number,
  opacity: number,
  transparent = true,
): void {
  coinPivot.visible = true;
  coinPivot.position.y = y;
  coinPivot.rotation.y = yaw;
  coinTilt.rotation.set(rx, 0, wob);
  setOpacity(coin.material, opacity, transparent);
}

function showField(t: number, opacity: number): void {
  field.visible = true;
  setOpacity(field.material, opacity);
  const pose = new THREE.Object3D();
  for (const [i, { x, z, d, r, res, yaw, hero }] of FIELD_LAYOUT.entries()) {
    // Growth and toss start later with the distance d, so a wave runs outward. At d = 10 a coin
    // starts to grow at 6.4 s and leaves the floor between 7.45 s and 7.7 s, depending on r.
    const grown = 0.82 * ss(5.9 + 0.05 * d, 6.5 + 0.05 * d, t);
    const t0 = 6.75 + 0.07 * d + 0.25 * r;
    // The hero coin stands in the middle; its double waits far below the floor.
    const { y, rx, wob } = hero ? { y: -50, rx: 0, wob: 0 } : toss(t, t0, t0 + 1.05, 1.1, 2, res);
    // Neighbours overlap. At one height their faces would show through each other.
    const lift = 0.05 * ((0.618 * i) % 1);
    pose.position.set(x, y - 0.3 * (1 - grown) + lift, z);
    // The order YXZ puts the yaw outside the flip, as the nested groups do for the single coin.
    pose.rotation.set(rx, yaw, wob, "YXZ");
    // The tiny addend keeps the scale above zero, where the matrix would have no inverse.
    pose.scale.setScalar(grown + 0.0001);
    pose.updateMatrix();
    field.setMatrixAt(i, pose.matrix);
  }
  // Without this flag the new matrices would not reach the graphics card. The depth-only copy of
  // the field shares the same attribute.
  field.instanceMatrix.needsUpdate = true;
}

function opening(t: number): void {
  const hero = toss(t, 1.15, 4.319, 1.5, 4, 1);
  const [pull, descent] = [eio((t - 5.6) / 4.2), eio((t - 16.4) / 1.6)];
  // The camera pulls up to show the field, then comes down to the place, target and offset with
  // which tenTosses begins, so the cut at 18.4 s does not jump.
  const place = between(between([0, 2.6, 5.6], [0, 12.5, 14.5], pull), [0, 3, 8.2], descent);
  setCamera(place, [0, lerp(lerp(0.35 + 0.55 * hero.y, 0.4, pull), 0.55, descent), 0], 520 * descent);
  const heroA = clamp(gone(10.4, 11.8, t) + ss(15.6, 16.8, t));
  if (heroA > 0.02) {
    showCoin(hero, 0.35 + 0.03 * t, heroA, heroA < 1);
    // A higher coin has a wider, fainter shadow: at a height of 1.5 the scale is 1.375 and the
    // opacity 0.36.
    showShadow(0, 1 + 0.25 * hero.y, (0.9 / (1 + hero.y)) * heroA);
  }
  const fieldA = ss(6, 6.6, t) * (1 - 0.78 * ss(10.4, 12.2, t)) * gone(15.4, 16.6, t);
  if (fieldA > 0) showField(t, fieldA);
}

function tenTosses(t: number): void {
  // The count of later beats already passed is the index of the current toss, from 0 to 9. At 0
  // there is no earlier result, and toss falls back to heads, the face on which the opening lands.
  const k = times(9, (i) => beatAt(i + 1)).filter((beat) => t >= beat).length;
  const pose = toss(t, beatAt(k) + 0.02, tossLands(k), 0.95, 2, data.seq10[k], data.seq10[k - 1]);
  showCoin(pose, 0.35, gone(29.9, 31.2, t));
  showShadow(0, 1 + 0.3 * pose.y, 0.9 / (1 + pose.y));
  const away = eio((t - 29.9) / 1.4);
  setCamera([0, 3 + 0.8 * away, 8.2 + 3 * away], [0, 0.55, 0], 520 + 200 * away);
}

function turningCoin(t: number): void {
  showCoin(
    { y: 1.1 + 0.08 * Math.sin(2 * t), rx: Math.PI / 2 - 0.25 },
    (t - 46.8) * 1.9,
    win(t, 46.8, 51.9, 0.8, 0.9),
  );
  setCamera([0, 2.2, 10], [0, 1, 0], 520);
}

function sixRolls(t: number): void {
  const k = times(5, (i) => rollStarts(i + 1)).filter((start) => t >= start).length;
  // Seeding by the roll's index gives the same axis, yaw and spin on every frame of a roll, with
  // nothing stored. The order of the draws matters: another call in between would change the
  // motion.
  const chance = rng(500 + k);
  const axis = new THREE.Vector3().fromArray(times(3, () => chance() - 0.5)).normalize();
  const [yaw, spin] = [1.2 * chance() - 0.6, 6 + 4 * chance()];
  const u = clamp((t - rollStarts(k)) / (rollLands(k) - rollStarts(k)));
  // The big arc ends at u = 0.8 and leaves small bounces of at most 0.05. At u = 0.4 the hop is
  // about 0.98.
  const hop =
    u < 1 ? 1.6 * Math.sin(Math.PI * Math.min(1, 1.25 * u)) * (1 - u) + 0.05 * Math.abs(Math.sin(9 * u)) : 0;
  const x = t < rollStarts(k) ? 0 : lerp(-1.4, 0, eout(u));
  die.visible = true;
  die.position.set(x, 0.5 + hop, 0);
  // The rightmost turn acts first: it brings the rolled face to the top. The spin on top of it
  // shrinks to nothing at u = 1, and the yaw about the vertical leaves the top face alone, so the
  // die ends on the value in the data.
  die.quaternion
    .setFromAxisAngle(new THREE.Vector3(0, 1, 0), yaw)
    .multiply(new THREE.Quaternion().setFromAxisAngle(axis, (1 - eout(u)) * spin))
    .multiply(FACE_UP[data.dice_first[k] - 1]);
  const a = win(t, 101.2, 111, 0.5, 0.8);
  setOpacity(die.material, a);
  showShadow(x, 0.75 + 0.2 * hop, 0.7 * a);
  setCamera([0, 4.2, 8.6], [0, 0.4, 0], 560);
}

function finalToss(t: number): void {
  const [a, s] = [ss(119.2, 119.9, t), t - 121.62];
  // The flip stays within 0.1 of a quarter turn, so the coin sways on its edge and neither face
  // comes up.
  const onEdge = {
    y: 0.98 + 0.03 * Math.sin(3 * s),
    rx: Math.PI / 2 - 0.1 * Math.sin(1.3 * s),
    wob: 0.06 * Math.sin(2.1 * s),
  };
  if (t < 121.7) showCoin({ ...toss(t, 119.75, 121.62, 2, 3, 1), wob: 0 }, 0.35, a, a < 1);
  else showCoin(onEdge, 0.35 + 7.5 * s, a, a < 1);
  showShadow(0, 1.1, 0.7 * a);
  const [push, back] = [eio((t - 121.6) / 4), eio((t - 125) / 1.8)];
  setCamera(
    between(between([0, 3.2, 8.6], [0, 2.4, 7.4], push), [0, 2.6, 11.5], back),
    [0, lerp(0.6, 1, push), 0],
    0,
    -120 * back,
  );
}

/**
 * Between the shots there are stretches, such as 31.6 s to 46.6 s, for which this returns
 * undefined.
 */
function shotAt(t: number) {
  if (t < 18.4) return opening;
  if (t < 31.6) return tenTosses;
  if (t > 46.6 && t < 52.2) return turningCoin;
  if (t > 101 && t < 111.4) return sixRolls;
  return t > 119 ? finalToss : undefined;
}

export function render3D(t: number): void {
  // Everything is hidden first and a shot turns on what it needs; otherwise objects of an earlier
  // frame would linger.
  for (const object of [coinPivot, field, die, shadow]) object.visible = false;
  const shot = shotAt(t);
  shot?.(t);
  // The renderer preserves its drawing buffer, so with no shot the canvas must be cleared, or the
  // last picture would stay.
  if (shot) renderer.render(scene, camera);
  else renderer.clear();
}
