import { html, type Markup } from "../../../html";
import { cameraModel, type Vector } from "./camera-model";

/** A wire ball around the subject, on which a camera or a light is placed by two angles. */

/** The side of the drawing; a marker on the ball's edge needs some room. */
export const SIZE = 200;
const CENTER = 100;
export const RADIUS = 88;
const MERIDIANS = 6;
/** Degrees; the equator is drawn apart. */
const PARALLELS = [-60, -30, 30, 60];
const STEPS = 48;
const RAD = Math.PI / 180;
const CAMERA = 40;

/** A point of the unit ball as it is drawn once the ball is turned; a positive depth is in front. */
export function ballPoint({ x, y, z }: Vector, yaw: number, pitch: number): Vector {
  const turnedX = x * Math.cos(yaw) + z * Math.sin(yaw);
  const turnedZ = z * Math.cos(yaw) - x * Math.sin(yaw);
  return {
    x: CENTER + RADIUS * turnedX,
    y: CENTER - RADIUS * (y * Math.cos(pitch) - turnedZ * Math.sin(pitch)),
    z: y * Math.sin(pitch) + turnedZ * Math.cos(pitch),
  };
}

/** Where the camera or the light is drawn; the ball's own turn does not move it. */
export const markerPlace = (h: number, v: number): Vector =>
  ballPoint(
    {
      x: Math.cos(v * RAD) * Math.sin(h * RAD),
      y: Math.sin(v * RAD),
      z: Math.cos(v * RAD) * Math.cos(h * RAD),
    },
    0,
    0,
  );

/** Path data of closed curves, cut where they pass from the front to the back. */
function curves(list: ((angle: number) => Vector)[], yaw: number, pitch: number) {
  const paths = { back: "", front: "" };
  for (const curve of list) {
    let last: keyof typeof paths | undefined;
    for (let step = 0; step <= STEPS; step += 1) {
      const { x, y, z } = ballPoint(curve((step / STEPS) * 2 * Math.PI), yaw, pitch);
      const side = z >= 0 ? "front" : "back";
      const place = `${x.toFixed(1)} ${y.toFixed(1)}`;
      // The piece between two samples on either side belongs to the first.
      if (last && side !== last) paths[last] += `L${place}`;
      paths[side] += `${side === last ? "L" : "M"}${place}`;
      last = side;
    }
  }
  return paths;
}

const parallel = (latitude: number) => (angle: number) => ({
  x: Math.cos(latitude * RAD) * Math.sin(angle),
  y: Math.sin(latitude * RAD),
  z: Math.cos(latitude * RAD) * Math.cos(angle),
});
const meridian = (longitude: number) => (angle: number) => ({
  x: Math.cos(angle) * Math.sin(longitude),
  y: Math.sin(angle),
  z: Math.cos(angle) * Math.cos(longitude),
});

function grid(yaw: number, pitch: number): Markup {
  const meridians = Array.from({ length: MERIDIANS }, (_, index) => meridian((index * Math.PI) / MERIDIANS));
  const lines = curves([...meridians, ...PARALLELS.map(parallel)], yaw, pitch);
  const equator = curves([parallel(0)], yaw, pitch);
  const path = (data: string, opacity: number, width: number) =>
    html`<path d="${data}" fill="none" stroke="currentColor" stroke-opacity="${opacity}" stroke-width="${width}"/>`;
  return html`<g data-key="grid"><circle class="ball-ground" cx="${CENTER}" cy="${CENTER}" r="${RADIUS}" stroke="currentColor" stroke-opacity="0.22" stroke-width="0.8"/>${path(lines.back, 0.08, 0.7)}${path(lines.front, 0.14, 0.7)}${path(equator.back, 0.14, 0.8)}${path(equator.front, 0.22, 0.8)}</g>`;
}

export interface BallState {
  /** Degrees to the right of the picture, and above the subject. */
  h: number;
  v: number;
  /** The turn of the ball itself, in radians. */
  ballYaw: number;
  ballPitch: number;
}

const ball = ({ h, v }: BallState, what: string, label: string, content: Markup) =>
  html`<svg class="ball" data-ball="${what}" viewBox="0 0 ${SIZE} ${SIZE}" width="${SIZE}" height="${SIZE}" role="group" aria-label="${label}，水平 ${Math.round(h)}°，垂直 ${Math.round(v)}°">${content}</svg>`;

/** The side of the photo in the ball: the closer the camera, the larger. */
export const photoSize = (zoom: unknown) => 44 + 2.4 * Math.min(10, Math.max(0, Number(zoom) || 0));

/** The ball with the subject's picture in its middle and the camera where it stands. */
export function cameraBall(state: BallState & { zoom: number }, picture: string): Markup {
  const { h, v, zoom, ballYaw, ballPitch } = state;
  const place = markerPlace(h, v);
  const size = photoSize(zoom);
  const corner = CENTER - size / 2;
  const reach = size / 2 + 8;
  const isNear = Math.abs(place.x - CENTER) < reach && Math.abs(place.y - CENTER) < reach;
  const isBehind = place.z < 0;
  const marker = html`<g data-key="marker" class="ball-marker" data-ball-marker transform="translate(${(place.x - CAMERA / 2).toFixed(1)} ${(place.y - CAMERA / 2).toFixed(1)})" opacity="${isBehind && isNear ? 0.46 : 1}" tabindex="0" role="button" aria-label="拖动相机调整角度"><circle cx="${CAMERA / 2}" cy="${CAMERA / 2}" r="16" fill="transparent"/>${cameraModel(h, v)}</g>`;
  // A camera behind the photo is drawn before it only where it can still be seen. The marker itself never changes its
  // place among the layers: it may hold the keyboard.
  const isUnder = isBehind && !isNear;
  const hidden = (is: boolean) => (is ? html` display="none"` : "");
  const photo = (key: string, isHidden: boolean) =>
    html`<image data-key="${key}" href="${picture}" x="${corner}" y="${corner}" width="${size}" height="${size}" preserveAspectRatio="xMidYMid slice"${hidden(isHidden)}/>`;
  const line = html`<path data-key="line" d="M${CENTER} ${CENTER}L${place.x.toFixed(1)} ${place.y.toFixed(1)}" stroke="currentColor" stroke-opacity="0.35" stroke-width="1.2"${hidden(isBehind)}/>`;
  const layers = [photo("photo", isUnder), line, marker, photo("photo-over", !isUnder)];
  return ball(state, "camera", "相机位置", html`${grid(ballYaw, ballPitch)}${layers}`);
}

/** The ball with a light and the cone that it throws on the subject. */
export function lightBall(state: BallState & { intensity: number }, color: string): Markup {
  const { h, v, intensity, ballYaw, ballPitch } = state;
  const place = markerPlace(h, v);
  const [x, y] = [place.x.toFixed(1), place.y.toFixed(1)];
  const strength = Math.min(0.42, 0.08 + intensity / 220).toFixed(2);
  const content = html`${grid(ballYaw, ballPitch)}<path d="M${x} ${y}L${CENTER - 17} ${CENTER + 10}L${CENTER + 17} ${CENTER + 10}Z" fill="${color}" fill-opacity="${strength}" stroke="currentColor" stroke-opacity="0.18" stroke-width="0.6"/><path d="M${x} ${y}L${CENTER} ${CENTER}" stroke="currentColor" stroke-opacity="0.22" stroke-width="0.6" stroke-dasharray="2 3"/><g class="ball-marker" data-ball-marker transform="translate(${x} ${y})" tabindex="0" role="button" aria-label="拖动灯光调整方向"><circle r="16" fill="transparent"/><circle r="10.5" fill="none" stroke="${color}" stroke-opacity="0.7"/><circle r="6" fill="${color}" stroke="currentColor" stroke-opacity="0.55" stroke-width="1.1"/></g>`;
  return ball(state, "light", "灯光位置", content);
}
