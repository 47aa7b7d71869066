/** A timer that comes later than this found the computer asleep. */
const ASLEEP = 5000;
/** Timers hold no more, and ring at once when they are given it. */
const LONGEST = 2 ** 31 - 1;

/**
 * Rings when so many milliseconds have passed in which something could happen. After a sleep they begin anew: what came
 * meanwhile is read only after the timers, and a program that slept too needs the time that it had left.
 */
export function startLimit(given: number, ring: () => void) {
  const ms = Math.min(given, LONGEST);
  let begun = performance.now();
  const timer = setTimeout(() => {
    if (performance.now() - begun > ms + ASLEEP) renew();
    else ring();
  }, ms);
  function renew() {
    begun = performance.now();
    timer.refresh();
  }
  return { renew, stop: () => clearTimeout(timer) };
}
