/*
 * Builds the CSS for turning figures as plain strings, one rule a line. runtimeCss is the outer
 * call: it declares the shade ramp, the blends between neighbouring steps, the tube colours and
 * the layer layout, and sets the output of materialCss among them. Both go through TUBE_PIECES, so
 * the tube rules share one set of class names and paint properties.
 */
import { MATERIAL_PROPERTIES, MATERIALS } from "./materials";

/**
 * Colours meet MATERIAL_PROPERTIES by their position across all rows, so an extra space would
 * shift each later colour to the wrong property.
 */
const paletteOf = (rows: string[]) =>
  rows
    .flatMap((row) => row.split(" "))
    .map((colour, i) => `${MATERIAL_PROPERTIES[i]}:${colour}`)
    .join(";");

/**
 * The order counts: tinted reads its shares and grounds by the same index.
 */
const TUBE_PIECES = [
  ["body", "fill"],
  ["shine", "fill"],
  ["shade", "fill"],
  ["edge", "stroke"],
];

export function materialCss(): string {
  // The bare dark rule is the fallback; the themed selectors are more specific and override it.
  return [
    ...Object.entries(MATERIALS).flatMap(([name, { light, dark }]) => [
      `[data-mat="${name}"]{${paletteOf(dark)}}`,
      `.iso[data-theme="light"] [data-mat="${name}"]{${paletteOf(light)}}`,
      `.iso[data-theme="dark"] [data-mat="${name}"]{${paletteOf(dark)}}`,
    ]),
    ...TUBE_PIECES.map(([piece, paint]) => `[data-mat] .tb-${piece}{${paint}:var(--mat-${piece})}`),
  ].join("\n");
}

/**
 * The position gives the step: "top" in fifth place becomes --tn-4:var(--iso-top).
 */
const rampOf = (keys: string[]) => keys.map((key, step) => `--tn-${step}:var(--iso-${key})`).join(";");

/** The four pieces of a tube, each with its share of the hue's ink and the colour it is mixed with. */
const tinted = (selector: string, shares: number[], grounds: string[]) =>
  TUBE_PIECES.map(
    ([piece, paint], i) =>
      `${selector} .tb-${piece}{${paint}:color-mix(in srgb,var(--tb-ink) ${shares[i]}%,var(--${grounds[i]}))}`,
  );

/**
 * Without data-b, a face blends steps 0 and 1; band 3 blends 3 and 4. With --f at 0.25 the tone is
 * 75% --ta and 25% --tb.
 */
export function runtimeCss(): string {
  const ramp = rampOf(["shade-0", "shade-1", "shade-2", "shade-3", "top"]);
  const tone = "color-mix(in srgb,var(--ta),var(--tb) calc(var(--f,0)*100%))";
  return [
    `.iso-live{${ramp}}`,
    // A custom property is resolved where it is declared, so a material needs the ramp once more.
    `.iso-live [data-mat]{${ramp}}`,
    `.iso-live [data-lit]{${rampOf(["lit-shade", "lit-shade", "lit-shade", "lit-shade", "lit-top"])}}`,
    `.iso-tn{stroke-width:0.4;stroke-linejoin:round;--ta:var(--tn-0);--tb:var(--tn-1);fill:${tone};stroke:${tone}}`,
    ...[1, 2, 3].map(
      (band) => `.iso-tn[data-b="${band}"]{--ta:var(--tn-${band});--tb:var(--tn-${band + 1})}`,
    ),
    materialCss(),
    ...["red", "green", "blue"].map((hue) => `.tb[data-hue="${hue}"]{--tb-ink:var(--iso-${hue})}`),
    ...tinted(".tb[data-hue]", [54, 16, 30, 38], ["iso-shade-2", "iso-top", "iso-hi", "iso-hi"]),
    ...tinted(
      ".tb[data-hue][data-mat]",
      [62, 22, 46, 30],
      ["mat-body", "mat-shine", "mat-shade", "mat-edge"],
    ),
    ".iso-turn{position:relative}",
    ".iso-turn>.iso-layer{position:absolute;inset:0;width:100%;height:100%;pointer-events:none}",
  ].join("\n");
}
