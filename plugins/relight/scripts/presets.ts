/*
 * Turns the shared light presets into the panel's own form and draws the covers of presets and
 * effects as SVG. This happens once, when the module loads, so the lists stay the same afterwards.
 * A preset's title serves as its effectType as well, which is how the style can be found again
 * after the preset itself is no longer selected.
 */
import { LIGHT_PRESETS, type PresetLight } from "../../../common/image-tools/light-presets";
import { svgAddress } from "../../sdk/pictures";
import { directionOf, type Light, MOST_LIGHTS, previewColor, type StudioMode } from "./lights";

/**
 * Ids follow the place, so they are unique within one preset only: the first light of each is
 * light1. A kelvin value, where given, decides the colour mode over color.
 */
const lightOf = (light: PresetLight, index: number): Light => ({
  id: `light${index + 1}`,
  type: light.type === "spotLight" ? "spotlight" : light.type,
  intensity: light.lightness ?? 10,
  horizontalAngle: light.azimuth ?? 0,
  verticalAngle: light.elevation ?? 0,
  colorMode: light.kelvin ? "kelvin" : "hex",
  color: light.color ?? "#ffffff",
  colorTemp: light.kelvin ?? 6500,
});

const GROUNDS = { default: "#33363f", black: "#0a0a0a", white: "#ececf0" };

/** A ball under those lights. */
function coverOf(lights: Light[], mode: StudioMode) {
  const glows = lights.map((light) => {
    const [x, y, z] = directionOf(light);
    // A light from behind has its glow pushed past the rim: at 135° and level, x is 0.71, the
    // spread 0.88 and cx 1.12, so only the edge is lit. The 0.01 bounds the division for a light
    // straight behind.
    const spread = z < 0 ? 0.62 / Math.max(0.01, Math.hypot(x, y)) : 0.42;
    const color = previewColor(light);
    return `<radialGradient id="${light.id}" cx="${0.5 + x * spread}" cy="${0.5 - y * spread}" r="${0.55 + z * 0.2}"><stop stop-color="${color}" stop-opacity="${light.intensity / 85}"/><stop offset="1" stop-color="${color}" stop-opacity="0"/></radialGradient><circle cx="50" cy="50" r="32" fill="url(#${light.id})"/>`;
  });
  const ball = `<path d="M0 0h100v100H0z" fill="${GROUNDS[mode]}"/><circle cx="50" cy="50" r="32" fill="#1b1c21"/>`;
  return svgAddress(100, 100, `${ball}${glows.join("")}`);
}

/** Those of the canvas's own tool; the host finds their style by the title. */
export const PRESETS = LIGHT_PRESETS.map(
  ({ id, title, category, background: studioMode = "default", ...preset }) => {
    const lights = preset.lights.slice(0, MOST_LIGHTS).map(lightOf);
    return {
      id,
      title,
      category,
      lights,
      studioMode,
      effectType: title,
      thumbUrl: coverOf(lights, studioMode),
    };
  },
);

export type Preset = (typeof PRESETS)[number];

const effect = (title: string, ground: string, drawing: string) => ({
  title,
  thumbUrl: svgAddress(
    100,
    100,
    `<path d="M0 0h100v100H0z" fill="${ground}"/><g fill="#fff" opacity=".6">${drawing}</g>`,
  ),
});
/**
 * Fixed remainders scatter the circles, the same each time; n = 3 gives cx 11, cy 7 and the plain
 * radius.
 */
const spots = (radius: number) =>
  [1, 2, 3, 4, 5, 6, 7, 8]
    .map((n) => `<circle cx="${(n * 37) % 100}" cy="${(n * n * 23) % 100}" r="${radius + (n % 3) * 2}"/>`)
    .join("");

/** An effect's title is its code. */
export const EFFECTS = [
  effect(
    "百叶窗光影",
    "#9a6b3c",
    '<path d="M0 20 100 0v12L0 32zM0 45l100-20v12L0 57zM0 70l100-20v12L0 82z"/>',
  ),
  effect("树影斑驳", "#4d6b3f", spots(5)),
  effect("丁达尔光束", "#39445a", '<path d="M8 0h8l34 100H28zM24 0h6l56 100H64z"/>'),
  effect(
    "水波反光",
    "#1f6f8b",
    '<path d="M0 30q25-18 50 0t50 0v6q-25 18-50 0T0 36zM0 64q25-18 50 0t50 0v6q-25 18-50 0T0 70z"/>',
  ),
  effect("夜景光斑", "#3b2456", spots(10)),
];
