/*
 * Keeps shots, prompt and settings in step when a segment's length or video model changes,
 * altering the given data in place. A model change ends in the same timing update as a length
 * change.
 */
import { fitShotsToDuration } from "../../../common/planning/replicate/timing";
import { formatShotClock } from "../../../common/seconds";
import { capsOf, clipSeconds, compiledPrompt, ratiosOf, usualTier } from "./request";
import type { SegmentData } from "./segment";

/** A prompt that nobody has written into follows the shots and the materials. */
export function refreshDraft(data: SegmentData) {
  if (data.shots.length === 0 || (data.promptEdited && data.videoPrompt.trim())) return;
  Object.assign(data, {
    videoPrompt: compiledPrompt(data),
    promptEdited: false,
    shotsChanged: false,
    optimizedFor: "",
  });
}

/** Lays the shots onto a length; the edited one keeps its own. */
export function updateShotTiming(data: SegmentData, seconds: unknown, edited = -1) {
  data.videoSeconds = clipSeconds(data, seconds);
  data.shots = fitShotsToDuration(data.shots, data.videoSeconds, edited);
  data.shotsChanged = true;
  // An optimised prompt keeps its text here, and an empty one stays empty.
  if (data.optimizedFor || !data.videoPrompt) return;
  if (!data.promptEdited) return refreshDraft(data);
  // A handwritten prompt only has its numbers replaced: the total length and the shot starts.
  // Labels count from 1, so `[Shot 2]` reads `shots[1]`; a label without a shot stays as written.
  data.videoPrompt = data.videoPrompt
    .replace(
      /(?<=全片时长 )[\d.]+(?= 秒。)|(?<=\[参考生成\] 这是一条 )[\d.]+(?= 秒的)/g,
      String(data.videoSeconds),
    )
    .replace(/\[Shot (\d+)\] At [\d:.]+,/g, (label, number) => {
      const shot = data.shots[number - 1];
      return shot ? `[Shot ${number}] At ${formatShotClock(shot.startSec)},` : label;
    });
}

export function changeVideoModel(data: SegmentData, modelId: string) {
  data.videoModelId = modelId;
  const caps = capsOf(data);
  data.videoTier = usualTier(caps);
  if (!ratiosOf(caps).includes(data.videoRatio)) [data.videoRatio] = ratiosOf(caps);
  if (!caps.maxRefVideos) data.useRefVideo = false;
  updateShotTiming(data, data.videoSeconds);
}
