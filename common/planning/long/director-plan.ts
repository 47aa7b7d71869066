import { outermostObject } from "../../lenient-json";
import { asNumber, cleanText, isRecord, listOf, trimmedText } from "../../values";

/* The plan of a long film as a language model writes it, and the order in which its segments can be made. */

export type TransitionType = "hard_cut" | "continue";

export interface DirectorShot {
  seconds: number;
  prompt: string;
  firstFramePrompt: string;
  line: string;
  sfx: string;
  purpose: string;
  visualChange: string;
  handoff: string;
  sceneId: string;
  characters: string[];
  transitionType: TransitionType;
}

export interface DirectorPlan {
  structure: string;
  styleBible: string;
  sharedSoundscape: string;
  characters: { name: string; appearance: string; voiceDesc: string; sampleLine: string }[];
  scenes: { id: string; name: string; description: string }[];
  shots: DirectorShot[];
}

type Written = Record<string, unknown>;

const recordsOf = (value: unknown, most: number): Written[] => listOf(value).filter(isRecord).slice(0, most);

function normalizeTransitionType(written: unknown, position: number): TransitionType {
  const continues = /^(?:continue|continuous|seamless|tail|one[-_ ]?take)|续写|连续|一镜|无缝/i;
  return position > 0 && continues.test(trimmedText(written)) ? "continue" : "hard_cut";
}

const readShot = (shot: Written, position: number): DirectorShot => ({
  seconds: Math.max(0, Math.round(asNumber(shot.seconds))),
  prompt: trimmedText(shot.prompt || shot.scene || shot.description),
  firstFramePrompt: cleanText(shot.firstFramePrompt || shot.first_frame_prompt),
  line: trimmedText(shot.line || shot.dialogue || shot.speech),
  sfx: cleanText(shot.sfx || shot.sound),
  purpose: cleanText(shot.purpose),
  visualChange: cleanText(shot.visualChange || shot.change),
  handoff: cleanText(shot.handoff),
  sceneId: cleanText(shot.sceneId || shot.scene_id),
  characters: listOf(shot.characters).map(cleanText).filter(Boolean),
  transitionType: normalizeTransitionType(
    shot.transitionType || shot.transition_type || shot.handoff,
    position,
  ),
});

/** Nothing when the answer holds no usable shot. */
export function parseDirectorPlanJson(text: string | undefined): DirectorPlan | undefined {
  const plan: unknown = outermostObject((text ?? "").replace(/```(?:json)?/gi, ""));
  if (!isRecord(plan)) return undefined;
  const shots = listOf(plan.shots)
    .map((shot, position) => readShot(isRecord(shot) ? shot : {}, position))
    .filter(({ prompt }) => prompt);
  if (shots.length === 0) return undefined;
  return {
    structure: cleanText(plan.structure),
    styleBible: cleanText(plan.styleBible || plan.style_bible || plan.style),
    sharedSoundscape: cleanText(plan.sharedSoundscape || plan.shared_soundscape || plan.soundscape),
    characters: recordsOf(plan.characters, 3)
      .map((one) => ({
        name: cleanText(one.name || one.role),
        appearance: cleanText(one.appearance || one.visual),
        voiceDesc: cleanText(one.voiceDesc || one.voice_desc || one.voice),
        sampleLine: cleanText(one.sampleLine || one.sample_line),
      }))
      .filter(({ name, appearance, voiceDesc }) => name || appearance || voiceDesc),
    scenes: recordsOf(plan.scenes, 4)
      .map((one, at) => ({
        id: cleanText(one.id) || `scene_${at + 1}`,
        name: cleanText(one.name || one.title),
        description: cleanText(one.description || one.desc),
      }))
      .filter(({ name, description }) => name || description),
    shots,
  };
}

/** Chains of segment indexes. Chains run side by side; within one, each segment continues the one before it. */
export function buildExecutionSchedule(
  segments: { index?: number; transitionType?: string; handoff?: string }[],
  mode = "hybrid",
): number[][] {
  const chains: number[][] = [];
  segments.forEach(({ index, transitionType, handoff }, position) => {
    const isWritten = normalizeTransitionType(transitionType || handoff, position) === "continue";
    const continues = mode === "chain" ? position > 0 : mode !== "anchor" && isWritten;
    if (!continues) chains.push([]);
    chains[chains.length - 1].push(Number.isInteger(index) ? Number(index) : position);
  });
  return chains;
}
