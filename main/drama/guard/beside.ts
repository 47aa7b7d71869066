import { type Fields, isGiven, trimmedText } from "../../../common/values";
import { findMatchingImageSlotIndex, isOwnPicture, purposeOf, slotNumberOf } from "../pictures";
import { isStage5CompleteForOneShot } from "./briefs";
import type { Guard } from "./state";

export const isOtherShape = (ratio: unknown) => isGiven(ratio) && ratio !== "9:16";
export const pictureKey = ({ title, ratio }: Fields) => `${trimmedText(title)} ${trimmedText(ratio)}`;
/** A picture that was refused is asked for again as it was. */
export const insistsOn = ({ refusedPictures }: Guard, args: Fields) => refusedPictures.has(pictureKey(args));

/**
 * Whether a picture is none of the film's: a cover, or one for a shop. While the film's own are drawn, only one that is
 * insisted on; any other would be an asset whose title nobody can read.
 */
export function isBesideFilm(guard: Guard, args: Fields): boolean {
  const { generatedImages: images, readStages, customRatio } = guard.state;
  const title = trimmedText(args.title);
  const hasOtherShape = isOtherShape(args.ratio);
  // Whatever it is called, the film's own are upright.
  if (guard.isFilmed && !customRatio && hasOtherShape) return true;
  const known = images[findMatchingImageSlotIndex(images, title)];
  if (purposeOf(title) || slotNumberOf(title) > 0 || (known && known.category !== "other")) return false;
  if (guard.isFilmed) return true;
  const isOwn = isOwnPicture(title);
  if (readStages.has("stage-05") || isStage5CompleteForOneShot(guard))
    return isOwn || (!customRatio && hasOtherShape);
  return title !== "" && isOwn && insistsOn(guard, args);
}
