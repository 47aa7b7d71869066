/*
 * Holds the shape of a light and the arithmetic on it: colour temperature to hex, angles to a
 * direction and back, and a light to prompt text. The functions keep no state. Angles are in
 * degrees, and directionOf and anglesOf must keep to the same axes, or a dragged light would jump.
 */
import { clamp } from "../../../common/values";

export const MOST_LIGHTS = 3;

export interface Angles {
  /** 0 in front of the subject, 90 to the viewer's right. */
  horizontalAngle: number;
  /** 90 straight above. */
  verticalAngle: number;
}

export interface Light extends Angles {
  id: string;
  type: "spotlight" | "rectAreaLight" | "directionalLight";
  /** 10 to 100. */
  intensity: number;
  /** Which of the next two counts. */
  colorMode: "hex" | "kelvin";
  color: string;
  colorTemp: number;
}

export type StudioMode = "default" | "black" | "white";

export const DEFAULT_LIGHT: Light = {
  id: "light1",
  type: "spotlight",
  intensity: 50,
  horizontalAngle: 0,
  verticalAngle: 90,
  colorMode: "hex",
  color: "#ffdf99",
  colorTemp: 6500,
};

/** Kelvin, red, green, blue. */
const KELVIN_COLOURS = [
  [1000, 255, 140, 20],
  [1800, 255, 179, 71],
  [3200, 255, 210, 161],
  [5600, 255, 255, 255],
  [7000, 232, 241, 255],
  [10_000, 150, 157, 245],
];

/**
 * Goes straight between the two neighbouring rows, channel by channel. For 1400, halfway from 1000
 * to 1800, green is 159.5 and blue 45.5, rounded to 160 and 46: #ffa02e.
 */
export function kelvinToColor(temperature: number): string {
  const kelvin = clamp(temperature, 1000, 10_000);
  // At exactly 1000 the first row matches with index 0; the floor of 1 keeps a row below the upper
  // one, which slice needs to give a pair.
  const upper = Math.max(
    1,
    KELVIN_COLOURS.findIndex(([row]) => kelvin <= row),
  );
  const [[from, ...low], [to, ...high]] = KELVIN_COLOURS.slice(upper - 1);
  const channels = low.map((value, index) =>
    Math.round(value + ((high[index] - value) * (kelvin - from)) / (to - from)),
  );
  return `#${channels.map((value) => value.toString(16).padStart(2, "0")).join("")}`;
}

export function previewColor({ colorMode, color, colorTemp }: Light): string {
  if (colorMode === "kelvin") return kelvinToColor(colorTemp);
  // Three or six hex digits after the # pass; anything else, such as a colour name, is drawn
  // white, the 5600 row.
  return /^#(?:[\da-f]{3}){1,2}$/i.test(color) ? color : kelvinToColor(5600);
}

const DEGREE = Math.PI / 180;

/** From the centre to a light; +Y is up, and the camera stands on +Z. */
export function directionOf({ horizontalAngle, verticalAngle }: Angles): [number, number, number] {
  const [h, v] = [horizontalAngle * DEGREE, verticalAngle * DEGREE];
  return [Math.cos(v) * Math.sin(h), Math.sin(v), Math.cos(v) * Math.cos(h)];
}

/** In whole degrees. */
export function anglesOf({ x, y, z }: { x: number; y: number; z: number }): Angles {
  const length = Math.hypot(x, y, z);
  // The centre has no direction, and y / length would divide by zero.
  if (length < 0.001) return { horizontalAngle: 0, verticalAngle: 0 };
  return {
    horizontalAngle: Math.round(Math.atan2(x, z) / DEGREE),
    verticalAngle: Math.round(Math.asin(clamp(y / length, -1, 1)) / DEGREE),
  };
}

/** A light as the host words it into the prompt. */
export const lightDescriptor = (light: Light) =>
  JSON.stringify({
    lightType: light.type,
    lightness: (light.intensity / 10).toFixed(1),
    azimuth: `${Math.round(light.horizontalAngle)}°`,
    elevation: `${Math.round(light.verticalAngle)}°`,
    ...(light.colorMode === "kelvin" ? { kelvin: `${light.colorTemp}K` } : { color: light.color }),
  });
