/*
 * Checks which settings of a character transfer are accepted or refused, and how much standing
 * guidance its prompt can still take.
 */
import { expect, it } from "vitest";
import { characterTransferVideoSettings, formatCharacterTransferPrompt } from "./character-transfer";

it.each([
  [{}, { prompt: "", seconds: 10, videoSubjectToReplace: "person" }],
  [
    { duration: "25", videoSubjectToReplace: " white dog ,cat" },
    { seconds: 25, videoSubjectToReplace: "white dog, cat" },
  ],
  [{ prompt: "😀".repeat(2048) }, { seconds: 10 }],
  [{ prompt: "字".repeat(2049) }, { error: "角色迁移的提示词最多 2048 字" }],
  [{ prompt: 3 }, { error: "角色迁移的提示词须为文本" }],
  [{ seconds: 4 }, { error: "角色迁移时长须为 5–25 秒的整数" }],
  [{ seconds: 7.5 }, { error: "角色迁移时长须为 5–25 秒的整数" }],
  [{ videoSubjectToReplace: "狗" }, { error: "追踪对象请填写英文，多个对象用英文逗号隔开，例如 dog, cat" }],
  [
    { videoSubjectToReplace: "dog, 42" },
    { error: "追踪对象请填写英文，多个对象用英文逗号隔开，例如 dog, cat" },
  ],
])("settings of a character transfer %#", (request, settings) => {
  // toMatchObject compares only the fields that a row names, so a row can leave out the defaults.
  expect(characterTransferVideoSettings(request)).toMatchObject(settings);
});

it("adds only the guidance that still fits", () => {
  expect(formatCharacterTransferPrompt(" ")).toBe("");
  expect(formatCharacterTransferPrompt("图1换黑衣男主").split("\n\n")).toHaveLength(3);
  // 2000 characters leave 48, two of them for the blank line. The first paragraph is longer than
  // that and is skipped; the shorter second one still fits.
  const long = formatCharacterTransferPrompt("字".repeat(2000));
  expect(long).toContain("延续引导视频");
  expect(long).not.toContain("按上面的要求完成");
  expect([...long].length).toBeLessThanOrEqual(2048);
});
