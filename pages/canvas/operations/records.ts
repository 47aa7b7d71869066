import { canvasVideoModelId } from "../../../common/models/catalogue-rules";
import { normalizeVideoGatewayResolution } from "../../../common/models/resolution";
import { asText, type Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import type { CanvasNode } from "../core/types";
import { videoRequestOf } from "../generation/video-request";
import { nodeFieldsOf } from "./words";

/** How tools read nodes: a line or a short summary in a list, one whole record. */

const MEDIA = new Set(["panorama", "image", "video", "audio"]);
const AGENT_CAMERA = { yaw: 0, pitch: 0, fov: 75 };

const cut = (value: unknown, length: number) => String(value ?? "").slice(0, length);
const short = (list: unknown) => (Array.isArray(list) ? list.slice(0, 8) : []);
const rows = (node: CanvasNode): unknown[] => (Array.isArray(node.rows) ? node.rows : []);

/** What only some kinds have to say; an absent value is left out. */
const OWN: Record<string, (node: CanvasNode, canvas: Canvas) => Record<string, unknown>> = {
  text: (node) => ({ text: cut(node.text, 240) }),
  link: (node) => ({
    url: cut(node.url, 240),
    platform: node.platform || undefined,
    resolvedMediaUrl: node.resolvedMediaUrl || undefined,
  }),
  subject: (node, canvas) => ({ memberCount: canvas.ensureSubjectNode(node).members.length }),
  panorama: (node) => ({
    camera: node.camera ?? AGENT_CAMERA,
    panorama: true,
    fov: Math.round(node.panoramaCamera?.fov ?? 90),
  }),
  table: (node) => ({
    columns: short(node.columns),
    rowCount: rows(node).length,
    rows: rows(node)
      .slice(0, 3)
      .map((row) => (Array.isArray(row) ? short(row) : [row]).map((cell) => cut(cell, 40))),
  }),
};

const withoutGaps = (record: Record<string, unknown>) =>
  clonePlain(Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)));

export function nodeSummary(canvas: Canvas, node: CanvasNode, detail = true): Fields {
  const { id, type } = node;
  const title = canvas.isGroup(node) ? canvas.groupLabel(node) : node.title;
  const line = { id, type, title, status: canvas.effectiveStatus(node) };
  if (!detail) return line;
  return withoutGaps({
    ...line,
    prompt: typeof node.prompt === "string" ? cut(node.prompt, 400) : "",
    x: Math.round(node.x),
    y: Math.round(node.y),
    width: Math.round(node.width),
    height: Math.round(node.height),
    credits: node.credits ?? null,
    ...(canvas.isGroup(node) && {
      collapsed: !!node.collapsed,
      childCount: canvas.groupChildren(id).length,
      background: node.groupColor || "default",
    }),
    parentId: node.parentId || undefined,
    upstreamCount: canvas.state.edges.filter((edge) => String(edge.to) === id).length,
    hasSrc: MEDIA.has(type) ? !!node.src : undefined,
    ...OWN[type]?.(node, canvas),
    durationSec: (MEDIA.has(type) && type !== "panorama" && node.durationSec) || undefined,
    derivedFrom: node.derivedFrom || undefined,
    derivedKind: node.derivedKind || undefined,
    hidden: node.hidden || undefined,
  });
}

const AS_THEY_ARE = [
  "src",
  "resolvedMediaUrl",
  "url",
  "path",
  "prompt",
  "text",
  "modelId",
  "model",
  "durationSec",
  "start",
  "end",
  "width",
  "height",
  "mediaWidth",
  "mediaHeight",
  "columns",
  "rows",
  "videoSubjectToReplace",
  "remoteTaskId",
  "reversedPrompt",
  "layerScanCache",
  "livePhoto",
  "platform",
  "author",
  "camera",
  "audioVoiceId",
  "error",
  "errorHint",
  "progress",
  "credits",
  "parentId",
  "derivedFrom",
  "derivedKind",
  "dialogue",
  "segment_group",
  "segment_index",
] satisfies (keyof CanvasNode)[];

export function nodeRecord(canvas: Canvas, node: CanvasNode): Fields {
  const record: Record<string, unknown> = {
    ...nodeSummary(canvas, node, false),
    ...Object.fromEntries(AS_THEY_ARE.map((name) => [name, node[name]])),
    upstream: canvas.state.edges
      .filter((edge) => String(edge.to) === node.id)
      .flatMap((edge) => canvas.nodeById(edge.from) ?? [])
      .map(({ id, type }) => ({ id, type })),
    refVideos: (node.references ?? []).filter((one) => one.kind === "video").map((one) => one.src),
  };
  // The voice of what it says now may be one that the model made up.
  if (node.type === "audio") record.audioVoiceId = node.audioVoiceId || node.generatedVoiceId;
  if (node.type === "image") record.ratio = node.imageRatio;
  if (node.type === "video") {
    record.ratio = node.videoRatio;
    record.seconds = node.videoSeconds;
    record.resolution = normalizeVideoGatewayResolution(node.videoResolution, node.videoTier);
  }
  return withoutGaps(record);
}

/** What the node's card would send, had it the settings that are named. */
export function videoInput(canvas: Canvas, node: CanvasNode, { prompt, model, ratio, resolution }: Fields) {
  const modelId = canvasVideoModelId(asText(model));
  const wishes = { ratio, resolution, prompt: prompt || undefined, modelId };
  const wanted: CanvasNode = { ...node, ...nodeFieldsOf("video", wishes, node) };
  canvas.ensureGeneration(wanted);
  return clonePlain(videoRequestOf(wanted, canvas));
}
