import { videoAudioLimit } from "../../../../../common/models/references";
import { promptHardLimitOf } from "../../../../../common/models/submit-rules";
import { segmentLengthIssue } from "../../../../../common/models/video-rules";
import { findNames } from "../../../../../common/names-in-text";
import { listedPeople, ownerOf } from "../../../../../common/planning/long/people";
import {
  bindLockedVoicesToPrompt,
  extractVoiceLockRolesFromPrompt,
  isNumberedRole,
  isSameSpeaker,
  type LockedVoice,
  MOST_VOICES,
  rolesTold,
  type Speaker,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { isNarrator, NARRATOR } from "../../../../../common/prompts/turns";
import { cutTo } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import { orderOf, wasOrdered } from "../../../generation/video-request";
import { layEdge } from "../../laying";
import { type LongNode, longfilmVoiceAnchorNodes, longformShots, namesOf, turnsIn } from "../group";
import {
  adoptUsersPrompt,
  compileLongfilmShotNodePrompt,
  isCompiledFromPlan,
  LEAD,
  voicesOn,
  writePrompt,
} from "./references";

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

export const isUnnamed = ({ name }: Speaker) => name === LEAD || isNumberedRole(name);

/** Who speaks in a shot, with something that they say. */
export function rolesOf(canvas: Canvas, group: LongNode, shot: LongNode): VoiceRole[] {
  const cast = charactersOf(canvas, group, shot);
  const { said, dialogue = "" } = shot.longform;
  // In a compiled prompt the subject before the line is the scene, not the speaker.
  if (!isCompiledFromPlan(shot)) {
    // The card of the lead's picture is called after what it is for.
    const named = canvas.state.nodes.filter(({ longfilmAnchor }) => !longfilmAnchor);
    const { prompt = "" } = shot;
    const roles =
      said === undefined
        ? extractVoiceLockRolesFromPrompt(prompt, named, cast)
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

/** What the user has brought: voices of some of the people, or one for all. */
export function ownVoices(canvas: Canvas, group: LongNode, shots = longformShots(canvas, group)) {
  const known = longfilmVoiceAnchorNodes(canvas, group).map(({ id }) => id);
  const owners = shots
    .flatMap((shot) => voicesOn(canvas, group, shot))
    .filter(({ id }) => !known.includes(id))
    .map(({ name, title }) => ownerOf(name || title, namesOf(group)));
  return {
    people: new Set(owners.filter((owner) => owner !== undefined)),
    isForAll: owners.includes(undefined),
  };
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

/** As many as the shot's model takes, in their order; its prompt names them. */
export function wireVoices(canvas: Canvas, group: LongNode, shot: LongNode, voices: LockedVoice[]) {
  const isSame = Boolean(shot.orderedAs) && wasOrdered(shot, canvas);
  const linked = voices.filter(({ audioId }) => {
    const wired = canvas.videoAudioReferences(shot);
    if (wired.some(({ id }) => id === audioId)) return true;
    if (wired.length >= videoAudioLimit(shot)) return false;
    giveVoice(canvas, shot, audioId);
    return true;
  });
  if (linked.length === 0) return;
  const { voices: given = [] } = shot.longform;
  shot.longform.voices = [...new Set([...given, ...linked.map(({ audioId }) => audioId)])];
  adoptUsersPrompt(canvas, group, shot);
  if (isCompiledFromPlan(shot)) compileLongfilmShotNodePrompt(canvas, group, shot);
  else {
    const sent = canvas.videoAudioReferences(shot).map(({ id }) => id);
    const inOrder = linked.toSorted((a, b) => sent.indexOf(a.audioId) - sent.indexOf(b.audioId));
    writePrompt(shot, bindLockedVoicesToPrompt(shot.prompt ?? "", inOrder, promptHardLimitOf(shot)));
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
  const isTold = isPlanned ? cast.length > 0 : longform.said !== undefined;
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
