/*
 * Runs one fragment shader over a whole WebGL canvas, with the camera handed over as uniforms.
 * `glLayer` links the program, uploads a single triangle and the fixed uniforms, and returns null
 * when the context or the program cannot be had. Each draw then fits the canvas to its displayed
 * size, sets the built-in uniforms and after them the caller's, and draws. A `drawn` flag shared
 * by drawing, clearing and the redraw listener keeps a cleared layer blank.
 */
import { cameraOf, type Projection } from "../geometry/camera";
import { GLSL_ISO } from "./preludes";
import { REDRAW } from "./redraw";

export interface ShaderCamera {
  origin: number[];
  k: number;
  cam: number[];
}

export type Uniforms = Record<string, number | ArrayLike<number>>;

export interface LayerOptions {
  canvas: HTMLCanvasElement;
  fragment: string;
  view: number[];
  camera: ShaderCamera;
  /**
   * Names that `set` and `draw` may write besides the built-in and fixed ones. Values under other
   * names are skipped without an error.
   */
  uniforms?: string[];
  fixed?: Uniforms;
  extensions?: string[];
  maxRatio?: number;
  /** Size the canvas by its layout, whatever CSS transforms do to it. */
  untransformed?: boolean;
  onError?: (log: string) => void;
}

export interface ShaderLayer {
  gl: WebGLRenderingContext;
  extensions: string[];
  set(values?: Uniforms): void;
  draw(values?: Uniforms, time?: number): void;
  clear(): void;
}

const VERTEX = "attribute vec2 p;\nvoid main() { gl_Position = vec4(p, 0.0, 1.0); }\n";
const BUILT_IN = ["uCanvas", "uView", "uOrigin", "uK", "uCam", "uTime"];

export function glCamera(P: Projection): ShaderCamera {
  const { sinA, cosA, sinE, cosE, k } = cameraOf(P);
  // The shader reads `uCam` by position, x to w, so this order must match the GLSL prelude.
  return { origin: [...P.origin], k, cam: [sinA, cosA, sinE, cosE] };
}

function linked(gl: WebGLRenderingContext, fragment: string, onError: (log: string) => void) {
  const compiled = (type: number, source: string) => {
    const shader = gl.createShader(type);
    if (!shader) return null;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
    onError(gl.getShaderInfoLog(shader) ?? "");
    return null;
  };
  const shaders = [compiled(gl.VERTEX_SHADER, VERTEX), compiled(gl.FRAGMENT_SHADER, fragment)];
  // Checked only after both compilations, so that each failing shader reports its own log.
  if (shaders.includes(null)) return null;
  const program = gl.createProgram();
  for (const shader of shaders) gl.attachShader(program, shader!);
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  onError(gl.getProgramInfoLog(program) ?? "");
  return null;
}

function uniformSetter(gl: WebGLRenderingContext, program: WebGLProgram, names: string[]) {
  const places = new Map(names.map((name) => [name, gl.getUniformLocation(program, name)]));
  const widths: Record<number, number> = { [gl.FLOAT_VEC2]: 2, [gl.FLOAT_VEC3]: 3, [gl.FLOAT_VEC4]: 4 };
  // WebGL reports an active array as `name[0]`. Stripping the index lets `name`, `name[0]` and
  // `name[10]` find the same width.
  const withoutIndex = (name: string) => name.replace(/\[\d+\]$/, "");
  // The declared type decides: four numbers may be one vec4 or four floats of an array.
  const elementWidth = new Map<string, number>();
  for (let i = 0; i < gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS); i++) {
    const { name, type } = gl.getActiveUniform(program, i)!;
    elementWidth.set(withoutIndex(name), widths[type] ?? 1);
  }
  return (values: Uniforms = {}) => {
    for (const [name, value] of Object.entries(values)) {
      const place = places.get(name);
      const list =
        value instanceof Float32Array
          ? value
          : Float32Array.from(typeof value === "number" ? [value] : value);
      // There is no location for a uniform that the shader does not use, and an empty list has
      // nothing to upload.
      if (!place || !list.length) continue;
      // Six numbers for a vec3 array fill two elements in one call, while for a float array they
      // fill six.
      const width = elementWidth.get(withoutIndex(name));
      if (width === 2) gl.uniform2fv(place, list);
      else if (width === 3) gl.uniform3fv(place, list);
      else if (width === 4) gl.uniform4fv(place, list);
      else gl.uniform1fv(place, list);
    }
  };
}

/** A canvas on which one fragment shader paints in the figure's camera; null when it cannot run. */
export function glLayer(options: LayerOptions): ShaderLayer | null {
  const {
    canvas,
    view,
    camera,
    uniforms = [],
    fixed = {},
    maxRatio = 1.5,
    onError = console.error,
  } = options;
  // With premultiplied alpha the shader has to output colours already multiplied by their alpha.
  const gl = canvas.getContext("webgl", {
    premultipliedAlpha: true,
    alpha: true,
    antialias: false,
    preserveDrawingBuffer: false,
  });
  if (!gl) return null;
  // `getExtension` wants the name without `GL_`, while the directive built next uses it as given.
  // Extensions that the browser lacks are left out, and the returned list tells the page which
  // ones it got.
  const extensions = (options.extensions ?? []).filter((name) => gl.getExtension(name.replace(/^GL_/, "")));
  const enabled = extensions.map((name) => `#extension ${name} : enable\n`).join("");
  // GLSL wants extension directives ahead of other code, so they come before the prelude.
  const program = linked(gl, enabled + GLSL_ISO + options.fragment, onError);
  if (!program) return null;

  // Uniform writes go to the program in use, so this has to precede `set(fixed)`.
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  // One triangle that covers the whole clip square.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  const corner = gl.getAttribLocation(program, "p");
  gl.enableVertexAttribArray(corner);
  gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0);
  const set = uniformSetter(gl, program, [...BUILT_IN, ...uniforms, ...Object.keys(fixed)]);
  set(fixed);

  const fitted = () => {
    const size = options.untransformed
      ? { width: canvas.clientWidth, height: canvas.clientHeight }
      : canvas.getBoundingClientRect();
    const ratio = Math.min(maxRatio, globalThis.devicePixelRatio || 1);
    // A width of 300 CSS pixels on a screen with ratio 3 is capped at 1.5 and gives 450. The
    // minimum of 1 keeps the shader from dividing by a zero `uCanvas`.
    const width = Math.max(1, Math.round(size.width * ratio));
    const height = Math.max(1, Math.round(size.height * ratio));
    // Assigning a canvas size wipes it even when the value is the same, hence the comparison.
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    gl.viewport(0, 0, width, height);
    return [width, height];
  };

  // Browsers show a lost context as an opaque blank, which would hide the figure beneath.
  canvas.addEventListener("webglcontextlost", () =>
    canvas.style.setProperty("visibility", "hidden", "important"),
  );
  let drawn = false;
  canvas.addEventListener(REDRAW, () => {
    // Repeats the triangle with the uniforms now in force, without fitting the size again.
    if (drawn) gl.drawArrays(gl.TRIANGLES, 0, 3);
  });
  return {
    gl,
    extensions,
    set,
    draw(values, time = 0) {
      set({
        uCanvas: fitted(),
        uView: view,
        uOrigin: camera.origin,
        uK: camera.k,
        uCam: camera.cam,
        uTime: time,
      });
      // Set last, so a caller's value replaces a built-in of the same name for this draw.
      set(values);
      gl.drawArrays(gl.TRIANGLES, 0, 3);
      drawn = true;
    },
    clear() {
      if (!drawn) return;
      gl.clearColor(0, 0, 0, 0);
      gl.clear(gl.COLOR_BUFFER_BIT);
      drawn = false;
    },
  };
}
