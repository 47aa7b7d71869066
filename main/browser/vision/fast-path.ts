import { domainMatches, PLATFORM_CONFIG, type PlatformTable } from "../../../common/platforms";
import type { WebPage } from "../../../host";
import { createHumanInputDriver, type HandsOptions } from "../page/hands";
import { type Kit, runIn } from "../page/kit";

type Direction = "up" | "down" | "top" | "bottom";
export type FastOrder =
  | { kind: "scroll"; direction: Direction }
  /** `searches`: it names the search box. */
  | { kind: "type"; text: string; searches: boolean; submit: boolean }
  | { kind: "click"; label: string };

const QUOTE = /[「『“"'‘]([^「」『』“”"'‘’]{1,120})[」』”"'’]/g;

/** All that a quick instruction may say beside its quote. */
const saying = (words: string) =>
  new RegExp(`^(?:请|帮我|当前|页面|网页|一下|并|然后|再|后|\\s|\\p{P}|${words})+$`, "iu");
const SCROLLS = saying("继续|[把向往到]|滚动?|滑动?|(?<=[上下])翻|最?[上下顶底][面方部]?|一[屏页点些]");
const CLICKS = saying(
  "继续|[在的]|[上中里](?=.*「」)|点击|点一下|打开|切换到|选择|按钮|链接|标签页?|选项卡?",
);
const TYPES = saying(
  "[在往到上中里的]|点击?(?=「?搜索)|搜索(?:(?:输入)?[框栏])?|搜一下|查找|关键词|输入|填[入写]|键入|按下?|回车|enter|键|按钮",
);
const SCROLL_VERB = /[滚滑翻]/;
const CLICK_VERB = /点击|点一下|打开|切换到|选择/;
const SEARCH_VERB = /搜索(?!(?:输入)?[框栏])|搜一下|查找/;
const TYPE_VERB = /输入(?![框栏])|填[入写]|键入/;
/** What comes after "and then" is no part of the words to look for. */
const BARE_SEARCH =
  /^(?:搜索(?:一下)?(?![框栏]|按钮|结果)|搜一下|查找)\s*((?:(?!并|然后|点[击开进]|打开|滚动|输入)[^\s\p{P}]){1,60})$/u;
const ENGLISH_SCROLL = /^scroll (?:down|up|to (?:the )?(?:bottom|top))$/i;

/**
 * What an instruction asks for, when it is simple enough to need no eyes. One that says more, which row or which field
 * or what not to do, is not: half of it, done and reported as all of it, is worse than a slow look.
 */
export function readFastOrder(instruction: string): FastOrder | undefined {
  if (ENGLISH_SCROLL.test(instruction) || (SCROLLS.test(instruction) && SCROLL_VERB.test(instruction))) {
    const ways: [RegExp, Direction][] = [
      [/底|最下|bottom/i, "bottom"],
      [/顶|最上|top/i, "top"],
      [/上|up/i, "up"],
    ];
    return { kind: "scroll", direction: ways.find(([words]) => words.test(instruction))?.[1] ?? "down" };
  }
  const bare = BARE_SEARCH.exec(instruction)?.[1];
  if (bare) return { kind: "type", text: bare, searches: true, submit: true };

  const [quote, ...more] = instruction.matchAll(QUOTE);
  if (!quote) return undefined;
  const [quoted, text] = quote;
  const rest = instruction.replace(quoted, () => "「」");
  if (CLICK_VERB.test(rest) && CLICKS.test(rest) && more.length === 0) return { kind: "click", label: text };
  const isSearch = SEARCH_VERB.test(rest);
  if (!TYPES.test(rest) || !(isSearch || TYPE_VERB.test(rest))) return undefined;
  return { kind: "type", text, searches: /搜|查找/.test(rest), submit: isSearch || /回车|enter/i.test(rest) };
}

/** The platforms' pages are built of layers that only eyes can tell apart. */
export function isPlatformPage(url: string, platforms: PlatformTable): boolean {
  const host = URL.canParse(url) ? new URL(url).hostname : "";
  return [...Object.values(PLATFORM_CONFIG), ...Object.values(platforms)]
    .flatMap(({ cookieDomains, commerceCookieDomains = [] }) => [...cookieDomains, ...commerceCookieDomains])
    .some((domain) => domainMatches(host, domain));
}

function scroll({ scroller }: Kit, direction: Direction) {
  const box = scroller();
  const step = box.clientHeight * 0.8;
  const top = { up: box.scrollTop - step, down: box.scrollTop + step, top: 0, bottom: box.scrollHeight }[
    direction
  ];
  box.scrollTo({ top, behavior: "instant" });
}

/**
 * The search box, or the page's only field when that is empty: what is typed replaces what stands there, and that may be
 * somebody's work.
 */
function aimAtField({ all, visible, searches, aim }: Kit, isSearchBox: boolean) {
  const other = [
    "hidden",
    "checkbox",
    "radio",
    "range",
    "color",
    "file",
    "submit",
    "button",
    "image",
    "reset",
  ];
  const fields = all<HTMLInputElement>("input, textarea, [contenteditable]");
  const usable = fields.filter(
    (field) => visible(field) && !other.includes(field.type) && !field.disabled && !field.readOnly,
  );
  const [only] = usable.length === 1 && (!usable[0].value || searches(usable[0])) ? usable : [];
  const field = (isSearchBox && usable.find(searches)) || only;
  return field ? aim(field) : null;
}

function selectFocused({ focused, isDated, selectContent }: Kit): boolean {
  const field = focused();
  if (!field?.matches("input, textarea") || isDated(field)) return false;
  selectContent(field);
  return true;
}

function aimAtLabel({ all, visible, fold, seenText, aim }: Kit, label: string) {
  const kinds =
    'a, button, [role="button"], [role="tab"], [role="link"], input[type="submit"], input[type="button"]';
  const controls = all<HTMLInputElement>(kinds).filter((one) => visible(one) && !one.disabled);
  const wordsOf = (one: HTMLInputElement) =>
    fold(seenText(one) || one.value || one.getAttribute("aria-label"));
  const named = controls.filter((one) => wordsOf(one).includes(label));
  // A tab with a link in it is one.
  const alike = named.filter((one) => !named.some((inner) => inner !== one && one.contains(inner)));
  const exact = alike.filter((one) => wordsOf(one) === label);
  const [control, ...others] = exact.length > 0 ? exact : alike;
  return control && others.length === 0 ? aim(control) : null;
}

/** Answers what was done, and the line that tells of it; undefined when the page leaves a doubt. */
export async function carryOut(page: WebPage, order: FastOrder, checkPress?: HandsOptions["checkPress"]) {
  if (order.kind === "scroll") {
    await runIn(page, scroll, order.direction);
    return { output: `已执行页面滚动（${order.direction}）`, tip: `DOM 快径：滚动（${order.direction}）` };
  }
  const hands = createHumanInputDriver(page, { checkPress });
  const point = await (order.kind === "click"
    ? runIn(page, aimAtLabel, order.label)
    : runIn(page, aimAtField, order.searches));
  if (!point) return undefined;
  await hands.click(point);
  if (order.kind === "click")
    return { output: `已点击「${order.label}」`, tip: `DOM 快径：点击「${order.label}」` };
  if (!(await runIn(page, selectFocused))) return undefined;
  await hands.type(order.text);
  if (order.submit) await hands.press("Enter");
  return {
    output: `已在输入框填入「${order.text}」`,
    tip: `DOM 快径：在搜索框输入「${order.text}」${order.submit ? "并触发搜索" : ""}`,
  };
}
