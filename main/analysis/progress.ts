/*
 * Reads log lines one by one and keeps the stage and the highest percentage reached so far. Lines
 * without a known meaning are passed over in silence.
 */
import type { AnalysisProgress } from "../../common/records/decomposition";

export type Tell = (progress: AnalysisProgress) => void;

/** Turns an engine's log into a bar that never goes back. */
export function progressTracker(tell: Tell) {
  const state = { stage: "读容器信息", percent: 0.02 };
  let [total, done] = [0, 0];
  // With 8 shots announced and 2 done, share(0.1, 0.72, 0.4) gives 0.1 + 0.72 * 2 / 8 = 0.28.
  // While the total is still 0, the fixed third value avoids a division by zero.
  const share = (base: number, size: number, unknown: number) =>
    total ? base + (size * done) / total : unknown;

  function meaningOf(line: string): { stage?: string; percent: number } | undefined {
    // Must come first: such a line may also contain an error word.
    if (/RapidOCR|onnxruntime|text detection result is empty/i.test(line)) return undefined;
    const detected = /detected (\d+) shots/.exec(line);
    if (detected) {
      total = Number(detected[1]);
      return { stage: "切镜与逐镜取证", percent: 0.1 };
    }
    if (line.includes("packaging layer"))
      return { stage: "读字幕、花字与贴纸", percent: share(0.06, 0.7, 0.3) };
    if (/shot_\d+\b.*\bdet=/.test(line)) {
      done += 1;
      return { percent: share(0.1, 0.72, 0.4) };
    }
    if (/writing report|write_reports|"report"/.test(line)) return { stage: "写报告", percent: 0.9 };
    if (line.startsWith("done in")) return { stage: "完成", percent: 1 };
    // An error is told at the present stage and percentage.
    return /Traceback|Error:|ERROR/.test(line) ? state : undefined;
  }

  tell({ ...state, line: "开始拆解" });
  return (line: string) => {
    const meaning = meaningOf(line);
    if (!meaning) return;
    state.stage = meaning.stage ?? state.stage;
    state.percent = Math.min(1, Math.max(state.percent, meaning.percent));
    tell({ ...state, line });
  };
}
