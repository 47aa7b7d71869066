import { type FoundName, findNames, withoutQuoted, wordsIn } from "../../names-in-text";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import {
  calledName,
  isNarrator,
  listedTurns,
  listOfTurns,
  personCalled,
  type Turn,
  turnsOf,
} from "../../prompts/turns";
import type { LongfilmPlanShot } from "./records";
import { linesOf } from "./shot-reading";

/* Who of a film's people is meant. Each has one name there, and may be called otherwise. */

/** Other names, each with whom they mean; a picture may mean several, or nobody. */
export type Called = Record<string, string>;

/** A word for a person. */
export const SOMEBODY = /(?:[人员孩师娘妹哥姐弟妈爸爷奶叔婶姨婆]|[男女学医]生|[男女妻孩]子|先生)$/;

const namedIn = (
  text: string,
  names: string[],
  counts: (found: FoundName) => boolean = () => true,
  called: Called = {},
): string[] => {
  // 林夏的妈妈 is somebody else; 林夏的手 is hers.
  const isAnothers = ({ name, at }: FoundName) => {
    const rest = text.slice(at + name.length, at + name.length + 8);
    return rest.startsWith("的") && SOMEBODY.test(wordsIn(rest.slice(1))[0] ?? "");
  };
  const own = names.map(calledName);
  const found = findNames(text, [...own, ...Object.keys(called)])
    .filter((one) => counts(one) && !isAnothers(one))
    .flatMap(({ name }) => (own.includes(name) ? name : toldPeople(called[name], names).map(calledName)));
  return names.filter((name) => found.includes(calledName(name)));
};

/** A teller who is called 我 would be in every line. */
const calledIn = (text: string, names: string[], called?: Called) =>
  namedIn(text, names, undefined, called).filter((name) => !/^[我你您他她它]$/.test(calledName(name)));

/** What a written segment shows: it may define more people than are in it. <Subject 2> is whoever is defined so. */
function shownIn(text: string): string {
  const { subject_definitions: defined, detailed_description: told } =
    extractStructuredSections(text).sections;
  const definitions = linesOf(defined);
  const asDefined = (tag: string) => definitions.find((line) => line.startsWith(tag)) ?? tag;
  return told?.replace(/<Subject \d+>/g, asDefined) || text;
}

/** Those whom a text shows. Whoever is only spoken to is elsewhere: 小满喊「外婆」 shows 小满. */
export const peopleIn = (text: string, names: string[], called?: Called) =>
  calledIn(withoutQuoted(shownIn(text)), names, called);

/** Of the people, the one whose sound has this title. */
export function ownerOf(title: string | undefined, names: string[]): string | undefined {
  const named = calledIn(title ?? "", names);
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

type Told = Pick<LongfilmPlanShot, "prompt" | "line" | "firstFramePrompt" | "characters" | "isRead">;

/** Those in a shot: its list may name only who speaks. Whom a line only speaks of is elsewhere. */
export function peopleOfShot(
  { prompt, firstFramePrompt = "", line, characters, isRead }: Told,
  names: string[],
) {
  const listed = listedPeople(characters, names);
  if (isRead) return names.filter((name) => listed.includes(name));
  const seen = [
    ...listed,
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

/** A line that others say, as far as `nameOf` tells who. What they say stays, and how. */
export function saidByOthers(
  line: string,
  names: string[],
  nameOf: (turn: Turn) => string | undefined,
): string {
  let from = 0;
  return turnsOf(line, names).reduce((text, turn) => {
    const [{ lead, speaker = "" }, name] = [turn, nameOf(turn)];
    const at = text.indexOf(lead || turn.text, from);
    if (at < 0) return text;
    // 外卖员小赵（男，30岁） may be written 小赵.
    const written = [speaker, calledName(speaker)].find((one) => one && lead.includes(one));
    const isSame = !name || (!written && name === calledName(speaker));
    const own = isSame ? lead : written ? lead.replace(written, () => name) : `${name}：`;
    from = at + own.length;
    return text.slice(0, at) + own + text.slice(at + lead.length);
  }, line);
}

type Spoken = Partial<Pick<LongfilmPlanShot, "line" | "said" | "characters">>;

/** Who speaks, and who is listed, by their names in the film. What they say stays. */
export function withFilmNames<Row extends Spoken>(row: Row, names: string[], called: Called = {}): Row {
  if (Object.keys(called).length === 0) return row;
  const nameOf = (name: string) => {
    const other = calledName(name);
    return (Object.hasOwn(called, other) && called[other]) || name;
  };
  const { line = "", said, characters } = row;
  const spoken = saidByOthers(
    line,
    [...names, ...Object.keys(called)],
    ({ speaker }) => speaker && calledName(nameOf(speaker)),
  );
  const turns = listedTurns(said ?? "").map((one) => ({ ...one, speaker: calledName(nameOf(one.speaker)) }));
  return {
    ...row,
    ...(line && { line: spoken }),
    ...(said && { said: listOfTurns(turns) }),
    ...(characters && { characters: [...new Set(characters.map(nameOf))] }),
  };
}

/** Those on a picture, for whoever reads a text that calls them only otherwise: 徒弟，即小禾. */
export function toldAs(people: string, text: string, called: Called = {}): string {
  const told = people.split("、").map((name) => {
    const others = Object.keys(called).filter((one) => calledName(called[one]) === calledName(name));
    const found = findNames(text, [calledName(name), ...others]).map((one) => one.name);
    return found.length === 0 || found.includes(calledName(name))
      ? name
      : `${name}，即${[...new Set(found)].join("、")}`;
  });
  return told.join("、");
}
