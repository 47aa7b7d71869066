import { expect, test } from "vitest";
import type { LongfilmPlanShot } from "./records";
import { asRewritten } from "./rewritten";

const row = (fields: Partial<LongfilmPlanShot>) => fields as LongfilmPlanShot;

test.each([
  ["老周拿起一只木碗端详", ["老周"], ""],
  ["老周看着林夏", ["林夏", "老周"], ""],
  ["她笑了", ["林夏"], ""],
  ["空无一物的阳台", ["林夏"], ""],
  ["女孩拿起一只木碗", ["林夏"], ""],
  ["坐在窗边给妈妈打电话", ["林夏"], ""],
  ["林夏拿起一只木碗", ["林夏"], "林夏站在厨房"],
])("a row that is changed to %s shows %j", (prompt, characters, firstFramePrompt) => {
  const before = { prompt: "林夏拿起一只木碗", line: "好看。" };
  const given = row({ ...before, prompt, characters: ["林夏"], firstFramePrompt: "林夏站在厨房" });
  expect(asRewritten(given, before, ["林夏", "老周"])).toMatchObject({ characters, firstFramePrompt });
});

const CAFE = "[Shot 1] 女孩笑着说：「一杯拿铁。」 店员点头：「好的，稍等。」";
const TOLD = "女孩：一杯拿铁。\n店员：好的，稍等。";

test.each([
  [
    "一杯美式。好的，稍等。",
    "「一杯美式。」 店员点头：「好的，稍等。」",
    "女孩：一杯美式。\n店员：好的，稍等。",
  ],
  ["一杯拿铁。马上来！", "「一杯拿铁。」 店员点头：「马上来！」", "女孩：一杯拿铁。\n店员：马上来！"],
  ["一杯美式。没有了。", "「一杯美式。」 店员点头：「没有了。」", "女孩：一杯美式。\n店员：没有了。"],
  ["一杯拿铁。", "「一杯拿铁。」 店员点头：（不出声）", "女孩：一杯拿铁。"],
  ["", "（不出声） 店员点头：（不出声）", ""],
  [
    "一杯拿铁。好的，稍等。谢谢！",
    "「一杯拿铁。」 店员点头：「好的，稍等。谢谢！」",
    "女孩：一杯拿铁。\n店员：好的，稍等。谢谢！",
  ],
])("what the field of a written shot says is said once: %s", (line, quoted, said) => {
  const before = { prompt: CAFE, line: "一杯拿铁。好的，稍等。" };
  const changed = asRewritten(row({ ...before, line, said: TOLD }), before, ["女孩"]);
  expect([changed.prompt, changed.said]).toEqual([`[Shot 1] 女孩笑着说：${quoted}`, said]);
});

test.each([
  ["女孩大喊：“我站起来了！”", "女孩大喊：“冲啊！”"],
  ["女孩推开门，门牌上写着「营业中」", "女孩推开门，门牌上写着「营业中」"],
])("a changed line is said in place of the old one, also where a director quotes it: %s", (prompt, now) => {
  const before = { prompt, line: "我站起来了！" };
  expect(asRewritten(row({ ...before, line: "冲啊！" }), before, ["小海"]).prompt).toBe(now);
});

test("a written shot whose speaker is another is nobody's whom its film was told of", () => {
  const before = { prompt: "[Shot 1] 女孩坐在门槛上，说「坐吧」", line: "坐吧" };
  const given = {
    ...before,
    prompt: "[Shot 1] 老人蹲在门槛上，说「坐吧」",
    said: "女孩：坐吧",
    characters: ["女孩"],
  };
  expect(asRewritten(row(given), before, ["女孩"])).toMatchObject({ characters: ["老人"], said: undefined });
});
