// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { renderAssistantMarkdown, sanitizeAssistantMarkdown } from ".";
import { extractMarkdownTables } from "./tables";

/**
 * Each call gets a detached div of its own, so no case sees what another left. The comparison is
 * with serialized HTML, where a "<" that stayed text reads "&lt;".
 */
const render = (text: string) => renderAssistantMarkdown(document.createElement("div"), text).innerHTML;

// Pairs of source and exact markup. In "2*199" the asterisk stands between digits and can't open
// emphasis, while the one in "共*3*个" follows a word sign, so "3" becomes italic. The table case
// drops the cell beyond the header's columns, fills up the short row and leaves out the blank one.
test.each([
  ["第一行\r\n第二行\n\n新段", "<p>第一行<br>第二行</p><p>新段</p>"],
  ["# 标题 #\n#### 四级\n## 学 C#", "<h1>标题</h1><p>#### 四级</p><h2>学 C#</h2>"],
  [
    "- a\n* **b**\n1. 一\n\n2. 二",
    "<ul><li>a</li><li><strong>b</strong></li></ul><ol><li>一</li><li>二</li></ol>",
  ],
  ["1. 一\n说明\n2. 二", '<ol><li>一</li></ol><p>说明</p><ol start="2"><li>二</li></ol>'],
  ["上文\n\n---\n**下文**", "<p>上文</p><hr><p><strong>下文</strong></p>"],
  ["> 引用\n> *二*\n正文", "<blockquote>引用<br><em>二</em></blockquote><p>正文</p>"],
  ["```html\n<b>1 < 2</b>\n# x", "<pre><code>&lt;b&gt;1 &lt; 2&lt;/b&gt;\n# x</code></pre>"],
  ["```npm test```\n然后**看**", "<p><code>npm test</code><br>然后<strong>看</strong></p>"],
  ["`a*b*c` 和 **用 `x`**", "<p><code>a*b*c</code> 和 <strong>用 <code>x</code></strong></p>"],
  [
    "买 2*199 元，送 1*99 元券；20*30*40cm，20cm*30cm*40cm；199元*2，99元*3",
    "<p>买 2*199 元，送 1*99 元券；20*30*40cm，20cm*30cm*40cm；199元*2，99元*3</p>",
  ],
  [
    "共*3*个，*尺寸 20*30cm*，**画幅 1920*1080**，*轻*2*重*",
    "<p>共<em>3</em>个，<em>尺寸 20*30cm</em>，<strong>画幅 1920*1080</strong>，<em>轻</em>2<em>重</em></p>",
  ],
  ["3 * 4 * 5，x<y 且 z>2，a & b", "<p>3 * 4 * 5，x&lt;y 且 z&gt;2，a &amp; b</p>"],
  [
    "| a | b |\n|:-|-:|\n| 1\\|2 | x<br>y | 多 |\n| | |\n| 只 |\n后",
    "<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1|2</td><td>x<br>y</td></tr><tr><td>只</td><td></td></tr></tbody></table><p>后</p>",
  ],
  [
    "见 [文档](https://a.example/b_(c)?d=1&e=_f_)，或 **https://b.example/x**。",
    "<p>见 [文档](https://a.example/b_(c)?d=1&amp;e=_f_)，或 <strong>https://b.example/x</strong>。</p>",
  ],
  ["用 `<template>` 包住\n结尾", "<p>用 <code>&lt;template&gt;</code> 包住<br>结尾</p>"],
])("%j", (text, markup) => {
  expect(render(text)).toBe(markup);
});

test("what a model or a web page wrote never becomes markup that runs", () => {
  const hostile = [
    "前<script>\nalert(1)\n</script >后",
    '<img src=x onerror="alert(1)"> <a href="javascript:alert(1)">点我</a>',
    "**<b onclick=alert(1)>**",
    '[点我](javascript:alert(1)) [看](https://a.example/x?y=1&z="><img/src=x onerror=alert(1)>)',
    "\u0001" + "0\u0002",
    "| <svg onload=alert(1)> |\n|-|\n| <iframe src=//evil></iframe> |",
    "<svg/onload=alert(1)>",
    "结尾",
  ].join("\n");
  const host = renderAssistantMarkdown(document.createElement("div"), hostile);
  const elements = [...host.querySelectorAll("*")];
  const allowed = /^(P|BR|STRONG|TABLE|THEAD|TBODY|TR|TH|TD)$/;
  expect(elements.filter((element) => !allowed.test(element.tagName))).toEqual([]);
  // An allowed element could still carry a handler, so attributes are checked apart from tag
  // names.
  expect(elements.flatMap((element) => [...element.attributes])).toEqual([]);
  expect(host.textContent).toContain("前");
  expect(host.textContent).toContain("后");
  expect(host.textContent).toContain("结尾");
  // Only the script's body has a line break right after "alert(1)". Links stay as text and may
  // keep the bare words.
  expect(host.textContent).not.toContain("alert(1)\n");

  const tree = document.createElement("div");
  // Given straight to the sanitizer: a dropped element leaves its text ("b", "c"), and `start`
  // stays on the list while `id` goes.
  tree.innerHTML =
    '<p onclick="x()">a<video src=x>b</video><form><input></form></p><a href="javascript:x()">c</a><ol start="2" id="x"></ol>';
  sanitizeAssistantMarkdown(tree);
  expect(tree.innerHTML).toBe('<p>ab</p>c<ol start="2"></ol>');
});

test("an unusual reply cannot hold up the page", () => {
  const long = 50_000;
  const texts = [
    "<!--",
    "<svg ",
    '<a x="',
    "| ",
    "* ",
    "# ",
    "`",
    "https://a)",
    "  ",
    "https://a" + ".)",
  ].map((part) => part.repeat(long / part.length));
  // CPU time in microseconds, five seconds for all twelve texts together. Waiting on a busy
  // machine doesn't count, but a pattern that backtracks quadratically over 50,000 signs does.
  const start = process.cpuUsage();
  for (const text of [...texts, `# a${" ".repeat(long)}b`, `|a|\n${" ".repeat(long)}x`]) render(text);
  expect(process.cpuUsage(start).user).toBeLessThan(5_000_000);
});

test("only tables with rows are taken out of a reply", () => {
  // The second table has a divider but no rows, and the last two lines have no divider, so just
  // the first is returned.
  const text = "| 镜头 | 台词 |\n| --- | --- |\n| 1 | 走\\|停 |\n\n| 空 |\n|-|\n\n|x|\n|y|";
  expect(extractMarkdownTables(text)).toEqual([{ columns: ["镜头", "台词"], rows: [["1", "走|停"]] }]);
});
