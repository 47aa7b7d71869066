/*
 * Measures a planned film against its length, the limits of its video model and its sound
 * settings, and sorts what it finds into errors, warnings and infos. `validatePlan` is the way in:
 * it makes one reporter for each list and hands these to the helpers, which return nothing and
 * only report. An empty shot table ends the check at once, since the later checks are about shots.
 * Most limits are optional, and one that is left out either falls back to a default or switches
 * its check off.
 */
import type { VideoCaps } from "../../models/types";
import { asNumber, hundredths, sum } from "../../values";
import type { PlacedShot } from "../shot-schedule";

/* What would fail at submission, or quietly spoil the film. The check only tells; it changes nothing. */

export interface PlanIssue {
  code: string;
  /**
   * Where the text numbers a shot it counts from 1, while `shotIndex` counts from 0: the shot at
   * index 2 is told as 第 3 段.
   */
  message: string;
  /** -1 for the whole plan. */
  shotIndex: number;
}

export interface PlanCheck {
  ok: boolean;
  errors: PlanIssue[];
  warnings: PlanIssue[];
  /**
   * `refusalOf` does not look at these, so a finding that must hold up the user belongs in one of
   * the other two lists.
   */
  infos: PlanIssue[];
}

export interface CheckedShot extends Partial<PlacedShot> {
  chars?: number;
  cuts?: unknown[];
  cutReason?: string;
  boundaryBasis?: { level?: string } | null;
}

export interface PlanCheckInput {
  plan?: { shots?: CheckedShot[]; total?: number };
  model?: { label?: string; minSeconds?: number; maxSeconds?: number; tierMax?: number };
  caps?: Partial<VideoCaps>;
  /** What each generation will carry. */
  refs?: { videos?: number; images?: number };
  audio?: { mode?: string; ttsAvailable?: boolean; hasSourceAudio?: boolean };
  target?: number;
}

type Report = (code: string, message: string, shotIndex?: number) => void;

const spanOf = (shot: CheckedShot) => hundredths(asNumber(shot.span));
/** Compared in hundredths, so that 15.05 does not exceed 15 by more than 0.05. */
const exceeds = (value: number, bound: number, by: number) => hundredths(value - bound) > by;

function checkLengths(shots: CheckedShot[], { plan, target, model, caps }: PlanCheckInput, error: Report) {
  // `||` lets the target stand in when the plan's total comes out as 0. If that is 0 as well,
  // there is nothing to compare with and coverage is not checked.
  const total = hundredths(asNumber(plan?.total) || asNumber(target));
  const covered = hundredths(sum(shots.map(spanOf)));
  // For a film of 60s, shots that add up to 59.8s still pass; 59.79s is reported.
  if (total > 0 && exceeds(Math.abs(covered - total), 0, 0.2)) {
    error("COVERAGE", `分镜合计 ${covered}s，与成片时长 ${total}s 对不上`);
  }
  // After `slice(1)` the callback's index is that of the shot before, so each start is held
  // against the preceding end. The absolute value catches overlaps as well as gaps.
  const gaps = shots
    .slice(1)
    .map((shot, before) => Math.abs(asNumber(shot.start) - asNumber(shots[before].end)));
  if (gaps.some((gap) => exceeds(gap, 0, 0.05))) error("GAP", "分镜之间有缺口或重叠，缝合会错位");

  // The model's own limits go before those of `caps`, and a 0 counts as not given. With 5 to 15s
  // and a `tierMax` of 10, a shot may ask for 5 to 10s.
  const min = Math.max(1, model?.minSeconds || caps?.duration?.min || 4);
  const max = Math.max(min, model?.maxSeconds || caps?.duration?.max || 30);
  const ceiling = Math.min(max, model?.tierMax || max);
  shots.forEach((shot, at) => {
    const [name, seconds, span] = [`第 ${at + 1} 段`, asNumber(shot.seconds), spanOf(shot)];
    if (seconds < min) error("SHOT_TOO_SHORT", `${name} ${seconds}s 低于模型下限 ${min}s`, at);
    if (seconds > ceiling)
      error("SHOT_TOO_LONG", `${name} ${seconds}s 超过当前模型/清晰度上限 ${ceiling}s`, at);
    // `seconds` is what is ordered and `span` what the film needs of it. Only a shortfall is
    // reported: ordering 5s for a span of 4.2s is fine.
    if (exceeds(span, seconds, 0.05)) {
      error("SHOT_TRUNCATE", `${name}提交 ${seconds}s 短于成片需要的 ${span}s，末尾会补帧卡住`, at);
    }
  });
}

function checkReferences(
  shots: CheckedShot[],
  { model, caps = {}, refs = {} }: PlanCheckInput,
  error: Report,
) {
  // `images` has no default on purpose of the last check below: a count that is not given raises
  // no error there, a count of 0 does.
  const { videos = 0, images } = refs;
  const { maxRefVideos, maxRefImages, refVideoMaxSeconds: window } = caps;
  if (maxRefVideos === 0 && videos > 0) {
    error("REF_VIDEO_UNSUPPORTED", `${model?.label || "当前模型"} 不接收参考视频，切片会被丢掉`);
  }
  // A limit of 0 is falsy and was reported above, so the same videos are not reported twice.
  if (maxRefVideos && videos > maxRefVideos) {
    error("REF_VIDEO_COUNT", `参考视频 ${videos} 段，模型最多 ${maxRefVideos} 段`);
  }
  shots.map(spanOf).forEach((span, at) => {
    if (!window || !exceeds(span, window, 0.05)) return;
    error("REF_WINDOW", `第 ${at + 1} 段 ${span}s 超过参考视频窗口 ${window}s，后半段模型看不到`, at);
  });
  if (images && maxRefImages !== undefined && images > maxRefImages) {
    error("REF_IMAGE_COUNT", `参考图 ${images} 张，模型最多 ${maxRefImages} 张`);
  }
  if (caps.refImageRequired && images === 0) {
    error("REF_IMAGE_REQUIRED", `${model?.label || "这个模型"} 至少需要 1 张参考图`);
  }
}

function remarkOnShots(shots: CheckedShot[], warn: Report, inform: Report) {
  shots.forEach((shot, at) => {
    // A span of 0 is taken as 1s, and none counts as less than 0.5s, which keeps the division
    // finite. 20 characters in 3s give 6.7 a second and are reported; 19 give 6.3 and are not.
    const rate = asNumber(shot.chars) / Math.max(0.5, spanOf(shot) || 1);
    if (rate > 6.5)
      warn("DIALOGUE_DENSE", `第 ${at + 1} 段每秒 ${rate.toFixed(1)} 个字，念白可能赶不上画面`, at);
  });
  const count = shots.length;
  if (count > 24) warn("MANY_SHOTS", `${count} 段意味着 ${count} 次生成，请核对分段数量和视频额度`);
  // Zeros are dropped, so the length of `inner` is the number of shots with cuts: counts of 0, 2
  // and 3 tell of 2 shots and 5 cuts.
  const inner = shots.map(({ cuts }) => cuts?.length ?? 0).filter(Boolean);
  if (inner.length > 0) {
    inform(
      "MULTISHOT",
      `${inner.length} 段在一条生成内含 ${sum(inner)} 个剪辑点，靠 [Shot N] 表达；刀刀是否切得出来，要看成片`,
    );
  }
  const forced = shots.filter(({ cutReason }) => cutReason === "model-limit").length;
  if (forced > 0) warn("MODEL_LIMIT_CUT", `有 ${forced} 处是按模型上限硬切的，接缝可能看得出来`);
  // The first shot is left out because no cut comes before it.
  const blind = shots.slice(1).filter(({ boundaryBasis }) => boundaryBasis?.level === "none").length;
  if (blind > 0) inform("NO_EVIDENCE_CUT", `有 ${blind} 处切点没有内容证据（只有模型上限）`);
  if (count === 1) inform("SINGLE_SHOT", "整条当作一次生成，接缝和重复起步价都省了");
}

export function validatePlan(input: PlanCheckInput = {}): PlanCheck {
  const found: Omit<PlanCheck, "ok"> = { errors: [], warnings: [], infos: [] };
  // The lists must stand in the same order as the names on the left, or findings land under the
  // wrong severity.
  const [error, warn, inform] = [found.errors, found.warnings, found.infos].map(
    (list): Report =>
      (code, message, shotIndex = -1) =>
        list.push({ code, message, shotIndex }),
  );
  const shots = input.plan?.shots ?? [];
  if (shots.length === 0) {
    error("NO_SHOTS", "分镜表是空的，没有可提交的内容");
    return { ok: false, ...found };
  }
  checkLengths(shots, input, error);
  checkReferences(shots, input, error);
  const { mode, ttsAvailable, hasSourceAudio } = input.audio ?? {};
  // Compared with `false`, so that a caller who does not know, and leaves the field out, gets no
  // finding.
  if (mode === "narration" && ttsAvailable === false)
    error("NO_TTS", "要生成旁白母带，但当前没有可用的 TTS 配置");
  if (mode === "original" && hasSourceAudio === false)
    warn("NO_SOURCE_AUDIO", "原片没有音轨，成片只会出画面");
  remarkOnShots(shots, warn, inform);
  // Warnings leave `ok` true; `needsAcknowledgement` asks the user about them.
  return { ok: found.errors.length === 0, ...found };
}
