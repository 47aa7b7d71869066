import { escapeRegExp, wordsIn } from "../../../../../common/names-in-text";
import { type CardPieces, openingOf, piecesOnCard } from "../../../../../common/planning/long/card-pieces";
import { peopleIn, toldAs } from "../../../../../common/planning/long/people";
import { partsOf } from "../../../../../common/planning/long/places";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { withPeople } from "../../../../../common/planning/long/segment-texts";
import { withBinding } from "../../../../../common/planning/long/shot-prompts";
import { describedIn } from "../../../../../common/planning/long/shot-reading";
import type { Present } from "../../../../../common/planning/long/who-is-there";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { calledName, personCalled } from "../../../../../common/prompts/turns";
import { cleanText } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isShotReady, isShotRunning } from "../../shot-runs";
import { copyId } from "../frames";
import {
  indexOf,
  type LongNode,
  longfilmAnchorNode,
  longfilmFrameNode,
  namesOf,
  peopleListed,
  peopleSeen,
  turnsIn,
} from "../group";
import { photosAtFirst, recast, sharePhotos, takeOffPhotos } from "./recast";
import { picturesShared } from "./speakers";

/*
 * The card of a shot holds what the planner has written for its people, their looks, what happens and what they say; its user
 * may change that anywhere. The way of a changed text:
 * 1. `piecesOn` tells what stands now in the place of each piece.
 * 2. `who-is-there.ts` asks a model who is there by now, before the shot is ordered or written anew. Without an answer the
 *    names tell.
 * 3. `adoptUsersPrompt` notes both on the shot.
 * 4. `retellFrame` and `recast` give the first frame and the shot the words and pictures of these.
 * 5. A compile (`references.ts`) writes the prompt anew, unless its user has laid it out: then it is sent as it stands.
 */

/** What the program itself writes shows no more things than before. Written past this, a text gets all photos, as a user's. */
export function reword(node: CanvasNode, prompt: string) {
  for (const one of node.references ?? [])
    if (one.notWith && one.notWith === node.prompt) one.notWith = prompt;
  node.prompt = prompt;
}

export function writePrompt(shot: LongNode, prompt: string) {
  reword(shot, prompt);
  shot.longform.written = prompt;
}

export const isUsersPrompt = ({ longform: { written }, prompt = "" }: LongNode) =>
  written !== undefined && written !== prompt;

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

const WHO_IS_WHO = /@<ref:[^>]+> 是[^。]+。/g;

/** A planned text as a prompt tells it: there its pictures have the ids of that node, or are gone. */
function withPicturesIn(text: string, prompt: string): string | undefined {
  const pieces = text
    .split(/\s*(?:@图\d+|@<ref:[^>]+>)\s*/)
    .map((piece) => piece.split(/\s+/).map(escapeRegExp));
  const told = pieces.map((words) => words.join("\\s+")).join("\\s*(?:@图\\d+|@<ref:[^>]+>)?\\s*");
  return new RegExp(told).exec(prompt)?.[0].trim();
}

/** What its first frame is told, as far as the plan or its user has said. */
export const shownBy = ({ shown, rawPrompt = "" }: LongNode["longform"]) =>
  shown ? shown.text : describedIn(rawPrompt);

const firstFrameOf = ({ longform }: LongNode, shot: LongNode) =>
  longform.plan?.shots.find(({ index }) => index === indexOf(shot))?.firstFramePrompt;

/** Whether a first frame's prompt tells of its shot as the film does. */
export function isToldIn(prompt = "", group: LongNode, shot: LongNode, shown = shownBy(shot.longform)) {
  return [firstFrameOf(group, shot), shown].some((text) => {
    const found = text && withPicturesIn(text, prompt);
    return found && `\n\n${prompt}\n\n`.includes(`\n\n${found}\n\n`);
  });
}

/** Its first frame begins the text as it is now. Answers what is told of others who are in it. */
function retellFrame(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  before: LongNode["longform"] & { prompt: string },
  start?: boolean,
) {
  const { characters } = shot.longform;
  const [shownBefore, shownNow] = [before, shot.longform].map(shownBy);
  const [had, has] = [{ ...before, rawPrompt: before.prompt }, shot.longform].map((longform) => {
    const people = peopleSeen(group, { ...shot, longform });
    const { called } = group.longform.storyBible ?? {};
    return { people, told: people.map((name) => toldAs(name, longform.rawPrompt ?? "", called)) };
  });
  const found = longfilmFrameNode(canvas, group, indexOf(shot));
  const frame = found && !isShotRunning(canvas, found) ? found : undefined;
  const [was, is] = [before.looks ?? "", shot.longform.looks ?? ""];
  const mark = frame?.longfilmFrame;
  const told = mark?.told ?? {
    characters: before.characters ?? [],
    people: had.people,
    looks: was,
    text: shownBefore,
  };
  const [hadPhotos, hasPhotos] = [before, shot.longform].map((one) => photosAtFirst(one).sort().join());
  const hasOthers = characters?.join() !== before.characters?.join() || has.told.join() !== had.told.join();
  // Whoever has drawn it anew may have told of somebody who came only later.
  const isToldOfGone = peopleIn(frame?.prompt ?? "", namesOf(group)).some(
    (name) => had.people.includes(name) && !has.people.includes(name),
  );
  // Nobody is asked about a line: whoever came only later still does.
  const isOnlyLine = start === undefined && mark?.told && !hasOthers && shownNow === shownBefore;
  // Whoever is new comes only later, and whatever its prompt tells is still so.
  const isSameStart =
    (start === false || isOnlyLine) &&
    mark &&
    !mark.isTailBridge &&
    mark.begins === undefined &&
    was === is &&
    told.characters.every((name) => characters?.includes(name)) &&
    told.people.every((name) => has.people.includes(name)) &&
    !isToldOfGone &&
    hadPhotos === hasPhotos;
  const isRecast = hasOthers || (!isSameStart && told.people.join() !== had.people.join());
  const cast = isRecast ? recast(canvas, group, shot, isSameStart ? undefined : frame, was) : undefined;
  if (frame && mark) {
    const { of, drawn, begins = drawn ?? shownBefore } = mark;
    const isForThis = of === shot.prompt;
    const named = peopleIn(drawn ?? "", namesOf(group));
    const isForOthers = cast && !isForThis && !isSameStart;
    const { shows = isForOthers ? (named.length > 0 ? named : told.people) : undefined } = mark;
    const moment = start !== undefined && { begins: start && !isForThis ? begins : undefined };
    // Whoever has drawn it anew may have told it already what its shot tells only now.
    const text = withPicturesIn(told.text, frame.prompt ?? "") ? told.text : shownNow;
    frame.longfilmFrame = {
      ...mark,
      // Its picture is there until it is drawn anew.
      ...(isShotReady(frame) && { shows, ...moment }),
      // What the shot tells from now on was written after it.
      ...(isForThis && { of: undefined }),
      told: isSameStart ? { ...told, text } : undefined,
    };
  }
  if (isSameStart) return cast;
  const firstFramePrompt = firstFrameOf(group, shot);
  const [begun, written] = [firstFramePrompt, told.text].map(
    (text) => text && frame?.prompt && withPicturesIn(text, frame.prompt),
  );
  const planned = begun || written;
  if (!cast && frame) frame.prompt = frame.prompt?.replace(told.looks, () => is);
  // A shot that only goes on otherwise still begins as it was planned.
  const isAsPlanned = begun && start === false && !cast;
  if (!frame?.prompt || !planned || isAsPlanned) return cast;
  const others = cast ? frame.prompt.replace(WHO_IS_WHO, "").replace(told.looks, "") : frame.prompt;
  const now = [cast?.told, shownNow === told.text ? planned : shownNow];
  frame.prompt = others.replace(planned, () => now.filter(Boolean).join("\n\n")).replace(/\n{3,}/g, "\n\n");
  return cast;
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
  const isRecast = now.characters?.join() !== before.characters?.join();
  const shownBefore = shownBy(record);
  const isSameScene = !isRecast && !present?.start && cleanText(now.prompt).includes(cleanText(shownBefore));
  const frame = longfilmFrameNode(canvas, group, indexOf(shot));
  const drawn = {
    marks: frame && [frame.id, copyId(frame)].map(promptMarker),
    look: group.longform.storyBible?.styleBible,
  };
  const shownNow = isSameScene
    ? shownBefore
    : openingOf(now.prompt, `${before.line}\n${card.line}`, people, drawn);
  Object.assign(record, {
    characters: now.characters,
    isRead: now.isRead,
    said: now.said,
    rawPrompt: now.prompt,
    shown: card.shown ?? (isAsWritten && frame ? { text: shownNow } : undefined),
    dialogue: isAsWritten ? card.line : card.line && now.line,
    structured: isAsWritten,
    looks: card.looks,
    beats: card.beats?.map((one, at) => ({ line: "", ...before.beats?.[at], prompt: one })) ?? [],
    style: card.style ?? before.style,
    soundscape: card.soundscape ?? before.soundscape,
    music: card.music ?? before.music,
    later: present ? present.later : record.later,
  });
  const isOther =
    record.looks !== before.looks ||
    ((!isAsWritten || record.shown) && shownBy(record) !== shownBefore) ||
    (!isAsWritten && record.dialogue !== before.dialogue);
  // Of a planned text the first frame is told, too.
  const planned = { ...before, prompt: before.structured ? before.prompt : (before.rawPrompt ?? "") };
  // A text may speak of a photo of theirs.
  const spokenOf = peopleIn(now.prompt, left);
  takeOffPhotos(
    canvas,
    group,
    shot,
    left.filter((name) => !spokenOf.includes(name)),
  );
  const cast =
    present || isRecast || isOther ? retellFrame(canvas, group, shot, planned, present?.start) : undefined;
  writePrompt(
    shot,
    cast && isAsWritten
      ? withBinding(withPeople(cast.prompt, cast.looks, cast.lead), cast.refEntries)
      : prompt,
  );
  // Its text may name other photos by now.
  sharePhotos(canvas, group, shot);
}
