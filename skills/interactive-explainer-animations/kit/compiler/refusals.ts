import { len3, type Point3, unit3 } from "../geometry/vectors";

export function refuse(message: string): never {
  throw new Error(`turning: ${message}`);
}

/** Fields that hold records of the scene, which have been checked already. */
const RECORDS = new Set(["group", "layer", "parent", "part"]);

/** The checks and the proofs would pass over such a number in silence. `who` is "part x" or "group x". */
export function mustBeFinite(who: string, fields: object) {
  const isSound = (value: unknown): boolean =>
    typeof value === "number"
      ? Number.isFinite(value)
      : !value || typeof value !== "object" || Object.values(value).every(isSound);
  for (const [field, value] of Object.entries(fields)) {
    if (!RECORDS.has(field) && !isSound(value)) refuse(`${who} has a number that is not finite in ${field}`);
  }
}

export function mustBeGiven(who: string, fields: Record<string, unknown>) {
  for (const [field, value] of Object.entries(fields))
    if (value === undefined || value === null) refuse(`${who} needs ${field}`);
}

export function mustBeAboveZero(who: string, fields: Record<string, number>) {
  for (const [field, value] of Object.entries(fields))
    if (!(value > 0)) refuse(`${who} needs ${field} above 0`);
}

export function directionOf(who: string, field: string, vector: Point3 | undefined): Point3 {
  if (!vector || !(len3(vector) > 1e-12)) refuse(`${who} needs ${field} that is not zero`);
  return unit3(vector);
}
