/*
 * Checks normalizeDraft with tables of posts: how topics move from the content into the tags, how
 * a title is fitted to its platform, and how many topics are left. Each row builds one request
 * around the same film and compares only the fields it is about.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { PLATFORM_CONFIG } from "../../../common/platforms";
import { normalizeDraft } from "./draft";

const film = join(mkdtempSync(join(tmpdir(), "kelvo-post-")), "film.mp4");
writeFileSync(film, "film");

// Topics that end the content come first, then the listed tags that are new. A "#" inside an
// address or before further text stays in the content.
test.each([
  [
    "手工做的皂。\n\n#手工皂 #敏感肌",
    ["敏感肌", "手工皂", "护肤"],
    "手工做的皂。",
    ["#手工皂", "#敏感肌", "#护肤"],
  ],
  ["好用#手工皂# #敏感肌#", [], "好用", ["#手工皂", "#敏感肌"]],
  ["看 https://a.cn/b#top", ["皂"], "看 https://a.cn/b#top", ["#皂"]],
  ["聊聊#手工皂，喜欢的点个赞吧！", ["皂"], "聊聊#手工皂，喜欢的点个赞吧！", ["#皂"]],
  ["#手工皂 是这样做的", [], "#手工皂 是这样做的", []],
])("the post %j has each topic once", (content, tags, typed, topics) => {
  const request = { platform: "xiaohongshu", files: [film], title: "皂", content, tags };
  expect(normalizeDraft(request, PLATFORM_CONFIG, {})).toMatchObject({ content: typed, tags: topics });
});

// In the third row the marks become blanks and four characters remain, too few for this platform,
// so the untouched title leads the content. Seven are enough in the first.
test.each([
  ["shipinhao", "雨后，去山里走走！", "雨后 去山里走走", "慢慢走"],
  ["shipinhao", "《雨后》：100%“好”", "《雨后》 100%“好”", "慢慢走"],
  ["shipinhao", "雨后，真好！", "", "雨后，真好！\n慢慢走"],
  ["douyin", "雨后，真好！", "雨后，真好！", "慢慢走"],
])("%s gets the title %j as it takes it", (platform, given, title, content) => {
  const request = { platform, files: [film], title: given, content: "慢慢走" };
  expect(normalizeDraft(request, PLATFORM_CONFIG, {})).toMatchObject({ title, content });
});

// Topics written in the title or the text use up the limit: of kuaishou's four, one in the text
// leaves three and two in the title leave two.
test.each([
  ["kuaishou", "雨", "慢慢走", "#一 #二 #三 #四"],
  ["kuaishou", "雨", "今天#下雨 了，慢慢走", "#一 #二 #三"],
  ["kuaishou", "周末 #露营 #湖边", "慢慢走", "#一 #二"],
  ["douyin", "雨", "慢慢走", "#一 #二 #三 #四 #五"],
  ["xiaohongshu", "雨", "慢慢走", "#一 #二 #三 #四 #五 #六 #七 #八"],
])("%s gets no more topics than it takes, with %j and %j", (platform, title, content, topics) => {
  const tags = [..."一二三四五六七八"];
  const request = { platform, files: [film], title, content, tags };
  expect(normalizeDraft(request, PLATFORM_CONFIG, {}).tags.join(" ")).toBe(topics);
});
