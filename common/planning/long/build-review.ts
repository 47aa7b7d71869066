/*
 * Compares the measured lengths and segment count of a stitched film with its plan and words the
 * outcome for the user. Small verdict functions each return a level and a detail, and reviewBuild
 * turns these into checks, counts them by level and sums them up. Missing numbers do not throw:
 * they fall back to defaults, and a check without usable data is left out or passes.
 */
import { asNumber, hundredths } from "../../values";

/* A stitched film against its plan, in what can be measured. The pictures are the user's to judge. */

export interface ReviewCheck {
  id: "duration" | "segments" | "audio" | "shot-duration";
  level: "ok" | "warn" | "error";
  label: string;
  detail: string;
}

export interface BuildReview {
  ok: boolean;
  checks: ReviewCheck[];
  summary: string;
}

/**
 * In seconds, and still within bounds when met exactly: 10s planned and 10.5s measured pass, 10.7s
 * warns.
 */
const TOLERANCE = 0.6;

type Verdict = [ReviewCheck["level"], string];

const apart = (a: unknown, b: unknown) => hundredths(Math.abs(asNumber(a) - asNumber(b)));

function lengthVerdict(planned: number, actual: number): Verdict {
  if (!actual) return ["error", "读不出成片时长"];
  if (planned && apart(planned, actual) > TOLERANCE) return ["warn", `计划 ${planned}s，实际 ${actual}s`];
  return ["ok", `${actual}s`];
}

function soundVerdict(sound: number, picture: number): Verdict {
  if (!sound) return ["warn", "没有检测到音轨"];
  // Signed on purpose: sound that outlasts the picture passes, only sound that ends too early
  // warns.
  return hundredths(picture - sound) > TOLERANCE
    ? ["warn", `音轨 ${sound}s 短于画面 ${picture}s`]
    : ["ok", `${sound}s`];
}

function clipsVerdict(differences: number[]): Verdict {
  const worst = Math.max(0, ...differences);
  if (worst <= TOLERANCE) return ["ok", "每段都与计划一致"];
  return ["warn", `第 ${differences.indexOf(worst) + 1} 段与计划差 ${worst}s`];
}

export function reviewBuild({
  plan = {},
  result = {},
  audioExpected = false,
}: {
  plan?: { total?: number; shots?: { span?: number }[] };
  result?: { durationSec?: number; segments?: number; audioSec?: number; shotDurations?: number[] };
  audioExpected?: boolean;
} = {}): BuildReview {
  const { shots = [] } = plan;
  const { shotDurations = [] } = result;
  const actual = hundredths(asNumber(result.durationSec));
  // A count that is missing or 0 falls back to the plan, so this check then passes.
  const stitched = result.segments || shots.length;
  const checks: ReviewCheck[] = [];
  const add = (id: ReviewCheck["id"], label: string, [level, detail]: Verdict) =>
    checks.push({ id, level, label, detail });

  add("duration", "成片时长", lengthVerdict(hundredths(asNumber(plan.total)), actual));
  add(
    "segments",
    "段数",
    stitched === shots.length
      ? ["ok", `${stitched} 段`]
      : ["warn", `计划 ${shots.length} 段，实际缝合 ${stitched} 段`],
  );
  if (audioExpected) add("audio", "音轨", soundVerdict(hundredths(asNumber(result.audioSec)), actual));
  // Lengths are paired by position, so with unequal counts they would be held against the wrong
  // shots.
  if (shotDurations.length === shots.length) {
    add(
      "shot-duration",
      "分段时长",
      clipsVerdict(shots.map(({ span }, at) => apart(span, shotDurations[at]))),
    );
  }

  const [errors, warns] = ["error", "warn"].map(
    (level) => checks.filter((check) => check.level === level).length,
  );
  const summary = errors ? `${errors} 项失败` : warns ? `${warns} 项需要复看` : "技术项全部通过";
  // Warnings alone make this false, too, though the summary names them only where nothing has
  // failed.
  return { ok: errors + warns === 0, checks, summary };
}
