import { type FoundName, findNames, wordsIn } from "../../names-in-text";
import { calledName, isNarrator, personCalled, turnsOf } from "../../prompts/turns";
import type { LongfilmPlanShot } from "./records";

/* Who of a film's people is meant. They are known by their names. */

/** A word for a person. */
export const SOMEBODY = /(?:[人员孩师娘妹哥姐弟妈爸爷奶叔婶姨婆]|[男女学医]生|[男女妻孩]子|先生)$/;

const namedIn = (text: string, names: string[], counts: (found: FoundName) => boolean = () => true) => {
  // 林夏的妈妈 is somebody else; 林夏的手 is hers.
  const isAnothers = ({ name, at }: FoundName) => {
    const rest = text.slice(at + name.length, at + name.length + 8);
    return rest.startsWith("的") && SOMEBODY.test(wordsIn(rest.slice(1))[0] ?? "");
  };
  const found = findNames(text, names.map(calledName)).filter((one) => counts(one) && !isAnothers(one));
  return names.filter((name) => found.some((one) => one.name === calledName(name)));
};

/** Those whom a text names. A teller who is called 我 would be in every line. */
export const peopleIn = (text: string, names: string[]) =>
  namedIn(text, names).filter((name) => !/^[我你您他她它]$/.test(calledName(name)));

/** Of the people, the one whose sound has this title. */
export function ownerOf(title: string | undefined, names: string[]): string | undefined {
  const named = peopleIn(title ?? "", names);
  return named.length === 1 ? named[0] : undefined;
}

/** Whom a shot's list means: "林夏（特写）" is 林夏, "林夏的妈妈" is not. */
export const listedPeople = (entries: string[] = [], names: string[]) =>
  entries.flatMap((entry) => {
    const own = personCalled(entry, names);
    return own
      ? [own]
      : namedIn(entry, names, ({ name, at }) => at === 0 && !entry.slice(name.length).startsWith("的"));
  });

/** Whom the film's director means: "林夏", "林夏、妈妈". */
export function toldPeople(told: string, names: string[]): string[] {
  const person = personCalled(told, names);
  return person ? [person] : namedIn(told, names);
}

type Told = Pick<LongfilmPlanShot, "prompt" | "line" | "firstFramePrompt" | "characters">;

/** Those in a shot: its list may name only who speaks. Whom a line only speaks of is elsewhere. */
export function peopleOfShot({ prompt, firstFramePrompt = "", line, characters }: Told, names: string[]) {
  const seen = [
    ...listedPeople(characters, names),
    ...peopleIn([firstFramePrompt, prompt].join("\n"), names),
    ...turnsOf(line, names).map(({ speaker, isOff }) => !isOff && speaker),
  ];
  return names.filter((name) => seen.includes(name));
}

/** Whether nobody in the picture speaks. Whoever a shot lists first says what has no name before it. */
export const isNarrated = (line: string, characters: string[] = [], names: string[] = []) =>
  turnsOf(line, [...names, ...characters]).every(
    ({ speaker = characters[0], isOff }) => isOff || isNarrator(speaker),
  );
