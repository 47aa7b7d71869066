/*
 * Writes the prompts for a long video's lead portrait, empty scene, keyframes and shots, and reads
 * the first two back after a user has edited them. Reading works by recognising the sentences that
 * were written, so many constants here are both output and search pattern: rewording one leaves
 * prompts that hold the old wording unrecognised. For a shot, the options choose one set of
 * picture directives, which joins either the plain prompt or a timeline of its cuts. Finished
 * prompts can later have their picture binding swapped or their directives stripped. No state is
 * kept between calls.
 */
import { replicateDialogueLine } from "../../models/dialogue";
import { promptMarker } from "../../prompts/prompt-tokens";
import { VIDEO_DIALOGUE_ENDING_HINT } from "../../prompts/reference-text";
import { saysWhoSpeaks } from "../../prompts/speech";
import { isLaidOut } from "../../prompts/structured-prompt";
import { calledName } from "../../prompts/turns";
import { cleanText, cutTo } from "../../values";
import { withoutSentence } from "./changed-text";
import type { LongfilmBeat, LongfilmPlanShot, StoryBible } from "./records";
import { CLEAN_FRAME_POSITIVE } from "./segment-prompt";
import { linesOf } from "./shot-reading";

/* The texts with which a long video's nodes are laid. */

type Person = StoryBible["characters"][number];

/**
 * Blank and missing parts vanish before joining, so an absent style or look leaves no empty
 * paragraph behind.
 */
const paragraphs = (...parts: (string | undefined)[]) =>
  parts
    .map((part) => part?.trim())
    .filter(Boolean)
    .join("\n\n");
/**
 * One decimal is kept even for whole numbers: 3 gives "3.0s" and 2.46 gives "2.5s".
 */
const moment = (seconds: number) => `${(Math.round(seconds * 10) / 10).toFixed(1)}s`;

/** A whole script would make a meaningless picture. */
export function longfilmAnchorIdea(prompt: string, source?: string): string {
  if (source !== "script") return prompt;
  // Only the text up to the first sentence mark or line break is used as the topic, cut to 40.
  const [sentence] = prompt.trim().split(/[。！？!?\n]/);
  return `出镜讲述的主讲人，主题：${cutTo(sentence.trim(), 40)}`;
}

const PORTRAIT_LABEL = "Character reference:";
const PORTRAIT = `${PORTRAIT_LABEL} a full-body, front-facing portrait of the main subject, neutral expression, plain background, even soft lighting. Keep the wardrobe and hairstyle described above.`;

export const longfilmAnchorPrompt = (idea: string) => paragraphs(idea, PORTRAIT);

/** These serve the lead's own picture: each shot has its own. */
const FRAMING =
  /背景$|^背景(?!音)|(?:看|面|对)(?:着|向|对)?镜头|[俯仰]拍|机位|构图|^(?:正面|侧面|背面|全身|半身)(?:照|像|站立|站姿)?$|^(?:双手|两手|双臂)[^戴套拿握]*(?:下垂|交叉|叉腰|插兜|身后)$|^(?:自然)?(?:站立|站着|坐着|站姿|坐姿)$/;

/**
 * How the lead looks by the text of their card: in the line of their name and what was added behind it, else in what the
 * user has put there.
 */
export function lookOnCard(prompt: string, { name, appearance }: Person, idea: string): string {
  // The portrait request goes first as a whole, which also works where text was typed directly
  // behind it; a reworded one is still dropped by its label.
  const lines = linesOf(prompt.replace(PORTRAIT, "")).filter((line) => !line.startsWith(PORTRAIT_LABEL));
  const isOf = (line: string) => [name, calledName(name)].includes(line.split(/[：:]/)[0].trim());
  // The last matching line wins when the name heads several. Both the full name and its called
  // form count, with either kind of colon.
  const own = lines.findLast((line) => /[：:]/.test(line) && isOf(line));
  const [head = "", ...added] = own ? lines.slice(lines.lastIndexOf(own)) : [];
  const written = head.slice(head.search(/[：:]/) + 1).trim();
  // With a name line, everything below it belongs to the look, and closing punctuation of the
  // first line gives way to the joining comma. Without one, lines already contained in the idea
  // are left out.
  const look = own
    ? [added.length > 0 ? written.replace(/[。.；;，,]+$/, "") : written, ...added].join("，")
    : lines.filter((line) => !idea.includes(line)).join(" ");
  if (look === appearance) return look;
  // The lookbehind keeps each mark with its clause, so joining the kept clauses restores the text
  // exactly.
  const clauses = look.split(/(?<=[，,；;。])/);
  // A clause from the planned appearance stays even if it speaks of framing. With the appearance
  // "短发，红色外套", the card text "短发，红色外套，看着镜头。" loses its last clause, and the comma left dangling is
  // trimmed below, giving "短发，红色外套".
  const told = clauses.filter(
    (clause) => appearance.includes(clause) || !FRAMING.test(clause.replace(/[，,；;。]$/, "").trim()),
  );
  return told
    .join("")
    .replace(/[，,；;]$/, "")
    .trim();
}

const SCENE_LABEL = "场景空镜：";
/**
 * A drawn film omits the phrase that asks for live-action texture, which would contradict its
 * style.
 */
const emptyScene = (isDrawn = false) =>
  `${SCENE_LABEL}画面里没有人物，完整交代空间结构、陈设与主光方向，${isDrawn ? "" : "真实实拍质感，"}没有任何文字。`;
/** Shots that are told of the place have people in them. */
const NOBODY =
  /(?:^|[。.，,；;])\s*(?:(?:画面|场景|空间)[里中内]?)?(?:(?:没有|不出现|无)(?:出现|任何)*(?:人物?|人影|文字)(?:[和或、与](?:人物?|文字|字幕))*|(?:with )?no (?:people|text))\s*(?=[。.，,；;]|$)|(?:没有|无)(?:任何)?(?:人物?|人影|文字)的/gi;
/**
 * Cutting a clause out can leave separators at either end, so these are trimmed afterwards.
 */
const withoutNobody = (text: string) =>
  text
    .replace(NOBODY, "")
    .replace(/^[。.，,；;\s]+|[。.；;，,\s]+$/g, "")
    .trim();
/**
 * Only the first scene counts. Without a name or a description the colon is dropped too.
 */
const plannedPlace = ({ scenes: [scene] }: StoryBible) =>
  cleanText([scene?.name, scene?.description].filter(Boolean).join("："));

export const longfilmScenePrompt = (bible: StoryBible) =>
  paragraphs(bible.styleBible, plannedPlace(bible), emptyScene(bible.isDrawn));

/**
 * Where the film plays by the text of its scene's card; empty while that is the planned place. The shots name theirs in
 * free words, which cannot be found and replaced: this stands before them.
 */
export function placeOnCard(prompt: string, bible: StoryBible): string {
  // Both sides of the comparison go through cleanText, so differences that it evens out do not
  // count as an edit.
  const [style, planned] = [cleanText(bible.styleBible), plannedPlace(bible)];
  const lines = linesOf(prompt)
    .map(cleanText)
    .filter((line) => !line.startsWith(SCENE_LABEL));
  if (lines.includes(planned)) return "";
  // It stands behind the style; with as many paragraphs as were written, also where that was changed.
  const changed = style && lines.length === 2 ? 0 : lines.length;
  // If the style line was edited but two lines remain, the first is taken as the style and the
  // second as the place. Otherwise the index points past the end, and the next line falls back to
  // all lines except the style.
  const at = lines.includes(style) ? lines.indexOf(style) : changed;
  const place = withoutNobody(lines[at + 1] ?? lines.filter((line) => line !== style).join(" "));
  return place && place !== withoutNobody(planned)
    ? `地点以场景空镜为准：${place}。后面写到的其他地点都换成这里。`
    : "";
}

/** Who is in a shot. A model that draws them anew must be told each time how they look. */
export const longfilmLooks = (people: StoryBible["characters"], names: string[] = []) =>
  people
    .filter(({ name, appearance }) => appearance && names.includes(name))
    .map(({ name, appearance }) => `${name}：${appearance.replace(/[。.；;]+$/, "")}。`)
    .join("");

/**
 * The opening frame's own description is preferred over the shot's prompt. With isEmpty the phrase
 * about people starting to move is left out, so that nobody is asked into an empty picture.
 */
export const longfilmKeyframePrompt = (
  shot: LongfilmPlanShot,
  bible?: StoryBible | null,
  looks = "",
  isEmpty = bible?.hasNobody === true,
) =>
  paragraphs(
    bible?.styleBible,
    looks,
    shot.firstFramePrompt || shot.prompt,
    `本镜头开场第 0 帧起始定格关键帧，${bible?.isDrawn ? "" : "真实实拍电影感自然布光，"}${isEmpty ? "" : "人物处于动作起始瞬间，"}构图饱满清晰，${CLEAN_FRAME_POSITIVE}`,
  );

/**
 * The sentence with the picture markers differs from prompt to prompt; withoutDirectives searches
 * for this constant opening instead.
 */
const PICTURES = "Use the attached reference images";
const SEVERAL_SHOTS =
  "This clip is one continuous generation containing several shots, following Reference 1's framing, camera movement and editing rhythm.";
/**
 * Shared by timeline, which ends each cut line with it, and withoutDirectives, which removes it by
 * exact match.
 */
const CUT = "— cut directly to the next shot, no dissolve, no morph, no flash frame.";
/**
 * withoutDirectives runs through all values, so a directive added here is also searched for when a
 * prompt is stripped. The slots text must stay equal to the end of the sentence built in
 * referenceDirectives.
 */
export const DIRECTIVES = {
  chain:
    "Reference 1 is the first frame of this shot: continue from it seamlessly — same person, wardrobe, location and lighting; no cut, no new scene.",
  clip: "Reference 1 is the reference shot: keep its camera movement, pacing, framing, lighting and colour.",
  cuts: "Reference 1 also defines where and how it cuts — reproduce those cuts at the same relative times.",
  frame:
    "Reference 2 is the first frame of this shot: match its composition and light exactly at the start, then move on from it.",
  people: "Reference 3 onwards define the person's face, hair, skin tone and build: keep them identical.",
  anchor:
    "Reference 1 defines the person (face, hair, skin tone, build) and wardrobe: keep them identical in this shot.",
  slots:
    "in exact slot order for subject appearance, scene environment and keyframe composition consistency.",
  natural:
    "Natural live-action performance and steady camera movement; clean photographic frame with only physical objects and actors.",
  ending: VIDEO_DIALOGUE_ENDING_HINT,
};
/**
 * Matches CLEAN_SHOT as well as similar wording in a prompt, so the request is not made twice.
 */
const SAYS_CLEAN = /仅有真实场景|画面保持干净|frame\s+(?:stays|remains)\s+(?:optically\s+)?clean/i;

/**
 * The flags are ranked, not combined: chain overrides hasRef, and hasRef overrides hasAnchor.
 */
export interface ShotPromptOptions {
  /** It continues the shot before it. */
  chain?: boolean;
  hasAnchor?: boolean;
  /** It follows a slice of a reference video. */
  hasRef?: boolean;
  /**
   * Behind a reference clip this adds the directive on people; with an anchor it switches from the
   * single-person directive to the list of all pictures.
   */
  hasCharacter?: boolean;
  refEntries?: Entries;
  /**
   * Used only for prompts that are not laid out in sections.
   */
  looks?: string;
}

/**
 * The numbering fixes the order of attachments: clip first, first frame second, people from the
 * third on. Unused entries are empty strings, which callers must filter out.
 */
const followsClip = (hasCuts: boolean, hasCharacter = false) => [
  DIRECTIVES.clip,
  hasCuts ? DIRECTIVES.cuts : "",
  DIRECTIVES.frame,
  hasCharacter ? DIRECTIVES.people : "",
];

/**
 * The two halves enclose the list of pictures. withBinding also turns them into a regular
 * expression unescaped, so they must hold no characters that are special there.
 */
const BINDING = [
  "参考图顺序绑定：",
  "；严格保持已绑定人物五官服饰、产品固有外观文字与当前段构图一致，未出镜人物绝不额外出现。",
];
const CLEAN_SHOT = "自然表演与稳定运镜，全程保持画面干净，仅有真实场景物体与人物动作。";
const TIMED_LINES =
  "每个镜头台词按字数自然说清一遍，说完立即切入下一镜动作，最后一句在段落结束前 0.5 秒完整收口。";

type Entries = { id: string; labelName: string }[];
const bindingOf = (refEntries: Entries) =>
  BINDING.join(refEntries.map(({ id, labelName }) => `${promptMarker(id)}（${labelName}）`).join("、"));

/** A written segment's prompt with other pictures. */
export function withBinding(prompt: string, refEntries: Entries = []): string {
  // An earlier binding is taken out first, so repeated calls replace it and do not pile up.
  const text = prompt.replace(new RegExp(`${BINDING.join(".*?")} ?`), "");
  if (refEntries.length === 0) return text;
  // CLEAN_SHOT is tried first because it stands before TIMED_LINES; the binding goes in front of
  // whichever is found, or becomes a last paragraph if neither is.
  const [closing = ""] = [CLEAN_SHOT, TIMED_LINES].filter((one) => text.includes(one));
  // The replacement is a function so that a "$" in a label is inserted literally.
  return closing
    ? text.replace(closing, () => `${bindingOf(refEntries)} ${closing}`)
    : paragraphs(text, bindingOf(refEntries));
}

function referenceDirectives(shot: LongfilmPlanShot, options: ShotPromptOptions): string[] {
  const { chain, hasAnchor, hasRef, hasCharacter, refEntries = [] } = options;
  if (chain) return [DIRECTIVES.chain];
  if (hasRef) return followsClip(Boolean(shot.cuts?.length), hasCharacter);
  // A laid-out prompt with pictures gets the binding even when hasAnchor is not set.
  if (isLaidOut(shot.prompt) && refEntries.length > 0) return [bindingOf(refEntries)];
  if (!hasAnchor) return [];
  if (!hasCharacter) return [DIRECTIVES.anchor];
  const markers = refEntries.map(({ id }) => promptMarker(id)).join(", ") || "@图1, @图2, ...";
  return [
    `Use the attached reference images (${markers}) in exact slot order for subject appearance, scene environment and keyframe composition consistency.`,
  ];
}

/** A first prompt without what it says of its pictures and of how to film. */
export const withoutDirectives = (prompt: string) =>
  [PICTURES, SEVERAL_SHOTS, ...Object.values(DIRECTIVES)]
    .reduce(withoutSentence, prompt)
    .replaceAll(CUT, "")
    .replace(/\((?:@<ref:[^>]+>|@图\d|[, .])+\)/, "")
    .replace(/ {2,}/g, " ")
    .trim();

interface Timed {
  beats?: LongfilmBeat[];
  cuts?: { offset: number }[];
  span?: number;
}

function timeline({ cuts = [], beats = [], span = 0 }: Timed): string[] | undefined {
  // Every stretch between cuts needs its own beat; if the numbers differ, the caller falls back to
  // the shot's whole prompt.
  if (cuts.length === 0 || beats.length !== cuts.length + 1) return undefined;
  const lines = beats.flatMap(({ prompt }, at) => {
    // The first shot starts at 0 and the last ends at span. Cuts at 2.5 and 5 with a span of 8
    // give 0.0s–2.5s, 2.5s–5.0s and 5.0s–8.0s, with cut lines after the first two only.
    const [from, to] = [cuts[at - 1]?.offset ?? 0, cuts[at]?.offset ?? span].map(moment);
    const cut = `Hard cut at ${to} ${CUT}`;
    return [`[Shot ${at + 1}] ${from}–${to}: ${prompt}`, ...(cuts[at] ? [cut] : [])];
  });
  return [SEVERAL_SHOTS, ...lines];
}

/** A shot's first prompt. A run compiles it anew once the pictures and voices are there. */
export function longfilmShotPrompt(shot: LongfilmPlanShot, options: ShotPromptOptions = {}): string {
  const base = shot.prompt.trim();
  const body = (options.hasRef && timeline(shot)) || [base];
  // The spoken line is added only where the prompt does not already say who speaks, else it would
  // be told twice.
  const directives = [
    ...referenceDirectives(shot, options),
    saysWhoSpeaks(base) ? "" : replicateDialogueLine(shot.line),
  ];
  const sentences = (...parts: string[]) => parts.filter(Boolean).join(" ");
  // A plain prompt becomes one running paragraph, while a laid-out one keeps its paragraphs and
  // gets the directives as a closing one.
  if (!isLaidOut(base))
    return sentences(options.looks ?? "", ...body, ...directives, DIRECTIVES.natural, DIRECTIVES.ending);
  return paragraphs(...body, sentences(...directives, SAYS_CLEAN.test(base) ? "" : CLEAN_SHOT, TIMED_LINES));
}

type Reshot = Pick<Partial<LongfilmPlanShot>, "prompt" | "cuts">;

function longformMultiShotNote({ cuts = [] }: Reshot): string {
  if (cuts.length === 0) return "";
  // Offsets count from the start of the clip, not of the film; two cuts announce three shots.
  const offsets = cuts.map(({ offset }) => moment(offset)).join(", ");
  return `This is one continuous generation containing ${cuts.length + 1} shots, following Reference 1's framing, camera movement and editing rhythm. Hard cut at ${offsets} measured from the start of this clip: cut straight to the next shot — no dissolve, no morph, no cross-fade.`;
}

/** The prompt of a segment that re-shoots its slice of a source film. */
export function longformShotExtra(shot: Reshot, { hasRef, hasCharacter }: ShotPromptOptions): string {
  const pictures = [
    "The first picture is the first frame of this shot: match its composition and light at the start.",
    hasCharacter ? "The second picture defines the person: keep face, hair and build identical." : "",
  ];
  // followsClip is told of no cuts because the note at the end already gives their exact times.
  return [
    shot.prompt?.trim() || "照原片这一段重拍一遍：保持主体、动作、场景、机位与运镜。",
    ...(hasRef ? followsClip(false, hasCharacter) : pictures),
    longformMultiShotNote(shot),
  ]
    .filter(Boolean)
    .join(" ");
}
