/*
 * Cuts one prompt into segments that fit a model's limit, each with its seconds, its own prompt
 * and its spoken line. A prompt that already consists of parts goes through splitParts; any other
 * is read into shots by readPrompt, given spans over the whole film, grouped, and written out by
 * segmentOf. Leading clocks are taken out on reading and written anew for each segment, so they
 * always count from the segment's own start. What was read from the prompt is handed along as one
 * Whole, which the later steps only read.
 */
import { TEXT_ONLY_FIELDS } from "../../prompts/prompt-format";
import { promptPartsOf } from "../../prompts/prompt-parts";
import { promptMarkers } from "../../prompts/prompt-tokens";
import { extractStructuredSections, SHOT_MARK } from "../../prompts/structured-prompt";
import { parseSubjectDefinitionsMap, type SubjectMap } from "../../prompts/subject-map";
import { PRODUCT_LINE, SCENE, withoutProfessions } from "../../prompts/subject-words";
import { formatShotClock } from "../../seconds";
import { hundredths, sum } from "../../values";
import type { DirectorShot } from "./director-plan";
import { buildSegmentSummary, cleanSegmentMusic, cleanSegmentSoundscape } from "./segment-texts";
import { groupShots } from "./shot-grouping";
import {
  citedSlots,
  citedSubjects,
  extractDialogueFromShotBody,
  isMacroFocusText,
  isWideRoomText,
  linesOf,
  parseShotClockSec,
} from "./shot-reading";
import { estimateShotTimingBounds, filmSpans, segmentSpans } from "./shot-timing";

/* Splits a prompt that is laid out shot by shot. Each segment gets a prompt of its own, with clocks that start at zero. */

export type SplitBeat = Pick<DirectorShot, "seconds" | "prompt" | "line">;

const CLEAN_ENDING =
  /(?:画面干净[，,]?\s*仅有真实场景物体与人物|The\s+entire\s+frame\s+stays\s+optically\s+clean)[^\n。.]*[。.]?$/i;
const CLOCK_LEAD = /^At\s+((?:\d{1,2}:)?\d{1,2}:\d{2}(?:\.\d+)?)\s*[,，:：]?\s*/i;
/** "8-16秒，", "【第8-16秒】"; 2-3秒后 is no time. */
const STRETCH_LEAD =
  /^[（(【[]?第?\s*([\d.]+)\s*(?:秒|s)?\s*[-–—~～至到]\s*第?([\d.]+)\s*(?:秒|s)(?!\p{L})\s*[）)】\]]?[\s,，:：、。]*/iu;
/** Shots by their numbers in the whole film, as a rule in brackets. */
const SHOTS = String.raw`\[Shot\s*\d+\](?:\s*[至\-–~到、,，]?\s*\[Shot\s*\d+\])*`;
/**
 * Takes "（出现在 [Shot 1] 至 [Shot 4]）" as one match, brackets included. It has to be replaced before
 * the bare SHOTS pattern, which would leave the brackets and the words in them behind.
 */
const BRACKETED_SHOTS = new RegExp(String.raw`[（(]\s*(?:仅?\s*出现[在于]\s*)?${SHOTS}\s*[）)]`, "gi");

/** By custom the fourth subject, unless it is somebody or some place. */
function productsOf({ productSubjects, charSubjects, sceneSubjects }: SubjectMap): number[] {
  if (productSubjects.size > 0) return [...productSubjects];
  return charSubjects.has(4) || sceneSubjects.has(4) ? [] : [4];
}

/**
 * When each shot begins, or also ends, and its text without that. A stretch is one of the film's where the next goes on from
 * it; where the first shot has 2-3秒, they tell how long each lasts.
 */
function timed(bodies: string[]): { body: string; start?: number; end?: number }[] {
  const stretches = bodies.map((written) => {
    // A shot without a stretch gets an undefined from and to. Comparisons with the NaN that
    // results are false, so such a shot never goes on from a neighbour, and the first and last
    // shot need no check of their own.
    const [lead = "", ...times] = STRETCH_LEAD.exec(written) ?? [];
    const [from, to] = times.map(Number);
    return { lead, from, to };
  });
  // A first stretch from 0 or 1 is film time; above 1, all stretches are taken for lengths, even
  // if they happen to join.
  const areLengths = stretches[0]?.from > 1;
  function goesOn(at: number) {
    const gap = stretches[at]?.from - stretches[at - 1]?.to;
    // After 1-8, a start at 9 leaves a gap of 1 and passes; after 16-26, a start at 29 leaves 3
    // and does not, and neither does a start before the previous end.
    return !areLengths && gap >= 0 && gap <= 1;
  }
  return bodies.map((written, at) => {
    const clock = CLOCK_LEAD.exec(written);
    if (clock) return { body: written.slice(clock[0].length), start: parseShotClockSec(clock[1]) };
    const { lead, from, to } = stretches[at];
    // One joined side is enough, since the first shot has nothing before it and the last nothing
    // after. Unjoined text keeps its written times, and only the first shot may then assume a
    // start at 0.
    if (!goesOn(at) && !goesOn(at + 1)) return { body: written, start: at === 0 ? 0 : undefined };
    const start = goesOn(at) ? stretches[at - 1].to : from;
    return { body: written.slice(lead.length), start, end: to };
  });
}

function readShot({ body, ...times }: ReturnType<typeof timed>[number], map: SubjectMap) {
  const [subjects, slots] = [citedSubjects(body), citedSlots(body)];
  const cites = (subject: number) =>
    subjects.includes(subject) || slots.includes(map.bySubject.get(subject) ?? subject);
  const isWide = isWideRoomText(body);
  return {
    ...estimateShotTimingBounds(body),
    ...times,
    body,
    cited: [...subjects, ...slots],
    keyframes: [...map.keyframeSubjects].filter(cites),
    showsProduct: productsOf(map).some(cites),
    isMacro: isMacroFocusText(body) && !isWide,
    isWide,
  };
}
type Shot = ReturnType<typeof readShot> & { span: number };

function readPrompt(prompt: string) {
  const { hasHeaders, sections } = extractStructuredSections(prompt);
  const { integrated_multimodal_description: withoutReferences } = extractStructuredSections(
    prompt,
    TEXT_ONLY_FIELDS,
  ).sections;
  const told = sections.detailed_description || withoutReferences || prompt.replaceAll("\r", "");
  const [prefix, ...bodies] = told.split(SHOT_MARK).map((part) => part.trim());
  const suffix = CLEAN_ENDING.exec(bodies.at(-1) ?? "")?.[0] ?? "";
  // The condition is needed: with an empty suffix, slice(0, -0) would wipe out the last shot.
  if (suffix) bodies.push((bodies.pop() ?? "").slice(0, -suffix.length).trim());
  const map = parseSubjectDefinitionsMap(sections.subject_definitions);
  // Times are read before empty shots are dropped, as a stretch is judged by its neighbours. A
  // mark with nothing but a clock behind it falls away here.
  const shots = timed(bodies)
    .map((shot) => readShot(shot, map))
    .filter(({ body }) => body);
  return {
    sections,
    prefix,
    suffix,
    map,
    shots,
    layout: told === withoutReferences ? "text only" : hasHeaders ? "with references" : "plain",
  };
}
type Whole = ReturnType<typeof readPrompt>;

function subjectsOf(shots: Shot[], body: string, isPureMacro: boolean, { map, sections }: Whole): number[] {
  const named = [...map.actorBySubject]
    .filter(([, alias]) => body.includes(alias))
    .map(([subject]) => subject);
  const own = [...shots.flatMap(({ cited }) => cited), ...named];
  // A pure close-up gets only what it cites or names, without scenes. Other segments also get the
  // subject of each definition line that reads as a place, cited or not.
  if (isPureMacro) return [...new Set(own)].filter((subject) => !map.sceneSubjects.has(subject));
  const places = linesOf(sections.subject_definitions).filter((line) =>
    /场景锚点|空镜|环境|场景背景/.test(line),
  );
  return [...new Set([...own, ...places.flatMap((line) => citedSubjects(line).slice(0, 1))])];
}

/** `isEarly`: the product comes later. */
function segmentOf(shots: Shot[], seconds: number, index: number, isEarly: boolean, whole: Whole) {
  const { layout, sections, map, prefix, suffix } = whole;
  const spans = segmentSpans(shots, seconds);
  // The first shot has no clock; each later one starts at the sum of the spans before it, so spans
  // of 5 and 6 put the second shot at 5 seconds.
  const body = shots
    .map(
      (shot, at) =>
        `[Shot ${at + 1}] ${at > 0 ? `At ${formatShotClock(sum(spans.slice(0, at)))}, ` : ""}${shot.body}`,
    )
    .join(" ");
  const isPureMacro = shots.every(({ isMacro }) => isMacro) && !isWideRoomText(body);
  const subjects = subjectsOf(shots, body, isPureMacro, whole);
  const showsProduct = productsOf(map).some((subject) => subjects.includes(subject));
  const content = { body, isPureMacro, showsProduct, hidesProduct: isEarly && !showsProduct };
  const detail = [prefix, body, suffix].filter(Boolean).join(" ");
  if (layout === "plain") return { ...content, prompt: detail };

  const tokens = promptMarkers(body).map(({ refId }) => refId);
  const defined = linesOf(sections.subject_definitions);
  // With up to nine definitions, people stay in a segment that is no pure close-up even when it
  // does not cite them; from ten on this is left off.
  const isSmallCast = defined.length <= 9;
  // People go on in the hotel lobby in which they are, also where a shot does not name it.
  const toldInEnglish = defined.filter((line) => !SCENE.test(line)).map((line) => citedSubjects(line)[0]);
  const stays = (subject: number) =>
    map.charSubjects.has(subject) || (map.sceneSubjects.has(subject) && toldInEnglish.includes(subject));
  // The order decides: scenes leave a pure close-up before any later rule can keep them. A line
  // without a subject stays, and one whose subject is not cited still stays if it shares a picture
  // marker with the shots.
  function belongs(line: string): boolean {
    const [subject] = citedSubjects(line);
    if (isPureMacro && map.sceneSubjects.has(subject)) return false;
    if (!isPureMacro && isSmallCast && stays(subject)) return true;
    return (
      subject === undefined ||
      subjects.includes(subject) ||
      promptMarkers(line).some(({ refId }) => tokens.includes(refId))
    );
  }
  const definitions = defined.filter(belongs);
  const described = [
    ["subject_definitions:\n", definitions.join("\n")],
    ["summary: ", buildSegmentSummary(definitions, subjects, map, content)],
    [
      "retention_analysis:\n",
      linesOf(sections.retention_analysis)
        .filter(belongs)
        .join("\n")
        .replace(BRACKETED_SHOTS, "（本段内）")
        .replace(new RegExp(SHOTS, "gi"), "本段内"),
    ],
    ["detailed_description: ", detail],
  ];
  const fields = [
    ...(layout === "text only" ? [["integrated_multimodal_description: ", detail]] : described),
    ["overall_soundscape: ", cleanSegmentSoundscape(sections.overall_soundscape ?? "", content)],
    ["non_diegetic_music: ", cleanSegmentMusic(sections.non_diegetic_music ?? "", content, index)],
  ].filter(([, text]) => text);
  const written = (kept: string[][]) => kept.map((field) => field.join("")).join("\n\n");
  // Measured with all fields in. Only the retention part is given up, so the prompt may still be
  // longer than 3200 characters afterwards.
  const isLong = written(fields).length > 3200;
  return {
    ...content,
    prompt: written(fields.filter(([name]) => !(isLong && name.startsWith("retention")))),
  };
}

const CUT = /(?<=\[Shot \d+\] At )[\d:.]+(?=, )/g;

/** But for their cuts, which lie a breath elsewhere when another segment is written anew: all shots share the film's length. */
export function isWrittenAlike(one: string, other: string): boolean {
  const [cuts, others] = [one, other].map((prompt) => (prompt.match(CUT) ?? []).map(parseShotClockSec));
  // The texts are compared first with their cuts masked; equal ones have as many cuts, so
  // others[index] exists. Cuts at 5.0 and 5.2 pass, cuts at 5.0 and 5.3 do not.
  return (
    one.replace(CUT, "·") === other.replace(CUT, "·") &&
    cuts.every((at, index) => hundredths(Math.abs(at - others[index])) <= 0.2)
  );
}

/** Of a film that was read back in parts, each is a prompt of its own already. */
function splitParts(prompt: string, modelMax: number): SplitBeat[] | null {
  const parts = promptPartsOf(prompt);
  if (parts.length < 2) return null;
  return parts.flatMap(({ seconds, text }) => {
    const whole = { seconds, prompt: text, line: extractDialogueFromShotBody(text) };
    const shorter =
      seconds > modelMax && splitStructuredPromptLocally({ prompt: text, target: seconds, modelMax });
    // A part over the limit that cannot be split, as it has a single shot, stays whole and keeps
    // its seconds, beyond modelMax.
    return shorter || [whole];
  });
}

/** Null when the prompt has fewer than two shots. */
export function splitStructuredPromptLocally(asked: {
  prompt: string;
  target: number;
  modelMax: number;
}): SplitBeat[] | null {
  const parts = splitParts(asked.prompt, asked.modelMax);
  if (parts) return parts;
  const whole = readPrompt(asked.prompt);
  if (whole.shots.length < 2) return null;
  // Zero and NaN become 30, while 2 is raised to 4; the cap below falls back to 15 in the same
  // way.
  const total = Math.max(4, Math.round(asked.target) || 30);
  const cap = Math.max(4, Math.round(asked.modelMax) || 15);
  const spans = filmSpans(whole.shots, total, cap);
  const groups = groupShots(
    whole.shots.map((shot, at) => ({ ...shot, span: spans[at] })),
    total,
    cap,
  );

  // A subject's number alone does not make it a product: a shop has goods also before the family's dog comes.
  const isKnown = linesOf(whole.sections.subject_definitions).some(
    (line) =>
      PRODUCT_LINE.test(withoutProfessions(line)) && whole.map.productSubjects.has(citedSubjects(line)[0]),
  );
  // Gives -1 when no segment shows a product, and then no index counts as early.
  const shownFrom = groups.findIndex(({ shots }) => shots.some(({ showsProduct }) => showsProduct));
  return groups.map(({ shots, seconds }, index) => {
    const isEarly = isKnown && index < shownFrom;
    const { prompt, body } = segmentOf(shots, seconds, index, isEarly, whole);
    // The line is read from the shots alone, so quotes in the shared prefix or suffix are not
    // taken for speech.
    return { seconds, prompt, line: extractDialogueFromShotBody(body) };
  });
}
