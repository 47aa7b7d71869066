import { type FilmNote, lacksClips } from "../../agent/run/earlier-films";
import { extractClipNumFromTitle, extractKeyframeNumFromTitle } from "../pictures";
import { extractRowClipNumber, filmTitleOf } from "../storyboard/table";
import { distinct } from "../text";
import type { Production } from "./production";

/** What there is of a film, for the end of its run and for the messages after it. */

const clipsOf = ({ guard }: Production) =>
  distinct((guard.state.storyboardTableSnapshot?.rows ?? []).map(extractRowClipNumber)).filter(Boolean);

/** There are pictures, and not all the clips that are to use them. */
export function isHalfDone(production: Production): boolean {
  const { run, guard, isChange } = production;
  const { generatedImages, generationMode } = guard.state;
  // Other storyboards may count their clips in a way of their own.
  const isCounted = guard.isDuanju && generationMode !== "direct";
  const clips = isCounted ? Math.max(1, clipsOf(production).length) : 1;
  return (
    guard.active &&
    !isChange &&
    generatedImages.length > 0 &&
    (production.lacksClips || lacksClips(run, clips))
  );
}

export function filmNote(production: Production): FilmNote {
  const { run, guard, isChange } = production;
  const { generatedImages: images, storyboardTableSnapshot: table } = guard.state;
  const keyframes = images.map(({ title }) => [
    extractClipNumFromTitle(title),
    extractKeyframeNumFromTitle(title),
  ]);
  return {
    title: (table && filmTitleOf(table.title)) || (images.length > 0 ? guard.activeSkillLabel : ""),
    parts: [
      ...images.map(({ title }) => title),
      ...keyframes.flatMap(([clip, frame]) => (clip && frame ? `Clip${clip}_KF${frame}` : [])),
      ...clipsOf(production).map((clip) => `Clip${clip}`),
    ],
    isDone: isChange || (!isHalfDone(production) && !lacksClips(run)),
  };
}
