import { withFilmNames } from "../../../../common/planning/long/people";
import type { PlevikShot } from "../../../../common/planning/marks";
import { computeAssetHash, shortHash } from "../../../../common/planning/replicate/hashes";
import { ownWords } from "../../../../common/planning/replicate/optimization";
import { stripRoleAppearance } from "../../../../common/planning/replicate/roles";
import { SLOT_KINDS } from "../../../../common/planning/replicate/slots";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { PlevikGroup, PlevikKeyframe, PlevikSlot } from "../fields";

/* A workbench is plain records on its nodes, which name each other by id. Any of them may have been deleted. */

export type Workbench = CanvasNode & { plevik: PlevikGroup };
export type Segment = CanvasNode & { plevikShot: PlevikShot };
export type Slot = CanvasNode & { plevikSlot: PlevikSlot };
export type Keyframe = CanvasNode & { plevikKeyframe: PlevikKeyframe };

export const isWorkbench = (node: CanvasNode | undefined): node is Workbench =>
  node?.type === "group" && Boolean(node.plevik);
export const isSegment = (node: CanvasNode | undefined): node is Segment =>
  node?.type === "video" && Boolean(node.plevikShot);
export const isSlot = (node: CanvasNode | undefined): node is Slot =>
  node?.type === "subject" && Boolean(node.plevikSlot);
export const isKeyframe = (node: CanvasNode | undefined): node is Keyframe => Boolean(node?.plevikKeyframe);

export const numberOf = (segment: CanvasNode) => segment.plevikShot?.shot ?? 1;
export const audioStrategyOf = ({ plevik }: Workbench) => plevik.audioStrategy ?? "ai-voice";
export const languageOf = ({ plevik }: Workbench) => plevik.language || "original";

export function stretchOf({ plevikShot: { start = 0, span, end } }: Segment) {
  return { start, end: end ?? start + (span || 8) };
}

/** One that has not been given a length of its own lasts as long as in the source. */
export const lengthOf = ({ plevikShot: { span, lockedSeconds }, videoSeconds = 8 }: Segment) =>
  (lockedSeconds !== false && span) || videoSeconds;

export function workbenchOf(canvas: Canvas, child: CanvasNode | undefined): Workbench | undefined {
  const group = canvas.nodeById(child?.parentId);
  return isWorkbench(group) ? group : undefined;
}

/** The variants of a film. */
export const plevikGroupsOf = (canvas: Canvas, sourceId: string) =>
  canvas.state.nodes.filter(isWorkbench).filter(({ plevik }) => plevik.sourceId === sourceId);

export const plevikShots = (canvas: Canvas, group: CanvasNode) =>
  canvas
    .groupChildren(group.id)
    .filter(isSegment)
    .sort((a, b) => numberOf(a) - numberOf(b));

export const kindOf = ({ plevikSlot }: Slot) => plevikSlot.kind ?? "role";
export const slotName = ({ plevikSlot, title }: Slot) => plevikSlot.name || title;
export const plevikSlotSrc = (slot: CanvasNode) => slot.members?.[0]?.src ?? "";

export const plevikSlots = (canvas: Canvas, group: CanvasNode) =>
  canvas
    .groupChildren(group.id)
    .filter(isSlot)
    .sort(
      (a, b) =>
        SLOT_KINDS.indexOf(kindOf(a)) - SLOT_KINDS.indexOf(kindOf(b)) ||
        (a.plevikSlot.key ?? "").localeCompare(b.plevikSlot.key ?? ""),
    );

export const plevikRoles = (canvas: Canvas, group: CanvasNode) =>
  plevikSlots(canvas, group).filter((slot) => kindOf(slot) === "role");
/** As who speaks is named in the lines. */
export const roleName = (slot: Slot) => stripRoleAppearance(slotName(slot));

/** What is said in the segments. Whoever has taken a role's place speaks there under its name. */
export function plevikLines(canvas: Canvas, group: Workbench): Map<string, string> {
  const roles = plevikRoles(canvas, group);
  const names = roles.map(roleName);
  const called = Object.fromEntries(
    roles
      .map(({ members }, at) => [members?.[0]?.name ?? "", names[at]])
      .filter(([photo]) => photo && !names.includes(photo)),
  );
  return new Map(
    plevikShots(canvas, group).map((segment) => [
      segment.id,
      withFilmNames({ line: canvas.plevikDialogueOf(segment) }, names, called).line,
    ]),
  );
}

export function plevikKeyframeOf(canvas: Canvas, segment: CanvasNode): Keyframe | undefined {
  const keyframe = canvas.nodeById(segment.plevikShot?.keyframeNodeId);
  return isKeyframe(keyframe) && keyframe.src ? keyframe : undefined;
}
export const extrasOf = (keyframe: Keyframe | undefined) =>
  keyframe?.plevikKeyframe.extras?.filter(Boolean) ?? [];

export const plevikMasterOf = (canvas: Canvas, { plevik }: Workbench) => canvas.nodeById(plevik.masterId);
export const plevikVoices = (canvas: Canvas, { plevik }: Workbench) =>
  (plevik.voiceNodeIds ?? []).flatMap((id) => canvas.nodeById(id) ?? []);
export const voiceSlotOf = (canvas: Canvas, group: Workbench, { plevikVoice }: CanvasNode) =>
  plevikSlots(canvas, group).find(({ id, title }) =>
    plevikVoice?.slotId ? id === plevikVoice.slotId : title === plevikVoice?.role,
  );
/** Somebody else has the place of the person from whom it was cut. */
export function isOldVoice(canvas: Canvas, group: Workbench, voice: CanvasNode): boolean {
  const [slot, before] = [voiceSlotOf(canvas, group, voice), voice.plevikVoice?.slotSrc];
  return slot !== undefined && before !== undefined && plevikSlotSrc(slot) !== before;
}
/** The picture of a slot's person with which a segment was made; empty for the source's own. */
export function castIn({ madeFrom }: Segment, slot: Slot): string {
  const at = madeFrom?.indexOf(`plv-slot-${slot.id}`) ?? -1;
  if (!madeFrom) return plevikSlotSrc(slot);
  return at < 0 ? "" : madeFrom[at + 1];
}

/** The first segment has been made with somebody whose voice the others do not have yet. */
export function hasNewVoice(canvas: Canvas, group: Workbench): boolean {
  const [first] = plevikShots(canvas, group);
  return plevikVoices(canvas, group).some((voice) => {
    const slot = voiceSlotOf(canvas, group, voice);
    return slot && isOldVoice(canvas, group, voice) && castIn(first, slot) === plevikSlotSrc(slot);
  });
}
export const plevikLaneOf = (canvas: Canvas, group: CanvasNode, lane: string) =>
  canvas.groupChildren(group.id).find(({ plevikLane }) => plevikLane === lane);

export interface ActiveSlot {
  id: string;
  kind: string;
  key: string;
  name: string;
  targetName: string;
  replacementName: string;
  src: string;
}

/** The replacements that act in a segment: roles, then products, then scenes. */
export function plevikActiveSlotsForShot(
  canvas: Canvas,
  group: Workbench,
  segment: CanvasNode,
): ActiveSlot[] {
  const slots = plevikSlots(canvas, group);
  const { shareMaterials } = group.plevik;
  const isOnlyScene = (slot: Slot) =>
    kindOf(slot) === "scene" && slots.filter((one) => kindOf(one) === "scene").length === 1;
  const acting = slots.filter((slot) => {
    const { frames = [], framesExplicit } = slot.plevikSlot;
    const isEverywhere = !framesExplicit && (shareMaterials || frames.length === 0 || isOnlyScene(slot));
    return plevikSlotSrc(slot) && (isEverywhere || frames.includes(numberOf(segment)));
  });
  // A product must stay among the first four references.
  const roomForRoles = acting.some((slot) => kindOf(slot) === "product") ? 2 : 3;
  return acting
    .filter((slot, at) => shareMaterials || kindOf(slot) !== "role" || at < roomForRoles)
    .map((slot) => ({
      id: slot.id,
      kind: kindOf(slot),
      key: slot.plevikSlot.key ?? "",
      src: plevikSlotSrc(slot),
      name: slotName(slot),
      targetName: slotName(slot),
      replacementName: slot.members?.[0]?.name ?? "",
    }));
}

export const plevikUnreplacedRolesForShot = (canvas: Canvas, group: Workbench, segment: CanvasNode) =>
  plevikRoles(canvas, group)
    .filter((slot) => !plevikSlotSrc(slot) && slot.plevikSlot.frames?.includes(numberOf(segment)))
    .map(slotName)
    .filter(Boolean);

/** Of what a keyframe would be drawn from now; empty when it has lost its segment. */
export function presentAssetHash(canvas: Canvas, { plevikKeyframe }: Keyframe): string {
  const segment = canvas.nodeById(plevikKeyframe.shotNodeId);
  const group = workbenchOf(canvas, segment);
  if (!group || !isSegment(segment)) return "";
  const slots = plevikActiveSlotsForShot(canvas, group, segment);
  return computeAssetHash({
    frameSrc: segment.plevikShot.frameSrc,
    extraFrameSrcs: plevikKeyframe.extraSourceSrcs,
    slots,
  });
}

export function isPlevikKeyframeStale(canvas: Canvas, keyframe: Keyframe): boolean {
  const [stored, present] = [keyframe.plevikKeyframe.assetHash, presentAssetHash(canvas, keyframe)];
  return Boolean(stored && present) && stored !== present;
}

export function hasFreshKeyframe(canvas: Canvas, segment: Segment): boolean {
  const keyframe = plevikKeyframeOf(canvas, segment);
  return keyframe !== undefined && !isPlevikKeyframeStale(canvas, keyframe);
}

export const needsKeyframes = (canvas: Canvas, group: Workbench, segment: Segment) =>
  !hasFreshKeyframe(canvas, segment) ||
  (group.plevik.density === "multi" && extrasOf(plevikKeyframeOf(canvas, segment)).length < 2);

/** What its user or an agent has written into its prompt. */
const ownWordsOf = ({ plevikShot, prompt = "" }: Segment) =>
  ownWords(plevikShot.compiled ?? prompt, prompt, plevikShot.own);

/** Of all that a film of the segment would be made from now. */
export function presentHash(segment: Segment): string | undefined {
  const [own, { currentHash }] = [ownWordsOf(segment), segment.plevikShot];
  return own.length > 0 ? shortHash([currentHash, own]) : currentHash;
}

/** Something has changed since it was submitted. */
export const isPlevikShotStale = (segment: Segment) =>
  Boolean(segment.plevikShot.submittedHash) && segment.plevikShot.submittedHash !== presentHash(segment);

/** The line card shows the beat of its segment too. */
export function setBeat(canvas: Canvas, { plevikShot }: Segment, beat: string | undefined) {
  if (!beat) return;
  plevikShot.beat = beat;
  const card = canvas.nodeById(plevikShot.dialogueNodeId)?.plevikDialogue;
  if (card) card.beat = beat;
}
