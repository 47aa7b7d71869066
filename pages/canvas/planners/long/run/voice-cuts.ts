import type { VoiceClips } from "../../../../../common/channels/video-tools";
import { ownerOf } from "../../../../../common/planning/long/people";
import type { VoiceRole } from "../../../../../common/planning/long/voice-roles";
import { soundOf } from "../../../../../common/prompts/structured-prompt";
import { isNobodyHeard } from "../../../../../common/task-failures";
import { dataOf } from "../../../../answer";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { layEdge, layNode } from "../../laying";
import { videoToolsOf } from "../../plan/source";
import { isShotReady, isShotRunning } from "../../shot-runs";
import { voiceTitle } from "../frames";
import {
  isLongGroup,
  isLongShot,
  type LongNode,
  type LongWork,
  longformShots,
  longShotById,
  numbersOf,
  shotHasDialogue,
} from "../group";
import { isUnnamed, LEAD, peopleOf, rolesOf, spokenIn } from "./speakers";
import { getsVoices, hasVoices, waitingSpeakers, wireFilmVoices } from "./voice-wiring";
import { noteOwner, ownVoices, voicedPeople } from "./whose-voice";

/* From which clip a voice is cut, and whose it is. */

export const isMadeOrComing = (canvas: Canvas, clip: LongNode) =>
  isShotReady(clip) || isShotRunning(canvas, clip);

/** Whoever has come into a clip's words since it was sent speaks only in the next take. */
function isHeardIn(canvas: Canvas, group: LongNode, clip: LongNode, { key }: VoiceRole): boolean {
  const { speaking, filmOrder = clip.orderedAs } = clip.longform;
  const rootOf = spokenIn(canvas, group)?.rootOf;
  const isNoted = speaking && isMadeOrComing(canvas, clip) && filmOrder === clip.orderedAs;
  return !rootOf || !key || !isNoted || speaking.some((one) => rootOf(one) === rootOf(key));
}

/** Notes it as long as the film is on its way. */
export function noteSpeaking(canvas: Canvas, clip: CanvasNode) {
  const group = canvas.nodeById(clip.parentId);
  const told = isLongGroup(group) ? spokenIn(canvas, group)?.clips.get(clip.id) : undefined;
  if (told && isLongShot(clip)) clip.longform.speaking = told.map(({ key }) => key);
}

/**
 * The clips from which somebody's voice can be cut for the shots that wait, and whose. A take in which somebody was not
 * found is not listened to again. Beside known voices whoever has no name is one of those; else they may be anybody, but
 * nobody with a name gets their voice.
 */
export function lendersOf(
  canvas: Canvas,
  group: LongNode,
  speakers: Set<string>,
  waiting = waitingSpeakers(canvas, group),
): { clip: LongNode; roles: VoiceRole[]; heard: VoiceRole[] }[] {
  const clips = longformShots(canvas, group)
    .filter(shotHasDialogue)
    .map((clip) => {
      const own = ownVoices(canvas, group, [clip]).people;
      const isKnown = (role: VoiceRole) =>
        speakers.has(role.name) || (speakers.size + own.size > 0 && isUnnamed(role));
      const roles = rolesOf(canvas, group, clip).filter((role) => !isKnown(role));
      return { clip, own, roles, heard: roles.filter((role) => isHeardIn(canvas, group, clip, role)) };
    });
  const speaksOn = (clip: LongNode, role: VoiceRole) =>
    clips.some(
      (one) =>
        one.clip !== clip &&
        waiting.includes(one.clip) &&
        !one.own.has(role.name) &&
        one.roles.some((other) => other.name === role.name || isUnnamed(other) || role.name === LEAD),
    );
  return clips
    .filter(({ clip }) => !clip.src || clip.longform.listenedSrc !== clip.src)
    .map(({ clip, heard }) => ({ clip, heard, roles: heard.filter((role) => speaksOn(clip, role)) }))
    .filter(({ roles }) => roles.length > 0);
}

/** The clips with a speaker of this one who has no voice yet: it would get one of its own. */
export const clipsToHear = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  getsVoices(canvas, group, shot) ? lendersOf(canvas, group, voicedPeople(canvas, group), [shot]) : [];

/** Of these as many as it takes to hear each of them, the finished ones first. */
export function clipsHeard(canvas: Canvas, lenders: ReturnType<typeof lendersOf>): LongNode[] {
  const heard = lenders
    .filter(({ clip }) => isMadeOrComing(canvas, clip))
    .sort((a, b) => Number(isShotReady(b.clip)) - Number(isShotReady(a.clip)));
  const isFirst = (name: string, at: number) =>
    heard.findIndex(({ roles }) => roles.some((role) => role.name === name)) === at;
  return heard.filter(({ roles }, at) => roles.some(({ name }) => isFirst(name, at))).map(({ clip }) => clip);
}

/** For an agent that cuts the voices out of a clip, and need not say whose there are. */
export function speakersIn(canvas: Canvas, clip: CanvasNode): Pick<VoiceRole, "name" | "lineHint">[] {
  const group = canvas.nodeById(clip.parentId);
  if (!isLongShot(clip) || !isLongGroup(group)) return [];
  const voiced = voicedPeople(canvas, group);
  const speakers = [...voiced, ...ownVoices(canvas, group, [clip]).voices.map(({ owner }) => owner)];
  const told = rolesOf(canvas, group, clip);
  const heard = told.filter((role) => isHeardIn(canvas, group, clip, role));
  const roles = heard.length > 0 ? heard : told;
  // Whoever speaks here in a voice of the user's may have none in the clips that wait.
  const waiting = lendersOf(canvas, group, voiced).find((one) => one.clip === clip)?.roles ?? [];
  const isLacking = ({ name }: VoiceRole) =>
    !speakers.includes(name) || waiting.some((role) => role.name === name);
  const lacking = roles.filter(isLacking);
  return (lacking.length > 0 ? lacking : roles).map(({ name, lineHint }) => ({ name, lineHint }));
}

/** An agent has cut it from a clip. */
export function noteCutVoice(canvas: Canvas, voice: CanvasNode, clip: CanvasNode | undefined, label: string) {
  const group = canvas.nodeById(clip?.parentId);
  if (!isLongShot(clip) || !isLongGroup(group)) return;
  const speaker = ownerOf(label, peopleOf(canvas, group)) ?? label;
  const roles = rolesOf(canvas, group, clip).filter((role) => isHeardIn(canvas, group, clip, role));
  const told = spokenIn(canvas, group)?.clips.get(clip.id);
  const isHeard = ({ key }: VoiceRole) =>
    told?.some((one) => one.key === key && one.lines.some((line) => soundOf(line) === soundOf(voice.prompt)));
  // Where one alone speaks it is theirs, whatever the agent calls them.
  const { key, rawAlias, refNodeId } =
    roles.find(({ name }) => name === speaker) ??
    (told && (roles.find(isHeard) ?? (roles.length === 1 ? roles[0] : undefined))) ??
    {};
  voice.longfilmVoiceAnchor = { groupId: group.id, speaker, rawAlias, refNodeId };
  noteOwner(group, voice, key);
  clip.longform.listenedSrc = clip.src;
}

function layCutVoices(
  canvas: Canvas,
  group: LongNode,
  seed: CanvasNode,
  clips: VoiceClips["clips"],
  roles: VoiceRole[],
) {
  const { width, height } = canvas.kinds.get("audio");
  for (const { label, mediaUrl, durationSec, text } of clips) {
    const { key, rawAlias, refNodeId } = roles.find(({ name }) => name === label) ?? {};
    const voice = layNode(canvas, "audio", {
      ...canvas.derivedPlacement(seed, width, height),
      title: voiceTitle(label),
      src: mediaUrl,
      durationSec,
      model: "视频原声切片",
      prompt: text,
      longfilmVoiceAnchor: { groupId: group.id, speaker: label, rawAlias, refNodeId },
    });
    noteOwner(group, voice, key);
    if (canvas.nodeById(seed.id)) layEdge(canvas, seed, voice);
  }
}

/**
 * Cuts the voices of those who have none yet out of a finished shot, and gives them to the shots that wait. Listening is
 * paid, so it is done only when one of the `due` needs a voice, and then for all who speak on. Answers whether any came of
 * it; throws when nobody could listen: what is bought then would speak in voices of its own.
 */
export async function tryLockGroupVoicesFromSeedShot(
  canvas: Canvas,
  work: LongWork,
  seedId: string,
  speakers: Set<string>,
  due: ReadonlySet<string>,
): Promise<boolean | undefined> {
  const asked = await work.read((group) => {
    const seed = longShotById(canvas, seedId);
    if (!seed?.src || !isShotReady(seed)) return undefined;
    const shots = longformShots(canvas, group).filter((shot) => getsVoices(canvas, group, shot));
    const lentTo = (waiting: LongNode[]) =>
      lendersOf(canvas, group, speakers, waiting).find(({ clip }) => clip === seed);
    const lent = lentTo(shots.filter(({ id }) => due.has(id))) && lentTo(shots);
    if (!lent) return undefined;
    const { roles: needed, heard } = lent;
    // Whoever speaks only here may speak on in an agent's next episode.
    const own = ownVoices(canvas, group, [seed]).people;
    const others = spokenIn(canvas, group) ? heard.filter(({ name }) => !own.has(name)) : [];
    const roles = [...new Set([...needed, ...others])];
    const held = hasVoices(canvas, group, speakers) ? "要用它的分段" : "后面的分段";
    // Another chain may come to the same person while this one listens.
    for (const { name } of roles) speakers.add(name);
    return { seed, url: seed.src, roles, needed, held };
  });
  if (!asked) return false;

  const { seed, url, roles, needed, held } = asked;
  let clips: VoiceClips["clips"] = [];
  try {
    ({ clips } = await dataOf(videoToolsOf(canvas).extractVoices({ url, roles }), "提取角色音色失败"));
  } catch (error) {
    if (!isNobodyHeard(error)) {
      throw new Error(`第 ${numbersOf([seed])} 段的声音没有听成，${held}先不提交：${friendlyMessage(error)}`);
    }
  } finally {
    for (const { name } of roles) speakers.delete(name);
  }
  for (const { label } of clips) speakers.add(label);
  return work.land((group) => {
    const present = longShotById(canvas, seedId) ?? seed;
    // Whoever was found has a card that tells.
    if (needed.some(({ name }) => !clips.some(({ label }) => label === name)))
      present.longform.listenedSrc = url;
    layCutVoices(canvas, group, present, clips, roles);
    for (const shot of waitingSpeakers(canvas, group)) wireFilmVoices(canvas, group, shot);
    return clips.length > 0;
  });
}
