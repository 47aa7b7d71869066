/*
 * Fixes how much broken JSON from a language model is still understood, and where reading gives up
 * with undefined instead of guessing. The cases go from repairing a single text, through finding
 * the object or list that was meant among other words, to drawing plain speech out of values that
 * should have been strings.
 */
import { expect, it } from "vitest";
import { objectWithList, outermostObject, parseLeniently, textIn } from "./lenient-json";
import { asText, cleanText } from "./values";

it.each([
  ["a comma too many", '{"a":["x",],}', { a: ["x"] }],
  ["a raw line break", '{"a":"一\n二"}', { a: "一\n二" }],
  ["quotations within a text", '{"a":"他说"好，走"，就走了","b":1}', { a: '他说"好，走"，就走了', b: 1 }],
  ["single marks", "{'a': 'it's 5\" \\'x\\'', 'b': None}", { a: "it's 5\" 'x'", b: null }],
  ["Chinese marks", "{“a”：“他说：‘好’，走”，“b”：[1，2]}", { a: "他说：‘好’，走", b: [1, 2] }],
  ["comments", '{"a":"b", // 说明\n/* "b" */"c":"http://d"/**/}', { a: "b", c: "http://d" }],
  ["other blanks", '{\u3000"a":\u00a0"b\u3000c"}', { a: "b\u3000c" }],
  ["bare names", "{a: 'x: y, z', b_c: true}", { a: "x: y, z", b_c: true }],
  ["a backslash that escapes nothing", '{"a":"\\d+\\n",}', { a: "\\d+\n" }],
  ["an answer cut off", '{"a":[{"b":1},{"b":', undefined],
  ["code in a text that has lost its escapes", '{"a":"{"b":"c","d":"e"}"}', undefined],
])("reads %s", (_, text, value) => expect(parseLeniently(text)).toEqual(value));

it("takes seconds for no text, however long or broken", () => {
  // One piece has 17 characters, so 4000 of them exceed the 63,000 kept below; the cut leaves the
  // list open, and each piece holds an escaped quote and a stray string to trip over.
  const broken = `{"a":[${'{"b":"x\\"y" "c"},'.repeat(4000)}`;
  const begun = performance.now();
  expect(parseLeniently(broken.slice(0, 63_000))).toBeUndefined();
  // A generous limit that still catches a repair whose time grows out of proportion to the length.
  expect(performance.now() - begun).toBeLessThan(2000);
});

// Braces and fences inside a string do not count, a list yields its first object, and an object
// that never closes yields nothing.
it.each([
  ['好的\n```JSON\n{"a":"}\\""}\n``` {"b":1}', { a: '}"' }],
  ['前面 {"a":{"b":1}} 后面 }', { a: { b: 1 } }],
  ['{"a":"```json\\n{\\"b\\":1}\\n```"}', { a: '```json\n{"b":1}\n```' }],
  ['[{"a":1},{"a":2}]', { a: 1 }],
  ['{"a":1,} {"b":2}', { a: 1 }],
  ['{"a":{"b":1}', undefined],
  ["", undefined],
])("the object of %j", (text, found) => expect(outermostObject(text)).toEqual(found));

// Whatever the list is called and however deep it sits, it comes back under the name asked for,
// next to its siblings.
it.each([
  '{"shots":[{"a":1}],"style":"s"}',
  '```json\n{"segments":[{"a":1}],"characters":[{"b":1}],"style":"s"}\n```',
  '{"plan":{"shots":[{"a":1}],"style":"s"}}',
  '{"style":"s","镜头":[{"a":1}]}',
  '[{"style":"s","shots":[{"a":1}]}]',
  '{"plan":{"shots":{"shot_1":{"a":1}},"style":"s"}}',
  '{"note":"好的"} {"shots":[{"a":1}],"style":"s"}',
])("the list of %j", (text) =>
  expect(objectWithList(text, "shots")).toMatchObject({ shots: [{ a: 1 }], style: "s" }),
);
// Keys that count from 0 or 1 become a list. One that starts at 3 stays an object, as a list would
// lose its position.
it.each([
  ['{"1":{"a":[1]},"2":{"a":[2]}}', [{ a: [1] }, { a: [2] }]],
  ['{"shots":{"0":"一","1":"二"}}', ["一", "二"]],
  // It answers for the third only.
  ['{"shots":{"3":{"a":1}}}', { 3: { a: 1 } }],
])("the numbered list of %j", (text, shots) => expect(objectWithList(text, "shots")).toEqual({ shots }));
// Lists of plain strings, such as characters or tags, must not be mistaken for shots.
it.each(['{"prompt":"a","characters":["b"]}', '{"title":"a","copy":{"text":"b","tags":["c"]}}'])(
  "no list of shots in %j",
  (text) => expect(objectWithList(text, "shots")).not.toHaveProperty("shots"),
);
it("a list without an object", () =>
  expect(objectWithList('结果：[{"a":1},{"a":2},]', "shots")).toEqual({ shots: [{ a: 1 }, { a: 2 }] }));

// The speaker is not part of what is said. An own "toString" that is no function would make a
// plain String() call throw.
it.each([
  [{ speaker: "小林", text: "你好" }, "你好"],
  [[{ speaker: "小林", line: "你好" }, "走吧", null], "你好 走吧"],
  [{ speaker: "小林" }, ""],
  [JSON.parse('{"toString":1,"content":{"text":3}}'), "3"],
])("a text that is %j says %j", (value, text) => expect(cleanText(value)).toBe(text));
it("what is no model's object stays", () => expect(asText(new Error("x"))).toBe("Error: x"));

// An empty text field means silence, so neither the language nor the speaker may take its place.
it.each([
  [{ 主体: "猫", 动作: "跳" }, "猫\n跳"],
  [{ speaker: "小林", dialogue: "走吧", start: 2 }, "走吧"],
  [{ speaker: "小林", text: "", lang: "zh" }, ""],
  [{ speaker: "", dialogue: "", start: 0, isVoiceover: false }, ""],
])("a shot's line that is %j says %j", (line, text) => expect(textIn({ line }, "line")).toBe(text));
