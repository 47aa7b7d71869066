import { type Fields, isGiven, trimmedText } from "../../../common/values";
import { findMatchingImageSlotIndex, isOwnPicture, purposeOf, slotNumberOf } from "../pictures";
import { isStage5CompleteForOneShot } from "./briefs";
import type { Guard } from "./state";

const ORDER = /(?:[画绘做来配]|(?<![拿掏抽])出|生成|设计)[一两几]?[张幅]([^，。；！!？?\n]{2,12})/g;
/** "画张好看的封面" orders 《母亲离家》封面. */
const isOrdered = (title: string, said: string) =>
  [...said.matchAll(ORDER)].some(([, wish]) =>
    [...wish].some((_, index) => index > 0 && title.includes(wish.slice(index - 1, index + 1))),
  );

/**
 * Whether a picture is none of the film's: a cover, or one for a shop. While the film's own are drawn, only one that the
 * user has asked for; any other would be an asset whose title nobody can read.
 */
export function isBesideFilm(guard: Guard, { title: given, ratio }: Fields): boolean {
  const { generatedImages: images, readStages, customRatio } = guard.state;
  const title = trimmedText(given);
  const hasOtherShape = isGiven(ratio) && ratio !== "9:16";
  // Whatever it is called, the film's own are upright.
  if (guard.isFilmed && guard.isUpright && hasOtherShape) return true;
  const known = images[findMatchingImageSlotIndex(images, title)];
  if (purposeOf(title) || slotNumberOf(title) > 0 || (known && known.category !== "other")) return false;
  if (guard.isFilmed) return true;
  const isOwn = isOwnPicture(title);
  if (readStages.has("stage-05") || isStage5CompleteForOneShot(guard))
    return isOwn || (!customRatio && hasOtherShape);
  return isOwn && isOrdered(title, guard.said);
}
