// Changes to a page's surroundings, made before its own scripts run.

/** A canvas marked `data-check` is a tool's own, and keeps its WebGL. */
export function refuseWebGL(): void {
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (
    this: HTMLCanvasElement,
    kind: string,
    ...rest: unknown[]
  ) {
    return String(kind).includes("webgl") && !this.dataset.check
      ? null
      : Reflect.apply(getContext, this, [kind, ...rest]);
  };
}

/** Lets `__isoSlow(factor)` set the pace of the frame clock and of `performance.now`. Timers and CSS keep theirs. */
export function holdClock(): void {
  const realNow = performance.now.bind(performance);
  const realFrame = requestAnimationFrame;
  let [factor, realSince, shownSince] = [1, 0, 0];
  // A frame's time may lie just before the change of pace, and must not run backward for it.
  const shown = (real: number) => shownSince + Math.max(0, real - realSince) * factor;
  performance.now = () => shown(realNow());
  window.requestAnimationFrame = (callback) => realFrame((time) => callback(shown(time)));
  Object.assign(window, {
    __isoSlow(next: number) {
      const now = realNow();
      [factor, realSince, shownSince] = [next, now, shown(now)];
    },
  });
}
