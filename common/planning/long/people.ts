import type { LongfilmPlanShot } from "./records";

/* Who of a film's people is meant. They are known by their names. */

/** "林夏（女主，25岁）" is called 林夏. */
export const calledName = (name: string) => name.replace(/[（(].*$/s, "").trim() || name.trim();

/** Those whom a text names. */
export const peopleIn = (text: string, names: string[]) =>
  names.filter((name) => calledName(name) !== "" && text.includes(calledName(name)));

/** Whom the entry of a shot's list means: "林夏（特写）" is 林夏. */
const personOf = (entry: string, names: string[]) =>
  names.includes(entry)
    ? entry
    : names
        .filter((name) => calledName(name) !== "" && entry.startsWith(calledName(name)))
        .sort((a, b) => b.length - a.length)
        .at(0);

export const listedPeople = (entries: string[] = [], names: string[]) =>
  entries.flatMap((entry) => personOf(entry, names) ?? []);

type Told = Pick<LongfilmPlanShot, "prompt" | "line"> &
  Partial<Pick<LongfilmPlanShot, "firstFramePrompt" | "characters">>;

/** Those in a shot: its list may name only who speaks. */
export function peopleOfShot({ prompt, firstFramePrompt = "", line, characters }: Told, names: string[]) {
  const seen = [
    ...listedPeople(characters, names),
    ...peopleIn([firstFramePrompt, prompt, line].join("\n"), names),
  ];
  return names.filter((name) => seen.includes(name));
}
