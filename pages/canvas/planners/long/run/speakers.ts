import { type FilmTalk, speakersOf, tellersIn } from "../../../../../common/planning/long/film-speakers";
import { listedPeople } from "../../../../../common/planning/long/people";
import {
  extractVoiceLockRolesFromPrompt,
  isNumberedRole,
  MOST_VOICES,
  rolesTold,
  type Speaker,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { isNarrator, NARRATOR } from "../../../../../common/prompts/turns";
import { cutTo } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isCompiledFromPlan, type LongNode, longformShots, namesOf, turnsIn } from "../group";

/* Who speaks in a film, and in each of its shots. */

/** The one who speaks when nobody is named. */
export const LEAD = "主角";

/** Such a film calls its people as its list does, and not after their pictures. */
export const listsSpeakers = ({ state }: Canvas, groupId: string) =>
  state.nodes.some(({ parentId, longform }) => parentId === groupId && longform?.said !== undefined);

const labelOf = ({ title = "", longfilmVoiceAnchor }: Partial<CanvasNode>) =>
  longfilmVoiceAnchor?.speaker || title.replace(/\.\w+$/, "").replace(/^角色音色[\s·_:-]*/, "");

/** What a film says whose clips alone tell of its people; nothing for one whose people were planned. */
export function talkIn(canvas: Canvas, group: LongNode): FilmTalk | undefined {
  const { plan, called } = group.longform;
  const shots = longformShots(canvas, group);
  if (namesOf(group).length > 0 || listsSpeakers(canvas, group.id)) return undefined;
  if (plan && shots.some(isCompiledFromPlan)) return undefined;
  const connected = new Map(
    shots.flatMap((shot) => canvas.videoAudioReferences(shot).map((sound) => [sound.id, sound])),
  );
  const cards = canvas.state.nodes.filter(
    ({ id, type, longfilmVoiceAnchor }) =>
      type === "audio" && (longfilmVoiceAnchor?.groupId === group.id || connected.has(id)),
  );
  // One that was deleted is still whose it was.
  const left = [...connected.values()].filter(({ id }) => !canvas.nodeById(id));
  const voices: Partial<CanvasNode>[] = [...cards, ...left.map(({ id, name }) => ({ id, title: name }))];
  return {
    // One that is told in plain words is composed when it is ordered.
    clips: shots.map((shot) => ({
      id: shot.id,
      prompt: (isCompiledFromPlan(shot) && shot.longform.rawPrompt) || shot.prompt || "",
    })),
    voices: voices.map((voice) => ({
      id: voice.id ?? "",
      label: labelOf(voice),
      of: voice.longfilmVoiceAnchor?.rawAlias ?? voice.audioVoiceDesc,
      heard: voice.prompt ?? "",
    })),
    titleOf: (id) => canvas.nodeById(id)?.title ?? "",
    srcOf: (id) => canvas.nodeById(id)?.src ?? "",
    called,
  };
}

let last = { by: "", film: speakersOf({ clips: [], voices: [], titleOf: () => "" }) };
/** Who speaks in such a film. Each of its clips asks, and reading them all takes long. */
export function spokenIn(canvas: Canvas, group: LongNode) {
  const talk = talkIn(canvas, group);
  if (!talk) return undefined;
  const pictures = canvas.state.nodes
    .filter(({ type }) => type === "image")
    .map(({ id, title, src }) => [id, title, src]);
  const by = JSON.stringify([talk, pictures]);
  if (last.by !== by) last = { by, film: speakersOf(talk) };
  return last.film;
}

/** Compiled anew, a couple's clip would tell of one person on their photo, and one that defines its people of them twice. */
export function tellsItself(canvas: Canvas, group: LongNode, shot: LongNode): boolean {
  const film = spokenIn(canvas, group);
  const isDefined = film?.clips.get(shot.id)?.some(({ subject }) => subject);
  return film !== undefined && !group.longform.plan && (film.people.length > 1 || isDefined === true);
}

export function peopleOf(canvas: Canvas, group: LongNode): string[] {
  const people = spokenIn(canvas, group)?.people ?? namesOf(group);
  if (people.length > 0) return people;
  const speaking = longformShots(canvas, group).flatMap((shot) => rolesOf(canvas, group, shot));
  return [...new Set(speaking.map(({ name }) => name))];
}

/** The people of a shot under their own names, those who speak first. */
export function charactersOf(canvas: Canvas, group: LongNode, shot: LongNode): string[] {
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

/** Where the clips define their people 主角 is a name. */
export const isUnnamed = ({ name, key }: Speaker) =>
  key === undefined && (name === LEAD || isNumberedRole(name));

/** Who speaks in a shot, with something that they say: for 外婆：趁热。 `[{ name: "外婆", lineHint: "趁热。" }]`. */
export function rolesOf(canvas: Canvas, group: LongNode, shot: LongNode): VoiceRole[] {
  const told = spokenIn(canvas, group)?.clips.get(shot.id);
  if (told) return told;
  const cast = charactersOf(canvas, group, shot);
  const { said, dialogue = "", rawPrompt } = shot.longform;
  const isPlanned = isCompiledFromPlan(shot);
  // In a compiled prompt the subject before the line is the scene, not the speaker.
  if (!isPlanned || !dialogue.trim()) {
    const named = canvas.state.nodes.filter(({ longfilmAnchor }) => !longfilmAnchor);
    const prompt = (isPlanned && rawPrompt) || shot.prompt || "";
    const tellers = isPlanned ? tellersIn(prompt, namesOf(group)) : [];
    if (tellers.length > 0)
      return tellers.map(({ name, lines: [line] }) => ({ name, lineHint: cutTo(line, 60) }));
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
