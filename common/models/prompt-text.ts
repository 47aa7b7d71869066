import { promptMarker, promptMarkers, replaceMarkers, stripPromptMarker } from "../prompts/prompt-tokens";
import {
  appendVideoEndingHint,
  composePromptWithReferenceText,
  fitReferenceText,
} from "../prompts/reference-text";
import { saysWhoSpeaks } from "../prompts/speech";
import { hasField } from "../prompts/structured-prompt";
import { spokenLine } from "../prompts/turns";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "./catalogue";
import {
  plevikDialogueOf,
  replicateDialogueOf,
  SILENT_SHOT,
  storyboardOf,
  withDialogueLine,
} from "./dialogue";
import { ensureGeneration } from "./generation-record";
import { connectedNodes, connectedTextContext } from "./inputs";
import {
  connectedImageReferences,
  offeredVideos,
  ownReferences,
  referenceAudiosFor,
  videoAudioReferences,
  videoImageReferences,
  videoVideoReferences,
} from "./references";
import type { GenerationRecord, MediaKind, ReferenceRecord, Scene } from "./types";
import { unsentReason } from "./unused-inputs";

export interface PromptSlot {
  kind: MediaKind;
  /** As models read it, behind an "@": "图1", "音2", "视频1". */
  label: string;
  refId: string;
  token: string;
  name: string;
  src: string;
  poster: string;
  removable: true;
}

const LABELS = { image: "图", audio: "音", video: "视频" };

const slotsOf = (kind: MediaKind, references: ReferenceRecord[]): PromptSlot[] =>
  references.flatMap((reference, place) =>
    reference.id
      ? {
          kind,
          label: `${LABELS[kind]}${place + 1}`,
          refId: reference.id,
          token: promptMarker(reference.id),
          name: reference.name || reference.title || "素材",
          src: reference.src ?? "",
          poster: reference.poster ?? "",
          removable: true,
        }
      : [],
  );

/** Everything that a token of this node's prompt may name. */
export function promptRefSlots(scene: Scene, node: GenerationRecord): PromptSlot[] {
  ensureGeneration(scene, node);
  switch (node.type) {
    case "audio":
      return slotsOf("audio", referenceAudiosFor(scene, node));
    case "image":
      return slotsOf("image", videoImageReferences(scene, node));
    case "video":
      return [
        ...slotsOf("image", videoImageReferences(scene, node)),
        ...slotsOf("audio", videoAudioReferences(scene, node)),
        ...slotsOf("video", videoVideoReferences(scene, node)),
      ];
    default:
      return [];
  }
}

/**
 * A copy has none of the node's connections: the media that fed it come along as its own references, in their order. A
 * planner's shot is fed by the nodes that are copied with it, except for what its prompt names.
 */
export function withOwnReferences<Node extends GenerationRecord>(scene: Scene, node: Node): Node {
  if (!node.references?.length && connectedNodes(scene, node).length === 0) return node;
  const { plevikShot, replicate, longform, split } = node;
  const isShot = Boolean(plevikShot || replicate || longform || split);
  const named = new Set(promptMarkers(node.prompt).map((marker) => marker.refId));
  const references = ownReferences(scene, node);
  const own = new Set(references.map(({ id }) => String(id)));
  // With the films that another model would take.
  const videos = node.type === "video" ? slotsOf("video", offeredVideos(scene, node)) : [];
  const fed = [...promptRefSlots(scene, node).filter(({ kind }) => kind !== "video"), ...videos];
  const connected = fed.filter(({ refId }) => !own.has(refId) && (!isShot || named.has(refId)));
  const subjects = new Map(connectedImageReferences(scene, node).map(({ id, subjectId }) => [id, subjectId]));
  const kept = connected.map(({ refId: id, name, src, kind }) => ({
    id,
    name,
    src,
    kind,
    ...(subjects.get(id) && { subjectId: subjects.get(id) }),
    ...(named.has(id) && { viaPrompt: true }),
  }));
  return { ...node, references: [...kept, ...references] };
}

/** The prompt as models read it: each token becomes its slot's label, or goes when its reference is gone. */
export const promptTextForModel = (scene: Scene, node: GenerationRecord): string =>
  withLabels(scene, node, promptRefSlots(scene, node));

/** Without those that the film's model is not sent. */
function sentSlots(scene: Scene, node: GenerationRecord): PromptSlot[] {
  const slots = promptRefSlots(scene, node);
  if (node.type !== "video") return slots;
  return slots.filter(({ refId, kind }) => !unsentReason(scene, node, { id: refId, kind }));
}

/** The slot that a token means. A picture and its copy are sent once, and both their names stand for it. */
export function slotMeant<Slot extends Pick<PromptSlot, "refId" | "src">>(
  scene: Scene,
  node: GenerationRecord,
  slots: Slot[],
  refId: string,
): Slot | undefined {
  // Whoever knows only the card means what a film has copied from it.
  const isMeant = ({ id, of }: { id?: string; of?: string }) => String(id) === refId || of === refId;
  const src = () =>
    (ownReferences(scene, node).find(isMeant) ?? connectedNodes(scene, node).find(isMeant))?.src;
  return slots.find((slot) => slot.refId === refId) ?? slots.find((slot) => slot.src && slot.src === src());
}

function withLabels(scene: Scene, node: GenerationRecord, slots: PromptSlot[]): string {
  const labelOf = (slot: PromptSlot | undefined) => (slot ? `@${slot.label}` : "");
  return replaceMarkers(node.prompt ?? "", (refId) => labelOf(slotMeant(scene, node, slots, refId)))
    .replace(/[ \t]{2,}/g, " ")
    .trim();
}

/** What is sent of the node's own prompt. */
export const ownTextOf = (scene: Scene, node: GenerationRecord): string =>
  withLabels(scene, node, sentSlots(scene, node));

/** The text that is really sent for an image or a video. */
export function generationPromptFor(scene: Scene, node: GenerationRecord): string {
  const text = ownTextOf(scene, node);
  if (node.type === "audio" || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return text;

  if (node.type === "video" && node.plevikShot) {
    if (hasField(text, "subject_definitions")) return text;
    const line = plevikDialogueOf(scene, node);
    return appendVideoEndingHint(withDialogueLine(text, line, storyboardOf(scene, node, line)));
  }
  if (node.type === "video" && (node.replicate || node.longform || node.split)) {
    const segment = node.longform;
    if (segment && hasField(text, "subject_definitions", "integrated_multimodal_description")) return text;
    const isSilent = segment?.audioSource && segment.audioSource !== "segments";
    const isTold = isSilent || (segment && saysWhoSpeaks(text));
    const line = isTold ? "" : replicateDialogueOf(scene, node);
    const isEmpty = node.split && !text && !spokenLine(line);
    const board = storyboardOf(scene, node, line);
    return appendVideoEndingHint(isEmpty ? SILENT_SHOT : withDialogueLine(text, line, board));
  }

  const whole = composePromptWithReferenceText(
    fitReferenceText(connectedTextContext(scene, node).sections, text),
    text,
  );
  return node.type === "video" ? appendVideoEndingHint(whole) : whole;
}

export interface RemovalOrigin {
  kind: "edge" | "member" | "manual";
  id: string;
  /** The connected node, or the subject that holds the member. */
  sourceId?: string;
}

/** Where a reference comes from. A connection counts first, because removing its chip must cut the edge too. */
export function referenceSourceOf(
  scene: Scene,
  node: GenerationRecord,
  refId: string | undefined,
): RemovalOrigin | null {
  if (!refId) return null;
  const id = String(refId);
  for (const source of connectedNodes(scene, node)) {
    const sourceId = String(source.id);
    if (sourceId === id) return { kind: "edge", id, sourceId };
    if (source.type !== "subject") continue;
    const members: ReferenceRecord[] = scene.ensureSubjectNode(source).members ?? [];
    if (members.some((member) => String(member.id) === id)) return { kind: "member", id, sourceId };
  }
  return node.references?.some((reference) => String(reference.id) === id) ? { kind: "manual", id } : null;
}

/** As what a prompt names a node: a subject by each of its pictures. */
export const namedBy = (node: GenerationRecord | null | undefined): { id: string }[] =>
  node?.type === "subject" ? (node.members ?? []) : node ? [{ id: String(node.id) }] : [];

const ORDERS = ["videoRefOrder", "videoAudioOrder", "videoVideoOrder"] as const;
const ROLES = ["audioVoiceReferenceId", "audioVoiceCandidateId", "audioEmotionReferenceId"] as const;

/** Takes a reference out of everything that the node itself stores: list, slot orders, audio roles, prompt. */
export function dropReference(node: GenerationRecord, refId: string): void {
  node.references = (node.references ?? []).filter((reference) => String(reference.id) !== refId);
  forgetReferenceSlots(node, refId);
  node.prompt = stripPromptMarker(node.prompt ?? "", refId);
}

/** Lets all that the node itself stores of its references, but for its prompt, name others. */
export function renameReferences(node: GenerationRecord, renamed: (id: string) => string): void {
  node.references = (node.references ?? []).map((one) => ({
    ...one,
    id: renamed(one.id),
    ...(one.of && { of: renamed(one.of) }),
  }));
  for (const order of ORDERS) {
    if (node[order]) node[order] = node[order].map((key) => key.replace(/(?<=:).*/, renamed));
  }
  for (const role of ROLES) if (node[role]) node[role] = renamed(node[role]);
}

export function forgetReferenceSlots(node: GenerationRecord, refId: string): void {
  for (const order of ORDERS) {
    const keys = node[order];
    if (Array.isArray(keys)) node[order] = keys.filter((key) => !key.endsWith(`:${refId}`));
  }
  if (node.audioVoiceReferenceId === refId) node.audioVoiceReferenceId = "";
  if (node.audioEmotionReferenceId === refId) node.audioEmotionReferenceId = "";
}

/** Drops what was added through the prompt and has no token there any more; true when anything went. */
export function prunePromptReferences(node: GenerationRecord): boolean {
  const named = new Set(promptMarkers(node.prompt).map((marker) => marker.refId));
  const references = node.references ?? [];
  const kept = references.filter((reference) => !reference.viaPrompt || named.has(String(reference.id)));
  if (kept.length === references.length) return false;
  node.references = kept;
  return true;
}
