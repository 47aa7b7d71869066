import { unlessNothing } from "../lenient-json";
import { findNames } from "../names-in-text";

/* Who says what in a line that names its speakers. */

/** "林夏（女主，25岁）" is called 林夏. */
export const calledName = (name: string) => name.replace(/[（(].*$/s, "").trim() || name.trim();

/** What stands in brackets from end to end tells how somebody acts: （沉默）, （叹气）. */
const DIRECTION = /^\s*(?:（[^（）]*）|\([^()]*\))[。.\s]*$/;

/** A line; empty when it only says that nobody speaks, which an actor would else say aloud. */
export function spokenLine(line: string): string {
  const said = line.replace(/^\s*[^:：]{1,14}[:：](?=\s*\S)/, "");
  return unlessNothing(said) && !DIRECTION.test(said) ? line : "";
}

export interface Turn {
  speaker?: string;
  text: string;
}

/** A voice that belongs to nobody in the picture. */
export const NARRATOR = "旁白";
export const NARRATORS = [NARRATOR, "画外音"];

const AFTER_NAME = /^\s*(?:[（(][^）)]{0,20}[）)])?\s*[:：]\s*/;
const BEFORE_NAME = /(?:^|[\s。！？!?.…~～”」"])$/;

/** Who says what in a line: the name of one of the people before a colon is no part of what is said. */
export function turnsOf(line: string, names: string[]): Turn[] {
  const called = [...names, ...NARRATORS].map(calledName);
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
