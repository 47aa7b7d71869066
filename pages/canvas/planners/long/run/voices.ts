import type { VoiceClips } from "../../../../../common/channels/video-tools";
import { SEED_AUDIO_MODEL } from "../../../../../common/models/catalogue";
import { ownerOf } from "../../../../../common/planning/long/people";
import { audioSourceOf, type StoryBible } from "../../../../../common/planning/long/records";
import {
  isNumberedRole,
  isSameSpeaker,
  type LockedVoice,
  MOST_VOICES,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { isNobodyHeard } from "../../../../../common/task-failures";
import { dataOf } from "../../../../answer";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { layEdge, layNode } from "../../laying";
import { videoToolsOf } from "../../plan/source";
import { isShotPending, isShotReady, isShotRunning } from "../../shot-runs";
import { voiceTitle } from "../frames";
import { addSound } from "../grid";
import {
  isLongGroup,
  isLongShot,
  type LongNode,
  type LongWork,
  longfilmVoiceAnchorNodes,
  longformShots,
  longShotById,
  numbersOf,
  shotHasDialogue,
} from "../group";
import { finishNodes } from "./making";
import { LEAD, voicesOn } from "./references";
import {
  cutVoicesFor,
  isUnnamed,
  ownVoices,
  peopleOf,
  rolesOf,
  samplesFor,
  speakerOf,
  takesVoice,
  wireVoices,
} from "./voice-wiring";

/*
 * Every shot is a generation of its own, and would give a person a new voice. So each gets a sample: made from the
 * story's description of them, or else cut from the first shot in which they speak.
 */

/** Its clip brings its own sound, somebody speaks there, its model takes a sound, and the user has given none for all. */
export const getsVoices = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  audioSourceOf(group.longform) === "segments" &&
  shotHasDialogue(shot) &&
  takesVoice(canvas, shot) &&
  !ownVoices(canvas, group, [shot]).isForAll;

/** The shots that are still to be sent and get voices. */
export const waitingSpeakers = (canvas: Canvas, group: LongNode) =>
  longformShots(canvas, group).filter(
    (shot) => isShotPending(canvas, shot) && getsVoices(canvas, group, shot),
  );

/** Who has a voice in the film. */
export const voicedPeople = (canvas: Canvas, group: LongNode) =>
  new Set(
    longfilmVoiceAnchorNodes(canvas, group)
      .filter(isShotReady)
      .map((voice) => speakerOf(canvas, voice)),
  );

/** Whether anybody has one, also of the user's own. */
export const hasVoices = (canvas: Canvas, group: LongNode, speakers: Set<string>) =>
  speakers.size + ownVoices(canvas, group).people.size > 0;

/** Those of the story's people who can get a sample. */
export const describedVoices = (bible: StoryBible | null | undefined) =>
  (bible?.characters ?? [])
    .filter(({ voiceDesc, sampleLine }) => voiceDesc || sampleLine)
    .slice(0, MOST_VOICES)
    .map((one, at) => ({ ...one, speaker: one.name.trim() || `角色${at + 1}` }));

/** Who can be heard in a clip that is finished, or will be. */
const heardPeople = (canvas: Canvas, group: LongNode) =>
  lendersOf(canvas, group, voicedPeople(canvas, group))
    .filter(({ clip }) => isHeard(canvas, clip))
    .flatMap(({ roles }) => roles.map(({ name }) => name));

/** Samples of the story's people, as far as they are laid; none for those who have a voice, or are `heard`. */
export function samplesOf(canvas: Canvas, group: LongNode, heard = heardPeople(canvas, group)) {
  const shots = longformShots(canvas, group);
  if (shots.filter(shotHasDialogue).length < 2 || waitingSpeakers(canvas, group).length === 0) return [];

  const voices = longfilmVoiceAnchorNodes(canvas, group);
  const samplesFor = (speaker: string) =>
    voices.filter((voice) => voice.parentId === group.id && speakerOf(canvas, voice) === speaker);
  const cut = voices.filter((voice) => voice.parentId !== group.id && isShotReady(voice));
  const voiced = [
    ...ownVoices(canvas, group).people,
    ...cut.map((voice) => speakerOf(canvas, voice)),
    ...heard,
  ];
  const lacking = describedVoices(group.longform.storyBible).filter(
    ({ speaker }) => !voiced.includes(speaker),
  );
  return lacking.map(({ speaker, voiceDesc, sampleLine }) => ({
    known: samplesFor(speaker).find(isShotReady) ?? samplesFor(speaker).at(0),
    fields: {
      title: voiceTitle(speaker),
      modelId: SEED_AUDIO_MODEL,
      prompt: sampleLine || `${voiceDesc}：你好，准备开始了。`,
      audioVoiceDesc: voiceDesc,
      longfilmVoiceAnchor: { groupId: group.id, speaker, voiceDesc },
    },
  }));
}

const laySamples = (canvas: Canvas, group: LongNode): CanvasNode[] =>
  samplesOf(canvas, group).map(({ known, fields }) => {
    if (known) return known;
    const sample = layNode(canvas, "audio", fields);
    addSound(canvas, group, sample);
    return sample;
  });

/** What a run may have spoken for its people, before it is laid: also for those who are then not found in a clip. */
export const samplesToBuy = (canvas: Canvas, group: LongNode) =>
  samplesOf(canvas, group, [])
    .filter(({ known }) => !known || isShotPending(canvas, known))
    .map(({ known, fields }) => ({ id: "", type: "audio", ...(known ?? fields) }));

/** Starts from the voices that the film has already. A sample that fails is done without. */
export async function ensureLongfilmVoiceBank(canvas: Canvas, work: LongWork): Promise<Set<string>> {
  const missing = ((await work.land((group) => laySamples(canvas, group))) ?? []).filter(
    (one) => !isShotReady(one),
  );
  if (missing.length > 0) work.tell("预生成角色音色样本…");
  await finishNodes(canvas, work, missing, 200);

  const speakers = await work.land((group) => {
    for (const shot of waitingSpeakers(canvas, group)) wireFilmVoices(canvas, group, shot);
    return voicedPeople(canvas, group);
  });
  return speakers ?? new Set();
}

/** Those that the film has for the people of a shot. */
function voicesFor(canvas: Canvas, group: LongNode, shot: LongNode): LockedVoice[] {
  const present = voicesOn(canvas, group, shot).map(({ id }) => id);
  const { voices: given = [] } = shot.longform;
  const isNew = ({ id }: CanvasNode) => present.includes(id) && !given.includes(id);
  // What was connected since takes the place of what its person had.
  const voices = longfilmVoiceAnchorNodes(canvas, group)
    .filter(isShotReady)
    .sort((a, b) => Number(isNew(b)) - Number(isNew(a)))
    .map((voice) => ({
      ...voice.longfilmVoiceAnchor,
      audioId: voice.id,
      name: speakerOf(canvas, voice),
      isSample: voice.parentId === group.id,
    }));
  const isFirst = (voice: LockedVoice, at: number) =>
    isNumberedRole(voice.name) || voices.findIndex((one) => isSameSpeaker(one, voice)) === at;
  const own = voices.filter(isFirst);
  const [samples, cut] = [true, false].map((isSample) => own.filter((one) => one.isSample === isSample));
  return [...samplesFor(canvas, group, shot, samples), ...cutVoicesFor(canvas, group, shot, cut)];
}

/** It is finished, or will be. */
export const isHeard = (canvas: Canvas, clip: LongNode) => isShotReady(clip) || isShotRunning(canvas, clip);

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
): { clip: LongNode; roles: VoiceRole[] }[] {
  const clips = longformShots(canvas, group)
    .filter(shotHasDialogue)
    .map((clip) => {
      const own = ownVoices(canvas, group, [clip]).people;
      const isKnown = (role: VoiceRole) =>
        speakers.has(role.name) || (speakers.size + own.size > 0 && isUnnamed(role));
      return { clip, own, roles: rolesOf(canvas, group, clip).filter((role) => !isKnown(role)) };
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
    .map(({ clip, roles }) => ({ clip, roles: roles.filter((role) => speaksOn(clip, role)) }))
    .filter(({ roles }) => roles.length > 0);
}

/** The clips with a speaker of this one who has no voice yet: it would get one of its own. */
export const clipsToHear = (canvas: Canvas, group: LongNode, shot: LongNode) =>
  getsVoices(canvas, group, shot) ? lendersOf(canvas, group, voicedPeople(canvas, group), [shot]) : [];

/** Of these as many as it takes to hear each of them, the finished ones first. */
export function clipsHeard(canvas: Canvas, lenders: ReturnType<typeof lendersOf>): LongNode[] {
  const heard = lenders
    .filter(({ clip }) => isHeard(canvas, clip))
    .sort((a, b) => Number(isShotReady(b.clip)) - Number(isShotReady(a.clip)));
  const isFirst = (name: string, at: number) =>
    heard.findIndex(({ roles }) => roles.some((role) => role.name === name)) === at;
  return heard.filter(({ roles }, at) => roles.some(({ name }) => isFirst(name, at))).map(({ clip }) => clip);
}

/** For a shot that is still to be made, or made anew; also for the one from which the voices were cut. */
export function wireFilmVoices(canvas: Canvas, group: LongNode, shot: LongNode) {
  if (!getsVoices(canvas, group, shot)) return;
  const present = voicesOn(canvas, group, shot).map(({ id }) => id);
  const own = ownVoices(canvas, group, [shot]).people;
  const { voices: given = [] } = shot.longform;
  // Its user has taken it off.
  const isOff = (id: string) => given.includes(id) && !present.includes(id);
  const isWanted = ({ audioId, name }: LockedVoice) => !own.has(name) && !isOff(audioId);
  wireVoices(canvas, group, shot, voicesFor(canvas, group, shot).filter(isWanted));
}

/** An agent's list of what feeds a shot says nothing about the film's voices: they stay. */
export function keepFilmVoices(canvas: Canvas, group: LongNode, shot: LongNode, voices: string[]) {
  shot.longform.voices = shot.longform.voices?.filter((id) => !voices.includes(id));
  if (getsVoices(canvas, group, shot)) wireFilmVoices(canvas, group, shot);
  else wireVoices(canvas, group, shot, []);
}

/** For an agent that cuts the voices out of a clip, and need not say whose there are. */
export function speakersIn(canvas: Canvas, clip: CanvasNode): Pick<VoiceRole, "name" | "lineHint">[] {
  const group = canvas.nodeById(clip.parentId);
  if (!isLongShot(clip) || !isLongGroup(group)) return [];
  const speakers = voicedPeople(canvas, group);
  const roles = rolesOf(canvas, group, clip);
  const lacking = roles.filter((role) => !speakers.has(role.name));
  return (lacking.length > 0 ? lacking : roles).map(({ name, lineHint }) => ({ name, lineHint }));
}

/** An agent has cut it from a clip. */
export function noteCutVoice(canvas: Canvas, voice: CanvasNode, clip: CanvasNode | undefined, label: string) {
  const group = canvas.nodeById(clip?.parentId);
  if (!isLongShot(clip) || !isLongGroup(group)) return;
  const speaker = ownerOf(label, peopleOf(canvas, group)) ?? label;
  const { rawAlias, refNodeId } = rolesOf(canvas, group, clip).find(({ name }) => name === speaker) ?? {};
  voice.longfilmVoiceAnchor = { groupId: group.id, speaker, rawAlias, refNodeId };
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
    const { rawAlias, refNodeId } = roles.find(({ name }) => name === label) ?? {};
    const voice = layNode(canvas, "audio", {
      ...canvas.derivedPlacement(seed, width, height),
      title: voiceTitle(label),
      src: mediaUrl,
      durationSec,
      model: "视频原声切片",
      prompt: text,
      longfilmVoiceAnchor: { groupId: group.id, speaker: label, rawAlias, refNodeId },
    });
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
    const rolesFor = (waiting: LongNode[]) =>
      lendersOf(canvas, group, speakers, waiting).find(({ clip }) => clip === seed)?.roles;
    const roles = rolesFor(shots.filter(({ id }) => due.has(id))) && rolesFor(shots);
    if (!roles) return undefined;
    const held = hasVoices(canvas, group, speakers) ? "要用它的分段" : "后面的分段";
    // Another chain may come to the same person while this one listens.
    for (const { name } of roles) speakers.add(name);
    return { seed, url: seed.src, roles, held };
  });
  if (!asked) return false;

  const { seed, url, roles, held } = asked;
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
    if (roles.some(({ name }) => !clips.some(({ label }) => label === name)))
      present.longform.listenedSrc = url;
    layCutVoices(canvas, group, present, clips, roles);
    for (const shot of waitingSpeakers(canvas, group)) wireFilmVoices(canvas, group, shot);
    return clips.length > 0;
  });
}
