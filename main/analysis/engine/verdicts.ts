/*
 * Decides how a shot was made, first from measurements and later, if there is one, from a
 * reviewer's answer. verdictOf averages the steps' shares and tries its rules from the strictest
 * on, leaving the label unknown when none holds. withReview then replaces that verdict, except
 * where measurement has shown a still picture.
 */
import { LABEL_ZH, LABELS, type ProductionLabel } from "../../../common/records/decomposition";
import { rounded } from "../words";
import { mean } from "./camera";
import type { Shot } from "./shots";

/** How a shot's picture was made. */
export interface Verdict {
  label: ProductionLabel | "unknown";
  label_zh: string;
  /**
   * From 0 to 1 for measured labels; 0 stands for undecided.
   */
  confidence: number;
  probs: Partial<Record<ProductionLabel, number>>;
  decided_by: string;
  uncertain?: string;
  disputed?: string;
  measured: string[];
  seen?: string[];
}

export interface ReviewAnswer {
  id: string;
  label_probs: Partial<Record<ProductionLabel, number>>;
  evidence: string[];
  description: string;
}

/**
 * A shot with fewer steps is left unknown, however clear its numbers look.
 */
const FEWEST_STEPS = 3;
const percent = (share: number) => `${Math.round(share * 100)}%`;

const measuredAs = (label: ProductionLabel, confidence: number, measured: string[]): Verdict => ({
  label,
  label_zh: LABEL_ZH[label],
  confidence,
  measured,
  probs: { [label]: confidence },
  decided_by: "测量",
});

/** Only what pixels can prove; whether a moving picture was filmed or generated takes a look. */
export function verdictOf({ steps, camera, brightness }: Shot): Verdict {
  const [flat, frozen, changed] = (["flat", "frozen", "changed"] as const).map((name) =>
    mean(steps.map((step) => step[name])),
  );
  const moves = `运镜：${camera.primitiveZh}，局部运动占画面 ${percent(camera.localMotionRatio)}`;
  if (steps.length >= FEWEST_STEPS) {
    // Has to come first: an unchanging title card is often flat and frozen as well and would
    // otherwise end as code_render.
    if (changed < 0.001 && frozen > 0.8) return measuredAs("static_hold", 0.95, ["整个镜头的画面没有变化"]);
    if (camera.kenburnsScore >= 0.5) {
      // A score of 0.5 gives 0.725, and a score of 1 gives 0.95.
      return measuredAs("still_motion", rounded(0.5 + camera.kenburnsScore * 0.45, 3), [
        "整幅画面一起平移或缩放，扣除后没有剩余运动",
        moves,
      ]);
    }
    if (flat > 0.4 && frozen > 0.6) {
      const plain = [`${percent(flat)} 的画面是纯色，${percent(frozen)} 逐像素不变`, moves];
      // A light ground with much small print on it.
      if (brightness > 180 && flat < 0.8)
        return measuredAs("screen_capture", 0.6, [...plain, "大面积浅色底，细节密集"]);
      return measuredAs("code_render", 0.65, plain);
    }
  }
  return {
    label: "unknown",
    label_zh: "待看图判定",
    confidence: 0,
    probs: {},
    decided_by: "",
    measured: [moves],
    uncertain: "只凭测量分不出实拍、AI 生成和渲染",
  };
}

/** A model sees only a few stills, so it cannot overrule the measurement that nothing moves. */
export function withReview(verdict: Verdict, answer: ReviewAnswer, by: string): Verdict {
  const chance = (label: ProductionLabel) => answer.label_probs[label] ?? 0;
  // Only a greater chance replaces the best so far, so a tie goes to the label that stands earlier
  // in LABELS.
  const label = LABELS.reduce((best, one) => (chance(one) > chance(best) ? one : best));
  const seen = [answer.description, ...answer.evidence].filter(Boolean);
  if (verdict.label === "static_hold" || verdict.label === "still_motion") {
    // Label and confidence stay as measured; a differing answer is only noted as a dispute.
    return { ...verdict, seen, disputed: label === verdict.label ? "" : `看图判断为${LABEL_ZH[label]}` };
  }
  const { measured } = verdict;
  // Built anew and not spread from the old verdict, so the note that measuring was not enough
  // disappears.
  return {
    label,
    label_zh: LABEL_ZH[label],
    confidence: chance(label),
    probs: answer.label_probs,
    decided_by: by,
    measured,
    seen,
  };
}
