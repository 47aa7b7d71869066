/*
 * Builds the complete list of shots from a model's answer, with measurements and stock phrases
 * where the answer is silent. If the answer has no shots, they are made from the motion telemetry
 * or, without that, from the cuts. Each shot then gets its times in order, since its start depends
 * on the end of the one before, and those times decide which measured shot and which heard lines
 * belong to it. Its own prompt is written last, from the finished fields.
 */
import { numberIn, unlessNothing } from "../../../common/lenient-json";
import { sanitizeH3Text, trimEndPunct, withinQuotes } from "../../../common/planning/workshop/clauses";
import { spokenLine } from "../../../common/prompts/turns";
import type { ProbedShot } from "../../../common/records/decomposition";
import type { DnaShot, DnaTrack } from "../../../common/records/reverse-prompt";
import { stretchesOf } from "../../../common/seconds";
import { asNumber, clamp, type Fields, fieldsOf, recordsOf } from "../../../common/values";
import {
  CAMERA_PRIMITIVE_ZH,
  EASING_ZH,
  firstText,
  formatTrackSummary,
  formatTransitionLabel,
  PATH_SHAPE_ZH,
  pointOf,
  rounded,
  spanClock,
} from "../words";
import { type Findings, MAX_DNA_SHOTS } from "./findings";

export const safeText = (most: number, ...values: unknown[]) => sanitizeH3Text(firstText(most, ...values));

/** The transition of a shot that does not simply follow a cut. */
export const noteworthyEntry = (shot: Pick<DnaShot, "transitionIn" | "transitionLabel">, place: number) =>
  place > 0 && !["", "cut", "start", "none"].includes(shot.transitionIn) ? shot.transitionLabel : "";

/** Shots for an answer that has none; what was measured of each is filled in as for any other. */
function measuredShots(summary: Fields, { cuts, motionTelemetry }: Findings, last: number): Fields[] {
  const shared = {
    subjectAction: firstText(120, summary.verdict, "主体在场景中展开连续动作"),
    environmentMotion: "环境光线轻微流动，背景元素保持自然微动",
    lightingMood: firstText(60, summary.lightingAndColor, "自然光照明"),
  };
  // Telemetry brings camera data along with the times; bare cuts give only the times, so the
  // camera gets a stock phrase there.
  if (motionTelemetry?.shots.length) {
    return motionTelemetry.shots.map(({ start, end, camera }) => ({
      ...shared,
      startSec: start,
      endSec: end,
      cameraSpeed: camera.speed || "static",
      cameraMovement: camera.primitiveZh || CAMERA_PRIMITIVE_ZH.get(camera.primitive) || "稳定跟随",
    }));
  }
  // A cut within a quarter of a second of either end would leave a sliver of a shot. With 10
  // seconds and cuts at 0.1, 4 and 9.9, only 4 remains.
  const inner = cuts.filter((cut) => cut > 0.25 && cut < last - 0.25);
  return stretchesOf(inner, last).map(({ start, end }) => ({
    ...shared,
    startSec: start,
    endSec: end,
    cameraMovement: "稳定跟随",
  }));
}

/**
 * Finds the measured shot that shares the most time with the window. For 2 to 5 seconds, a shot
 * from 0 to 3 shares 1 second and one from 3 to 8 shares 2, so the second is taken.
 */
function matchTelemetryForWindow(
  start: number,
  end: number,
  shots: ProbedShot[] = [],
): ProbedShot | undefined {
  // Negative when the two do not touch. An end of 0 is replaced by start plus duration.
  const overlap = (shot: ProbedShot) =>
    rounded(Math.min(end, shot.end || shot.start + shot.duration) - Math.max(start, shot.start), 3);
  // Sorts a copy, because the list belongs to the findings and its order must stay.
  const [most] = [...shots].sort((a, b) => overlap(b) - overlap(a));
  return most && overlap(most) > 0.05 ? most : undefined;
}

/** A song's words are heard too, and nobody in the picture says them. */
function isOnlySung(answer: Fields): boolean {
  const sound = firstText(400, fieldsOf(answer.summary).soundAndMusic);
  const all = `${sound} ${firstText(400, answer.nonDiegeticMusic)}`;
  // Needs a word for music or for missing speech in either text, and no word for speech in the
  // sound summary unless 无 or 没有 stands right before it. So “无口播，配乐” counts as only sung, and
  // “配乐与口播” does not.
  return (
    /配乐|歌曲|演唱|说唱|rap|bgm|无.*(?:口播|对白)/i.test(all) &&
    !/(?<!无|没有)(?:口播|旁白|对白|讲话|说话)/.test(sound)
  );
}

function trackOf(given: Fields, index: number): DnaTrack {
  const [pathShape, easing] = [
    firstText(20, given.pathShape, given.path_shape, "linear"),
    firstText(20, given.easing, "constant"),
  ];
  // The name in our own table goes before the one that came with the track, so equal shapes read
  // alike.
  const track = {
    id: firstText(8, given.id, `T${index + 1}`),
    target: firstText(40, given.target),
    pathShape,
    pathShapeZh: firstText(20, PATH_SHAPE_ZH.get(pathShape), given.path_shape_zh, "位移"),
    from: pointOf(given.from),
    to: pointOf(given.to),
    easing,
    easingZh: EASING_ZH.get(easing) ?? easing,
  };
  // The cleaned values are spread over the given ones, so a summary made here uses the same shape
  // and easing as the fields.
  return {
    ...track,
    description: safeText(140, given.description, formatTrackSummary({ ...given, ...track })),
  };
}

/** The model's word first, then the measurement. */
function movementOf(given: Fields, measured: ProbedShot | undefined, place: number) {
  const [camera, transition] = [fieldsOf(measured?.camera), fieldsOf(measured?.transition)];
  // Both words count as nothing noteworthy in noteworthyEntry, so a shot without any information
  // gets no transition in its prompt.
  const usual = place === 0 ? "start" : "cut";
  const transitionIn = firstText(24, given.transitionIn, transition.type, measured?.transitionIn, usual);
  const transitionDir = firstText(16, given.transitionDir, transition.direction, "none");
  const cameraPrimitive = firstText(32, given.cameraPrimitive, camera.primitive, "static");
  const cameraPrimitiveZh = firstText(
    60,
    CAMERA_PRIMITIVE_ZH.get(cameraPrimitive),
    camera.primitiveZh,
    cameraPrimitive,
  );
  const told = recordsOf(given.trajectories);
  // Told trajectories replace the measured ones as a whole; the two lists are not mixed. The shake
  // level is taken from the measurement alone.
  return {
    cutType: firstText(24, given.cutType, measured?.transitionIn === "jump" ? "jump" : usual),
    transitionIn,
    transitionDir,
    cameraPrimitive,
    cameraPrimitiveZh,
    transitionLabel: formatTransitionLabel(transitionIn, { direction: transitionDir }),
    cameraSpeed: firstText(16, given.cameraSpeed, camera.speed, "medium"),
    speedCurve: firstText(16, given.speedCurve, camera.speedCurve, "constant"),
    shakeLevel: asNumber(camera.shakeLevel),
    cameraMovement: safeText(60, given.cameraMovement, cameraPrimitiveZh),
    trajectories: (told.length > 0 ? told : recordsOf(measured?.trajectories)).slice(0, 3).map(trackOf),
    motionThumbUrl: measured?.motionSheetUrl ?? "",
  };
}

/**
 * Empty parts are dropped before joining, so a missing field leaves no stray punctuation. The
 * index counts from 1, but noteworthyEntry wants a place from 0.
 */
function promptOf(shot: Omit<DnaShot, "singleShotPrompt">, ratio: string): string {
  const sentence = (text: string, lead = "") => text && `${lead}${trimEndPunct(text)}。`;
  const entry = noteworthyEntry(shot, shot.index - 1);
  const ways = shot.trajectories.map(({ description }) => description).filter(Boolean);
  return [
    `${ratio} 画幅，${entry && `经${entry}切入，`}${shot.shotSize}，${shot.cameraMovement}（${shot.cameraPrimitiveZh}）。`,
    sentence(shot.subjectAction),
    sentence(ways.join("；"), "运动轨迹："),
    sentence(shot.environmentMotion),
    sentence(shot.lightingMood),
    shot.spoken && `台词：“${withinQuotes(shot.spoken)}”。`,
  ]
    .filter(Boolean)
    .join(" ");
}

/** Shots that follow each other up to the last second that was looked at, each with all its fields. */
export function normalizeShots(answer: Fields, findings: Findings, last: number): DnaShot[] {
  const summary = fieldsOf(answer.summary);
  const told = recordsOf(answer.shots);
  const given = (told.length > 0 ? told : measuredShots(summary, findings, last)).slice(0, MAX_DNA_SHOTS);
  // Sung words must not end up as lines spoken by somebody in the picture.
  const heard = isOnlySung(answer) ? [] : (findings.transcript?.segments ?? []);
  let cursor = 0;
  return given.map((shot, place) => {
    const isLast = place === given.length - 1;
    // A start told before the end of the previous shot is moved up to it: with the cursor at 4, a
    // told 3.5 becomes 4. The upper bound leaves room for a short last shot.
    const start = rounded(clamp(Math.max(cursor, rounded(numberIn(shot, "startSec"), 3)), 0, last - 0.2), 1);
    // An equal share of what is left, used when the told end is of no use. From 4 to 10 seconds
    // with three shots to go, this one would end at 6.
    const even = start + Math.max(0.8, (last - start) / (given.length - place));
    const wished = rounded(numberIn(shot, "endSec"), 3);
    // The last shot runs to the last second whatever was told. For others, an end no more than
    // 0.15 after the start is ignored, so 4.1 after a start of 4 gives the even share.
    const end = rounded(isLast ? last : Math.min(last, wished > start + 0.15 ? wished : even), 1);
    // A line near a cut belongs to one of the two shots only.
    const from = place > 0 && cursor === start ? start - 0.05 : start - 0.1;
    cursor = end;
    const lines = heard.filter((line) => {
      // The middle of a line decides. At a cut at 5 seconds, the earlier shot takes middles below
      // 4.95 and the next one takes them from there.
      const middle = (line.start + line.end) / 2;
      return middle >= from && (isLast ? middle <= end + 0.5 : middle < end - 0.05);
    });
    // The model's spoken words go before the heard lines. The thumbnail stays empty here and is
    // filled in once the frames have been taken.
    const record = {
      index: place + 1,
      startSec: start,
      endSec: end,
      clock: spanClock(start, end),
      durationSec: Math.max(0.2, rounded(end - start, 1)),
      shotSize: firstText(24, shot.shotSize, "中景"),
      ...movementOf(shot, matchTelemetryForWindow(start, end, findings.motionTelemetry?.shots), place),
      subjectAction: safeText(180, shot.subjectAction, "主体保持连贯动作"),
      environmentMotion: safeText(120, shot.environmentMotion, "背景光线与空气保持自然微动"),
      lightingMood: safeText(80, shot.lightingMood, summary.lightingAndColor),
      spoken: firstText(
        220,
        spokenLine(firstText(220, shot.spoken)),
        lines.map(({ text }) => text).join(" "),
      ),
      audioCue: unlessNothing(firstText(80, shot.audioCue)),
      thumbUrl: "",
    };
    return { ...record, singleShotPrompt: promptOf(record, findings.ratio) };
  });
}
