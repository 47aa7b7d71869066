import type { DramaGenre } from "../../../common/drama-genres";
import { normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseTimeTokenToSec } from "../../../common/planning/storyboard-times";
import { REFERENCE_FIELDS } from "../../../common/prompts/prompt-format";
import { trimmedText } from "../../../common/values";
import { spokenQuotes } from "../../agent/generation/prompt-guard/reading";
import {
  clipNumberOf,
  type DramaImageRecord,
  type ImageCategory,
  normaliseRefIds,
  ofCategory,
} from "../pictures";
import type { StoryboardLine, Table } from "../storyboard/table";
import { countCjkChars, positive } from "../text";
import { showsProduct } from "../words";
import { CHAR_SUBJECT_LINE_RE, PROD_SUBJECT_LINE_RE } from "./words";

/** A clip's prompt in its six fields, with the pictures that it names: read once for all checks. */

export const MAX_XIJU_REF_IMAGES = 9;

/** What a run knows that bears on its clips. */
export interface ClipOptions {
  generatedImages?: readonly DramaImageRecord[];
  attachmentImageIds?: ReadonlySet<string>;
  audioNodeIds?: ReadonlySet<string>;
  storyboardDialogues?: readonly StoryboardLine[];
  storyboardTableSnapshot?: Table | null;
  dramaGenre?: DramaGenre;
  beautyLeadHint?: boolean;
  /** All that the user has said of the film. */
  said?: string;
  /** The pictures are drawn and chosen: whoever words the prompt could change nothing about them. */
  hasFixedPictures?: boolean;
  /** One long take in place of segments. */
  directMode?: boolean;
  isDuanju?: boolean;
  isRiju?: boolean;
  isShitidian?: boolean;
  isBaokuan?: boolean;
}

export const isAudioRef = (id: string, audioNodeIds?: ReadonlySet<string>) =>
  /\.wav$/i.test(id) || audioNodeIds?.has(id) === true;

/** Undefined when the prompt lacks the field. */
function fieldOf(prompt: string, name: string, ...stops: string[]): string | undefined {
  const label = new RegExp(`${name}:\\s*`, "i").exec(prompt);
  if (!label) return undefined;
  return prompt.slice(label.index + label[0].length).split(new RegExp(`^(?:${stops.join("|")}):`, "im"))[0];
}

const QUOTED = /<d>[\s\S]{0,400}?<\/d>|“[^”\n]{0,200}”|"[^"\n]{0,200}"|「[^」\n]{0,200}」/gi;
const stripQuotedSpeechAndTags = (text: string) => text.replace(QUOTED, " ");

/** What stands on a sign or a label is quoted, too. */
function spokenLinesOf(text: string, known: string[]): string[] {
  if (!/<d>/i.test(text)) return spokenQuotes(text, known).map((quote) => quote.text);
  const tagged = text.matchAll(/<d>\s{0,8}(?:\[[^\]\n]{0,40}\])?([^<\n]{2,160})<\/d>/gi);
  return [...tagged].map(([, line]) => line.trim());
}

export interface PromptShot {
  number: number;
  /** As its marker says; undefined when it says none. */
  at?: number;
  text: string;
  unquoted: string;
  lines: string[];
  spoken: string;
  count: number;
}

const SHOT_MARKER = /\[Shot\s*(\d+)\](?:\s*At\s*(\d{1,2}:\d{2}(?::\d{2})?(?:\.\d+)?))?/gi;

function shotsOf(detail: string, known: string[]): PromptShot[] {
  const markers = [...detail.matchAll(SHOT_MARKER)];
  return markers.map((marker, index) => {
    const text = detail.slice(marker.index, markers[index + 1]?.index);
    const lines = spokenLinesOf(text, known);
    const spoken = lines.join(" ");
    const at = marker[2] ? parseTimeTokenToSec(marker[2]) : undefined;
    return {
      number: Number(marker[1]),
      at,
      text,
      unquoted: stripQuotedSpeechAndTags(text),
      lines,
      spoken,
      count: countCjkChars(spoken),
    };
  });
}

export interface Subject {
  number: number;
  line: string;
  /** What follows the tag and its colon; empty when the line has another form. */
  description: string;
  /** The N of its first "@图N", and the picture behind it. */
  slot: number;
  image?: DramaImageRecord;
}

export const subjectsIn = (field = ""): Subject[] =>
  field.split("\n").flatMap((line) => {
    const tag = /<Subject\s*(\d+)>(?:\s*:\s*(.*))?/i.exec(line);
    return tag
      ? {
          number: Number(tag[1]),
          line,
          description: tag[2] ?? "",
          slot: Number(/@图\s*(\d+)/.exec(line)?.[1] ?? 0),
        }
      : [];
  });

export function readClip(args: Record<string, unknown>, options: ClipOptions) {
  const { generatedImages: images = [], audioNodeIds } = options;
  const [title, prompt] = [trimmedText(args.title), trimmedText(args.prompt)];
  const refs = normaliseRefIds(args.reference_node_ids);
  const imageRefs = refs.filter((id) => !isAudioRef(id, audioNodeIds));
  const imageOf = (id?: string) => images.find(({ node_id }) => node_id === id);
  const definitions = fieldOf(prompt, "subject_definitions", ...REFERENCE_FIELDS.slice(1, 5));
  const subjects = subjectsIn(definitions).map(
    (subject): Subject => ({ ...subject, image: imageOf(imageRefs[subject.slot - 1]) }),
  );
  const detail =
    fieldOf(
      prompt,
      "detailed_description",
      "non_diegetic_music",
      "retention_analysis",
      "overall_soundscape",
    ) ?? prompt;
  const unquotedDetail = stripQuotedSpeechAndTags(detail);
  const summary = fieldOf(prompt, "summary", "retention_analysis", "detailed_description") ?? "";

  function subjectNumsOf(category: ImageCategory, rule: RegExp): Set<number> {
    const titles = ofCategory(images, category)
      .map((image) => image.title.trim())
      .filter(({ length }) => length >= 2);
    return new Set(
      subjects
        .filter(({ line }) => rule.test(line) || titles.some((known) => line.includes(known)))
        .map(({ number }) => number),
    );
  }
  const segmentIndex = Math.round(positive(args.segment_index));
  // Its user may have taken out a clip before it, and the others keep their names.
  const clipNumber = clipNumberOf({ title }) || segmentIndex;
  const { storyboardDialogues = [], storyboardTableSnapshot: table } = options;
  const written = [...storyboardDialogues.map(({ norm }) => norm), ...(table?.rows.flat() ?? [])];
  const told = storyboardDialogues.length > 0 ? written.map(normalizeDialogueForMatch) : [];
  /** Such a line was judged with its storyboard, before a picture was bought, and its user may insist on it. */
  const isTold = (line: string) => {
    const key = normalizeDialogueForMatch(line);
    return told.some((text) => text.includes(key));
  };
  const dialogueLines = Array.isArray(args.dialogue_lines) ? args.dialogue_lines.map(trimmedText) : null;
  const knownLines = [...(dialogueLines ?? []), ...storyboardDialogues.map(({ norm }) => norm)];
  const beats = (table?.rows ?? [])
    .filter((row) => options.directMode || extractRowClipNumber(row) === clipNumber)
    .map((row) => row[1] ?? "")
    .filter((beat) => /[含无]产品/.test(beat));
  const isFirstClip = /^(?:段|clip\s*)0?1(?!\w)/i.test(title) && !/含品|产品|入场|实测|卖点|转化/.test(title);
  return {
    title,
    prompt,
    refs,
    imageRefs,
    images,
    imageOf,
    definitions,
    subjects,
    detail,
    unquotedDetail,
    options,
    /** The recorded pictures among its references. */
    bound: imageRefs.flatMap((id) => imageOf(id) ?? []),
    seconds: positive(args.seconds),
    segmentIndex,
    clipNumber,
    isTold,
    /** The prompt, less the lines that its storyboard has. */
    wording: prompt.replace(QUOTED, (quote) => (isTold(quote) ? " " : quote)),
    unquoted: stripQuotedSpeechAndTags(prompt),
    dialogueLines,
    quotes: spokenQuotes(detail, knownLines),
    retention: fieldOf(prompt, "retention_analysis", "detailed_description", "overall_soundscape"),
    soundscape: fieldOf(prompt, "overall_soundscape", "non_diegetic_music") ?? "",
    music: /non_diegetic_music:\s*(.*)/i.exec(prompt)?.[1].trim() ?? "",
    missingFields: REFERENCE_FIELDS.filter((name) => !prompt.includes(name)),
    /** All that is to be seen. */
    visual: `${stripQuotedSpeechAndTags(summary)}\n${unquotedDetail}`,
    shots: shotsOf(detail, knownLines),
    isPlotOnly:
      beats.length > 0
        ? !beats.some(showsProduct)
        : isFirstClip || /纯剧|无产品|不含产品|无品|无货/.test(title),
    productNums: subjectNumsOf("base_product", PROD_SUBJECT_LINE_RE),
    characterNums: subjectNumsOf("base_character", CHAR_SUBJECT_LINE_RE),
  };
}

export type Clip = ReturnType<typeof readClip>;

/** Two slips of form that need not be sent back. */
export const sanitizeDuanjuVideoPrompt = (prompt: string) =>
  prompt
    .replace(/(\[Shot\s*1\])\s*At\s*0?0:00(?::00)?(?:\.0+)?(?![:.]?\d),?[ \t]*/gi, "$1 ")
    .replace(/^([ \t]*non_diegetic_music:[ \t]*(?:\r?\n[ \t]*)?)(?:none|n\/a|na|无)\.?[ \t]*$/gim, "$1N/A");
