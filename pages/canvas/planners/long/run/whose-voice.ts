import type { ReferenceRecord } from "../../../../../common/models/types";
import { withVoiceOf } from "../../../../../common/planning/long/film-speakers";
import { ownerOf } from "../../../../../common/planning/long/people";
import { extractRoleTitleFromNode, type LockedVoice } from "../../../../../common/planning/long/voice-roles";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isLongGroup, type LongNode, longfilmVoiceAnchorNodes, longformShots, namesOf } from "../group";
import { voicesOn } from "./references";
import { isUnnamed, listsSpeakers, peopleOf, rolesOf, spokenIn } from "./speakers";

/* Whose a sound is in a film, and whether it is the film's own or its user has brought it. */

interface FilmSound {
  id: string;
  /** Nothing while nobody knows; the user's own is then for all. */
  owner?: string;
  isFilms: boolean;
  /** Its card was deleted: it is only on the shots that were made with it. */
  isLeft: boolean;
}

/** Of a film's own card. Where its people are planned, it goes by their picture, which may have another title by now. */
export function speakerOf(canvas: Canvas, { id, longfilmVoiceAnchor }: CanvasNode): string {
  const { speaker = "", refNodeId, groupId = "" } = longfilmVoiceAnchor ?? {};
  const group = canvas.nodeById(groupId);
  if (!isLongGroup(group)) return speaker;
  const film = spokenIn(canvas, group);
  if (film) return film.voices.get(id) ?? speaker;
  return (!listsSpeakers(canvas, groupId) && extractRoleTitleFromNode(canvas.nodeById(refNodeId))) || speaker;
}

function isOfFilm(canvas: Canvas, group: LongNode, card: CanvasNode): boolean {
  const name = speakerOf(canvas, card);
  const speaksIn = (shot: LongNode) => rolesOf(canvas, group, shot).some((role) => role.name === name);
  // Reading who speaks takes long in a film of many clips.
  const isKnown = card.parentId === group.id || isUnnamed({ name }) || namesOf(group).includes(name);
  return isKnown || longformShots(canvas, group).some(speaksIn);
}

/** One that an agent has cut as that of somebody whom the film does not know is as good as one from elsewhere. */
function soundIn(canvas: Canvas, group: LongNode, shot: LongNode, sound: ReferenceRecord): FilmSound {
  const { id, name, title } = sound;
  const card = canvas.nodeById(id);
  const isLeft = !card && shot.longform.voices?.includes(id) === true;
  const isCard = card?.longfilmVoiceAnchor?.groupId === group.id;
  const film = spokenIn(canvas, group);
  if (film) {
    const owner = film.voices.get(id);
    return { id, owner, isFilms: (isCard || isLeft) && owner !== undefined, isLeft };
  }
  if (isCard && isOfFilm(canvas, group, card))
    return { id, owner: speakerOf(canvas, card), isFilms: true, isLeft };
  const owner = ownerOf(name || title, peopleOf(canvas, group));
  return { id, owner, isFilms: isLeft && owner !== undefined && !isUnnamed({ name: owner }), isLeft };
}

/** Music is nobody's. */
const soundsOn = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  voicesOn(canvas, group, shot)
    .filter(({ id }) => !spokenIn(canvas, group)?.isNobodys(id))
    .map((sound) => soundIn(canvas, group, shot, sound));

/** The film's own voices with which a shot is spoken. */
export const filmVoicesOn = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  soundsOn(canvas, group, shot).flatMap(({ id, isFilms }) => (isFilms ? id : []));

/** What the user has brought: voices of some of the people, or one for all. */
export function ownVoices(canvas: Canvas, group: LongNode, shots = longformShots(canvas, group)) {
  const sounds = shots.flatMap((shot) => soundsOn(canvas, group, shot));
  const voices = sounds.filter(({ isFilms }) => !isFilms);
  return {
    voices,
    /** Also those who keep one there that the film has no more. */
    people: new Set(
      sounds.filter(({ isFilms, isLeft }) => !isFilms || isLeft).flatMap(({ owner }) => owner ?? []),
    ),
    isForAll: voices.some(({ owner }) => !owner),
  };
}

export interface FilmVoice extends LockedVoice {
  /** Made from the story's description, and not cut from a shot. */
  isSample: boolean;
}

/** All that the film has by now. One that could not be spoken anew is still there as it was. */
export const filmVoices = (canvas: Canvas, group: LongNode): FilmVoice[] =>
  longfilmVoiceAnchorNodes(canvas, group)
    .filter(({ src }) => src)
    .map((card) => ({
      ...card.longfilmVoiceAnchor,
      audioId: card.id,
      name: speakerOf(canvas, card),
      isSample: card.parentId === group.id,
    }));

/** Those of a shot's whose cards were deleted. */
export const leftVoices = (canvas: Canvas, group: LongNode, shot: LongNode): FilmVoice[] =>
  soundsOn(canvas, group, shot).flatMap(({ id: audioId, owner: name, isFilms, isLeft }) =>
    name && isFilms && isLeft ? { audioId, name, isSample: false } : [],
  );

export const voicedPeople = (canvas: Canvas, group: LongNode) =>
  new Set(filmVoices(canvas, group).map(({ name }) => name));

/** Whether a sound beside a clip of any film is this person's there. */
export function isVoiceOf(canvas: Canvas, film: LongNode, { id, title = "" }: CanvasNode, name: string) {
  const told = spokenIn(canvas, film);
  return (told ? told.voices.get(id) : ownerOf(title, [name])) === name;
}

/** By which its film knows them, where its clips tell who speaks. */
export function noteOwner({ longform }: LongNode, voice: CanvasNode, key: string | undefined) {
  if (key) longform.called = withVoiceOf(longform.called, voice.id, key);
}
