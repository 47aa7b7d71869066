import { type Canvas, extend } from "../../core/canvas";
import { loadNativeImage } from "../../core/pixels";
import type { PanoramaCamera } from "./camera";
import { inner } from "./inner";
import { createSphere, type Sphere, sphereImage } from "./sphere";

/**
 * Draws views into panoramas. One WebGL context serves the whole page, since a browser keeps only a few; what it draws
 * is copied to where it is seen, and stays there without it.
 */
export interface PanoramaPainter {
  /** Makes a picture ready to be painted; fails without WebGL and for a picture that cannot be read. */
  load(src: string): Promise<void>;
  /** Makes the surface so large and paints it with what the camera sees; false while the picture is not ready. */
  paint(surface: HTMLCanvasElement, src: string, camera: PanoramaCamera, size: Size): boolean;
}

export interface Size {
  width: number;
  height: number;
}

/** Pictures that stay ready though nobody turns them. */
const KEPT = 4;
/** What was painted so lately is being turned. */
const TURNED_MS = 5000;

interface Picture {
  ready: Promise<void>;
  texture?: WebGLTexture;
  paintedAt: number;
}

export function createPanoramaPainter(
  loadImage: (src: string) => Promise<HTMLImageElement>,
): PanoramaPainter {
  const pictures = new Map<string, Picture>();
  let sphere: Sphere | undefined;
  /** One after the other: a canvas full of panoramas must not stand still while it opens. */
  let decoding: Promise<unknown> = Promise.resolve();

  /** A browser may take the context away at any time, and everything in it. */
  function forgetLost() {
    if (!sphere?.isLost()) return;
    sphere = undefined;
    pictures.clear();
  }

  function dropUnused() {
    for (const [src, { texture, paintedAt }] of pictures) {
      if (pictures.size <= KEPT) return;
      if (!texture || performance.now() - paintedAt < TURNED_MS) continue;
      sphere?.drop(texture);
      pictures.delete(src);
    }
  }

  function load(src: string): Promise<void> {
    forgetLost();
    const known = pictures.get(src);
    if (known) return known.ready;
    const picture: Picture = { ready: Promise.resolve(), paintedAt: 0 };
    const decoded = decoding.then(async () => {
      const image = await sphereImage(await loadImage(src));
      forgetLost();
      sphere ??= createSphere();
      picture.texture = sphere.take(image);
      image.close();
      picture.paintedAt = performance.now();
      pictures.set(src, picture);
      dropUnused();
    });
    decoding = decoded.catch(() => undefined);
    picture.ready = decoded.catch((error) => {
      pictures.delete(src);
      throw error;
    });
    pictures.set(src, picture);
    return picture.ready;
  }

  return {
    load,
    paint(surface, src, camera, { width, height }) {
      const picture = pictures.get(src);
      if (!picture?.texture || !sphere || sphere.isLost()) return false;
      // The one painted last is dropped last.
      pictures.delete(src);
      pictures.set(src, picture);
      picture.paintedAt = performance.now();
      if (surface.width !== width) surface.width = width;
      if (surface.height !== height) surface.height = height;
      const drawn = sphere.draw(picture.texture, camera, width, height);
      surface.getContext("2d")?.drawImage(drawn, 0, 0);
      return true;
    },
  };
}

export function installPanoramaPainter(canvas: Canvas) {
  extend(inner(canvas), { panoramaPainter: createPanoramaPainter((src) => loadNativeImage(canvas, src)) });
}
