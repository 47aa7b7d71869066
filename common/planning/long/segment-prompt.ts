import { hasField } from "../../prompts/structured-prompt";
import { calledName, isNarrator, personCalled, type Turn, turnsOf } from "../../prompts/turns";
import { formatShotClock } from "../../seconds";
import { cleanText, trimmedText } from "../../values";
import { appendContinuationToStructuredPrompt, tailBridge } from "./continuation";
import { isNarrated, listedPeople, peopleIn } from "./people";
import {
  buildRefRetentionLine,
  buildRefSubjectLine,
  formatMarker,
  type H3References,
  roleOf,
} from "./segment-references";

/* The prompt of one segment of a long film: three fields without references, six with. */

export const CLEAN_FRAME_POSITIVE =
  "画面干净，仅有真实场景物体与人物动作，画面里没有任何悬浮文字、台词字幕、花字或角标。";

const DEFAULT_STYLE = "真人实拍电影级质感，自然真实光学成像，肤色连续、局部微细节克制，有界高光与自然景深。";
const DEFAULT_AMBIENCE = "室内外真实连续环境空气底噪，空间声场与上一镜保持一致。";
const DEFAULT_ACTION_SOUND = "随人物动作同步出现轻柔衣物摩擦与自然呼吸停顿。";
const DEFAULT_TEXT = "人物在场景中自然动作推进，中景跟拍，光线自然。";
/** Music is laid under the whole film; that of single segments would jump at every seam. */
const NO_MUSIC = "non_diegetic_music: N/A";
/** A longer prompt goes without its retention field. */
const ROOMY_LENGTH = 3400;

export interface SegmentPromptOptions {
  shot?: {
    rawPrompt?: string;
    prompt?: string;
    ending?: string;
    line?: string;
    sfx?: string;
    /** Of the people in it. */
    looks?: string;
    characters?: string[];
    /** A timeline needs several beats and one cut fewer. */
    beats?: { prompt?: string }[];
    cuts?: { offset?: number }[];
  };
  storyBible?: {
    styleBible?: string;
    sharedSoundscape?: string;
    characters?: { name: string }[];
    hasNobody?: true;
  } | null;
  /** Who says what in its line; read from that alone when it is left out. */
  turns?: Turn[];
  refs?: Partial<H3References>;
  isContinuation?: boolean;
  /** "segments" speak their own lines; under "narration" and "original" a track is laid over them. */
  audioSource?: string;
  multiSegment?: boolean;
  /** The text is known to be written in the six fields. */
  rawStructured?: boolean;
}

const NARRATED = "人物保持自然神态与口型配合剧情表演，不抢画外音节奏。";
const LAST_LINE = "最后一句在段落结束前 0.5 秒完整收口不复读。";
const [CUT, PICTURED_CUT] = ["直接硬切至下一镜头，画面干净利落无叠化。", "硬切进入下一镜，无叠化过渡。"];
/** What is told in the same words of each segment, clause by clause. */
export const FIXED_CLAUSES = [CLEAN_FRAME_POSITIVE, NARRATED, LAST_LINE, CUT, PICTURED_CUT].flatMap((one) =>
  one.split(/(?<=，)/),
);

/** Who says what, as `dialogueCue` tells it. */
export const CUES =
  /[^\s。]*(?: <Audio \d+> 的音色与语气，)?清晰自然地(?:说出台词|念出)一遍[^「]*「[^」]*」。?|最后一句在段落结束前[^。]*。/g;

interface Voice {
  tag: string;
  speaker: string;
}

/** A voice is its person's. One that belongs to nobody in the shot is there for whoever speaks. */
function voiceOf(speaker: string | undefined, voices: Voice[], cast: string[]): Voice | undefined {
  if (!speaker) return voices[0];
  const isOf = (voice: Voice, name: string) =>
    [voice.speaker, name].every(isNarrator) || calledName(voice.speaker) === calledName(name);
  return (
    voices.find((voice) => isOf(voice, speaker)) ??
    voices.find((voice) => !cast.some((name) => isOf(voice, name)))
  );
}

const sentences = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join(" ");

/** What both layouts are made of. */
function piecesOf(text: string, options: SegmentPromptOptions) {
  const { shot = {}, storyBible, audioSource = "segments" } = options;
  const [line, sfx] = [cleanText(shot.line), cleanText(shot.sfx)];
  const body = cleanText(shot.looks) + (cleanText(text) || DEFAULT_TEXT);
  const { beats = [], cuts = [], characters } = shot;
  const people = storyBible?.characters?.map(({ name }) => name) ?? [];
  const isEmptyScene = storyBible?.hasNobody
    ? (characters ?? []).every(isNarrator)
    : people.length > 0 &&
      characters?.every(isNarrator) === true &&
      isNarrated(line, characters, people) &&
      peopleIn(body, people).every(isNarrator);
  const ambience = cleanText(storyBible?.sharedSoundscape) || DEFAULT_AMBIENCE;
  const actionSound = sfx ? `物理动作声：${sfx}。` : isEmptyScene ? "" : DEFAULT_ACTION_SOUND;
  return {
    body,
    /** What happens, with what is said before the end of that. */
    withCue(scene: string, cue: string) {
      const { ending = "" } = shot;
      const at = scene.length - (scene.endsWith(ending) ? ending.length : 0);
      return sentences(scene.slice(0, at).trim(), cue, scene.slice(at));
    },
    style: cleanText(storyBible?.styleBible) || DEFAULT_STYLE,
    soundscape: `overall_soundscape: ${ambience} ${actionSound}`.trim(),
    /** Empty without a timeline. */
    beatLines: (opening = "") =>
      (beats.length > 1 && cuts.length === beats.length - 1 ? beats : []).map(({ prompt }, at) => {
        const lead = at === 0 ? opening : `At ${formatShotClock(cuts[at - 1].offset)}, `;
        return `[Shot ${at + 1}] ${lead}${cleanText(prompt) || body}`;
      }),
    dialogueCue(voices: Voice[] = []) {
      if (line && audioSource === "narration" && !isEmptyScene) return NARRATED;
      if (!line || audioSource !== "segments") return "";
      const names = [...people, ...(characters ?? [])];
      const cast = listedPeople(characters, names);
      const turns = options.turns ?? turnsOf(line, names);
      const cues = turns.map(({ speaker, isOff, text }) => {
        const told = speaker ?? cast[0] ?? "";
        // Their voice is known by their name in the film.
        const [who, said] = [personCalled(told, people) ?? told, cleanText(text)];
        const isTold = isNarrator(who);
        // Nobody who is seen in the film narrates it, or lends another of its people their voice.
        const isKnown = isTold || listedPeople([who], people).length > 0;
        const { tag } = voiceOf(who, voices, isKnown ? names : cast) ?? {};
        const voice = tag ? `按 ${tag} 的音色与语气，` : "";
        if (isTold || isOff) {
          const teller = isTold ? "画外旁白" : `${calledName(who || "人物")}的画外音`;
          return `${teller}${voice}清晰自然地念出一遍，画面里的人不开口：「${said}」。`;
        }
        const end = turns.length > 1 ? "" : "，并在段落结束前 0.5 秒完整收口不复读";
        return `${speaker ? calledName(speaker) : "人物"}${voice}清晰自然地说出台词一遍${end}：「${said}」。`;
      });
      return cues.join("") + (turns.length > 1 ? LAST_LINE : "");
    },
  };
}
type Pieces = ReturnType<typeof piecesOf>;

function threeFields({ style, body, soundscape, beatLines, dialogueCue, withCue }: Pieces): string {
  const timeline = beatLines().join(` ${CUT} `) || `[Shot 1] ${body}`;
  const description = sentences(style, withCue(timeline, dialogueCue()), CLEAN_FRAME_POSITIVE);
  return [`integrated_multimodal_description: ${description}`, soundscape, NO_MUSIC].join("\n\n");
}

/** What follows whoever is defined there, and does not speak: <Subject 1>：笑着说「终于找到了。」 */
export const DEFINES = '\\s*[:：](?![^。\\n]*[「“"])';
const DEFINES_FIRST = new RegExp(`<Subject 1>${DEFINES}`);
/** Whom a text defines by itself comes behind the film's own pictures. */
const behind = (count: number, text: string) =>
  DEFINES_FIRST.test(text)
    ? text.replace(/<Subject (\d+)>/g, (_, own) => `<Subject ${Number(own) + count}>`)
    : text;

function sixFields(
  pieces: Pieces,
  { images, videos, audios }: H3References,
  isContinuation: boolean,
): string {
  const subjects = [
    ...images.map((ref, at) => ({ ref, slot: `@图${at + 1}` })),
    ...videos.map((ref, at) => ({ ref, slot: `@视频${at + 1}` })),
  ].map((subject, at) => ({ ...subject, tag: `<Subject ${at + 1}>` }));
  const voices = audios.map((ref, at) => ({
    tag: `<Audio ${at + 1}>`,
    token: formatMarker(ref, `@音${at + 1}`),
    speaker: cleanText(ref.speaker || ref.name) || `角色${at + 1}`,
  }));
  const tagged = (...roles: string[]) =>
    subjects.filter(({ ref }) => roles.includes(roleOf(ref))).map(({ tag }) => tag);
  const [[keyframe], [refClip]] = [tagged("keyframe"), tagged("ref_clip")];
  const [people, sets] = [tagged("character", "anchor", "other", "").join("、"), tagged("scene").join("、")];
  const identity = [
    people && `主体人物保持 ${people} 的面部特征与服装`,
    sets && `置于 ${sets} 一致的环境光影与空间陈设中`,
  ]
    .filter(Boolean)
    .join("，");
  const cue = pieces.dialogueCue(voices);

  const beats = pieces.beatLines(refClip && `严格复刻 ${refClip} 的构图、机位运动与节奏，`);
  const timeline =
    beats.length > 0
      ? pieces.withCue(beats.join(`\n${PICTURED_CUT}\n`), cue)
      : sentences(
          "[Shot 1]",
          (isContinuation && tailBridge(tagged("tail_frame")[0], tagged("tail_clip")[0])) ||
            (keyframe && `起幅严格对齐 ${keyframe} 的构图、机位与光影，随后自然展开运动。`),
          !isContinuation && refClip && `沿用 ${refClip} 的机位运动与节奏。`,
          identity && `${identity}。`,
          behind(subjects.length, pieces.withCue(pieces.body, cue)),
          CLEAN_FRAME_POSITIVE,
        );

  const all = [...subjects, ...voices].map(({ tag }) => tag).join("、");
  const definitions = [
    "subject_definitions:",
    ...subjects.map(({ tag, ref, slot }) => buildRefSubjectLine(tag, ref, slot)),
    ...voices.map(
      ({ tag, token, speaker }) =>
        `${tag}：来自 ${token} 的角色音色与语气参考（${speaker}），仅参考音色与语速，不提供画面、不复读原句。`,
    ),
  ].join("\n");
  const summary = isContinuation
    ? `summary: [连续续写] 基于 ${all} 无缝承接上一段结尾状态，保持主体身份、场景光影与运动惯性连续推进，画面干净无字幕。`
    : `summary: [参考生成] 基于 ${all} 保持主体形象、环境陈设与声线质感一致，自然完成本段镜头表演，画面干净无字幕。`;
  const retention = [
    "retention_analysis:",
    ...subjects.map(({ tag, ref }) => buildRefRetentionLine(tag, ref)),
    ...voices.map(
      ({ tag }) =>
        `${tag}（本段对白）：reference - 仅参考音色、共鸣与语速质感，严禁复制或复读参考音频中的原句。`,
    ),
  ].join("\n");
  const rest = [`detailed_description: ${pieces.style}\n${timeline}`, pieces.soundscape, NO_MUSIC];
  const whole = [definitions, summary, retention, ...rest].join("\n\n");
  return whole.length > ROOMY_LENGTH ? [definitions, summary, ...rest].join("\n\n") : whole;
}

/** A text that is already written in fields stays the user's own. */
function passThrough(text: string, refs: H3References, options: SegmentPromptOptions): string {
  const { isContinuation, multiSegment = true, audioSource = "segments" } = options;
  if (isContinuation) {
    text = appendContinuationToStructuredPrompt(text, {
      tailFrameRef: refs.images.find((ref) => roleOf(ref) === "tail_frame"),
      tailClipRef: refs.videos.find((ref) => roleOf(ref) === "tail_clip"),
    });
  }
  const mayPlayMusic = multiSegment && audioSource === "segments" && !hasField(text, "non_diegetic_music");
  return mayPlayMusic ? `${text}\n\n${NO_MUSIC}` : text;
}

/** Every reference that is given is written; `trimRefsToH3Budget` comes first. */
export function compileLongfilmH3Prompt(options: SegmentPromptOptions = {}): string {
  const text = trimmedText(options.shot?.rawPrompt || options.shot?.prompt);
  const { images = [], videos = [], audios = [] } = options.refs ?? {};
  const refs = { images, videos, audios };
  if (
    options.rawStructured ||
    (hasField(text, "subject_definitions") && hasField(text, "detailed_description"))
  ) {
    return passThrough(text, refs, options);
  }
  const pieces = piecesOf(text, options);
  if (images.length + videos.length + audios.length === 0) return threeFields(pieces);
  return sixFields(pieces, refs, Boolean(options.isContinuation));
}
