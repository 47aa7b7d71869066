import { SEED_AUDIO_MODEL } from "../../../../../common/models/catalogue";
import type { StoryBible } from "../../../../../common/planning/long/records";
import { MOST_VOICES } from "../../../../../common/planning/long/voice-roles";
import type { Canvas } from "../../../core/canvas";
import type { CanvasNode } from "../../../core/types";
import { layNode } from "../../laying";
import { isShotPending, isShotReady, isShotRunning } from "../../shot-runs";
import { voiceTitle } from "../frames";
import { addSound } from "../grid";
import {
  isLongGroup,
  type LongNode,
  type LongWork,
  longfilmVoiceAnchorNodes,
  longformShots,
  shotHasDialogue,
} from "../group";
import { finishNodes } from "./making";
import { rolesOf } from "./speakers";
import { isMadeOrComing, lendersOf } from "./voice-cuts";
import { waitingSpeakers, wireFilmVoices } from "./voice-wiring";
import { filmVoices, ownVoices, speakerOf, voicedPeople } from "./whose-voice";

/* Samples of the voices that the story describes. */

/** Those of the story's people who can get a sample. */
export const describedVoices = (bible: StoryBible | null | undefined) =>
  (bible?.characters ?? [])
    .filter(({ voiceDesc, sampleLine }) => voiceDesc || sampleLine)
    .slice(0, MOST_VOICES)
    .map((one, at) => ({ ...one, speaker: one.name.trim() || `角色${at + 1}` }));

/** Who can be heard in a clip that is finished, or will be. */
const heardPeople = (canvas: Canvas, group: LongNode) =>
  lendersOf(canvas, group, voicedPeople(canvas, group))
    .filter(({ clip }) => isMadeOrComing(canvas, clip))
    .flatMap(({ roles }) => roles.map(({ name }) => name));

/** Samples of the story's people, as far as they are laid; none for those who have a voice, or are `heard`. */
export function samplesOf(canvas: Canvas, group: LongNode, heard = heardPeople(canvas, group)) {
  const shots = longformShots(canvas, group);
  if (shots.filter(shotHasDialogue).length < 2 || waitingSpeakers(canvas, group).length === 0) return [];

  const voices = longfilmVoiceAnchorNodes(canvas, group);
  const samplesFor = (speaker: string) =>
    voices.filter((voice) => voice.parentId === group.id && speakerOf(canvas, voice) === speaker);
  const cut = filmVoices(canvas, group).filter(({ isSample }) => !isSample);
  const voiced = [...ownVoices(canvas, group).people, ...cut.map(({ name }) => name), ...heard];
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

/**
 * The voice that an agent has spoken anew under its title. Any other gets a card of its own, as where such a person speaks in
 * another film, too.
 */
export function voiceDue(canvas: Canvas, { title }: Partial<CanvasNode>) {
  const { nodes } = canvas.state;
  const films = nodes.filter(isLongGroup);
  const filmOf = ({ longfilmVoiceAnchor: mark }: CanvasNode) => films.find(({ id }) => id === mark?.groupId);
  const [voice, ...others] = nodes.filter((node) => node.title === title && filmOf(node));
  if (!voice || others.length > 0 || isShotRunning(canvas, voice)) return undefined;
  const isSpoken = (film: LongNode) =>
    longformShots(canvas, film).some((shot) =>
      rolesOf(canvas, film, shot).some(({ name }) => voiceTitle(name) === title),
    );
  return films.some((film) => film !== filmOf(voice) && isSpoken(film)) ? undefined : voice;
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
