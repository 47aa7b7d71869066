export interface Bar {
  x: number;
  width: number;
  /** Half its height, from 0 to 1 of the room there is. */
  level: number;
  color: string;
  opacity?: number;
}

/** A colour of the theme. */
export const themeColor = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name);

/** Draws bars around the centre line; `layout` is told the width that there is. */
export function drawBars(surface: HTMLCanvasElement, layout: (width: number) => Bar[]): void {
  const context = surface.getContext("2d");
  const { clientWidth: width, clientHeight: height } = surface;
  if (!context || width === 0) return;
  const scale = window.devicePixelRatio || 1;
  const [fullWidth, fullHeight] = [Math.round(width * scale), Math.round(height * scale)];
  // Setting the size clears the surface even when it stays the same.
  if (surface.width !== fullWidth) surface.width = fullWidth;
  if (surface.height !== fullHeight) surface.height = fullHeight;
  context.setTransform(scale, 0, 0, scale, 0, 0);
  context.clearRect(0, 0, width, height);
  for (const bar of layout(width)) {
    const half = Math.max(1, Math.min(1, bar.level) * (height / 2 - 2));
    context.globalAlpha = bar.opacity ?? 1;
    context.fillStyle = bar.color;
    context.beginPath();
    context.roundRect(bar.x, height / 2 - half, bar.width, 2 * half, bar.width / 2);
    context.fill();
  }
}

const SLOT = 4;

/** What was just heard; it grows from the left, then the newest pushes the oldest out. */
export function drawLevels(surface: HTMLCanvasElement, levels: number[]): void {
  const [track, voice] = [themeColor("--line-1"), themeColor("--danger")];
  drawBars(surface, (width) => {
    const slots = Math.max(16, Math.floor(width / SLOT));
    const heard = levels.slice(-slots);
    return Array.from({ length: slots }, (_, index) => {
      const place = { x: index * SLOT, width: 2.6 };
      const level = heard[index];
      if (level === undefined) return { ...place, level: 0, color: track };
      const opacity = level < 0.04 ? 0.42 : 0.5 + (0.5 * (index + 1)) / heard.length;
      // Silence keeps a short bar, so that the row reads as one line.
      return { ...place, level: Math.max(0.1, level), color: voice, opacity };
    });
  });
}

/** A whole take; what was played is coloured. */
export function drawPeaks(surface: HTMLCanvasElement, peaks: number[], progress: number): void {
  const [played, rest] = [themeColor("--danger"), themeColor("--text-3")];
  drawBars(surface, (width) => {
    const step = width / peaks.length;
    const bar = Math.min(3, Math.max(1.4, step * 0.62));
    return peaks.map((peak, index) => ({
      x: index * step,
      width: bar,
      level: Math.max(1.4 * peak, 0.03),
      color: progress > 0 && (index * step + bar / 2) / width <= progress ? played : rest,
    }));
  });
}
