import type { ReferenceRecord } from "../../../../../common/models/types";
import {
  listedPeople,
  ownerOf,
  peopleOfShot,
  toldAs,
  toldPeople,
} from "../../../../../common/planning/long/people";
import type { LongfilmPlanShot } from "../../../../../common/planning/long/records";
import {
  picturesInOrder,
  resolveLongfilmSegmentRefs,
  shownOn,
  withLead,
} from "../../../../../common/planning/long/segment-pictures";
import {
  longfilmAnchorIdea,
  longfilmAnchorPrompt,
  longfilmLooks,
  longfilmScenePrompt,
} from "../../../../../common/planning/long/shot-prompts";
import { promptMarker, promptMarkers, stripPromptMarkers } from "../../../../../common/prompts/prompt-tokens";
import { isLaidOut } from "../../../../../common/prompts/structured-prompt";
import { isNarrator, listedTurns, turnsOf } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { timeMark } from "../../../core/lookups";
import { displaySizeOf } from "../../../core/media-size";
import type { CanvasNode } from "../../../core/types";
import { type FilmSize, layNode, replicateFrameSize } from "../../laying";
import { ANCHOR_TITLE, SCENE_TITLE } from "../frames";
import type { LongNode } from "../group";
import type { PlannedFilm } from "./draft";

/* The pictures of a long film. */

function longfilmImageModelId(canvas: Canvas): string {
  const models = canvas.modelListFor("image");
  return (models.find(({ id }) => id === canvas.ui.state?.imageModelId) ?? models[0])?.id ?? "";
}

/** The box of a frame: as the reference is, else in the film's ratio. */
export function frameFit({ width, height }: FilmSize, ratio = "16:9") {
  if (!width || !height) {
    const [wide, high] = ratio.split(":").map((side) => 100 * Number(side));
    return replicateFrameSize(wide, high);
  }
  return displaySizeOf(width, height, 350);
}

export const layPicture = (canvas: Canvas, group: LongNode, fields: Partial<CanvasNode>) =>
  layNode(canvas, "image", {
    parentId: group.id,
    modelId: longfilmImageModelId(canvas),
    imageRatio: group.longform.ratio,
    ...fields,
  });

const namesOf = ({ storyBible }: PlannedFilm) => storyBible?.characters.map(({ name }) => name) ?? [];
/** Without those who are only heard; the lead is the first. */
const seenIn = (film: PlannedFilm) => namesOf(film).filter((name) => !isNarrator(name));
/** What the user's pictures show. */
const shownIn = (film: PlannedFilm, pictures = picturesInOrder(film)) =>
  pictures.map((picture) => shownOn(picture, seenIn(film), film.storyBible?.materials));
const peopleOn = (film: PlannedFilm, pictures?: ReferenceRecord[]) =>
  shownIn(film, pictures).flatMap(({ people }) => people);

/** Now that the film's people have names: the lead is the one whom the lead's picture shows. */
export function withPicturedLead(planned: PlannedFilm): PlannedFilm {
  if (planned.source === "ref") return planned;
  const pictures = picturesInOrder(planned);
  if (planned.storyBible?.hasNobody) return { ...planned, anchorImage: undefined, characterImages: pictures };
  const film = { ...planned, ...withLead(pictures, seenIn(planned), planned.storyBible?.materials) };
  const { storyBible, anchorImage } = film;
  const [lead] = anchorImage ? peopleOn(film, [anchorImage]) : [];
  if (!storyBible || !lead) return film;
  const isLead = ({ name }: { name: string }) => name === lead;
  const characters = storyBible.characters.toSorted((a, b) => Number(isLead(b)) - Number(isLead(a)));
  return { ...film, storyBible: { ...storyBible, characters } };
}

/**
 * Who is in a shot, how they look, and which of the user's pictures go along. Where nobody has said who is in it, all do.
 * `place` stands before the looks.
 */
export function dressShot(film: PlannedFilm, row: LongfilmPlanShot, anchor?: CanvasNode, place = "") {
  const [all, people] = [namesOf(film), seenIn(film)];
  // A director who calls nobody by the names that they were given has not said who is in a shot.
  const isTold = film.shots.some(({ characters }) => listedPeople(characters, all).length > 0);
  const cast = peopleOfShot(row, all);
  const speakers = turnsOf(row.line, all).map(({ speaker }) => speaker);
  const present = isTold ? cast.filter((name) => people.includes(name)) : undefined;
  const showsLead = !present || present.includes(people[0]);
  const pictures = resolveLongfilmSegmentRefs(row, {
    ...film,
    anchorId: film.anchorImage || showsLead ? anchor?.id : undefined,
    people,
    present,
    materials: film.storyBible?.materials,
    isRef: film.source === "ref",
    stamp: timeMark(),
  });
  // Of those whom the user's own pictures show, the director has only guessed.
  const described = cast.filter((name) => !peopleOn(film).includes(name));
  const text = [row.firstFramePrompt, row.prompt].join("\n");
  const named = (label: string) => toldAs(label, text, film.storyBible?.called);
  // Whoever has another name since is still who is described.
  const renamed = row.isRead ? described.filter((name) => named(name) !== name) : [];
  const others = renamed.map((name) => `${named(name)}。`).join("");
  const looks = place + others + longfilmLooks(film.storyBible?.characters ?? [], described);
  // Of several people each picture must be told apart.
  const portraits = pictures.refEntries.filter(
    ({ labelName }) => people.length > 1 && labelName.split("、").every((name) => people.includes(name)),
  );
  return {
    ...pictures,
    refEntries: pictures.refEntries.map((entry) => ({ ...entry, labelName: named(entry.labelName) })),
    people,
    present,
    /** Who may speak. */
    heard: isTold ? all.filter((name) => cast.includes(name) || speakers.includes(name)) : undefined,
    looks,
    /** The drawn card of the lead, where it goes along. */
    lead:
      pictures.useAnchor && !film.anchorImage && anchor && people[0]
        ? { id: anchor.id, name: people[0] }
        : undefined,
    /** For whoever draws it from these pictures. */
    told:
      looks + portraits.map(({ id, labelName }) => `${promptMarker(id)} 是${named(labelName)}。`).join(""),
  };
}

const speakersOf = (said = "") => listedTurns(said).map(({ speaker }) => speaker);

/** Written shots name the sounds that they need. */
const isNamed = ({ id }: ReferenceRecord, { prompt }: PlannedFilm) =>
  /@音\d|<Audio/i.test(prompt) || promptMarkers(prompt).some(({ refId }) => refId === id);

/** One that stands nowhere in them is still its owner's voice. */
function isAnothersVoice({ id }: ReferenceRecord, { storyBible, shots }: PlannedFilm, said = "") {
  const owner = storyBible?.materials?.[id] ?? "";
  const speaksIn = (lines?: string) => toldPeople(owner, speakersOf(lines)).length > 0;
  return speakersOf(said).length > 0 && !speaksIn(said) && shots.some((shot) => speaksIn(shot.said));
}

/** What plays under the whole film; of several it is not known which. */
export function musicAmong<Sound extends ReferenceRecord>(sounds: Sound[], { storyBible }: PlannedFilm) {
  const music = sounds.filter(({ id }) => storyBible?.materials?.[id] === "music");
  return music.length === 1 ? music[0] : undefined;
}

/**
 * The user's own voices: that of one of the people goes to their shots, under their name, and music is no voice. Written
 * shots say themselves what each sound is for.
 */
export function soundsFor<Sound extends ReferenceRecord>(
  sounds: Sound[],
  film: PlannedFilm,
  heard = namesOf(film),
  said?: string,
): Sound[] {
  const { materials = {} } = film.storyBible ?? {};
  const music = musicAmong(sounds, film);
  return sounds.flatMap((sound) => {
    const told = materials[sound.id];
    const speakers = toldPeople(told ?? "", namesOf(film));
    const speaker = speakers.length === 1 ? speakers[0] : undefined;
    const owner = speaker ?? ownerOf(sound.name, namesOf(film));
    const isUseless = told === "music" || (owner && !heard.includes(owner));
    const isUnnamed = () => !isNamed(sound, film) && (sound === music || isAnothersVoice(sound, film, said));
    if (isLaidOut(film.prompt) ? isUnnamed() : isUseless) return [];
    return [speaker ? { ...sound, name: speaker } : sound];
  });
}

/**
 * Else the lead is on the user's picture or in the reference, or there is none. Of shots that the user has laid out,
 * and beside pictures of theirs, it must be known that somebody is in them.
 */
export function drawsLead(film: PlannedFilm): boolean {
  const { anchorImage, source, keyframesFirst, storyBible, prompt } = film;
  if (anchorImage || source === "ref" || storyBible?.hasNobody) return false;
  const [lead] = seenIn(film);
  const isFilmed = keyframesFirst === true;
  if (lead) return !peopleOn(film).includes(lead) && (isFilmed || isLaidOut(prompt));
  // A text that was read for its people has none who are in several segments.
  return isFilmed && picturesInOrder(film).length === 0 && !(source === "script" && storyBible);
}

/** The scene in which the whole film plays, unless the user's own picture shows it. */
export function onlySceneOf(film: PlannedFilm) {
  const { storyBible, shots } = film;
  if (storyBible?.scenes.length !== 1 || shots.every(({ prompt }) => isLaidOut(prompt))) return undefined;
  return shownIn(film).some(({ role }) => role === "scene") ? undefined : storyBible.scenes[0];
}

/** `known` are those of an earlier plan. */
export function layAnchors(
  canvas: Canvas,
  group: LongNode,
  film: PlannedFilm,
  known: { lead?: CanvasNode; scene?: CanvasNode },
) {
  const { anchorImage, storyBible, source, prompt } = film;
  const [person] = storyBible?.characters ?? [];
  const isWritten = isLaidOut(prompt) || (source === "script" && Boolean(person));
  // The idea alone does not say how the director sees the lead.
  const idea = [
    (isWritten || storyBible?.isDrawn) && storyBible?.styleBible,
    !isWritten && stripPromptMarkers(longfilmAnchorIdea(prompt, source)),
    person && `${person.name}：${person.appearance}`,
  ];
  const look = anchorImage
    ? { src: anchorImage.src }
    : drawsLead(film) && { prompt: longfilmAnchorPrompt(idea.filter(Boolean).join("\n")) };
  const lead = known.lead ?? (look ? layPicture(canvas, group, { ...look, title: ANCHOR_TITLE }) : undefined);
  const photo = anchorImage && { id: anchorImage.id, subjectId: anchorImage.subjectId, src: anchorImage.src };
  // Of several people it must be told whose face this is.
  const [name, ...others] = seenIn(film);
  const told = { person: others.length > 0 ? name : undefined, ...(photo && { photo }) };
  if (lead) lead.longfilmAnchor = { groupId: group.id, ...told };
  const scene =
    known.scene ??
    (storyBible && onlySceneOf(film)
      ? layPicture(canvas, group, {
          title: SCENE_TITLE,
          prompt: longfilmScenePrompt(storyBible),
          longfilmSceneAnchor: { groupId: group.id },
        })
      : undefined);
  return { anchor: lead, scene };
}
