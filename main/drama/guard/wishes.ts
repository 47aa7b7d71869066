import type { QuestionCard } from "../../../common/records/agent";
import { clamp } from "../../../common/values";
import { FILM_SECONDS, filmLengthsIn, lengthsIn, ownWords, possibleLength } from "../storyboard/lengths";
import { BEAUTY_LEAD_RE } from "../words";
import type { Guard } from "./state";

export const WANTS_AUDIO =
  /(?<![不别无没][要用需]?)(?:(?:生成|[做配录加要])[^，。！？\n]{0,6}(?:音频|配音|音色|语音|旁白|声音)|[给替为帮先][^，。！？\n]{0,8}(?<![不别用])配音)/;
/** Of the skills that ask for the length of their films with a slider. */
const SLIDER_SECONDS = { min: 4, max: 120 };

/** The newest word of the user says how long the film is to be; a slider says nothing else. */
export function hearLength({ state, isDuanju }: Guard, text: string, { slider }: Partial<QuestionCard> = {}) {
  const slid = slider ? Number.parseFloat(text) : Number.NaN;
  const { min, max } = isDuanju ? FILM_SECONDS : SLIDER_SECONDS;
  // What is too short for a film that has its length is said of a part.
  const isOfPart = (seconds: number) => seconds < min && state.filmSeconds.length > 0 && !slider;
  const named = (slid > 0 ? [slid] : filmLengthsIn(text))
    .filter((seconds) => !isOfPart(seconds))
    .map((seconds) => (isDuanju ? possibleLength(seconds) : seconds))
    .filter((seconds) => seconds === clamp(seconds, min, max));
  if (named.length > 0) state.filmSeconds = named;
  // What else is named may be meant, too, but asks for nothing by itself.
  if (state.filmSeconds.length > 0 && !slider) state.filmSeconds.push(...lengthsIn(ownWords(text)));
}

/** What an answer wants of the film, whatever it settles. */
export function hear(guard: Guard, text: string, card?: QuestionCard) {
  hearLength(guard, text, card);
  guard.beautyLeadHint ||= BEAUTY_LEAD_RE.test(text);
  guard.explicitAudioRequested ||= WANTS_AUDIO.test(text);
}
