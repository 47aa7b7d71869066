/** A boundary belongs to the later shot, the film's end to the last; a gap to none. */
export function shotAtTime<Shot extends { start: number; end: number }>(
  shots: Shot[],
  time: number,
): Shot | undefined {
  if (!Number.isFinite(time)) return undefined;
  let [low, high] = [0, shots.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (Number(shots[middle].start) <= time) low = middle + 1;
    else high = middle;
  }
  const shot = shots[low - 1];
  return shot && (time < shot.end || (low === shots.length && time === shot.end)) ? shot : undefined;
}
