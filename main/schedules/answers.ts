import type { QuestionAnswer, QuestionCard, QuestionOption } from "../../common/records/agent";
import type { SchedulePipeline } from "../../common/records/schedules";

/** What does not lead the work on. */
const SIDE_STEP = /^(?:🔄\s*)?(?:换一批|重抽|重新抽|重新选|取消|自定义|修改|返回|暂不|微调|换一套|重出|重绘)/;
const ONE_SHOT = /^⚡?\s*(?:采纳|选)?[^。！？]{0,12}(?:后面)?一键直出|确认并一键直出/;
const RECOMMENDED = /推荐|首选|最佳/;
const DRAW_HEADERS = /选子标签与抽卡创意|抽一组祝福创意|换一套创意/;
const GO_ON = "没有人在场，请按你推荐的第一个方案继续。";

type Wishes = Pick<SchedulePipeline, "targetDuration" | "aspectRatio" | "audioMode">;

function score({ label, badge = "" }: QuestionOption, wishes: Wishes): number {
  const { targetDuration, aspectRatio, audioMode } = wishes;
  let points = 0;
  if (targetDuration && new RegExp(`(?<!\\d)${targetDuration}\\s*(?:秒|s)`, "i").test(label)) points += 4;
  if (aspectRatio === "16:9" && /16[:：]9|横屏/.test(label)) points += 3;
  if (aspectRatio === "9:16" && /9[:：]16|竖屏/.test(label)) points += 2;
  if (audioMode === "music" && /纯音乐|不开口/.test(label)) points += 3;
  if (audioMode === "voice" && /原声|旁白|口播/.test(label)) points += 2;
  return points > 0 && RECOMMENDED.test(badge) ? points + 1 : points;
}

/** Answers a question in place of the user, as the task wants it, else as the agent recommends. */
export function pickFirstRecommendedAnswer(
  { header, options, slider }: QuestionCard,
  wishes: Wishes,
  random: () => number = Math.random,
): QuestionAnswer {
  if (slider) {
    const wanted = wishes.targetDuration || slider.value;
    return { answer: `${Math.min(slider.max, Math.max(slider.min, wanted))}${slider.unit}` };
  }
  if (options.length === 0) return GO_ON;
  const leading = options.filter(({ label }) => !SIDE_STEP.test(label) && !ONE_SHOT.test(label));
  const choice = leading.length > 0 ? leading : options;
  const scored = choice.map((option) => ({ option, points: score(option, wishes) }));
  const best = scored.reduce((one, other) => (other.points > one.points ? other : one));
  if (best.points > 0) return { answer: best.option.label };
  const recommended = choice.find(({ badge = "" }) => RECOMMENDED.test(badge));
  const drawn = DRAW_HEADERS.test(header) ? choice[Math.floor(random() * choice.length)] : undefined;
  return { answer: (recommended ?? drawn ?? choice[0]!).label };
}
