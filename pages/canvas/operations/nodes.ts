import { KELVO_CATALOG } from "../../../common/models/catalogue";
import { LATEST_TASK_MS } from "../../../common/records/generation-jobs";
import { asText, type Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import type { AddNodeOptions } from "../core/model";
import { refuse, type ToolOptions, type ToolResult } from "../core/operations";
import { setFields } from "../core/set-fields";
import { normalizeTableData, tableNodeSize, textNodeSize } from "../core/tables";
import type { CanvasNode } from "../core/types";
import { AGENT_RUN, remeasure, showResult } from "../generation/landing";
import { inner } from "./inner";
import { nodeRecord, nodeSummary, videoInput } from "./records";
import { attachReferenceEdges } from "./references";
import { addSegment, retimeSegment, segmentGroupOf } from "./segment-group";
import { imageNodeSizeForRatio, type Placement } from "./strips";
import { shouldReplaceSlotImageNode } from "./titles";
import { isKnownStatus, isUnknownVideoModel, nodeFieldsOf, videoReferences } from "./words";

/** What can be made without a hand on the canvas. */
const isMedia = (type: string) => type === "image" || type === "video" || type === "audio";
const isRunning = ({ status }: Partial<CanvasNode>) => status === "queued" || status === "generating";
/** The task of an earlier run must never be taken for that of a new one. */
const newRun = () => ({
  taskId: AGENT_RUN + Date.now().toString(36),
  remoteTaskId: "",
  remotePollUrl: "",
  progress: 0,
});
const missing = (id: unknown) => refuse(`找不到节点 ${String(id ?? "")}`);
const badModel = (id: unknown) =>
  refuse(`不支持的视频模型「${id}」，可用：${KELVO_CATALOG.video.map((model) => model.id).join(" / ")}`);
const badStatus = (status: unknown) => refuse(`不支持的节点状态：${String(status)}`);

/** Operations that read, make and change single nodes. */
export function installNodeTools(canvas: Canvas) {
  const { state } = canvas;
  const find = (id: unknown) => canvas.nodeById(String(id ?? "").trim());

  function list({ detail, type, offset, limit }: Fields): ToolResult {
    const nodes = type ? state.nodes.filter((node) => node.type === type) : state.nodes;
    const start = Math.max(0, Math.floor(Number(offset)) || 0);
    const end = Number(limit) >= 1 ? start + Math.floor(Number(limit)) : undefined;
    const window = nodes.slice(start, end).map((node) => nodeSummary(canvas, node, detail === true));
    return { ok: true, data: { count: nodes.length, nodes: window } };
  }

  function read({ id, with_video_input, prompt, with_baseline, ack_baseline }: Fields): ToolResult {
    const node = find(id);
    if (!node) return missing(id);
    // What a table was when its reader last took note of it; the user's edits since show against it.
    if (ack_baseline && node.type === "table") {
      node.baseline = clonePlain({ columns: node.columns, rows: node.rows });
    }
    const data = nodeRecord(canvas, node);
    if (with_video_input && node.type === "video") data.videoInput = videoInput(canvas, node, asText(prompt));
    if (with_baseline && node.baseline) data.baseline = clonePlain(node.baseline);
    return { ok: true, node_id: node.id, data };
  }

  /** Nothing in this page drives the node, so nothing in this page may declare its run lost. */
  function followRun(node: CanvasNode, limitMs?: number) {
    if (isRunning(node)) canvas.followElsewhere(node.id, limitMs);
    else canvas.endFollow(node.id);
  }

  function boxFor(kind: string, { content, width, height, ratio, columns, rows }: Fields) {
    if (kind === "text") return textNodeSize(String(content ?? ""));
    if (kind === "table") return tableNodeSize(columns as string[], rows as string[][]);
    const preset = canvas.kinds.get(kind);
    if (kind !== "image" && kind !== "video") return { width: preset.width, height: preset.height };
    const hasSize = Number(width) > 0 && Number(height) > 0;
    return imageNodeSizeForRatio(
      hasSize ? `${Number(width)}:${Number(height)}` : String(ratio ?? ""),
      preset,
    );
  }

  /** Whoever watches the newest node goes along to the next; a view that was moved elsewhere stays there. */
  function place(kind: string, args: Fields, fields: AddNodeOptions): CanvasNode {
    const newest = state.nodes.at(-1);
    const isWatched = !newest || canvas.isInView(newest);
    const title = fields.title ?? canvas.kinds.get(kind).title;
    const size = boxFor(kind, args);
    const source = canvas.nodeById(fields.derivedFrom);
    const film =
      kind === "video" && fields.segment_group ? segmentGroupOf(canvas, fields.segment_group) : undefined;
    const free = () =>
      source
        ? canvas.derivedPlacement(source, size.width, size.height)
        : canvas.autoPlacement(kind, title, size);
    const placement: Placement = film ? { x: film.x, y: film.y } : free();
    const { strip, ...point } = placement;
    const node = canvas.addNode(kind, {
      ...size,
      ...point,
      ...fields,
      ...(strip && { stripKey: strip.key }),
      within: true,
    }) as CanvasNode;
    if (film) addSegment(canvas, film, node);
    if (strip?.isNew) inner(canvas).ensureStripLabel(strip.label, node);
    if (isWatched) canvas.followResult(node.id);
    return node;
  }

  /** A new picture of a numbered reference takes the old one's place, and with it all its connections. */
  const olderVersion = ({ title, src, derivedFrom }: Partial<CanvasNode>) =>
    state.nodes.find(
      (node) =>
        node.type === "image" &&
        node.id !== derivedFrom &&
        // A mere wish replaces no picture.
        (src || !node.src) &&
        !isRunning(node) &&
        shouldReplaceSlotImageNode(node.title, title),
    );

  function write(args: Fields, { createOnly }: ToolOptions): ToolResult {
    const kind = String(args.kind ?? "").trim();
    if (!canvas.kinds.has(kind) || !canvas.kinds.get(kind).byAgents)
      return refuse(`不支持的节点类型：${kind || "（空）"}`);
    if (kind === "table") return writeTable(args);
    if (!isKnownStatus(args.status)) return badStatus(args.status);
    if (isUnknownVideoModel(kind, args)) return badModel(args.modelId);

    const fields = nodeFieldsOf(kind, args);
    const existing = kind === "image" && !createOnly ? olderVersion(fields) : undefined;
    canvas.pushHistory();
    if (existing) {
      setFields(existing, { status: fields.src ? "ready" : "empty" }, fields);
      remeasure(canvas, existing);
    }
    const references = videoReferences(args.refVideos);
    const node = existing ?? place(kind, args, { ...fields, references });
    if (isRunning(node)) node.taskId = newRun().taskId;
    // What has its media already keeps no settings for making it.
    if (!node.src && isMedia(kind)) canvas.ensureGeneration(node);
    followRun(node);
    const linked = attachReferenceEdges(canvas, node, args.reference_node_ids);
    return { ok: true, node_id: node.id, data: { node_id: node.id, references: linked.length } };
  }

  function writeTable(args: Fields): ToolResult {
    const table = normalizeTableData(args.columns, args.rows);
    if (!table.ok) return refuse(table.error);
    const { columns, rows } = table;
    canvas.pushHistory();
    const node = place("table", table, { ...nodeFieldsOf("table", { title: args.title }), columns, rows });
    attachReferenceEdges(canvas, node, args.reference_node_ids);
    return {
      ok: true,
      node_id: node.id,
      data: { node_id: node.id, columns: columns.length, rows: rows.length },
    };
  }

  function update(args: Fields): ToolResult {
    const node = find(args.id);
    if (!node) return missing(args.id);
    const { title, prompt, columns, rows } = args;
    // Whoever rewrites a text seldom minds under which word it is kept.
    const content = args.content ?? (node.type === "text" ? prompt : undefined);
    if (content !== undefined && node.type !== "text")
      return refuse("只有文本节点能改正文，其他节点请改 prompt");
    if ((columns || rows) && node.type !== "table") return refuse("只有表格节点能改列和行");
    const table =
      columns || rows ? normalizeTableData(columns ?? node.columns, rows ?? node.rows) : undefined;
    if (table && !table.ok) return refuse(table.error);
    canvas.pushHistory();
    setFields(node, nodeFieldsOf(node.type, { title, prompt, content }));
    if (table) setFields(node, { columns: table.columns, rows: table.rows });
    const { reference_node_ids, append_reference_node_ids } = args;
    const replaces = Array.isArray(reference_node_ids);
    const linked = [
      ...(replaces ? attachReferenceEdges(canvas, node, reference_node_ids, true) : []),
      ...attachReferenceEdges(canvas, node, append_reference_node_ids),
    ];
    return { ok: true, node_id: node.id, data: { node_id: node.id, references: linked.length } };
  }

  /** News of a run is no step to undo; its beginning is one. */
  function patch(args: Fields): ToolResult {
    const node = find(args.id);
    if (!node) return missing(args.id);
    if (!isKnownStatus(args.status)) return badStatus(args.status);
    if (isUnknownVideoModel(node.type, args)) return badModel(args.modelId);
    const before = node.src;
    const fields = nodeFieldsOf(node.type, args, node);
    if (isRunning(fields) && !isRunning(node)) setFields(node, newRun());
    const isNews = isRunning(node) || (!isRunning(fields) && (fields.src ?? before) === before);
    if (!isNews) canvas.pushHistory();
    if (fields.videoSeconds) retimeSegment(canvas, node, fields.videoSeconds);
    if (isMedia(node.type) && fields.status === "ready" && fields.src) showResult(canvas, node, fields);
    else {
      setFields(node, fields);
      if (node.src !== before) remeasure(canvas, node);
    }
    if (Number(args.width) > 0 && Number(args.height) > 0) {
      const size = { width: Number(args.width), height: Number(args.height) };
      if (isMedia(node.type)) canvas.setMediaNodeDisplaySize(node, size.width, size.height);
      else setFields(node, size);
    }
    // An outside agent's task, which this page cannot ask for: the main process reports its end.
    followRun(node, args.follow === false ? LATEST_TASK_MS : undefined);
    const hasTask = Boolean(node.remoteTaskId || node.remotePollUrl);
    const project = canvas.ownerProject();
    // When this operation is over, and the canvas is itself again.
    if (args.follow && isRunning(node) && hasTask) {
      queueMicrotask(() => void canvas.followSubmitted(node.id, project));
    }
    return { ok: true, node_id: node.id, data: { node_id: node.id } };
  }

  /** Progress comes often and moves nothing. */
  const patched = ({ status, src, width }: Fields) => (status === "ready" || src || width ? true : "node");

  canvas.operations.add(
    { name: "canvas_list_nodes", outside: true, run: list },
    { name: "canvas_get_node", outside: true, changes: (args) => !!args.ack_baseline && "node", run: read },
    { name: "canvas_write_node", outside: true, changes: true, run: write },
    { name: "canvas_write_table", outside: true, changes: true, run: writeTable },
    { name: "canvas_update_node", outside: true, changes: true, run: update },
    { name: "canvas_patch_node", outside: true, changes: patched, run: patch },
  );
}
