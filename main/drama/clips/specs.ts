import type { DramaGenre } from "../../../common/drama-genres";
import { findNames, withoutQuoted } from "../../../common/names-in-text";
import { linesOfCell, quotedLines } from "../../../common/planning/storyboard-lines";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds } from "../../../common/planning/storyboard-times";
import { clamp, cleanText, trimmedText } from "../../../common/values";
import { showsWoman, takesFigureWords } from "../appearance";
import {
  type DramaImageRecord,
  extractClipNumFromTitle,
  extractKeyframeNumFromTitle,
  extractRoleNameFromCharTitle,
  ofCategory,
} from "../pictures";
import { besideLines, mayBeNote } from "../storyboard/lines";
import { CLIP_SECONDS } from "../storyboard/structure";
import { countCjkChars, distinct, roundTo, shortened } from "../text";
import { showsProduct } from "../words";
import { MAX_XIJU_REF_IMAGES } from "./reading";
import { FIGURE } from "./words";

/** The storyboard and its pictures, cut into what each clip needs. */

export interface ClipShot {
  /**
   * Counts from 1 within its clip; withSilentShots picks shots by it.
   */
  localShotNo: number;
  /** Seconds from the clip's start. */
  relStartSec: number;
  /**
   * The second column of the row, where the marks for a product are looked for.
   */
  beat: string;
  action: string;
  /**
   * The spoken cell as the compiler of the clip sees it, with its lines in quotes; see
   * cellToSpeak.
   */
  dialogueCell: string;
  /**
   * The bare lines of that cell. Their characters decide how long a last shot must be.
   */
  dialogues: string[];
  /** Only whoever compiles the clip can tell whether anybody says them. */
  mayBeNote: boolean;
}

export interface ClipSlot extends DramaImageRecord {
  /**
   * Its place among the references, counted from 1.
   */
  slot: number;
  refTag: string;
  subjectTag: string;
  /**
   * The picture's visual anchor, cleaned and shortened to 200.
   */
  anchorHint: string;
}

export interface ClipSource {
  /**
   * Columns are read by position: time, beat, action, speech.
   */
  storyboardTable?: { title?: string; rows: string[][] } | null;
  generatedImages?: readonly DramaImageRecord[];
  /**
   * Only the first serves, as the product photo when no product picture was generated.
   */
  attachmentImageIds?: readonly string[];
  dramaGenre?: DramaGenre;
  beautyLeadHint?: boolean;
}

export const ORIGINAL_PRODUCT_TITLE = "产品_1_原图";
/** The user's own photo of the product. */
export const photoRecord = (node_id: string): DramaImageRecord => ({
  node_id,
  title: ORIGINAL_PRODUCT_TITLE,
  category: "base_product",
  isPhoto: true,
  visualAnchor:
    "User-uploaded product reference image (preserve exact packaging geometry, seal, and printed text).",
});
/**
 * The least distance kept between two starts when makeTailRoom moves them; times from the
 * storyboard are not held to it.
 */
const LEAST_SHOT_SECONDS = 1.5;

/**
 * Rounding to whole milliseconds comes first, so 59.9996 becomes 01:00.000 and its fraction can
 * never show as 1000. 3.2 gives 00:03.200; a negative number or NaN gives 00:00.000.
 */
export function formatH3Timestamp(seconds: number): string {
  const ms = Math.round(Math.max(0, seconds || 0) * 1000);
  const padded = (value: number, digits: number) => String(Math.floor(value)).padStart(digits, "0");
  return `${padded(ms / 60_000, 2)}:${padded((ms / 1000) % 60, 2)}.${padded(ms % 1000, 3)}`;
}

/** How long a last shot must be for so many characters to be heard to their end. */
function minTailDurationForChars(count: number): number {
  // Speaking time plus a rest, to a tenth of a second, but never under the least for its band. 12
  // characters need 12 / 3.6 + 0.9 = 4.2 s; 9 would need 2.8 s and are raised to 3.2.
  const needs = (least: number, rate: number, rest: number) =>
    Math.max(least, Math.round((count / rate + rest) * 10) / 10);
  if (count === 0) return 0;
  if (count >= 15) return needs(5.3, 3.5, 1);
  if (count >= 11) return needs(3.8, 3.6, 0.9);
  return count >= 9 ? needs(3.2, 4.2, 0.7) : needs(2.3, 4.5, 0.5);
}
export const tailSecondsOf = ({ dialogues }: ClipShot) =>
  minTailDurationForChars(countCjkChars(dialogues.join("")));

/** The last shot begins earlier when its line would not fit, and if need be the one before it. */
function makeTailRoom(shots: ClipShot[], seconds: number) {
  // toReversed copies the array but not the shots, so setting relStartSec below changes the
  // caller's shots.
  const [last, previous, earlier] = shots.toReversed();
  const needed = tailSecondsOf(last);
  // Nothing moves when there is a single shot, no speech, or already enough room with a quarter
  // second to spare.
  if (!previous || needed === 0 || seconds - last.relStartSec >= needed + 0.25) return;
  // In a 10 s clip with starts 0, 4 and 8 and 12 characters at the end, 4.2 s are needed but 2 are
  // left. The last shot moves to 10 - 4.2 - 0.3 = 5.5, which still leaves the one before it 1.5 s.
  const start = roundTo(Math.max(LEAST_SHOT_SECONDS, seconds - needed - 0.3), 1);
  // Had the middle shot begun at 5, 5.5 would be too close; it then moves to 4 and keeps its 1.5
  // s.
  if (start < previous.relStartSec + LEAST_SHOT_SECONDS) {
    const before =
      earlier && roundTo(Math.max(earlier.relStartSec + LEAST_SHOT_SECONDS, start - LEAST_SHOT_SECONDS), 1);
    // Without a third shot the previous one opens the clip and must stay at its start. If the
    // squeeze still fails, both keep their times; nothing is moved by half.
    if (!before || start < roundTo(before + LEAST_SHOT_SECONDS, 1)) return;
    previous.relStartSec = before;
  }
  last.relStartSec = start;
}

/**
 * The lookahead keeps 角色_10 from passing for 角色_1.
 */
const LEAD_TITLE = /(?:^|_)角色_1(?!\w)|主角/;
/**
 * Sorts a copy, and equal ranks keep their order.
 */
const sortedBy = <Item>(items: readonly Item[], rank: (item: Item) => number) =>
  items.toSorted((one, other) => rank(one) - rank(other));

function poolsOf({ generatedImages = [], attachmentImageIds: [photo] = [] }: ClipSource) {
  // Drops pictures without an id and keeps the first of each id, so that no picture takes two
  // slots.
  const images = generatedImages.filter(
    ({ node_id }, index) =>
      node_id && generatedImages.findIndex((other) => other.node_id === node_id) === index,
  );
  // Leads come first among the characters. Scenes rank by the first mark in their title: 2A, then
  // 1, then 2B; the empty mark fits any title and puts the rest last, and two are kept. A
  // generated product goes before the user's photo, and keyframes without a number follow the
  // numbered ones.
  return {
    characters: sortedBy(ofCategory(images, "base_character"), ({ title }) =>
      LEAD_TITLE.test(title) ? 0 : 1,
    ),
    scenes: sortedBy(ofCategory(images, "base_scene"), ({ title }) =>
      ["2A", "1", "2B", ""].findIndex((mark) => title.includes(mark)),
    ).slice(0, 2),
    product: [...ofCategory(images, "base_product"), ...(photo ? [photoRecord(photo)] : [])].slice(0, 1),
    keyframes: sortedBy(
      ofCategory(images, "keyframe"),
      ({ title }) => extractKeyframeNumFromTitle(title) || Number.MAX_SAFE_INTEGER,
    ),
  };
}

/** Whom a name means: by all of it, or else as a part of the picture's title (宿管 is 宿管赵阿姨). */
export function picturesOf<Picture extends DramaImageRecord>(name: string, images: readonly Picture[]) {
  const people = images.filter(({ category }) => category === "base_character");
  // The test for an empty name matters most in the fallback below, where an empty string would be
  // part of every title.
  const called = people.filter(({ title }) => name && extractRoleNameFromCharTitle(title) === name);
  return called.length > 0 ? called : people.filter(({ title }) => name && title.includes(name));
}

/** The first three, and whoever else speaks or is seen, once each: who is only spoken of is not there. */
function peopleOf(characters: DramaImageRecord[], shots: ClipShot[]) {
  const names = characters.map(({ title }) => extractRoleNameFromCharTitle(title));
  // Names come from beside the lines and from the action without its quotes, so somebody merely
  // mentioned in speech gains no slot.
  const called = shots.flatMap(({ dialogueCell, action }) => {
    const speakers = besideLines(dialogueCell);
    const seen = findNames([...speakers, withoutQuoted(action)].join("\n"), names);
    return [...speakers, ...seen.map(({ name }) => name)];
  });
  // A name that fits several pictures brings in only the first of them.
  const there = called.map((name) => picturesOf(name, characters)[0]);
  return characters.filter((picture, index) => index < 3 || there.includes(picture));
}

/** Keyframes that name no clip are shared out in their order. */
function keyframesOf(keyframes: DramaImageRecord[], clips: number[], index: number) {
  const clipOf = ({ title }: DramaImageRecord) => extractClipNumFromTitle(title);
  // As soon as one keyframe names its clip, those that name none are left out and no sharing takes
  // place.
  if (keyframes.some(clipOf)) return keyframes.filter((keyframe) => clipOf(keyframe) === clips[index]);
  // Seven keyframes over three clips give two each, and the last clip takes the remaining three.
  // Two keyframes over three clips give one each and leave the last clip without.
  const each = Math.max(1, Math.floor(keyframes.length / clips.length));
  return keyframes.slice(index * each, index === clips.length - 1 ? undefined : (index + 1) * each);
}

/** The place, among the keyframes of a clip, of the one that a shot is filmed from. */
export const keyframeOfShot = (shot: number, shots: number, keyframes: number) =>
  Math.floor((shot * keyframes) / shots);

/**
 * The first part of a beat that is neither a clip label nor a product mark: 段1｜含产品｜当众退婚 gives
 * 当众退婚.
 */
const shortBeatTitle = (rows: string[][]) =>
  rows
    .flatMap((row) => (row[1] ?? "").split(/[｜|]/))
    .map((part) => part.trim())
    .find((part) => part && !/^(?:(?:clip|段)\s*\d+|[含无]产品|纯剧情?)$/i.test(part))
    ?.slice(0, 24) ?? "戏剧片段";

const isReversePlate = ({ title }: DramaImageRecord) => /2B|反打/i.test(title);

/** Only what is quoted is copied word for word, and all of it. */
function cellToSpeak(cell: string, lines: string[]): string {
  // A cell with quotes is kept whole, stage notes included, unless none of it counts as a line.
  if (quotedLines(cell).length > 0) return lines.length > 0 ? cell : "无台词";
  // Without quotes, each line is marked where it stands: 林晚：你走吧 becomes 林晚：「你走吧」. One that is not
  // found word for word is appended. The replacement is a function so that a "$" in a line is not
  // read as a pattern.
  return lines.reduce(
    (text, line) => (text.includes(line) ? text.replace(line, () => `「${line}」`) : `${text}「${line}」`),
    cell,
  );
}

export function extractClipSpecs(source: ClipSource) {
  const all = source.storyboardTable?.rows ?? [];
  // A row that names no clip belongs to the first one.
  const clipOf = (row: string[]) => extractRowClipNumber(row) || 1;
  const clips = sortedBy(distinct(all.map(clipOf)), (clip) => clip);
  const { characters, scenes, product, keyframes } = poolsOf(source);

  return clips.map((clipNum, index) => {
    const rows = all.filter((row) => clipOf(row) === clipNum);
    // Keeps a null for each row without a time, so that its indexes still match those of the rows.
    const spans = rows.map((row) => parseRowTimeBounds(row[0]));
    const timed = spans.filter((span) => span !== null);
    // Row times run through the whole film; subtracting the earliest makes them relative to the
    // clip. Rows at 10–13 and 13–18 give 8 s before clamping. With no times at all, each row
    // counts for 3 s.
    const start = timed.length > 0 ? Math.min(...timed.map((span) => span.start)) : 0;
    const end = timed.length > 0 ? Math.max(...timed.map((span) => span.end)) : 3 * rows.length;
    const seconds = clamp(Math.round(end - start), CLIP_SECONDS.min, CLIP_SECONDS.max);
    const shots = rows.map((row, place): ClipShot => {
      const [beat, action, spoken] = [1, 2, 3].map((column) => trimmedText(row[column]));
      const dialogues = linesOfCell(spoken);
      const span = spans[place];
      // A row without a time is placed by its share of the clip: the second of four rows in 12 s
      // starts at 3.
      const relStartSec = span ? span.start - start : Math.round((seconds * place) / rows.length);
      return {
        localShotNo: place + 1,
        relStartSec,
        beat,
        action,
        dialogues,
        mayBeNote: mayBeNote(spoken),
        dialogueCell: cellToSpeak(spoken, dialogues),
      };
    });
    // Needs all shots of the clip and its final length, and changes the shots in place.
    makeTailRoom(shots, seconds);

    const hasProduct = shots.some(({ beat }) => showsProduct(beat));
    const last = hasProduct ? product : [];
    // The product's slot is set aside before the cut, so a full clip has eight other pictures and
    // the product as the ninth. The cut falls on the end of the list, so keyframes go first and
    // people last.
    const before = [...peopleOf(characters, shots), ...scenes, ...keyframesOf(keyframes, clips, index)].slice(
      0,
      MAX_XIJU_REF_IMAGES - last.length,
    );
    const slots = [...before, ...last].map(
      (image, place): ClipSlot => ({
        ...image,
        slot: place + 1,
        refTag: `@图${place + 1}`,
        subjectTag: `<Subject ${place + 1}>`,
        anchorHint: shortened(cleanText(image.visualAnchor), 200),
      }),
    );
    // segment_index is the clip's place and clipNum its name: clips 1 and 3 have the indexes 1 and
    // 2. hasScene2B speaks of the run's chosen scenes, even if the cut left one out of the slots.
    return {
      clipNum,
      seconds,
      hasProduct,
      shots,
      slots,
      segment_index: index + 1,
      title: `Clip${String(clipNum).padStart(2, "0")}｜${shortBeatTitle(rows)}`,
      ratio: "9:16",
      hasScene2B: scenes.some(isReversePlate),
      beautyLeadHint: source.beautyLeadHint === true,
      dramaGenreName: source.dramaGenre?.name ?? "",
      dialogue_lines: shots.flatMap(({ dialogues }) => dialogues),
      reference_node_ids: slots.map(({ node_id }) => node_id),
    };
  });
}

export type ClipSpec = ReturnType<typeof extractClipSpecs>[number];

/** The clip without the notes that were taken for lines. */
export function withSilentShots(spec: ClipSpec, silent: readonly number[]): ClipSpec {
  // A shot that was not marked as doubtful keeps its lines even when its number is listed. Changed
  // shots are copies, so the spec passed in stays as it was.
  const shots = spec.shots.map((shot) =>
    shot.mayBeNote && silent.includes(shot.localShotNo) ? { ...shot, dialogues: [], mayBeNote: false } : shot,
  );
  // dialogue_lines is derived from the shots and has to be rebuilt with them.
  return { ...spec, shots, dialogue_lines: shots.flatMap(({ dialogues }) => dialogues) };
}

/**
 * The hint replaces only the test on the title; the picture must still be a character that shows a
 * woman.
 */
export const isFemaleLead = (slot: ClipSlot, isHinted = false) =>
  slot.category === "base_character" &&
  (isHinted || LEAD_TITLE.test(slot.title) || slot.title.includes("女一")) &&
  showsWoman(slot);

/** A garment in a colour without a finer name; beige and rose are no yellow and no red. */
const wearing = (colour: string) => new RegExp(`(?<![米粉品玫])${colour}(?:色[^，。；、]{0,6})?[裙衣衫袍装]`);

/** Of each list the first that fits; a third entry keeps a cue to characters, since white and black are also backdrops. */
const CUES: [RegExp, string, "character"?][][] = [
  [
    [/奶白色|米白|月白|乳白|象牙白|素白/, "ivory/cream"],
    [/纯白|白色/, "white", "character"],
  ],
  [
    [/藏青|深蓝|墨蓝/, "deep navy"],
    [/浅蓝|天蓝|靛蓝/, "blue"],
    [wearing("蓝"), "blue", "character"],
  ],
  [
    [/[酒暗朱绯茜正]红|crimson|burgundy/i, "crimson/burgundy"],
    [wearing("红"), "red", "character"],
  ],
  [
    [/藕粉|粉白|浅粉|粉底|樱粉|品红/, "rose-pink and white"],
    [wearing("粉红?"), "pink", "character"],
  ],
  [[/玄黑|墨黑|黑色/, "black", "character"]],
  [
    [/[黛墨碧青]绿|(?<!藏)青色/, "emerald/teal"],
    [wearing("绿"), "green", "character"],
  ],
  [
    [/[鹅明金杏]黄/, "gold/amber"],
    [wearing("黄"), "yellow", "character"],
  ],
  [[wearing("紫"), "purple", "character"]],
  [[wearing("灰"), "grey", "character"]],
  [[/宫装|襦裙|大袖|礼服|长裙/, "traditional palace gown"]],
  [[/胡桃木|红木|木案|木桌/, "bare wooden table"]],
  [[/无桌布/, "without tablecloth"]],
];

/**
 * retellLook builds this sentence again and looks for it at the start of a prompt's line, up to
 * the closing period. The same slot must therefore give the same words, and the tag, "from" and
 * the reference must keep their order.
 */
export function formatSlotEnglishDesc(slot: ClipSlot): string {
  const { subjectTag, refTag, category, title, anchorHint } = slot;
  const isLead = isFemaleLead(slot);
  // Title and anchor are searched together. A cue marked "character" is ignored for scenes and
  // products.
  const fits = ([words, , only]: [RegExp, string, string?]) =>
    words.test(`${title} ${anchorHint}`) && (!only || category === "base_character");
  // Each list adds at most one cue: a character in 酒红长裙 gets "crimson/burgundy" and "traditional
  // palace gown", but not "red" as well.
  const cues = [
    ...(isLead ? ["female lead"] : []),
    ...CUES.flatMap((choices) => choices.find(fits)?.[1] ?? []),
  ];
  const from = `from ${refTag}${cues.length > 0 ? ` (${cues.join(", ")})` : ""}`;
  switch (category) {
    case "base_character":
      return `${subjectTag}: Character ${from}${isLead && takesFigureWords(slot) ? `, ${FIGURE}` : ""}; keep exact wardrobe and identity locked; does not provide motion.`;
    case "base_scene":
      return `${subjectTag}: Empty ${isReversePlate(slot) ? "View-B reverse" : "View-A primary"} interior scene plate ${from}; keep tabletop and backdrop consistent; does not provide characters.`;
    case "base_product":
      return `${subjectTag}: Featured product ${from}; preserve exact geometry, brand seal, printed text, and opening direction; does not provide motion.`;
    // Keyframes and any other category end here, and their cues are not used.
    default:
      return `${subjectTag}: Single-frame keyframe reference from ${refTag} anchoring the matching shot composition and action.`;
  }
}
