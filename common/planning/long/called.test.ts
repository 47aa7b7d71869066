/*
 * Pins down how people keep their identity when a film is planned again under other names. Small
 * story bibles and photos go in, whose ids equal their titles, so that a table can name a photo by
 * one letter. The cases cover other names, mixed-up photos, people known again by photo, name or
 * name's end, and names put into a text.
 */
import { expect, test } from "vitest";
import { knownAgain, knownByEnd, otherNames, peopleOn, withNames } from "./called";
import type { StoryBible } from "./records";

const photosOf = (...titles: string[]) => titles.map((title) => ({ id: title, title, src: title }));
const bibleOf = (names: string[], materials: Record<string, string> = {}, called = {}) =>
  ({ characters: names.map((name) => ({ name })), materials, called }) as unknown as StoryBible;

test.each([
  ["朵朵.jpg", "孙女", "", { 朵朵: "孙女" }],
  ["林晓雨.jpg", "女孩", "", { 林晓雨: "女孩", 晓雨: "女孩" }],
  ["学校跳绳.jpg", "女孩", "", {}],
  ["红裙子.jpg", "女孩", "", {}],
  ["抱猫.jpg", "女孩", "女孩抱猫坐下", {}],
  ["IMG_2031.jpg", "外卖员小赵", "", { 小赵: "外卖员小赵" }],
  ["IMG_2031.jpg", "陈师傅", "", {}],
])("who is alone on %s and is called %s goes by other names, too", (title, name, pictured, called) => {
  const bible = bibleOf([name, "爷爷"], { [title]: name });
  expect(otherNames(bible, [], photosOf(title), pictured)).toEqual(called);
});

// Both shorten to 晓雨, and a name with two owners is dropped for both.
test("a name that would be two people's is nobody's", () => {
  expect(otherNames(bibleOf(["林晓雨", "陈晓雨"]), [], [], "")).toEqual({});
});

test.each([
  ["爷爷.jpg", "朵朵.jpg"],
  ["爷爷.jpg", "IMG_2031.jpg"],
])("a director who takes %s and %s for each other exchanges no faces", (...titles) => {
  // The materials are crossed on purpose: the photo titled 爷爷 is told to show 孙女. The title wins,
  // and the untitled photo gets whoever is left.
  const bible = bibleOf(["爷爷", "孙女"], { [titles[0]]: "孙女", [titles[1]]: "爷爷" });
  const photos = photosOf(...titles);
  expect(photos.map((photo) => peopleOn(photo, bible, photos))).toEqual([["爷爷"], ["孙女"]]);
});

test.each([
  ["on the same photos", ["外公", "朵朵"], { A: "外公", B: "朵朵" }, { 外公: "爷爷", 朵朵: "孙女" }],
  [
    "by their names, whatever the photos",
    ["孙女", "爷爷"],
    { A: "孙女", B: "爷爷" },
    { 孙女: "孙女", 爷爷: "爷爷" },
  ],
  [
    "by their photos, when the next director gives their name to another",
    ["爷爷", "太爷爷"],
    { B: "爷爷", A: "太爷爷" },
    { 爷爷: "孙女", 太爷爷: "爷爷" },
  ],
  ["by what else they are called", ["豆豆"], {}, { 豆豆: "孙女" }],
  ["but not who may be anybody", ["师傅"], {}, {}],
])("people are known again %s", (_, names, materials, known) => {
  // 陈师傅 has no photo and 豆豆 is a noted other name, so a row can reach each way of knowing
  // somebody.
  const before = bibleOf(["爷爷", "孙女", "陈师傅"], { A: "爷爷", B: "孙女" }, { 豆豆: "孙女" });
  const again = knownAgain(bibleOf(names, materials as Record<string, string>), before, photosOf("A", "B"));
  expect(Object.fromEntries(again)).toEqual(known);
});

test.each([
  ["the one who had it", ["师傅", "小周"], {}, { 师傅: "陈师傅" }],
  ["nobody while that one is there, too", ["师傅", "陈师傅"], {}, {}],
  ["nobody of two who had it", ["女孩"], {}, {}],
  ["nobody when two are called so", ["老师", "李老师"], {}, {}],
  ["nobody who has a photo beside that one's", ["师傅"], { B: "师傅" }, {}],
  ["the one who had it and no photo", ["老师"], { B: "老师" }, { 老师: "教画的李老师" }],
  ["nobody when a photo tells who it is", ["老师"], { C: "老师" }, {}],
])("the end of a name in a new list of people means %s", (_, names, materials, known) => {
  const before = bibleOf(["陈师傅", "小周", "红裙女孩", "蓝裙女孩", "教画的李老师"], {
    A: "陈师傅",
    C: "小周",
  });
  const [bible, photos] = [bibleOf(names, materials as Record<string, string>), photosOf("A", "B", "C")];
  // B is new since the last plan. So 师傅 on B and 陈师傅 on A are two people, while 教画的李老师, who had no
  // photo, may be 老师 on B.
  const same = photos.filter(({ id }) => id !== "B");
  const named = knownAgain(bible, before, same);
  expect(knownByEnd(bible, before, named, photos, same)).toEqual(known);
});

test("a director's text has the film's names, and its people say what they said", () => {
  const named = new Map([
    ["外公", "爷爷"],
    ["阿凯", "教练阿凯"],
  ]);
  // 外公 stays inside the quotes, and 教练阿凯 must not become 教练教练阿凯.
  expect(withNames("外公推着车，教练阿凯喊「外公加油」，外公和阿凯笑了", named)).toBe(
    "爷爷推着车，教练阿凯喊「外公加油」，爷爷和教练阿凯笑了",
  );
});
