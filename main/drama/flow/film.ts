import { changedShots, extractRowClipNumber, rowsOfClip } from "../../../common/planning/storyboard-rows";
import { asText } from "../../../common/values";
import { type FilmNote, filmOf, lacksClips } from "../../agent/run/earlier-films";
import type { BatchEntry } from "../../agent/run/state";
import { groupTitleOf } from "../clips/compiler";
import { plannedSpan } from "../clips/picture-checks";
import { keyframeOfShot } from "../clips/specs";
import { takesLong } from "../guard/validation";
import {
  type DramaImageRecord,
  extractClipNumFromTitle,
  ofCategory,
  purposeOf,
  titleAndId,
} from "../pictures";
import { CLIP_SECONDS } from "../storyboard/structure";
import { clipShowsProduct, filmTitleOf, type Table } from "../storyboard/table";
import { distinct } from "../text";
import type { Production } from "./production";

/** What there is of a film, for the end of its run and for the messages after it. */

/** The film's name, whatever its storyboard is called by now. */
export const nameOf = ({ guard, filmed }: Production) =>
  filmed?.film || groupTitleOf(guard.state.storyboardTableSnapshot?.title);

const clipsIn = (table: Table | null | undefined) =>
  distinct((table?.rows ?? []).map(extractRowClipNumber)).filter(Boolean);

export const plannedClips = ({ guard }: Production) => clipsIn(guard.state.storyboardTableSnapshot);

/** Of which clips the storyboard says something else than this one, or else than what the film was written from. */
export function clipsSince({ guard, filmed }: Production, earlier: Table | null = filmed ?? null) {
  const table = guard.state.storyboardTableSnapshot;
  const before = earlier ?? table;
  const [known, planned] = [clipsIn(before), clipsIn(table)];
  return {
    changed: [0, ...planned].filter((clip) => changedShots(before?.rows, table?.rows, clip).length > 0),
    added: planned.filter((clip) => !known.includes(clip)),
    gone: planned.length > 0 ? known.filter((clip) => !planned.includes(clip)) : [],
  };
}

/** Whether this clip is the other; without a number it may be any. */
export const isClip = (one: number, other: number) => one === other || one * other === 0;

/** Each with the number of its clip; 0 when its title names none. */
export const keyframesOf = ({ guard }: Production) =>
  ofCategory(guard.state.generatedImages, "keyframe").map((image) => ({
    ...image,
    clip: extractClipNumFromTitle(image.title),
  }));

/** A shorter storyboard has lost the clips of some keyframes: nobody sees these. */
export function isInFilm(production: Production) {
  const planned = plannedClips(production);
  return ({ category, title }: DramaImageRecord) =>
    category !== "keyframe" ||
    planned.length === 0 ||
    [0, ...planned].includes(extractClipNumFromTitle(title));
}

/** How many clips the film is to have. */
function clipCount(production: Production): number {
  const { isDuanju, state } = production.guard;
  const isCounted = isDuanju ? state.generationMode !== "direct" : !takesLong(state);
  return isCounted ? Math.max(1, plannedClips(production).length) : 1;
}

/** There are pictures, and not all the clips that are to use them. */
export const isHalfDone = (production: Production) =>
  production.guard.state.generatedImages.length > 0 &&
  (production.lacksClips || lacksClips(production.run, clipCount(production)));

/** A drama's prompts are audited first, and then need not be sent again. */
export const howToLay = ({ guard }: Production) =>
  guard.isDuanju
    ? "写好提示词交给 audit_video_prompt，通过后用 generate_video({ audited: true, segment_group }) 建出来"
    : "写好提示词，用 generate_video 建出来";

/** A model that has placed some of the clips likes to call the film done. Of those that failed the user hears. */
export function missingClips(production: Production): string {
  const count = clipCount(production);
  const isPartial = !lacksClips(production.run) && lacksClips(production.run, count);
  return isPartial && !production.lacksClips
    ? `分镜一共 ${count} 段，视频节点还没有建全。其余分段请${howToLay(production)}。`
    : "";
}

export const clipNames = (clips: readonly number[]) =>
  clips.map((clip) => `Clip${String(clip).padStart(2, "0")}`).join("、");

/** A new storyboard may have clips that nothing was drawn for. Those that are laid had their keyframes. */
export function clipsWithoutFrames(production: Production): number[] {
  const drawn = keyframesOf(production).map(({ clip }) => clip);
  const isDrawn = production.guard.isDuanju && drawn.some(Boolean);
  const known = [...drawn, ...clipsIn(production.filmed)];
  return isDrawn ? plannedClips(production).filter((clip) => !known.includes(clip)) : [];
}

/** Longer clips have two, as the paper says by which they are drawn. */
const ONE_FRAME_SECONDS = 7;

/** Whom the keyframes of clips must show; empty where the model itself chooses one for each shot. */
export function framesToDraw({ guard }: Production, clips: readonly number[]): string {
  const { storyboardTableSnapshot: table } = guard.state;
  if (!guard.isDaihuoShipin || clips.length === 0) return "";
  const frames = clips.flatMap((clip) => {
    const shots = rowsOfClip(table?.rows ?? [], clip).map(([label = ""]) => label.split(/[｜|]/)[0].trim());
    const seconds = plannedSpan(table, clip)?.seconds ?? CLIP_SECONDS.max;
    const count = Math.round(seconds) > ONE_FRAME_SECONDS ? 2 : 1;
    const isOf = (frame: number) => (_: string, shot: number) =>
      keyframeOfShot(shot, shots.length, count) === frame;
    return Array.from(
      { length: Math.min(count, shots.length) },
      (_, frame) => `${clipNames([clip])}_KF${frame + 1}（${shots.filter(isOf(frame)).join("、")}）`,
    );
  });
  return `每张关键帧用在括号里的镜头，那几镜里出镜的人都要画上：${frames.join("，")}。`;
}

/** What the model is to draw next. A no to a clip's keyframes is taken. */
export function missingFrames(production: Production): string {
  const missing = clipsWithoutFrames(production).filter((clip) => !production.declinedClips.includes(clip));
  if (missing.length === 0) return "";
  return `分镜里的 ${clipNames(missing)} 还没有关键帧。请先用 generate_image 画好它们，标题写成「${clipNames(missing.slice(0, 1))}_KF1」这样。${framesToDraw(production, missing)}`;
}

/** A longer storyboard may bring back clips whose keyframes are there. The model knows only of those that were in the film. */
export function returnedFrames(production: Production): string {
  const { added } = clipsSince(production);
  const frames = keyframesOf(production).filter(({ clip }) => added.includes(clip));
  return frames.length > 0
    ? `这几段用回以前画好的关键帧：${frames.map(titleAndId).join("、")}。只有用户给这几段换了地点、人物或情节时，才用原标题重画它们。`
    : "";
}

export const isDeclined = ({ result }: BatchEntry) => asText(result.error).startsWith("user_rejected");

/** Notes whose keyframes the user does not want. Whoever has another clip written in their place is asked for it. */
export function noteDeclined(production: Production, entries: readonly BatchEntry[]) {
  const { changed } = clipsSince(production, production.tableBefore);
  const declined = entries.filter((entry) => entry.toolName === "generate_image" && isDeclined(entry));
  production.declinedClips = distinct([
    ...production.declinedClips.filter((clip) => !changed.includes(clip)),
    ...declined.map(({ args }) => extractClipNumFromTitle(asText(args.title))),
  ]);
}

/** A clip that the storyboard has given to the product since, or taken from it, still has the keyframes of before. */
export const unfitFrames = (production: Production) =>
  keyframesOf(production).filter(({ clip, isOfProduct: before }) => {
    const now = clipShowsProduct(production.guard.state.storyboardTableSnapshot, clip);
    return before !== undefined && now !== undefined && before !== now;
  });

/** Keyframes that show something else than the film does by now; empty when there are none. */
export const staleNote = (frames: { title: string }[], reason: string) =>
  frames.length > 0
    ? `关键帧「${frames.map(({ title }) => title).join("」「")}」${reason}一起送去出片。`
    : "";

/** Those of which the user has not heard yet. */
export function unfitNote(production: Production): string {
  const unfit = unfitFrames(production).filter(({ title }) => !production.toldFrames.includes(title));
  return staleNote(unfit, "是照原来的分镜画的，和现在这一段有没有产品对不上，会");
}

export function filmNote(production: Production): FilmNote {
  const { run, guard, isChange, from } = production;
  const { generatedImages: images, storyboardTableSnapshot: table } = guard.state;
  // Its user goes on calling it so, whatever the model calls its clips, or its storyboard by now.
  const name = (isChange && from && filmOf(from)?.title) || (table && filmTitleOf(table.title));
  return {
    title: name || (images.length > 0 ? guard.activeSkillLabel : ""),
    parts: [
      ...images.map(({ title }) => title),
      ...keyframesOf(production).map(({ title }) => purposeOf(title)),
      ...plannedClips(production).map((clip) => `Clip${clip}`),
    ],
    isDone: isChange || (!isHalfDone(production) && !lacksClips(run)),
  };
}
