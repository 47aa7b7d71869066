import { domainMatches, PLATFORM_CONFIG, type PlatformTable } from "../../../common/platforms";
import type { WebPage } from "../../../host";
import { createHumanInputDriver, type HandsOptions } from "../page/hands";
import { type Kit, runIn } from "../page/kit";

type Direction = "up" | "down" | "top" | "bottom";
export type FastOrder =
  | { kind: "scroll"; direction: Direction }
  | { kind: "type"; text: string; submit: boolean }
  | { kind: "click"; label: string };

const quoted = (longest: number) => `[「『“"'‘]([^「」『』“”"'‘’]{1,${longest}})[」』”"'’]`;
const SCROLL =
  /^(?:请|帮我)?(?:把?页面)?(?:[向往][上下])?(?:滚动|滚到|滑动|滑到|[上下][滑滚翻]|翻页)|^scroll (?:down|up|to (?:bottom|top))/i;
const TYPE = new RegExp(`(?:输入|填入|填写|键入|搜索|查找|搜一下).{0,18}?${quoted(120)}`);
const BARE_SEARCH = /^(?:搜索|搜一下|查找)\s*([^\s\p{P}]{1,60})$/u;
const SUBMITS = /回车|搜索(?![框栏])|搜一下|查找|提交|确认|前往|\b(?:enter|search|go)\b/i;
const CLICK = new RegExp(`(?:点击|点一下|打开|切换到|选择)\\s*${quoted(40)}`);

/** What an instruction asks for, when it is simple enough to need no eyes. */
export function readFastOrder(instruction: string): FastOrder | undefined {
  if (SCROLL.test(instruction)) {
    const ways: [RegExp, Direction][] = [
      [/底部|到底|最[下底]|bottom/i, "bottom"],
      [/顶部|到顶|最[上顶]|top/i, "top"],
      [/上|up/i, "up"],
    ];
    return { kind: "scroll", direction: ways.find(([words]) => words.test(instruction))?.[1] ?? "down" };
  }
  const bare = BARE_SEARCH.exec(instruction)?.[1];
  if (bare) return { kind: "type", text: bare, submit: true };
  const label = CLICK.exec(instruction)?.[1];
  const text = TYPE.exec(instruction.replace(CLICK, ""))?.[1];
  const submit = text !== undefined && SUBMITS.test(instruction.replace(text, ""));
  // Half of an instruction, done and reported as all of it, is worse than a slow look.
  const quotes = instruction.match(new RegExp(quoted(120), "g"))?.length ?? 0;
  const isOneStep = quotes === 1 || (quotes === 2 && submit && SUBMITS.test(label ?? ""));
  if (!isOneStep) return undefined;
  if (text) return { kind: "type", text, submit };
  return label ? { kind: "click", label } : undefined;
}

/** The platforms' pages are built of layers that only eyes can tell apart. */
export function isPlatformPage(url: string, platforms: PlatformTable): boolean {
  const host = URL.canParse(url) ? new URL(url).hostname : "";
  return [...Object.values(PLATFORM_CONFIG), ...Object.values(platforms)]
    .flatMap(({ cookieDomains, commerceCookieDomains = [] }) => [...cookieDomains, ...commerceCookieDomains])
    .some((domain) => domainMatches(host, domain));
}

function scroll({ all }: Kit, direction: Direction) {
  const room = (element: Element) => element.scrollHeight - element.clientHeight > 4;
  const scrolls = (element: Element) =>
    room(element) && /auto|scroll/.test(getComputedStyle(element).overflowY);
  const page = document.scrollingElement ?? document.documentElement;
  const area = (element: Element) => element.clientWidth * element.clientHeight;
  const box = room(page)
    ? page
    : (all("*")
        .filter(scrolls)
        .sort((a, b) => area(b) - area(a))[0] ?? page);
  const step = box.clientHeight * 0.8;
  const top = { up: box.scrollTop - step, down: box.scrollTop + step, top: 0, bottom: box.scrollHeight }[
    direction
  ];
  box.scrollTo({ top, behavior: "instant" });
}

/**
 * The search box, or the page's only field when it is empty: what is typed replaces what stands there, and that may be
 * somebody's work.
 */
function aimAtSearchBox({ all, visible, searches, aim }: Kit) {
  const fields = all<HTMLInputElement>(
    'input:not([type]), input[type="search"], input[type="text"], textarea',
  );
  const usable = fields.filter((field) => visible(field) && !field.disabled && !field.readOnly);
  const [only] = usable.length === 1 && !usable[0].value ? usable : [];
  const field = usable.find(searches) ?? only;
  return field ? aim(field) : null;
}

function selectFocused({ focused, selectContent }: Kit): boolean {
  const field = focused();
  if (!field?.matches("input, textarea")) return false;
  selectContent(field);
  return true;
}

function aimAtLabel({ all, visible, fold, seenText, aim }: Kit, label: string) {
  const kinds =
    'a, button, [role="button"], [role="tab"], [role="link"], input[type="submit"], input[type="button"]';
  const controls = all<HTMLInputElement>(kinds).filter((one) => visible(one) && !one.disabled);
  const wordsOf = (one: HTMLInputElement) =>
    fold(seenText(one) || one.value || one.getAttribute("aria-label"));
  const alike = controls.filter((one) => wordsOf(one).includes(label));
  const control = alike.find((one) => wordsOf(one) === label) ?? (alike.length === 1 ? alike[0] : undefined);
  return control ? aim(control) : null;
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
    : runIn(page, aimAtSearchBox));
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
