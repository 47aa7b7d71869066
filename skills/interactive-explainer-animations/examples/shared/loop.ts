// What every page script does: a frame loop that sleeps, a tour that input takes over, and its return after a pause.

const MARGIN = "120px 0px";
/** A page that stalled goes on without a jump. */
const LONGEST_FRAME = 1 / 30;

const stillness = matchMedia("(prefers-reduced-motion: reduce)");

export const isCalm = () => stillness.matches;
export const onCalmChange = (changed: () => void) => stillness.addEventListener("change", changed);

export interface LoopOptions {
  stage: Element;
  /** One frame; `dt` is in seconds. Answers whether something still moves. While the tour runs, frames come anyway. */
  tick(dt: number): boolean;
  /** Milliseconds from the last input to the tour's return. */
  idle?: number;
  /** How far outside the view the stage still counts as visible. */
  margin?: string;
  /** Input has stopped a running tour. */
  onTakeOver?(): void;
  /** The tour returns: set its clock. */
  onResume?(): void;
  /** While this holds, the return is put off by another `idle`. */
  busy?(): boolean;
}

export interface Loop {
  touring: boolean;
  readonly visible: boolean;
  /** Wakes the loop, if the stage is in view. */
  run(): void;
  /** Call it first on every input. It also wakes the loop. */
  takeOver(): void;
  /** Stops the tour until after the next input. */
  hold(): void;
}

export function figureLoop(options: LoopOptions): Loop {
  const { stage, tick, idle = 3600, margin = MARGIN, onTakeOver, onResume, busy } = options;
  const loop = { touring: !isCalm(), visible: false, run, takeOver, hold };
  let pending = false;
  let last: number | undefined;
  let timer: number | undefined;

  function frame(now: number) {
    const dt = last === undefined ? 1 / 60 : Math.min((now - last) / 1000, LONGEST_FRAME);
    last = now;
    let moving = false;
    try {
      moving = tick(dt) || loop.touring;
    } finally {
      pending = moving && loop.visible;
      if (pending) requestAnimationFrame(frame);
    }
  }

  function run() {
    if (pending || !loop.visible) return;
    pending = true;
    last = undefined;
    requestAnimationFrame(frame);
  }

  function resumeLater() {
    window.clearTimeout(timer);
    timer = window.setTimeout(() => {
      if (isCalm()) return;
      if (busy?.()) return resumeLater();
      loop.touring = true;
      onResume?.();
      run();
    }, idle);
  }

  function takeOver() {
    if (loop.touring) {
      loop.touring = false;
      onTakeOver?.();
    }
    resumeLater();
    run();
  }

  function hold() {
    loop.touring = false;
    window.clearTimeout(timer);
  }

  new IntersectionObserver(
    (entries) => {
      loop.visible = entries[entries.length - 1].isIntersecting;
      run();
    },
    { rootMargin: margin },
  ).observe(stage);
  return loop;
}
