// ---- 3-D: the objects, made once. The floor is y = 0, and the camera looks from +z ----
import * as THREE from "three";
import { RoundedBoxGeometry } from "three/addons/geometries/RoundedBoxGeometry.js";
import { canvasOf } from "./layers";
import { rng, times } from "./maths";
import { PH, PW } from "./project";
import { dieFace, environmentTexture, faceCanvas, reedingTexture, shadowTexture } from "./textures";

export const renderer = new THREE.WebGLRenderer({
  canvas: canvasOf("gl"),
  antialias: true,
  alpha: true,
  preserveDrawingBuffer: true,
});
renderer.setPixelRatio(1);
renderer.setSize(PW, PH, false);
renderer.setClearColor(0x000000, 0);
renderer.toneMapping = THREE.ACESFilmicToneMapping;
renderer.toneMappingExposure = 1.3;

export const scene = new THREE.Scene();
export const camera = new THREE.PerspectiveCamera(28, 1920 / 1080, 0.1, 200);
scene.environment = new THREE.PMREMGenerator(renderer).fromEquirectangular(environmentTexture()).texture;

function addLight(light: THREE.Light, x = 0, y = 0, z = 0) {
  light.position.set(x, y, z);
  scene.add(light);
}
addLight(new THREE.AmbientLight(0xfff0dd, 0.25));
addLight(new THREE.PointLight(0xffe6c0, 30, 0, 2), 0, 5, 8);
addLight(new THREE.DirectionalLight(0xffe2b0, 2.6), -3, 6, 4);
addLight(new THREE.DirectionalLight(0xffc880, 1.4), 4, 3, -5);

// The intensity counts only for a material's own map, not for the scene's.
const METAL = { metalness: 1, roughness: 0.3, envMap: scene.environment, envMapIntensity: 1.6 };

function coinFace(glyph: string) {
  // A picture lies sideways on a cylinder's cap. Turned so, both faces are upright on a coin that spins on its edge.
  const rotation = Math.PI / 2;
  const [map, bumpMap] = [false, true].map((bump) =>
    Object.assign(faceCanvas(glyph, bump), { anisotropy: 8, rotation, center: new THREE.Vector2(0.5, 0.5) }),
  );
  return new THREE.MeshStandardMaterial({ ...METAL, map, bumpMap, bumpScale: 2.2 });
}

export const coin = new THREE.Mesh(new THREE.CylinderGeometry(1, 1, 0.12, 128, 1), [
  new THREE.MeshStandardMaterial({ ...METAL, color: 0xc9a257, bumpMap: reedingTexture(), bumpScale: 1.2 }),
  coinFace("正"),
  coinFace("反"),
]);
export const coinTilt = new THREE.Group().add(coin);
export const coinPivot = new THREE.Group().add(coinTilt);

export const shadow = new THREE.Mesh(
  new THREE.PlaneGeometry(3, 3),
  new THREE.MeshBasicMaterial({ map: shadowTexture(), transparent: true, depthWrite: false }),
);
shadow.rotation.x = -Math.PI / 2;

const fieldChance = rng(2026);
export const FIELD_LAYOUT = times(17 * 11, (n) => {
  const [x, z] = [(Math.floor(n / 11) - 8) * 1.15, ((n % 11) - 5) * 1.15];
  const d = Math.hypot(x, z);
  return {
    x,
    z,
    d,
    hero: d === 0,
    r: fieldChance(),
    res: Number(fieldChance() < 0.5),
    yaw: fieldChance() * 6.28,
  };
});
const fieldOf = (materials: THREE.Material[]) => {
  const coins = new THREE.InstancedMesh(coin.geometry, materials, FIELD_LAYOUT.length);
  // Its bounds would be those of whichever frame came first.
  return Object.assign(coins, {
    frustumCulled: false,
    boundingSphere: new THREE.Sphere(new THREE.Vector3(), 13),
  });
};
export const field = fieldOf(coin.material.map((material) => material.clone()));
// Drawn first, and only into the depth buffer: no coin of a faded field shows what lies under it.
const fieldDepth = fieldOf(
  coin.material.map((material) => Object.assign(material.clone(), { colorWrite: false })),
);
fieldDepth.instanceMatrix = field.instanceMatrix;
field.add(fieldDepth);

export const die = new THREE.Mesh(new RoundedBoxGeometry(1, 1, 1, 5, 0.12), [3, 4, 1, 6, 2, 5].map(dieFace));

/** The turn that brings each face, from 1 to 6, to the top: in quarter turns about x and z. */
export const FACE_UP = [
  [0, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
  [1, 0],
  [2, 0],
].map(([x, z]) =>
  new THREE.Quaternion().setFromEuler(new THREE.Euler((x * Math.PI) / 2, 0, (z * Math.PI) / 2)),
);

scene.add(coinPivot, shadow, field, die);

/** The offsets move the picture left and up, in pixels of the frame. */
export function setCamera(position: number[], target: number[], offsetX = 0, offsetY = 0): void {
  camera.position.fromArray(position);
  camera.lookAt(new THREE.Vector3().fromArray(target));
  camera.setViewOffset(1920, 1080, offsetX, offsetY, 1920, 1080);
}

export function setOpacity(materials: THREE.Material[], opacity: number, transparent = true): void {
  for (const material of materials) {
    // Otherwise the material would go on as an earlier frame left it.
    if (material.transparent !== transparent) material.needsUpdate = true;
    Object.assign(material, { opacity, transparent });
  }
}

export function showShadow(x: number, scale: number, opacity: number): void {
  shadow.visible = true;
  shadow.position.set(x, 0.001, 0);
  shadow.scale.setScalar(scale);
  shadow.material.opacity = opacity;
}
