/*
 * Checks in a real browser that declareAi answers true only when the page itself has taken the
 * declaration. The helpers build small imitations of publishing pages whose inline handlers write
 * the accepted line into the document title. Each case lays one of them into a new page, runs the
 * form on it and compares both the answer and the title.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createSessions } from "../host/sessions";
import { createHumanInputDriver } from "../main/browser/page/hands";
import { createForm } from "../main/browser/publish/form";
import { removeFolder } from "./support/folders";

const dir = mkdtempSync(join(tmpdir(), "kelvo-declarations-"));
const sessions = createSessions({ dir, browser: process.env.KELVO_BROWSER, browserSetting: "" });
afterAll(async () => {
  // The browsers are closed first, as they still use files in the folder.
  await sessions.closeAll();
  removeFolder(dir);
});

/**
 * The element with the id q is reached as a global. The lines are put in single quotes because the
 * handlers stand in double-quoted attributes.
 */
const set = (line: string) => `document.title = '${line}'; q.textContent = '${line}'`;
/**
 * The text lets pointer events through, so the element that takes the click is the div around it
 * and not the span that holds the words.
 */
const item = (line: string, then = set(line)) =>
  `<div onclick="${then}; q.hidden = false; list.hidden = true"><span style="pointer-events: none">${line}</span></div>`;
const ask = (question: string) =>
  `<p>自主声明</p><div onclick="list.hidden = false"><span id="q" style="pointer-events: none">${question}</span></div>`;
const radio = (line: string) => `<label><input type="radio" name="own">${line}</label>`;
/**
 * Picking a radio button changes nothing yet: the title is set only by the confirming button, and
 * only if something is checked.
 */
const DIALOG = `${ask("请选择自主声明")}<div id="list" hidden style="position: fixed; inset: 0; background: #fff">
  ${radio("非AI生成内容")}${radio("内容由AI生成")}<button onclick="list.hidden = true">取消</button>
  <button onclick="if (list.querySelector(':checked')) { ${set("内容由AI生成")} } list.hidden = true">确 定</button></div>`;
/**
 * Bait that also speaks of AI: pressing either of them sets the title to "cover", which fails the
 * case that expects an empty title.
 */
const COVERS = `<button onclick="document.title = 'cover'">AI生成封面</button>
  <label><input type="checkbox" onclick="document.title = 'cover'">AI生成封面</label>`;

/** A page's title tells what it has taken. */
test.each([
  [
    "a list",
    `${ask("为作品添加补充说明")}<div id="list" hidden>${item("内容为AI生成")}${item("非AI生成内容")}</div>`,
    "内容为AI生成",
  ],
  ["a dialog with a button of its own", DIALOG, "内容由AI生成"],
  ["the same, laid into the page", DIALOG.replace("fixed", "absolute"), "内容由AI生成"],
  [
    "a list that takes nothing, in place of its question",
    `<div onclick="q.hidden = true">${ask("选择视频标注")}</div><div id="list" hidden>含AI生成内容</div>`,
    "",
  ],
  [
    "covers to generate, and lines that deny",
    `${ask("添加内容类型声明")}<div id="list" hidden>${item("非AI生成内容")}${item("不含AI生成内容")}</div>${COVERS}`,
    "",
  ],
])("a post is told as declared only when its page has taken that: %s", async (_, markup, taken) => {
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(markup)}`);
  const hands = createHumanInputDriver(page);
  const draft = {
    platform: { id: "douyin" } as any,
    postType: "video" as const,
    title: "",
    content: "",
    tags: [],
  };
  const form = createForm({
    page,
    hands,
    draft: { ...draft, files: [], submitMode: "direct", aiGenerated: true },
    checkStop: () => undefined,
    isStopped: () => false,
    pointOut: async () => undefined,
  });
  // One column serves both checks: an empty string means that the answer has to be false and the
  // title untouched.
  expect(await form.declareAi()).toBe(taken !== "");
  expect(await page.evaluate("document.title")).toBe(taken);
});
