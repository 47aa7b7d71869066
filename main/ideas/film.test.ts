import { expect, test } from "vitest";
import { openStudio } from "../../tests/support/studio";

test.each([
  ["@图1", true],
  ["图1_首帧", true],
  ["@图1_封面", false],
])("in a growth video that is done, a picture called %s is its frame: %s", async (title, isFrame) => {
  const studio = openStudio();
  const order = { skillId: "mengwa-mengchong", message: "做一条 15 秒的" };
  await studio.run(order);
  const steps = [
    { tool: "generate_image", args: { title, prompt: "年轻一点的店主蹲在门口", ratio: "9:16" } },
  ];
  studio.prompter = () => steps.shift() ?? { reply: "好了。" };
  await studio.run({ ...order, message: "首帧里的人年轻一点" });
  const [old, fresh] = studio.canvas.of("image");
  expect(studio.canvas.of("video")).toMatchObject([{ reference_node_ids: [(isFrame ? fresh : old)!.id] }]);
});

test("a film whose story has become its user's goes by its new title, which no other film's frame gets", async () => {
  const studio = openStudio();
  const title = "@图1_财神首帧《舅舅的夜路》";
  for (const message of ["做一条 15 秒的，送给跑夜车的舅舅", "再做一条 15 秒的，送给跑夜车的舅舅"]) {
    const steps = [{ tool: "generate_image", args: { title, prompt: "驾驶室里的财神像", ratio: "9:16" } }];
    studio.prompter = ({ text }) => (text.includes("recentIdeasToAvoid") ? undefined : steps.shift());
    await studio.run({ skillId: "caishen-laicai", message });
  }
  const [first, second] = studio.canvas.of("image").map((picture) => picture.title);
  expect([first, second]).toEqual([title, expect.stringMatching(/^@图1_财神首帧《舅舅的夜路》_./)]);
  expect(studio.readings.at(-1)!.text).toContain("A. 《舅舅的夜路》（第 1 部");
});
