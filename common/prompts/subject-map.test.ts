/*
 * Pins down how subject lines and picture titles are read: which picture a numbered subject gets,
 * and whether it counts as a person, place, product or keyframe. Most cases set words for a role
 * against words for a room or product in one text, so a change to either vocabulary can flip a row
 * that seems unrelated.
 */
import { expect, test } from "vitest";
import { classifyVideoRefMeta, extractSubjectActorAlias, parseSubjectDefinitionsMap } from "./subject-map";
import { roleByTitle } from "./subject-words";

test("subjects find their pictures by token, number, title, or their own number", () => {
  // The key is the decoded id: the token in the text writes it as a%20b.
  const slots = new Map([["a b", 3]]);
  const pictures = ["林晚.png", "客厅", "x", "y", "z"].map((title, place) => ({
    img: { title },
    slot: place + 1,
  }));
  const text = [
    "<Subject 1>: 来自 @图7 的角色白底，林晚，28岁",
    "没有标签的一行",
    "<Subject 2>: 客厅空镜，暖光",
    "<Subject 3>: from @<ref:a%20b> 对手，周野",
    "<Subject 4>: 纸巾盒",
    "<Subject 5>: 角色，特写",
    "<Subject 6>: 配角，阿福",
  ].join("\n");
  const map = parseSubjectDefinitionsMap(text, slots, pictures);
  // Subject 6 is absent because there is no sixth picture, though it still counts as a character
  // below.
  expect([...map.bySubject]).toEqual([
    [1, 1],
    [2, 2],
    [3, 3],
    [4, 4],
    [5, 5],
  ]);
  expect([map.charSubjects, map.sceneSubjects, map.productSubjects, map.keyframeSubjects]).toEqual([
    new Set([1, 3, 6]),
    new Set([2]),
    new Set([4]),
    new Set([5]),
  ]);
  expect(map.actorBySubject.get(1)).toBe("林晚");
});

test.each([
  ["a cozy living room with large windows, soft daylight", "sceneSubjects"],
  ["Emma's kitchen at night", "sceneSubjects"],
  ["a hotel receptionist, navy uniform", "charSubjects"],
  ["a young woman in the kitchen", "charSubjects"],
  ["a man leaving his office", "charSubjects"],
  ["餐厅服务员，白衬衫", "charSubjects"],
  ["餐厅，服务员在远处", "sceneSubjects"],
  ["客厅 设计师款沙发，落地灯", "sceneSubjects"],
  ["Emma - kitchen", "charSubjects"],
  ["a man walks into hotel", "charSubjects"],
] as const)("who is told with a room is not that room: %s", (definition, kind) => {
  // Only the expected set is looked at; a subject that also landed in another set would pass.
  expect([...parseSubjectDefinitionsMap(`<Subject 1>: ${definition}`)[kind]]).toEqual([1]);
});

test("a waitress is no product either where she is the fourth, and a designer's bag is", () => {
  expect(parseSubjectDefinitionsMap("<Subject 4>: 餐厅服务员，白衬衫").charSubjects).toEqual(new Set([4]));
  expect(parseSubjectDefinitionsMap("<Subject 4>: 产品设计师联名包").productSubjects).toEqual(new Set([4]));
});

// The titles stand in the opposite order to the subjects, so pairing by number alone would give 1
// to 1 and fail.
test.each([
  [["老板娘.png", "老板.png"], "<Subject 1>: 老板，西装\n<Subject 2>: 老板娘，红裙"],
  [["小美家的客厅.png", "小美.png"], "<Subject 1>: 小美，红裙\n<Subject 2>: 小美家的客厅，场景"],
])("whose name stands within a longer one does not get that picture: %j", (titles, lines) => {
  const pictures = titles.map((title, at) => ({ img: { title }, slot: at + 1 }));
  expect([...parseSubjectDefinitionsMap(lines, undefined, pictures).bySubject]).toEqual([
    [1, 2],
    [2, 1],
  ]);
});

// 阿远 is handed over as a known name in each row, yet his cup's picture must stay a product and his
// living room a scene.
test.each([
  ["老板老周", "character"],
  ["产品经理阿杰", "character"],
  ["环境工程师小美", "character"],
  ["Product manager Kevin", "character"],
  ["产品体验官阿远", "character"],
  ["产品经理阿杰的产品图", "product"],
  ["阿远的水杯产品图", "product"],
  ["阿远家的客厅场景", "scene"],
  ["白底净图", "product"],
  ["咖啡馆环境", "scene"],
  ["客厅 2.jpg", "scene"],
  ["宝宝在客厅", "character"],
  ["Living room 2.jpg", "scene"],
  ["Emma kitchen.jpg", "character"],
])("a picture titled %s gives a film a %s", (title, role) => expect(roleByTitle(title, ["阿远"])).toBe(role));

// A job title stays part of the name, while a single character is too short to be one.
test.each([
  ["<Subject 1> (主角): 林晚，28岁", "林晚"],
  ["<Subject 1>: 产品经理小林，28岁", "产品经理小林"],
  ["<Subject 2>: 产品锚点，纸巾", ""],
  ["<Subject 3>: 阿", ""],
])("the actor of %s is %j", (line, alias) => expect(extractSubjectActorAlias(line)).toBe(alias));

test.each([
  ["产品_白底", "isProd"],
  ["产品主角合影", "isChar"],
  ["客厅", "isScene"],
  ["环境工程师 角色", "isChar"],
  ["A类 开场", "isOpeningPurePlotKf"],
  ["Shot 1 开场 坐姿", "isLateProductKf"],
  ["切镜 4", "isLateProductKf"],
  ["随便", ""],
])("a picture titled %s is %s", (title, expected) => {
  // The flags that are set are joined with commas, so a second one from this list fails the row,
  // and the empty text means that none is set.
  const meaning: Record<string, unknown> = { ...classifyVideoRefMeta({ title }, 1) };
  const kinds = ["isProd", "isChar", "isScene", "isOpeningPurePlotKf", "isLateProductKf"];
  expect(kinds.filter((kind) => meaning[kind]).join()).toBe(expected);
});
