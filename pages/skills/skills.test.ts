// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { SkillCard, SkillFile } from "../../common/channels/agent";
import { key, openPage, press, type } from "../../tests/support/page";
import { skillCard } from "../conversation/skills/skill.fixture";
import { desktop } from "../shell/account/account.fixture";
import { formatBytes } from "./materials";

const file = (path: string, text = true): SkillFile => ({ path, bytes: 1536, text });
const text = (selector: string) => document.querySelector(selector)?.textContent ?? "";
const rows = () => [...document.querySelectorAll(".skill-row strong")].map((name) => name.textContent);
const detail = () => document.querySelector<HTMLElement>("#skillsDetail")!;
/**
 * A timer of 5 ms lets the chains of resolved promises behind a click or a navigation run out
 * first.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

/**
 * Opens the page with a made-up library; `group` can replace the list call or add further ones.
 * The page module is imported only after openPage, because it looks up its elements and the shell
 * as soon as it is loaded.
 */
async function open(library: SkillCard[], group: Record<string, any> = {}) {
  const canvas = {
    getProjectName: () => "甲",
    clearDemoNodes: vi.fn(),
    setDraft: vi.fn(),
    afterNavigate() {},
  };
  const skills = { list: async () => ({ ok: true, data: library }), ...group };
  const replica = await openPage({ canvas, desktop: desktop({ skills }) });
  await import("./index");
  replica.navigate("skills");
  await settled();
  return { replica, canvas };
}

test("the library is browsed by category and searched", async () => {
  await open([
    skillCard("other", "带货", { categories: ["短剧带货"] }),
    skillCard("duanju-dushi", "都市", { categories: ["短剧带货"] }),
    skillCard("poster", "海报", {
      categories: ["没有分类"],
      isFeatured: true,
      cover: "https://a.example/x.png",
    }),
    skillCard("bare", "没有封面", { showInGallery: false, cover: "https://a.example/x.png" }),
  ]);
  // 没有分类 is not in CATEGORY_ORDER and gets no chip; the poster brings in 精选 by being featured.
  expect(text("#skillsFilter")).toBe("全部短剧带货精选");
  // "bare" is missing: it is not marked for the gallery, and its foreign cover does not count as a
  // medium that would bring it in.
  expect([text("#skillsSkillsPanel h2"), rows()]).toEqual(["全部技能3 项", ["带货", "都市", "海报"]]);
  expect(document.querySelector(".skill-picture img")).toBeNull();
  press("[data-category='短剧带货']");
  // The library lists 带货 first, but duanju-dushi is one of the leading ids of this category and
  // moves ahead.
  expect(rows()).toEqual(["都市", "带货"]);
  key("End", document.querySelector("#skillsFilter")!);
  expect(rows()).toEqual(["海报"]);
  // 精选 is the last chip, so the arrow wraps round to 全部. The search below then finds the poster by
  // its id, trimmed and in lower case.
  key("ArrowRight", document.querySelector("#skillsFilter")!);
  type("#skillsSearch", " POSTER ");
  expect(rows()).toEqual(["海报"]);
  type("#skillsSearch", "没有的");
  expect(text("#skillsSkillsPanel .empty")).toBe("没有找到技能，可换个关键词再搜。");
});

test("a library that could not be read is not an empty one", async () => {
  await open([], { list: async () => ({ ok: false, error: "坏了" }) });
  expect(text("#skillsSkillsPanel")).toBe("技能没有读到，请稍后再打开这一页。");
});

test("a skill goes with the next message", async () => {
  const { replica } = await open([skillCard("three-shot-film", "三镜短片", { author: "<i>甲</i>" })]);
  press(".skill-row");
  expect(document.activeElement!.getAttribute("aria-label")).toBe("关闭详情");
  expect(text(".skill-facts")).toContain("主画面和三个前后连贯的视频节点。");
  // The tags turn up in the text content, which shows that the author was escaped and not read as
  // markup.
  expect(detail().textContent).toContain("<i>甲</i>");
  key("Escape", document.activeElement!);
  // Closing gives focus back to the row that opened the drawer.
  expect([detail().hidden, document.activeElement!.className]).toEqual([true, "skill-row card"]);
  press(".skill-row");
  press("[data-use-skill]");
  expect([replica.state.route, replica.state.skillId]).toEqual(["canvas", "three-shot-film"]);
  expect(text("#toastRegion")).toBe("已选择技能：三镜短片");
});

test("materials come when they are asked for, and only the last chosen file is shown", async () => {
  const files = vi.fn(async (): Promise<any> => ({ ok: false, error: "磁盘忙" }));
  // Each read stays pending until the test calls the function kept under its path, so the test
  // decides in which order the answers come.
  const reads = new Map<string, (content: string) => void>();
  const read = ({ path }: { path: string }) =>
    new Promise((resolve) => {
      reads.set(path, (content) =>
        resolve({ ok: true, data: { path, bytes: 30_000, binary: false, content, truncated: true } }),
      );
    });
  await open([skillCard("poster", "海报")], { files, read });
  press(".skill-row");
  // Opening a skill does not fetch its files yet; choosing the tab does.
  expect(files).not.toHaveBeenCalled();
  press("[data-tab='files']");
  await settled();
  expect(text("[data-panel='files']")).toBe("磁盘忙重试");
  const listed = [file("SKILL.md"), file("a/SKILL.md"), file("b.md"), file("c.png", false)];
  files.mockResolvedValue({ ok: true, data: { files: listed } });
  press("[data-retry]");
  await settled();
  // Four files come back, but the top SKILL.md is not counted.
  expect(text("[data-tab='files']")).toBe("素材 3");
  expect(document.querySelector(".skill-file img")!.getAttribute("src")).toBe("./skills/poster/c.png");
  press("[data-file='a/SKILL.md']");
  press("[data-file='b.md']");
  // The later choice is answered first and the earlier one after it, so a late answer would
  // overwrite the view if it were not dropped.
  reads.get("b.md")!("<b>粗</b> # 二");
  await settled();
  reads.get("a/SKILL.md")!("第一份");
  await settled();
  // 30,000 / 1024 is about 29.3, shown as 29 KB. The content keeps its tags and its # as plain
  // text.
  expect(text(".skill-file-view")).toBe("b.md29 KB · 当前显示部分内容<b>粗</b> # 二");
});

test("a guided production is settled before it begins", async () => {
  const { replica, canvas } = await open([
    skillCard("caishen-laicai", "财神来财"),
    skillCard("duanju-poxi", "婆媳"),
  ]);
  replica.sendChatMessage = vi.fn(async () => true);
  const use = () => document.querySelector<HTMLButtonElement>("[data-use-skill]")!;
  const choose = (selector: string) => {
    press(`${selector}`);
    // The change event is sent by hand and bubbles, so that a listener further up hears the
    // choice.
    document.querySelector(selector)!.dispatchEvent(new Event("change", { bubbles: true }));
  };
  press("[data-skill='caishen-laicai']");
  // A blessing skill has the preset 0, so the button stays disabled until a length is chosen.
  expect([use().textContent, use().disabled]).toEqual(["抽创意卡", true]);
  choose("input[value='30']");
  use().click();
  expect(replica.sendChatMessage).toHaveBeenCalledWith("生成祝福视频。角色：财神。时长：30秒。", {
    skillId: "caishen-laicai",
    mentions: [],
    videoModelId: "video-fast",
  });
  replica.navigate("skills");
  await settled();
  press("[data-skill='duanju-poxi']");
  choose("input[value='60']");
  choose("input[name='oneShot'][value='1']");
  // The field already holds the beginning of an earlier choice, with 30 seconds. Below, it gives
  // way to the new one with 60, while 产品：拖把 stays.
  document.querySelector<HTMLTextAreaElement>("#chatInput")!.value = "目标时长：30秒。产品：拖把";
  use().click();
  expect(canvas.setDraft).toHaveBeenCalledWith("一键直出，目标时长：60秒。产品：拖把");
  expect(text("#toastRegion")).toContain("已选择「短剧带货·婆媳关系」（60秒）");
  // Still the one call from the first skill: a drama only fills the draft and sends nothing.
  expect(replica.sendChatMessage).toHaveBeenCalledTimes(1);
});

test.each([
  [1023, "1023 B"],
  [1536, "2 KB"],
  [1024 ** 2, "1.0 MB"],
])("%i bytes", (bytes, shown) => {
  // 1023 is the last size shown in bytes, 1536 is 1.5 KB and rounds up, and 1024 ** 2 is the first
  // shown in MB.
  expect(formatBytes(bytes)).toBe(shown);
});
