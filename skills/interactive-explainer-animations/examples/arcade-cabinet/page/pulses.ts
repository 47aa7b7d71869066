// A band of light that runs along the pieces of a cable.
import { all } from "./figure";

const routes = new Map<string | undefined, SVGElement[]>();
// Sorted as numbers, since as text chunk 10 would come before chunk 2.
for (const chunk of all("[data-route]").sort((a, b) => Number(a.dataset.chunk) - Number(b.dataset.chunk))) {
  routes.set(chunk.dataset.route, [...(routes.get(chunk.dataset.route) ?? []), chunk]);
}

/**
 * A negative t is a delay that still runs.
 */
let pulses: { route: string; t: number; seconds: number }[] = [];

export function pulse(route: string, delay = 0, seconds = 0.5) {
  if (routes.has(route)) pulses.push({ route, t: -delay, seconds });
}

/** Answers whether a pulse remains. */
export function drawPulses(dt: number) {
  if (pulses.length === 0) return false;
  for (const one of pulses) one.t += dt;
  pulses = pulses.filter(({ t, seconds }) => t < 1.25 * seconds);
  // Goes through idle routes too, so a finished pulse leaves no chunk hot.
  for (const [name, chunks] of routes) {
    const heads = pulses
      .filter(({ route, t }) => route === name && t >= 0)
      .map(({ t, seconds }) => (t / seconds) * (chunks.length + 1));
    // With 4 chunks, halfway through the pulse, the head is at 2.5 and chunks 1, 2 and 3 are hot.
    for (const [i, chunk] of chunks.entries()) {
      chunk.toggleAttribute(
        "data-hot",
        heads.some((head) => Math.abs(i - head + 0.5) < 1.1),
      );
    }
  }
  return pulses.length > 0;
}
