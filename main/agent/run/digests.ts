import { asText } from "../../../common/values";
import type { RunCanvas, ToolArgs } from "../../base/tools/record";
import type { AgentContext, AgentTool, GenerationTools } from "../types";
import type { AgentServices } from "./state";

/** Shown in a summary; more would only push out what the model needs. */
const NODES = 8;
const ENTRIES = 40;
const PROJECTS = 12;

/** One picture of a film's moments, for a model that sees only pictures. */
export interface ContactSheet {
  dataUrl: string;
  durationSec?: number;
  /** Where its moments end. */
  shownSec?: number;
  width?: number;
  height?: number;
  hasAudio?: boolean;
}

export const isImageAddress = (value: unknown): value is string =>
  typeof value === "string" && /^(?:data:image\/|https?:\/\/)/i.test(value);

/** What lies on the canvas, by name only; empty when the canvas does not answer. */
export async function canvasSummary(canvas: RunCanvas): Promise<string> {
  const { ok, data } = await canvas.call("canvas_list_nodes", { limit: NODES, as_read: true });
  if (!ok) return "";
  const nodes: { type?: string; title?: string }[] = Array.isArray(data?.nodes) ? data.nodes : [];
  const total = typeof data?.count === "number" ? data.count : nodes.length;
  if (total === 0) return "画布当前为空";
  const names = nodes.slice(0, NODES).map(({ type, title }) => `${type}「${title}」`);
  return `画布上有 ${total} 个节点：${names.join("、")}${total > nodes.length ? " …" : ""}`;
}

/** The top level of the authorised folder. */
export function workspaceDigest({ workspace }: AgentServices, root: string): string {
  const listed = root ? workspace?.list(".", { root, depth: 1, limit: 60 }) : undefined;
  if (!listed?.ok) return "";
  const lines = listed.data.entries
    .slice(0, ENTRIES)
    .map(({ type, rel, size }) => (type === "dir" ? `    [目录] ${rel}/` : `    ${rel}  ${size || 0}B`));
  return lines.join("\n") || "（空目录）";
}

export async function allProjectsLine({ listProjects }: AgentServices): Promise<string> {
  const projects = (await Promise.resolve(listProjects?.()).catch(() => undefined))?.projects ?? [];
  if (projects.length === 0) return "";
  const names = projects
    .slice(0, PROJECTS)
    .map(({ name, nodes }) => `${name}(${typeof nodes === "number" ? nodes : 0}节点)`);
  const tools = "canvas_list_projects / canvas_inspect_project / canvas_switch_project";
  const more = projects.length > PROJECTS ? ` 等 ${projects.length} 个` : "";
  return `软件内全部画布项目（共 ${projects.length} 个，可用 ${tools} 跨画布查看、切换或新建）：${names.join("、")}${more}`;
}

/** A picture's address in the form that a model can read; empty when there is none. */
export async function resolveNodeImageUrl({ imageFor }: AgentServices, address: string): Promise<string> {
  if (!address.trim()) return "";
  const resolved = await imageFor?.(address.trim()).catch(() => "");
  return isImageAddress(resolved) ? resolved : "";
}

export async function resolveNodeVideoGrid({ sheetFor }: AgentServices, address: string) {
  if (!address.trim()) return null;
  const sheet = await sheetFor?.(address.trim()).catch(() => null);
  return sheet && isImageAddress(sheet.dataUrl) ? sheet : null;
}

/** "时长 12.5s / 1080x1920 / 含音轨" */
export function formatVideoMeta(sheet: ContactSheet | null | undefined): string {
  if (!sheet) return "";
  const { durationSec, width, height, hasAudio } = sheet;
  return [
    durationSec && `时长 ${durationSec}s`,
    width && height && `${width}x${height}`,
    hasAudio ? "含音轨" : "静音无音轨",
  ]
    .filter(Boolean)
    .join(" / ");
}

/** What the picture that stands for a film shows of it. */
export const sheetNote = ({ durationSec = 0, shownSec = durationSec }: ContactSheet) =>
  durationSec > shownSec
    ? `按时间排列的画面，只到第 ${shownSec} 秒；后面的画面用 video_extract_frame 查看`
    : "按时间排列的画面";

/** What a call will cost with the model that it will really use; null when nobody can say. */
export async function estimateCredits(
  tool: AgentTool,
  args: ToolArgs,
  context: AgentContext,
): Promise<number | null> {
  const isPriced = tool.sideEffect === "external" && tool.estimateCredits !== undefined;
  if (tool.sideEffect !== "cost" && !isPriced) return null;
  try {
    const own = await tool.estimateCredits?.(args, context);
    if (own === null) return null;
    if (own !== undefined && Number.isFinite(Number(own))) return Number(own);
  } catch {
    // The usual price stands in.
  }
  return standardPrice(tool, args, context);
}

/** By the gateway's list; also for a call that only prepares what will be bought. */
export async function standardPrice(
  tool: Pick<AgentTool, "name">,
  args: ToolArgs,
  context: AgentContext,
): Promise<number | null> {
  const price = await listedPrice(tool, args, context).catch(() => null);
  return price !== null && Number.isFinite(Number(price)) ? Number(price) : null;
}

async function listedPrice({ name }: Pick<AgentTool, "name">, args: ToolArgs, context: AgentContext) {
  const generation: GenerationTools | undefined = context.generation;
  if (!generation) return null;
  const { videoModelId, imageModelId } = context;
  if (name === "generate_video") {
    return generation.creditsForVideo(videoModelId ? { ...args, modelId: videoModelId } : args);
  }
  return generation.creditsForImage({ ...args, model: imageModelId || asText(args.model) }, context.canvas);
}
