/*
 * Checks both ends of the exchange with the model about changed segments. One half builds the
 * question and looks for passages in its text; the other feeds in made-up answers and compares
 * what is read back. Both use the same two people and one fixed earlier scene, so a case varies
 * only in what the segment tells now.
 */
import { expect, test } from "vitest";
import { presentIn, questionOf } from "./changed-segments";

const PEOPLE = [
  { name: "林夏", appearance: "短发" },
  { name: "老周", appearance: "" },
];
const NAMES = PEOPLE.map(({ name }) => name);
const changed = (prompt: string, line: string) => ({
  before: { prompt: "林夏给老周倒茶", line: "林夏：走吧。\n老周：好。", characters: NAMES },
  now: { prompt, line },
});

test("a question tells who has said a line until now, and who is to say it only where somebody has written that", () => {
  const told = questionOf(PEOPLE, [
    changed("王奶奶给老周倒茶", "林夏：走吧。\n老周：好。"),
    changed("林夏喝茶", "林夏：走吧。\n王奶奶：好。"),
  ]);
  expect(told).toContain(
    "片里的人物：林夏（短发）、老周\n\n第 1 段，原来出镜：林夏、老周\n改之前：\n林夏给老周倒茶",
  );
  // Before and now alternate, segment by segment. A speaker is left out where the lead at the same
  // place is unchanged, so 老周 turned into 王奶奶 keeps its name and 走吧。 stands alone.
  expect(told.match(/^台词：.*$/gm)).toEqual([
    "台词：林夏：走吧。 老周：好。",
    "台词：「走吧。」 「好。」",
    "台词：林夏：走吧。 老周：好。",
    "台词：「走吧。」 王奶奶：好。",
  ]);
  expect(told, "ends with its last rule").toMatch(/。$/);
});

test("a thing that a film keeps back is named by what shows it first, and told in a first moment by its photo", () => {
  const keptBack = [{ id: "tin", title: "IMG_5567.jpg", until: "老周捧出铁罐" }];
  const one = { ...changed("林夏抱着铁罐", ""), keptBack };
  expect(questionOf(PEOPLE, [one])).toContain(
    "东西1：照片「IMG_5567.jpg」拍的，到这一段才亮相：老周捧出铁罐\n",
  );
  // 东西1 is a place in the list of things kept back, counted from 1; the brackets around it go when
  // the photo's marker replaces it.
  const read = { segment: 1, seen: ["林夏"], first: "林夏抱着铁罐（东西1）", things: ["东西1"] };
  expect(presentIn(JSON.stringify({ segments: [read] }), [one], NAMES)).toMatchObject([
    { first: "林夏抱着铁罐@<ref:tin>", things: ["tin"] },
  ]);
});

// An empty list means that nobody is seen, while a missing one, or names found neither among the
// people nor in the text, gives undefined.
test.each([
  ["nobody", { seen: [] }, { seen: [] }],
  ["a stranger", { seen: ["王奶奶", "老周"] }, { seen: ["王奶奶", "老周"] }],
  ["somebody with their looks", { seen: ["林夏（短发）"] }, { seen: ["林夏"] }],
  ["whoever stands nowhere", { seen: ["小美"] }, undefined],
  ["whoever has another name now", { seen: ["王奶奶"], renamed: { 王奶奶: "林夏" } }, { seen: ["林夏"] }],
  ["a known name that was exchanged", { seen: ["老周"], renamed: { 老周: "林夏" } }, { renamed: {} }],
  ["names in one text", { segment: "第 1 段", seen: "林夏、老周" }, { seen: ["林夏", "老周"] }],
  ["nothing", {}, undefined],
])("an answer that tells of %s", (_, told, present) => {
  const answer = `好的：{"segments":[${JSON.stringify({ segment: 1, ...told })}]}`;
  const [read] = presentIn(answer, [changed("王奶奶给老周倒茶", "")], NAMES);
  if (present) expect(read).toMatchObject(present);
  else expect(read).toBeUndefined();
});
