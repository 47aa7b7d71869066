import { spokenLine, turnsOf, withoutLooks } from "../prompts/turns";
import { trimmedText } from "../values";
import { connectedNodes } from "./inputs";
import { videoImageReferences } from "./references";
import type { GenerationRecord, Scene } from "./types";

/* The line that a shot of a storyboard must speak. The text nodes wired into a shot are its lines, not references. */

const wiredLines = (scene: Scene, node: GenerationRecord) =>
  connectedNodes(scene, node)
    .filter((source) => source.type === "text")
    .map((source) => trimmedText(source.text))
    .filter(Boolean)
    .join(" ");

/** For re-shot, split and long-video shots. */
export const replicateDialogueOf = (scene: Scene, node: GenerationRecord): string =>
  wiredLines(scene, node) || trimmedText(node.replicate?.dialogue || node.longform?.dialogue);

/** For shots of the re-creation workbench: their own line card decides, even when it is empty. */
export function plevikDialogueOf(scene: Scene, node: GenerationRecord): string {
  const shot = node.plevikShot;
  if (!shot) return "";
  const card = shot.dialogueNodeId ? scene.nodeById(shot.dialogueNodeId) : undefined;
  return spokenLine(card ? trimmedText(card.text) : wiredLines(scene, node) || trimmedText(shot.dialogue));
}

/** What tells whose a line is, where it may begin with a name: its storyboard's lines and cards, 角色 A · 店员. */
export function storyboardOf(scene: Scene, node: GenerationRecord, line: string) {
  const shots = /[:：]/.test(line) ? [node, ...scene.shotsBeside(node)] : [];
  const cards = shots.flatMap((shot) => [
    ...videoImageReferences(scene, shot).map(({ name, title }) => name || title),
    // Nobody has taken their place yet, or they are in a picture that was painted anew.
    ...(shot.split?.roleNodeIds ?? []).map((id) => scene.nodeById(id)?.title),
  ]);
  return {
    // The user's own picture of 小美 is called 小美.png.
    people: cards.flatMap((title = "") =>
      title
        .replace(/\.\w+$/, "")
        .split(" · ")
        .map(withoutLooks),
    ),
    lines: shots.map((shot) => (shot.plevikShot ? plevikDialogueOf : replicateDialogueOf)(scene, shot)),
  };
}
type Storyboard = Partial<ReturnType<typeof storyboardOf>>;

export const DIALOGUE_OPENING = "Spoken dialogue — say exactly:";
/** Without a word about it, a model makes a line up. */
const SILENCE = "Nobody speaks in this shot: no dialogue and no voice-over.";
/** A shot of a split film has no prompt of its own, and an order without words is refused. */
export const SILENT_SHOT = `The shot goes on naturally from its reference picture. ${SILENCE}`;

export const replicateDialogueLine = (dialogue: string): string =>
  dialogue.trim() ? `${DIALOGUE_OPENING} “${dialogue.trim()}”` : "";

/** A prompt in fields ends with those of its sounds, where a line would be taken for one. */
const SOUND_FIELDS = /\s*\n[^\S\n]*(?:overall_soundscape|non_diegetic_music)\s*:/i;

/** Who says what; one after the other, as it was written. */
function spokenTurns(dialogue: string, { people = [], ...known }: Storyboard): string {
  const turns = turnsOf(dialogue.trim(), people, known);
  if (!turns.some(({ speaker, isOff }) => speaker || isOff)) return replicateDialogueLine(dialogue);
  const said = turns.map(({ speaker, isOff, text }) => {
    const who = [speaker, isOff && "(voice-over, lips closed)"].filter(Boolean).join(" ");
    return `${who && `${who}：`}“${text}”`;
  });
  return `${DIALOGUE_OPENING} ${said.join(" ")}`;
}

/** Adds the line once. */
export function withDialogueLine(text: string, dialogue: string, board: Storyboard = {}): string {
  const line = dialogue.trim() && !spokenLine(dialogue) ? SILENCE : spokenTurns(dialogue, board);
  if (!line || text.includes(SILENCE) || text.toLowerCase().includes(DIALOGUE_OPENING.toLowerCase()))
    return text;
  const end = SOUND_FIELDS.exec(text)?.index ?? text.length;
  return text ? `${text.slice(0, end)} ${line}${text.slice(end)}` : line;
}
