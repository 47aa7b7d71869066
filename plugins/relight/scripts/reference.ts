/*
 * Renders the lighting as a PNG of a lit ball. The scene is built anew per call from the lights
 * and the studio mode, drawn once on a canvas that isn't put into the page, encoded, and then
 * freed in finally, whatever the outcome. Directions and colours come from the same helpers as the
 * preset covers, so the two agree.
 */
import {
  AmbientLight,
  DirectionalLight,
  HemisphereLight,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  Scene,
  SphereGeometry,
  SpotLight,
  WebGLRenderer,
} from "three";
import { encodePng } from "../../sdk/pictures";
import { directionOf, type Light, MOST_LIGHTS, previewColor, type StudioMode } from "./lights";

const LONG_SIDE = 1024;
const DISTANCE = 4;
const STUDIOS = {
  default: { ambient: 0.4, hemisphere: 0.25, hemisphereGround: 0xdce0ea },
  black: { ambient: 0.2, hemisphere: 0.12, hemisphereGround: 0x3a3f4a },
  white: { ambient: 0.5, hemisphere: 0.32, hemisphereGround: 0xeceef3 },
};

function sizeFor(width: number, height: number) {
  // Written as a negation so that NaN ends here too and gets 1024 by 512.
  if (!(width > 0 && height > 0)) return [LONG_SIDE, LONG_SIDE / 2];
  // The longer side becomes 1024, also for smaller pictures: 4000 by 3000 gives 1024 by 768. The
  // floor of 1 keeps a very thin picture from losing a side.
  return [width, height].map((side) => Math.max(1, Math.round((side * LONG_SIDE) / Math.max(width, height))));
}

/** Aimed at the centre, as every light is until it is told otherwise. */
function lampOf(light: Light) {
  const color = previewColor(light);
  const base = (light.intensity / 100) * 3.2 + 0.3;
  const [strength, angle, penumbra] =
    light.type === "rectAreaLight" ? [0.95, Math.PI / 2.5, 0.75] : [1.2, Math.PI / 5.5, 0.22];
  // Distance and decay are 0, so a spot's strength doesn't fall off on the way to the ball. A
  // directional light has no cone and leaves strength, angle and penumbra unused.
  const lamp =
    light.type === "directionalLight"
      ? new DirectionalLight(color, base * 1.15)
      : new SpotLight(color, base * strength, 0, angle, penumbra, 0);
  lamp.position.set(...directionOf(light)).multiplyScalar(DISTANCE);
  return lamp;
}

/** A white ball under the lights, in the shape of the source picture. Null when it cannot be drawn. */
export async function renderLightingReference(
  lights: Light[],
  mode: StudioMode,
  imageWidth: number,
  imageHeight: number,
) {
  const [width, height] = sizeFor(imageWidth, imageHeight);
  const { ambient, hemisphere, hemisphereGround } = STUDIOS[mode];
  const ball = new Mesh(
    new SphereGeometry(1, 96, 64),
    new MeshStandardMaterial({ roughness: 0.3, metalness: 0 }),
  );
  const scene = new Scene().add(
    ball,
    new AmbientLight(0xffffff, ambient),
    new HemisphereLight(0xffffff, hemisphereGround, hemisphere),
  );
  scene.add(...lights.slice(0, MOST_LIGHTS).map(lampOf));
  const camera = new PerspectiveCamera(42, width / height, 0.1, 30);
  camera.position.z = 5.6;
  let renderer: WebGLRenderer | undefined;
  try {
    renderer = new WebGLRenderer({
      antialias: true,
      alpha: true,
      premultipliedAlpha: false,
      preserveDrawingBuffer: true,
      powerPreference: "high-performance",
    });
    renderer.setSize(width, height, false);
    renderer.render(scene, camera);
    // The await must stay: without it a failed encoding would pass by the catch, and finally could
    // drop the context before the encoding is done.
    return await encodePng(renderer.domElement);
  } catch (error) {
    console.error("[relight] reference render failed", error);
    return null;
  } finally {
    ball.geometry.dispose();
    ball.material.dispose();
    renderer?.dispose();
    // A page has only so many contexts; the oldest, which is the sphere view's, would be taken away.
    renderer?.forceContextLoss();
  }
}
