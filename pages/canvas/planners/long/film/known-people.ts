import type { ReferenceRecord } from "../../../../../common/models/types";
import {
  knownAgain,
  knownByEnd,
  otherNames,
  peopleOn,
  withNames,
} from "../../../../../common/planning/long/called";
import { peopleOfShot, toldPeople, withFilmNames } from "../../../../../common/planning/long/people";
import type { LongfilmPlanShot, StoryBible } from "../../../../../common/planning/long/records";
import type { Words } from "../../../../../common/planning/long/rewritten";
import { picturesInOrder, titlesOf } from "../../../../../common/planning/long/segment-pictures";
import { isLaidOut } from "../../../../../common/prompts/structured-prompt";
import { calledName, personCalled, turnsOf } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { type LongNode, longfilmAnchorNode, longformShots } from "../group";
import { describedVoices } from "../run/voice-samples";
import type { PlannedFilm } from "./draft";
import { keptClips } from "./kept-clips";

/* Whom the people of a new plan are, beside the film whose finished shots it keeps. */

/** With what the shots of a film were made: a photo's card may have got somebody else's since. */
function picturesOf(canvas: Canvas, old: LongNode) {
  const shots = longformShots(canvas, old);
  const leads = shots.flatMap(({ longform }) => longform.leadSrc || []);
  const lead = leads.length > 0 ? leads : [longfilmAnchorNode(canvas, old)?.src];
  return [...lead, ...shots.flatMap(({ references }) => references.map(({ src }) => src))];
}

/** Who is a thing on their own photo, and says nothing, is none of the people: directors list products there, too. */
function withoutThings(bible: StoryBible, shots: LongfilmPlanShot[], photos: ReferenceRecord[]) {
  const names = bible.characters.map(({ name }) => name);
  // A director who lists no speakers may have given it a voice, and lines in shots of its own.
  const voiced = bible.speakers ? [] : describedVoices(bible).map(({ speaker }) => speaker);
  const turns = shots.flatMap(({ line, said = "", characters = [] }) => {
    const alone = voiced.find((name) => name === characters.join());
    return turnsOf(`${line}\n${said}`, names).map(({ speaker = alone ?? "" }) => speaker);
  });
  const heard = [...(bible.speakers ?? []), ...turns].map((speaker) => personCalled(speaker, names));
  const titles = photos.filter(({ id }) => bible.materials?.[id] === "thing").flatMap(titlesOf);
  const things = names.filter((name) => titles.includes(calledName(name)) && !heard.includes(name));
  const isPerson = (name: string) => !things.some((thing) => calledName(thing) === calledName(name));
  return {
    bible: { ...bible, characters: bible.characters.filter(({ name }) => isPerson(name)) },
    // Listed first, it would say what the others say.
    shots: shots.map((shot) => ({ ...shot, characters: shot.characters?.filter(isPerson) })),
  };
}

/**
 * The people of a plan under the names that they had `before`, the lead first, and who is on which of the photos. `same` are
 * those of the photos that were there before, too.
 */
function whoIsWho(
  bible: StoryBible,
  shots: LongfilmPlanShot[],
  photos: ReferenceRecord[],
  before: StoryBible | null | undefined,
  same: ReferenceRecord[],
) {
  const named = before ? knownAgain(bible, before, same) : new Map<string, string>();
  const known = before?.characters ?? [];
  const ends = before ? knownByEnd(bible, before, named, photos, same) : {};
  const knownAs = (name: string) => named.get(name) ?? ends[calledName(name)];
  const isLead = ({ name }: { name: string }) => name === known[0]?.name;
  const described = bible.characters.map(
    (one) => known.find(({ name }) => name === knownAs(one.name)) ?? one,
  );
  // No more than three are described: a fourth in the shots is as before.
  const isFourth = (one: (typeof known)[number]) =>
    !described.includes(one) && shots.some((shot) => peopleOfShot(shot, [one.name]).length > 0);
  const others = described.length > 2 ? known.filter(isFourth) : [];
  const characters = [...described, ...others].sort(
    (one, other) => Number(isLead(other)) - Number(isLead(one)),
  );
  const names = characters.map(({ name }) => name);
  const inFilm = (people: string[]) => people.map((name) => knownAs(name) ?? name).join("、");
  const materials = Object.fromEntries([
    ...Object.entries(bible.materials ?? {}).map(([id, told]) => [
      id,
      inFilm(
        toldPeople(
          told,
          bible.characters.map(({ name }) => name),
        ),
      ) || told,
    ]),
    ...photos.flatMap((photo) => {
      const own = before && same.includes(photo) ? peopleOn(photo, before, photos) : [];
      const isKnown = own.length === 1 && names.includes(own[0]);
      const people = isKnown ? own[0] : inFilm(peopleOn(photo, bible, photos));
      return people ? [[photo.id, people]] : [];
    }),
  ]);
  return { told: { ...bible, characters, materials }, named, ends };
}

/**
 * The people under the names that they have in the shots that stay, the lead first, and what else they are called. `old` is
 * the film whose shots these are. Where it has 林晓雨 and the plan calls her 晓雨, 晓雨收起伞 becomes 林晓雨收起伞, and `called`
 * is `{ 晓雨: "林晓雨" }`.
 */
export function withKnownPeople(canvas: Canvas, film: PlannedFilm, old?: LongNode): PlannedFilm {
  const { source, written } = film;
  if (!film.storyBible) return film;
  const before = old?.longform.storyBible;
  const photos = picturesInOrder(film);
  const { bible, shots } = withoutThings(film.storyBible, film.shots, photos);
  const shown = old ? picturesOf(canvas, old) : [];
  const same = before ? photos.filter(({ src }) => shown.includes(src)) : [];
  const { told, named, ends } = whoIsWho(bible, shots, photos, before, same);
  const names = told.characters.map(({ name }) => name);

  // The words of a clip that stays are its own.
  const clips = old ? keptClips(canvas, { ...film, written: undefined }) : [];
  const pictured = shots.flatMap(({ index, prompt, firstFramePrompt }, at) =>
    clips[at] ? [] : [written?.[index].prompt ?? prompt, firstFramePrompt],
  );
  const again = [...named].map(([name, own]): [string, string] => [calledName(name), own]);
  const called = otherNames(
    told,
    [...Object.entries(before?.called ?? {}), ...again],
    photos,
    pictured.join("\n"),
  );

  const inLists = { ...called, ...ends };
  const renamed = new Map(again.map(([name, own]) => [name, calledName(own)]));
  const retold = <Row extends Words & Partial<LongfilmPlanShot>>(row: Row, at: number): Row => {
    const isOwn = clips[at] || isLaidOut(row.prompt);
    const text = (words: string) => (isOwn ? words : withNames(words, renamed));
    const { line, beats, firstFramePrompt } = row;
    return {
      ...withFilmNames(row, names, inLists),
      // What is read out stays.
      ...(source === "script" && { line }),
      prompt: text(row.prompt),
      ...(beats && { beats: beats.map((beat) => ({ ...beat, prompt: text(beat.prompt) })) }),
      ...(firstFramePrompt && { firstFramePrompt: text(firstFramePrompt) }),
    };
  };
  const speakers = bible.speakers && withFilmNames({ characters: bible.speakers }, names, inLists).characters;
  return {
    ...film,
    shots: shots.map(retold),
    written: written?.map(retold),
    storyBible: { ...told, called, ...(speakers && { speakers }) },
  };
}
