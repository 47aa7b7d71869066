import { type FoundName, findNames } from "../../names-in-text";
import type { LongfilmPlanShot } from "./records";

/* Who of a film's people is meant. They are known by their names. */

/** "林夏（女主，25岁）" is called 林夏. */
export const calledName = (name: string) => name.replace(/[（(].*$/s, "").trim() || name.trim();

const namedIn = (text: string, names: string[], counts: (found: FoundName) => boolean = () => true) => {
  const found = findNames(text, names.map(calledName)).filter(counts);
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

const PORTRAIT =
  /^(?:$|[^\p{L}]|的?(?:定妆|白底|[全半]身|[正侧]面|照|相片|头像|肖像|自拍|形象|人设|角色|立绘))/u;

/** The one whose portrait has this title: 小美, 小美定妆; but not 小美的房间. */
export function shownBy(title: string | undefined, names: string[]): string | undefined {
  const owner = ownerOf(title, names);
  const shows = ({ name, at }: FoundName) => PORTRAIT.test((title ?? "").slice(at + name.length));
  return owner && namedIn(title ?? "", [owner], shows)[0];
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

export interface Turn {
  speaker?: string;
  text: string;
}

/** A voice that belongs to nobody in the picture. */
export const NARRATOR = "旁白";

const AFTER_NAME = /^\s*(?:[（(][^）)]{0,20}[）)])?\s*[:：]\s*/;
const BEFORE_NAME = /(?:^|[\s。！？!?.…~～”」"])$/;

/** Who says what in a line: the name of one of the people before a colon is no part of what is said. */
export function turnsOf(line: string, names: string[]): Turn[] {
  const called = [...names, NARRATOR].map(calledName);
  const begun = findNames(line, called).flatMap(({ name, at }) => {
    const mark = AFTER_NAME.exec(line.slice(at + name.length))?.[0];
    const isTurn = mark !== undefined && BEFORE_NAME.test(line.slice(0, at));
    const speaker = names[called.indexOf(name)] ?? NARRATOR;
    return isTurn ? [{ speaker, at, from: at + name.length + mark.length }] : [];
  });
  const turns: Turn[] = begun.map(({ speaker, from }, at) => ({
    speaker,
    text: line.slice(from, begun[at + 1]?.at).trim(),
  }));
  return [{ text: line.slice(0, begun[0]?.at).trim() }, ...turns].filter(({ text }) => text !== "");
}

/** Only what is said. */
export const wordsOf = (line: string, names: string[]) =>
  turnsOf(line, names)
    .map(({ text }) => text)
    .join("\n");
