/*
 * Turns an answered question card into guard state. `recordQuestion` works out which stages the
 * card settles, marks them, reads the video mode and one-shot wish from the answer, hands the text
 * to `hear`, and keeps one summary per stage, which a later answer overwrites or extends.
 * `chooseStory` reaches the same state for the outline without a card.
 */
import type { QuestionCard } from "../../../common/records/agent";
import { cleanText, cutTo } from "../../../common/values";
import { isOneShot } from "../../agent/run/stage-gate";
import { ofCategory } from "../pictures";
import { classifyDuanjuQuestion } from "./questions";
import type { Guard } from "./state";
import { hear } from "./wishes";

const SUMMARY_CHARS = 320;
const OFFER_CHARS = 80;

export const answerText = (answer: string | string[]) => cleanText([answer].flat().join("；"));

const offeredOn = ({ options }: QuestionCard) =>
  options
    .map(({ label, description }) => cutTo(cleanText(`${label} ${description}`), OFFER_CHARS))
    .join("；");

/** The stage of a drama that an answer settles, with those that it implies; none when the card settles nothing. */
function dramaStages({ state, strictSequence, skillsAvailable }: Guard, card: QuestionCard): number[] {
  // Checked from the furthest stage back, so the first match wins and brings the earlier stages
  // with it. Stage 5 counts only if stage 4 was settled before or a keyframe exists; with base
  // pictures alone the answer settles 1 to 4.
  const { looksStage1, looksStage3Confirm, explicitStage2OutlineCue } = classifyDuanjuQuestion(card);
  const { readStages, stageQuestions, generatedImages, wroteStoryboard } = state;
  if (strictSequence && !wroteStoryboard && looksStage3Confirm) return [];
  if (readStages.has("stage-04") && generatedImages.length > 0) {
    return stageQuestions.has(4) || ofCategory(generatedImages, "keyframe").length > 0
      ? [1, 2, 3, 4, 5]
      : [1, 2, 3, 4];
  }
  if (wroteStoryboard) return [1, 2, 3];
  if (explicitStage2OutlineCue && (readStages.has("stage-02") || !skillsAvailable)) return [1, 2];
  return !looksStage1 && readStages.has("stage-02") && strictSequence ? [] : [1];
}

function stagesOf(guard: Guard, card: QuestionCard): number[] {
  const { readStages, generatedImages } = guard.state;
  if (guard.isDuanju) return dramaStages(guard, card);
  // When no stage document was read, the fallback is 0: the choice is still kept under 0, but no
  // stage is marked as settled.
  if (guard.isBaokuan) return [generatedImages.length > 0 ? 4 : 1];
  // A question belongs to the stage whose document was read last.
  return [[5, 4, 3, 2, 1].find((stage) => readStages.has(`stage-0${stage}`)) ?? 0];
}

export function recordQuestion(guard: Guard, card: QuestionCard, answer: string | string[]) {
  const { state } = guard;
  const stages = guard.active ? stagesOf(guard, card) : [];
  const stage = stages.at(-1);
  // Leaves before anything is touched, so refused pictures stay remembered and `hear` is not
  // called.
  if (stage === undefined) return;
  guard.refusedPictures.clear();
  const text = answerText(answer);
  const wantsAll = isOneShot(text);
  // Asking for another batch leaves the last stage open: with stages 1 to 4, only 1 to 3 are
  // marked. An answer that also asks for everything at once settles them all.
  const drawsAgain = guard.isDuanju && !wantsAll && /^(?:🔄\s*)?(?:换一批|重抽)/u.test(text);
  for (const settled of drawsAgain ? stages.slice(0, -1) : stages)
    if (settled > 0) state.stageQuestions.add(settled);

  const isRijuOutline = guard.isRiju && stage === 2;
  // Takes "30秒" or "30 s", but not "KF30s" or "30sec", where letters touch the number or the unit.
  if (isRijuOutline && (card.slider || /(?<![a-z\d])\d{1,3}\s*(?:s(?![a-z\d])|秒|分钟)/i.test(text)))
    state.rijuDurationConfirmed = true;
  if (/方式二|30\s*(?:s|秒)\s*直出/i.test(text)) state.generationMode = "direct";
  else if (/方式一|按剧情拆段/.test(text)) state.generationMode = "split";
  // Once on, it stays on; later answers cannot switch it off here.
  state.oneShotMode ||= wantsAll && !state.autoStagePipeline;
  hear(guard, text, card);

  if (!text) return;
  const earlier = state.stageChoices.find((choice) => choice.stage === stage);
  // A length given after the outline is added, not put in its place: "方案A" followed by "30秒"
  // becomes "方案A；时长：30秒".
  const addsLength = earlier && isRijuOutline && !earlier.summary.includes(text);
  const summary = cutTo(addsLength ? `${earlier.summary}；时长：${text}` : text, SUMMARY_CHARS);
  // A slider that only asks for the length has none.
  const offered = offeredOn(card) || earlier?.offered;
  if (earlier) Object.assign(earlier, { summary, offered });
  else state.stageChoices.push({ stage, summary, offered });
}

/** Settles what an outline card would have. */
export function chooseStory({ state }: Guard, summary: string, shots: string) {
  // An outline that is already settled is left as it is.
  if (state.stageQuestions.has(2)) return;
  for (const stage of [1, 2]) state.stageQuestions.add(stage);
  state.rijuDurationConfirmed = true;
  state.stageChoices.push({ stage: 2, summary, shots });
}
