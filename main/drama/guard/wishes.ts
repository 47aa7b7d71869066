import type { QuestionCard } from "../../../common/records/agent";
import { FILM_SECONDS, impossibleLength, lengthsIn, possibleLength } from "../storyboard/lengths";
import { distinct } from "../text";
import { BEAUTY_LEAD_RE } from "../words";
import type { Guard } from "./state";

export const WANTS_AUDIO =
  /(?<![不别无没][要用需]?)(?:(?:生成|[做配录加要])[^，。！？\n]{0,6}(?:音频|配音|音色|语音|旁白|声音)|[给替为帮先][^，。！？\n]{0,8}(?<![不别用])配音)/;
/** Which of the times that the user names is the film's own is for the model to say; a slider says nothing else. */
export function hearLength({ state, isDuanju }: Guard, text: string, { slider }: Partial<QuestionCard> = {}) {
  const slid = slider ? Number.parseFloat(text) : Number.NaN;
  if (slid > 0) {
    state.filmSeconds = [slid];
    return;
  }
  const impossible = isDuanju ? impossibleLength(text) : 0;
  // What is too short for a film that has its length is said of a part.
  const isOfFilm = impossible > FILM_SECONDS.max || (impossible > 0 && state.filmSeconds.length === 0);
  const nearest = isOfFilm ? [possibleLength(impossible)] : [];
  state.filmSeconds = distinct([...state.filmSeconds, ...lengthsIn(text), ...nearest]);
}

/** What an answer wants of the film, whatever it settles. */
export function hear(guard: Guard, text: string, card?: QuestionCard) {
  hearLength(guard, text, card);
  guard.beautyLeadHint ||= BEAUTY_LEAD_RE.test(text);
  guard.explicitAudioRequested ||= WANTS_AUDIO.test(text);
}
