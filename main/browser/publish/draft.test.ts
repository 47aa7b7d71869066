import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { PLATFORM_CONFIG } from "../../../common/platforms";
import { normalizeDraft } from "./draft";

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
  const film = join(mkdtempSync(join(tmpdir(), "kelvo-post-")), "film.mp4");
  writeFileSync(film, "film");
  const request = { platform: "xiaohongshu", files: [film], title: "皂", content, tags };
  expect(normalizeDraft(request, PLATFORM_CONFIG, {})).toMatchObject({ content: typed, tags: topics });
});
