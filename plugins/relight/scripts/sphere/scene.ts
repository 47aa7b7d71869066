/*
 * Draws the lights around the picture and turns pointer positions into lights or angles. A drag of
 * the sphere is a row of turn calls, which rotate the rig only; bake then clears that rotation and
 * answers with the new angles. The lamps themselves are moved by setLights, so it must get the
 * resulting list next, or they are drawn at their old places. Changes call draw, which gathers
 * them into one paint per frame.
 */
import {
  Group,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Plane,
  Quaternion,
  Raycaster,
  Scene,
  Sphere,
  SRGBColorSpace,
  Texture,
  Vector2,
  Vector3,
  WebGLRenderer,
} from "three";
import { anglesOf, directionOf, type Light, MOST_LIGHTS } from "../lights";
import { createLamp, createWireframe, photoGeometry, R, UP } from "./shapes";

const RIGHT = new Vector3(1, 0, 0);
const BALL = new Sphere(new Vector3(), R);
const FACING = new Plane(new Vector3(0, 0, 1));

export type Pointer = { clientX: number; clientY: number };
export type LightScene = ReturnType<typeof createLightScene>;

/** The lights on a wire sphere around the picture. It is drawn only when something has changed. */
export function createLightScene(container: HTMLElement) {
  const renderer = new WebGLRenderer({ antialias: true, alpha: true });
  const camera = new PerspectiveCamera(40, 1, 1, 1000);
  camera.position.z = 3.5 * R;
  // The ray caster reads this matrix, which would otherwise be set only by the first render.
  camera.updateMatrixWorld();
  const wireframe = createWireframe();
  const lamps = Array.from({ length: MOST_LIGHTS }, createLamp);
  const rig = new Group().add(...lamps.map(({ beam }) => beam), ...lamps.map(({ handle }) => handle));
  const photo = new Mesh(photoGeometry(1), new MeshBasicMaterial({ transparent: true }));
  photo.visible = false;
  const scene = new Scene().add(wireframe, rig, photo);
  const caster = new Raycaster();
  /** What the running drag has turned, and what earlier ones have left of the wire sphere. */
  const dragRotation = rig.quaternion;
  const sphereRotation = new Quaternion();
  let lights: Light[] = [];
  let isJustBaked = false;
  let frame = 0;

  function paint() {
    // While frame is 0, draw may ask for the next one; left set, nothing would be painted again.
    frame = 0;
    // The wire sphere stands outside the rig, so it gets the running turn on top of the earlier
    // ones.
    wireframe.quaternion.multiplyQuaternions(dragRotation, sphereRotation);
    // Undoes the rig's turn, so that the handles keep facing the camera.
    for (const { handle } of lamps) handle.quaternion.copy(dragRotation).invert();
    renderer.render(scene, camera);
  }
  const draw = () => void (frame ||= requestAnimationFrame(paint));

  const sizes = new ResizeObserver(() => {
    const { clientWidth: width, clientHeight: height } = container;
    camera.aspect = width / height || 1;
    // In a narrow view the sphere must still fit.
    camera.zoom = Math.min(1, camera.aspect);
    camera.updateProjectionMatrix();
    renderer.setDrawingBufferSize(width, height, devicePixelRatio);
    draw();
  });
  sizes.observe(container);
  container.prepend(renderer.domElement);

  function aim({ clientX, clientY }: Pointer) {
    const { left, top, width, height } = container.getBoundingClientRect();
    caster.setFromCamera(
      new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2),
      camera,
    );
    return caster;
  }

  function setPhoto(image?: HTMLImageElement) {
    photo.material.map?.dispose();
    photo.geometry.dispose();
    photo.visible = !!image;
    if (image) {
      photo.geometry = photoGeometry(image.naturalWidth / image.naturalHeight || 1);
      photo.material.map = Object.assign(new Texture(image), {
        colorSpace: SRGBColorSpace,
        needsUpdate: true,
      });
      photo.material.needsUpdate = true;
    }
    draw();
  }

  return {
    setPhoto,
    setLights(now: Light[], activeLightId: string) {
      // A new list that doesn't come from a turn, such as a preset's, sets the wire sphere upright
      // again; after a bake it keeps its turn.
      if (now !== lights && !isJustBaked) sphereRotation.identity();
      isJustBaked = false;
      lights = now;
      for (const [index, { beam, handle, show }] of lamps.entries()) {
        beam.visible = handle.visible = index < lights.length;
        if (lights[index]) show(lights[index], lights[index].id === activeLightId);
      }
      draw();
    },

    /** The nearest light or the picture under the pointer. */
    hit(pointer: Pointer): Light | "photo" | undefined {
      // The ray caster doesn't ask whether an object is visible, so hidden ones must be left out.
      const shown = [photo, ...lamps.map(({ handle }) => handle)].filter(({ visible }) => visible);
      const object = aim(pointer).intersectObjects(shown, false)[0]?.object;
      // With nothing hit the index is -1 and the answer undefined.
      return object === photo ? "photo" : lights[lamps.findIndex(({ handle }) => handle === object)];
    },

    /** The place on the sphere under the pointer; beside the sphere, on its outline. */
    anglesAt(pointer: Pointer) {
      const { ray } = aim(pointer);
      // A ray past the sphere meets the plane z = 0 through the centre, so the angles are those of
      // a point on the outline.
      const point = ray.intersectSphere(BALL, new Vector3()) ?? ray.intersectPlane(FACING, new Vector3());
      return point && anglesOf(point);
    },

    /** By so many pixels: half a turn across the view's shorter side. */
    turn(dx: number, dy: number) {
      // With a shorter side of 400, 100 pixels turn by 45°.
      const rate = Math.PI / (Math.min(container.clientWidth, container.clientHeight) || 400);
      const about = (axis: Vector3, pixels: number) => new Quaternion().setFromAxisAngle(axis, pixels * rate);
      // Put in front, so the axes are those of the view and a drag to the right turns to the right
      // whatever came before.
      dragRotation.premultiply(about(UP, dx)).premultiply(about(RIGHT, dy)).normalize();
      draw();
    },

    /** Ends a turn: answers where it has brought the lights. */
    bake() {
      const turned = lights.map((light) => ({
        id: light.id,
        ...anglesOf(new Vector3(...directionOf(light)).applyQuaternion(dragRotation)),
      }));
      sphereRotation.premultiply(dragRotation).normalize();
      dragRotation.identity();
      isJustBaked = true;
      return turned;
    },

    dispose() {
      setPhoto();
      // Comes after setPhoto, which has just asked for a frame.
      cancelAnimationFrame(frame);
      sizes.disconnect();
      renderer.dispose();
      renderer.domElement.remove();
    },
  };
}
