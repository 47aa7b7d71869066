import { setTimeout as sleep } from "node:timers/promises";
import type { WebPage } from "../../../host";
import { until } from "../outcomes";
import { type Kit, type Point, runIn } from "./kit";

const COVERED = "内置浏览器当前被弹窗或其它面板遮挡，请先关闭弹窗后再让 AI 控制网页";
/** A menu that is just closing is no reason to give up. */
const COVER_WAIT = 3000;
const SIGNS_AT_ONCE = 12;

const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};
export const KEY_NAMES = Object.keys(KEY_CODES);

const pause = () => sleep(20 + Math.random() * 40);

/** Whether the last sign may send it by itself. A postcode has as many, but stands among other fields. */
function isCode({ focused, outer, visible }: Kit): boolean {
  const codes = '[type="password"], [maxlength="6"], [maxlength="1"]';
  const field = focused();
  if (!field?.matches(`input:is(${codes})`)) return false;
  const isPlace = (one: Element) =>
    one.matches('form, dialog, [role="dialog"]') || getComputedStyle(one).position === "fixed";
  let place: Element | null = field;
  while (place && !isPlace(place)) place = outer(place);
  const others = place?.querySelectorAll(`input:is(:not([type]), [type="text"], [type="tel"]), textarea`);
  const isOther = (one: Element) => !one.matches(codes) && visible(one);
  return field.matches('[type="password"]') || ![...(others ?? [])].some(isOther);
}

export type Hands = ReturnType<typeof createHumanInputDriver>;

export interface HandsOptions {
  isShown?(): boolean;
  /** Hears that the page stays covered, and answers how much longer its user is waited for. */
  covered?(): number;
  /**
   * Fails for a control that must not be pressed: the one at a place, or the one that Enter presses. Its question to the
   * user covers the page; `ready` tells when that is over.
   */
  checkPress?(at: Point | undefined, ready: () => Promise<void>): Promise<void>;
}

/** Plain mouse and key input with short pauses, for as long as `isShown` holds. */
export function createHumanInputDriver(page: WebPage, options: HandsOptions = {}) {
  const { isShown = () => true, covered = () => 0, checkPress } = options;

  async function ready() {
    if (await until(COVER_WAIT, isShown, 50)) return;
    if (!(await until(covered(), isShown))) throw new Error(COVERED);
  }

  async function press(key: string) {
    await ready();
    if (key === "Enter") await checkPress?.(undefined, ready);
    for (const action of ["down", "up"] as const) {
      await page.input({ type: "key", action, key, code: key, keyCode: KEY_CODES[key] });
    }
  }

  return {
    ready,
    press,
    /** `pressing` hears that the button goes down, which may have its effect whatever fails afterwards. */
    async click({ x, y }: Point, pressing?: () => void) {
      await ready();
      await page.input({ type: "mouse", action: "move", x, y });
      await pause();
      await checkPress?.({ x, y }, ready);
      pressing?.();
      await page.input({ type: "mouse", action: "down", x, y, buttons: 1 });
      await pause();
      await page.input({ type: "mouse", action: "up", x, y });
    },
    /**
     * As an input method would, so that no sign can be taken for a key that presses a button. A line break that comes
     * alone sends a form: it goes with the signs beside it, and without any it is the key.
     */
    async type(text: string) {
      const lines = text.replace(/\r\n?/g, "\n");
      const pieces = lines.match(new RegExp(`\\n*[^\\n]{1,${SIGNS_AT_ONCE}}(?:\\n+$)?`, "gu"));
      if (!pieces) for (const _ of lines) await press("Enter");
      // The last sign of a payment password may pay without any button.
      if (pieces && checkPress && (await runIn(page, isCode))) await checkPress(undefined, ready);
      for (const piece of pieces ?? []) {
        await ready();
        await page.input({ type: "text", text: piece });
        await pause();
      }
    },
    async scroll({ x, y }: Point, deltaY: number) {
      await ready();
      await page.input({ type: "wheel", x, y, deltaX: 0, deltaY });
    },
  };
}
