import type { FilmMode, FilmSource } from "../../models/longfilm";
import { longformModelInfo } from "../../models/segment-models";
import type { GenerationRecord, Scene } from "../../models/types";
import { type CheckedShot, type PlanCheck, validatePlan } from "./plan-check";
import type { AudioSource, ClipEvidence } from "./records";

export interface Preflight {
  node: GenerationRecord;
  mode: FilmMode;
  plan: { shots: (CheckedShot & { text?: string })[]; total: number };
  source?: FilmSource;
  audioSource?: AudioSource;
  hasSourceAudio?: boolean;
  ttsAvailable?: boolean;
  /** That of a re-shoot. */
  modelId?: string;
  /** What is said in its source. */
  heard?: string;
}

/** All that is said in a plan, wherever its cuts are. */
export const wordsOf = ({ shots }: { shots: { text?: string }[] }) =>
  shots.map(({ text = "" }) => text.replace(/\s/g, "")).join("");

/** What would otherwise show only when the segments are sent. */
export function longformPreflight(scene: Scene, asked: Preflight): PlanCheck {
  const { node, mode, plan, source, audioSource, hasSourceAudio, ttsAvailable } = asked;
  const model = longformModelInfo(scene, node, mode, asked.modelId, source);
  const { label, caps } = model;
  const continues = (mode === "chain" || mode === "hybrid") && Boolean(caps.maxRefVideos);
  const videos = source === "ref" || continues ? 1 : 0;
  const window = videos ? caps.refVideoMaxSeconds : undefined;
  const check = validatePlan({
    plan,
    model,
    caps: { ...caps, refVideoMaxSeconds: window },
    refs: { videos, images: 1 },
    audio: { mode: audioSource, hasSourceAudio, ttsAvailable },
  });

  const note = (code: string, message: string) => ({ code, message, shotIndex: -1 });
  if (model.modelId !== node.modelId) {
    // Nobody has chosen one for a film that was imported.
    const own = node.model || node.modelId;
    const why = own ? `，因原选「${own}」不满足该模式硬能力要求` : "";
    const message = `分段将用「${label}」（单段最多 ${model.maxSeconds} 秒${why}）`;
    check.infos.unshift(note("MODEL_SWITCH", message));
  }
  if (window)
    check.infos.push(
      note("REF_WINDOW_MODEL", `${label} 参考视频窗口为 ${window} 秒，分段已自动收在这个区间内`),
    );
  if (asked.heard !== undefined && wordsOf(plan) !== asked.heard)
    check.infos.unshift(
      note("OWN_WORDS", "成片放的是原片的声音：改过的台词只影响口型，听不到。要说新台词，请用「复刻分镜」"),
    );
  if (source === "script")
    check.infos.push(note("SCRIPT_AUDIO", "旁白先念成母带再分段，画面长度等于念白长度"));
  return check;
}

/** A lesser plan is no error, but it may not pass unnoticed. */
export const needsAcknowledgement = ({ ok, warnings }: PlanCheck, analysis?: ClipEvidence | null) =>
  ok && (warnings.length > 0 || (Boolean(analysis) && analysis?.mode !== "visual"));

/** Why a plan cannot be laid; nothing when it can. */
export function refusalOf(check: PlanCheck, analysis: ClipEvidence | null | undefined, isAccepted = false) {
  if (!check.ok) return check.errors[0]?.message || "生成前检查没通过";
  if (needsAcknowledgement(check, analysis) && !isAccepted)
    return "这份计划有降级项：勾选「我知道上面这些是降级方案」再继续";
  return undefined;
}
