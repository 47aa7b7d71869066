/*
 * Lets a film be made, changes the lead's card or the stored film directly, and runs again to see
 * whether the clips' prompts follow how she now looks. The film has to come first, because the
 * card exists only then, and the change must be made before the next run, which is the one to
 * notice it. Several tests also count the images before and after, since keyframes showing the old
 * look are to be reported and not drawn again unasked.
 */
import { expect, test } from "vitest";
import { openStudio } from "../../../tests/support/studio";

const [skillId, wish] = ["duanju-poxi", "目标时长：30秒。产品：旋转拖把"];

test.each(["at the pause before its clips", "in the finished film"])(
  "the lead whom the user draws anew on her own card is told as she now looks: %s",
  async (place) => {
    const studio = openStudio();
    // A function and not a list, because at the pause there are no clips yet and in the finished
    // film their prompts are rewritten later.
    const prompts = () => studio.canvas.of("video").map(({ prompt }) => prompt);
    const isPaused = place.startsWith("at");
    const first = await studio.run({ skillId, message: wish, stepByStep: isPaused });
    // The first run stops before the pictures; one resume draws them and stops before the clips.
    // For the finished film this is false, and a new message is sent instead.
    const paused = isPaused && (await studio.resume(first));
    const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
    const { length } = studio.canvas.of("image");
    Object.assign(lead, { prompt: "28 岁女性，穿红色连衣裙", src: "red.png" });
    const { reply, record } = paused
      ? await studio.resume(paused)
      : await studio.run({ skillId, message: "《母亲离家》的「角色_1_主角林晚」改过了，请照它更新视频节点" });
    // Without this count the loop below would also pass when there are no clips at all.
    expect(prompts()).toHaveLength(2);
    for (const prompt of prompts()) {
      expect(prompt).toContain("(female lead, red)");
      expect(prompt).not.toContain("ivory/cream");
    }
    expect(record).not.toContain("没有新增或修改");
    // Nobody has asked for other keyframes, but they show the old dress.
    expect(studio.canvas.of("image")).toHaveLength(length);
    expect(reply).toContain("还是照旧图画的");
    const { prompt, src } = lead;
    // The film's table keeps, under the card's id, the words and the picture that its clips were
    // last written from, so it must hold the new look after the update.
    expect(studio.canvas.of("table")[0].filmed.looks[lead.id]).toEqual({ prompt, src });
  },
);

test.each(["at the pause before its clips", "in the finished film"])(
  "a photo that the user puts on the lead's card is the lead, and the old words describe her no more: %s",
  async (place) => {
    const studio = openStudio();
    const isPaused = place.startsWith("at");
    const first = await studio.run({ skillId, message: wish, stepByStep: isPaused });
    const paused = isPaused && (await studio.resume(first));
    const { length } = studio.canvas.of("image");
    const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
    // Only the words stay as they were. The title no longer names the lead, so she has to be
    // recognised by her node, and `imported` says that the words have not drawn this picture.
    Object.assign(lead, { src: "photo.jpg", title: "IMG_2", imported: true });
    const message = "女主的图我换过了，片子更新一下";
    const { reply } = await (paused ? studio.resume(paused) : studio.run({ skillId, message }));
    expect(studio.canvas.of("image")).toHaveLength(length);
    expect(reply).toContain("还是照旧图画的");
    for (const { prompt } of studio.canvas.of("video")) {
      expect(prompt).toContain(`Character from @<ref:${lead.id}>;`);
      expect(prompt).not.toContain("ivory/cream");
    }
  },
);

test("a film from before its pictures' words were noted is told as the lead now looks, too", async () => {
  const studio = openStudio();
  await studio.run({ skillId, message: wish });
  const [film] = studio.runStore.list();
  const { generatedImages } = film.xijuGuard as { generatedImages: { drawn?: object }[] };
  // Makes a stored film that has no note of the words its pictures were drawn from. The change
  // must still be noticed, although the message below asks for nothing.
  for (const image of generatedImages) delete image.drawn;
  studio.runStore.save(film.runId, film);
  const { length } = studio.canvas.of("image");
  const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
  Object.assign(lead, { prompt: "28 岁女性，穿红色连衣裙", src: "red.png" });
  await studio.run({ skillId, message: "谢谢" });
  for (const { prompt } of studio.canvas.of("video")) expect(prompt).toContain("(female lead, red)");
  expect(studio.canvas.of("image")).toHaveLength(length);
});

test("a lead who is drawn again from the same words is told as before, whatever number her photo has now", async () => {
  const studio = openStudio();
  await studio.run({ skillId, message: wish });
  const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
  const [film] = studio.runStore.list();
  const { generatedImages } = film.xijuGuard as { generatedImages: { drawn?: { prompt: string } }[] };
  const { drawn } = generatedImages.find((image) => image.drawn?.prompt === lead.prompt)!;
  drawn!.prompt = `照 @图1，${lead.prompt}`;
  studio.runStore.save(film.runId, film);
  Object.assign(lead, { prompt: `照 @图2，${lead.prompt}`, src: "again.png" });
  const { reply } = await studio.run({ skillId, message: "女主的图我换过了，片子更新一下" });
  expect(reply).not.toContain("还是照旧图画的");
});

test("what the agent draws after the user has is told in its place", async () => {
  const studio = openStudio();
  await studio.run({ skillId, message: wish });
  const lead = studio.canvas.of("image").find(({ title }) => title === "角色_1_主角林晚")!;
  Object.assign(lead, { prompt: "28 岁女性，穿红色连衣裙", src: "red.png" });
  await studio.run({ skillId, message: "女主换成藏青色西装" });
  // The card was red by the user's hand before the agent drew her in navy. The later look counts,
  // so the user's change must not be put back over it.
  for (const { prompt } of studio.canvas.of("video")) expect(prompt).toContain("(female lead, deep navy)");
});
