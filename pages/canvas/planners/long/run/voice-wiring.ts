import { videoAudioLimit } from "../../../../../common/models/references";
import { promptHardLimitOf } from "../../../../../common/models/submit-rules";
import { segmentLengthIssue } from "../../../../../common/models/video-rules";
import { findNames } from "../../../../../common/names-in-text";
import { listedPeople, ownerOf } from "../../../../../common/planning/long/people";
import {
  bindLockedVoicesToPrompt,
  extractRoleTitleFromNode,
  extractVoiceLockRolesFromPrompt,
  isNumberedRole,
  isSameSpeaker,
  type LockedVoice,
  MOST_VOICES,
  peopleDefined,
  rolesTold,
  type Speaker,
  unbound,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { isNarrator, NARRATOR } from "../../../../../common/prompts/turns";
import { cutTo } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { orderOf, wasOrdered } from "../../../generation/video-request";
import { layEdge } from "../../laying";
import { type LongNode, longformShots, namesOf, turnsIn } from "../group";
import { adoptUsersPrompt, writePrompt } from "./own-words";
import { compileLongfilmShotNodePrompt, isCompiledFromPlan, LEAD, voicesOn } from "./references";

/* Which shot gets which voice. */

/** The people of a shot under their own names, those who speak first. */
function charactersOf(canvas: Canvas, group: LongNode, shot: LongNode): string[] {
  const narrator = namesOf(group).find(isNarrator);
  const speakers = turnsIn(canvas, group, shot).flatMap(({ speaker }) =>
    speaker === NARRATOR ? (narrator ?? speaker) : (speaker ?? []),
  );
  const listed = (shot.longform.characters ?? []).flatMap((entry) => {
    const known = listedPeople([entry], namesOf(group));
    return known.length > 0 ? known : [entry];
  });
  return [...new Set([...speakers, ...listed])];
}

/** The card of the lead's picture is called after what it is for. */
const namedCards = ({ state }: Canvas) => state.nodes.filter(({ longfilmAnchor }) => !longfilmAnchor);

/** Such a film calls its people as its list does, and not after their pictures. */
const listsSpeakers = ({ state }: Canvas, groupId: string) =>
  state.nodes.some(({ parentId, longform }) => parentId === groupId && longform?.said !== undefined);

/** Those whom the prompts of a drama define; it has no other list. */
const definedPeople = (canvas: Canvas, shots: LongNode[]) => {
  const cards = namedCards(canvas);
  return shots.flatMap(({ prompt = "" }) => peopleDefined(prompt, cards));
};

export function peopleOf(canvas: Canvas, group: LongNode): string[] {
  const planned = namesOf(group);
  return planned.length > 0
    ? planned
    : [...new Set(definedPeople(canvas, longformShots(canvas, group)).map(({ name }) => name))];
}

export const isUnnamed = ({ name }: Speaker) => name === LEAD || isNumberedRole(name);

/** Who speaks in a shot, with something that they say. */
export function rolesOf(canvas: Canvas, group: LongNode, shot: LongNode): VoiceRole[] {
  const cast = charactersOf(canvas, group, shot);
  const { said, dialogue = "", rawPrompt } = shot.longform;
  const isPlanned = isCompiledFromPlan(shot);
  // In a compiled prompt the subject before the line is the scene, not the speaker.
  if (!isPlanned || !dialogue.trim()) {
    const named = namedCards(canvas);
    const prompt = (isPlanned && rawPrompt) || shot.prompt || "";
    const isListed = listsSpeakers(canvas, group.id);
    const asListed = (role: VoiceRole) =>
      isListed && role.refNodeId && role.rawAlias ? { ...role, name: role.rawAlias } : role;
    const roles =
      said === undefined
        ? extractVoiceLockRolesFromPrompt(prompt, named, cast).map(asListed)
        : rolesTold(said, namesOf(group), prompt, named);
    if (roles.length === 1 && isUnnamed(roles[0]) && cast.length > 0) return [{ ...roles[0], name: cast[0] }];
    if (roles.length > 0 || said !== undefined) return roles;
  }
  const turns = turnsIn(canvas, group, shot);
  const saidBy = (name: string) => turns.find(({ speaker }) => speaker === name)?.text ?? dialogue.trim();
  // Whoever is listed first says what has no name before it.
  const speaking = new Set(turns.flatMap(({ speaker }) => speaker ?? [])).size || 1;
  return (cast.length > 0 ? cast : [LEAD])
    .slice(0, Math.min(speaking, MOST_VOICES))
    .map((name) => ({ name, lineHint: cutTo(saidBy(name), 60) }));
}

/** Whose a voice of the film is. It goes by their picture, which may have another title by now. */
export function speakerOf(canvas: Canvas, { longfilmVoiceAnchor }: CanvasNode): string {
  const { speaker = "", refNodeId, groupId = "" } = longfilmVoiceAnchor ?? {};
  const picture = namedCards(canvas).find(({ id }) => id === refNodeId);
  return (!listsSpeakers(canvas, groupId) && extractRoleTitleFromNode(picture)) || speaker;
}

/** One that an agent has cut as that of somebody whom the film does not know is as good as one from elsewhere. */
function isFilmVoice(canvas: Canvas, group: LongNode, id: string): boolean {
  const voice = canvas.nodeById(id);
  if (voice?.longfilmVoiceAnchor?.groupId !== group.id) return false;
  const name = speakerOf(canvas, voice);
  const speaksIn = (shot: LongNode) => rolesOf(canvas, group, shot).some((role) => role.name === name);
  // Reading who speaks takes long in a film of many clips.
  const isKnown = voice.parentId === group.id || isUnnamed({ name }) || namesOf(group).includes(name);
  return isKnown || longformShots(canvas, group).some(speaksIn);
}

/** The film's own voices with which a shot is spoken. */
export const filmVoicesOn = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  voicesOn(canvas, group, shot)
    .map(({ id }) => id)
    .filter((id) => isFilmVoice(canvas, group, id));

/** What the user has brought: voices of some of the people, or one for all. */
export function ownVoices(canvas: Canvas, group: LongNode, shots = longformShots(canvas, group)) {
  const people = peopleOf(canvas, group);
  const told = (id: string) =>
    definedPeople(canvas, longformShots(canvas, group)).find(({ voices }) => voices.includes(id))?.name;
  const voices = shots
    .flatMap((shot) => voicesOn(canvas, group, shot))
    .filter(({ id }) => !isFilmVoice(canvas, group, id))
    .map(({ id, name, title }) => ({ id, owner: ownerOf(name || title, people) ?? told(id) }));
  return {
    voices,
    people: new Set(voices.flatMap(({ owner }) => owner ?? [])),
    isForAll: voices.some(({ owner }) => !owner),
  };
}

/** Those of the user's on a shot in whose place another of the same person's was connected since the film has told of them. */
function replacedVoices(canvas: Canvas, group: LongNode, shot: LongNode): string[] {
  const { voices } = ownVoices(canvas, group, [shot]);
  const prompts = longformShots(canvas, group).map(({ prompt = "" }) => prompt);
  const connected = canvas.state.edges.filter(({ to }) => to === shot.id).map(({ from }) => from);
  const isNewer = (one: string, other: string) =>
    connected.indexOf(one) > connected.indexOf(other) &&
    prompts.some((text) => text.includes(promptMarker(other)) && !text.includes(promptMarker(one)));
  return voices
    .filter(({ id, owner }) => voices.some((one) => owner && one.owner === owner && isNewer(one.id, id)))
    .map(({ id }) => id);
}

/** Some models make their long takes only without a sound to follow. */
export function takesVoice(canvas: Canvas, shot: LongNode): boolean {
  const references = [...shot.references, { id: "voice", kind: "audio", src: "voice" } as const];
  return videoAudioLimit(shot) > 0 && !segmentLengthIssue(canvas.scene, { ...shot, references });
}

/** A voice that was cut from this very shot hangs on it already: an edge back would close a circle. */
function giveVoice(canvas: Canvas, shot: LongNode, audioId: string) {
  const isCutHere = canvas.state.edges.some(({ from, to }) => from === shot.id && to === audioId);
  const { title = "", src = "" } = canvas.nodeById(audioId) ?? {};
  if (isCutHere) shot.references = [...shot.references, { id: audioId, kind: "audio", name: title, src }];
  else layEdge(canvas, { id: audioId }, shot);
}

/** Takes away those of the film's voices with which nobody speaks there any more. */
function takeVoices(canvas: Canvas, shot: LongNode, ids: string[]) {
  if (ids.length === 0) return;
  const isGone = (id: string) => ids.includes(id);
  canvas.state.edges = canvas.state.edges.filter(({ from, to }) => to !== shot.id || !isGone(from));
  shot.references = shot.references.filter(({ id }) => !isGone(id));
  shot.longform.voices = shot.longform.voices?.filter((id) => !isGone(id));
}

/**
 * The film's voices for a shot, and no others: as many as its model takes, in their order. Its prompt tells whose each is,
 * also of those that the user has brought.
 */
export function wireVoices(canvas: Canvas, group: LongNode, shot: LongNode, voices: LockedVoice[]) {
  const isSame = Boolean(shot.orderedAs) && wasOrdered(shot, canvas);
  const surplus = [
    ...filmVoicesOn(canvas, group, shot).filter((id) => !voices.some(({ audioId }) => audioId === id)),
    ...replacedVoices(canvas, group, shot),
  ];
  takeVoices(canvas, shot, surplus);
  const linked = voices.filter(({ audioId }) => {
    const wired = canvas.videoAudioReferences(shot);
    if (wired.some(({ id }) => id === audioId)) return true;
    if (wired.length >= videoAudioLimit(shot)) return false;
    giveVoice(canvas, shot, audioId);
    return true;
  });
  const defined = definedPeople(canvas, [shot]);
  const brought = ownVoices(canvas, group, [shot]).voices.flatMap(({ id: audioId, owner: name }) =>
    name ? { ...defined.find((one) => one.name === name), name, audioId } : [],
  );
  const plain = unbound(shot.prompt ?? "");
  if (linked.length + surplus.length + brought.length === 0 && plain === shot.prompt) return;
  const { voices: given = [] } = shot.longform;
  shot.longform.voices = [...new Set([...given, ...linked.map(({ audioId }) => audioId)])];
  adoptUsersPrompt(canvas, group, shot);
  if (isCompiledFromPlan(shot)) compileLongfilmShotNodePrompt(canvas, group, shot);
  else {
    const sent = canvas.videoAudioReferences(shot).map(({ id }) => id);
    // They may have been drawn anew since they were heard.
    const heard = linked.map((voice) => ({ ...voice, ...defined.find((one) => isSameSpeaker(one, voice)) }));
    const inOrder = [...brought, ...heard].sort((a, b) => sent.indexOf(a.audioId) - sent.indexOf(b.audioId));
    writePrompt(shot, bindLockedVoicesToPrompt(plain, inOrder, promptHardLimitOf(shot)));
  }
  // Its film may still come, and the user has changed nothing.
  if (isSame) shot.orderedAs = orderOf(shot, canvas);
}

/** Of the bank's samples. The line is spoken in the first, so the shot's own order counts. */
export function samplesFor(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  samples: LockedVoice[],
): LockedVoice[] {
  const cast = charactersOf(canvas, group, shot);
  // Of the film's other people nobody speaks with it.
  const isKnown = cast.some((name) => namesOf(group).includes(name));
  const isOnlyVoice = samples.length === 1 && !isKnown && ownVoices(canvas, group).people.size === 0;
  if (isOnlyVoice || cast.length === 0) return samples;
  return cast.flatMap((name) => samples.find((sample) => sample.name === name) ?? []);
}

/** Of voices that were cut from another shot; those who speak in this one come before whoever is only there. */
export function cutVoicesFor(
  canvas: Canvas,
  group: LongNode,
  shot: LongNode,
  voices: LockedVoice[],
): LockedVoice[] {
  const [cast, roles] = [charactersOf(canvas, group, shot), rolesOf(canvas, group, shot)];
  const { prompt = "", longform } = shot;
  const isPlanned = isCompiledFromPlan(shot);
  // Whoever speaks without a name may be any of those who are there.
  const isTold = isPlanned ? cast.length > 0 : longform.said !== undefined || !roles.some(isUnnamed);
  const pictures = canvas.videoImageReferences(shot).map(({ id }) => id);
  const others = [...cast, ...voices.map(({ name }) => name)];

  const speaking = roles.flatMap((role) => voices.find((voice) => isSameSpeaker(role, voice)) ?? []);
  const isThere = ({ name, rawAlias = "", refNodeId = "" }: LockedVoice) =>
    cast.includes(name) ||
    pictures.includes(refNodeId) ||
    prompt.includes(promptMarker(refNodeId)) ||
    (!isNumberedRole(name) && findNames(prompt, [name, rawAlias], others).length > 0);
  // Whoever is named speaks only where they are; a plan may leave out whom its line does not name.
  const isForAll = (voice: LockedVoice) =>
    voices.length === 1 &&
    !roles.every(({ name }) => isNarrator(name)) &&
    (voice.name === LEAD || (roles.every(isUnnamed) && (isPlanned || isUnnamed(voice))));
  const more = voices.filter((voice) => isForAll(voice) || (!isTold && isThere(voice)));
  return [...new Set([...speaking, ...more])];
}
