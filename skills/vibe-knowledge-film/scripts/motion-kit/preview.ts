// Plays an example (?scene=coin&fps=24), or shows one time of it (&t=2.5).
import type { Scene } from "./examples/board";

declare const MotionExamples: Record<string, Scene | undefined>;

function preview(scene: Scene, query: URLSearchParams) {
  const canvas = document.getElementById("c") as HTMLCanvasElement;
  const ctx = canvas.getContext("2d", { willReadFrequently: true }) as CanvasRenderingContext2D;
  function draw(t: number) {
    // Clears what an earlier time left on the canvas and in its settings, where the browser has
    // `reset`; together with `save` and `restore`, it lets times be drawn in any order.
    ctx.reset?.();
    ctx.save();
    scene.draw(ctx, t, canvas.width, canvas.height);
    ctx.restore();
  }
  function renderAt(t: number) {
    draw(t);
    return canvas.toDataURL("image/png");
  }
  Object.assign(window, { renderAt, filmReady: true });
  // One time is drawn once, without starting the loop; a text that is no number counts as 0.
  if (query.has("t")) return draw(Number(query.get("t")) || 0);

  const fps = Number(query.get("fps")) || 24;
  const began = performance.now();
  function play(now: number) {
    // A refresh may carry a time from just before the start.
    const elapsed = (Math.max(0, now - began) / 1000) % scene.duration;
    // Rounds down to the frame grid, as a rendered film would show it: 1.03 s at 24 fps is frame
    // 24, drawn as 1 s.
    draw(Math.floor(elapsed * fps) / fps);
    requestAnimationFrame(play);
  }
  play(began);
}

const asked = new URLSearchParams(location.search);
const name = asked.get("scene") ?? "coin";
const chosen = MotionExamples[name];
// A name can belong to something that is not a scene, so `draw` is asked for as well.
if (chosen?.draw) preview(chosen, asked);
else document.body.textContent = `There is no scene named "${name}".`;
