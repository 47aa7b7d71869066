/*
 * Checks that inPromptFormat brings a model's answer down to the bare text-only fields, whether
 * they come nested in JSON or among remarks.
 */
import { expect, test } from "vitest";
import { inPromptFormat, TEXT_ONLY_FIELDS } from "./prompt-format";

const fields = TEXT_ONLY_FIELDS.map((field) => `${field}: 雨夜\n小店`).join("\n\n");

const record = Object.fromEntries(TEXT_ONLY_FIELDS.map((field) => [field, "雨夜\n小店"]));
// In the second case JSON escapes the line breaks, so the headings start lines only after parsing.
test.each([{ prompt: record }, { note: "好的", video_prompt: fields }])(
  "the fields may lie deeper, case %#",
  (answer) => expect(inPromptFormat(JSON.stringify(answer))).toBe(fields),
);

test.each([
  ["before and behind", `好的，优化如下：\n\n${fields}\n\n---\n希望对你有帮助！`],
  ["behind fields in bold", `${fields.replace(/^\w+/gm, "**$&**")}\n\n以上是优化后的提示词。`],
])("a model's remarks %s the fields do not get into the film's prompt", (_, answer) => {
  expect(inPromptFormat(answer)).toBe(fields);
});
