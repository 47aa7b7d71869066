import { asText, type Fields, fieldsOf, listOf, recordsOf, textsOf } from "../../../common/values";
import type { AuditedClip } from "../../agent/types";
import type { ClipOptions } from "../clips/reading";
import { type DramaImageRecord, ofCategory } from "../pictures";
import { type DialogueSnapshot, type StoryboardLine, tableOf } from "../storyboard/table";
import type { familyOf } from "./skills";

export interface AuditedClipRecord extends AuditedClip {
  clip_key: string;
  segment_index: number;
  title: string;
  promptHash: string;
}

const MOST_SNAPSHOTS = 8;

/** Films that were stored before keep their references apart. */
interface OlderPicture extends DramaImageRecord {
  sceneRefIds?: string[];
  productRefIds?: string[];
}

/** What an older film has replaced was not noted, but is no longer in it. `deleted`: what nothing has replaced. */
function picturesOf(
  images: OlderPicture[],
  photos: ReadonlySet<string>,
  deleted: DramaImageRecord[],
): DramaImageRecord[] {
  const isThere = (id: string) =>
    photos.has(id) || [...images, ...deleted].some(({ node_id }) => node_id === id);
  const hasProduct = photos.size + ofCategory(images, "base_product").length > 0;
  return images.map(({ sceneRefIds = [], productRefIds = [], ...image }) => {
    if (image.category !== "keyframe" || image.behind) return image;
    const refIds = image.refIds ?? [...sceneRefIds, ...(image.charRefIds ?? []), ...productRefIds];
    const gone = refIds.filter((id) => !isThere(id) && (hasProduct || !productRefIds.includes(id)));
    return { ...image, refIds, behind: Object.fromEntries(gone.map((id) => [id, id])) };
  });
}

/** What a staged run remembers, from what its checkpoint holds. What is missing or malformed there is empty. */
export function restoreState(saved: Fields = {}) {
  const flag = (name: string) => saved[name] === true;
  const texts = (name: string) => new Set(textsOf(saved[name]));
  /** Those that have the text by which they are found. */
  const records = <Item>(name: string, key: string) =>
    recordsOf(saved[name]).filter((record) => typeof record[key] === "string") as Item[];
  const table = fieldsOf(saved.storyboardTableSnapshot);
  const snapshot = { node_id: asText(table.node_id), title: asText(table.title), ...tableOf(table) };
  return {
    readStages: texts("readStages"),
    /** The stages that the user has confirmed. */
    stageQuestions: new Set(listOf(saved.stageQuestions).map(Number)),
    /** At a pause nobody asks what came before it: a storyboard that its user has brought had no outline to choose. */
    finishedStage: Number(saved.finishedStage) || 0,
    rijuDurationConfirmed: flag("rijuDurationConfirmed"),
    wroteStoryboard: flag("wroteStoryboard"),
    auditedDialogue: flag("auditedDialogue"),
    /** An audit passed that had no rows to remember. */
    auditedDialogueAny: flag("auditedDialogueAny"),
    auditedDialogueSnapshots: records<DialogueSnapshot>("auditedDialogueSnapshots", "hash").filter(
      ({ norms }) => Array.isArray(norms),
    ),
    auditedVideoAny: flag("auditedVideoAny"),
    auditedVideoHashes: texts("auditedVideoHashes"),
    auditedVideoClips: new Map(
      records<AuditedClipRecord>("auditedVideoClips", "prompt").map((clip) => [clip.clip_key, clip]),
    ),
    storyboardDialogues: records<StoryboardLine>("storyboardDialogues", "norm"),
    storyboardTableSnapshot: snapshot.rows.length > 0 ? snapshot : null,
    /** The shots of all clips by which these have their numbers, also of those that the storyboard has lost. */
    numberedRows: saved.numberedRows ? tableOf({ rows: saved.numberedRows }).rows : snapshot.rows,
    allowStageJump: flag("allowStageJump"),
    /** How long the user may want the film to be: all the times that they have named, the newest last. */
    filmSeconds: listOf(saved.filmSeconds).map(Number),
    /** "direct": one take of up to 30 s; "split": a segment a clip. */
    generationMode: asText(saved.generationMode),
    oneShotMode: flag("oneShotMode"),
    autoStagePipeline: flag("autoStagePipeline"),
    videoModelId: asText(saved.videoModelId),
    /** The film has pictures that are not upright. */
    customRatio: flag("customRatio"),
    /** Storyboards that lie on the canvas are those of other films. */
    isNewFilm: flag("isNewFilm"),
    /** `shots`: of the film whose story is told again. Only a draft needs them. `offered`: what could be chosen, in short. */
    stageChoices: records<{ stage: number; summary: string; shots?: string; offered?: string }>(
      "stageChoices",
      "summary",
    ),
    /** What the user had said of the film before the message that began it. */
    saidBefore: textsOf(saved.saidBefore),
    /** What the user has changed since, in their own words. */
    laterWishes: textsOf(saved.laterWishes),
    canvasArtifacts: records<{ node_id: string; kind: "table" | "node"; title: string }>(
      "canvasArtifacts",
      "node_id",
    ),
    /** The user's own photos of the product. */
    attachmentImageIds: texts("attachmentImageIds"),
    audioNodeIds: texts("audioNodeIds"),
    generatedImages: picturesOf(
      records<OlderPicture>("generatedImages", "title"),
      texts("attachmentImageIds"),
      records<DramaImageRecord>("deletedPictures", "title"),
    ),
    /** Its user has deleted a picture of the product, or it could not be drawn. */
    lostProduct: flag("lostProduct"),
    /** Those that others have replaced, by the ids of what now stands in their place. */
    replacedImages: records<{ old: DramaImageRecord; by: string }>("replacedImages", "by"),
    /** The numbers of clips that a message has changed by themselves: their storyboard does not know of it. */
    changedClips: new Set(listOf(saved.changedClips).map(Number)),
    refRecHadTableDialogue: flag("refRecHadTableDialogue"),
    /** Films of the canvas, with their seconds. */
    refRecVideoNodes: new Map(
      listOf(saved.refRecVideoNodes)
        .map(listOf)
        .map(([id, seconds]) => [asText(id), Number(seconds) || 0]),
    ),
  };
}

export type GuardState = ReturnType<typeof restoreState>;

/** All that the rules of a guard work on. */
export interface Guard extends ReturnType<typeof familyOf> {
  state: GuardState;
  /** A reference video is re-created: there are no stages, only rules on content. */
  isRefRec: boolean;
  strictSequence: boolean;
  skillsAvailable: boolean;
  explicitAudioRequested: boolean;
  beautyLeadHint: boolean;
  /** All that the user has said of the film. */
  readonly said: string;
  /** Titles and frames of pictures that were refused once, and would be again: what has come too early is of the film. */
  refusedPictures: Set<string>;
  /** Its clips are there, and the user wants something else. */
  isFilmed: boolean;
  /** Whether a tool leaves a finished film. */
  editsFilms(tool: string): boolean;
  /** The names in the library of story archetypes. */
  storyPrototypes(): ReadonlySet<string>;
}

export function serializeGuard({ state, active, activeSkillId, isRefRec }: Guard): Fields | null {
  const { refRecHadTableDialogue, refRecVideoNodes, storyboardTableSnapshot: table, ...staged } = state;
  const audioNodeIds = [...state.audioNodeIds];
  if (isRefRec)
    return { audioNodeIds, refRecHadTableDialogue, refRecVideoNodes: [...refRecVideoNodes].slice(-32) };
  if (!active) return null;
  return {
    activeSkillId,
    ...staged,
    audioNodeIds,
    readStages: [...state.readStages],
    stageQuestions: [...state.stageQuestions],
    auditedVideoHashes: [...state.auditedVideoHashes].slice(-24),
    auditedVideoClips: [...state.auditedVideoClips.values()].slice(-24),
    storyboardTableSnapshot: table && {
      ...table,
      columns: table.columns.slice(0, 12),
      rows: table.rows.slice(0, 60),
    },
    numberedRows: state.numberedRows.slice(0, 120),
    stageChoices: state.stageChoices.slice(-6),
    laterWishes: state.laterWishes.slice(-6),
    canvasArtifacts: state.canvasArtifacts.slice(-10),
    attachmentImageIds: [...state.attachmentImageIds],
    changedClips: [...state.changedClips],
    generatedImages: state.generatedImages.slice(-64),
    replacedImages: state.replacedImages.slice(-64),
  };
}

export const clipOptionsOf = ({ state, ...guard }: Guard): ClipOptions => ({
  ...guard,
  ...state,
  directMode: state.generationMode === "direct",
});

export function rememberAuditedDialogue(state: GuardState, snapshot: DialogueSnapshot) {
  const known = state.auditedDialogueSnapshots;
  if (known.some(({ hash, totalRows }) => hash === snapshot.hash && totalRows === snapshot.totalRows)) return;
  state.auditedDialogueSnapshots = [...known, snapshot].slice(-MOST_SNAPSHOTS);
}

/** Prompts were audited against a storyboard and pictures that are no longer so. */
export function voidVideoAudits(state: GuardState) {
  state.auditedVideoAny = false;
  state.auditedVideoHashes.clear();
  state.auditedVideoClips.clear();
}

export function rememberArtifact(
  { canvasArtifacts: known }: GuardState,
  made: GuardState["canvasArtifacts"][number],
) {
  if (made.node_id && known.every(({ node_id }) => node_id !== made.node_id))
    known.push({ ...made, title: made.title.slice(0, 80) });
}
