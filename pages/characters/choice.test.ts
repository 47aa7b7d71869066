// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openChoice } from "./choice";
import type { PeopleDialog } from "./import";

/**
 * The list from the assets folder itself, so the names expected below depend on its contents.
 */
const STOCK = join(import.meta.dirname, "../../assets/character-gallery/data/portrait-zh.json");

test("people are found by hair and look, also when the user's own cannot be read", async () => {
  // The loader only calls json() on the reply, so an object with that single method will do.
  vi.stubGlobal("fetch", async () => ({ json: () => JSON.parse(readFileSync(STOCK, "utf8")) }));
  const toasts: string[] = [];
  const dialog = document.body.appendChild(document.createElement("div"));
  const shell = {
    openModal: (content: string) => Object.assign(dialog, { innerHTML: content }),
    showToast: (text: string) => toasts.push(text),
    isNsfwUnlocked: () => true,
  };
  // The user's own list is refused here, so whoever is found below comes from the stock list.
  const gallery = { listCustomPortraits: async () => ({ ok: false, error: { message: "文件损坏" } }) };
  await openChoice({ shell, gallery } as unknown as PeopleDialog, { title: "选人", byHair: true, use() {} });
  expect(toasts).toEqual(["文件损坏"]);

  // The dialog reads both fields whenever it paints, so one change event covers a new word as well
  // as a new length.
  const found = (word: string, hair = "") => {
    const [search, select] = [dialog.querySelector("input")!, dialog.querySelector("select")!];
    search.value = word;
    select.value = hair;
    select.dispatchEvent(new Event("change"));
    return [...dialog.querySelectorAll(".person strong")].map(({ textContent }) => textContent);
  };
  // 短发女生 is found by 刘海, which its title lacks: the other searched fields count too.
  expect([found("刘海"), found("齐肩"), found("黑发"), found("黑发", "短发"), found("", "中发")]).toEqual([
    ["短发女生"],
    ["短发女生"],
    ["长发女生", "短发男生"],
    ["短发男生"],
    [],
  ]);
});
