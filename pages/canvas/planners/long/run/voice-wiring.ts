import { videoAudioLimit } from "../../../../../common/models/references";
import { promptHardLimitOf } from "../../../../../common/models/submit-rules";
import { segmentLengthIssue } from "../../../../../common/models/video-rules";
import { findNames } from "../../../../../common/names-in-text";
import { audioSourceOf } from "../../../../../common/planning/long/records";
import { whoSpeaksIn } from "../../../../../common/planning/long/speaker-question";
import {
  bindLockedVoicesToPrompt,
  isNumberedRole,
  isSameSpeaker,
  type LockedVoice,
  type Speaker,
  unbound,
  withVoices,
} from "../../../../../common/planning/long/voice-roles";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { isNarrator } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { orderOf, wasOrdered } from "../../../generation/video-request";
import { layEdge } from "../../laying";
import { isShotPending, isShotRunning } from "../../shot-runs";
import {
  isCompiledFromPlan,
  isLongGroup,
  isLongShot,
  isUsersPrompt,
  type LongNode,
  longfilmVoiceAnchorNodes,
  longformShots,
  namesOf,
  shotHasDialogue,
  writePrompt,
} from "../group";
import { adoptUsersPrompt } from "./changed-card";
import { compileLongfilmShotNodePrompt, voicesOn } from "./references";
import { charactersOf, isUnnamed, LEAD, rolesOf, spokenIn, talkIn, tellsItself } from "./speakers";
import {
  type FilmVoice,
  filmVoices,
  filmVoicesOn,
  isVoiceOf,
  leftVoices,
  noteOwner,
  ownVoices,
  speakerOf,
  voicedPeople,
} from "./whose-voice";

/*
 * Which shot gets which voice. Every shot is a generation of its own, and would give a person a new one. So each gets a
 * sample: made from the story's description of them, or else cut from the first shot in which they speak.
 */

/** Some models make their long takes only without a sound to follow. */
function takesVoice(canvas: Canvas, shot: LongNode): boolean {
  const references = [...shot.references, { id: "voice", kind: "audio", src: "voice" } as const];
  return videoAudioLimit(shot) > 0 && !segmentLengthIssue(canvas.scene, { ...shot, references });
}

/** Its clip brings its own sound, somebody speaks there, and its model takes a sound. */
export const speaksWithVoices = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  audioSourceOf(group.longform) === "segments" && shotHasDialogue(shot) && takesVoice(canvas, shot);

/** The same, where the user has given none for all. */
export const getsVoices = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  speaksWithVoices(canvas, group, shot) && !ownVoices(canvas, group, [shot]).isForAll;

/** The shots that are still to be sent and get voices. */
export const waitingSpeakers = (canvas: Canvas, group: LongNode) =>
  longformShots(canvas, group).filter(
    (shot) => isShotPending(canvas, shot) && getsVoices(canvas, group, shot),
  );

/** Those of a shot's speakers that are being spoken just now. */
export const voicesComing = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  longfilmVoiceAnchorNodes(canvas, group).filter(
    (voice) =>
      isShotRunning(canvas, voice) &&
      getsVoices(canvas, group, shot) &&
      rolesOf(canvas, group, shot).some(({ name }) => name === speakerOf(canvas, voice)),
  );

/** Whether anybody has one, also of the user's own. */
export const hasVoices = (canvas: Canvas, group: LongNode, speakers: Set<string>) =>
  speakers.size + ownVoices(canvas, group).people.size > 0;

/** Those of the user's on a shot in whose place another of the same person's was connected since the film has told of them. */
function replacedVoices(canvas: Canvas, group: LongNode, shot: LongNode): string[] {
  const { voices } = ownVoices(canvas, group, [shot]);
  const prompts = longformShots(canvas, group).map(({ prompt = "" }) => prompt);
  const connected = canvas.state.edges.filter(({ to }) => to === shot.id).map(({ from }) => from);
  const isNewer = (one: string, other: string) =>
    connected.indexOf(one) > connected.indexOf(other) &&
    (!canvas.nodeById(other) ||
      prompts.some((text) => text.includes(promptMarker(other)) && !text.includes(promptMarker(one))));
  return voices
    .filter(({ id, owner }) => voices.some((one) => owner && one.owner === owner && isNewer(one.id, id)))
    .map(({ id }) => id);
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

/** What was prepared for a shot is no change of the user's: its film may still come, and the one that is there is not old. */
export function renewOrder(canvas: Canvas, shot: LongNode) {
  const order = orderOf(shot, canvas);
  if (shot.longform.filmOrder === shot.orderedAs) shot.longform.filmOrder = order;
  shot.orderedAs = order;
}

/**
 * The film's voices for a shot, and no others: as many as its model takes, in their order. Its prompt tells whose each is,
 * also of those that the user has brought.
 */
function wireVoices(canvas: Canvas, group: LongNode, shot: LongNode, voices: LockedVoice[]) {
  const film = spokenIn(canvas, group);
  const isSame = Boolean(shot.orderedAs) && wasOrdered(shot, canvas);
  const surplus = [
    ...filmVoicesOn(canvas, group, shot).filter((id) => !voices.some(({ audioId }) => audioId === id)),
    ...replacedVoices(canvas, group, shot),
  ];
  takeVoices(canvas, shot, surplus);
  const linked = voices.filter(({ audioId }) => {
    const wired = canvas.videoAudioReferences(shot);
    if (wired.some(({ id }) => id === audioId)) return true;
    // Where all speakers are known, what its model does not take is told before the order.
    if (wired.length >= videoAudioLimit(shot) && !film) return false;
    giveVoice(canvas, shot, audioId);
    return true;
  });
  const roles: Speaker[] = [...(film?.defined.get(shot.id) ?? []), ...rolesOf(canvas, group, shot)];
  const brought = ownVoices(canvas, group, [shot]).voices.flatMap(({ id: audioId, owner: name }) =>
    name ? { ...roles.find((one) => one.name === name), name, audioId } : [],
  );
  const plain = () => unbound(shot.prompt ?? "");
  if (linked.length + surplus.length + brought.length === 0 && plain() === shot.prompt) return;
  const { voices: given = [] } = shot.longform;
  shot.longform.voices = [...new Set([...given, ...linked.map(({ audioId }) => audioId)])];
  adoptUsersPrompt(canvas, group, shot);
  if (isCompiledFromPlan(shot) && !tellsItself(canvas, group, shot))
    compileLongfilmShotNodePrompt(canvas, group, shot);
  else {
    const sent = canvas
      .videoAudioReferences(shot)
      .slice(0, videoAudioLimit(shot))
      .map(({ id }) => id);
    // They may have been drawn anew since they were heard.
    const heard = linked.map((voice) => ({ ...voice, ...roles.find((one) => isSameSpeaker(one, voice)) }));
    const inOrder = [...brought, ...heard]
      .filter(({ audioId }) => sent.includes(audioId))
      .sort((a, b) => sent.indexOf(a.audioId) - sent.indexOf(b.audioId));
    const bind = film ? withVoices : bindLockedVoicesToPrompt;
    const bound = bind(plain(), inOrder, promptHardLimitOf(shot));
    if (bound !== shot.prompt) writePrompt(shot, bound);
  }
  if (isSame) renewOrder(canvas, shot);
}

/** Of the bank's samples. The line is spoken in the first, so the shot's own order counts. */
function samplesFor(canvas: Canvas, group: LongNode, shot: LongNode, samples: LockedVoice[]): LockedVoice[] {
  const cast = charactersOf(canvas, group, shot);
  // Of the film's other people nobody speaks with it.
  const isKnown = cast.some((name) => namesOf(group).includes(name));
  const isOnlyVoice = samples.length === 1 && !isKnown && ownVoices(canvas, group).people.size === 0;
  if (isOnlyVoice || cast.length === 0) return samples;
  return cast.flatMap((name) => samples.find((sample) => sample.name === name) ?? []);
}

/**
 * Of voices that were cut from another shot; those who speak in this one come before whoever is only there. Of 林晓雨's and
 * 外婆's a shot with 外婆：趁热。 gets hers; one that shows both and does not tell who says 趁热。 gets both.
 */
function cutVoicesFor(canvas: Canvas, group: LongNode, shot: LongNode, voices: LockedVoice[]): LockedVoice[] {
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

/** Those that the film has for the people of a shot. */
function voicesFor(canvas: Canvas, group: LongNode, shot: LongNode, added: string[]): LockedVoice[] {
  const { voices: given = [] } = shot.longform;
  // Of somebody's voices what was connected since comes first, then what they speak with there, then the newest.
  const rankOf = ({ audioId }: FilmVoice) => [...given, ...added].lastIndexOf(audioId);
  const voices = filmVoices(canvas, group);
  const left = leftVoices(canvas, group, shot);
  const ranked = [...voices.toReversed().sort((a, b) => rankOf(b) - rankOf(a)), ...left];
  const own = [...voices, ...left].filter(
    (voice) => isNumberedRole(voice.name) || ranked.find((one) => isSameSpeaker(voice, one)) === voice,
  );
  if (spokenIn(canvas, group))
    return rolesOf(canvas, group, shot).flatMap(({ name }) => own.find((voice) => voice.name === name) ?? []);
  const [samples, cut] = [true, false].map((isSample) => own.filter((one) => one.isSample === isSample));
  return [...samplesFor(canvas, group, shot, samples), ...cutVoicesFor(canvas, group, shot, cut)];
}

/** Those of the film's that are connected to a shot in which nobody speaks with them: its order goes without. */
export function idleVoices(canvas: Canvas, group: LongNode, shot: LongNode): string[] {
  const voices = voicesFor(canvas, group, shot, []);
  return filmVoicesOn(canvas, group, shot).filter((id) => !voices.some(({ audioId }) => audioId === id));
}

/** For a shot that is still to be made, or made anew; also for the one from which the voices were cut. */
export function wireFilmVoices(canvas: Canvas, group: LongNode, shot: LongNode) {
  if (!getsVoices(canvas, group, shot)) return;
  const present = voicesOn(canvas, group, shot).map(({ id }) => id);
  const own = new Set(ownVoices(canvas, group, [shot]).voices.map(({ owner }) => owner));
  const { voices: given = [] } = shot.longform;
  // Its user has connected the ones, and taken the others off.
  const added = present.filter((id) => !given.includes(id));
  const removed = given.filter((id) => !present.includes(id));
  const isWanted = ({ audioId, name }: LockedVoice) => !own.has(name) && !removed.includes(audioId);
  wireVoices(canvas, group, shot, voicesFor(canvas, group, shot, added).filter(isWanted));
}

/** An agent's list of what feeds a shot says nothing about the film's voices: they stay. */
export function keepFilmVoices(canvas: Canvas, group: LongNode, shot: LongNode, voices: string[]) {
  // It has cut their wires. One whose card was deleted has none.
  shot.longform.voices = shot.longform.voices?.filter((id) => !voices.includes(id) || !canvas.nodeById(id));
  // Its order finds out first who is there by now.
  if (group.longform.plan && isUsersPrompt(shot)) return;
  const talk = talkIn(canvas, group);
  if (talk && whoSpeaksIn(talk)) return;
  if (getsVoices(canvas, group, shot)) wireFilmVoices(canvas, group, shot);
  else wireVoices(canvas, group, shot, []);
}

/** A picture, and all that it was drawn after. */
function drawnAfter({ state }: Canvas, id: string): string[] {
  const pictures = new Set([id]);
  for (const one of pictures) for (const { from, to } of state.edges) if (to === one) pictures.add(from);
  return [...pictures];
}

/**
 * Whoever has played before speaks on as there: their portrait was drawn after the one that they had then, or is the same. Of
 * their voices the one counts that was connected last to a clip of theirs: their user may have exchanged the first.
 */
export function bringVoices(canvas: Canvas, shot: CanvasNode) {
  const group = canvas.nodeById(shot.parentId);
  if (!isLongShot(shot) || !isLongGroup(group) || !getsVoices(canvas, group, shot)) return;
  const voiced = [...voicedPeople(canvas, group), ...ownVoices(canvas, group, [shot]).people];
  const roles = rolesOf(canvas, group, shot);
  for (const { name, key, refNodeId } of roles) {
    if (!refNodeId || voiced.includes(name)) continue;
    const portraits = drawnAfter(canvas, refNodeId);
    // Of several people on one picture only their names tell who is who.
    const isAlone = roles.filter((role) => role.refNodeId === refNodeId).length === 1;
    function isTheirs(sound: CanvasNode, clip: CanvasNode) {
      const film = canvas.nodeById(clip.parentId);
      if (clip === shot || !isLongShot(clip) || !isLongGroup(film)) return false;
      const before = rolesOf(canvas, film, clip).filter((role) => portraits.includes(role.refNodeId ?? ""));
      const [one, ...others] = before.filter(
        (role) => role.name === name || (isAlone && before.length === 1),
      );
      return others.length === 0 && one && isVoiceOf(canvas, film, sound, one.name);
    }
    const [voice] =
      canvas.state.edges
        .map(({ from, to }) => [canvas.nodeById(from), canvas.nodeById(to)])
        .map(([from, to]) => (from?.type === "audio" ? [from, to] : [to, from]))
        .findLast(([sound, clip]) => sound?.type === "audio" && sound.src && clip && isTheirs(sound, clip)) ??
      [];
    const hasRoom = canvas.videoAudioReferences(shot).length < videoAudioLimit(shot);
    if (!voice || !hasRoom) continue;
    layEdge(canvas, voice, shot);
    noteOwner(group, voice, key);
  }
}
