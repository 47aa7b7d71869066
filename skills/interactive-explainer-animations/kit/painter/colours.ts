import { rampPlace, TONE_STEPS } from "../turning/levels";
import { numbersIn } from "./matrices";

/** Red, green and blue from 0 to 255, alpha from 0 to 1. */
export type Colour = number[];

export function colourText([r, g, b, a]: Colour, alpha = 1): string {
  const channels = `${Math.round(r)},${Math.round(g)},${Math.round(b)}`;
  return a * alpha >= 1 ? `rgb(${channels})` : `rgba(${channels},${Math.round(a * alpha * 1000) / 1000})`;
}

function shadeTable(ramp: Colour[]): string[] {
  return Array.from({ length: 4 * TONE_STEPS + 1 }, (_, q) => {
    const [band, mix] = rampPlace(q);
    return colourText(ramp[band].map((from, channel) => from + (ramp[band + 1][channel] - from) * mix));
  });
}

/** Reads CSS colours through a canvas, which knows every notation, and shares the shade tables of a mount. */
export function colourReader() {
  const probe = Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d")!;
  const tables = new Map<string, string[]>();

  function read(value: string): Colour | null {
    if (!value || value === "none" || value.startsWith("url(")) return null;
    probe.fillStyle = "#000";
    probe.fillStyle = value;
    const text = String(probe.fillStyle);
    if (text.startsWith("#"))
      return [...[1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16)), 1];
    const [r, g, b, a = 1] = numbersIn(text.replace(/^color\(\S+/, ""));
    if (b === undefined) return null;
    const full = text.startsWith("color(") ? 255 : 1;
    return [r * full, g * full, b * full, a];
  }

  /** The colour of every tone level of a face, from the ramp in its style. */
  function tableOf(style: CSSStyleDeclaration): string[] {
    const ramp = [0, 1, 2, 3, 4].map(
      (step) => read(style.getPropertyValue(`--tn-${step}`).trim()) ?? [0, 0, 0, 1],
    );
    const key = ramp.join("|");
    if (!tables.has(key)) tables.set(key, shadeTable(ramp));
    return tables.get(key)!;
  }

  return { read, tableOf };
}

export type ColourReader = ReturnType<typeof colourReader>;
