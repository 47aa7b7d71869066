import type { ReferenceRecord } from "../../models/types";
import { aroundQuoted, findNames, wordsIn } from "../../names-in-text";
import { calledName, personCalled } from "../../prompts/turns";
import { type Called, SOMEBODY, toldPeople } from "./people";
import type { StoryBible } from "./records";
import { shownOn, titlesOf } from "./segment-pictures";

/* By what names the people of a film go, in its texts, on its photos and in the plan before. */

/** 林晓雨 is no word: it falls into its signs. */
const isOfSigns = (text: string) =>
  /^\p{Script=Han}{2,3}$/u.test(text) && wordsIn(text).every((word) => word.length === 1);

/** Photos are called after what is on them, too: 放风筝 and 红裙子 name nobody. */
const isName = (title: string) =>
  isOfSigns(title) || /^(?:(\p{Script=Han})\1|[小阿]\p{Script=Han})$/u.test(title);

/** 晓雨 of 林晓雨, 小赵 of 外卖员小赵. 师傅 of 陈师傅 may be anybody. */
function shortName(name: string): string | undefined {
  const [called, short] = [calledName(name), calledName(name).slice(-2)];
  const isReal = called.length > 3 ? isName(short) : called.length === 3 && isOfSigns(called);
  return isReal && !SOMEBODY.test(short) ? short : undefined;
}

/** A director's text with the names that their people have in the film; what is quoted there stays. */
export function withNames(text: string, named: Map<string, string>): string {
  const names = [...named.keys()].filter((name) => name.length > 1);
  return aroundQuoted(text, (words) => {
    let end = 0;
    const pieces = findNames(words, names, [...named.values()]).map(({ name, at }) => {
      const piece = words.slice(end, at) + named.get(name);
      end = at + name.length;
      return piece;
    });
    return pieces.join("") + words.slice(end);
  });
}

const namesIn = ({ characters }: StoryBible) => characters.map(({ name }) => name);
const isSame = (name = "", other = "") => calledName(name) === calledName(other);

/** Who is on a photo. A director who takes one for another takes the other for the one. */
export function peopleOn(photo: ReferenceRecord, bible: StoryBible, photos: ReferenceRecord[]): string[] {
  const { people } = shownOn(photo, namesIn(bible), bible.materials);
  const other = photos.find((one) => one !== photo && titlesOf(one).includes(calledName(people[0] ?? "")));
  const told = toldPeople(bible.materials?.[other?.id ?? ""] ?? "", namesIn(bible));
  const isMixedUp =
    people.length === 1 && told.length === 1 && !titlesOf(photo).includes(calledName(people[0]));
  return isMixedUp ? told : people;
}

/** Those of the people before whom the next director means, by the new names. `photos` were there before, too. */
export function knownAgain(
  bible: StoryBible,
  before: StoryBible,
  photos: ReferenceRecord[],
): Map<string, string> {
  const [names, known] = [bible, before].map(namesIn);
  const shown = photos
    .map((photo) => [bible, before].map((one) => peopleOn(photo, one, photos)))
    .filter((both) => both.every(({ length }) => length === 1))
    .map(([[name], [own]]) => [name, own]);
  // Two whose names are both there again have not become each other.
  const isMixedUp = (name: string, own: string) =>
    known.some((one) => isSame(one, name)) && names.some((one) => isSame(one, own));
  const otherwise = (name: string) =>
    before.called?.[calledName(name)] ??
    known.find((own) => shortName(own) === calledName(name) || calledName(own) === shortName(name));
  const named = new Map<string, string>();
  for (const [name, own] of [
    ...shown.filter(([name, own]) => isSame(name, own)),
    ...shown.filter(([name, own]) => !isMixedUp(name, own)),
    ...names.map((name) => [name, known.find((own) => isSame(own, name))]),
    ...names.map((name) => [name, otherwise(name)]),
  ])
    if (name && own && !named.has(name) && ![...named.values()].includes(own)) named.set(name, own);
  return named;
}

/**
 * Those of the others whom its list calls by the end of their names, by these ends; in a text 师傅 may be anybody. `same` are
 * those of the photos that were there before, too.
 */
export function knownByEnd(
  bible: StoryBible,
  before: StoryBible,
  named: Map<string, string>,
  photos: ReferenceRecord[],
  same: ReferenceRecord[],
): Called {
  const isAlone = (name: string, story: StoryBible, on: ReferenceRecord[]) =>
    on.some((photo) => peopleOn(photo, story, photos).join() === name);
  const known = namesIn(before);
  const gone = known.filter((own) => ![...named.values()].includes(own));
  const ends = gone.flatMap((own) => {
    const meant = namesIn(bible).filter(
      (name) => !named.has(name) && personCalled(calledName(name), known) === own,
    );
    // Each with a photo of their own, they are two.
    const isOther = isAlone(own, before, same) && isAlone(meant[0], bible, photos);
    return meant.length === 1 && !isOther ? [[calledName(meant[0]), own]] : [];
  });
  return Object.fromEntries(ends);
}

/**
 * What else a film's people are called: as it was `known`, by the end of their names, and by the titles of their photos
 * unless its pictures speak of these. A name of two is nobody's.
 */
export function otherNames(
  bible: StoryBible,
  known: [string, string][],
  photos: ReferenceRecord[],
  pictured: string,
): Called {
  const names = namesIn(bible);
  const titled = photos.flatMap((photo) => {
    const people = peopleOn(photo, bible, photos);
    const titles = titlesOf(photo).filter((title) => isName(title) && !pictured.includes(title));
    return people.length === 1
      ? titles.flatMap((title) => [title, shortName(title)].map((one) => [one, people[0]]))
      : [];
  });
  const all = [...known, ...names.map((name) => [shortName(name), name]), ...titled].flatMap(
    ([other, name]) =>
      other && name && names.includes(name) && !names.some((one) => isSame(one, other))
        ? [[other, name]]
        : [],
  );
  return Object.fromEntries(
    all.filter(([other, name]) => all.every(([one, own]) => one !== other || own === name)),
  );
}
