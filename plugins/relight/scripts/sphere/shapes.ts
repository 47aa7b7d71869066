/*
 * Builds the parts of the sphere view: the wire sphere, the lamps and the picture's surface. Beam
 * and handle geometries are made once and shared, while each lamp has its own materials, so that
 * colour and strength can differ. Beams are modelled along +Y and show turns them to the light's
 * direction, so moving a light needs no new geometry.
 */
import {
  BufferGeometry,
  Color,
  CylinderGeometry,
  DoubleSide,
  EdgesGeometry,
  Group,
  LineBasicMaterial,
  LineLoop,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  PlaneGeometry,
  ShaderMaterial,
  Shape,
  ShapeGeometry,
  Vector3,
} from "three";
import { clamp } from "../../../../common/values";
import { directionOf, type Light, previewColor } from "../lights";

/** The sphere's radius. */
export const R = 100;
export const UP = new Vector3(0, 1, 0);
const BEAM = 0.85 * R;
const PHOTO_SIDE = 56;

export function createWireframe(): Group {
  // 96 steps of 3.75° make the full circle; LineLoop closes it.
  const points = Array.from({ length: 96 }, (_, step) =>
    new Vector3(R, 0, 0).applyAxisAngle(UP, (step * Math.PI) / 48),
  );
  const circle = new BufferGeometry().setFromPoints(points);
  const ring = (opacity: number) =>
    new LineLoop(circle, new LineBasicMaterial({ color: 0x8b8d9c, transparent: true, opacity }));
  // Turns are about the circle's own axes, so the last takes effect first: the circle is set
  // upright, then turned about Y in steps of 30°.
  const meridians = [0, 1, 2, 3, 4, 5].map((k) =>
    ring(0.35)
      .rotateY((k * Math.PI) / 6)
      .rotateX(Math.PI / 2),
  );
  // Circles of latitude at 30° and 60° on both sides: at 30° the height is 50 and the scale 0.87,
  // which keeps the points on the sphere.
  const parallels = [1, -1, 2, -2].map((k) => {
    const line = ring(0.35).translateY(R * Math.sin((k * Math.PI) / 6));
    line.scale.setScalar(Math.cos((k * Math.PI) / 6));
    return line;
  });
  return new Group().add(...meridians, ...parallels, ring(0.45));
}

/** Narrow at the light, which stands at +Y; the radii are shares of its length. */
const cone = (radiusInner: number, radiusOuter: number) =>
  new CylinderGeometry(radiusOuter * BEAM, radiusInner * BEAM, BEAM, 12, 1, true).translate(
    0,
    R - BEAM / 2,
    0,
  );
const CONES = {
  spotlight: cone(0.12, 0.018),
  rectAreaLight: cone(0.22, 0.033),
  directionalLight: cone(0.6, 0.09),
};
const HANDLE = new PlaneGeometry(16, 11);
const HANDLE_EDGES = new EdgesGeometry(HANDLE);

/** A light as it is drawn: a beam that fades towards the picture, and the handle by which it is dragged. */
export function createLamp() {
  // The material holds this object, so show can alter the values in place.
  const uniforms = { color: { value: new Color() }, opacity: { value: 0 } };
  const glow = new ShaderMaterial({
    uniforms,
    transparent: true,
    depthWrite: false,
    side: DoubleSide,
    vertexShader:
      "varying float near; void main() { near = uv.y; gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.); }",
    fragmentShader:
      "uniform vec3 color; uniform float opacity; varying float near; void main() { gl_FragColor = linearToOutputTexel(vec4(color, opacity * near)); }",
  });
  const beam = new Mesh(CONES.spotlight, glow);
  const outline = new LineSegments(HANDLE_EDGES, new LineBasicMaterial());
  const handle = new Mesh(
    HANDLE,
    new MeshBasicMaterial({ color: 0xf4f4f7, transparent: true, opacity: 0.95 }),
  ).add(outline);
  // A little in front, so that the outline doesn't flicker in the handle's own plane.
  outline.position.z = 0.1;

  return {
    beam,
    handle,
    show(light: Light, isActive: boolean) {
      const direction = new Vector3(...directionOf(light));
      beam.geometry = CONES[light.type];
      beam.quaternion.setFromUnitVectors(UP, direction);
      handle.position.copy(direction).multiplyScalar(R);
      uniforms.color.value.set(previewColor(light));
      // Intensity 10 gives 0.1, 55 gives 0.35 and 100 gives 0.6, so the weakest beam still has
      // some opacity.
      uniforms.opacity.value = 0.1 + 0.5 * clamp((light.intensity - 10) / 90, 0, 1);
      outline.material.color.set(isActive ? 0x14c79e : 0x70727e);
    },
  };
}

/** A rounded rectangle of the picture's shape, which the picture fills exactly. */
export function photoGeometry(aspect: number): ShapeGeometry {
  // The longer side is 56: an aspect of 2 gives half sides of 28 and 14.
  const [x, y] = [Math.min(1, aspect), Math.min(1, 1 / aspect)].map((share) => (share * PHOTO_SIDE) / 2);
  // A corner can't be larger than a half side, or the outline would cross itself.
  const r = Math.min(8, x, y);
  const outline = new Shape()
    .moveTo(r - x, -y)
    .lineTo(x - r, -y)
    .quadraticCurveTo(x, -y, x, r - y)
    .lineTo(x, y - r)
    .quadraticCurveTo(x, y, x - r, y)
    .lineTo(r - x, y)
    .quadraticCurveTo(-x, y, -x, y - r)
    .lineTo(-x, r - y)
    .quadraticCurveTo(-x, -y, r - x, -y);
  const geometry = new ShapeGeometry(outline);
  const { position, uv } = geometry.attributes;
  // ShapeGeometry puts plain positions in uv; these are brought to 0 to 1, so -x reads the
  // picture's left edge and x its right.
  for (let at = 0; at < uv.count; at += 1)
    uv.setXY(at, (position.getX(at) / x + 1) / 2, (position.getY(at) / y + 1) / 2);
  return geometry;
}
