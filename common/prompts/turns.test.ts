import { expect, test } from "vitest";
import { spokenLine } from "./turns";

test.each([
  ["（沉默）", false],
  ["老周：（叹气）。", false],
  ["(she smiles)", false],
  ["（小声）快过来", true],
  ["（笑）早啊（挥手）", true],
  ["这杯（大杯）九块九", true],
])("%s is spoken: %s", (line, isSpoken) => {
  expect(spokenLine(line)).toBe(isSpoken ? line : "");
});
