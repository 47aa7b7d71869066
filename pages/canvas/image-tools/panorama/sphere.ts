/*
 * Draws views into panoramas with WebGL. createSphere sets up a canvas, the program and the quad
 * once; after that take uploads a picture, draw shows it through a camera and drop frees it.
 * sphereImage has to run before take, since it brings the sides to powers of two, which the
 * repeating texture needs. Textures belong to the context that made them, so after a loss a new
 * Sphere and new textures are needed.
 */
import type { PanoramaCamera } from "./camera";

/**
 * The view into an equirectangular picture from the centre of its sphere: one quad over the whole surface, whose
 * fragment shader does the projection.
 */
export interface Sphere {
  take(image: ImageBitmap): WebGLTexture;
  drop(texture: WebGLTexture): void;
  /** The surface that holds the view until the next one. */
  draw(texture: WebGLTexture, camera: PanoramaCamera, width: number, height: number): HTMLCanvasElement;
  isLost(): boolean;
}

/**
 * The longest side of a texture, in pixels. A side of 6000 rounds to 8192 and is cut to 4096,
 * while 1400 becomes 1024.
 */
const MAX_SIDE = 4096;

const VERTEX = `
attribute vec2 place;
varying vec2 at;
void main() {
  at = place;
  gl_Position = vec4(place, 0.0, 1.0);
}`;

/**
 * A ray through the pixel is tilted by the pitch, then turned by the yaw, and its direction is
 * read as longitude u and latitude v. With both angles 0 the middle ray is (0, 0, -1) and hits u =
 * 0.5, v = 0.5, the centre of the picture. A yaw of PI / 2 gives u = 0.25, a quarter of the width
 * to the left. The flip to 1.0 - v is needed because the top row of the picture lies at 0.
 */
const FRAGMENT = `
precision highp float;
varying vec2 at;
uniform sampler2D picture;
uniform float yaw;
uniform float pitch;
uniform float fov;
uniform float aspect;
const float PI = 3.14159265359;
void main() {
  float reach = tan(fov / 2.0);
  vec3 ray = normalize(vec3(at.x * reach * aspect, at.y * reach, -1.0));
  vec3 tilted = vec3(
    ray.x,
    cos(pitch) * ray.y - sin(pitch) * ray.z,
    sin(pitch) * ray.y + cos(pitch) * ray.z
  );
  vec3 turned = vec3(
    cos(yaw) * tilted.x + sin(yaw) * tilted.z,
    tilted.y,
    -sin(yaw) * tilted.x + cos(yaw) * tilted.z
  );
  float u = atan(turned.x, -turned.z) / (2.0 * PI) + 0.5;
  float v = asin(clamp(turned.y, -1.0, 1.0)) / PI + 0.5;
  gl_FragColor = texture2D(picture, vec2(u, 1.0 - v));
}`;

function compile(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type) as WebGLShader;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  throw new Error(gl.getShaderInfoLog(shader) || "shader compile failed");
}

function link(gl: WebGLRenderingContext): WebGLProgram {
  const program = gl.createProgram() as WebGLProgram;
  gl.attachShader(program, compile(gl, gl.VERTEX_SHADER, VERTEX));
  gl.attachShader(program, compile(gl, gl.FRAGMENT_SHADER, FRAGMENT));
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  throw new Error(gl.getProgramInfoLog(program) || "link failed");
}

/** A texture that repeats must have sides that are powers of two. */
const fittingSide = (side: number) => Math.min(MAX_SIDE, 2 ** Math.round(Math.log2(Math.max(1, side))));

/** The picture as a texture, decoded and scaled beside the page's own work. */
export const sphereImage = (image: HTMLImageElement): Promise<ImageBitmap> =>
  createImageBitmap(image, {
    resizeWidth: fittingSide(image.naturalWidth),
    resizeHeight: fittingSide(image.naturalHeight),
    resizeQuality: "high",
    premultiplyAlpha: "none",
  });

export function createSphere(): Sphere {
  const surface = document.createElement("canvas");
  const gl = surface.getContext("webgl", { alpha: false, antialias: false, depth: false });
  if (!gl) throw new Error("WebGL 不可用");
  const program = link(gl);
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(
    gl.ARRAY_BUFFER,
    new Float32Array([-1, -1, 1, -1, -1, 1, -1, 1, 1, -1, 1, 1]),
    gl.STATIC_DRAW,
  );
  const place = gl.getAttribLocation(program, "place");
  gl.enableVertexAttribArray(place);
  gl.vertexAttribPointer(place, 2, gl.FLOAT, false, 0, 0);
  const set = (name: string, value: number) => gl.uniform1f(gl.getUniformLocation(program, name), value);

  return {
    take(image) {
      const texture = gl.createTexture() as WebGLTexture;
      gl.bindTexture(gl.TEXTURE_2D, texture);
      // Repeating sideways lets the filter blend across the seam behind the viewer; at the poles
      // the edge is held.
      gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.REPEAT);
      gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
      // The default filter wants mipmaps, which are not made here; without LINEAR the texture
      // would sample as black.
      gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, image);
      return texture;
    },
    drop: (texture) => gl.deleteTexture(texture),
    draw(texture, { yaw, pitch, fov }, width, height) {
      if (surface.width !== width) surface.width = width;
      if (surface.height !== height) surface.height = height;
      gl.viewport(0, 0, width, height);
      gl.bindTexture(gl.TEXTURE_2D, texture);
      set("yaw", yaw);
      set("pitch", pitch);
      set("fov", (fov * Math.PI) / 180);
      set("aspect", width / Math.max(1, height));
      gl.drawArrays(gl.TRIANGLES, 0, 6);
      // The same canvas each time: copy it right after the call, since the next draw replaces what
      // it holds.
      return surface;
    },
    isLost: () => gl.isContextLost(),
  };
}
