import { expect, test } from "vitest";
import { extractVoiceLockRolesFromPrompt, sharedPictures } from "./voice-roles";

const DEFINED = "subject_definitions:\n<Subject 1>: 来自 @图1 的林夏，短发\n\ndetailed_description: ";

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

test.each([
  [
    ["@图1 里的王姐，五十岁女声", "老李，沙哑的男声", "@图3 里的小陈，声音清亮"],
    ["王姐", "老李", "小陈"],
  ],
  // On the one picture that all clips have.
  [
    ["@图1 里左边的大爷，花白短发，嗓音浑厚", "@图1 里中间的大姐，声音热情", "@图1 里右边的小伙子，声音年轻"],
    ["里左边的大爷", "里中间的大姐", "里右边的小伙子"],
  ],
  // One trainer on two pictures, and his client.
  [
    ["@图1 里的阿杰，黑背心，浑厚的男声", "@图2 里的男教练，浑厚的男声", "@图3 里的学员，女声"],
    ["阿杰", "阿杰", "学员"],
  ],
  [
    ["@图1 里的女孩，清脆的童声", "@图1 里的小女孩，声音脆", "@图3 里的小姑娘，清脆的童声"],
    ["角色1", "角色1", "角色1"],
  ],
  // Introduced at length, and called shortly afterwards.
  [
    ["@图1 里的面馆老板娘，压低声音", "@图2 里的老板娘，大声吆喝"],
    ["角色1", "角色1"],
  ],
  [
    ["@图1 里的菜摊王姐，爽朗的女声", "@图1 里的老李，沙哑的男声", "@图1 里的王姐。"],
    ["菜摊王姐", "老李", "菜摊王姐"],
  ],
  [
    ["@图1 里的女孩，红围巾", "@图2 里的小姑娘，白帽子"],
    ["角色1", "角色1"],
  ],
])("who speaks in clips that are told in plain words: %j", (people, names) => {
  const prompts = people.map((who, at) =>
    `<Subject 1>: ${who}\n以 @图${at + 1} 为准。<Subject 1> speaks in Chinese: "你好"`.replace(
      /@图(\d)/g,
      "@<ref:$1>",
    ),
  );
  const pictures = sharedPictures(prompts);
  const roles = prompts.flatMap((prompt) => extractVoiceLockRolesFromPrompt(prompt, pictures));
  expect(roles.map(({ name }) => name)).toEqual(names);
});
