/*
 * Builds the texts with which a model is asked to turn one `ClipSpec` into an H3 prompt: a system
 * text, a first request and a repair request that carries the issues of an audit. The requests are
 * strings put together from blocks, and no model is called here. The blocks take their subject
 * tags from the same slots, so the definitions, the speakers and the timeline point at the same
 * pictures. The subject block and the block on possible notes go into both requests, because the
 * repair has to keep to the same answer.
 */
import { REFERENCE_FIELDS } from "../../../common/prompts/prompt-format";
import type { ClipIssue } from "./issues";
import { type ClipSpec, formatH3Timestamp, formatSlotEnglishDesc, keyframeOfShot } from "./specs";
import { CADENCE, CLEAN_LENS_STATEMENT_EN } from "./words";

/** What the model is told to compile one clip. It stays small: every clip has a conversation of its own. */

export const COMPILER_SYSTEM = [
  "You are a prompt compiler for the H3 video model, working on vertical 9:16 live-action short dramas.",
  'Compile one clip into an English six-field H3 prompt of 1,800–2,900 characters and answer strictly with the JSON object {"prompt": "..."}.',
  "Apart from @图N tags, <Subject N> tags and the exact quoted Chinese dialogue, all prose in every section is English without a single Chinese character.",
].join(" ");

const ONLY_JSON = 'Output only the one JSON object {"prompt": "..."}.';
export const UNREADABLE =
  'Your previous output was not a readable JSON object of the form {"prompt": "..."}. Output only valid JSON.';
/**
 * Shared by the checklist and the repair request, so that both ask for the same words before a
 * line.
 */
const SPEAKS = `speaks in Chinese ${CADENCE}:`;

const slotsOf = ({ slots }: ClipSpec, category: string) => slots.filter((slot) => slot.category === category);

/**
 * The model is to copy these lines as they are, because the tags in the other blocks refer to
 * them.
 */
const subjectBlock = ({ slots }: ClipSpec) =>
  [
    "## Exact subject_definitions Block",
    'Copy these lines exactly, without leading "- " bullets and never with square-bracket subject tags:',
    ...slots.map(formatSlotEnglishDesc),
  ].join("\n");

function speakerMapping(spec: ClipSpec): string {
  const entries = slotsOf(spec, "base_character").map(({ title, subjectTag, refTag }) => {
    // Drops everything up to the number after 角色: "角色_1_林晚" gives "林晚". A title without 角色 stays
    // whole, and one with nothing behind the number falls back to the tag.
    const role = title.replace(/^.*?角色[_\-\s\d]*/, "") || subjectTag;
    return `"${role}" => ${subjectTag} (${refTag})`;
  });
  // A heading without entries would only confuse, and the builder leaves empty blocks out.
  if (entries.length === 0) return "";
  return [
    "## Speaker Mapping (an aid for translation only; write no Chinese names outside quoted dialogue)",
    entries.join(" | "),
    "An unnamed bystander without a reference card gets no lip-synced speech: map the line to an existing minor speaking role, or turn it into visible response.",
  ].join("\n");
}

function timeline(spec: ClipSpec): string {
  const { shots, seconds } = spec;
  const keyframes = slotsOf(spec, "keyframe");
  const lines = shots.flatMap(({ localShotNo, relStartSec, beat, action, dialogueCell }, index) => {
    // The first shot starts with the clip and gets no time, as the checklist demands; the others
    // count from the start of the clip.
    const time = index === 0 ? "(NO At timestamp)" : `At ${formatH3Timestamp(relStartSec)}`;
    // Without keyframes the lookup gives undefined, and the binding is left out of the line.
    const keyframe = keyframes[keyframeOfShot(index, shots.length, keyframes.length)];
    return [
      `[Shot ${localShotNo}] ${time}${keyframe ? ` | Bind keyframe: Referencing ${keyframe.subjectTag}` : ""} | Beat: ${beat}`,
      `  Action (translate into English): ${action}`,
      `  Dialogue (copy only the quoted spoken lines verbatim, each bound to its speaker's <Subject M>): ${dialogueCell}`,
    ];
  });
  return [
    `## Shots Timeline & Exact Chinese Lines (${shots.length} shots, ${seconds}s in total)`,
    ...lines,
  ].join("\n");
}

function checklist(spec: ClipSpec, hasRules: boolean): string {
  // Empty when the clip has no keyframes. The rule on referencing them then adds an empty string
  // and disappears.
  const keyframes = slotsOf(spec, "keyframe")
    .map(({ subjectTag }) => subjectTag)
    .join(", ");
  const product = slotsOf(spec, "base_product")[0]?.subjectTag ?? "<Product>";
  // Needs at least one shot; `at(-1)` on an empty list would make this line throw.
  const lastSpeaks = spec.shots.at(-1)!.dialogues.length > 0;
  // Several rules depend on the spec: the cue on the cut comes only when the last shot has
  // dialogue, a second scene plate changes the advice on reverse shots, and the product is named
  // or banned by `hasProduct`. The numbers are given below by position, so a rule can be moved
  // freely.
  const rules = [
    `Write the six headings in this order as plain text without Markdown, each alone on its line: ${REFERENCE_FIELDS.map((name) => `${name}:`).join(" ")} The value of non_diegetic_music is N/A.`,
    "No bullets before and no square brackets around subject tags. Use each slot only as what it is: characters act, a scene plate is an empty backdrop, keyframes anchor compositions, the product is the product.",
    `detailed_description opens word for word with: ${CLEAN_LENS_STATEMENT_EN}`,
    "No Chinese outside quotes: translate every action, name, prop, costume, beat and sound, and name roles only by their subject tags. Keep the facial micro-expressions (brows, jaw, lips) and give the shots their foley.",
    'Banned outside quotes: negations ("no", "without", "devoid", "free of", "zero", "never", "none") before subtitles, captions, text, watermarks, lint, shreds, fuzz, fibers, crumbs or debris; the words "paper shreds", "fuzz", "fibers" at all (say positively what is seen); and "duration", "cps", "characters", "8K", "4K", "slow motion", "natural pacing", "measured pacing". Camera moves are fast: a slow push-in of the storyboard becomes a snap push-in.',
    `Copy every quoted line verbatim. Before each put its speaker's subject tag with vocal traits, never a bare pronoun, and: ${SPEAKS}${lastSpeaks ? ` The last shot opens with its speaker and: speaks immediately on the cut in Chinese ${CADENCE}: At least 1.0s of still hold remains before the clip ends.` : ""}`,
    `Keep the shots cleanly apart: [Shot 1] has no "At", later shots have "At 00:xx.xxx" with exactly the offsets above.${keyframes && ` Reference every keyframe (${keyframes}) through "Referencing <Subject K>", at most one a shot, and put no hard cut inside a shot.`}`,
    `Wardrobe and scene lock: clothing colours and the lead's proportions stay. ${spec.hasScene2B ? "Use both scene plates, each for its own view." : "Bind only the primary scene plate; reverse or close shots use a 50–85mm shallow-focus blurred background or a 30cm tabletop macro, never an invented reverse wall."}`,
    `A spill is caused by a forearm or wrist bumping an open cup or bowl. ${spec.hasProduct ? `${product} is present, locked in the last slot, with its shape, seal and typography preserved.` : "This clip is pure drama and names neither product nor packaging."}`,
    "overall_soundscape holds at most one or two heavy sound effects (thump, whoosh, stinger) and no dialogue.",
  ];
  const pacing = hasRules
    ? [
        "Pacing: 50–85mm shallow-focus dialogue cuts, 30cm product macro, a 1.0s silent freeze at the end of the clip.",
      ]
    : [];
  return [
    "## Hard V01-V10 Compliance Checklist (Zero Tolerance)",
    ...rules.map((rule, index) => `${index + 1}. ${rule}`),
    ...pacing,
  ].join("\n");
}

/**
 * Asks about lines whose status the storyboard leaves open. The model answers in a second key
 * beside the prompt: `"silent_shots": [2]` says that the words of shot 2 are spoken by nobody.
 * Whoever reads the answer must therefore look at more than `prompt`.
 */
function possibleNotes({ shots }: ClipSpec): string {
  const open = shots.filter(({ mayBeNote }) => mayBeNote);
  if (open.length === 0) return "";
  return [
    "## Lines That May Be Notes",
    `Typed without a speaker: ${open.map(({ localShotNo, dialogues }) => `[Shot ${localShotNo}] "${dialogues.join(" ")}"`).join(", ")}.`,
    'Where such words are nothing that somebody says, but tell who is silent, what is heard, what can be read or what somebody does, write no speech for them and list the shot in a second key of the same object: {"prompt": "...", "silent_shots": [N]}. Words that somebody in the scene could say are spoken.',
  ].join("\n");
}

/**
 * Of `stage6Rules` only whether it is empty counts: any text adds the pacing line to the
 * checklist, but the text itself is not sent. Blocks that come out empty are filtered away, so no
 * blank gaps remain between the others.
 */
export const buildClipCompilerPrompt = (spec: ClipSpec, stage6Rules = "") =>
  [
    `${spec.dramaGenreName && "Live-action 9:16 short-drama clip. "}Compile "${spec.title}", exactly ${spec.seconds}s, ratio 9:16. ${ONLY_JSON}`,
    subjectBlock(spec),
    speakerMapping(spec),
    timeline(spec),
    checklist(spec, stage6Rules !== ""),
    possibleNotes(spec),
  ]
    .filter(Boolean)
    .join("\n\n");

/**
 * The storyboard timeline and the speaker mapping are not sent again, so the previous prompt at
 * the end is the only source of the dialogue here. That is why the model is told to keep the
 * quoted lines and mend only what is listed. An issue appears as "1. [V02 | shot=2] reason -> Fix:
 * suggestion".
 */
export const buildClipRepairPrompt = (spec: ClipSpec, issues: readonly ClipIssue[], previous: string) =>
  [
    `The previous prompt for "${spec.title}" (${spec.seconds}s) failed the audit:`,
    ...issues.map(
      ({ code, shot, reason, suggestion }, index) =>
        `${index + 1}. [${code} | shot=${shot}] ${reason} -> Fix: ${suggestion}`,
    ),
    subjectBlock(spec),
    "Write no Chinese outside quotes.",
    `Every spoken line follows a defined speaker tag and: ${SPEAKS}`,
    "Fix each listed issue surgically; keep the quoted dialogue and all six fields.",
    ONLY_JSON,
    possibleNotes(spec),
    "Previous prompt:",
    previous,
  ].join("\n");
