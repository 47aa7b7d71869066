// The elements of each kind of part, in painting order. The compiler writes one element a role, and the
// mount finds it again by the role's name.
import type { PartData } from "./data";
import type { TurnRole } from "./records";

/**
 * Used only where the spec gives no count; an explicit 0 is kept and yields no slots.
 */
export const DEFAULT_SLOTS = 6;

const path = (name: string, cls: string, more: Partial<TurnRole> = {}): TurnRole => ({
  name,
  type: "path",
  cls,
  ...more,
});

const numbered = (prefix: string, count: number, role: Omit<TurnRole, "name">): TurnRole[] =>
  Array.from({ length: count }, (_, i) => ({ name: prefix + i, ...role }));

/**
 * The roles are built before `present` is tested, so arguments must cope with absent data, as
 * `ribs?.tone` does.
 */
const when = (present: unknown, ...roles: TurnRole[]) => (present ? roles : []);

/**
 * List order is both painting order and the index into the frame's lists, so moving a role changes
 * what lies on top. Names must stay unique within a part, because runs look roles up by name.
 */
export function rolesOf(part: PartData): TurnRole[] {
  const { tone = "hi", crease: creaseTone = "faint", details: { seams, ribs } = {} } = part;
  // The prefix also picks the count: "v" reads the bevel slots, "r" the rib slots.
  const slots = (prefix: "v" | "r", cls: string, slotTone: string) =>
    numbered(prefix, part.spec.slots?.[prefix === "v" ? "bevel" : "ribs"] ?? DEFAULT_SLOTS, {
      type: "slot",
      cls,
      tone: slotTone,
    });
  const faces = (count: number) => numbered("f", count, { type: "face" });
  const fill = path("fill", "iso-fill");
  const sheets = [0, 1, 2, 3].map((shade) => path(`s${shade}`, "iso-shade", { shade }));
  const crease = when(creaseTone !== "none", path("crease", "iso-line iso-crease", { tone: creaseTone }));
  const inner = path("inner", "iso-line", { tone: "faint" });
  const ribSlots = when(ribs, ...slots("r", "iso-line", ribs?.tone ?? "lo"));
  const planes = numbered("plane", part.planes?.length ?? 0, { type: "plane" });
  const dots = (part.dots ?? []).map(
    (dot, i): TurnRole => ({ name: `c${i}`, type: "dot", tone: dot.tone ?? "mid", size: dot.size ?? 0.5 }),
  );
  const onTop = [...planes, path("edge", "iso-line iso-edge", { tone }), ...dots];
  // Discs are numbered before they are filtered, so a name stays tied to its end: [false, true]
  // leaves only k1.
  const revolved = (discs: boolean[]) => [
    fill,
    ...sheets,
    path("s4", "iso-top"),
    ...numbered("k", 2, { type: "face" }).filter((_, end) => discs[end]),
    ...crease,
    ...when(seams?.length || ribs?.seams, inner),
    ...ribSlots,
    ...onTop,
  ];

  switch (part.kind) {
    case "prism":
      // The ring holds two numbers a corner. Twelve numbers give 6 side faces, plus 2 more without
      // `up`, or a separate top element with it. A crease tone of "none" drops the bevel slots
      // along with the crease.
      return [
        fill,
        ...faces(part.spec.ring.length / 2 + (part.spec.up ? 0 : 2)),
        ...when(part.spec.up, { name: "top", type: "xform", cls: "iso-top" }),
        ...crease,
        ...when(part.spec.bevel && crease.length, ...slots("v", "iso-line iso-bevel", creaseTone)),
        ...when(seams?.length, inner),
        ...onTop,
      ];
    case "round":
      return revolved(part.spec.ends.map((end) => end === "flat"));
    case "lathe":
      return revolved(part.spec.caps);
    case "ball":
      return [fill, ...sheets, ...faces(part.spec.flats.length), ...crease, ...onTop];
    case "tube":
      return [
        path("body", "tb-body"),
        ...when(part.spec.wide, path("shine", "tb-shine"), path("shade", "tb-shade")),
        ...when(part.spec.rings, ...slots("r", "tb-ring", part.spec.rings?.tone ?? "lo")),
        path("edges", "iso-line tb-edge", { tone }),
      ];
    case "fixed":
      return [{ name: "move", type: "self" }, ...ribSlots, ...planes, ...dots];
    // Other kinds get no elements here, so their per-role lists are empty.
    default:
      return [];
  }
}
