/*
 * Tests how the browser agent acts on pages and how it reads them, in a real browser with markup
 * written by each test. Acting goes through agentAt, whose act either finishes with the quick hand
 * on the document or falls back to a model that is replaced by scripted answers. Reading goes
 * through extractStructuredDomSnapshot, whose textPreview and topItems are checked for order,
 * length and completeness, often after scrolling. All tests share one set of sessions, and each
 * page is opened anew in the same space.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { ViewportShot } from "../common/records/browser";
import { createSessions } from "../host/sessions";
import { createBrowserVizdrive } from "../main/browser/vision";
import { type DomSnapshot, extractStructuredDomSnapshot } from "../main/browser/vision/snapshot";
import { removeFolder } from "./support/folders";

const dir = mkdtempSync(join(tmpdir(), "kelvo-hands-"));
const sessions = createSessions({ dir, browser: process.env.KELVO_BROWSER, browserSetting: "" });
afterAll(async () => {
  await sessions.closeAll();
  removeFolder(dir);
});

/**
 * The pixel positions and insets below count on this view: something 900 px down is out of sight
 * until the page scrolls.
 */
const SIZE = { width: 800, height: 600 };
const openPage = async (markup: string) => {
  const page = await sessions.space("one").open(SIZE, {});
  // The void keeps the assignment from handing the whole markup back as the result.
  await page.evaluate(`void (document.body.innerHTML = ${JSON.stringify(markup)})`);
  return page;
};

/** The agent's hands on a page, with a model that answers these, one after the other. */
async function agentAt(markup: string, answers: object[] = []) {
  const page = await openPage(markup);
  const tab = { id: "tab-1", url: "https://shop.example/", title: "小店", page };
  const ignore = async () => undefined;
  // Stands in for the browser's core with one fixed tab, so whichever way a tab is asked for, the
  // test's page is found.
  const core: any = {
    tabs: { byId: () => tab, getActiveTab: () => tab, pageOf: async () => page, waitForTabReady: ignore },
    view: { waitForRendererBounds: ignore, isViewAttached: () => true },
    platforms: {},
    bringUp: () => tab,
    setAiStatus: ignore,
    log: ignore,
  };
  // The picture is never really looked at, since the answers are scripted. Its size equals the
  // page's, so the clicks in the answers can be given in page pixels.
  const shot = { ...SIZE, dataUrl: "data:image/jpeg;base64,AA" } as ViewportShot;
  const config: any = { plain: () => ({ mode: "gateway", gatewayModel: "gpt-5-mini" }) };
  // Once the answers run out the model gives up with a fixed text. A test without answers can
  // therefore tell from that text that the quick hand left the task to the model.
  const chat = async () => ({ content: JSON.stringify(answers.shift() ?? { giveUp: "看不懂" }) }) as any;
  const { act } = createBrowserVizdrive(core, async () => shot, { config, chat, fetch });
  const read = <Value>(expression: string) => page.evaluate<Value>(expression);
  return { act, read, page };
}

/**
 * Two buttons with the same label: the label alone does not say which one is meant.
 */
const GOODS = ["帐篷", "睡袋"]
  .map((name) => `<p>${name} <button onclick="document.title = '${name}'">加入购物车</button></p>`)
  .join("");
const FORM = `<input type="search"><input name="phone"><textarea></textarea>${GOODS}
  <div role="tab" onclick="document.title = '评价'"><a>评价</a></div>`;

// The last column is what the page has to show afterwards. An empty one means that the quick hand
// must leave the page alone: the label fits two buttons, the context asks for something that the
// tab does not name, or the text could go into several fields.
test.each([
  ["点击「评价」", {}, "评价"],
  ["搜索露营", { caution: "没有人在场" }, "露营"],
  ["点击「加入购物车」", {}, ""],
  ["点击「评价」", { context: "要的是睡袋的评价" }, ""],
  ["输入「你好」", {}, ""],
])("told %s with %j, the quick hand does it or leaves it to eyes", async (told, options, done) => {
  const { act, read } = await agentAt(FORM);
  const outcome = act(told, options);
  if (done) expect(await outcome).toMatchObject({ fastDom: true });
  else await expect(outcome).rejects.toThrow("看不懂");
  // Title and field values are joined into one string, so a press or a text in the wrong place
  // shows up as well.
  expect(
    await read(
      "document.title + [...document.querySelectorAll('input, textarea')].map(({ value }) => value).join('')",
    ),
  ).toBe(done);
});

// The agree callback records each button that it is asked about, and the loop adds a mark after
// each page, so one list shows in which round a question came.
test("a button is looked at before its press only where something has a price or a text could be sent", async () => {
  const asked: string[] = [];
  const agree = async ({ button }: { button: string }) => void asked.push(button);
  for (const beside of ["", "<p>约 23 元</p>", "<textarea>在吗</textarea>"]) {
    const { act, read } = await agentAt(
      `<div><button onclick="document.title = '红色'">红色</button>${beside}</div>`,
    );
    expect(await act("点击「红色」", { agree })).toMatchObject({ fastDom: true });
    await expect.poll(() => read("document.title")).toBe("红色");
    asked.push(beside && "looked at");
  }
  // The first page has neither price nor text field and adds only its empty mark. The other two
  // each add the button's name, from agree, and then their mark.
  expect(asked).toEqual(["", "红色", "looked at", "红色", "looked at"]);
});

test("by sight a search replaces the one before, and other words stay until told otherwise", async () => {
  // Fields are 40 px high and start at 0, 100 and 200, so clicks at 20, 120 and 220 hit their
  // middles.
  const at = (top: number) => `style="position:absolute;left:0;top:${top}px;width:300px;height:40px"`;
  const click = (y: number) => ({ type: "click", x: 100, y });
  const type = (text: string, more = {}) => ({ type: "type", text, ...more });
  const { act, read } = await agentAt(
    `<input type="search" value="露营" ${at(0)}><textarea ${at(100)}>第一句。</textarea><textarea ${at(200)}>旧的</textarea>`,
    [
      { actions: [click(20), type("炉"), type("子")] },
      { actions: [click(120), type("第二句。"), click(220), type("新的", { replace: true })] },
      { done: true },
    ],
  );
  // The words name nothing on the page, so the scripted answers are used, one for each turn until
  // done.
  await act("照着做");
  const values = await read<string[]>(
    "[...document.querySelectorAll('input, textarea')].map(({ value }) => value)",
  );
  // The first text typed into the search field replaces its old words and the second is added to
  // it: 露营 becomes 炉 and then 炉子. The first textarea keeps its sentence, and the second loses its
  // own only because of replace.
  expect(values).toEqual(["炉子", "第一句。第二句。", "新的"]);
});

test("a date is filled in, however it is written", async () => {
  const fields = ["date", "time", "datetime-local"];
  const words = ["2026年5月6日", "9:30", "2026/5/6 09:30"];
  // Each input event adds the field's value to the title, so the title shows both what was filled
  // in and how often. The fields stand 50 px apart, and the clicks land 10 px below each top.
  const markup = fields.map(
    (type, at) =>
      `<input type="${type}" oninput="document.title += value + ','" style="position:absolute;left:0;top:${at * 50}px;width:300px">`,
  );
  const { act, read } = await agentAt(markup.join(""), [
    ...words.map((text, at) => ({
      actions: [
        { type: "click", x: 100, y: at * 50 + 10 },
        { type: "type", text },
      ],
    })),
    { done: true },
  ]);
  await act("照着填");
  // Date and time inputs hold only the standard form, so 9:30 has to arrive as 09:30 and the
  // slashes as hyphens. A field filled in twice would appear twice.
  expect(await read("document.title")).toBe("2026-05-06,09:30,2026-05-06T09:30,");
});

test("a page is read from where it is scrolled to, its menus last, and a cut shows", async () => {
  // The bold word lies inside the sentence, so the text has to come out without a gap around it.
  const sentence = (at: number) => `<p>第${at}段。${"雨后的<b>城市</b>。".repeat(8)}</p>`;
  const links = (name: string) =>
    Array.from({ length: 160 }, (_, at) => `<li><a href="/${at}">${name}${at}</a>`).join("");
  const article = Array.from({ length: 60 }, (_, at) => sentence(at + 1)).join("");
  // The wrapper with display:contents has no box of its own, and the script's text must not be
  // read. Both lists of links stand before the article in the document but have to come after it
  // in the preview.
  const page = await openPage(
    `<nav>${links("频道")}</nav><div><ul>${links("栏目")}</ul></div><script>let hidden</script>
    <main style="display:contents"><header><h1>标题</h1></header><div>${article}</div></main><footer>备案号</footer>`,
  );
  const preview = async () =>
    ((await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot).textPreview;
  const first = await preview();
  // A paragraph takes about 54 characters with its space, so 2200 hold some 40 of the 60: the 30th
  // is in, and an ellipsis marks the cut.
  expect(first).toMatch(/^标题 第1段。雨后的城市。.*第30段.*…$/);
  expect(first).toHaveLength(2200);
  // From the 30th paragraph on the article would fit, but the 320 links after it do not, so both
  // ends show a cut.
  await page.evaluate("document.querySelectorAll('p')[29].scrollIntoView()");
  expect(await preview()).toMatch(/^…第30段.*…$/);
  // Without the menus nothing is left to cut after the last paragraph, so the preview ends with
  // the footer and no ellipsis.
  await page.evaluate(
    "document.querySelectorAll('p')[59].scrollIntoView(); document.querySelectorAll('nav, ul').forEach((one) => one.remove())",
  );
  expect(await preview()).toMatch(/第60段。[^第]* 备案号$/);
  // Many applications scroll a part of themselves.
  await page.evaluate(
    `document.body.innerHTML = '<div><div style="height:500px;overflow:auto">' + ${JSON.stringify(article)} + '</div></div>';
    document.querySelectorAll("p")[29].scrollIntoView()`,
  );
  expect(await preview()).toMatch(/^…第30段.*第60段/);
  // Whoever has scrolled through a short text may still ask what it is about.
  await page.evaluate(
    "document.querySelectorAll('p').forEach((one, at) => at < 30 || one.remove()); document.querySelectorAll('p')[29].scrollIntoView()",
  );
  // Thirty paragraphs come to about 1600 characters and fit as a whole, so the text starts at its
  // beginning although the page is scrolled to its end.
  expect(await preview()).toMatch(/^第1段.*第30段/);
});

test("links are read with their sentence, a bar of them behind the text", async () => {
  const named = (name: string) => Array.from({ length: 12 }, (_, at) => `${name}${at}`);
  const linked = (name: string) => named(name).map((words) => `<a href="/">${words}</a>`);
  // The first group is nothing but links between bars, while the second belongs to a sentence. The
  // sentence has to keep its links in place, and the bar moves behind it.
  const markup = `<div>${linked("栏目").join(" | ")}</div><p>这里有${linked("河").join("和")}，都很安静。</p>`;
  // The elements that an application names itself are inline, whatever lies in them.
  for (const whole of [markup, `<app-root>${markup}</app-root>`]) {
    const page = await openPage(whole);
    const { textPreview } = (await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot;
    expect(textPreview).toBe(`这里有${named("河").join("和")}，都很安静。 ${named("栏目").join(" | ")}`);
  }
});

const paragraphs = (name: string) =>
  Array.from({ length: 60 }, (_, at) => `<p>${name}${at + 1}，${"好看".repeat(20)}</p>`).join("");
/**
 * The inset reads top, right, bottom, left. In a view of 800 by 600, "0 0 0 500px" leaves a drawer
 * 300 px wide at the right and "0 0 560px" a bar 40 px high at the top.
 */
const fixed = (inset: string, content: string) =>
  `<div style="position:fixed;background:#fff;overflow:auto;inset:${inset}">${content}</div>`;

// The last column names the text that has to be read first: what covers the article if it has
// words and covers enough, otherwise the article itself.
test.each([
  ["a dialog", fixed("60px", paragraphs("评论")), "评论"],
  [
    "a drawer beside its empty sheet, under a bar,",
    fixed("0", "") + fixed("0 0 0 500px", paragraphs("评论")) + fixed("0 0 560px", "首页"),
    "评论",
  ],
  ["a menu that stays at the side", fixed("0 0 0 600px", paragraphs("频道")), "正文"],
  [
    "a player without words, a menu beside it",
    `<style>main { position: relative; z-index: 1; width: 300px; background: #fff }</style>
      ${fixed("0", "<video></video>")}${fixed("0 0 0 600px", paragraphs("频道"))}`,
    "正文",
  ],
])("of %s and an article, what covers the view is read first and scrolls", async (_what, markup, first) => {
  const { act, read, page } = await agentAt(`<main>${paragraphs("正文")}</main>${markup}`);
  const preview = async () =>
    ((await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot).textPreview;
  expect(await preview()).toMatch(new RegExp(`^${first}1，`));
  await act("向下滚动一屏");
  // After one screen the preview starts later in the same text. The lookahead rules out paragraph
  // 1 alone; 10 or 12 would pass, as the comma does not follow their first digit.
  expect(await preview()).toMatch(new RegExp(`^…${first}(?!1，)`));
  // The window may move only when the article is what scrolls. Under a dialog or drawer it has to
  // stay at 0.
  expect((await read<number>("scrollY")) > 0).toBe(first === "正文");
});

test("of a long list the goods in view come first, with their addresses", async () => {
  const goods = Array.from({ length: 80 }, (_, at) => {
    const card = `<h3>商品${at + 1}</h3><span>${"轻便露营灯".repeat(4)} ¥${at + 10}</span>`;
    return `<a href="https://shop.example/${at + 1}" style="display:inline-block;width:45%">${card}</a>`;
  });
  const page = await openPage(`<div><div>${goods.join("")}</div></div>`);
  const read = async () => (await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot;
  const first = await read();
  expect(first.textPreview).toMatch(/^商品1 /);
  expect(first.topItems.map(({ url }) => url.slice(21))).toEqual(
    goods.slice(0, 15).map((_, at) => `${at + 1}`),
  );
  // Index 40 is the 41st article, so both the text and the addresses have to start with number 41,
  // again with 15 items.
  await page.evaluate("document.querySelectorAll('a')[40].scrollIntoView()");
  const { textPreview, topItems } = await read();
  expect(textPreview).toMatch(/^…商品41 .*商品80 /);
  expect([topItems[0].url, topItems.length]).toEqual(["https://shop.example/41", 15]);
});

test("read screen by screen, a shop gives the address of each of its goods, and a chapter its last sentence", async () => {
  const row = (name: string) =>
    `<div>${Array.from({ length: 20 }, (_, at) => `<a href="https://shop.example/${name}${at}">${name}${at}</a> `).join("")}</div>`;
  // Picture and name of a card share an address and the seller has another, so the three links
  // stand for one product. Four cards fit in a row, which makes 15 rows of 280 px, about 4200 px
  // to scroll through.
  const card = (at: number) =>
    `<div style="display:inline-block;width:24%;height:280px"><a href="https://shop.example/${at}"><img width="150" height="150"></a>
      <a href="https://shop.example/${at}">轻便露营灯 ${at}</a><a href="https://shop.example/by${at}">某某旗舰店</a></div>`;
  const cards = Array.from({ length: 60 }, (_, at) => card(at)).join("");
  const sentences = Array.from({ length: 90 }, (_, at) => `第${at + 1}句，${"雨还在下".repeat(12)}。`);
  const readAll = async (markup: string) => {
    const { act, page } = await agentAt(markup);
    const screens: DomSnapshot[] = [];
    // The snapshot comes before the scroll, so the top of the page is read too. Twelve screens of
    // 600 px are more than the shop's height; further scrolls at the end only repeat the last
    // view.
    for (let at = 0; at < 12; at += 1) {
      screens.push((await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot);
      await act("向下滚动一屏");
    }
    return screens;
  };
  const shop = await readAll(`${row("分类")}${row("品牌")}<main>${cards}</main>`);
  const found = new Set(shop.flatMap(({ topItems }) => topItems.map(({ url }) => url.slice(21))));
  // Comparing the missing numbers with an empty list makes a failure name the goods that were
  // never given.
  expect(Array.from({ length: 60 }, (_, at) => `${at}`).filter((at) => !found.has(at))).toEqual([]);
  for (const chapter of [
    sentences.join("<br><br>"),
    `<pre style="white-space:pre-wrap">${sentences.join("\n\n")}</pre>`,
  ]) {
    const read = (await readAll(`<h1>第一章</h1><div>${chapter}</div>`))
      .map(({ textPreview }) => textPreview)
      .join("");
    // The previews are joined and each sentence has to be found in one piece, so a sentence that
    // is cut at the edge of one screen must be whole in another.
    expect(sentences.filter((sentence) => !read.includes(sentence))).toEqual([]);
  }
});

const pictures = (name: string, size: number) =>
  `<a href="https://news.example/${name}"><img width="${size}" height="${size}"><span>${name}</span></a>`;
test.each([
  ["whose authors show their faces", (at: number) => pictures(`网友${at}`, 48), ""],
  [
    "beside a gallery",
    () => "",
    Array.from({ length: 12 }, (_, at) => pictures(`图集之${at}`, 120)).join(""),
  ],
])("of a list %s its titles come with their addresses", async (_, author, beside) => {
  // The author's picture is a link of its own beside the title, so it competes with the title for
  // a place among the items.
  const title = (at: number) =>
    `<li>${author(at)} <a href="https://news.example/${at}">周末去哪里露营比较好，第${at}问</a></li>`;
  const { page } = await agentAt(
    `<ul>${Array.from({ length: 20 }, (_, at) => title(at)).join("")}</ul>${beside}`,
  );
  const { topItems } = (await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot;
  // Only the titles have addresses whose last part is all digits; those of authors and gallery
  // pictures have a name before the number.
  const titles = topItems.filter(({ url }) => /\/\d+$/.test(url));
  expect(titles.length).toBeGreaterThan(6);
});

/**
 * Fifteen links are as many as topItems held for the long list above, so a menu put first could
 * fill the items by itself.
 */
const links = (name: string) =>
  Array.from(
    { length: 15 },
    (_, at) => `<a href="https://shop.example/${name}${at}">${name} ${at}</a><br>`,
  ).join("");
/**
 * The goods start 900 px down, below the first view. After scrolling by 800 they stand near the
 * top, and the space after them lets the page scroll that far.
 */
const stock = `<div style="height:900px">商品</div>${links("goods")}<div style="height:900px"></div>`;

test.each([
  ["stays in its place", `${fixed("0 0 0 600px", links("menu"))}${stock}`],
  [
    "stands beside what scrolls",
    `${links("menu")}<div id="shop" style="position:absolute;inset:0 0 0 200px;overflow:auto">${stock}</div>`,
  ],
])("once a page is scrolled, its goods come before the menu that %s", async (_what, markup) => {
  const page = await openPage(markup);
  const first = async () =>
    ((await extractStructuredDomSnapshot({ page } as any)) as DomSnapshot).topItems[0].title;
  // The element with the id shop is a property of window where it exists; in the other case the
  // window itself is scrolled.
  await page.evaluate("(window.shop ?? window).scrollTo(0, 800)");
  expect(await first()).toBe("goods 0");
});

test("a dialog whose text lies in a frame is what scrolls", async () => {
  // A frame without an address shares the origin of its page, so the test can write into its
  // document and read its scroll position.
  const frame = `<iframe style="width:100%;height:100%"></iframe>`;
  const { act, read } = await agentAt(`${paragraphs("正文")}${fixed("60px", frame)}`);
  const inner = "document.querySelector('iframe').contentWindow";
  await read(`void (${inner}.document.body.innerHTML = ${JSON.stringify(paragraphs("评论"))})`);
  await act("向下滚动一屏");
  // The article behind the dialog must not move at all, while the document inside the frame has
  // to.
  expect([await read("scrollY"), (await read<number>(`${inner}.scrollY`)) > 0]).toEqual([0, true]);
});
