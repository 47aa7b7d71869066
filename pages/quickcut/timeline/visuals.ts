// A clip's frames and its waveform. Only the part near the view is painted: a surface as wide as a long clip stays blank.
import type { Clip } from "../../../common/quickcut/clips";
import { clipLength } from "../../../common/quickcut/timeline";
import { type Meta, metaOf, spriteFrame } from "../media";
import { state } from "../state";

const BAR_STEP = 3;
/** So that no seam shows between tiles. */
const OVERLAP = 0.6;

interface Area {
  context: CanvasRenderingContext2D;
  /** The painted part, in the clip's own pixels. */
  left: number;
  right: number;
  width: number;
  height: number;
}

/**
 * A clip too short for 12 pixels is drawn wider than its time.
 */
export const clipWidth = (clip: Clip) => Math.max(12, Math.round(clipLength(clip) * state.px));

function tile(
  { context, left, right }: Area,
  step: number,
  shade: [height: number, opacity: number],
  draw: (x: number) => void,
) {
  // Begins at a multiple of the step, so the tiles keep their places whichever part is painted:
  // left 250 with step 100 begins at 200.
  for (let x = Math.floor(left / step) * step; x < right; x += step) draw(x);
  const gradient = context.createLinearGradient(0, 0, 0, shade[0]);
  gradient.addColorStop(0, `rgb(0 0 0 / ${shade[1]})`);
  gradient.addColorStop(1, "transparent");
  context.fillStyle = gradient;
  context.fillRect(left, 0, right - left, shade[0]);
}

function drawWaveformBars(
  { context, left, right, width, height }: Area,
  clip: Clip,
  meta: Meta,
  band: number,
  isStanding: boolean,
) {
  // Until the source's length is known, the clip's own `duration` stands in.
  const length = meta.duration || clip.duration;
  // Bars too keep to multiples of the step, or they would shift with each scroll: left 100 begins
  // at 99.
  for (let x = left - (left % BAR_STEP); x < right; x += BAR_STEP) {
    // Pixel to source time to peak: in 2, a length of 4 s and x 128 of 256 give second 4, which is
    // peak 400 of 1000 in a source of 10 s. Past the last peak it counts as silence.
    const peak =
      meta.peaks[Math.floor(((clip.in + (x / width) * clipLength(clip)) / length) * meta.peaks.length)] ?? 0;
    // Peaks run to 100: 50 in a band of 13 gives 6.5 pixels. Silence still leaves a line of one
    // pixel.
    const bar = Math.max(1, (peak / 100) * band);
    context.fillRect(x, isStanding ? height - bar : (height - bar) / 2, BAR_STEP - 1, bar);
  }
}

function paint(area: Area, clip: Clip, meta: Meta) {
  const { context, left, right, width, height } = area;
  const { sprite, image } = meta;
  if (clip.kind === "image" && image) {
    const step = Math.max(28, (height * meta.width) / meta.height);
    tile(area, step, [24, 0.26], (x) => context.drawImage(image, x, 0, step + OVERLAP, height));
  }
  if (clip.kind === "video" && sprite) {
    const step = Math.max(24, Math.round((height * sprite.frameW) / sprite.frameH));
    tile(area, step, [26, 0.28], (x) => {
      // Each tile shows the moment at its middle; the last may reach past the clip's edge and is
      // held at its end.
      const time = clip.in + Math.min(1, (x + step / 2) / width) * clipLength(clip);
      context.drawImage(sprite.image, ...spriteFrame(clip, sprite, time), x, 0, step + OVERLAP, height);
    });
  }
  if (meta.peaks.length === 0) return;
  if (clip.kind === "audio") {
    context.fillStyle = `rgb(255 255 255 / ${clip.muted ? 0.18 : 0.7})`;
    drawWaveformBars(area, clip, meta, height - 10, false);
  } else if (!clip.muted) {
    context.fillStyle = "rgb(0 0 0 / 0.45)";
    context.fillRect(left, height - 15, right - left, 15);
    context.fillStyle = "rgb(255 255 255 / 0.8)";
    drawWaveformBars(area, clip, meta, 13, true);
  }
}

/** `near`: the stretch of the lanes that is worth painting, in pixels. */
export function paintClipVisual(
  surface: HTMLCanvasElement,
  clip: Clip,
  near: [number, number],
  height: number,
): void {
  const meta = metaOf(clip.src);
  const width = clipWidth(clip);
  const x = clip.start * state.px;
  // From lane pixels to the clip's own: near 200 to 2600, a clip starting at 320 and 640 wide is
  // painted from 0 to 640.
  const left = Math.max(0, Math.floor(near[0] - x));
  // Out of reach, or with nothing known of its source, the stretch is empty and the surface
  // shrinks to no width.
  const right = meta ? Math.max(left, Math.min(width, Math.ceil(near[1] - x))) : left;
  const ratio = Math.min(2, devicePixelRatio);
  const [w, h] = [right - left, height].map((side) => Math.round(side * ratio));
  // Setting a size wipes and rebuilds the canvas even when it is the same, so it is done just on a
  // change.
  if (surface.width !== w || surface.height !== h) Object.assign(surface, { width: w, height: h });
  if (!meta || w === 0) return;
  Object.assign(surface.style, { left: `${left}px`, width: `${right - left}px` });
  const context = surface.getContext("2d")!;
  // Shifts the origin so that drawing uses the clip's own pixels: `left` falls on the canvas's
  // first column.
  context.setTransform(ratio, 0, 0, ratio, -left * ratio, 0);
  context.clearRect(left, 0, right - left, height);
  paint({ context, left, right, width, height }, clip, meta);
}
