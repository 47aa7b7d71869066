/*
 * Checks whom extractVoiceLockRolesFromPrompt finds behind quoted lines, and with which line hint,
 * when only the text, its definitions and a cast can tell.
 */
import { expect, test } from "vitest";
import { extractVoiceLockRolesFromPrompt } from "./voice-roles";

const DEFINED = "subject_definitions:\n<Subject 1>: 来自 @图1 的林夏，短发\n\ndetailed_description: ";

// In the second row 老人 speaks twice, but the same words before both lines make one role.
test.each([
  ["老人问「多少钱」，女孩说「九十九」", ["女孩"], ["角色1 多少钱", "女孩 九十九"]],
  ["老人说「来了」女孩说「嗯嗯」老人说「坐吧」", [], ["角色1 来了", "角色2 嗯嗯"]],
  [`${DEFINED}[Shot 1] 店员说「您好」[Shot 2] <Subject 1> 说「拿铁」`, [], ["角色1 您好", "林夏 拿铁"]],
  // Nothing but a full stop tells who the other is.
  [
    `${DEFINED}[Shot 1] <Subject 1> 抬头. 说「您好」`.replace(
      "\n\n",
      "\n<Subject 2>: Character from @<ref:p>.\n\n",
    ),
    [],
    ["林夏 您好"],
  ],
])("who speaks in %j, where nobody has said it", (prompt, cast, roles) => {
  const found = extractVoiceLockRolesFromPrompt(prompt, [], cast);
  expect(found.map(({ name, lineHint }) => `${name} ${lineHint}`)).toEqual(roles);
});
