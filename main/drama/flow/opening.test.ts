import { expect, test } from "vitest";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openStudio } from "../../../tests/support/studio";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };

test.each(["duanju-poxi", "duanju-daihuo"])(
  "who goes on with %s may do without further pauses",
  async (skillId) => {
    const studio = openStudio();
    await studio.run({ ...POXI, skillId, stepByStep: true });
    const message = "继续，剩下的一键直出";
    const { refusals, isStagePause } = await studio.run({ skillId, message, stepByStep: true });
    expect([refusals, isStagePause, studio.canvas.of("video").length]).toEqual([[], false, 2]);
  },
);

test("a frame that was asked for in an earlier message holds for the film's pictures", async () => {
  const studio = openStudio();
  studio.prompter = (asked) =>
    JSON.parse(JSON.stringify(dramaAnswer(asked) ?? null).replaceAll('"9:16"', '"16:9"')) ?? undefined;
  const history = [
    { role: "user", content: "我想拍一条横屏 16:9 的喜剧带货" },
    { role: "assistant", content: "好的，卖什么产品？" },
  ];
  const { refusals } = await studio.run({ ...POXI, skillId: "xiju-daihuo", history });
  expect(refusals.join()).not.toContain("画幅");
  expect(studio.canvas.of("image").map(({ ratio }) => ratio)).toContain("16:9");
});
