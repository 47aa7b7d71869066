import { cutTo } from "../../../common/values";
import type { WebPage } from "../../../host";
import type { Point } from "../page/kit";
import { agreesTo, deletionIn, isSubmitting, ordersSubmitting, type Pressed } from "./press-names";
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
/** One that does no harm may count anything: likes, visitors, what is left. */
const withoutNumbers = (words: string) => words.replace(/\d[\d.,:]*\s*(?:[万亿秒]|[kmws]\b)?/gi, "");

/**
 * Looks at each press before it happens: `agree` fails for one that must not be. `instruction` is what the press is
 * for, and speaks for a control that has no words. `marks` tells what a model says that sees the page: it also reads
 * names that no list knows.
 */
export const checkSubmitting =
  (
    page: WebPage,
    instruction: string,
    agree: (press: Submission) => Promise<void>,
    marks: (pressed: Pressed[], at?: Point) => boolean | Promise<boolean> = () => false,
  ) =>
  async (at?: Point, ready = async () => {}) => {
    async function look() {
      const pressed = await pressedIn(page, at ?? null);
      // Arrows and the signs of icon fonts are no words.
      const isSilent = !pressed.some(({ names }) => names.some((name) => /[\p{L}\p{N}]/u.test(name)));
      const known = pressed.find(isSubmitting);
      const shown = known ?? pressed[0];
      const names = isSilent
        ? ["没有文字的按钮"]
        : [...shown.names, agreesTo(shown) || deletionIn(shown)].filter(Boolean);
      const isOrdered = isSilent && pressed.length > 0 && ordersSubmitting(instruction);
      const submits = known !== undefined || isOrdered;
      return { pressed, submits, button: names.join(" · "), site: siteOf(page.state.url) };
    }
    const press = await look();
    const submits = press.submits || marks(press.pressed, at);
    if (!submits) return;
    const button = cutTo(press.button, 120);
    const isAgreed = await submits;
    if (isAgreed) await agree({ button, site: press.site });
    // The page went on while the user, or a model, was reading.
    await ready();
    const now = await look();
    const plain = isAgreed ? withoutTime : withoutNumbers;
    const isSame = plain(now.button) === plain(press.button) && now.site === press.site;
    if (!isSame || (now.submits && !isAgreed)) {
      throw new Error(`按下之前网页变了，没有按下「${button}」`);
    }
  };
