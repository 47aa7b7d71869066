import { evaluateSpeechRate } from "../../../../common/planning/replicate/speech-rate";

const WORDS_PER_SECOND = 2.5;
const TOLERANCE = 0.35;

/** Whether a line can be said in its shot: by its words in a script that has blanks, else by its characters. */
export function speechRateOf(spoken: string, seconds = 0) {
  const line = spoken.trim();
  if (!line) return { status: "empty", text: "无台词", tip: "" };
  if (/[\u4e00-\u9fff\u3040-\u30ff\uac00-\ud7af]/.test(line) || !/[a-z]/i.test(line)) {
    const { status, label, chars } = evaluateSpeechRate(line, seconds);
    return { status, text: `${label} · ${chars}字/${seconds}s`, tip: "按中文口播 4.5–5.5 字/秒基线评估" };
  }
  const words = line.split(/\s+/).length;
  const drift = (seconds > 0 ? words / seconds : 0) / WORDS_PER_SECOND - 1;
  const percent = `${Math.round(drift * 100)}%`;
  const [status, label] =
    drift > TOLERANCE
      ? ["fast", `偏快 +${percent}`]
      : drift < -TOLERANCE
        ? ["slow", `偏慢 ${percent}`]
        : ["ok", "贴合"];
  return { status, text: `${label} · ${words}词/${seconds}s`, tip: "按外语口播 2.5 词/秒基线评估" };
}
