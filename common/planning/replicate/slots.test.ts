/*
 * Pins down which slots a cast yields with their titles and frames, how a picture is cropped
 * upright around a box, and how a cast told for one list of shots is carried over to another. The
 * first table goes through plevikSlotPlan and plevikSlotTitle together. The later tests give
 * onPlan a cast with the spans it was made for, then the spans of the plan that is to use it.
 */
import { expect, it } from "vitest";
import type { ShotCast } from "../../records/shots";
import { evenlyChosen, onPlan } from "./recognition";
import { plevikSlotPlan, plevikSlotTitle, portraitAround } from "./slots";

const FRAMES = ["f1", "f2", "f3", "f4"];
const seen = (name: string, frames: number[], more = {}) => ({ name, frames, ...more });

it.each<[Partial<ShotCast>, string, string[]]>([
  [
    {},
    "",
    ["主角 A · 固定人物（选填） f1", "主推商品 · 核心商品/道具（选填） f1", "场景 1 · 固定背景（选填） f1"],
  ],
  [
    {
      roles: [
        seen("乙", [1, 3]),
        seen("甲", [1, 2, 4], { bestFrame: 1, bbox: [0, 0, 500, 500], tier: "lead" }),
      ],
    },
    "role",
    ["主角 A · 甲 f4", "重要角色 B · 乙 f3"],
  ],
  [
    {
      roles: [
        seen("角色 A", [2, 3], { bestFrame: 2, bbox: [0, 0, 500, 500] }),
        seen("乙", [2]),
        seen("丙", [9]),
        seen("丁", []),
      ],
    },
    "role",
    ["角色 A f2 boxed", "重要角色 B · 乙 f2", "配角 C · 丙 f4"],
  ],
  [{ products: [seen("旧锅", [1], { tier: "prop" }), seen("新锅", [2])] }, "product", ["主推商品 · 新锅 f2"]],
  [{ products: [seen("旧锅", [1], { tier: "prop" })] }, "product", ["对比道具 · 旧锅 f1"]],
  [
    { scenes: [seen("场景 1", [1]), seen("场景 2", [2]), seen("厨房", [3])] },
    "scene",
    ["场景 1 f1", "场景 2 · 厨房 f3"],
  ],
])("the slots of cast %#", (cast, kind, expected) => {
  const slots = plevikSlotPlan(cast, FRAMES).filter((slot) => slot.kind.startsWith(kind));
  expect(slots.map((slot) => `${plevikSlotTitle(slot)} ${slot.preview}${slot.bbox ? " boxed" : ""}`)).toEqual(
    expected,
  );
});

it("crops upright around a box, inside the picture", () => {
  const region = portraitAround([100, 200, 500, 800], 1080, 1920);
  // The sides span 216 to 864, which an 18% margin widens to 99 to 981. A width of 881 asks for a
  // height of 1175, whose centred top would be at -12 and is moved to 0.
  expect(Object.values(region ?? {}).map(Math.round)).toEqual([99, 0, 881, 1175]);
  // A height of 30 thousandths is under the 35 that a box needs.
  expect(portraitAround([100, 200, 130, 800], 1080, 1920)).toBeUndefined();
});

const spans = (...bounds: number[]) =>
  bounds.slice(1).map((end, at) => ({ start: bounds[at], end, frameSrc: "" }));
const TOLD = { hook: "", rhythm: "", protagonistSummary: "", shotRoles: ["开", "合"] };

it.each([
  ["as they were", [0, 6, 16, 24], ["门口", "柜台", "街上"]],
  ["with one more", [0, 6, 11, 16, 24], ["门口", "柜台", "", "街上"]],
  ["with much later cuts", [0, 12, 19, 24], ["门口", "柜台", "街上"]],
  ["with earlier cuts", [0, 5, 13, 24], ["门口", "柜台", "街上"]],
  ["with two joined", [0, 16, 24], ["门口", "街上"]],
  ["with a later cut and one more before it", [0, 3.5, 7, 16, 24], ["门口", "", "柜台", "街上"]],
])("shots %s are staged as each was seen, and an added one not as its neighbour", (_, cuts, staged) => {
  const analysis = { ...TOLD, shotVisuals: ["门口", "柜台", "街上"] };
  const cast = { roles: [], products: [], scenes: [], analysis };
  const { analysis: told } = onPlan({ cast, shots: spans(0, 6, 16, 24) }, spans(...cuts));
  expect(told?.shotVisuals).toEqual(staged);
});

it.each([
  ["a later cut", [0, 8, 18, 24], ["门口", "", "街上"]],
  ["one more", [0, 8, 12, 16, 24], ["门口", "", "", "街上"]],
])("a shot that no model was shown, with %s behind it, is not staged as the next one", (_, cuts, staged) => {
  const cast = { roles: [], products: [], scenes: [], analysis: { ...TOLD, shotVisuals: ["门口", "街上"] } };
  // The middle shot, 8 to 16, is taken out, so the two visuals belong to 0 to 8 and 16 to 24.
  const { analysis } = onPlan({ cast, shots: spans(0, 8, 16, 24).toSpliced(1, 1) }, spans(...cuts));
  expect(analysis?.shotVisuals).toEqual(staged);
});

it("a plan with other cuts takes the cast by time", () => {
  const analysis = { ...TOLD, shotDialogues: ["一", "二"] };
  const cast = { roles: [], products: [], scenes: [], analysis };
  const mapped = onPlan({ cast, shots: spans(0, 16, 24) }, spans(0, 8, 16, 24, 30));
  expect([mapped.shotsOf([1]), mapped.shotsOf([2]), mapped.shotOf(2)]).toEqual([[1, 2], [3, 4], 3]);
  // The first source shot covers two planned ones: both take its role, but neither takes its line,
  // which would otherwise be said twice. The part after 24 s keeps the last role and has no line.
  expect(mapped.analysis).toMatchObject({
    shotRoles: ["开", "开", "合", "合"],
    shotDialogues: ["", "", "二", ""],
  });
  expect(evenlyChosen([1, 2, 3, 4, 5, 6, 7], 3)).toEqual([1, 4, 7]);
});
