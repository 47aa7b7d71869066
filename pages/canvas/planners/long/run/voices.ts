import type { VoiceClips } from "../../../../../common/channels/video-tools";
import { SEED_AUDIO_MODEL } from "../../../../../common/models/catalogue";
import { ownerOf } from "../../../../../common/planning/long/people";
import { audioSourceOf, type StoryBible } from "../../../../../common/planning/long/records";
import {
  type LockedVoice,
  MOST_VOICES,
  type VoiceRole,
} from "../../../../../common/planning/long/voice-roles";
import { promptMarker } from "../../../../../common/prompts/prompt-tokens";
import { isNobodyHeard } from "../../../../../common/task-failures";
import { dataOf } from "../../../../answer";
import { friendlyMessage } from "../../../../friendly-message";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { layEdge, layNode } from "../../laying";
import { videoToolsOf } from "../../plan/source";
import { isShotPending, isShotReady } from "../../shot-runs";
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
  namesOf,
  numbersOf,
  shotHasDialogue,
} from "../group";
import { finishNodes } from "./making";
import { LEAD, voicesOn } from "./references";
import {
  cutVoicesFor,
  isUnnamed,
  ownVoices,
  rolesOf,
  samplesFor,
  takesVoice,
  wireVoices,
} from "./voice-wiring";

/*
 * Every shot is a generation of its own, and would give a person a new voice. So each gets a sample: made from the
 * story's description of them, or else cut from the first shot in which they speak.
 */

export interface VoiceBank {
  /** Of finished samples, and the user's own voice for all. With any, no shot is listened to. */
  count: number;
  /** Who has a voice, or is about to get one. */
  speakers: Set<string>;
}

const speakerOf = (voice: CanvasNode) => voice.longfilmVoiceAnchor?.speaker ?? "";
/** The shots that are still to be sent, speak, and can take a voice. */
export const waitingSpeakers = (canvas: Canvas, group: LongNode) =>
  longformShots(canvas, group).filter(
    (shot) => isShotPending(canvas, shot) && shotHasDialogue(shot) && takesVoice(canvas, shot),
  );

/** Those of the story's people who can get a sample. */
export const describedVoices = (bible: StoryBible | null | undefined) =>
  (bible?.characters ?? [])
    .filter(({ voiceDesc, sampleLine }) => voiceDesc || sampleLine)
    .slice(0, MOST_VOICES)
    .map((one, at) => ({ ...one, speaker: one.name.trim() || `角色${at + 1}` }));

/** Samples of the story's people, as far as they are laid; none for whom the user has brought a voice. */
export function samplesOf(canvas: Canvas, group: LongNode) {
  const shots = longformShots(canvas, group);
  const own = ownVoices(canvas, group);
  const isWanted = shots.filter(shotHasDialogue).length >= 2 && waitingSpeakers(canvas, group).length > 0;
  if (!isWanted || own.isForAll) return [];

  const lacking = describedVoices(group.longform.storyBible).filter(
    ({ speaker }) => !own.people.has(speaker),
  );
  return lacking.map(({ speaker, voiceDesc, sampleLine }) => {
    const laid = longfilmVoiceAnchorNodes(canvas, group).filter((voice) => speakerOf(voice) === speaker);
    return {
      known: laid.find(isShotReady) ?? laid.at(0),
      fields: {
        title: voiceTitle(speaker),
        modelId: SEED_AUDIO_MODEL,
        prompt: sampleLine || `${voiceDesc}：你好，准备开始了。`,
        audioVoiceDesc: voiceDesc,
        longfilmVoiceAnchor: { groupId: group.id, speaker, voiceDesc },
      },
    };
  });
}

const laySamples = (canvas: Canvas, group: LongNode): CanvasNode[] =>
  samplesOf(canvas, group).map(({ known, fields }) => {
    if (known) return known;
    const sample = layNode(canvas, "audio", fields);
    addSound(canvas, group, sample);
    return sample;
  });

/** What a run will have spoken for its people, before it is laid. */
export const samplesToBuy = (canvas: Canvas, group: LongNode) =>
  samplesOf(canvas, group)
    .filter(({ known }) => !known || isShotPending(canvas, known))
    .map(({ known, fields }) => ({ id: "", type: "audio", ...(known ?? fields) }));

export function voiceBankOf(canvas: Canvas, group: LongNode): VoiceBank {
  const voices = longfilmVoiceAnchorNodes(canvas, group).filter(isShotReady);
  const samples = voices.filter(({ parentId }) => parentId === group.id);
  const own = ownVoices(canvas, group);
  return {
    count: samples.length + (own.isForAll ? 1 : 0),
    speakers: new Set([...voices.map(speakerOf), ...own.people]),
  };
}

/** Starts from the voices that the film has already. A sample that fails is done without. */
export async function ensureLongfilmVoiceBank(canvas: Canvas, work: LongWork): Promise<VoiceBank> {
  const missing = ((await work.land((group) => laySamples(canvas, group))) ?? []).filter(
    (one) => !isShotReady(one),
  );
  if (missing.length > 0) work.tell("预生成角色音色样本…");
  await finishNodes(canvas, work, missing, 200);

  const bank = await work.land((group) => {
    for (const shot of waitingSpeakers(canvas, group)) wireFilmVoices(canvas, group, shot);
    return voiceBankOf(canvas, group);
  });
  return bank ?? { count: 0, speakers: new Set() };
}

/** Those that the film has for the people of a shot. */
function voicesFor(canvas: Canvas, group: LongNode, shot: LongNode): LockedVoice[] {
  const voices = longfilmVoiceAnchorNodes(canvas, group).filter(isShotReady);
  const locked = (isSample: boolean) =>
    voices
      .filter(({ parentId }) => (parentId === group.id) === isSample)
      .map((voice) => ({ ...voice.longfilmVoiceAnchor, audioId: voice.id, name: speakerOf(voice) }));
  return [
    ...samplesFor(canvas, group, shot, locked(true)),
    ...cutVoicesFor(canvas, group, shot, locked(false)),
  ];
}

/**
 * The clips from which somebody's voice can be cut for the shots that wait, and whose. A take is listened to once. Beside
 * known voices whoever has no name is one of those; else they may be anybody, but nobody with a name gets their voice.
 */
export function lendersOf(
  canvas: Canvas,
  group: LongNode,
  speakers: Set<string>,
  waiting = waitingSpeakers(canvas, group),
): { clip: LongNode; roles: VoiceRole[] }[] {
  const isKnown = (role: VoiceRole) => speakers.has(role.name) || (speakers.size > 0 && isUnnamed(role));
  const clips = longformShots(canvas, group)
    .filter(shotHasDialogue)
    .map((clip) => ({ clip, roles: rolesOf(canvas, group, clip).filter((role) => !isKnown(role)) }));
  const speaksOn = (clip: LongNode, role: VoiceRole) =>
    clips.some(
      (one) =>
        one.clip !== clip &&
        waiting.includes(one.clip) &&
        one.roles.some((other) => other.name === role.name || isUnnamed(other) || role.name === LEAD),
    );
  return clips
    .filter(({ clip }) => !clip.src || clip.longform.listenedSrc !== clip.src)
    .map(({ clip, roles }) => ({ clip, roles: roles.filter((role) => speaksOn(clip, role)) }))
    .filter(({ roles }) => roles.length > 0);
}

/** The clips with a speaker of this one, as long as nothing tells how they sound: it would get voices of its own. */
export function clipsToHear(canvas: Canvas, group: LongNode, shot: LongNode): LongNode[] {
  const isWaiting =
    audioSourceOf(group.longform) === "segments" && waitingSpeakers(canvas, group).includes(shot);
  const { voices: given = [] } = shot.longform;
  // An agent has connected one that was cut for this shot, under whatever name.
  const isVoiced = voicesOn(canvas, group, shot).some(
    ({ id }) => !given.includes(id) && canvas.nodeById(id)?.longfilmVoiceAnchor,
  );
  const hasOwn = isVoiced || ownVoices(canvas, group, [shot]).isForAll;
  if (!isWaiting || hasOwn || samplesOf(canvas, group).length > 0) return [];
  return lendersOf(canvas, group, voiceBankOf(canvas, group).speakers, [shot]).map(({ clip }) => clip);
}

/** For a shot that is still to be made, or made anew; also for the one from which the voices were cut. */
export function wireFilmVoices(canvas: Canvas, group: LongNode, shot: LongNode) {
  if (audioSourceOf(group.longform) !== "segments" || !shotHasDialogue(shot) || !takesVoice(canvas, shot))
    return;
  const present = voicesOn(canvas, group, shot).map(({ id }) => id);
  const own = ownVoices(canvas, group, [shot]);
  const { voices: given } = shot.longform;
  // An agent connects a voice, and leaves the words to its film.
  const isTold = (id: string) =>
    canvas.nodeById(id)?.longfilmVoiceAnchor && shot.prompt?.includes(promptMarker(id));
  // Its user has chosen another; older projects did not note what a shot was given.
  if (own.isForAll || (!given && present.some(isTold))) return;
  const isWanted = ({ audioId, name }: LockedVoice) =>
    !own.people.has(name) && (!given?.includes(audioId) || present.includes(audioId));
  wireVoices(canvas, group, shot, voicesFor(canvas, group, shot).filter(isWanted));
}

/** For an agent that cuts the voices out of a clip, and need not say whose there are. */
export function speakersIn(canvas: Canvas, clip: CanvasNode): Pick<VoiceRole, "name" | "lineHint">[] {
  const group = canvas.nodeById(clip.parentId);
  return isLongShot(clip) && isLongGroup(group)
    ? rolesOf(canvas, group, clip).map(({ name, lineHint }) => ({ name, lineHint }))
    : [];
}

/** An agent has cut it from a clip. */
export function noteCutVoice(canvas: Canvas, voice: CanvasNode, clip: CanvasNode | undefined, label: string) {
  const group = canvas.nodeById(clip?.parentId);
  if (!isLongShot(clip) || !isLongGroup(group)) return;
  const speaker = ownerOf(label, namesOf(group)) ?? label;
  voice.longfilmVoiceAnchor = { groupId: group.id, speaker };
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
 * Cuts the voices of those who have none yet out of a finished shot, and gives them to the shots that wait. Listening
 * is paid, so a take is listened to once, and only when somebody can use it. Answers whether any voice came of it; throws
 * when nobody could listen: what is bought then would speak in voices of its own.
 */
export async function tryLockGroupVoicesFromSeedShot(
  canvas: Canvas,
  work: LongWork,
  seedId: string,
  { speakers }: VoiceBank,
): Promise<boolean | undefined> {
  const asked = await work.read((group) => {
    const seed = longShotById(canvas, seedId);
    if (!seed?.src || !isShotReady(seed)) return undefined;
    const { roles } = lendersOf(canvas, group, speakers).find(({ clip }) => clip === seed) ?? {};
    if (!roles) return undefined;
    // Another chain may come to the same person while this one listens.
    for (const { name } of roles) speakers.add(name);
    return { seed, url: seed.src, roles };
  });
  if (!asked) return false;

  const { seed, url, roles } = asked;
  let clips: VoiceClips["clips"] = [];
  try {
    ({ clips } = await dataOf(videoToolsOf(canvas).extractVoices({ url, roles }), "提取角色音色失败"));
  } catch (error) {
    if (!isNobodyHeard(error))
      throw new Error(
        `第 ${numbersOf([seed])} 段的声音没有听成，后面的分段先不提交：${friendlyMessage(error)}`,
      );
  } finally {
    for (const { name } of roles) speakers.delete(name);
  }
  for (const { label } of clips) speakers.add(label);
  return work.land((group) => {
    const present = longShotById(canvas, seedId) ?? seed;
    present.longform.listenedSrc = url;
    layCutVoices(canvas, group, present, clips, roles);
    for (const shot of waitingSpeakers(canvas, group)) wireFilmVoices(canvas, group, shot);
    return clips.length > 0;
  });
}
