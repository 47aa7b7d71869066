import type { Canvas } from "../../../core/canvas";
import { setFields } from "../../../core/set-fields";
import type { CanvasNode } from "../../../core/types";
import { isShotReady } from "../../shot-runs";
import {
  type LongNode,
  longfilmAnchorNode,
  longfilmNarrationNode,
  longfilmSceneAnchorNode,
  longfilmVoiceAnchorNodes,
} from "../group";
import { describedVoices } from "../run/voice-samples";
import { drawsLead, onlySceneOf } from "./cast";
import type { PlannedFilm } from "./draft";

/*
 * A new plan that keeps finished shots keeps what they were made with. Bought anew, the film would have two leads, and
 * each of its people two voices.
 */

export interface TakenOver {
  lead?: CanvasNode;
  scene?: CanvasNode;
  /** They stand in no group until they get their place. */
  sounds: CanvasNode[];
}

/** Moves what is finished and still wanted out of the old group. */
export function takeOver(canvas: Canvas, old: LongNode, group: LongNode, film: PlannedFilm): TakenOver {
  const { storyBible, shots, audioSource } = film;
  const before = old.longform.storyBible;
  const [mark, inside] = [{ groupId: group.id }, { parentId: group.id }];

  const [look, plate] = [longfilmAnchorNode(canvas, old), longfilmSceneAnchorNode(canvas, old)];
  const isSameLead = storyBible?.characters[0]?.name === before?.characters[0]?.name;
  // One without a prompt is a copy of the user's own picture.
  const lead = look?.prompt && isShotReady(look) && drawsLead(film) && isSameLead ? look : undefined;
  const isSameScene = onlySceneOf(film)?.name === before?.scenes[0]?.name;
  const scene = plate && isShotReady(plate) && onlySceneOf(film) && isSameScene ? plate : undefined;
  if (lead) setFields(lead, inside, { longfilmAnchor: mark });
  if (scene) setFields(scene, inside, { longfilmSceneAnchor: mark });

  const cast = [
    ...describedVoices(storyBible).map(({ speaker }) => speaker),
    ...shots.flatMap(({ characters = [] }) => characters),
  ];
  const sounds = longfilmVoiceAnchorNodes(canvas, old).filter((voice) => {
    const own = voice.longfilmVoiceAnchor!;
    const isWanted = voice.src && (cast.length === 0 || cast.includes(own.speaker));
    if (isWanted) voice.longfilmVoiceAnchor = { ...own, ...mark };
    // Those that were cut from a shot stay where they are.
    return isWanted && voice.parentId === old.id;
  });
  const narration = longfilmNarrationNode(canvas, old);
  if (narration && isShotReady(narration) && audioSource === "narration" && !narration.longfilmScriptAudio) {
    narration.longfilmNarration = { ...narration.longfilmNarration, ...mark };
    sounds.push(narration);
  }
  for (const sound of sounds) sound.parentId = null;
  return { lead, scene, sounds };
}
