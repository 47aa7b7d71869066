/*
 * Settles an agent's question when a scheduled task runs with nobody present. The kind of form
 * decides the way: a slider takes the wished duration, options are scored against the task's
 * wishes, and a free question gets a fixed sentence to go on.
 */
import { answerForm, isRecommended, leadingOptions, recommendedOption } from "../../common/questions";
import type { QuestionAnswer, QuestionCard, QuestionOption } from "../../common/records/agent";
import type { SchedulePipeline } from "../../common/records/schedules";
import { clamp } from "../../common/values";

const GO_ON = "没有人在场，请按你推荐的第一个方案继续。";

type Wishes = Pick<SchedulePipeline, "targetDuration" | "aspectRatio" | "audioMode">;

/**
 * Points add up: with 15 seconds and 9:16 wished, "15秒 竖屏" gets 4 + 2 = 6, or 7 if recommended.
 * The extra point needs a match, so a recommendation alone stays at 0.
 */
function score(option: QuestionOption, wishes: Wishes): number {
  const { label } = option;
  const { targetDuration, aspectRatio, audioMode } = wishes;
  let points = 0;
  // The lookbehind keeps a wish for 15 from matching "115秒".
  if (targetDuration && new RegExp(`(?<!\\d)${targetDuration}\\s*(?:秒|s)`, "i").test(label)) points += 4;
  if (aspectRatio === "16:9" && /16[:：]9|横屏/.test(label)) points += 3;
  if (aspectRatio === "9:16" && /9[:：]16|竖屏/.test(label)) points += 2;
  if (audioMode === "music" && /纯音乐|不开口/.test(label)) points += 3;
  if (audioMode === "voice" && /原声|旁白|口播/.test(label)) points += 2;
  return points > 0 && isRecommended(option) ? points + 1 : points;
}

/** Answers a question in place of the user, as the task wants it, else as the agent recommends. */
export function pickFirstRecommendedAnswer(
  card: QuestionCard,
  wishes: Wishes,
  random?: () => number,
): QuestionAnswer {
  const form = answerForm(card);
  switch (form.kind) {
    case "slider": {
      const { min, max, value, unit } = form.slider;
      // A missing or zero duration falls back to the slider's own value.
      return { answer: `${clamp(wishes.targetDuration || value, min, max)}${unit}` };
    }
    case "options": {
      const scored = leadingOptions(form.options).map((option) => ({
        option,
        points: score(option, wishes),
      }));
      // Strictly more points are needed to replace an option, so the earlier one wins a tie.
      const best = scored.reduce((one, other) => (other.points > one.points ? other : one));
      const { label } = best.points > 0 ? best.option : recommendedOption(card.header, form.options, random);
      return { answer: label };
    }
    case "words":
      return GO_ON;
  }
}
