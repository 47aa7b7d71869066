/*
 * Checks which names are found and at which index when names overlap, touch letters or digits, or
 * are empty.
 */
import { expect, test } from "vitest";
import { findNames } from "./names-in-text";

// In the second row 老板娘 takes up indexes 0 to 2 unreported, so 老板 is found only at 5.
test.each([
  ["老板娘看着老板", ["老板", "老板娘"], [], ["老板娘 0", "老板 5"]],
  ["老板娘看着老板", ["老板"], ["老板娘"], ["老板 5"]],
  ["老板笑着说", ["老板"], ["老板娘"], ["老板 0"]],
  ["角色10和角色1", ["角色1"], [], ["角色1 5"]],
  ["Anna meets Ann. Ann's dog", ["Ann"], [], ["Ann 11", "Ann 16"]],
  ["图1Tom说", ["Tom"], [], ["Tom 2"]],
  ["C(1)号店员说", ["C(1)号店员", ""], [""], ["C(1)号店员 0"]],
  ["谁都不在", [], [], []],
])("in %s stand %j, beside %j", (text, names, others, found) => {
  expect(findNames(text, names, others).map(({ name, at }) => `${name} ${at}`)).toEqual(found);
});
