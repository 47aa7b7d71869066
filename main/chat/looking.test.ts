/*
 * Runs describeFrames and planChat with real picture files in the media folder and a scripted
 * model. What counts is mostly the request that reaches the model: which pictures it holds, in
 * which order and in which form.
 */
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

  // Of 14 addresses the blank one is dropped, the first twelve of the remaining 13 are tried, and
  // gone.png cannot be read, which leaves 11. The maxTokens of 0 counts as not given and becomes
  // 1200.
  const result = await describeFrames({ images: [...images, ...rest], maxTokens: 0 });
  expect(result).toEqual({ text: "一只猫", model: "qwen3.8-omni-flash", screenshotCount: 11, credits: null });
  const { messages, ...body } = chats()[0].body;
  expect(body).toEqual({ model: "qwen3.8-omni-flash", max_tokens: 1200, stream: false });
  const [question, first, second] = messages[0].content;
  expect(question.text).toBe("客观描述这些画面");
  expect(first.image_url.url).toBe(inline);
  // The stored PNG arrives as a JPEG data address, while the inline picture before it is passed on
  // unchanged.
  expect(second.image_url.url).toMatch(/^data:image\/jpeg;base64,/);

  // Having no addresses and having none that can be read are told apart by their messages.
  expect(await failure(describeFrames({}))).toMatchObject({ message: "没有可看的画面" });
  expect(await failure(describeFrames({ images: ["x"] }))).toMatchObject({ message: "读不出这些画面" });
});

test("a plan's pictures stand before it, each under its own label, as far as they can be read", async () => {
  const { planChat, core, chats } = await startChat(() => whole({ content: "好" }));
  const photo = await sharp({ create: { width: 3000, height: 2000, channels: 3, background: "red" } })
    .png()
    .toBuffer();
  const { mediaUrl } = await core.media.saveMedia(photo, "photo", ".png");
  const pictures = [
    { label: "图1", src: "kelvo-media://media/gone.png" },
    { label: "图2", src: mediaUrl },
  ];
  await planChat({ message: "谁是谁？", pictures });
  // The unreadable first picture leaves no label behind, so the message opens with the label of
  // the second, then its picture, then the question.
  const [{ text }, { image_url }, ...rest] = chats()[0].body.messages[0].content;
  expect([text, rest]).toEqual(["@图2：", [{ type: "text", text: "谁是谁？" }]]);
  const shown = await sharp(Buffer.from(image_url.url.split(",")[1], "base64")).metadata();
  // The stored photo is 3000 pixels wide.
  expect(shown.width, "a small copy").toBe(1024);
});
