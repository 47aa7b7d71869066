import { writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { failure } from "../gateway/generation.fixture";
import { startChat, whole } from "./chat.fixture";

const picture = (colour: string) =>
  sharp({ create: { width: 8, height: 8, channels: 3, background: colour } })
    .png()
    .toBuffer();

test("frames are shown in order, as many as can be read of the first twelve", async () => {
  const { describeFrames, core, chats } = await startChat(() => whole({ content: " 一只猫 " }));
  const folder = core.media.mediaDir();
  await core.media.saveMedia(await picture("red"), "frame", ".png");
  writeFileSync(join(folder, "b.png"), await picture("blue"));
  const inline = "data:image/png;base64,AA==";
  const images = [inline, " ", "kelvo-media://media/gone.png", "kelvo-media://media/b.png"];
  const rest = Array.from({ length: 10 }, () => inline);

  const result = await describeFrames({ images: [...images, ...rest], maxTokens: 0 });
  expect(result).toEqual({ text: "一只猫", model: "qwen3.8-omni-flash", screenshotCount: 11, credits: null });
  const { messages, ...body } = chats()[0].body;
  expect(body).toEqual({ model: "qwen3.8-omni-flash", max_tokens: 1200, stream: false });
  const [question, first, second] = messages[0].content;
  expect(question.text).toBe("客观描述这些画面");
  expect(first.image_url.url).toBe(inline);
  expect(second.image_url.url).toMatch(/^data:image\/jpeg;base64,/);

  expect(await failure(describeFrames({}))).toMatchObject({ message: "没有可看的画面" });
  expect(await failure(describeFrames({ images: ["x"] }))).toMatchObject({ message: "读不出这些画面" });
});
