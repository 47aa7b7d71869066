import { connectedNodes } from "./inputs";
import type { GenerationRecord, Scene } from "./types";

/* The line that a shot of a storyboard must speak. The text nodes wired into a shot are its lines, not references. */

const trimmed = (value: unknown) => String(value ?? "").trim();

const wiredLines = (scene: Scene, node: GenerationRecord) =>
  connectedNodes(scene, node)
    .filter((source) => source.type === "text")
    .map((source) => trimmed(source.text))
    .filter(Boolean)
    .join(" ");

/** For re-shot, split and long-video shots. */
export const replicateDialogueOf = (scene: Scene, node: GenerationRecord): string =>
  wiredLines(scene, node) || trimmed(node.replicate?.dialogue || node.longform?.dialogue);

/** For shots of the re-creation workbench: their own line card decides, even when it is empty. */
export function plevikDialogueOf(scene: Scene, node: GenerationRecord): string {
  const shot = node.plevikShot;
  if (!shot) return "";
  const card = shot.dialogueNodeId ? scene.nodeById(shot.dialogueNodeId) : undefined;
  return card ? trimmed(card.text) : wiredLines(scene, node) || trimmed(shot.dialogue);
}

export const DIALOGUE_OPENING = "Spoken dialogue — say exactly:";

export const replicateDialogueLine = (dialogue: string): string =>
  dialogue.trim() ? `${DIALOGUE_OPENING} “${dialogue.trim()}”` : "";

/** A prompt in fields ends with those of its sounds, where a line would be taken for one. */
const SOUND_FIELDS = /\s*\n[^\S\n]*(?:overall_soundscape|non_diegetic_music)\s*:/i;

/** Adds the line once. */
export function withDialogueLine(text: string, dialogue: string): string {
  const line = replicateDialogueLine(dialogue);
  if (!line || text.toLowerCase().includes(DIALOGUE_OPENING.toLowerCase())) return text;
  const end = SOUND_FIELDS.exec(text)?.index ?? text.length;
  return text ? `${text.slice(0, end)} ${line}${text.slice(end)}` : line;
}
