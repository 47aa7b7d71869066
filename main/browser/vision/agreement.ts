import { cutTo } from "../../../common/values";
import type { WebPage } from "../../../host";
import type { Point } from "../page/kit";
import { agreesTo, isSubmitting, ordersSubmitting } from "./press-names";
import { pressedIn } from "./pressed";

export const NOBODY_AGREES = "没有人在场：不要点击发布、发表、支付或下单，做到提交前一步就停下";

/** A press that publishes, pays or deletes an account. */
export interface Submission {
  button: string;
  site: string;
}

export const siteOf = (url: string) => (URL.canParse(url) ? new URL(url).host : url);

/** A button may count the seconds that are left for it. */
const withoutTime = (words: string) => words.replace(/\d+(?::\d+)+|\d+\s*(?:秒|s\b)/g, "");

/**
 * Looks at each press before it happens: `agree` fails for one that must not be. `instruction` is what the press is
 * for, and speaks for a control that has no words. `isMarked` tells what a model says that has seen the page: it also
 * reads names that no list knows.
 */
export const checkSubmitting =
  (page: WebPage, instruction: string, agree: (press: Submission) => Promise<void>, isMarked = () => false) =>
  async (at?: Point) => {
    async function look(): Promise<Submission | undefined> {
      const pressed = await pressedIn(page, at ?? null);
      // Arrows and the signs of icon fonts are no words.
      const isSilent = !pressed.some(({ names }) => names.some((name) => /[\p{L}\p{N}]/u.test(name)));
      const isOrdered = isMarked() || (pressed.length > 0 && ordersSubmitting(instruction));
      const meant = pressed.find(isSubmitting) ?? (isMarked() ? pressed[0] : undefined);
      const told = meant && [...meant.names, agreesTo(meant)].filter(Boolean);
      const names = isSilent && isOrdered ? ["没有文字的按钮"] : told;
      return names && { button: names.join(" · "), site: siteOf(page.state.url) };
    }
    const press = await look();
    if (!press) return;
    const button = cutTo(press.button, 120);
    await agree({ ...press, button });
    // The page went on while the user was reading.
    const now = await look();
    if (!now || withoutTime(now.button) !== withoutTime(press.button) || now.site !== press.site) {
      throw new Error(`等待确认的时候网页变了，没有按下「${button}」`);
    }
  };
