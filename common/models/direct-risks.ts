/*
 * Finds what would show the product too early, or overload the model, in a long film made in one
 * take, and works out a new picture order and prompt. Both halves share one reading of the
 * pictures: the place among the references, counted from 1, is the slot, and the prompt's
 * definitions tie subjects to slots. The analysis gives flags with one text each, which the card's
 * issues extend with actions. The cleanup asks the same analysis which pictures to drop, sorts the
 * others and renumbers the prompt to match. The node itself is not changed; the result is
 * returned.
 */
import { stripPromptMarker } from "../prompts/prompt-tokens";
import { extractStructuredSections, isStructuredVideoPrompt } from "../prompts/structured-prompt";
import {
  classifyVideoRefMeta,
  type PictureMeaning,
  parseSubjectDefinitionsMap,
  type SubjectMap,
} from "../prompts/subject-map";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "./catalogue";
import { promptTextForModel } from "./prompt-text";
import type { VideoIssue } from "./reference-issues";
import { videoAudioReferences, videoImageReferences, videoRefKey } from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";
import { longfilmDurationRequest } from "./video-rules";

/*
 * What is likely to go wrong when a film of many shots is made as one long take: the model looks at all its pictures
 * from the first frame on, and so gives the end away.
 */

const MAX_CHARS = 1700;
/** Shorter takes are not examined. */
const LONG_TAKE = 15;

interface Picture {
  reference: ReferenceRecord;
  slot: number;
  meaning: PictureMeaning;
}

export interface DirectRisks {
  hasRisks: boolean;
  seconds: number;
  charCount: number;
  productFirst: boolean;
  lateKeyframes: Picture[];
  overlengthPrompt: boolean;
  hasAudioConflict: boolean;
  issues: VideoIssue[];
}

/**
 * The early returns hand out this one object or its arrays, so a caller must not change a result
 * in place.
 */
const NONE: DirectRisks = {
  hasRisks: false,
  seconds: 0,
  charCount: 0,
  productFirst: false,
  lateKeyframes: [],
  overlengthPrompt: false,
  hasAudioConflict: false,
  issues: [],
};

/**
 * The definitions are parsed before the pictures are classified, because the classification takes
 * the subjects as input.
 */
function picturesOf(scene: Scene, node: GenerationRecord, text: string) {
  const references = videoImageReferences(scene, node);
  const slots = new Map(references.map((reference, place) => [String(reference.id), place + 1]));
  const { sections } = extractStructuredSections(text);
  const subjects = parseSubjectDefinitionsMap(sections.subject_definitions, slots);
  const pictures = references.map((reference, place): Picture => {
    const slot = place + 1;
    return { reference, slot, meaning: classifyVideoRefMeta(reference, slot, subjects) };
  });
  return { pictures, subjects, sections };
}

const NEGATION = /无|没有|不含|未出现|暂不出现|未亮|without|absent|hidden|no\s+sign\s+of/i;

/** Whether the first shot already shows the product, so that nothing is given away. */
function opensWithProduct(text: string, products: Iterable<number>): boolean {
  // The lookahead keeps [Shot 10] from passing for [Shot 1]. Without a second shot, the first runs
  // to the end of the text.
  const start = text.search(/\[Shot\s*1(?![\p{L}\d])/iu);
  if (start < 0) return false;
  const rest = text.slice(start);
  const end = rest.search(/\[Shot\s*2(?![\p{L}\d])/iu);
  const shot = end < 0 ? rest : rest.slice(0, end);
  const numbers = new Set(products);
  // A mention counts unless one of the negations stands in the 14 characters before it: 无 <Subject
  // 3> shows no product, while a negation further back has no effect.
  return [...shot.matchAll(/<Subject\s*(\d+)>/gi)].some(
    (found) =>
      numbers.has(Number(found[1])) && !NEGATION.test(shot.slice(Math.max(0, found.index - 14), found.index)),
  );
}

export function analyzeDirectVideoRisks(scene: Scene, node: GenerationRecord): DirectRisks {
  if (node.type !== "video" || node.longform || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) return NONE;
  // A missing or unreadable length becomes 0 and is not examined. 15.4 rounds to 15 and is left
  // alone too; 15.5 becomes 16 and goes on.
  const seconds = Math.round(Number(node.videoSeconds)) || 0;
  if (seconds <= LONG_TAKE || longfilmDurationRequest(scene, node) > 0) return NONE;

  const stored = node.prompt ?? "";
  // Length is measured on the text made for the model, while the definitions come from the stored
  // prompt if it has them; that is also the text the cleanup rewrites.
  const read = promptTextForModel(scene, node) || stored;
  const charCount = read.length;
  if (!isStructuredVideoPrompt(stored) && !isStructuredVideoPrompt(read)) {
    return { ...NONE, seconds, charCount };
  }

  const { pictures, subjects, sections } = picturesOf(
    scene,
    node,
    stored.includes("subject_definitions:") ? stored : read,
  );
  const hasCharacter = pictures.some(({ meaning }) => meaning.isChar) || subjects.charSubjects.size > 0;
  // Without a character there is nobody for the product to push aside. It counts as first through
  // its picture in slot 1 or as subject 1.
  const productFirst =
    hasCharacter && (Boolean(pictures[0]?.meaning.isProd) || subjects.productSubjects.has(1));
  // When no subject is defined as a product, the slots stand in for subject numbers: a product
  // picture in slot 3 is looked for as <Subject 3>.
  const products = subjects.productSubjects.size
    ? subjects.productSubjects
    : pictures.filter(({ meaning }) => meaning.isProd).map(({ slot }) => slot);
  const lateKeyframes = opensWithProduct(sections.detailed_description || read, products)
    ? []
    : pictures.filter(({ meaning }) => meaning.isLateProductKf);
  const overlengthPrompt = charCount > MAX_CHARS;
  const hasAudioConflict = node.modelId === "video-prism" && videoAudioReferences(scene, node).length > 0;

  const sample = lateKeyframes
    .slice(0, 2)
    .map(({ meaning, slot }) => `「${meaning.title || `图${slot}`}」`)
    .join("、");
  const texts = [
    productFirst &&
      "第 1 位参考图放了产品锚点：30s 直出模型会把它强绑定为第 0 帧重心，导致前 50% 纯剧情被产品抢跑！请把角色白底放第 1 位。",
    lateKeyframes.length > 0 &&
      `挂了 ${lateKeyframes.length} 张中后段含产品关键帧（${sample}）：30s 单次直出时会偷看这些坐姿/亮品关键帧并从第 0 秒剧透抢跑！`,
    overlengthPrompt &&
      `当前提示词 ${charCount} 字（30s 直出建议 ≤ 1500 字、6–7 镜）：过长容易吞掉前 5 秒纯剧情或丢失后段对白。`,
    hasAudioConflict &&
      "video-prism 在 16–30s 直出模式下不支持携带参考音频：请移除音频节点或改走「按剧情拆段（10–15s/段）」。",
  ];
  const issues = texts.flatMap((text) => (text ? [{ text, actions: [] }] : []));
  return {
    hasRisks: issues.length > 0,
    seconds,
    charCount,
    productFirst,
    lateKeyframes,
    overlengthPrompt,
    hasAudioConflict,
    issues,
  };
}

/**
 * Reordering and dropping pictures does nothing for a long prompt or for audio, so those two alone
 * do not offer the cleanup.
 */
export const canSanitize = (risks: DirectRisks) => risks.productFirst || risks.lateKeyframes.length > 0;

/** The same for the card: the first one carries the ways out. */
export function videoDirectRiskIssues(scene: Scene, node: GenerationRecord): VideoIssue[] {
  const risks = analyzeDirectVideoRisks(scene, node);
  const [first, ...rest] = risks.issues;
  if (!first) return [];
  const actions = [{ action: "split-longfilm", label: "按剧情拆段生成（最稳）" }];
  if (canSanitize(risks)) actions.push({ action: "sanitize-direct-30s", label: "剥离后段帧并重排槽位" });
  return [{ ...first, actions }, ...rest];
}

/* ── Cleaning up ── */

export interface SanitizedVideo {
  dropped: ReferenceRecord[];
  kept: number;
  /** The slot order and the prompt that the node gets. */
  videoRefOrder: string[];
  prompt: string;
}

/**
 * The first flag that is true gives the rank, so a picture with several meanings takes the lowest:
 * 0 for a character, 1 for a scene, 2 for a product, 3 for an opening frame. The closing true
 * gives the others 4; without it indexOf would return -1 and put them in front.
 */
const rankOf = ({ isChar, isScene, isProd, isOpeningPurePlotKf }: PictureMeaning) =>
  [isChar, isScene, isProd, isOpeningPurePlotKf, true].indexOf(true);

/** Without the late keyframes and with the characters first; nothing when the node has no pictures. */
export function sanitizedDirectVideo(scene: Scene, node: GenerationRecord): SanitizedVideo | null {
  const prompt = node.prompt ?? "";
  const { pictures, subjects } = picturesOf(scene, node, prompt);
  if (node.type !== "video" || pictures.length === 0) return null;
  // Slots can be compared across the two calls because both number the same references. When the
  // analysis returns early nothing is dropped, but the pictures are still reordered.
  const late = new Set(analyzeDirectVideoRisks(scene, node).lateKeyframes.map(({ slot }) => slot));
  const dropped = pictures.filter(({ slot }) => late.has(slot)).map(({ reference }) => reference);
  const kept = pictures
    .filter(({ slot }) => !late.has(slot))
    .sort((a, b) => rankOf(a.meaning) - rankOf(b.meaning));
  // Old slot to new slot: with a product in 1, a character in 2 and a late keyframe in 3, this
  // holds 2→1 and 1→2, and 3 is absent.
  const slots = new Map(kept.map(({ slot }, place) => [slot, place + 1]));
  const renumbered = prompt.includes("subject_definitions:")
    ? renumber(prompt, slots, late, subjects)
    : prompt;
  return {
    dropped,
    kept: kept.length,
    videoRefOrder: kept.map(({ reference }) => videoRefKey(reference)),
    prompt: dropped.reduce((text, { id }) => stripPromptMarker(text, String(id)), renumbered),
  };
}

const NEXT_HEADER =
  /\n(?=[^\S\n]*(?:summary|retention_analysis|overall_soundscape|detailed_description|non_diegetic_music)\s*:)/i;

/** Subjects and picture numbers follow their pictures, each once: a swap of 1 and 2 must not end as 1 and 1. */
function renumber(
  prompt: string,
  slots: ReadonlyMap<number, number>,
  dropped: ReadonlySet<number>,
  subjects: SubjectMap,
): string {
  // Null marks a subject whose picture is dropped. A subject without an entry is not defined in
  // the prompt and keeps its number, as does one whose slot has no picture.
  const numbers = new Map<number, number | null>();
  for (const [subject, slot] of subjects.bySubject) {
    if (dropped.has(slot)) numbers.set(subject, null);
    else numbers.set(subject, slots.get(slot) ?? subject);
  }
  const follow = (text: string) =>
    text.replace(/@图(\d+)|<Subject\s*(\d+)>/gi, (found, slot, subject) => {
      const now = slot ? slots.get(Number(slot)) : numbers.get(Number(subject));
      if (now === null) return "画面";
      if (!now) return found;
      return slot ? `@图${now}` : `<Subject ${now}>`;
    });

  const start = prompt.indexOf("subject_definitions:") + "subject_definitions:".length;
  const length = prompt.slice(start).search(NEXT_HEADER);
  const end = length < 0 ? prompt.length : start + length;
  // Definitions are put in the order of their new numbers. Lines that name no subject go last, in
  // their old order; the sort tests for equality first because Infinity minus Infinity is NaN.
  const lines = prompt
    .slice(start, end)
    .split("\n")
    .filter((line) => line.trim())
    .flatMap((line) => {
      // The first subject on a line is the one it defines; later ones are only mentions and do not
      // affect its place.
      const own = /<Subject\s*(\d+)>/i.exec(line);
      if (!own) return [{ line, order: Number.POSITIVE_INFINITY }];
      const now = numbers.get(Number(own[1]));
      if (now === null) return [];
      return [{ line: follow(line), order: now ?? Number(own[1]) }];
    })
    .sort((a, b) => (a.order === b.order ? 0 : a.order - b.order));
  // Each line brings its own line break in front, and the text after the section starts with one,
  // so none is added at the end.
  const definitions = lines.map(({ line }) => `\n${line}`).join("");
  return follow(prompt.slice(0, start)) + definitions + follow(prompt.slice(end));
}
