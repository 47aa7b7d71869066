/*
 * Reads the page in a tab into a small record: its address and title, the text in its search box,
 * up to fifteen links ranked as likely results, and a preview of its text. The reading function is
 * handed to `runIn`, so it relies only on the helpers in its argument and on page globals. A tab
 * without a page and a failed read both come back as a refusal.
 */
import type { Refusal } from "../../../common/records/browser";
import { refused } from "../outcomes";
import { type Kit, runIn } from "../page/kit";
import type { Tab } from "../tabs";

function readPage({ all, visible, fold, seenText, reading, front, holds, scroller, stays, passed }: Kit) {
  const isTextBox = (input: HTMLInputElement) => /^(?:search|text)$/.test(input.type) && visible(input);
  const links = all<HTMLAnchorElement>("a[href]").filter(
    (link) => /^https?:/i.test(link.href) && visible(link),
  );
  const isHeadline = (link: Element) =>
    link.closest("h1, h2, h3, h4") ?? link.querySelector("h1, h2, h3, h4");
  const isMenu = (link: Element) => link.closest("nav, header, footer");
  // A headline link outside the menus enters the order below twice, so addresses already listed
  // are remembered here.
  const taken = new Set<string>();
  const topItems: { title: string; url: string; snippet?: string }[] = [];
  // Results are headlines; a page's menus come first in it and say nothing.
  const inOrder = [...links.filter(isHeadline), ...links.filter((one) => !isMenu(one))];
  const cover = front();
  const box = scroller();
  /** Faces and signs are smaller than what shows a thing. */
  const isPictured = (link: Element) =>
    [...link.querySelectorAll("img, video")].some((one) => one.getBoundingClientRect().width > 80);
  const pictured = new Set(links.filter(isPictured).map(({ href }) => href));
  /** Menus are rows of a few signs each, whatever they are made of. */
  function isInMenu(link: Element): boolean {
    let row: Element | null = link;
    // Climbs to the nearest ancestor with at least four links. With 5 links, 30 characters count
    // as a menu (under 50) and 60 do not.
    while (row && row.getElementsByTagName("a").length < 4) row = row.parentElement;
    return !!row && fold(row.textContent).length < 10 * row.getElementsByTagName("a").length;
  }
  /** Stands beside the goods and headlines, as a shop's name does. */
  const isBeside = (link: HTMLAnchorElement) =>
    !isHeadline(link) &&
    !pictured.has(link.href) &&
    fold(link.textContent).length < 12 &&
    (pictured.size > 9 || isInMenu(link));
  // The weights 4, 2 and 1 keep the reasons in order: a link outside the cover (4) ranks behind
  // one that has both lesser marks (3).
  const rank = (link: HTMLAnchorElement) =>
    (cover && !holds(cover, link) ? 4 : 0) +
    (passed(link) || stays(link, box) ? 2 : 0) +
    (isBeside(link) ? 1 : 0);
  const ranked = inOrder.map((link) => ({ link, rank: rank(link) }));
  // The sort is stable, so links of equal rank stay headlines first.
  for (const { link } of ranked.sort((one, other) => one.rank - other.rank)) {
    const title = seenText(link).slice(0, 120);
    // A link skipped for its short title does not use up its address, so a later link to the same
    // place can still supply one.
    if (title.length < 3 || taken.has(link.href)) continue;
    taken.add(link.href);
    const around = (link.closest("h1, h2, h3, h4") ?? link).parentElement;
    // Directly under the body, the text around a link would be that of the whole page.
    const snippet = around === document.body ? "" : fold(seenText(around).replace(title, "")).slice(0, 160);
    topItems.push({ title, url: link.href.slice(0, 500), ...(snippet && { snippet }) });
    if (topItems.length === 15) break;
  }
  return {
    url: location.href,
    title: document.title.slice(0, 140),
    searchValue: fold(
      all<HTMLInputElement>("input").find((input) => isTextBox(input) && input.value)?.value,
    ).slice(0, 200),
    topItems,
    textPreview: reading(2200),
  };
}

export type DomSnapshot = { ok: true } & ReturnType<typeof readPage>;

/** What a page says, read without a model. */
export async function extractStructuredDomSnapshot(tab?: Tab): Promise<DomSnapshot | Refusal> {
  if (!tab?.page) return refused("当前标签页未就绪");
  return runIn(tab.page, readPage).then(
    (read): DomSnapshot => ({ ok: true, ...read }),
    () => refused("DOM 快照读取失败"),
  );
}
