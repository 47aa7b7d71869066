import { type FilmMode, isHalfMinute } from "../../models/longfilm";
import { smallestPair } from "../../seconds";
import { joinSpeech } from "../timed-words";
import { planFromBeats } from "./beat-planner";
import type { DirectorShot } from "./director-plan";
import type { LongfilmPlanShot } from "./records";

/* The shot table of an idea: a director's beats, shared out over the film's length. */

export type IdeaBeat = Partial<DirectorShot> & Pick<LongfilmPlanShot, "said">;

export interface IdeaFilm {
  idea: string;
  target: number;
  modelMax: number;
  mode: FilmMode;
  isStructured?: boolean;
}

/** Dropping the beats that are too many would drop the story's end. */
function mergedTo(given: IdeaBeat[], most: number): IdeaBeat[] {
  const beats = [...given];
  while (beats.length > Math.max(1, most)) {
    const at = smallestPair(beats, ({ seconds }) => seconds || 1);
    const [first, second] = beats.slice(at);
    const both = (field: "prompt" | "sfx") => [first[field], second[field]].filter(Boolean).join(" ");
    beats.splice(at, 2, {
      ...first,
      seconds: (first.seconds ?? 0) + (second.seconds ?? 0),
      prompt: both("prompt"),
      sfx: both("sfx"),
      line: joinSpeech([first.line ?? "", second.line ?? ""]),
      characters: [...new Set([first, second].flatMap(({ characters = [] }) => characters))],
      places: first.places && second.places && [...first.places, ...second.places],
      notYet: second.notYet,
    });
  }
  return beats;
}

/** A structured idea is only as long as its beats can fill: copied whole into a spare segment it would play twice. */
export function ideaRows(film: IdeaFilm, given: IdeaBeat[]) {
  const { idea, target, modelMax, mode } = film;
  const most = isHalfMinute(target) ? Math.max(6, Math.ceil(target / modelMax)) : Math.floor(target / 4);
  const beats = mergedTo(given, most);
  const total = film.isStructured && beats.length > 0 ? Math.min(target, beats.length * modelMax) : target;
  const plan = planFromBeats({ total, modelMax, beats });
  const shots = plan.segments.map((segment, index): LongfilmPlanShot => {
    const beat = beats[index] ?? {};
    const join = beat.transitionType ?? (mode === "chain" ? "continue" : "hard_cut");
    return {
      ...beat,
      ...segment,
      prompt: beat.prompt || idea,
      line: beat.line ?? "",
      characters: beat.characters ?? [],
      transitionType: index === 0 ? "hard_cut" : join,
    };
  });
  return { plan, shots };
}
