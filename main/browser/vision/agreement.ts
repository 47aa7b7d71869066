import type { WebPage } from "../../../host";
import { type Kit, type Point, runIn } from "../page/kit";

export const NOBODY_AGREES = "没有人在场：不要点击发布、发表、支付或下单，做到提交前一步就停下";

const ACTS = "(?:发布|发表|支付|付款|下单|购买|提交订单)";

/** Without white space, sums and marks. Longer names belong to menus: "发布笔记" opens a form, "支付方式" a list. */
const SUBMITTING = new RegExp(
  `^(?:立即|马上|现在|确认|确定|同意|一键|继续|并|去|微信|支付宝)*${ACTS}(?:评论|回复|动态|订单)?$`,
);
/** An order that names such a button. */
export const SUBMITS = new RegExp(
  `(?:点击?|按下?|单击)(?:一下)?(?:[^，。；、\\n「」“”"]{0,8}的)?\\s*[「“"【]?(?:立即|确认|确定|马上)?${ACTS}(?![会者])`,
);

export const isSubmitting = (words: string) => SUBMITTING.test(words.replace(/元|[\s\d\p{P}\p{S}]/gu, ""));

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

/** For a page that is worked while nobody is there to agree: fails before anything is published or paid. */
export const refuseSubmitting = (page: WebPage) => async (at?: Point) => {
  if ((await runIn(page, wordsPressed, at ?? null)).some(isSubmitting)) throw new Error(NOBODY_AGREES);
};
