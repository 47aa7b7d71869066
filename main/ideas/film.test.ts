/*
 * Plays whole conversations in a studio and then looks at its canvas, to check how the title that
 * a model gives a first frame decides what is replaced and what the film is called.
 */
import { expect, test } from "vitest";
import { openStudio } from "../../tests/support/studio";

// A number alone, or with 首帧 behind it, means the frame itself. With 封面 it is another picture, so
// the clip keeps the old one.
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

test("a film whose story has become its user's goes by its new title, also when its first frame gets another", async () => {
  const studio = openStudio();
  const [frame, title] = ["@图1_财神首帧", "舅舅的夜路"];
  for (const [message, story] of [
    ["做一条 15 秒的，送给跑夜车的舅舅", `《${title}》`],
    ["改成送给姑姑", "《姑姑的夜路》"],
    ["还是送给姨妈", `_${title}《姨妈的夜路》`],
    ["首帧里的光线暖一点", ""],
    ["再做一条 15 秒的，送给跑夜车的舅舅", `《${title}》`],
  ]) {
    const args = { title: frame + story, prompt: "驾驶室里的财神像", ratio: "9:16" };
    const steps = [{ tool: "generate_image", args }];
    // Requests for new ideas must not use up the scripted step.
    studio.prompter = ({ text }) => (text.includes("recentIdeasToAvoid") ? undefined : steps.shift());
    await studio.run({ skillId: "caishen-laicai", message });
  }
  const pictures = studio.canvas.of("image");
  const titles = pictures.map((picture) => picture.title);
  const own = `${frame}_${title}`;
  // The last order asks for a second film. Its story has a title that the first film already
  // holds, so that film keeps its card's title.
  expect(titles).toEqual([own, own, own, own, expect.not.stringContaining(title)]);
  // The one clip of the first film follows its frame through three redraws, up to the fourth
  // picture.
  expect(studio.canvas.of("video")[0]).toMatchObject({ reference_node_ids: [pictures[3]!.id] });
  expect(studio.readings.at(-1)!.text).toContain(`A. 《${title}》（第 1 部`);
});
