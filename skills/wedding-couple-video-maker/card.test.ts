/*
 * Walks through the built card page once, on a phone-sized screen: refused while incomplete,
 * copied when filled in, shown in a box when copying fails, and reloaded in Chinese. The clipboard
 * is replaced inside the page, so each copied text can be read back.
 */
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { builtFile } from "../_shared/folder.fixture";
import { testPage } from "../_shared/media.fixture";

/**
 * Covers ideographs but not full-width punctuation, so the colon in the English card passes.
 */
const CHINESE = /[\u3400-\u9fff]/;

test("the card is filled in and copied in English, and keeps its answers in Chinese", async () => {
  const { page, errors } = await testPage();
  await page.setViewport({ width: 390, height: 844 });
  await page.goto(
    `${pathToFileURL(builtFile("wedding-couple-video-maker/docs/index.html"))}?from=us&lang=en`,
  );
  const read = (expression: string) => page.evaluate(expression) as Promise<string>;
  // Scripts hold Chinese texts and the language link reads 中文, so both are cut out first.
  expect(
    await read("document.title + document.body.outerHTML.replace(/<script[^]*<.script>|中文/g, '')"),
  ).not.toMatch(CHINESE);
  await read("window.copied = []; navigator.clipboard.writeText = async (text) => copied.push(text); 0");
  await page.type("#groom", "Tom");
  // Picks the option with a text of its own but leaves the text empty, so Act 3 still counts as
  // missing.
  await page.click("#a3_pick_x");
  await read("btnCopy.click()");
  // An empty `copied` adds nothing, so the closing $ also proves that nothing was copied.
  expect(await read("toast.textContent + copied")).toMatch(
    /^Please complete: Bride, Act 1 Meeting, .*Act 3 .*Wedding$/,
  );

  const typed = {
    bride: "Ann",
    a1_fill: "x".repeat(70),
    a3_pick_other: "sailing",
    a4_pick_other: "ferry",
    music_own_t: "our song",
    add_thing_t: "a cat",
  };
  for (const [id, text] of Object.entries(typed)) await page.type(`#${id}`, text);
  await read("a2_pick_6.click(); a5_pick_2.click(); btnCopy.click()");
  const card = await read("copied[0]");
  for (const text of [...Object.values(typed), "Act 1 Meeting", "A gift", "Missing：None; ready to copy"])
    expect(card).toContain(text);
  expect(card).not.toMatch(CHINESE);
  await read("navigator.clipboard.writeText = () => Promise.reject(new Error()); btnCopy.click()");
  expect(
    await read("[copyFallback.hidden, copyFallback.value, document.documentElement.scrollWidth <= 390]"),
  ).toEqual([false, card, true]);

  // The wait is set up before the click, or a quick reload could be missed.
  await Promise.all([page.waitForNavigation(), read("langToggle.click()")]);
  const kept =
    "[location.search, document.querySelector('h1').textContent, a2_pick_6.checked, music_own.checked, a4_pick_other.value, langToggle.search]";
  expect(await read(kept)).toEqual([
    "?from=us&lang=zh",
    "婚礼故事采集卡",
    true,
    true,
    "ferry",
    "?from=us&lang=en",
  ]);
  expect(errors).toEqual([]);
});
