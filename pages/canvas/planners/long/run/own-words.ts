import { wordsIn } from "../../../../../common/names-in-text";
import { type CardPieces, openingOf, piecesOnCard } from "../../../../../common/planning/long/card-pieces";
import { peopleIn, toldAs } from "../../../../../common/planning/long/people";
import { partsOf } from "../../../../../common/planning/long/places";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { withPeople } from "../../../../../common/planning/long/segment-texts";
import { withBinding } from "../../../../../common/planning/long/shot-prompts";
import type { Present } from "../../../../../common/planning/long/who-is-there";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { calledName, personCalled } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { copyId } from "../frames";
import {
  indexOf,
  isUsersPrompt,
  type LongNode,
  longfilmAnchorNode,
  longfilmFrameNode,
  namesOf,
  peopleListed,
  peopleSeen,
  turnsIn,
  writePrompt,
} from "../group";
import { tellFirstFrame } from "./first-frame";
import { recast, sharePhotos, takeOffPhotos } from "./recast";
import { picturesShared } from "./speakers";

/*
 * The card of a shot holds what the planner has written for its people, their looks, what happens and what they say; its user
 * may change that anywhere. The way of a changed text:
 * 1. `piecesOn` tells what stands now in the place of each piece.
 * 2. `who-is-there.ts` asks a model who is there by now, before the shot is ordered or written anew. Without an answer the
 *    names tell.
 * 3. `adoptUsersPrompt` notes both on the shot.
 * 4. `tellFirstFrame` and `recast` give the first frame and the shot the words and pictures of these.
 * 5. A compile (`references.ts`) writes the prompt anew, unless its user has laid it out: then it is sent as it stands.
 */

/** Whoever stands wherever somebody of the film stood: agents exchange a name in all of a text. */
function inPlaceOf(name: string, written: string, prompt: string): string[] {
  if (!written.includes(name) || prompt.includes(name)) return [];
  const parts = partsOf(written, prompt, [{ kind: "name", text: name, isName: true }]);
  return parts.flatMap(({ kind, now }) => (kind && now) || []);
}

/**
 * What stands there now. Planned with 外婆推开门 and 外婆：吃饭吧。, and changed to 收起伞 and 喝汤吧:
 * `{ text: "外婆收起伞", line: "外婆：喝汤吧。", … }`.
 */
export function piecesOn(canvas: Canvas, group: LongNode, shot: LongNode): CardPieces {
  const { longform: record, prompt = "" } = shot;
  const { called = {} } = group.longform.storyBible ?? {};
  const people = [...peopleListed(canvas, group).map(calledName), ...Object.keys(called)];
  const lead = longfilmAnchorNode(canvas, group);
  return piecesOnCard(prompt, record, {
    // A line that a narration reads never stood there.
    turns: audioSourceOf(group.longform) === "segments" ? turnsIn(canvas, group, shot) : [],
    people: [...people, ...people.flatMap((name) => inPlaceOf(name, record.written ?? "", prompt))],
    // Of the user's own photo the prompt speaks in their words.
    leadId: lead?.prompt && !lead.longfilmAnchor?.photo ? lead.id : undefined,
    // Compiled anew, a clip of a couple's would tell of one person on their photo.
    staysAsWritten: !group.longform.plan && picturesShared(canvas, group).length > 0,
  });
}

/** What its people are called in a shot: 妈妈 is 晓雨妈妈 where she was planned, and 她 whoever is `seen` in place of her name. */
function calledIn(group: LongNode, shot: LongNode, seen: string[] = []) {
  const { longform } = group;
  const planned = longform.plan?.shots.find(({ index }) => index === indexOf(shot))?.characters;
  const ends = wordsIn(shot.prompt ?? "").flatMap((word) => {
    const person = personCalled(word, planned ?? []);
    return person ? [[word, person]] : [];
  });
  const { written = "" } = shot.longform;
  const isNobodys = (name: string) => !personCalled(name, namesOf(group));
  const others = seen.flatMap((name) => {
    const inPlace = inPlaceOf(calledName(name), written, shot.prompt ?? "");
    return inPlace.filter(isNobodys).map((other) => [other, name]);
  });
  return { ...Object.fromEntries([...others, ...ends]), ...longform.storyBible?.called };
}

/** Those whom the card's looks and pictures name: where its text says 她, these tell who she is. */
const toldIn = (names: string[], prompt: string, looks: string) =>
  names.filter((name) => prompt.includes(`（${name}）`) || looks.includes(`${name}：`));

/** What its user has changed on the card of a shot, as a row of its film. */
export function changeOn(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  card = piecesOn(canvas, group, shot),
) {
  const { longform: record, prompt = "" } = shot;
  const [line, names] = [record.dialogue ?? "", namesOf(group)];
  const before = {
    ...record,
    line,
    prompt: card.before,
    told: toldIn(names, record.written ?? "", record.looks ?? ""),
  };
  const now = {
    ...before,
    prompt: card.text,
    // Of a text that is sent as it stands, the lines are read there.
    line: (!card.isAsWritten && card.line) || line,
    told: toldIn(names, prompt, card.looks),
  };
  return { card, before, now };
}

/** Who is seen in a shot, also of those whom only the film's lists name, and what its text calls them. */
function peopleTold(group: LongNode, shot: LongNode, names: string[]) {
  const people = peopleSeen(group, shot, names);
  const { called } = group.longform.storyBible ?? {};
  return { people, told: people.map((name) => toldAs(name, shot.longform.rawPrompt ?? "", called)) };
}

/** What a model has read of who is there by now. The film gets to know whoever is new, and the new names of the others. */
function learnWhoIsThere(
  { longform }: LongNode,
  { longform: record, prompt }: LongNode,
): Present | undefined {
  const { present } = record;
  delete record.present;
  const { storyBible: bible } = longform;
  if (!present || !bible || present.of !== prompt) return undefined;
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

/** What the user has corrected on the card is what will be paid for. */
export function adoptUsersPrompt(canvas: Canvas, group: LongNode, shot: LongNode) {
  const { longform: record, prompt = "" } = shot;
  sharePhotos(canvas, group, shot);
  if (!isUsersPrompt(shot) && !record.present) return;
  const present = learnWhoIsThere(group, shot);
  const people = peopleListed(canvas, group);
  const called = calledIn(group, shot, present?.seen);
  function readBy(card: CardPieces) {
    const { before, now: given } = changeOn(canvas, group, shot, card);
    const now = asRewritten(given, before, people, called, present);
    const left = before.characters?.filter((name) => !now.characters?.includes(name)) ?? [];
    return { card, before, now, left };
  }
  const asItStands = readBy(piecesOn(canvas, group, shot));
  const anew = asItStands.card.anew && readBy(asItStands.card.anew);
  // What the planner says around the pieces is no longer true where one of its people has gone.
  const { card, before, now, left } = anew && anew.left.length > 0 ? anew : asItStands;
  const { isAsWritten } = card;
  const frame = longfilmFrameNode(canvas, group, indexOf(shot));
  const drawn = {
    marks: frame && [frame.id, copyId(frame)].map(promptMarker),
    look: group.longform.storyBible?.styleBible,
  };
  const lines = `${before.line}\n${card.line}`;
  const shownIn = (text: string) => (isAsWritten ? openingOf(text, lines, people, drawn) : text);
  const planned = before.structured ? before.prompt : (before.rawPrompt ?? "");
  const had = peopleTold(group, { ...shot, longform: { ...before, rawPrompt: planned } }, people);
  Object.assign(record, {
    characters: now.characters,
    isRead: now.isRead,
    said: now.said,
    rawPrompt: now.prompt,
    shown: card.shown,
    dialogue: isAsWritten ? card.line : card.line && now.line,
    structured: isAsWritten,
    looks: card.looks,
    beats: card.beats?.map((one, at) => ({ line: "", ...before.beats?.[at], prompt: one })) ?? [],
    style: card.style ?? before.style,
    soundscape: card.soundscape ?? before.soundscape,
    music: card.music ?? before.music,
  });
  const has = peopleTold(group, shot, people);
  // A text may speak of a photo of theirs.
  const spokenOf = peopleIn(now.prompt, left);
  takeOffPhotos(
    canvas,
    group,
    shot,
    left.filter((name) => !spokenOf.includes(name)),
  );
  const isRecast =
    now.characters?.join() !== before.characters?.join() || has.told.join() !== had.told.join();
  const cast = isRecast ? recast(canvas, group, shot, before.looks ?? "") : undefined;
  const was = { text: before.shown?.text ?? shownIn(planned), people: had.people, looks: before.looks ?? "" };
  const is = { text: card.shown?.text ?? shownIn(now.prompt), people: has.people, looks: card.looks };
  tellFirstFrame(canvas, group, shot, was, is, present?.first);
  writePrompt(
    shot,
    cast && isAsWritten
      ? withBinding(withPeople(cast.prompt, cast.looks, cast.lead), cast.refEntries)
      : prompt,
  );
  // Its text may name other photos by now.
  sharePhotos(canvas, group, shot);
}
