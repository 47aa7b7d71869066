type Box = { x: number; y: number; width: number; height: number };

/** As far as a new node stands from the handle's node: a picture grows when it arrives. */
const GAP = 100;
/** A node's name stands above it. */
const CLEARANCE = 24;

/** The place that is given, else the nearest one below it or (unless `column`) to its right where the box covers nothing. */
export function freePlace(box: Box, others: Box[], column = false): Box {
  const covered = (at: Box) =>
    others.find(
      (other) =>
        at.x < other.x + other.width + CLEARANCE &&
        at.x + at.width + CLEARANCE > other.x &&
        at.y < other.y + other.height + CLEARANCE &&
        at.y + at.height + CLEARANCE > other.y,
    );
  const below = { ...box };
  for (let other = covered(below); other; other = covered(below)) below.y = other.y + other.height + GAP;
  if (column) return below;
  const right = { ...box };
  for (let other = covered(right); other; other = covered(right)) right.x = other.x + other.width + GAP;
  return right.x - box.x < below.y - box.y ? right : below;
}
