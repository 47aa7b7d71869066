import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import { videoAudioLimit, videoRefLimit, videoVideoLimit } from "../../../../common/models/references";
import { promptHardLimitOf } from "../../../../common/models/submit-rules";
import { compileH3Prompt } from "../../../../common/planning/replicate/clip-prompt";
import type { ClipMaterials } from "../../../../common/planning/replicate/clip-subjects";
import { computeCompileHash, shortHash } from "../../../../common/planning/replicate/hashes";
import { withNewBindings, withRetoldLines } from "../../../../common/planning/replicate/optimization";
import { workshopClipSeconds } from "../../../../common/planning/replicate/timing";
import { isRunning } from "../../../../common/records/node-status";
import type { Canvas } from "../../core/canvas";
import type { Reference } from "../../core/types";
import { edit } from "../laying";
import {
  type ActiveSlot,
  audioStrategyOf,
  extrasOf,
  isOldVoice,
  languageOf,
  lengthOf,
  numberOf,
  plevikActiveSlotsForShot,
  plevikKeyframeOf,
  plevikLines,
  plevikRoles,
  plevikShots,
  plevikUnreplacedRolesForShot,
  plevikVoices,
  type Segment,
  slotName,
  voiceSlotOf,
  type Workbench,
} from "./records";

/* A segment's references and prompt are derived from its workbench, never typed. */

/** The frame first, then the replacements, then the action frames, as far as the model takes them. */
function picturesOf(canvas: Canvas, segment: Segment, slots: ActiveSlot[]) {
  const shot = numberOf(segment);
  const keyframe = plevikKeyframeOf(canvas, segment);
  const first = keyframe
    ? { src: keyframe.src, name: keyframe.title || `段 ${shot} 合成帧` }
    : { src: segment.plevikShot.frameSrc, name: `段 ${shot} 原片参考帧` };
  const extras = extrasOf(keyframe).map((src, at) => ({ src, name: `段 ${shot} 动作帧 ${at + 2}` }));
  const limit = videoRefLimit(segment);

  const images: Reference[] = [];
  const materials: Required<Pick<ClipMaterials, "anchors" | "keyframes">> = { anchors: [], keyframes: [] };
  /** Answers its number; 0 when it is left out. */
  const list = (id: string, name: string, src: string | undefined) =>
    src && images.length < limit && images.every((image) => image.src !== src)
      ? images.push({ id, name, src, kind: "image" })
      : 0;
  function listFrame({ src, name }: typeof first) {
    const index = list(`plv-kf-${segment.id}-${images.length + 1}`, name, src);
    if (index) materials.keyframes.push({ label: name, index });
  }
  listFrame(first);
  for (const { id, kind, name, targetName, replacementName, src } of slots) {
    const index = list(`plv-slot-${id}`, replacementName || name, src);
    if (index)
      materials.anchors.push({
        kind,
        name: kind === "role" ? name : replacementName || name,
        targetName,
        replacementName,
        index,
      });
  }
  extras.forEach(listFrame);

  const needed = new Set([first, ...slots].map(({ src }) => src).filter(Boolean)).size;
  return {
    images,
    materials: { ...materials, hasSynthesizedKeyframe: Boolean(keyframe) },
    keyframeSrcs: [first, ...extras].flatMap(({ src }) => src || []),
    issue:
      needed > limit ? `本段需要 ${needed} 张参考图，当前模型支持 ${limit} 张。请减少素材或调整模型。` : "",
  };
}

/** Each with the name of the person from whom it was cut. */
function voicesOf(canvas: Canvas, group: Workbench, segment: Segment) {
  if (audioStrategyOf(group) !== "ai-voice") return [];
  return plevikVoices(canvas, group)
    .flatMap((voice, at) => {
      const { id, title, src, durationSec = 0 } = voice;
      if (!src || isOldVoice(canvas, group, voice)) return [];
      const slot = voiceSlotOf(canvas, group, voice);
      const name = title || `角色音色 ${at + 1}`;
      const reference: Reference = { id, name, src, kind: "audio", durationSec };
      return [{ reference, speaker: slot ? slotName(slot) : (voice.plevikVoice?.role ?? "") }];
    })
    .slice(0, videoAudioLimit(segment) || 3);
}

/** Brings a segment up to date, and answers its draft; that is its prompt unless a person or a model has written one. */
export function syncPlevikShotDraft(canvas: Canvas, group: Workbench, given: Segment): string {
  // One that waits for its turn must be sent as it was reviewed.
  const isSent = isRunning(given);
  const segment = isSent ? { ...given, plevikShot: { ...given.plevikShot } } : given;
  const { plevik } = group;
  const mark = segment.plevikShot;

  // What the submission would set right must be right before the review, or the optimisation would be void.
  segment.videoTier = canvas.videoTierOf(segment);
  segment.videoSeconds = workshopClipSeconds(
    segment.videoSeconds || mark.span,
    videoCapsOf(segment.modelId)?.duration,
  );
  canvas.ensureGeneration(segment);
  const { modelId, videoSeconds: seconds, videoRatio: ratio, videoTier } = segment;

  const slots = plevikActiveSlotsForShot(canvas, group, segment);
  const { images, materials, keyframeSrcs, issue } = picturesOf(canvas, segment, slots);
  const actionClipUrl =
    (plevik.route === "motion" && videoVideoLimit(segment) > 0 && mark.actionClipUrl) || "";
  const clip: Reference = {
    id: `plv-act-${segment.id}`,
    name: `动作参考 · 段 ${numberOf(segment)}`,
    src: actionClipUrl,
    kind: "video",
    durationSec: mark.span || seconds,
  };
  const samples = voicesOf(canvas, group, segment);
  const voices = samples.map(({ reference }) => reference);
  segment.references = [...images, ...(actionClipUrl ? [clip] : []), ...voices];

  const { direction, route, voiceDescription = "" } = plevik;
  const [dialogue, language] = [canvas.plevikDialogueOf(segment), languageOf(group)];
  const lines = plevikLines(canvas, group);
  const draftWith = (heard: Reference[], anchors = materials.anchors) =>
    compileH3Prompt({
      ...materials,
      anchors,
      seconds,
      span: lengthOf(segment),
      ratio,
      dialogue: lines.get(given.id) ?? dialogue,
      people: [...plevikRoles(canvas, group).map(slotName), ...(plevik.speakers ?? [])],
      lines: [...lines.values()],
      language,
      voiceDescription,
      direction,
      shotVisual: mark.visual,
      beat: mark.beat,
      hasActionRef: Boolean(actionClipUrl),
      unreplacedRoles: plevikUnreplacedRolesForShot(canvas, group, segment),
      voiceRoles: heard.map(({ name }) => name),
      voiceSpeakers: samples.map(({ speaker }) => speaker),
      hasOneVoice: plevikVoices(canvas, group).length === 1,
    });
  const draft = draftWith(voices);
  // The first is where they come from: it is not outdated because they are there now.
  const known = plevikShots(canvas, group)[0]?.id === given.id ? [] : voices;
  const inputs = computeCompileHash({
    keyframeSrcs,
    dialogue,
    actionClipUrl,
    route,
    direction,
    audioStrategy: audioStrategyOf(group),
    slotSrcs: slots.map(({ kind, src }) => `${kind}:${src}`),
    voiceSrcs: known.map(({ src }) => src),
  });
  const slotSrcs = slots.map(({ src }) => src);
  // Films from before the old place's name was replaced are not outdated by that.
  const unnamedPlaces = materials.anchors.map((anchor) =>
    anchor.kind === "scene" ? { ...anchor, targetName: "" } : anchor,
  );
  mark.currentHash = shortHash([
    inputs,
    draftWith(known, unnamedPlaces),
    modelId,
    seconds,
    ratio,
    language,
    voiceDescription,
    videoTier,
    slotSrcs,
  ]);
  const most = promptHardLimitOf(segment);
  const tooLong = `本段提示词草稿有 ${draft.length} 字，当前模型支持 ${most} 字。请减少素材、缩短台词或调整模型。`;
  mark.referenceIssue = issue || (draft.length > most ? tooLong : "");
  mark.dialogue = dialogue;
  const heard = voices.map((_, at) => ({ label: `音${at + 1}` }));
  if (!mark.optimizedFor && (segment.prompt || "") === (mark.compiled ?? ""))
    [segment.prompt, mark.compiled, mark.compiledLine] = [draft, draft, dialogue];
  // A kept prompt of the first was written before there were voices.
  else if (known.length < voices.length) {
    const bound = (text = "") => withNewBindings(text, { draft, references: heard, maxChars: most });
    segment.prompt = bound(segment.prompt);
    mark.compiled &&= bound(mark.compiled);
  }
  return draft;
}

/** Answers whether any segment has changed by it. */
export const syncPlevikGroupDrafts = (canvas: Canvas, group: Workbench) =>
  plevikShots(canvas, group).filter((segment) => {
    const before = segment.plevikShot.currentHash;
    syncPlevikShotDraft(canvas, group, segment);
    return segment.plevikShot.currentHash !== before;
  }).length > 0;

/** The next prompt says what stands on the cards: a line that was changed in a prompt alone goes there. */
export function takeRetoldLines(canvas: Canvas, group: Workbench, segments: Segment[]) {
  const retold = segments.flatMap((segment) => {
    const { dialogueNodeId, compiled = "" } = segment.plevikShot;
    const told = (text = "") => withRetoldLines(text, compiled, segment.prompt ?? "");
    const card = canvas.nodeById(dialogueNodeId);
    return card && told(card.text) !== (card.text ?? "") ? { segment, card, told } : [];
  });
  if (retold.length === 0) return;
  editWorkbench(canvas, group, () => {
    for (const { segment, card, told } of retold) {
      const { plevikShot: mark } = segment;
      card.text = told(card.text);
      [mark.compiled, mark.compiledLine] = [told(mark.compiled), canvas.plevikDialogueOf(segment)];
    }
  });
}

/** A change that the user makes to a workbench. */
export function editWorkbench(canvas: Canvas, { id }: Workbench, change: (group: Workbench) => void) {
  const group = canvas.nodeById(id) as Workbench | undefined;
  if (!group) return;
  edit(canvas, () => {
    change(group);
    syncPlevikGroupDrafts(canvas, group);
  });
}
