import type { Run } from "./runs";

interface Course {
  from: number;
  ceiling?: number;
  step?: number;
  interval?: number;
}

/**
 * Lets the bar of a run move whose real progress nobody reports; answers how to stop it. A queued node holds still:
 * it waits for its turn. One that has its result while that is still being written stays full.
 */
export function startProgressTicker(
  run: Run,
  { from, ceiling = 88, step = 5, interval = 1200 }: Course,
): () => void {
  let value = from;
  const timer = setInterval(() => {
    if (!run.isCurrent()) return clearInterval(timer);
    if (run.node()?.status !== "generating") return;
    value = Math.min(ceiling, value + step);
    run.show({ progress: Math.round(value) });
  }, interval);
  return () => clearInterval(timer);
}
