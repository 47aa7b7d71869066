/*
 * Numbers the references of a request and writes two lines for each: what it stands for, and what
 * of it is preserved. clipSubjects creates one collecting object, which anchorLines and
 * keyframeLines fill with tags and names while they return their lines. Anchors must be handled
 * before keyframes, whose wording depends on the roles and targets found by then. The picture
 * lines are put in order of number, and the motion reference and the voices follow.
 */
import { cleanText } from "../../values";
import { type RoleBinding, stripRoleAppearance } from "./roles";

/* What each picture, clip and voice of a request stands for in a re-created shot's prompt, and what it may not give. */

export interface ClipAnchor {
  /** "product", "scene"; anything else is a person. */
  kind?: string;
  /**
   * For a person it also serves as the name in the source when targetName is missing.
   */
  name?: string;
  /** Whom it replaces in the source. */
  targetName?: string;
  /** Who they are: the lines may call them so. */
  replacementName?: string;
  /** Its number among the request's pictures. */
  index?: number;
}

/**
 * Everything is optional; a missing list counts as empty in clipSubjects.
 */
export interface ClipMaterials {
  anchors?: ClipAnchor[];
  /**
   * Without an index, keyframes are numbered on behind the anchors: after two anchors the first
   * one is 3.
   */
  keyframes?: { label?: string; index?: number }[];
  /** The first keyframe was drawn clean, and is not the source's own frame. */
  hasSynthesizedKeyframe?: boolean;
  unreplacedRoles?: string[];
  /** The request carries the source's shot as a motion reference. */
  hasActionRef?: boolean;
  /** One name a voice sample. */
  voiceRoles?: string[];
  /** The people whose samples they are, where their names are other ones. */
  voiceSpeakers?: string[];
  /** The film has a single sample: everybody's, where its lines name nobody. */
  hasOneVoice?: boolean;
}

/**
 * Definitions and retentions run parallel, pictures by number first. The lists of tags keep the
 * order of the input instead, so the first keyframe need not have the lowest number.
 */
export interface ClipSubjects {
  definitions: string[];
  retentions: string[];
  /**
   * The target name falls back to the label and so is not empty; the actor may be.
   */
  roles: (RoleBinding & { targetName: string; actor: string; imgIndex: number })[];
  unreplaced: string[];
  products: string[];
  /** The words of the source for what has been exchanged, and those for what stands there now. */
  renamed: { before: string; now: string }[];
  scenes: string[];
  keyframes: string[];
  /** Empty without a motion reference. */
  motion: string;
  /** One without a speaker is everybody's. */
  voices: { tag: string; speaker?: string }[];
}

/** These invite waxen faces or stray lettering. */
const SPOILERS =
  /\b(?:no_subtitles|no_captions|photorealistic|hyperrealistic|ultra[\s-]*realistic|masterpiece|8K|4K|slow\s*motion)\b|条幅|遮挡块|色块|超写实|电影感|大片感|氛围感/gi;

/**
 * Cleaned once more after the cut, because a word taken out of the middle leaves two blanks: "a 4K
 * kitchen". The result can be empty, so callers bring their own fallback or drop it.
 */
export const sanitizeCompiledClause = (text: string | undefined) =>
  cleanText(cleanText(text).replace(SPOILERS, ""));

const subjectTag = (number: number) => `<Subject ${number}>`;

/** A definition and a retention line, each without its tag. */
type Lines = [string, string];

/**
 * Besides returning the lines it records the anchor in the subjects, and a person's source name in
 * the targets. It must therefore run once for each anchor.
 */
function anchorLines(anchor: ClipAnchor, number: number, subjects: ClipSubjects, targets: string[]): Lines {
  const [tag, image] = [subjectTag(number), `@图${number}`];
  // The kind fills in for a missing name in the product and scene texts; a person gets a label of
  // their own below.
  const name = sanitizeCompiledClause(anchor.name) || anchor.kind;
  const before = sanitizeCompiledClause(anchor.targetName);
  // The source's words for the thing are kept with its tag, so that shotLines can name the new
  // product in the old staging. Without such words nothing is renamed.
  if (anchor.kind === "product") {
    subjects.products.push(tag);
    if (before) subjects.renamed.push({ before, now: tag });
    return [
      `Product anchor (${name}) from ${image}, responsible strictly for physical geometry, color zoning, surface texture, and original printed branding; does not provide background, camera framing, or motion.`,
      "(when product appears): fully_preserved - Packaging geometry, surface material, and original printed branding remain intact.",
    ];
  }
  if (anchor.kind === "scene") {
    subjects.scenes.push(tag);
    // 厨房湿巾 is no place.
    if (before) subjects.renamed.push({ before: `在${before}`, now: `在${tag}` });
    return [
      `Environment setting (${name}) from ${image}, responsible for spatial architecture, signage, props, and practical lighting balance; does not provide characters.`,
      "(throughout sequence): fully_preserved - Spatial depth, architectural layout, and lighting mood stay consistent.",
    ];
  }
  const roleLabel = sanitizeCompiledClause(stripRoleAppearance(anchor.name)) || "character";
  // The appearance is left in here, unlike in the label, as this text tells the model whom to look
  // for in the source's frame.
  const target = sanitizeCompiledClause(anchor.targetName || anchor.name);
  if (target) targets.push(target);
  // Used to recognise the speaker of a line, beside the label and the source name.
  const actor = cleanText(anchor.replacementName);
  subjects.roles.push({ tag, roleLabel, targetName: target || roleLabel, actor, imgIndex: number });
  return [
    `Character (${roleLabel}) from ${image}, responsible strictly for facial identity, bone structure, hairstyle, skin micro-texture, and wardrobe matching ${image}; does not provide background, environment, lighting, camera framing, or motion.`,
    `(appears throughout sequence): fully_preserved - Facial identity, hairstyle, and wardrobe strictly match ${image}.`,
  ];
}

/**
 * The cases are tried in order: a synthesized keyframe, then an opening frame in which somebody
 * stays, then a plain scene keyframe.
 */
function keyframeLines(
  from: string,
  beat: number,
  materials: ClipMaterials,
  subjects: ClipSubjects,
  targets: string[],
): Lines {
  const mode = (isFull: boolean) => `(at beat ${beat}): ${isFull ? "fully" : "partially"}_preserved -`;
  // The flag changes the wording of each keyframe, but just the first is to be preserved fully.
  if (materials.hasSynthesizedKeyframe) {
    return [
      `Synthesized opening composition keyframe ${from}, responsible for camera distance, blocking posture, lighting mood, environment, and cast positions for beat ${beat}; does not lock static stiffness.`,
      `${mode(beat === 1)} Opening framing, spatial layout, lighting, and cast positions anchor the shot before natural continuous motion unfolds.`,
    ];
  }
  // Both lines name those who stay, so that the exchange of one person does not spread to the
  // others. The roles read here were recorded while the anchors were handled.
  if (beat === 1 && subjects.unreplaced.length > 0) {
    const kept = subjects.unreplaced.join(", ");
    const roles = subjects.roles.map(({ tag }) => tag).join(", ");
    const replacing = targets.length > 0 ? ` while replacing ONLY ${targets.join(", ")} with ${roles}` : "";
    return [
      `Source composition keyframe ${from}, responsible for camera framing, room environment, practical lighting, and keeping all unreplaced characters (${kept}) intact${replacing}; does not lock static stiffness.`,
      `${mode(false)} Environment, camera framing, and unreplaced characters (${kept}) remain intact while replaced subject identity and wardrobe come from ${roles || "replacement reference"}.`,
    ];
  }
  // A lone keyframe without anchors has nothing exchanged in it and is preserved fully. With an
  // anchor or a second keyframe it is preserved in part.
  const standsAlone = !materials.anchors?.length && materials.keyframes?.length === 1;
  return [
    `Scene keyframe ${from}, responsible for camera distance, blocking posture, and spatial composition for beat ${beat}; does not lock static stiffness.`,
    `${mode(standsAlone)} Framing, camera angle, and opening posture guide motion before natural continuous action unfolds.`,
  ];
}

export function clipSubjects(materials: ClipMaterials): ClipSubjects {
  const {
    anchors = [],
    keyframes = [],
    unreplacedRoles = [],
    voiceRoles = [],
    voiceSpeakers = [],
  } = materials;
  // Those who stay are filled in at once, since keyframeLines reads them; a name that sanitizing
  // empties is dropped.
  const subjects: ClipSubjects = {
    definitions: [],
    retentions: [],
    roles: [],
    unreplaced: unreplacedRoles.map(sanitizeCompiledClause).filter(Boolean),
    products: [],
    renamed: [],
    scenes: [],
    keyframes: [],
    motion: "",
    voices: [],
  };
  // Adds to both lists together, which keeps them parallel.
  const write = (tag: string, [definition, retention]: Lines) => {
    subjects.definitions.push(`${tag}: ${definition}`);
    subjects.retentions.push(`${tag} ${retention}`);
  };

  const targets: string[] = [];
  // The entries are evaluated from top to bottom, so the anchors have filled roles and targets
  // before the first keyframe is worded. Sorting comes afterwards and affects the written lines
  // alone.
  const pictures = [
    ...anchors.map((anchor, at) => {
      // An index of 0 counts as missing, like none at all; the position then gives the number,
      // starting from 1.
      const number = anchor.index || at + 1;
      return { number, lines: anchorLines(anchor, number, subjects, targets) };
    }),
    ...keyframes.map(({ label, index }, at) => {
      const number = index || anchors.length + at + 1;
      const from = `(${sanitizeCompiledClause(label) || `shot keyframe ${at + 1}`}) from @图${number}`;
      subjects.keyframes.push(subjectTag(number));
      return { number, lines: keyframeLines(from, at + 1, materials, subjects, targets) };
    }),
  ].sort((a, b) => a.number - b.number);
  for (const { number, lines } of pictures) write(subjectTag(number), lines);

  if (materials.hasActionRef) {
    // Relies on the sorting above: the last picture has the highest number. Pictures 1, 2 and 5
    // make the motion reference <Subject 6>, and without pictures it is <Subject 1>.
    subjects.motion = subjectTag((pictures.at(-1)?.number ?? 0) + 1);
    // The source's background is ruled out just where a scene anchor supplies another one.
    const background = subjects.scenes.length > 0 ? ", original background" : "";
    write(subjects.motion, [
      `Motion and pacing reference from @视频1, responsible strictly for camera movement trajectory, character blocking rhythm, gesture timing, and cut pacing; does not provide original character appearance, wardrobe${background}, audio, or on-screen text.`,
      `(throughout sequence): attribute_transfer - Camera motion, blocking rhythm, and pacing guide timing without transferring original appearance, wardrobe${background}, audio, or text.`,
    ]);
  }
  voiceRoles.filter(Boolean).forEach((name, at) => {
    // Voices are counted from 1 apart from the subjects, and the number in the tag is that of the
    // sample.
    const [tag, role] = [`<Audio ${at + 1}>`, sanitizeCompiledClause(name) || `character ${at + 1}`];
    // The name is kept as given, not sanitized, because speechClause compares it with the speakers
    // of the turns.
    subjects.voices.push({ tag, speaker: voiceSpeakers[at] || name });
    write(tag, [
      `Voice timbre reference for ${role} from @音${at + 1}, responsible strictly for vocal timbre only; does not copy original pacing, emotion, or ambient noise.`,
      `(when ${role} speaks): reference - Preserve vocal timbre only while intonation, emphasis, and cadence adapt naturally to the current scene.`,
    ]);
  });
  return subjects;
}
