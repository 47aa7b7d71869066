/*
 * Turns a finished reading into prompt texts without asking a model. The shots are first grouped
 * into segments with clock times of their own, and then three writers each put the same segments
 * into their own wording. The texts of each form are joined into one prompt, while the single
 * segments are returned beside them. The prompts for the first frame and for the motion from it
 * are passed through as the reading has them.
 */
import { trimEndPunct as bare, h3Fields, withinQuotes } from "../../../common/planning/workshop/clauses";
import { joinPromptParts } from "../../../common/prompts/prompt-parts";
import type {
  DnaShot,
  PromptSegment,
  ReversePromptResult,
  VideoDna,
} from "../../../common/records/reverse-prompt";
import { formatShotClock } from "../../../common/seconds";
import { clamp } from "../../../common/values";
import { rounded } from "../words";
import { noteworthyEntry } from "./dna-shots";
import { SEGMENT_MAX_SECONDS } from "./sheets";

type Segment = Omit<PromptSegment, "text"> & { shots: (DnaShot & { relStart: number; relEnd: number })[] };

const CLEAN_FRAME = "画面干净，仅有真实场景物体与人物，画面里没有任何悬浮文字、台词字幕、花字或角标。";
const FIRST_FRAME =
  "<Subject 1>：来自 @图1 的首帧视觉锚点，负责起幅构图、人物外貌服饰（或核心物体外观）、空间陈设与光线基调；不锁定静止姿态。";

/**
 * Whole seconds, at least 4 and at most the segment limit.
 */
const clipSeconds = (span: number) => clamp(Math.round(span), 4, SEGMENT_MAX_SECONDS);
/** In a model's own words a token would name a reference that is not sent. */
const withoutTokens = (text: string) => text.replace(/@+(?=(?:图|音|视频)\d)/g, "");

/** Stretches that a video model can make in one go, each with times of its own. */
function groupShotsIntoSegments(shots: DnaShot[], length = 15): Segment[] {
  const total = Math.max(4, length);
  // A film just over 15 seconds, or one with a single shot, stays in one piece. A length of 2
  // counts as 4, and the last shot then ends at 4 so that the clip is filled.
  if (total <= 15.4 || shots.length === 1) {
    const seconds = clipSeconds(total);
    // Shrinks times but never stretches them: 5.4 seconds become 5, and a shot that began at 2.7
    // begins at 2.5.
    const scale = Math.min(1, seconds / total);
    const timed = shots.map((shot, at) => ({
      ...shot,
      relStart: rounded(shot.startSec * scale, 1),
      relEnd: at === shots.length - 1 ? seconds : rounded(shot.endSec * scale, 1),
    }));
    return [{ index: 1, startSec: 0, endSec: rounded(total * scale, 1), seconds, shots: timed }];
  }
  const groups: DnaShot[][] = [];
  // Fills each group greedily, measured from the start of its first shot to the end of the new
  // one. Shots ending at 6, 12 and 18 seconds give a group of two and a group of one, because 18
  // is over 15.2. A shot that is longer by itself gets its own group.
  for (const shot of shots) {
    const open = groups.at(-1);
    if (open && rounded(shot.endSec - open[0].startSec, 1) <= 15.2) open.push(shot);
    else groups.push([shot]);
  }
  return groups.map((group, at) => {
    const [{ startSec }, { endSec }] = [group[0], group[group.length - 1]];
    // Times restart at zero in each segment, while startSec and endSec of the segment still refer
    // to the film.
    const timed = group.map((shot) => ({
      ...shot,
      relStart: rounded(Math.max(0, shot.startSec - startSec), 1),
      relEnd: rounded(Math.max(0.3, shot.endSec - startSec), 1),
    }));
    return { index: at + 1, startSec, endSec, seconds: clipSeconds(endSec - startSec), shots: timed };
  });
}

/**
 * With a reference picture, the head leaves out subject, lens and light, because FIRST_FRAME has
 * given appearance and lighting to that picture.
 */
function h3Body({ seconds, shots }: Segment, dna: VideoDna, withRef: boolean): string {
  const { summary, styleAnchor } = dna;
  const look = withRef ? [styleAnchor] : [styleAnchor, summary.cameraAndLens, summary.lightingAndColor];
  const subject = !withRef && summary.subjectSummary ? `核心主体：${bare(summary.subjectSummary)}。` : "";
  const head = `全片时长 ${seconds} 秒，${dna.meta.ratio} 画幅。${look.map((text) => bare(text)).join("，")}。拍摄空间：${bare(dna.environmentAnchor)}。${subject}${CLEAN_FRAME}`;
  const lines = shots.map((shot, at) => {
    const entry = noteworthyEntry(shot, at);
    // Empty descriptions become empty lists and vanish, so the limit of two counts only real ones.
    const ways = shot.trajectories.flatMap(({ description }) => bare(description) || []).slice(0, 2);
    const pieces = [
      at === 0 ? "[Shot 1] " : `[Shot ${at + 1}] At ${formatShotClock(shot.relStart)}, `,
      at === 0 && withRef && "以 <Subject 1> 构图与主体起幅，",
      entry && `经${entry}切入，`,
      `${shot.shotSize}，${shot.cameraMovement}。 ${bare(shot.subjectAction)}`,
      ways.length > 0 && `（轨迹：${ways.join("；")}）`,
      `。 ${bare(shot.environmentMotion)}。 `,
      shot.lightingMood && `${bare(shot.lightingMood)}。`,
      shot.spoken && `人物自然开口说：“${withinQuotes(shot.spoken)}”。`,
      shot.audioCue && `（${bare(shot.audioCue)}）`,
    ];
    return pieces.filter(Boolean).join("").trim();
  });
  // Cleans the whole body at once. FIRST_FRAME is not part of it, so its own token, which names a
  // picture that is meant, survives.
  return withoutTokens([head, ...lines, CLEAN_FRAME].join("\n"));
}

const soundFields = (dna: VideoDna) => ({
  overall_soundscape: withoutTokens(dna.overallSoundscape) || "N/A",
  non_diegetic_music: withoutTokens(dna.nonDiegeticMusic) || "N/A",
});

const h3T2va = (segment: Segment, dna: VideoDna) =>
  h3Fields({ integrated_multimodal_description: h3Body(segment, dna, false), ...soundFields(dna) });

const h3Ref2va = (segment: Segment, dna: VideoDna) =>
  h3Fields({
    subject_definitions: FIRST_FRAME,
    summary: `[参考生成] 这是一条 ${segment.seconds} 秒的 ${dna.meta.ratio} 视频片段，结合 <Subject 1> 完成连续运镜与动作演绎：${withoutTokens(bare(dna.summary.verdict))}。`,
    retention_analysis: `<Subject 1>（出现在 [Shot 1]${segment.shots.length > 1 ? " 及后续同场景镜头" : ""}）：fully_preserved - 保持首帧视觉锚点外观、空间与光线基调不变，自然展开后续运动与交互。`,
    detailed_description: h3Body(segment, dna, true),
    ...soundFields(dna),
  });

function seedance({ seconds, shots }: Segment, { meta, summary, ...dna }: VideoDna): string {
  // Only the first trajectory is used here. An optional text that is empty yields an empty string,
  // so the pieces can be joined without a filter.
  const lines = shots.map((shot, at) => {
    const [entry, way] = [noteworthyEntry(shot, at), bare(shot.trajectories[0]?.description)];
    return [
      `${shot.relStart}-${shot.relEnd}秒：${entry && `[${entry}] `}`,
      `${shot.shotSize}，${shot.cameraMovement}，${bare(shot.subjectAction)}${way && `（${way}）`}`,
      `，${bare(shot.environmentMotion)}`,
      shot.spoken && `，口播/台词：“${withinQuotes(shot.spoken)}”`,
      shot.audioCue && `，音效：${bare(shot.audioCue)}`,
      "。",
    ].join("");
  });
  return [
    `${seconds}秒，${meta.ratio}，${bare(dna.styleAnchor)}，${bare(summary.subjectSummary)}，${bare(dna.environmentAnchor)}。`,
    ...lines,
    `统一光线与质感：${bare(summary.lightingAndColor)}；${bare(summary.cameraAndLens)}。`,
  ].join("\n");
}

/** Every form of prompt out of one reading; no model is asked for any of them. */
export function compileReversePrompts(dna: VideoDna): ReversePromptResult["prompts"] {
  // Planned once, so segment numbers and times agree in all three forms.
  const planned = groupShotsIntoSegments(dna.shots, dna.meta.analyzeEndSec);
  const written = (write: typeof seedance) =>
    planned.map((segment) => {
      // The shots served only the writers; what is returned is the place of the segment and its
      // text.
      const { shots: _, ...place } = segment;
      return { ...place, text: write(segment, dna) };
    });
  const segments = { h3T2va: written(h3T2va), h3Ref2va: written(h3Ref2va), seedance: written(seedance) };
  return {
    h3T2va: joinPromptParts(segments.h3T2va),
    h3Ref2va: joinPromptParts(segments.h3Ref2va),
    seedance: joinPromptParts(segments.seedance),
    firstFrame: dna.firstFrameImagePrompt,
    i2v: dna.i2vMotionPrompt,
    segments,
  };
}
