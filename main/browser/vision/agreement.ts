import type { Scripts, WebPage } from "../../../host";
import { inPage, type Kit, type Point, runIn } from "../page/kit";

export const NOBODY_AGREES = "没有人在场：不要点击发布、发表、支付或下单，做到提交前一步就停下";

const ACTS =
  "(?:发布|发表|支付|付款|下单|购买|提交订单|转账|汇款|(?:删除|注销)(?:我的|该|此)?(?:账号|帐号|账户|帐户))";
const ENGLISH_ACTS =
  "(?:buy|pay|order|purchase|publish|post|transfer|(?:confirm|place|submit|complete)(?:your|my)?(?:order|purchase|payment)" +
  "|(?:send|transfer)(?:money|funds)|(?:delete|close)(?:your|my|this)?account)";

/** Without white space, sums and marks. Longer names belong to menus: "发布笔记" opens a form, "支付方式" a list. */
const SUBMITTING = new RegExp(
  `^(?:立即|马上|现在|确认|确定|同意|一键|继续|永久|并|去|微信|支付宝)*${ACTS}(?:评论|回复|动态|订单)?$` +
    `|^(?:confirm|agree|continue|and|permanently)*${ENGLISH_ACTS}(?:it|now)*(?:with.+)?$`,
  "i",
);
/** An order that names such a button. */
export const SUBMITS = new RegExp(
  `(?:点击?|按下?|单击)(?:一下)?(?:[^，。；、\\n「」“”"]{0,8}的)?\\s*[「“"【]?(?:立即|确认|确定|马上)?${ACTS}(?![会者])`,
);

const bare = (words: string) => words.replace(/元|\b(?:RMB|CNY|USD)\b|[\s\d\p{P}\p{S}]/giu, "").toLowerCase();

export const isSubmitting = (words: string) => SUBMITTING.test(bare(words));

const PRESS = /(?:点击?|按下?|单击|\b(?:click|press|tap)\b)(?:一下)?(.+)$/i;
const QUOTED = /^[^「“"『【]*[「“"『【]([^」”"』】]+)[」”"』】](.*)$/;
/** "点击「发布」旁边的箭头" means the arrow, "点击「发布」前停下" means no press. */
const ELSEWHERE = /^(?:按钮|键)?\s*(?:的|旁|左|右|上|下|里|中|前|之前|以前|后面|后边)/;
const RESERVED = /不|别|勿|停|(?<![当目])前|\b(?:not|never|before|without)\b|n't/i;
const ASKS_FIRST = /停下|问我|等我|让我|我来|我自己|\b(?:ask|wait)\b/i;

/** Whether the user has told to press the button of exactly this name. In doubt it is asked. */
export function ordersPress(message: string, button: string): boolean {
  if (ASKS_FIRST.test(message)) return false;
  return message.split(/[，。；！？,;!?\n]/).some((clause) => {
    const rest = RESERVED.test(clause) ? undefined : PRESS.exec(clause)?.[1];
    if (!rest) return false;
    const [, quoted, after = ""] = QUOTED.exec(rest) ?? [];
    if (quoted) return bare(quoted) === bare(button) && !ELSEWHERE.test(after);
    const named = bare(rest).replace(/(?:按钮|键|button)$/, "");
    return named === bare(button) || named.endsWith(`的${bare(button)}`);
  });
}

/** What the control at a place says of itself, or the one that Enter would press: the innermost words first. */
function wordsPressed({ elementAt, focused, seenText, fold }: Kit, at: Point | null): string[] {
  const fields = "input, textarea, select, [contenteditable]";
  const buttons = 'button:not([type="button"], [type="reset"]), input[type="submit"], input[type="image"]';
  const words: string[] = [];
  let element = at ? elementAt(at.x, at.y) : focused();
  if (!at && element?.matches("input")) {
    element = (element as HTMLInputElement).form?.querySelector(buttons) ?? element;
  }
  if (element?.matches('input[type="submit"], input[type="button"], input[type="image"]')) {
    const { value, alt } = element as HTMLInputElement;
    return [value || alt];
  }
  // Around a field lie the words of other controls.
  while (element && !element.matches(fields) && !element.querySelector(fields)) {
    const own = fold(seenText(element) || element.getAttribute("aria-label"));
    if (own.length > 30) break;
    words.push(own);
    element = element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;
  }
  return words;
}

/** A frame whose content is another site's, and closed to the page's scripts. */
function foreignFrame({ elementAt, focused }: Kit, at: Point | null): Element | null {
  const element = at ? elementAt(at.x, at.y) : focused();
  return element?.matches("iframe, frame") ? element : null;
}

/** Cashiers like to stand in such frames. */
async function pressedIn(scripts: Scripts, at: Point | null): Promise<string[]> {
  const frame = await scripts.reference(inPage(foreignFrame, at));
  if (!frame) return runIn(scripts, wordsPressed, at);
  const inner = await scripts.within(frame);
  return pressedIn(inner, at && { x: at.x - inner.left, y: at.y - inner.top });
}

/** A press that publishes, pays or deletes an account. */
export interface Submission {
  button: string;
  site: string;
}

/** Looks at each press before it happens: `agree` fails for one that must not be. */
export const checkSubmitting =
  (page: WebPage, agree: (press: Submission) => Promise<void>) => async (at?: Point) => {
    async function look(): Promise<Submission | undefined> {
      const button = (await pressedIn(page, at ?? null)).find(isSubmitting);
      const { url } = page.state;
      return button === undefined ? undefined : { button, site: URL.canParse(url) ? new URL(url).host : url };
    }
    const press = await look();
    if (!press) return;
    await agree(press);
    // The page went on while the user was reading.
    const now = await look();
    if (now?.button !== press.button || now.site !== press.site) {
      throw new Error(`等待确认的时候网页变了，没有按下「${press.button}」`);
    }
  };
