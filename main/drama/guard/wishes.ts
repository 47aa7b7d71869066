import type { QuestionCard } from "../../../common/records/agent";
import { clamp } from "../../../common/values";
import { filmLengthsIn, lengthsIn, ownWords, possibleLength } from "../storyboard/lengths";
import type { Guard } from "./state";

/** Of the skills that ask for the length of their films with a slider. */
const SLIDER_SECONDS = { min: 4, max: 120 };

/** The newest word of the user says how long the film is to be; a slider says nothing else. */
export function hearLength({ state, isDuanju }: Guard, text: string, { slider }: Partial<QuestionCard> = {}) {
  const slid = slider ? Number.parseFloat(text) : Number.NaN;
  const named = (slid > 0 ? [slid] : filmLengthsIn(text))
    .map((seconds) => (isDuanju ? possibleLength(seconds) : seconds))
    .filter((seconds) => seconds === clamp(seconds, SLIDER_SECONDS.min, SLIDER_SECONDS.max));
  if (named.length > 0) state.filmSeconds = named;
  // What else is named may be meant, too, but asks for nothing by itself.
  if (state.filmSeconds.length > 0 && !slider) state.filmSeconds.push(...lengthsIn(ownWords(text)));
}
