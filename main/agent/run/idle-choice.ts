import { cleanDisplayLabel } from "../../../common/option-label";
import { answerForm, recommendedOption } from "../../../common/questions";
import type { QuestionSlider } from "../../../common/records/agent";
import { isGuidedSkill } from "../../../common/skill-groups";
import { at, clamp, fieldsOf, isRecord, trimmedText } from "../../../common/values";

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

export const isAutoSelectSkill = (skillId: unknown) => isGuidedSkill(trimmedText(skillId));

function labelled(option: unknown): { label: string; badge: string } {
  if (!isRecord(option)) return { label: typeof option === "string" ? option.trim() : "", badge: "" };
  return {
    label: trimmedText(option.label) || trimmedText(option.value) || trimmedText(option.id),
    badge: trimmedText(option.badge),
  };
}

function pickOnSlider(slider: Partial<QuestionSlider>): IdleChoice {
  const given = (value: unknown, fallback: number) =>
    typeof value === "number" && Number.isFinite(value) ? value : fallback;
  const min = given(slider.min, 15);
  const max = given(slider.max, 90);
  const answer = `${clamp(given(slider.value, min), min, max)}${slider.unit ?? ""}`;
  return { answer, displayLabel: answer, isSlider: true };
}

/** The answer that a question recommends itself; none for an open question. */
export function pickRecommendedOption(question: unknown, random?: () => number): IdleChoice | null {
  const form = answerForm(fieldsOf(question));
  switch (form.kind) {
    case "slider":
      return pickOnSlider(form.slider);
    case "options": {
      const options = form.options.map(labelled).filter(({ label }) => label !== "");
      if (options.length === 0) return null;
      const { label } = recommendedOption(trimmedText(at(question, "header")), options, random);
      return { answer: label, displayLabel: cleanDisplayLabel(label), isSlider: false };
    }
    case "words":
      return null;
  }
}
