// The two WebGL layers, and the texture through which the wave history reaches them.
import { glLayer } from "../../kit/gl";
import { find } from "../shared/dom";
import type { Data } from "./data";
import { HIST, PACK, slowOf, type WaveHistory } from "./history";
import type { RippleState } from "./model";
import { PAPER_GLSL } from "./paper-shader";
import { WATER_GLSL } from "./water-shader";

/**
 * Sets up two WebGL layers, one for the paper and one for the water, and returns a function that
 * draws both for one frame. Measures and theme colours are fixed when the layers are made, while
 * the uniforms named here change with each draw. The wave history is packed once a frame and
 * uploaded to a texture in each context, before either layer draws. If either layer cannot be made
 * the answer is null, and the caller draws without them.
 */
const NAMES = ["uS1", "uS2", "uPhase", "uHist", "uIG", "uKNow", "uStep", "uLight"];

/**
 * LIGHT and DARK must hold the same names: just one of them is merged into the fixed uniforms, so
 * a name left out of it would not be passed at all.
 */
const LIGHT = {
  uPale: 1,
  uExpo: [0.3, 0.7, 2.4],
  uEnv: [0.3, 1, 0, 0.02],
  uGlint: [0.035, 0.006, 3],
  uGlass: [0, 0.05],
  uTint: 0.06,
  uWall: [0, 0.2, 0, 0.45],
};
const DARK = {
  uPale: 0,
  uExpo: [0.55, 0, 0],
  uEnv: [0.04, 6, 0.3, 0.02],
  uGlint: [0.035, 0.006, 26],
  uGlass: [0.02, 0.03],
  uTint: 0.08,
  uWall: [0.05, 0.16, 0.5, 0],
};

/**
 * uLo and uSpan undo the packing of the history: value = low + share × span. For the lag, low is
 * -256 and span 512, so a stored share of 0.5 means 0.
 */
const measuresOf = (data: Data) => ({
  uLo: PACK.map(([low]) => low),
  uSpan: PACK.map(([low, high]) => high - low),
  uReach: data.reach,
  uSlope: data.slope,
  uIn: data.inside,
  uOut: data.outside,
  uBeach: data.beach,
  uFoam: data.foam,
  uCaustic: data.optics.caustic,
  uMag: data.optics.magnification,
  uZ: data.z,
  uFloor: data.floor,
  uRim: data.rim,
  uTop: data.top,
  uLamp: data.lamp,
  uLampR: data.lampR,
  uSpread: data.spread,
  uBlur: data.blur,
  uPaper: data.paper,
  uBase: data.base,
  uRound: data.round,
  uLegs: data.legs,
  uPost: data.post,
  uBar: data.bar,
  uBeam: data.beam,
  uMotor: data.motor,
  uHigh: data.high,
  uBox: data.box,
  uBoxTop: data.boxTop,
  uNear: data.near,
  uContact: data.contact,
});

/** It stays bound to unit 0, which a sampler reads unless it is told otherwise. */
function textureOf(gl: WebGLRenderingContext) {
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
  // Each value is split over two bytes, so texels are read as stored, without blending
  // neighbouring slots.
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
  // Clamping keeps a look-up beyond the oldest slot from wrapping round to the present one.
  for (const wrap of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
    gl.texParameteri(gl.TEXTURE_2D, wrap, gl.CLAMP_TO_EDGE);
  return (bytes: Uint8Array) =>
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, HIST, 2, 0, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
}

/** Answers how to draw them; null where the browser cannot run both. */
export function layersOn(stage: HTMLElement, data: Data, history: WaveHistory) {
  // Read once, when the layers are made: the returned function keeps this theme.
  const pale = !!stage.closest('[data-theme="light"]');
  const fixed = { ...measuresOf(data), ...(pale ? LIGHT : DARK) };
  const common = { view: [data.W, data.H], camera: data.camera, uniforms: NAMES, fixed };
  const [canvas, upper] = ["paper", "water"].map((name) => find<HTMLCanvasElement>(`.rt-${name}-gl`, stage));
  const paper = glLayer({
    ...common,
    canvas,
    fragment: PAPER_GLSL,
    extensions: ["GL_OES_standard_derivatives"],
  });
  const water = paper && glLayer({ ...common, canvas: upper, fragment: WATER_GLSL });
  if (!paper || !water) return null;
  // A texture belongs to one context, so each layer gets its own copy and its own upload function.
  const uploads = [paper.gl, water.gl].map(textureOf);
  stage.setAttribute("data-gl", "");

  /** `step` is the frame's length, by which changing waves are blurred. */
  return (state: RippleState, phase: number, lamp: number, step: number) => {
    const { width, height } = canvas.getBoundingClientRect();
    // A stage without a size, such as a hidden one, has nothing to show, so packing and uploading
    // are skipped.
    if (!width || !height) return;
    const bytes = history.pack();
    for (const upload of uploads) upload(bytes);
    const values = {
      uS1: [data.xs, -state.spacing / 2],
      uS2: [data.xs, state.spacing / 2],
      uPhase: phase,
      uHist: [history.fraction(), data.histDt],
      uIG: slowOf(state),
      uKNow: state.kMm,
      uStep: step,
      uLight: lamp,
    };
    // On a light page the unlit paper is grey.
    if (lamp > 0 || pale) paper.draw(values);
    else paper.clear();
    // The sheen needs the lamp, so at level 0 the water is cleared on either theme.
    if (lamp > 0) water.draw(values);
    else water.clear();
  };
}
