/*
 * Checks how a sheet of nine shots is read from an answer, judged and asked for. The two tables
 * call the parser and the check directly, with no chat behind them. The later tests send whole
 * requests through a chat started by the fixture, then look at the result and at the body of the
 * requests it recorded.
 */
import { expect, test } from "vitest";
import { startChat, whole } from "./chat.fixture";
import { parseStoryboardShots, storyboardShotsIssue } from "./storyboard";

/**
 * Each shot has 14 characters, within the accepted 8 to 90, and no refusal words, so a case below
 * fails for what it changes and nothing else.
 */
const nine = Array.from({ length: 9 }, (_, at) => `近景平视，人物A推开第${"一二三四五六七八九"[at]}扇门`);
const json = (value: unknown) => JSON.stringify(value);

test.each<[string, string, string[]]>([
  ["JSON in a fence, with other words around it", `\`\`\`json\n好：${json({ shots: nine })}\n\`\`\``, nine],
  [
    "another name, and records",
    json({ shots: "", panels: [{ shot: "甲" }, { text: "乙" }, 3] }),
    ["甲", "乙"],
  ],
  ["numbered lines", nine.map((shot, at) => ` ${at + 1}、${shot}`).join("\n"), nine],
  ["prefixes and quotes", json({ beats: ["「镜头 3：甲」", "第2格. 乙", '"丙"', "  "] }), ["甲", "乙", "丙"]],
  [
    "numbers, but not out of times, sizes and speech",
    json({
      shots: [
        ...["镜头1：3个女孩", "第2格：甲", "3. 3个女孩", "4、乙", "5：丙"],
        ...[
          "7:30 闹钟响起",
          "12:00 午饭",
          "1.5米高的向日葵",
          "对店员说「一杯拿铁」",
          "「欢迎」的招牌",
          "「甲」「乙」",
        ],
      ],
    }),
    [
      ...["3个女孩", "甲", "3个女孩", "乙", "丙"],
      ...[
        "7:30 闹钟响起",
        "12:00 午饭",
        "1.5米高的向日葵",
        "对店员说「一杯拿铁」",
        "「欢迎」的招牌",
        "「甲」「乙」",
      ],
    ],
  ],
  [
    "JSON with usual slips",
    `{'镜头': [{"画面": "", "description": {"text": "甲"}}, "乙"说"好"",]}`,
    ["甲", '乙"说"好"'],
  ],
  [
    "places before an age and a count",
    json({ shots: ["1：30岁的女人推门", "2.3个女孩在跑"] }),
    ["30岁的女人推门", "3个女孩在跑"],
  ],
  ["JSON that broke off", '{"shots":["甲","乙', []],
])("shots are read from %s", (_, answer, shots) => {
  expect(parseStoryboardShots(answer)).toEqual(shots);
});

// 七个字的镜头啊 has 7 characters, one fewer than the check accepts; 抱歉 is one of the words that mark an
// answer about the task instead of a shot.
test.each<[string[], string]>([
  [nine, ""],
  [nine.slice(1), "count"],
  [["七个字的镜头啊", ...nine.slice(1)], "length"],
  [[`${nine[0]}，抱歉`, ...nine.slice(1)], "meta"],
])("%j fill the sheet but for: %s", (shots, issue) => {
  expect(storyboardShotsIssue(shots)).toBe(issue);
});

test("roles follow their pictures when one cannot be read", async () => {
  const pictures = ["a", "gone", "b", "c"].map((name) =>
    name === "gone" ? "kelvo-media://media/gone.png" : `data:image/jpeg;base64,/9j/${btoa(name)}`,
  );
  // The tenth entry, 总结, has to be cut off before the shots are counted, or the sheet would be
  // refused.
  const { optimizeStoryboardShots, chats } = await startChat(() =>
    whole({ content: json({ shots: [...nine, "总结"] }) }),
  );
  // The second picture cannot be read, so its role 人物B goes with it, and 场景 stays with the third
  // address, which is now 图2. Eight beats do not make a sheet and are left out, and 4:3 is not a
  // known ratio, so 16:9 takes its place.
  const result = await optimizeStoryboardShots({
    images: pictures,
    roles: ["人物A", "人物B", "场景", ""],
    beats: nine.slice(1),
    ratio: "4:3",
  });
  expect(result).toEqual({ shots: nine, credits: null, model: "gemini-4-hydrogen", usedImage: true });
  const [{ text }, ...shown] = chats()[0].body.messages[1].content;
  expect(shown).toHaveLength(3);
  expect(text).toContain("参考图顺序：图1 = 人物A；图2 = 场景；图3。");
  expect(text).toContain("整张画幅：16:9");
  expect(text).not.toContain("用户当前的九格");
});

test("a story alone is enough, its beats are kept, and a short sheet is asked for again", async () => {
  // Eight shots fail the count, which leads to the second request.
  const answers = [nine.slice(1), nine];
  const { optimizeStoryboardShots, chats } = await startChat(() =>
    whole({ content: json({ shots: answers.shift() }) }),
  );
  const { shots, usedImage } = await optimizeStoryboardShots({ story: "找钥匙", beats: nine });
  expect([shots, usedImage]).toEqual([nine, false]);
  expect(chats()).toHaveLength(2);
  const [{ text }] = chats()[1].body.messages[1].content;
  expect(text).toMatch(/^分镜结构：剧情推进\n\n用户当前的九格（.*）：\n1\. .*\n2\. /);
  expect(text).not.toContain("参考图顺序");

  // A blank story counts as none. An address that cannot be read fails the request when no other
  // picture is left.
  await expect(optimizeStoryboardShots({ story: " " })).rejects.toMatchObject({ code: "BAD_REQUEST" });
  await expect(optimizeStoryboardShots({ image: "x" })).rejects.toMatchObject({ code: "BAD_IMAGE" });
});
