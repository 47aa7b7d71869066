import { cleanDisplayLabel } from "./option-label";
import type { QuestionCard, QuestionOption } from "./records/agent";
import { isRecord } from "./values";

type Ways = Omit<QuestionCard, "header" | "question" | "multiple" | "allowCustom">;

/** How a question is answered. Each further field of a card that offers answers is a kind of its own. */
export type AnswerForm =
  | { [Way in keyof Ways]-?: { kind: Way } & Record<Way, NonNullable<Ways[Way]>> }[keyof Ways]
  | { kind: "words" };

/** Whether a card offers answers in this way; the first that it does counts. */
const OFFERS: Record<keyof Ways, (given: unknown) => boolean> = {
  slider: isRecord,
  options: (given) => Array.isArray(given) && given.length > 0,
};

/** The way in which a question is answered, also one that was stored or comes from a model. */
export function answerForm(card: { [Way in keyof Ways]?: unknown }): AnswerForm {
  for (const kind of Object.keys(OFFERS) as (keyof Ways)[]) {
    if (OFFERS[kind](card[kind])) return { kind, [kind]: card[kind] } as AnswerForm;
  }
  return { kind: "words" };
}

/** Whether there is something to choose, so that nobody has to write. */
export const canBeChosen = (card: Parameters<typeof answerForm>[0]) => answerForm(card).kind !== "words";

const MARK = "(?:🔄|🔁|♻|✨|⚡)\\uFE0F?\\s*";
const NON_ADVANCING = new RegExp(
  `^(?:${MARK})?(?:换一批|重抽|重新抽|重新选|换一换|重新推荐|重推|查看其余|查看全部|跳过这一步|取消|自定义|修改|需要调整|调整|重绘|返回|暂不|微调|换一套|重出)`,
  "u",
);
const ONE_SHOT =
  /^(?:⚡\uFE0F?\s*)?(?:一键直出|(?:采纳|选)[^。！？\n]{0,12}?(?:后面)?一键直出)|确认并一键直出/u;
const RECOMMENDED = /推荐|首选|最佳/;
const STARRED = /[✦★]/;
const DRAWS_IDEAS = /选子标签与抽卡创意|抽一组祝福创意|换一套创意/;

type Offered = Pick<QuestionOption, "label" | "badge">;

/** Whether an option keeps the workflow where it is, or skips the steps that the user should see. */
const leadsAstray = ({ label }: Offered) =>
  [label, cleanDisplayLabel(label)].some((text) => NON_ADVANCING.test(text) || ONE_SHOT.test(text));

/** What may be chosen in the user's place: the options that lead on, or all when none does. */
export function leadingOptions<Option extends Offered>(options: Option[]): Option[] {
  const leading = options.filter((option) => !leadsAstray(option));
  return leading.length > 0 ? leading : options;
}

export const isRecommended = ({ badge = "" }: Offered) => RECOMMENDED.test(badge);

/** The option that the question recommends itself, of one or more; of a list of ideas else any. */
export function recommendedOption<Option extends Offered>(
  header: string,
  options: Option[],
  random: () => number = Math.random,
): Option {
  const leading = leadingOptions(options);
  const any = DRAWS_IDEAS.test(header) ? Math.floor(random() * leading.length) : 0;
  return leading.find(isRecommended) ?? leading.find(({ label }) => STARRED.test(label)) ?? leading[any]!;
}
