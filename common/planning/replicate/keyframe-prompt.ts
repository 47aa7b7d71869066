/*
 * Builds one English prompt from sentences that depend on which slots have a picture. Slots
 * without one are dropped first, then each remaining slot becomes a sentence numbered by its
 * place, and the fixed rules on people, text and framing go around them. The numbers hold only if
 * the pictures are sent in the same order, behind the source's frame.
 */
import { cleanText, trimmedText } from "../../values";

/* The order for a shot's clean opening frame. Reference 1 is the source's frame; the slots' pictures follow in order. */

export interface KeyframeSlot {
  /**
   * Only "product" and "scene" have wordings of their own; any other value, or none, is treated as
   * a person.
   */
  kind?: string;
  name?: string;
  targetName?: string;
  /** What the new picture shows; `name` is the source's. */
  replacementName?: string;
  /**
   * A slot whose src is blank gets neither a sentence nor a number.
   */
  src?: string;
}

/** Else a new person is painted into shots that show only a product or a landscape. */
export const ADD_NOBODY =
  "Add nobody: whoever is not seen in Reference 1 stays out of it, and a frame without people stays without people.";

/**
 * Must agree with the last branch of replacement: whatever is worded there as a character also has
 * to bring in ADD_NOBODY.
 */
const isPerson = ({ kind }: KeyframeSlot) => kind !== "product" && kind !== "scene";

function replacement(slot: KeyframeSlot, at: number): string {
  // Reference 1 is taken by the source's frame, so the slot at 0 is Reference 2 and the one at 1
  // is Reference 3.
  const [reference, name] = [`Reference ${at + 2}`, cleanText(slot.name)];
  const shown = cleanText(slot.replacementName) || name;
  if (slot.kind === "product") {
    return `${reference} defines the replacement product (${shown || "product"}): preserve its exact physical geometry, upright/horizontal orientation, color zoning, brand logo, and printed typography intact. Replace the featured product/prop in Reference 1 with ${reference}.`;
  }
  if (slot.kind === "scene") {
    return `${reference} defines the replacement environment/setting (${shown || "setting"}): replace the background architecture, signage, and props in Reference 1 with ${reference} while matching camera perspective and natural lighting depth.`;
  }
  // A person is described by whom they replace, so replacementName is not used here: targetName
  // comes first, then name, then a general phrase.
  const target = `"${cleanText(slot.targetName) || name || "the corresponding presenter"}"`;
  return `${reference} defines the replacement character for ${target}: use ONLY ${reference}'s own face, bone structure, hair, skin tone, build, and outfit (do NOT keep the original outfit of ${target}). Replace ONLY ${target} in Reference 1 with ${reference} while keeping the exact body position, posture, gaze direction, and scale in frame.`;
}

export function buildKeyframeSynthesisPrompt(
  input: { slots?: KeyframeSlot[]; unreplacedRoles?: string[]; shotVisual?: string; direction?: string } = {},
): string {
  // Has to come before the numbering: of two slots where only the second has a picture, that one
  // becomes Reference 2.
  const slots = (input.slots ?? []).filter(({ src }) => trimmedText(src));
  const kept = (input.unreplacedRoles ?? []).map(cleanText).filter(Boolean).join(", ");
  const [visual, direction] = [cleanText(input.shotVisual), cleanText(input.direction)];
  // Conditions that fail leave false or an empty string, which the filter removes before the
  // sentences are joined by spaces.
  return [
    "Reference 1 is the source composition frame: preserve its exact camera angle, framing distance, spatial depth, lighting balance, and action pose.",
    visual && `Original shot staging context: ${visual}.`,
    ...slots.map(replacement),
    slots.some(isPerson) && ADD_NOBODY,
    kept &&
      `Keep all other unreplaced people in Reference 1 (${kept}) completely unchanged in facial identity, hairstyle, outfit, posture, and position.`,
    slots.length === 0 &&
      "Rebuild this shot as a clean, freshly photographed single frame keeping the presenter, setting, and action pose from Reference 1.",
    slots.some(({ kind }) => kind === "product")
      ? "Strictly keep all original brand logos and printed text on the replacement product intact; completely remove all original on-screen titles, dialogue subtitles, captions, stickers, and old signage from Reference 1."
      : "Completely remove all original on-screen titles, dialogue subtitles, captions, stickers, and watermarks from Reference 1; clean frame with no text or overlays.",
    "Output one single continuous frame matching Reference 1's aspect ratio and camera angle, authentic natural camera texture, no split panels, no borders.",
    direction && `Adaptation direction: ${direction}`,
  ]
    .filter(Boolean)
    .join(" ");
}
