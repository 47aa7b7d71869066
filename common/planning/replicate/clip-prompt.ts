/*
 * Compiles the materials of one shot into a text of titled fields. compileH3Prompt settles length,
 * span and ratio, has clipSubjects number the pictures, clips and voices once, and hands that one
 * result to the writers of the fields, so that a tag means the same thing throughout. The
 * description takes the longest path: shotLines writes one entry for each keyframe, or a single
 * one where there are fewer than two, and descriptionOf then adds to the first entry what must
 * still be named.
 */
import { withThingCalled } from "../../names-in-text";
import { REFERENCE_FIELDS } from "../../prompts/prompt-format";
import { isNarrator, lineReader, NARRATOR } from "../../prompts/turns";
import { formatShotClock } from "../../seconds";
import { asNumber, clamp, cleanText, trimmedText } from "../../values";
import { spokenLanguageName } from "../spoken-language";
import { speechClause, taggedRole } from "./clip-speech";
import { type ClipMaterials, type ClipSubjects, clipSubjects, sanitizeCompiledClause } from "./clip-subjects";
import { splitDialogueEvenly } from "./dialogue";
import { bindReplacedRolesInVisual } from "./roles";

/* The six-field prompt of one re-created shot. */

export interface ClipPromptInput extends ClipMaterials {
  /** The length of the request, and of the source's shot. */
  seconds?: number;
  span?: number;
  ratio?: string;
  dialogue?: string;
  /** The names of those who may speak without being seen. */
  people?: string[];
  /** All lines of the film: they tell who takes turns. */
  lines?: string[];
  language?: string;
  voiceDescription?: string;
  shotVisual?: string;
  beat?: string;
  direction?: string;
  music?: string;
}

/**
 * Compared as exact strings in descriptionOf; whatever is not listed, "1:1" included, gets the
 * widescreen wording.
 */
const PORTRAIT_RATIOS = ["9:16", "3:4", "4:5"];
/**
 * Picked by the keyframe's position when a shot has two or more, so a third keyframe finds no
 * entry and gets no such sentence.
 */
const OPTICS = [
  " Gentle focus settles naturally across the foreground and subjects.",
  " Natural room lighting and exposure adjust smoothly with the camera movement.",
];

/**
 * The templates put their own full stop behind the text, so a whole run of closing stops is cut
 * first, Western or Chinese.
 */
const withoutStop = (text: string) => text.replace(/[.。]+$/, "");

function summaryOf(seconds: number, ratio: string, direction: string, subjects: ClipSubjects): string {
  // Gives a list of one or none, so that spreading it drops an empty group and the joined text has
  // no stray comma.
  const item = (words: string, tags: string[]) => (tags.length > 0 ? [`${words} ${tags.join(", ")}`] : []);
  const composition = item("shot composition through", subjects.keyframes);
  const anchors = [
    ...item(
      "character identity from",
      subjects.roles.map(({ tag }) => tag),
    ),
    ...item("product fidelity from", subjects.products),
    ...item("setting continuity from", subjects.scenes),
  ];
  // The composition leads when the first keyframe has number 1, as it does without anchors and
  // explicit numbers. With one unnumbered anchor the keyframe becomes <Subject 2>, and the anchors
  // lead.
  const parts = [
    ...(subjects.keyframes[0] === "<Subject 1>"
      ? [...composition, ...anchors]
      : [...anchors, ...composition]),
    ...item("camera movement rhythm from", subjects.motion ? [subjects.motion] : []),
    ...item(
      "vocal timbre reference from",
      subjects.voices.map(({ tag }) => tag),
    ),
  ];
  // Stands in where the direction is empty or had nothing left after sanitizing.
  const plain =
    subjects.unreplaced.length > 0
      ? "a grounded multi-character scene"
      : "a grounded single-take performance";
  return `[Reference Generation] This ${seconds}-second ${ratio} sequence executes ${direction || plain}, combining ${parts.join(", ") || "clean visual staging and natural delivery"}.`;
}

/** Who is replaced by whom, and who stays. */
function castClauses({ roles, keyframes, unreplaced }: ClipSubjects, isSynthesized: boolean): string {
  // A synthesized keyframe gets no order to replace somebody, just the identity to keep. Otherwise
  // the lock names the person of the source, so that the model knows whose position and scale to
  // take over.
  const locks = roles.map((role) =>
    isSynthesized
      ? ` ${taggedRole(role)} maintains exact facial identity, hairstyle, and wardrobe strictly from @图${role.imgIndex}.`
      : ` ${taggedRole(role)} replaces ${role.targetName} in ${keyframes[0] ?? "the reference frame"} at the exact same position and scale, strictly wearing the face, hairstyle, and wardrobe from @图${role.imgIndex}.`,
  );
  const kept =
    unreplaced.length > 0
      ? ` All unreplaced characters (${unreplaced.join(", ")}) remain visibly present in frame with natural reactive expressions, posture shifts, and turn-taking eye-lines.`
      : "";
  return locks.join("") + kept;
}

/**
 * Returns at least one entry, which descriptionOf relies on when it extends the first. Dialogue,
 * cast and staging are prepared up front because both branches below use them.
 */
function shotLines(input: ClipPromptInput, span: number, given: ClipSubjects): string[] {
  const { keyframes, roles, motion } = given;
  const dialogue = trimmedText(input.dialogue);
  const language = spokenLanguageName(input.language);
  const [seen, action] = [sanitizeCompiledClause(input.shotVisual), sanitizeCompiledClause(input.beat)];
  // Roles are bound first; the exchanged products and places are then renamed one after the other,
  // each in the text that the step before has left.
  const bound = bindReplacedRolesInVisual(seen, roles, given.unreplaced);
  const staged = given.renamed.reduce((text, { before, now }) => withThingCalled(text, before, now), bound);
  // An empty text stays empty here instead of leaving a heading with nothing behind it.
  const visual = seen && ` Scene staging: ${withoutStop(staged)}.`;
  const beat = action && ` Beat focus: ${withoutStop(action)}.`;
  const cast = castClauses(given, Boolean(input.hasSynthesizedKeyframe));
  // The reader is given each name a person may go by, label, source name and actor, besides those
  // who stay and those who are heard unseen.
  const people = [
    ...roles.flatMap(({ roleLabel, targetName, actor }) => [roleLabel, targetName, actor]),
    ...given.unreplaced,
    ...(input.people ?? []),
  ];
  const lines = input.lines ?? [dialogue];
  const read = lineReader(people, { lines });
  // Where nobody else speaks, the sample is the narrator's, whoever is seen.
  const said = lines.flatMap(read);
  // Judged by the lines of the film where they are given, not by this shot alone: one turn of
  // somebody else ends it.
  const isNarrated = said.every(({ speaker }) => isNarrator(speaker));
  const isShared = input.hasOneVoice && said.every(({ speaker }) => !speaker);
  // The narrator's case comes first. A shared sample loses its speaker, which speechClause takes
  // as a voice for everybody. New objects are made, so the subjects that the other fields read
  // keep their speakers.
  const voices = given.voices.map((voice) => {
    if (isNarrated) return { ...voice, speaker: NARRATOR };
    return isShared ? { tag: voice.tag } : voice;
  });
  const subjects = { ...given, voices };

  // With one keyframe or none there is nothing to divide: the whole dialogue goes into one entry,
  // which is also the last and so asks for the closing hold.
  if (keyframes.length <= 1) {
    const anchor = keyframes[0] ?? roles[0]?.tag ?? "the opening keyframe";
    const follows = motion
      ? `following ${motion}'s camera trajectory and blocking rhythm`
      : "spatial blocking";
    return [
      `[Shot 1] Handheld camera opens anchored to ${anchor}'s framing and ${follows}.${visual}${beat} Natural lighting, spatial depth, and room staging remain faithful to ${anchor}.${cast} Subtle clothing movement, natural blinking, and gentle focus settling between foreground and speaker keep the frame alive.${speechClause(read(dialogue), true, language, subjects)}`,
    ];
  }

  // There are as many shares as keyframes, the later ones perhaps empty. One undivided sentence
  // over two keyframes gives the sentence and then "", and the second entry says that the line
  // runs on.
  const shares = splitDialogueEvenly(dialogue, keyframes.length, read);
  // One that cannot be divided takes longer than its frame.
  const runsOn = dialogue && " A line that is still being spoken runs on here without a restart.";
  return keyframes.map((tag, at) => {
    // Keyframes are spread evenly over the span: with three in 12 seconds, the second is marked at
    // 4 and the third at 8.
    const mark =
      at === 0 ? "[Shot 1]" : `[Shot ${at + 1}] At ${formatShotClock((at * span) / keyframes.length)},`;
    const matching = motion ? ` matching ${motion}'s motion beat` : "";
    // Beat, staging and the locks of the cast are said once, with the opening frame.
    const staging = at === 0 ? beat + visual + cast : "";
    const speech = shares[at]
      ? speechClause(read(shares[at]), at === keyframes.length - 1, language, subjects)
      : `${runsOn} Unhurried breathing and purposeful physical interaction continue smoothly.`;
    return `${mark} Camera transitions smoothly into the framing of ${tag}${matching}.${staging}${OPTICS[at] ?? ""}${speech}`;
  });
}

function descriptionOf(input: ClipPromptInput, ratio: string, span: number, subjects: ClipSubjects): string {
  const camera = PORTRAIT_RATIOS.includes(ratio)
    ? "vertical smartphone documentary framing, captured with realistic handheld camera motion and subtle organic breathing drift."
    : "widescreen handheld documentary framing, captured with steady practical lighting and natural camera micro-drift.";
  // Ends in the middle of a list, because the sentence below goes on with ", dialogue subtitles,
  // lower-thirds". With products, their own print is exempted from the ban on lettering.
  const lettering =
    subjects.products.length > 0
      ? `preserving the original brand logo and printed typography on ${subjects.products.join(" and ")} intact, completely free of any added floating text`
      : "completely free of any on-screen text, floating titles";

  // A model ignores a subject that the timeline never names. People are named by their locks.
  const lines = shotLines(input, span, subjects);
  // Looked up after the entries are written, since the staging may already name a product by its
  // tag. The closing bracket belongs to the tag, so <Subject 1> is not found inside <Subject 12>.
  const unnamed = subjects.products.filter((tag) => !lines.some((line) => line.includes(tag)));
  lines[0] = [
    lines[0],
    ...unnamed.map(
      (tag) =>
        `${tag} appears clearly in frame with its exact geometry, color zoning, and printed branding intact.`,
    ),
    // The frame still shows the old place.
    ...subjects.scenes.map((tag) => `The room architecture, props, and practical lighting follow ${tag}.`),
  ].join(" ");

  return [
    `${ratio} ${camera}`,
    `Clean visual frame featuring only authentic scene elements and characters, ${lettering}, dialogue subtitles, lower-thirds, captions, or watermarks.`,
    ...lines,
  ].join("\n");
}

function soundscapeOf(input: ClipPromptInput, { products }: ClipSubjects): string {
  const speaks = trimmedText(input.dialogue) !== "";
  const voice = cleanText(input.voiceDescription);
  // Applies to a silent shot without products. Products take precedence over speech where a shot
  // has both.
  let foley =
    "Soft fabric movement and authentic ambient physical foley align strictly with visible motion in the frame.";
  if (products.length > 0) {
    foley = `Soft cloth rustle and authentic tactile handling of ${products.join(" and ")} align strictly with visible physical movement. Natural breathing and quiet vocal intakes sit realistically in the room acoustics.`;
  } else if (speaks) {
    foley =
      "Soft fabric rustle, subtle posture shifts, and light surface contact align strictly with visible body movement. Natural breathing, quiet vocal intakes, and authentic conversational room reflections sit realistically in the space.";
  }
  // A voice description without dialogue is left out, as nobody speaks in the shot.
  const timbre = speaks && voice ? `\nSpoken voice, consistent across segments: ${voice}` : "";
  return `A subtle natural room tone underlies the space matching the visible setting. ${foley}${timbre}`;
}

export function compileH3Prompt(input: ClipPromptInput = {}): string {
  // A length of 0 counts as missing, and the span is tried next, then 8. The result is a whole
  // number from 4 to 30: 2.4 becomes 4, and 45 becomes 30.
  const seconds = clamp(Math.round(asNumber(input.seconds || input.span) || 8), 4, 30);
  // Neither rounded nor capped at 30, unlike the length that the summary states; it serves to
  // place the later keyframes.
  const span = Math.max(4, asNumber(input.span) || seconds);
  const ratio = trimmedText(input.ratio) || "9:16";
  const subjects = clipSubjects(input);
  // Matched with REFERENCE_FIELDS by position alone, so a change of order or number here must be
  // made there too.
  const bodies = [
    subjects.definitions.join("\n"),
    summaryOf(seconds, ratio, sanitizeCompiledClause(input.direction), subjects),
    subjects.retentions.join("\n"),
    descriptionOf(input, ratio, span, subjects),
    soundscapeOf(input, subjects),
    cleanText(input.music) || "N/A",
  ];
  return REFERENCE_FIELDS.map((field, at) => `${field}:\n${bodies[at]}`).join("\n\n");
}
