/*
 * Writes the message that accompanies the contact sheets to the vision model. Facts about the film
 * and its pictures come first, then cuts, camera telemetry, speech and forensic hints, and last
 * the shape of the answer. Each helper returns finished lines, and the optional blocks return none
 * when there is nothing to tell, so no empty heading is left behind.
 */
import type { ProbedShot } from "../../../common/records/decomposition";
import { asNumber, cutTo } from "../../../common/values";
import {
  CAMERA_PRIMITIVE_ZH,
  EASING_ZH,
  firstText,
  formatTrackSummary,
  formatTransitionLabel,
} from "../words";
import { type Findings, MAX_DNA_SHOTS } from "./findings";
import type { SheetWindow } from "./sheets";
import { ANSWER_SHAPE, OVERLAY_NOTE } from "./vision-texts";

const NO_CUTS =
  "本地未检测到明显硬切（可能为长镜头、缓变叠化或连续一镜到底；若你在拼图里看到换景或跳切，请按实际观察切分镜头）。";

function telemetryLine({ index, start, end, duration, camera, beats, ...shot }: ProbedShot): string {
  // The probe's own Chinese name wins, then the table's, then the raw code, so an unknown move is
  // still named.
  const move = firstText(
    60,
    camera.primitiveZh,
    CAMERA_PRIMITIVE_ZH.get(camera.primitive),
    camera.primitive,
    "固定/未知",
  );
  // Shake below 0.45 is left out; 0.45 itself is told as 45%.
  const shake = asNumber(camera.shakeLevel);
  const manner = [
    firstText(16, camera.speed, "static"),
    firstText(16, EASING_ZH.get(camera.speedCurve), camera.speedCurve),
    shake >= 0.45 && `手持抖动${Math.round(shake * 100)}%`,
  ];
  const tracks = shot.trajectories.map(formatTrackSummary).filter(Boolean).join("；");
  return [
    `- 镜#${index} [${start.toFixed(2)}s–${end.toFixed(2)}s, 时长${duration.toFixed(2)}s]`,
    `入画:${formatTransitionLabel(shot.transitionIn, shot.transition)}`,
    `实测运镜:${move}(${manner.filter(Boolean).join("·")})`,
    `轨迹:${tracks || "前景局部微动/无大跨度位移"}`,
    ...(beats.length > 0 ? [`节拍/卡点:${beats.slice(0, 4)}`] : []),
  ].join(" | ");
}

/**
 * Timed segments are preferred, at most 30 of them. Without any, the plain text is used, cut to
 * 800. A missing transcript falls to the defaults and yields nothing.
 */
function spokenLines({ text = "", segments = [] }: Partial<Findings["transcript"]> = {}): string[] {
  if (segments.length === 0) return text.trim() ? [`【原片音频转写全文】${cutTo(text.trim(), 800)}`] : [];
  const lines = segments
    .slice(0, 30)
    .map((one) => `- [${one.start.toFixed(1)}s–${one.end.toFixed(1)}s] ${one.text.trim()}`);
  return ["【原片音频 ASR 转写台词（带时间戳）】", ...lines];
}

function forensicLines(forensics: Findings["forensics"]): string[] {
  if (!forensics) return [];
  const { verdict, aspects, packaging } = forensics.summary;
  // Ratios are fractions, so 0.35 is told as 35%. An entry whose text is empty loses its line
  // below.
  const told = {
    结论: verdict,
    构成比例: forensics.mix.map(({ labelZh, ratio }) => `${labelZh} ${Math.round(ratio * 100)}%`).join("、"),
    拍法与剪辑线索: aspects.slice(0, 4).join("；"),
    包装层: packaging.slice(0, 4).join("；"),
  };
  const lines = Object.entries(told).flatMap(([name, text]) => (text ? `- ${name}：${text}` : []));
  return ["【diz-ozodo 像素级取证摘要（供参考）】", ...lines];
}

/**
 * The pictures must be attached in the order told here: the sheets by time, then the overlay,
 * which takes the number after the last sheet.
 */
export function buildVlmUserPrompt(findings: Findings, sheets: SheetWindow[]): string {
  const { meta, ratio, cuts, motionTelemetry } = findings;
  // Only the first MAX_DNA_SHOTS shots are described, while the cut line further down lists every
  // cut.
  const measured = motionTelemetry?.shots.slice(0, MAX_DNA_SHOTS).map(telemetryLine) ?? [];
  return [
    `请解析这条视频（总时长 ${meta.durationSec.toFixed(1)} 秒，分辨率 ${meta.width}×${meta.height}，推荐画幅 ${ratio}，${meta.hasAudio ? "包含音轨" : "无音轨"}）。`,
    `附图说明：前 ${sheets.length} 张为按时间顺序拼接的「高密度带时间码关键帧联系表」（每格左上角有白色时间码，按从左到右、从上到下阅读）：`,
    ...sheets.map(
      ({ index, startSec, endSec, cols, rows }) =>
        `- 关键帧图 ${index}：覆盖 ${startSec.toFixed(1)}s – ${endSec.toFixed(1)}s（${cols}列×${rows}行）`,
    ),
    ...(motionTelemetry?.motionStoryboardUrl ? [`- 附图 ${sheets.length + 1} ${OVERLAY_NOTE}`] : []),
    cuts.length > 0
      ? `本地检测到的切镜边界时间（秒，共 ${cuts.length} 处切点 / ${cuts.length + 1} 镜）：${cuts.map((cut) => cut.toFixed(2)).join("、")}`
      : NO_CUTS,
    ...(measured.length > 0
      ? ["【本地光流与切镜遥测数据（供逐镜精准定性，务必与视觉叠画图互相印证）】", ...measured]
      : []),
    ...spokenLines(findings.transcript),
    ...forensicLines(findings.forensics),
    "",
    "请严格按以下 JSON Schema 输出（所有内容使用简体中文；对白 spoken 保留原片实际语种）：",
    JSON.stringify(ANSWER_SHAPE, null, 2),
  ].join("\n");
}
