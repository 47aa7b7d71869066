// What the agent lays on the canvas with its own tools. Nothing here touches a canvas.
import { entriesOf, paramsOf, type ShotRecord, type ShotsDoc, totalOf } from "../study/document";
import { entryOf } from "../study/markup";
import { isNumber, median, round2 } from "../study/numbers";
import { type AnalysisState, checkTiming } from "./state";

const PRECISION_LABELS = {
  measured: "工具测量；仍需画面复核",
  estimated: "时间估算草稿",
  unknown: "时间未知草稿",
};
/**
 * The order has to match the cells that rowOf returns, as headings and rows are joined by position
 * alone.
 */
const COLUMNS = [
  "镜号",
  "时间段 / 时长",
  "景别 / 类别",
  "运镜",
  "画面",
  "台词 / 文字",
  "节奏",
  "证据 / 置信度",
];

/**
 * Gathers what is known about one shot. Missing classifications become null and missing texts
 * become empty strings, and rowOf relies on that difference when it picks a placeholder. The two
 * frame paths are candidates built from the id; nothing here looks for the files.
 */
function cardOf(shot: ShotRecord, state: AnalysisState, frameDir: string) {
  const { id, start, end, seconds } = shot;
  // All three numbers are needed; with one missing both intervals are null, so half a timing is
  // not passed on.
  const isTimed = [start, end, seconds].every(isNumber);
  // Shot times count from the start of the analysed range. With an offset of 12.5, a start of 1.2
  // becomes 13.7 in the source.
  const offset = state.source.rangeStartSeconds;
  const evidence = entryOf(state.shotEvidence ?? {}, id);
  return {
    key: `shot-${id}`,
    shotId: id,
    analysisInterval: isTimed ? { start, end, seconds } : null,
    sourceInterval: isTimed ? { start: round2(offset + start), end: round2(offset + end) } : null,
    timingStatus: state.timing.status,
    size: shot.size || null,
    category: shot.category || null,
    camera: shot.camera || null,
    description: shot.frame || "",
    audio: shot.audio || "",
    onscreenText: shot.onscreenText || "",
    rhythm: shot.rhythm || null,
    rhythmNote: shot.rhythmNote || "",
    note: shot.note || "",
    confidence: evidence?.confidence || "unverified",
    audioSource: evidence?.audioSource || "unavailable",
    uncertainty: evidence?.uncertainty || "",
    frameCandidates: [`${frameDir}/${id}a.jpg`, `${frameDir}/${id}b.jpg`],
    visualEvidence: entriesOf(evidence?.visual),
  };
}

/**
 * Turns a card into eight cells in the order of COLUMNS. Times that were not measured carry a
 * prefix marking them as estimates, and a shot without an interval says that it still has to be
 * measured.
 */
function rowOf(card: ReturnType<typeof cardOf>): string[] {
  const time = card.analysisInterval;
  const guessed = card.timingStatus === "measured" ? "" : "估算 ";
  return [
    card.shotId,
    time ? `${guessed}${time.start}–${time.end}s / ${time.seconds}s` : "待测量",
    `${card.size ?? "待确认"} / ${card.category ?? "待确认"}`,
    card.camera ?? "待确认",
    card.description,
    `${card.audio || "未记录台词"} [${card.audioSource}]；${card.onscreenText || "未记录画面文字"}`,
    `${card.rhythm ?? "未分析"} ${card.rhythmNote}`,
    `${card.confidence}；${card.visualEvidence.join(", ") || "无已记录视觉证据"}；${card.uncertainty || card.note}`,
  ];
}

/** A draft gets no figures that would look precise. */
function statisticsOf(doc: ShotsDoc, { timing }: AnalysisState) {
  const shotCount = doc.shots.length;
  if (timing.status !== "measured")
    return { shotCount, note: "Timing unverified; precise timing statistics withheld" };
  // Four shots in 20 seconds give a mean of 5, 12 shots per minute and, with three cuts between
  // them, 9 transitions per minute.
  const length = totalOf(doc);
  // Kept in shot order, so an index into it is also an index into the shots. With equal lengths
  // indexOf picks the earliest.
  const lengths = doc.shots.map((shot) => shot.seconds);
  return {
    shotCount,
    durationSeconds: length,
    meanShotSeconds: round2(length / shotCount),
    medianShotSeconds: round2(median(lengths)),
    shotsPerMinute: round2((shotCount / length) * 60),
    transitionsPerMinute: round2(((shotCount - 1) / length) * 60),
    shortestShot: shotAt(doc, lengths.indexOf(Math.min(...lengths))),
    longestShot: shotAt(doc, lengths.indexOf(Math.max(...lengths))),
  };
}
const shotAt = (doc: ShotsDoc, index: number) => doc.shots[index].id;

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", "|": "&#124;" };
/**
 * Makes a value fit into one cell of a Markdown table. The signs are replaced in a single pass, so
 * the ampersand of a new entity is not escaped again. Line breaks follow afterwards, as their tag
 * would otherwise be escaped; a run of them becomes one. An empty string stays empty, while null
 * and undefined become a dash.
 */
const cell = (value: unknown) =>
  String(value ?? "—")
    .replace(/[&<>|]/g, (sign) => ENTITIES[sign])
    .replace(/[\r\n]+/g, "<br>");

/**
 * Checks the timing before anything is derived from it, then builds the plan object and the
 * Markdown table from the same rows, so the two cannot disagree.
 */
export function buildPlan(doc: ShotsDoc, state: AnalysisState) {
  checkTiming(doc, state);
  const { source } = state;
  const timingStatus = state.timing.status;
  const shots = doc.shots.map((shot) => cardOf(shot, state, paramsOf(doc).frameDir));
  const rows = shots.map(rowOf);
  const statistics = statisticsOf(doc, state);
  // The status fields state that nothing has been applied or verified yet. A supplied quality
  // record is passed along as it is, without raising the plan's own status.
  const plan = {
    schemaVersion: 1,
    format: "video-shot-interactive-report-content-plan",
    platformImportFormat: false,
    executionStatus: "not-applied",
    title: doc.title || "视频拉片",
    timingStatus,
    precisionLabel: PRECISION_LABELS[timingStatus],
    source,
    statistics,
    quality: {
      status: "unverified",
      note: "Plan builder checks timing structure only; see separate quality record",
    },
    nodes: [
      { key: "source", kind: "video-reference", title: "01-原片与分析说明", source },
      { key: "frames", kind: "image-group-plan", title: "02-关键帧联系表", status: "assets-not-checked" },
      { key: "shot-table", kind: "table-or-markdown", title: "03-逐镜分析表", columns: COLUMNS, rows },
      { key: "summary", kind: "text", title: "04-拉片报告", statistics, timingStatus },
      { key: "quality", kind: "text", title: "05-质量检查与待复核项", suppliedRecord: state.quality ?? null },
    ],
    shots,
    nextAction: "Verify assets and semantic annotations, then map this plan through actual Design tools",
  };
  // Heading and note end in a line break of their own, which together with the join leaves the
  // blank line a Markdown table needs before it. The row of dashes must come directly after the
  // headings.
  const lines = [
    `# ${cell(plan.title)} — ${plan.precisionLabel}\n`,
    "> 本文件是待写入画布的内容；未创建任何 Design 节点。\n",
    ...[COLUMNS, COLUMNS.map(() => "---"), ...rows].map((cells) => `| ${cells.map(cell).join(" | ")} |`),
  ];
  return { plan, table: `${lines.join("\n")}\n` };
}
