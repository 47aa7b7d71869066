import { type FoundName, findNames } from "../../names-in-text";
import type { LongfilmPlanShot } from "./records";

/* Who of a film's people is meant. They are known by their names. */

/** "林夏（女主，25岁）" is called 林夏. */
export const calledName = (name: string) => name.replace(/[（(].*$/s, "").trim() || name.trim();

const namedIn = (text: string, names: string[], counts: (found: FoundName) => boolean = () => true) => {
  const found = findNames(text, names.map(calledName)).filter(counts);
  return names.filter((name) => found.some((one) => one.name === calledName(name)));
};

/** Those whom a text names. */
export const peopleIn = (text: string, names: string[]) => namedIn(text, names);

/** Of the people, the one whose picture or sound has this title. */
export function ownerOf(title: string | undefined, names: string[]): string | undefined {
  const named = peopleIn(title ?? "", names);
  return named.length === 1 ? named[0] : undefined;
}

/** Whom a shot's list means: "林夏（特写）" is 林夏, "林夏的妈妈" is not. */
export const listedPeople = (entries: string[] = [], names: string[]) =>
  entries.flatMap((entry) =>
    names.includes(entry)
      ? [entry]
      : namedIn(entry, names, ({ name, at }) => at === 0 && !entry.slice(name.length).startsWith("的")),
  );

type Told = Pick<LongfilmPlanShot, "prompt" | "line" | "firstFramePrompt" | "characters">;

/** Those in a shot: its list may name only who speaks. */
export function peopleOfShot({ prompt, firstFramePrompt = "", line, characters }: Told, names: string[]) {
  const seen = [
    ...listedPeople(characters, names),
    ...peopleIn([firstFramePrompt, prompt, line].join("\n"), names),
  ];
  return names.filter((name) => seen.includes(name));
}
