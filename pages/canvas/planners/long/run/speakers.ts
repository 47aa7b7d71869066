import { listedPeople } from "../../../../../common/planning/long/people";
import {
  extractRoleTitleFromNode,
  extractVoiceLockRolesFromPrompt,
  isNumberedRole,
  MOST_VOICES,
  peopleDefined,
  personOn,
  rolesTold,
  type Speaker,
  sharedPictures,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { isNarrator, NARRATOR } from "../../../../../common/prompts/turns";
import { cutTo } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { isCompiledFromPlan, isLongGroup, type LongNode, longformShots, namesOf, turnsIn } from "../group";

/* Who speaks in a film, and in each of its shots. */

/** The one who speaks when nobody is named. */
export const LEAD = "主角";

let shared = { by: "", pictures: sharedPictures([]) };
/** All prompts of a film tell of these, and each of its shots asks. */
export function picturesShared(canvas: Canvas, group: LongNode) {
  if (namesOf(group).length > 0 || listsSpeakers(canvas, group.id)) return [];
  const prompts = longformShots(canvas, group).map(({ prompt = "" }) => prompt);
  const by = prompts.join("\0");
  if (shared.by !== by) shared = { by, pictures: sharedPictures(prompts) };
  return shared.pictures;
}

/** Two people on one picture are told apart by their words alone. */
export const withoutSharedPicture = <One extends Partial<Speaker>>(
  canvas: Canvas,
  group: LongNode,
  one: One,
): One =>
  picturesShared(canvas, group).some(({ id }) => id === one.refNodeId)
    ? { ...one, refNodeId: undefined, sharesPicture: true }
    : one;

/** The card of the lead's picture is called after what it is for. */
const namedCards = (canvas: Canvas, group: LongNode) => [
  ...picturesShared(canvas, group),
  ...canvas.state.nodes.filter(({ longfilmAnchor }) => !longfilmAnchor),
];

/** Such a film calls its people as its list does, and not after their pictures. */
const listsSpeakers = ({ state }: Canvas, groupId: string) =>
  state.nodes.some(({ parentId, longform }) => parentId === groupId && longform?.said !== undefined);

/** Those whom the prompts of a drama define; it has no other list. */
export const definedPeople = (canvas: Canvas, group: LongNode, shots = longformShots(canvas, group)) => {
  const cards = namedCards(canvas, group);
  return shots
    .flatMap(({ prompt = "" }) => peopleDefined(prompt, cards))
    .map((one) => withoutSharedPicture(canvas, group, one));
};

export function peopleOf(canvas: Canvas, group: LongNode): string[] {
  const planned = namesOf(group);
  return planned.length > 0 ? planned : [...new Set(definedPeople(canvas, group).map(({ name }) => name))];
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

export const isUnnamed = ({ name }: Speaker) => name === LEAD || isNumberedRole(name);

/** Who speaks in a shot, with something that they say: for 外婆：趁热。 `[{ name: "外婆", lineHint: "趁热。" }]`. */
export function rolesOf(canvas: Canvas, group: LongNode, shot: LongNode): VoiceRole[] {
  const cast = charactersOf(canvas, group, shot);
  const { said, dialogue = "", rawPrompt } = shot.longform;
  const isPlanned = isCompiledFromPlan(shot);
  // In a compiled prompt the subject before the line is the scene, not the speaker.
  if (!isPlanned || !dialogue.trim()) {
    const named = namedCards(canvas, group);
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
  const { speaker = "", rawAlias, refNodeId, groupId = "" } = longfilmVoiceAnchor ?? {};
  const group = canvas.nodeById(groupId);
  if (!isLongGroup(group)) return speaker;
  const picture = namedCards(canvas, group).find(({ id }) => id === refNodeId);
  return (
    personOn(picture, rawAlias) ||
    (!listsSpeakers(canvas, groupId) && extractRoleTitleFromNode(picture)) ||
    speaker
  );
}
