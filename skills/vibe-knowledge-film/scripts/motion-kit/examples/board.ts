/*
 * Gives the example scenes their common shape and the tools they draw with. A scene is a set of
 * functions of time: some are measured by the checks, and `draw` makes the picture from the same
 * motion. In `draw`, `board` has to come first, since it paints the background over the whole
 * canvas. The tools it returns keep that frame's camera, so they are made anew for each frame, and
 * what is drawn later covers what came before.
 */
import * as Motion from "../motion";

export interface Scene {
  name: string;
  duration: number;
  /**
   * Spans [from, to] in seconds in which the picture may stand still.
   */
  pauses: Motion.Vector[];
  /**
   * Times at which the velocity of `track` may change at once, as in an impact.
   */
  contacts?: number[];
  /**
   * Spans [from, to] in which `track` passes from one path to the next; equal ends mark an
   * instant.
   */
  handoffs: Motion.Vector[];
  track: Motion.Moving;
  camera: ReturnType<typeof Motion.camera>;
  /**
   * Compared as JSON between seeks, so it has to follow from `t` alone.
   */
  state(t: number): unknown;
  /**
   * Points in screen pixels; a frame counts as still when none of them moves enough.
   */
  movers(t: number, W: number, H: number): Motion.Vector[];
  draw(ctx: CanvasRenderingContext2D, t: number, W: number, H: number): void;
}

export const GOLD = "#D9B46A";
export const IVORY = "#EDE6D6";
export const DIM = "rgba(237,230,214,0.45)";

/** Keys from rows of [time, value, velocity]. */
export const keysOf = (...rows: [number, Motion.Value, Motion.Value?][]) =>
  rows.map(([t, v, d]) => ({ t, v, d }));

/** Clears the frame, and draws in world units through the camera. A length times `px` is one in screen pixels. */
export function board(ctx: CanvasRenderingContext2D, cam: Motion.Vector, W: number, H: number) {
  const zoom = cam[2];
  const onScreen = (point: Motion.Vector) => Motion.project(cam, point, W, H) as [number, number];
  ctx.fillStyle = "#07060a";
  ctx.fillRect(0, 0, W, H);

  // With a width the shape is stroked, without one filled.
  function paint(colour: string, width: number | undefined, trace: () => void) {
    ctx.beginPath();
    trace();
    Object.assign(ctx, { fillStyle: colour, strokeStyle: colour, lineWidth: (width ?? 1) * zoom });
    if (width) ctx.stroke();
    else ctx.fill();
  }
  return {
    px: 1 / zoom,
    line: (points: Motion.Vector[], colour: string, width: number) =>
      paint(colour, width, () => {
        // On an empty path `lineTo` acts as `moveTo`, so the first point needs no case of its own.
        for (const point of points) ctx.lineTo(...onScreen(point));
      }),
    ellipse: (centre: Motion.Vector, [rx, ry = rx, turn = 0]: number[], colour: string, width?: number) =>
      paint(colour, width, () =>
        ctx.ellipse(...onScreen(centre), rx * zoom, ry * zoom, turn, 0, 2 * Math.PI),
      ),
    box: (corner: Motion.Vector, [w, h]: number[], colour: string, width?: number) =>
      paint(colour, width, () => ctx.rect(...onScreen(corner), w * zoom, h * zoom)),
    label(
      words: string,
      at: Motion.Vector,
      size: number,
      globalAlpha: number,
      fillStyle = IVORY,
      weight = 600,
    ) {
      Object.assign(ctx, { globalAlpha, fillStyle, font: `${weight} ${size * zoom}px sans-serif` });
      ctx.fillText(words, ...onScreen(at));
      // Without this, shapes drawn after a faded label would be faded too.
      ctx.globalAlpha = 1;
    },
    // Stays at a fixed place and size, as it does not go through the camera.
    footer(words: string) {
      Object.assign(ctx, { fillStyle: DIM, font: "13px sans-serif" });
      ctx.fillText(words, 16, H - 16);
    },
  };
}
