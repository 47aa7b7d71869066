import { cleanDisplayLabel } from "../../../common/option-label";
import { isGuidedSkill } from "../../../common/skill-groups";
import { type Fields, isRecord, trimmedText } from "../../../common/values";

/** How long nobody may act before a question of these skills is answered for the user. */
export const AUTO_SELECT_IDLE_MS = 30_000;
/** How long the user has once they have shown that they are there. */
export const AUTO_SELECT_ACTIVE_MS = 180_000;

export interface IdleChoice {
  /** What the run gets as the user's answer. */
  answer: string;
  /** The same for showing, without marks and numbers. */
  displayLabel: string;
  isSlider: boolean;
}

const MARK = "(?:🔄|🔁|♻|✨|⚡)\\uFE0F?\\s*";
const NON_ADVANCING = new RegExp(
  `^(?:${MARK})?(?:换一批|重抽|重新抽|重新选|换一换|重新推荐|重推|查看其余|查看全部|跳过这一步|取消|自定义|修改|需要调整|调整|重绘|返回|暂不|微调|换一套|重出)`,
  "u",
);
const ONE_SHOT =
  /^(?:⚡\uFE0F?\s*)?(?:一键直出|(?:采纳|选)[^。！？\n]{0,12}?(?:后面)?一键直出)|确认并一键直出/u;
const RECOMMENDED = /强烈推荐|推荐|首选|最佳/;
const STARRED = /[✦★]/;
const DRAWS_IDEAS = /选子标签与抽卡创意|抽一组祝福创意|换一套创意/;

export const isAutoSelectSkill = (skillId: unknown) => isGuidedSkill(trimmedText(skillId));

/** Whether an option keeps the workflow where it is, or skips the steps that the user should see. */
const leadsAstray = (label: string) =>
  [label, cleanDisplayLabel(label)].some((text) => NON_ADVANCING.test(text) || ONE_SHOT.test(text));

function labelled(option: unknown): { label: string; badge: string } {
  if (!isRecord(option)) return { label: typeof option === "string" ? option.trim() : "", badge: "" };
  return {
    label: trimmedText(option.label) || trimmedText(option.value) || trimmedText(option.id),
    badge: trimmedText(option.badge),
  };
}

function pickOnSlider(slider: Fields): IdleChoice {
  const given = (value: unknown, fallback: number) =>
    typeof value === "number" && Number.isFinite(value) ? value : fallback;
  const min = given(slider.min, 15);
  const max = given(slider.max, 90);
  const value = Math.min(Math.max(given(slider.value, min), min), max);
  const answer = `${value}${slider.unit ?? ""}`;
  return { answer, displayLabel: answer, isSlider: true };
}

/** The answer that a question recommends itself; none for an open question. */
export function pickRecommendedOption(
  question: unknown,
  random: () => number = Math.random,
): IdleChoice | null {
  if (!isRecord(question)) return null;
  if (isRecord(question.slider)) return pickOnSlider(question.slider);

  const options = (Array.isArray(question.options) ? question.options : [])
    .map(labelled)
    .filter(({ label }) => label !== "");
  if (options.length === 0) return null;
  const advancing = options.filter(({ label }) => !leadsAstray(label));
  const candidates = advancing.length > 0 ? advancing : options;
  const any = DRAWS_IDEAS.test(trimmedText(question.header)) ? Math.floor(random() * candidates.length) : 0;
  const { label } =
    candidates.find(({ badge }) => RECOMMENDED.test(badge)) ??
    candidates.find(({ label }) => STARRED.test(label)) ??
    candidates[any]!;
  return { answer: label, displayLabel: cleanDisplayLabel(label), isSlider: false };
}
