import { escapeRegExp, wordsIn } from "../../../../../common/names-in-text";
import { type CardPieces, piecesOnCard } from "../../../../../common/planning/long/card-pieces";
import { peopleOfShot, toldAs } from "../../../../../common/planning/long/people";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { withPeople } from "../../../../../common/planning/long/segment-texts";
import { withBinding } from "../../../../../common/planning/long/shot-prompts";
import { describedIn } from "../../../../../common/planning/long/shot-reading";
import { calledName, personCalled } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { isShotPending } from "../../shot-runs";
import {
  indexOf,
  type LongNode,
  longfilmAnchorNode,
  longfilmFrameNode,
  namesOf,
  peopleListed,
  turnsIn,
} from "../group";
import { recast } from "./recast";

/*
 * The card of a shot holds what the planner has written for its people, their looks, what happens and what they say; its user
 * may change that anywhere. The way of a changed text:
 * 1. `piecesOn` tells what stands now in the place of each piece.
 * 2. `adoptUsersPrompt` notes that on the shot, with who is there by now.
 * 3. `retellFrame` and `recast` give the first frame and the shot the words and pictures of these.
 * 4. A compile (`references.ts`) writes the prompt anew, unless its user has laid it out: then it is sent as it stands.
 */

export function writePrompt(shot: LongNode, prompt: string) {
  shot.prompt = prompt;
  shot.longform.written = prompt;
}

export const isUsersPrompt = ({ longform: { written }, prompt = "" }: LongNode) =>
  written !== undefined && written !== prompt;

/**
 * What stands there now. Planned with 外婆推开门 and 外婆：吃饭吧。, and changed to 收起伞 and 喝汤吧:
 * `{ text: "外婆收起伞", line: "外婆：喝汤吧。", … }`.
 */
export function piecesOn(canvas: Canvas, group: LongNode, shot: LongNode): CardPieces {
  const { called = {} } = group.longform.storyBible ?? {};
  const lead = longfilmAnchorNode(canvas, group);
  return piecesOnCard(shot.prompt ?? "", shot.longform, {
    // A line that a narration reads never stood there.
    turns: audioSourceOf(group.longform) === "segments" ? turnsIn(canvas, group, shot) : [],
    people: [...peopleListed(canvas, group).map(calledName), ...Object.keys(called)],
    // Of the user's own photo the prompt speaks in their words.
    leadId: lead?.prompt && !lead.longfilmAnchor?.photo ? lead.id : undefined,
  });
}

const WHO_IS_WHO = /@<ref:[^>]+> 是[^。]+。/g;

/** A planned text as a prompt tells it: there its pictures have the ids of that node, or are gone. */
function withPicturesIn(text: string, prompt: string): string | undefined {
  const pieces = text
    .split(/\s*(?:@图\d+|@<ref:[^>]+>)\s*/)
    .map((piece) => piece.split(/\s+/).map(escapeRegExp));
  const told = pieces.map((words) => words.join("\\s+")).join("\\s*(?:@<ref:[^>]+>)?\\s*");
  return new RegExp(told).exec(prompt)?.[0].trim();
}

/** A first frame that is still to be drawn begins the text as it is now. Answers what is told of others who are in it. */
function retellFrame(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  before: { prompt: string; line: string; looks?: string; characters?: string[] },
) {
  const { storyBible } = group.longform;
  const { rawPrompt = "", dialogue = "", characters } = shot.longform;
  const toldIn = (row: Parameters<typeof peopleOfShot>[0]) =>
    peopleOfShot(row, namesOf(group)).map((name) => toldAs(name, row.prompt, storyBible?.called));
  const isRecast =
    characters?.join() !== before.characters?.join() ||
    toldIn({ prompt: rawPrompt, line: dialogue, characters }).join() !== toldIn(before).join();
  const found = longfilmFrameNode(canvas, group, indexOf(shot));
  const frame = found && isShotPending(canvas, found) ? found : undefined;
  const [was, is] = [before.looks ?? "", shot.longform.looks ?? ""];
  const cast = isRecast ? recast(canvas, group, shot, frame, was) : undefined;
  const { firstFramePrompt } = group.longform.plan?.shots.find(({ index }) => index === indexOf(shot)) ?? {};
  const planned = [firstFramePrompt, before.prompt]
    .map((text) => text && frame?.prompt && withPicturesIn(text, frame.prompt))
    .find(Boolean);
  if (!cast && frame) frame.prompt = frame.prompt?.replace(was, () => is);
  if (!frame?.prompt || !planned) return cast;
  const others = cast ? frame.prompt.replace(WHO_IS_WHO, "").replace(was, "") : frame.prompt;
  const now = [cast?.told, rawPrompt === before.prompt ? planned : describedIn(rawPrompt)];
  frame.prompt = others.replace(planned, () => now.filter(Boolean).join("\n\n")).replace(/\n{3,}/g, "\n\n");
  return cast;
}

/** What its people are called in a shot: 妈妈 is 晓雨妈妈 where she was planned. */
function calledIn({ longform }: LongNode, shot: LongNode) {
  const planned = longform.plan?.shots.find(({ index }) => index === indexOf(shot))?.characters;
  const ends = wordsIn(shot.prompt ?? "").flatMap((word) => {
    const person = personCalled(word, planned ?? []);
    return person ? [[word, person]] : [];
  });
  return { ...Object.fromEntries(ends), ...longform.storyBible?.called };
}

const isToldIn = (prompt: string, looks: string, name: string) =>
  prompt.includes(`（${name}）`) || looks.includes(`${name}：`);

/** Those in a shot. Where its text says 她, only what the planner tells of her picture or her looks may name somebody else now. */
function castOn({ longform }: LongNode, { longform: record, prompt = "" }: LongNode, looks: string) {
  const people = longform.storyBible?.characters.map(({ name }) => name) ?? [];
  const wasTold = (name: string) => isToldIn(record.written ?? "", record.looks ?? "", name);
  const isTold = (name: string) => isToldIn(prompt, looks, name);
  const heir = people.find((name) => isTold(name) && !wasTold(name));
  return record.characters?.map((name) => (wasTold(name) && !isTold(name) && heir) || name);
}

/** What the user has corrected on the card is what will be paid for. */
export function adoptUsersPrompt(canvas: Canvas, group: LongNode, shot: LongNode) {
  if (!isUsersPrompt(shot)) return;
  const { longform: record, prompt = "" } = shot;
  const { isAsWritten, ...card } = piecesOn(canvas, group, shot);
  const before = { ...record, prompt: card.before, line: record.dialogue ?? "" };
  const given = {
    ...before,
    prompt: card.text,
    // Of a text that is sent as it stands, the lines are read there.
    line: (!isAsWritten && card.line) || before.line,
    characters: castOn(group, shot, card.looks),
  };
  const now = asRewritten(given, before, peopleListed(canvas, group), calledIn(group, shot));
  const isRecast = now.characters?.join() !== before.characters?.join();
  Object.assign(record, {
    characters: now.characters,
    said: now.said,
    rawPrompt: now.prompt,
    dialogue: isAsWritten ? card.line : card.line && now.line,
    structured: isAsWritten,
    looks: card.looks,
    beats: card.beats?.map((one, at) => ({ line: "", ...before.beats?.[at], prompt: one })) ?? [],
    style: card.style ?? before.style,
    soundscape: card.soundscape ?? before.soundscape,
  });
  const isOther =
    record.looks !== before.looks ||
    (!isAsWritten && (record.rawPrompt !== before.rawPrompt || record.dialogue !== before.dialogue));
  // Of a planned text the first frame is told, too.
  const planned = { ...before, prompt: before.structured ? before.prompt : (before.rawPrompt ?? "") };
  const cast = isRecast || isOther ? retellFrame(canvas, group, shot, planned) : undefined;
  writePrompt(
    shot,
    cast && isAsWritten
      ? withBinding(withPeople(cast.prompt, cast.looks, cast.lead), cast.refEntries)
      : prompt,
  );
}
