import { escapeRegExp, wordsIn } from "../../../../../common/names-in-text";
import { peopleOfShot, toldAs } from "../../../../../common/planning/long/people";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { asRewritten } from "../../../../../common/planning/long/rewritten";
import { looksIn, withoutPeople, withPeople } from "../../../../../common/planning/long/segment-texts";
import {
  changedPieces,
  longfilmLooks,
  ownWordsOf,
  withBinding,
} from "../../../../../common/planning/long/shot-prompts";
import { describedIn, extractDialogueFromShotBody } from "../../../../../common/planning/long/shot-reading";
import { hasField, isLaidOut } from "../../../../../common/prompts/structured-prompt";
import { calledName, personCalled } from "../../../../../common/prompts/turns";
import { cleanText } from "../../../../../common/values";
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
import { asToldIn, recast } from "./recast";

/* What the user has written on the card of a shot. */

export function writePrompt(shot: LongNode, prompt: string) {
  shot.prompt = prompt;
  shot.longform.written = prompt;
}

export const isUsersPrompt = ({ longform: { written }, prompt = "" }: LongNode) =>
  written !== undefined && written !== prompt;

/**
 * The user's own words on a card; nothing when they have also changed what the planner has put around them. Planned with
 * 外婆推开门 and 外婆：吃饭吧。, and changed to 收起伞 and 喝汤吧: `{ text: "外婆收起伞", line: "外婆：喝汤吧。" }`.
 */
export function ownWordsOn(canvas: Canvas, group: LongNode, shot: LongNode) {
  const { longform: record, prompt = "" } = shot;
  const { written = "", rawPrompt = "", looks = "", dialogue: line = "" } = record;
  const isSpoken = audioSourceOf(group.longform) === "segments";
  if (!hasField(prompt, "detailed_description", "integrated_multimodal_description")) {
    const own = ownWordsOf(prompt, { ...record, line });
    // A line that a narration reads never stood there.
    return isSpoken ? own : { ...own, line };
  }
  const turns = isSpoken ? turnsIn(canvas, group, shot) : [];
  const shown = cleanText(looks + rawPrompt);
  const spoken = turns.map((turn) => cleanText(turn.text));
  const tellers = turns.map(({ speaker = "人物" }) => calledName(speaker));
  const { called = {} } = group.longform.storyBible ?? {};
  const people = [...peopleListed(canvas, group).map(calledName), ...Object.keys(called)];
  people.sort((a, b) => b.length - a.length);
  let [text, ...said] =
    changedPieces(written, prompt, [shown, ...spoken], [], turns.length > 0 ? [] : people) ?? [];
  let speakers = tellers;
  if (text === undefined && turns.length > 0) {
    // Only a blank stands between what is shown and who speaks, and a description may hold others.
    const pieces = turns.flatMap((_, at) => [tellers[at], spoken[at]]);
    const kinds = ["[^]*", ...turns.flatMap(() => ["\\S+?", "[^]*?"])];
    const [now, ...others] = changedPieces(written, prompt, [shown, ...pieces], kinds, people) ?? [];
    speakers = others.filter((_, at) => at % 2 === 0);
    // 爷爷笑着 tells how he speaks.
    if (speakers.every((name, at) => name === tellers[at] || people.includes(name)))
      [text, said] = [now, others.filter((_, at) => at % 2 === 1)];
  }
  if (text === undefined) return undefined;
  const lines = turns.flatMap(({ lead }, at) => {
    const who = speakers[at] === tellers[at] ? lead : `${speakers[at]}：`;
    return said[at].trim() ? who + said[at] : [];
  });
  const own = { text: withoutPeople(text, looks), beats: undefined };
  return { ...own, line: turns.length > 0 ? lines.join("\n") : line };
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
  const cast = isRecast ? recast(canvas, group, shot, frame) : undefined;
  const { firstFramePrompt } = group.longform.plan?.shots.find(({ index }) => index === indexOf(shot)) ?? {};
  const planned = [firstFramePrompt, before.prompt]
    .map((text) => text && frame?.prompt && withPicturesIn(text, frame.prompt))
    .find(Boolean);
  if (!frame?.prompt || !planned) return cast;
  const others = cast ? frame.prompt.replace(WHO_IS_WHO, "").replace(before.looks ?? "", "") : frame.prompt;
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

/** Those in a shot. Where its text says 她, only what the planner tells of her picture or her looks may name somebody else now. */
function castOn({ longform }: LongNode, { longform: record, prompt = "" }: LongNode): string[] | undefined {
  const people = longform.storyBible?.characters ?? [];
  return record.characters?.map((name) => {
    const look = longfilmLooks(people, [name]).slice(name.length);
    const tells = (text: string, other: string) =>
      text.includes(`（${other}）`) || (look !== "" && text.includes(other + look));
    const isGone = tells(record.written ?? "", name) && !tells(prompt, name);
    const heir = people.find((one) => tells(prompt, one.name) && !tells(record.written ?? "", one.name));
    return (isGone && heir?.name) || name;
  });
}

/**
 * A text that is laid out is sent as it stands. What the planner has put there of those who are in it is told anew of
 * others.
 */
function adoptWritten(canvas: Canvas, group: LongNode, shot: LongNode) {
  const { longform: record, prompt = "" } = shot;
  const lead = longfilmAnchorNode(canvas, group);
  // Of the user's own photo the prompt speaks in their words.
  const drawn = lead?.prompt && !lead.longfilmAnchor?.photo ? lead.id : undefined;
  const [was, is] = [record.written, prompt].map((text = "") =>
    withoutPeople(withBinding(text), record.looks ?? "", drawn),
  );
  const before = { ...record, prompt: was, line: record.dialogue ?? "" };
  const given = { ...before, prompt: is, characters: castOn(group, shot) };
  const now = asRewritten(given, before, peopleListed(canvas, group), calledIn(group, shot));
  const { characters, said } = now;
  const isRecast = characters?.join() !== before.characters?.join();
  const planned = { ...before, prompt: record.structured ? was : (record.rawPrompt ?? "") };
  Object.assign(record, {
    characters,
    said,
    rawPrompt: is,
    // Of a planned shot it names those who were there.
    dialogue: isRecast && !record.structured ? extractDialogueFromShotBody(is) : now.line,
    structured: true,
    beats: [],
    looks: prompt.includes(record.looks ?? "") ? record.looks : "",
  });
  const cast = isRecast ? retellFrame(canvas, group, shot, planned) : undefined;
  writePrompt(
    shot,
    cast ? withBinding(withPeople(cast.prompt, cast.looks, cast.lead), cast.refEntries) : prompt,
  );
}

/** Who exchanges somebody may exchange what the film tells of their looks, too: that goes by the name alone. */
function adoptExchange({ longform }: LongNode, shot: LongNode) {
  const { looks = "", written = "" } = shot.longform;
  const people = longform.storyBible?.characters ?? [];
  const lookOf = (one: (typeof people)[number]) => longfilmLooks([one], [one.name]).slice(one.name.length);
  for (const one of asToldIn(looks, people)) {
    const { prompt = "" } = shot;
    const own = lookOf(one);
    if (!own || !looks.includes(one.name + own) || prompt.includes(own)) continue;
    const isNew = (look: string) => look !== "" && prompt.includes(look) && !written.includes(look);
    // Who wears another's clothes is still there.
    const other = people.map(lookOf).find((look) => isNew(look) && !prompt.includes(one.name + look));
    if (other) shot.prompt = prompt.replace(other, () => own);
  }
}

/** Whoever has got other looks on the card has these there, also beside others. */
function adoptLooks(canvas: Canvas, group: LongNode, shot: LongNode) {
  const { longform: record, prompt = "" } = shot;
  const { written = "", looks = "" } = record;
  const now = looksIn(prompt, written, looks);
  if (now === undefined || now === looks) return;
  const frame = longfilmFrameNode(canvas, group, indexOf(shot));
  if (frame && isShotPending(canvas, frame)) frame.prompt = frame.prompt?.replace(looks, () => now);
  Object.assign(record, { looks: now, written: written.replace(looks, () => now) });
}

const OF_FILM = {
  style: /(?<=_description: ).*?(?=\s*\[Shot 1\])/s,
  soundscape: /(?<=overall_soundscape: ).*/,
};

/** A compiled prompt says these for the whole film; here they are the shot's own from now on. */
function adoptStyle({ longform: record, prompt = "" }: LongNode) {
  if (record.structured) return;
  for (const name of ["style", "soundscape"] as const) {
    const [was, is] = [record.written, prompt].map((text = "") => OF_FILM[name].exec(text)?.[0]);
    if (was === undefined || is === undefined || was === is) continue;
    record[name] = is;
    record.written = record.written?.replace(OF_FILM[name], () => is);
  }
}

/** What the user has corrected on the card is what will be paid for. */
export function adoptUsersPrompt(canvas: Canvas, group: LongNode, shot: LongNode) {
  if (isUsersPrompt(shot)) adoptStyle(shot);
  if (isUsersPrompt(shot)) adoptExchange(group, shot);
  if (isUsersPrompt(shot)) adoptLooks(canvas, group, shot);
  if (!isUsersPrompt(shot)) return;
  const { longform: record, prompt = "" } = shot;
  const { looks = "", dialogue = "", structured } = record;
  const own = structured && isLaidOut(prompt) ? undefined : ownWordsOn(canvas, group, shot);
  // Who has changed more than their own words has laid it out.
  if (!own) return adoptWritten(canvas, group, shot);
  const { text, line, beats } = own;
  const before = { ...record, prompt: record.rawPrompt ?? "", line: dialogue };
  const isSame = cleanText(text) === cleanText(before.prompt);
  const characters = castOn(group, shot);
  const given = { ...before, characters, prompt: isSame ? before.prompt : text, line: line || dialogue };
  const now = asRewritten(given, before, peopleListed(canvas, group), calledIn(group, shot));
  Object.assign(record, {
    structured: false,
    rawPrompt: now.prompt,
    dialogue: line && now.line,
    characters: now.characters,
    said: now.said,
    // Looks that were changed stand in the text now.
    looks: prompt.includes(looks) ? looks : "",
    beats: beats?.map((one, at) => ({ line: "", ...record.beats?.[at], prompt: one })) ?? [],
  });
  const isRecast = characters?.join() !== before.characters?.join();
  if (!isSame || record.dialogue !== dialogue || isRecast) retellFrame(canvas, group, shot, before);
  writePrompt(shot, prompt);
}
