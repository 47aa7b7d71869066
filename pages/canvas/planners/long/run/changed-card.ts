import { withoutQuoted, wordsIn } from "../../../../../common/names-in-text";
import { type CardRow, openingIn, rowOnCard } from "../../../../../common/planning/long/card-row";
import {
  type Changed,
  type KeptBack,
  type Present,
  presentIn,
  questionOf,
  WHO_IS_THERE,
} from "../../../../../common/planning/long/changed-segments";
import { withLooks } from "../../../../../common/planning/long/composed-card";
import { peopleIn, toldAs } from "../../../../../common/planning/long/people";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { withPeople } from "../../../../../common/planning/long/segment-texts";
import { withBinding } from "../../../../../common/planning/long/shot-prompts";
import { soundOf } from "../../../../../common/prompts/structured-prompt";
import { calledName, personCalled, turnsOf } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { isShotRunning } from "../../shot-runs";
import {
  indexOf,
  isUsersPrompt,
  type LongNode,
  type LongWork,
  longfilmAnchorNode,
  longformShots,
  longShotById,
  namesOf,
  namesTold,
  peopleListed,
  peopleSeen,
  turnsIn,
  writePrompt,
} from "../group";
import { answerTo } from "./asking";
import { firstShown, tellFirstFrame } from "./first-frame";
import { recast, sharePhotos, takeOffPhotos } from "./recast";
import { tellsItself } from "./speakers";

/*
 * The card of a shot is composed from its row: who is there, how they look, what happens and what they say. Its user may
 * change that anywhere, and what stands there then is the row. A card is unread as long as its text is not what was last
 * `written` there. Before such a shot is ordered or written anew, a model is asked who is there by now, and how it begins;
 * without an answer the names tell.
 */

/**
 * What stands there now. Planned with 外婆推开门 and 外婆：吃饭吧。, and changed to 收起伞 and 喝汤吧:
 * `{ text: "外婆收起伞", line: "外婆：喝汤吧。", … }`.
 */
export function rowOn(canvas: Canvas, group: LongNode, shot: LongNode): CardRow {
  const lead = longfilmAnchorNode(canvas, group);
  return rowOnCard(shot.prompt ?? "", shot.longform, {
    // A line that a narration reads never stood there.
    turns: audioSourceOf(group.longform) === "segments" ? turnsIn(canvas, group, shot) : [],
    people: namesTold(canvas, group),
    // Of the user's own photo the prompt speaks in their words.
    leadId: lead?.prompt && !lead.longfilmAnchor?.photo ? lead.id : undefined,
    staysAsWritten: tellsItself(canvas, group, shot),
  });
}

/** What its people are called in a shot: 妈妈 is 晓雨妈妈 where she was planned, and 她 whoever is `seen` in place of her name. */
function calledIn(group: LongNode, shot: LongNode, { exchanged }: CardRow, seen: string[] = []) {
  const { longform } = group;
  const planned = longform.plan?.shots.find(({ index }) => index === indexOf(shot))?.characters;
  const ends = wordsIn(shot.prompt ?? "").flatMap((word) => {
    const person = personCalled(word, planned ?? []);
    return person ? [[word, person]] : [];
  });
  const others = Object.entries(exchanged).flatMap(([own, other]) => {
    const name = personCalled(other, namesOf(group)) ? undefined : personCalled(own, seen);
    return name ? [[other, name]] : [];
  });
  return { ...Object.fromEntries([...others, ...ends]), ...longform.storyBible?.called };
}

/** What its user has changed on the card of a shot, as a row of its film. */
function changeOn(canvas: Canvas, group: LongNode, shot: LongNode) {
  const { longform: record } = shot;
  const card = rowOn(canvas, group, shot);
  const line = record.dialogue ?? "";
  const before = { ...record, line, prompt: card.before };
  const heirOf = (name: string) =>
    personCalled(card.exchanged[calledName(name)] ?? "", namesOf(group)) ?? name;
  const now = {
    ...before,
    prompt: card.text,
    // Of a text that its user has laid out, the lines are read there.
    line: (!card.isOwn && card.line) || line,
    characters: before.characters?.map(heirOf),
  };
  return { card, before, now };
}

/** Who is seen in a shot, also of those whom only the film's lists name, and what its text calls them. */
function peopleTold(group: LongNode, shot: LongNode, names: string[]) {
  const people = peopleSeen(group, shot, names);
  const { called } = group.longform.storyBible ?? {};
  return { people, told: people.map((name) => toldAs(name, shot.longform.rawPrompt ?? "", called)) };
}

/** The film gets to know whoever is new, and the new names of the others. */
function learn({ longform }: LongNode, present: Present): Present | undefined {
  const { storyBible: bible } = longform;
  if (!bible) return undefined;
  const unseen = present.seen
    .filter((name) => !bible.characters.some((one) => one.name === name))
    .map((name) => ({ name, appearance: "", voiceDesc: "", sampleLine: "" }));
  const isRenamed = Object.keys(present.renamed).length > 0;
  longform.storyBible = {
    ...bible,
    characters: [...bible.characters, ...unseen],
    ...(isRenamed && { called: { ...bible.called, ...present.renamed } }),
    materials: { ...bible.materials, ...present.photos },
  };
  // Of lines that are read out over the film nobody in it says any.
  return audioSourceOf(longform) === "segments" ? present : { ...present, says: [] };
}

/** What the user has corrected on the card is what will be paid for. `read`: what a model has read there. */
export function adoptUsersPrompt(canvas: Canvas, group: LongNode, shot: LongNode, read?: Present) {
  const { longform: record } = shot;
  sharePhotos(canvas, group, shot);
  if (!isUsersPrompt(shot) && !read) return;
  const present = read && learn(group, read);
  for (const one of shot.references)
    if (read?.things && one.notWith !== undefined) one.notWith = !read.things.includes(one.of ?? "");
  const people = peopleListed(canvas, group);
  const { card, before, now: given } = changeOn(canvas, group, shot);
  const called = calledIn(group, shot, card, present?.seen);
  const now = asRewritten(given, before, people, called, present);
  const left = before.characters?.filter((name) => !now.characters?.includes(name)) ?? [];
  const had = peopleTold(group, { ...shot, longform: { ...before, rawPrompt: before.prompt } }, people);
  Object.assign(record, {
    characters: now.characters,
    isRead: now.isRead,
    said: now.said,
    rawPrompt: now.prompt,
    ending: card.ending ?? record.ending,
    dialogue: card.isOwn ? card.line : card.line && now.line,
    structured: card.isOwn === true,
    beats: card.beats ?? [],
    looks: card.looks,
  });
  const has = peopleTold(group, shot, people);
  // A text may speak of a photo of theirs.
  const spokenOf = peopleIn(now.prompt, left);
  const gone = left.filter((name) => !spokenOf.includes(name));
  takeOffPhotos(canvas, group, shot, gone);
  const isRecast =
    now.characters?.join() !== before.characters?.join() || has.told.join() !== had.told.join();
  const { looks = "", written = "" } = record;
  const cast = isRecast ? recast(canvas, group, shot, before.looks ?? "") : undefined;
  const was = { text: openingIn(before.prompt), people: had.people, looks: before.looks ?? "" };
  const is = { text: openingIn(now.prompt), people: has.people, looks };
  tellFirstFrame(canvas, group, shot, was, is, present?.first);
  // Where its text quotes a line, and one of the two was changed, the other has the new words, too.
  const [said, saysNow] = [card.isOwn ? "" : card.line, now.line].map((line) => turnsOf(line, people));
  const retold = (shot.prompt ?? "").replace(card.text || now.prompt, () => now.prompt);
  const prompt = said.reduce(
    (text, one, at) => text.replace(`「${one.text}」`, () => `「${saysNow[at]?.text ?? one.text}」`),
    retold,
  );
  if (card.isOwn && cast)
    writePrompt(shot, withBinding(withPeople(cast.prompt, cast.looks, cast.lead), cast.refEntries));
  else if (card.isOwn) writePrompt(shot, prompt);
  else writePrompt(shot, written, cast ? withLooks(prompt, looks, cast.looks) : prompt);
  // Its text may name other photos by now.
  sharePhotos(canvas, group, shot);
}

/** The things that the film keeps back from a shot, as far as one of its others shows them. */
const keptBackFrom = (canvas: Canvas, film: LongNode, { references }: LongNode): KeptBack[] =>
  references.flatMap(({ of, name = "", notWith }) => {
    const shows = (one: LongNode) =>
      one.references.some((photo) => photo.of === of && photo.notWith === undefined);
    const first = notWith === undefined ? undefined : longformShots(canvas, film).find(shows);
    return of && first ? [{ id: of, title: name, until: first.longform.rawPrompt ?? "" }] : [];
  });

/** What its user has changed in a segment, where that may show others. What is said, and how somebody looks, does not. */
function changedIn(canvas: Canvas, film: LongNode, shot: LongNode): Changed[] {
  const { changedFrom } = shot.longform;
  if (isShotRunning(canvas, shot) || (!isUsersPrompt(shot) && !changedFrom)) return [];
  const names = peopleListed(canvas, film).map(calledName);
  const { before: last, now } = changeOn(canvas, film, shot);
  const before = { ...last, ...changedFrom };
  const [was, is] = [before, now].map(({ prompt: text, line }) =>
    [withoutQuoted(text), ...turnsOf(line, names).map(({ speaker }) => speaker)].map(soundOf).join("\n"),
  );
  const frame = firstShown(canvas, film, shot);
  const keptBack = keptBackFrom(canvas, film, shot);
  const beside = now.characters?.filter((name) => !last.characters?.includes(name)) ?? [];
  // Where the film has no people, only what a first frame shows may be another, or a thing.
  const isNothing = names.length + keptBack.length === 0 && !frame;
  const isSame = was === is && beside.length === 0;
  return isSame || isNothing ? [] : [{ before, now, beside, keptBack, ...frame }];
}

/**
 * Asks who is in the film's changed segments, all at once, and writes the answer into their rows; nothing when nobody need be
 * asked. `due` are those that are ordered, or written anew.
 */
export function whoIsThere(canvas: Canvas, film: LongNode, work: LongWork, due: (shot: LongNode) => boolean) {
  const { plan, source, storyBible } = film.longform;
  const people = peopleListed(canvas, film);
  if (!plan || !storyBible || source === "ref") return undefined;
  const shots = longformShots(canvas, film).flatMap((shot) =>
    changedIn(canvas, film, shot).map((changed) => ({
      id: shot.id,
      prompt: shot.prompt,
      changed,
      isDue: due(shot),
    })),
  );
  if (!shots.some(({ isDue }) => isDue)) return undefined;
  const looks = people.map(
    (name) => storyBible.characters.find((one) => one.name === name) ?? { name, appearance: "" },
  );
  const changed = shots.map((one) => one.changed);
  return async () => {
    const present = presentIn(
      await answerTo(canvas, WHO_IS_THERE, questionOf(looks, changed)),
      changed,
      people,
    );
    await work.land((group) => {
      for (const [at, { id, prompt = "" }] of shots.entries()) {
        const [shot, found] = [longShotById(canvas, id), present[at]];
        if (shot?.prompt !== prompt) continue;
        delete shot.longform.changedFrom;
        if (found) canvas.aboutWords([shot], () => adoptUsersPrompt(canvas, group, shot, found));
      }
    });
  };
}
