/*
 * Brings a model's loose answer into a record that the prompt compiler can read without checking
 * for gaps. The duration and the part that was looked at are settled first, then the shots, and
 * then the summary, whose stock sentences quote counts, moves and transitions from those shots.
 * The prompts for the first frame and its motion come last, because their substitutes are put
 * together from the summary and the first shot.
 */
import { inCamelCase } from "../../../common/lenient-json";
import { trimEndPunct } from "../../../common/planning/workshop/clauses";
import type { DnaShot, VideoDna } from "../../../common/records/reverse-prompt";
import { type Fields, fieldsOf } from "../../../common/values";
import { firstText, rounded } from "../words";
import { normalizeShots, safeText } from "./dna-shots";
import type { Findings } from "./findings";
import { MAX_LOOK_SECONDS } from "./sheets";

const USUAL_SOUND =
  "贴合当前空间的自然环境底噪，伴随主体动作时的物理接触声与轻微呼吸声，声场随距离自然变化。";

function summaryOf(
  told: Fields,
  shots: DnaShot[],
  { ratio, meta, forensics }: Findings,
  last: number,
): VideoDna["summary"] {
  const count = shots.length;
  // For 30 seconds in 12 shots this says 2.5. It divides by the number of shots, so the list must
  // not be empty.
  const pace = `平均 ${(last / count).toFixed(1)} 秒/镜`;
  // The first shot is left out because nothing comes before it to be joined to. The set names each
  // kind of transition once.
  const joints = [...new Set(shots.slice(1).map(({ transitionLabel }) => transitionLabel))].join("、");
  const moves = [...new Set(shots.map(({ cameraPrimitiveZh }) => cameraPrimitiveZh))];
  const editing = joints ? `全片共 ${count} 镜，含 ${joints} 等转场衔接` : `共 ${count} 镜连续剪辑，${pace}`;
  return {
    verdict: safeText(140, told.verdict, forensics?.summary.verdict, "短视频连续镜头创作"),
    productionMethod: firstText(60, told.productionMethod, forensics?.mix[0]?.labelZh, "视觉推理判断"),
    subjectSummary: safeText(140, told.subjectSummary, "画面核心主体"),
    hookAnalysis: firstText(120, told.hookAnalysis, "开场直接进入核心画面或冲突动作"),
    pacingStyle: firstText(140, told.pacingStyle, `共 ${count} 镜，${pace}`),
    editingBreakdown: firstText(160, told.editingBreakdown, editing),
    cameraAndLens: safeText(
      160,
      told.cameraAndLens,
      `${ratio} 常规焦段拍摄，${moves.slice(0, 2).join("与")}`,
    ),
    trajectorySummary: safeText(
      160,
      told.trajectorySummary,
      `主要采用${moves.slice(0, 3).join(" / ")}运镜配合前景主导轨迹推进`,
    ),
    lightingAndColor: safeText(140, told.lightingAndColor, "自然光与环境实用光结合，色彩还原真实"),
    packagingAndEffects: firstText(
      160,
      told.packagingAndEffects,
      "以原生画面为主，如需文字/字幕建议后期剪辑叠加",
    ),
    soundAndMusic: firstText(
      140,
      told.soundAndMusic,
      meta.hasAudio ? "包含环境声与人声/配乐层次" : "无音轨纯画面",
    ),
  };
}

/** Whatever a model answered, as a record in which every field is there, bounded and fit for a prompt. */
export function normalizeVideoDna(given: unknown, findings: Findings): VideoDna {
  const answer = fieldsOf(inCamelCase(given));
  const { meta, ratio } = findings;
  // A duration of 0 is taken as 15 seconds, and nothing counts as shorter than 1, so the shots
  // have a stretch to lie in.
  const durationSec = Math.max(1, rounded(meta.durationSec || 15, 2));
  const last = Math.min(durationSec, MAX_LOOK_SECONDS);
  // Shots are bounded by last, not by the full duration, since nothing after it was shown to the
  // model.
  const shots = normalizeShots(answer, findings, last);
  const summary = summaryOf(fieldsOf(answer.summary), shots, findings, last);
  const styleAnchor = safeText(
    140,
    answer.styleAnchor,
    `${ratio} 实拍质感，色彩真实自然，有界高光与自然景深`,
  );
  const environmentAnchor = safeText(120, answer.environmentAnchor, "真实生活或工作场景空间");
  // Both substitute prompts below read this shot, so normalizeShots has to return at least one.
  const [first] = shots;
  const way = trimEndPunct(first.trajectories[0]?.description);
  return {
    meta: {
      ...meta,
      durationSec,
      analyzeEndSec: rounded(last, 1),
      truncated: durationSec > MAX_LOOK_SECONDS + 0.5,
      ratio,
    },
    summary,
    styleAnchor,
    environmentAnchor,
    firstFrameImagePrompt:
      safeText(450, answer.firstFrameImagePrompt) ||
      `${summary.subjectSummary}，处于${environmentAnchor}，${first.shotSize}构图，${first.subjectAction}，${summary.lightingAndColor}，${styleAnchor}，${summary.cameraAndLens}。`,
    i2vMotionPrompt:
      safeText(480, answer.i2vMotionPrompt) ||
      `以首帧构图起幅，${first.cameraMovement}，${first.subjectAction}${way && `，${way}`}；同时${first.environmentMotion}，整体保持光线与主体外观连贯自然。`,
    overallSoundscape: safeText(360, answer.overallSoundscape, meta.hasAudio ? USUAL_SOUND : "") || "N/A",
    nonDiegeticMusic: safeText(200, answer.nonDiegeticMusic) || "N/A",
    shots,
  };
}
