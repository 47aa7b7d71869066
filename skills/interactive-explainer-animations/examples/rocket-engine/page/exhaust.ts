// Shows a burn: the two shaded layers, and the glow, flash and shake that need no WebGL.
import { glLayer } from "../../../kit/gl";
import { find, setAttribute } from "../../shared/dom";
import { isCalm } from "../../shared/loop";
import type { Data } from "../build";
import type { Look } from "./burn";
import { PLUME, PLUME_UNIFORMS } from "./plume-shader";
import { COMMON_UNIFORMS, commonShader, VEIL } from "./scene-shader";

/**
 * Shader time used under reduced motion. Noise and flicker then come out the same on every draw,
 * which lets `paint` skip repeats.
 */
const STILL_TIME = 0.8;

function setStyle({ style }: HTMLElement, name: string, value: string) {
  if (style.getPropertyValue(name) !== value) style.setProperty(name, value);
}

export function exhaustOn(stage: HTMLElement, data: Data) {
  const { W, H, camera, exit } = data;
  const layerOf = (selector: string, main: string, uniforms: string[]) =>
    glLayer({
      canvas: find<HTMLCanvasElement>(selector, stage),
      fragment: commonShader(data) + main,
      view: [W, H],
      camera,
      uniforms,
      untransformed: true,
    });
  const plume = layerOf(".rp-plume", PLUME, [...COMMON_UNIFORMS, ...PLUME_UNIFORMS]);
  // The veil is made only when the plume layer exists, because steam and shock are split between
  // the two and the veil's share alone would be incomplete.
  const veil = plume && layerOf(".rp-veil", VEIL, COMMON_UNIFORMS);
  const uLight = Number(stage.closest('[data-theme="light"]') !== null);
  const shaken = [".rp-engine", ".rp-glow-g"].map((selector) => find(selector, stage));
  const flash = find(".rp-flash", stage);
  /** The values of the still picture that the layers hold. */
  let still = "";

  stage.toggleAttribute("data-gl", plume !== null);
  plume?.gl.canvas.addEventListener("webglcontextlost", () => stage.removeAttribute("data-gl"));
  setStyle(stage, "--gx", `${((100 * exit[0]) / W).toFixed(2)}%`);
  setStyle(stage, "--gy", `${((100 * (exit[1] + 6)) / H).toFixed(2)}%`);

  function paint({ active, veiled, uniforms }: Look, clock: number) {
    // The key is empty while inactive or animating, so those frames go straight to the layers. The
    // clock is left out because a calm draw uses STILL_TIME instead.
    const key = active && isCalm() ? JSON.stringify([uniforms, veiled]) : "";
    if (key && key === still) return;
    still = key;
    const [values, time] = [{ ...uniforms, uLight }, isCalm() ? STILL_TIME : clock];
    if (active) plume?.draw(values, time);
    else plume?.clear();
    if (veiled) veil?.draw(values, time);
    else veil?.clear();
  }

  return {
    show(look: Look, clock: number) {
      const { jitter, shake } = look;
      // Offsets up to 0.005 count as no jolt, so the groups rest with an empty transform.
      const jolt = jitter.some((by) => Math.abs(by) > 0.005)
        ? `translate(${jitter.map((by) => by.toFixed(2)).join(" ")})`
        : "";
      for (const group of shaken) setAttribute(group, "transform", jolt);
      // Different rates for x and y keep the shake off a straight line. With `shake` 2 each axis
      // swings at most 1px.
      const [x, y] = [Math.sin(47 * clock), Math.cos(59 * clock)].map((wave) =>
        (0.5 * shake * wave).toFixed(2),
      );
      setStyle(stage, "transform", shake > 0.01 ? `translate(${x}px, ${y}px)` : "");
      setStyle(stage, "--rim", look.rim.toFixed(3));
      setStyle(stage, "--deck-glow", look.deckGlow.toFixed(3));
      setStyle(flash, "opacity", (0.32 * look.flash).toFixed(3));
      paint(look, clock);
    },
    // Makes the next calm `paint` draw even if the look is unchanged, which is needed once the
    // layers no longer hold that picture.
    forgetStill() {
      still = "";
    },
  };
}
