/*
 * Gathers the rules of the neighbouring modules that take the canvas as their first argument into
 * one table, and hands them out with that argument already filled in. A caller makes the set once
 * with rulesFor(scene) and then passes only what follows, mostly a node. The bound rules keep a
 * reference to the scene and not a copy, so they see later changes to that same object. They do
 * not depend on this, so one can be taken out and passed around alone. Among themselves the rules
 * call each other directly: videoVideoReferences runs offeredVideos itself, so replacing an
 * operation on the result changes nothing inside another.
 */
import * as roles from "./audio-roles";
import { promptPlaceholder, quotaLabelForNode, quotaLabelForNodes } from "./card-texts";
import { currentModel, modelListFor } from "./catalogue-rules";
import { plevikDialogueOf, replicateDialogueOf } from "./dialogue";
import * as risks from "./direct-risks";
import { durationControl, longfilmEntry, submitForm, videoCostStrip } from "./duration-control";
import { ensureGeneration } from "./generation-record";
import { connectedNodes, connectedTextContext, nodeTextPayload } from "./inputs";
import * as film from "./longfilm-quote";
import { paramsLabel, switchToValueDirect, switchVideoModel } from "./model-switch";
import { audioLengthState, audioNarration } from "./narration";
import * as labels from "./prompt-labels";
import * as prompt from "./prompt-text";
import { matchingRatio, videoRefIssues } from "./reference-issues";
import { referenceRow, tokenChips } from "./reference-row";
import * as references from "./references";
import * as submit from "./submit-rules";
import type { Scene } from "./types";
import { generationReferenceSignature, unusedUpstream } from "./unused-inputs";
import * as video from "./video-rules";
import { minimaxVoiceStatusText, upstreamMinimaxVoiceId } from "./voices";

/** Every rule that looks around on the canvas. */
const RULES = {
  modelListFor,
  currentModel,
  ensureGeneration,
  paramsLabel,
  switchVideoModel,
  switchToValueDirect,

  connectedNodes,
  nodeTextPayload,
  connectedTextContext,
  connectedImageReferences: references.connectedImageReferences,
  connectedAudioReferences: references.connectedAudioReferences,
  videoImageReferences: references.videoImageReferences,
  videoAudioReferences: references.videoAudioReferences,
  offeredVideos: references.offeredVideos,
  videoVideoReferences: references.videoVideoReferences,
  referenceImagesFor: references.referenceImagesFor,
  referenceAudiosFor: references.referenceAudiosFor,
  moveVideoSlot: references.moveVideoSlot,
  unusedUpstream,
  generationReferenceSignature,
  referenceRow,
  tokenChips,

  promptRefSlots: prompt.promptRefSlots,
  promptTextForModel: prompt.promptTextForModel,
  generationPromptFor: prompt.generationPromptFor,
  referenceSourceOf: prompt.referenceSourceOf,
  bindPromptLabels: labels.bindPromptLabels,
  restoreReferenceTokens: labels.restoreReferenceTokens,
  normalizePromptMentions: labels.normalizePromptMentions,
  optimizeReferences: labels.optimizeReferences,
  replicateDialogueOf,
  plevikDialogueOf,

  audioNarration,
  audioLengthState,
  audioVoiceSourceId: roles.audioVoiceSourceId,
  audioEmotionReferenceId: roles.audioEmotionReferenceId,
  upstreamMinimaxVoiceId,
  minimaxVoiceStatusText,

  videoTierOptions: video.videoTierOptions,
  videoTierOf: video.videoTierOf,
  videoAvailableRatios: video.videoAvailableRatios,
  videoTierMaxSeconds: video.videoTierMaxSeconds,
  videoSecondsRange: video.videoSecondsRange,
  videoDurationOptions: video.videoDurationOptions,
  videoPlannedSeconds: video.videoPlannedSeconds,
  videoBillableSeconds: video.videoBillableSeconds,
  videoResolutionValue: video.videoResolutionValue,
  videoSizeValue: video.videoSizeValue,
  videoPixelLabel: video.videoPixelLabel,
  longfilmNodeRealMax: video.longfilmNodeRealMax,
  longfilmDurationRequest: video.longfilmDurationRequest,

  longfilmSourceOf: film.longfilmSourceOf,
  longfilmShotModel: film.longfilmShotModel,
  longfilmPlanMax: film.longfilmPlanMax,
  longfilmQuote: film.longfilmQuote,
  longfilmDurationHint: film.longfilmDurationHint,
  durationControl,
  longfilmEntry,
  videoCostStrip,
  submitForm,

  videoRefIssues,
  matchingRatio,
  analyzeDirectVideoRisks: risks.analyzeDirectVideoRisks,
  videoDirectRiskIssues: risks.videoDirectRiskIssues,
  sanitizedDirectVideo: risks.sanitizedDirectVideo,

  promptCounter: submit.promptCounter,
  canSubmitGeneration: submit.canSubmitGeneration,
  missingReferenceNotice: submit.missingReferenceNotice,
  promptPlaceholder,
  quotaLabelForNode,
  quotaLabelForNodes,
};

/**
 * Drops the first parameter and keeps the rest with their optional marks: moveVideoSlot(scene,
 * node, kind, key, delta) becomes moveVideoSlot(node, kind, key, delta) and still returns a
 * boolean. The parameter is written as never because that fits a function whatever its first
 * parameter is. So this type does not prove that a rule takes a scene first; one that began with
 * the node would pass here and be given the scene in its place.
 */
type Bound<Rule> = Rule extends (scene: never, ...rest: infer Rest) => infer Result
  ? (...rest: Rest) => Result
  : never;
/**
 * Derived from the table, so a new entry there shows up here and in rulesFor without further work.
 * Object.entries loses the link between a name and its signature; the cast at the end of rulesFor
 * restores it unchecked, which holds as long as that function binds exactly one argument and keeps
 * the names.
 */
export type GenerationRules = { [Name in keyof typeof RULES]: Bound<(typeof RULES)[Name]> };

/** The rules as operations on one canvas, so that its modules only name the node. */
export const rulesFor = (scene: Scene): GenerationRules =>
  Object.fromEntries(
    Object.entries(RULES).map(([name, rule]) => [
      name,
      (rule as (...given: unknown[]) => unknown).bind(null, scene),
    ]),
  ) as GenerationRules;
