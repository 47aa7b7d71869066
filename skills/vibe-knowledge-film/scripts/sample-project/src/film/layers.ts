// ---- The 2-D layers. All drawing is in a frame of 1920 × 1080, whatever the size in pixels ----
import { PH, PW } from "./project";

export const C = {
  bg: "#07060a",
  ivory: "#EDE6D6",
  gold: "#D9B46A",
  bright: "#F2D38C",
  dim: "rgba(237,230,214,0.45)",
  faint: "rgba(237,230,214,0.16)",
  red: "#B8432F",
};
export const SERIF = '"Songti SC","STSong",serif';
export const SANS = '"PingFang SC","Heiti SC",sans-serif';

await Promise.allSettled(
  [`600 44px ${SANS}`, `700 120px ${SERIF}`, `400 30px ${SERIF}`].map((font) => document.fonts.load(font)),
);

export const canvasOf = (id: string) => document.getElementById(id) as HTMLCanvasElement;

/** Drawn by the processor: the same bytes in any order, and far quicker where there is no GPU. */
export const surface = (width: number, height: number, canvas = document.createElement("canvas")) =>
  Object.assign(canvas, { width, height }).getContext("2d", {
    willReadFrequently: true,
  }) as CanvasRenderingContext2D;

export const [bg, ui] = ["bg", "ui"].map((id) => surface(PW, PH, canvasOf(id)));
for (const layer of [bg, ui]) layer.scale(PW / 1920, PH / 1080);

export function withStops(gradient: CanvasGradient, ...stops: [number, string][]) {
  for (const stop of stops) gradient.addColorStop(...stop);
  return gradient;
}

export function fillBox(
  on: CanvasRenderingContext2D,
  style: CanvasRenderingContext2D["fillStyle"],
  x = 0,
  y = 0,
  w = 1920,
  h = 1080,
) {
  on.fillStyle = style;
  on.fillRect(x, y, w, h);
}

export function fillDisc(
  on: CanvasRenderingContext2D,
  style: string | CanvasGradient,
  x: number,
  y: number,
  r: number,
) {
  on.fillStyle = style;
  on.beginPath();
  on.arc(x, y, r, 0, 2 * Math.PI);
  on.fill();
}

/** Draws on the UI layer at this alpha. No state that `draw` sets outlasts it, not even when it throws. */
export function faded(alpha: number, draw: () => void, state: Partial<CanvasRenderingContext2D> = {}): void {
  if (alpha <= 0) return;
  ui.save();
  try {
    Object.assign(ui, { globalAlpha: alpha }, state);
    draw();
  } finally {
    ui.restore();
  }
}

export interface TextOptions {
  size?: number;
  font?: string;
  weight?: number;
  color?: string | CanvasGradient;
  align?: CanvasTextAlign;
  alpha?: number;
  spacing?: number;
  base?: CanvasTextBaseline;
  halo?: boolean;
}

export function text(s: string, x: number, y: number, options: TextOptions = {}): void {
  const {
    size = 30,
    font = SANS,
    weight = 400,
    color = C.ivory,
    align = "left",
    alpha = 1,
    spacing = 0,
    base = "alphabetic",
    halo,
  } = options;
  faded(ui.globalAlpha * alpha, () => {
    Object.assign(ui, {
      font: `${weight} ${size}px ${font}`,
      fillStyle: color,
      textAlign: align,
      textBaseline: base,
    });
    if (spacing) ui.letterSpacing = `${spacing}px`;
    if (halo) {
      Object.assign(ui, {
        lineJoin: "round",
        strokeStyle: "rgba(7,6,10,0.92)",
        lineWidth: Math.max(6, 0.32 * size),
      });
      ui.strokeText(s, x, y);
    }
    ui.fillText(s, x, y);
  });
}

// Options of `text` that the scenes share: a number that matters, a word of explanation, a remark on a chart.
export const FIGURE: TextOptions = { font: SERIF, weight: 700, color: C.bright };
export const NOTE: TextOptions = { size: 22, color: C.dim };
export const REMARK: TextOptions = { size: 26, weight: 600, color: C.bright, halo: true };
