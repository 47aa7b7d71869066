/*
 * Runs the store, the front matter parser and the picture server against real files in a temporary
 * library that the tests share. The folder is filled once before the first test and removed after
 * the last. Since one store serves nearly every case, its cached records live on between them, and
 * cases that add a listed skill or a big folder for a moment delete it again.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { createSkillStore } from ".";
import { listOf, parseFrontMatter } from "./document";
import { HIDDEN_SKILL_IDS } from "./hidden";
import { serveSkillPictures } from "./pictures";

const library = mkdtempSync(join(tmpdir(), "kelvo-skills-"));
/**
 * Created while the library is still empty, which works because the store looks at the folders on
 * each call and not when it is made.
 */
const store = createSkillStore({
  skillsDirs: [library],
  drama: { baseSkillId: "base", isGenreSkill: (id) => id === "genre", sectionedSkillIds: ["base"] },
});

function put(path: string, text: string) {
  const file = join(library, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

beforeAll(() => {
  put(
    "poster/SKILL.md",
    "---\nname: 海报\ndescription: >\n  做一张\n  海报\ntrigger-words: [海报, 宣传]\ncategories: [商业营销]\n---\n\n先想好标题。",
  );
  put("poster/references/a.md", "一二三四五");
  // The emoji takes two UTF-16 units, so this text has length 4, and a limit of 2 would fall
  // inside the character.
  put("poster/references/emoji.md", "一😀二");
  put("poster/logo.png", "x");
  put("poster/node_modules/x.js", "x");
  // Without front matter the whole text is the body: 25,000 characters, 1,000 above what a record
  // keeps.
  put("bare/SKILL.md", "长".repeat(25_000));
  put("skill-creator/SKILL.md", "藏起来的");
  // A folder with a valid id but no SKILL.md: read gives null and the lists pass over it.
  put("empty/readme.txt", "没有说明");
  // The base skill has no SKILL.md either, so it stays out of the lists while its references can
  // still be shared.
  put("base/references/story-ideas.md", "# 前言\n## 1. 都市\n甲\n## 2. 校园\n乙\n## 3. 宫斗\n丙\n");
  put("genre/SKILL.md", "题材");
  put("secret.txt", "外面的文件");
  // The link lies inside the skill and its target outside, so only comparing real paths can tell
  // that it leads out.
  symlinkSync(join(library, "secret.txt"), join(library, "poster/link.txt"));
});
afterAll(() => rmSync(library, { recursive: true }));

describe("a skill's document", () => {
  it("tells its name, its words and its instructions", () => {
    // The order is that of the folder names, not of the names shown.
    expect(store.list()).toEqual([
      { id: "bare", name: "bare", description: "", triggers: [] },
      { id: "genre", name: "genre", description: "", triggers: [] },
      { id: "poster", name: "海报", description: "做一张 海报", triggers: ["海报", "宣传"] },
    ]);
    const { categories, cover } = store.cards()[2]!;
    expect({ categories, cover }).toEqual({ categories: ["商业营销"], cover: "" });
    expect(store.resolve("poster")).toBe('<skill name="poster">\n先想好标题。\n</skill>');
    expect(store.catalogText()).toContain("- poster（海报）：做一张 海报");
    expect(store.read("bare")).toMatchObject({
      truncated: true,
      totalChars: 25_000,
      content: "长".repeat(24_000),
    });
  });

  it("is read again after a change, and read though it is not listed", () => {
    put("changing/SKILL.md", "一");
    expect(store.read("changing")?.content).toBe("一");
    // One character of three bytes becomes two of six, so the size in the stamp differs even if
    // both writes get the same modification time.
    put("changing/SKILL.md", "二二");
    expect(store.read("changing")?.content).toBe("二二");
    rmSync(join(library, "changing"), { recursive: true });
    // Adding or removing a hidden id means changing this number as well; an id written in two
    // groups counts once.
    expect(HIDDEN_SKILL_IDS.size).toBe(73);
    expect(store.read("skill-creator")?.content).toBe("藏起来的");
    // The first id is valid but has no document; the others fail the id pattern before the disk is
    // touched.
    for (const id of ["empty", "../x", "-a", "a.b", ""]) expect(store.read(id)).toBeNull();
  });

  it("may write its words as a list", () => {
    const { meta } = parseFrontMatter("---\ntrigger-words:\n  - 短剧\n  - 带货\n---\n");
    expect(listOf(meta["trigger-words"])).toEqual(["短剧", "带货"]);
    const folded = "---\nname: a\ndescription: >-\n  Writes product\n  copy\n---\n";
    expect(parseFrontMatter(folded).meta.description).toBe("Writes product copy");
    expect(parseFrontMatter("没有\n---\n字段").meta).toEqual({});
  });
});

describe("a skill's files", () => {
  it("are listed without those that only its tools need", () => {
    const { data } = store.listFiles("poster");
    // Missing here are node_modules, which is skipped by name, and link.txt, since a link is
    // neither a file nor a directory in the folder's entries.
    expect(data?.files.map(({ path, text }) => [path, text])).toEqual([
      ["logo.png", false],
      ["references/a.md", true],
      ["references/emoji.md", true],
      ["SKILL.md", true],
    ]);
    // One more than the limit of 400: the last file finds the list full, and that is what sets
    // truncated.
    for (let index = 0; index < 401; index += 1) put(`many/${index}.txt`, "");
    expect(store.listFiles("many").data).toMatchObject({ count: 400, truncated: true });
    rmSync(join(library, "many"), { recursive: true });
  });

  it("are read in pieces that fit together", () => {
    const first = store.readFile("poster", "./references//a.md", { limit: 3 });
    expect(first.data).toMatchObject({ path: "references/a.md", content: "一二三", nextOffset: 3, total: 5 });
    expect(store.readFile("poster", "references/a.md", { offset: 3 }).data).toMatchObject({
      content: "四五",
      nextOffset: null,
      truncated: false,
    });
    // A character of two halves is never cut in the middle.
    expect(store.readFile("poster", "references/emoji.md", { limit: 2 }).data).toMatchObject({
      content: "一",
      nextOffset: 1,
    });
    expect(store.readFile("poster", "logo.png").data).toMatchObject({ binary: true, content: "" });
  });

  it.each([
    ["", "缺少文件路径"],
    ["/etc/passwd", "只允许技能包内的相对路径"],
    ["C:\\x", "只允许技能包内的相对路径"],
    ["a/../../secret.txt", "不允许跳出技能目录"],
    ["..\\secret.txt", "不允许跳出技能目录"],
    ["link.txt", "不允许跳出技能目录"],
    ["references", "只能读取文件"],
    ["x.md", "技能包里没有 x.md"],
  ])("%j is refused", (path, error) => expect(store.readFile("poster", path)).toEqual({ ok: false, error }));

  // The genre folder holds no references, so the read falls through to the base skill. Chapters
  // come in the order they were asked for, after the text that precedes the first heading.
  it("of a genre come from the base skill, by chapter where one is named", () => {
    const path = "references/story-ideas.md";
    expect(store.readFile("genre", path, { section: "宫斗，都市" }).data).toMatchObject({
      section: "宫斗，都市",
      content: "# 前言\n## 3. 宫斗\n丙\n## 1. 都市\n甲\n",
    });
    // An unknown chapter gives the whole file, and the missing section field tells the caller so.
    expect(store.readFile("genre", path, { section: "科幻" }).data).not.toHaveProperty("section");
    expect(store.readFile("poster", path).error).toBe(`技能包里没有 ${path}`);
  });
});

it("the user's own skills lie beside those of the program, under the same rules, and cannot replace them", async () => {
  // The second library sits inside the first, but a name with a leading dot is no skill id, so the
  // first does not list it as a skill.
  put(".own/custom-x/SKILL.md", "---\nname: 我的\nshowInGallery: true\n---\n步骤");
  put(".own/custom-x/look.png", "picture");
  put(".own/poster/SKILL.md", "冒名的");
  symlinkSync(join(library, "secret.txt"), join(library, ".own/custom-x/link.png"));
  const skillsDirs = [library, join(library, ".own")];
  const both = createSkillStore({ skillsDirs });
  const shown = both.cards().filter(({ id }) => id === "poster" || id === "custom-x");
  expect(shown.map(({ name, showInGallery }) => [name, showInGallery])).toEqual([
    ["海报", false],
    ["我的", true],
  ]);
  expect(both.readFile("custom-x", "link.png").error).toBe("不允许跳出技能目录");
  const get = (path: string) => serveSkillPictures(skillsDirs)(new Request(`http://page/skills/${path}`));
  expect(await (await get("custom-x/look.png"))?.text()).toBe("picture");
  // Refused for three reasons: a link that leads out, an extension that is no picture, and encoded
  // slashes that, once decoded, reach the poster skill's logo.
  expect(["custom-x/link.png", "custom-x/SKILL.md", "custom-x/..%2F..%2Fposter/logo.png"].map(get)).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
