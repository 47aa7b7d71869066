import type { CanvasToolRequest } from "../../../common/channels/canvas";
import type { Canvas } from "../core/canvas";
import { refuse, type ToolOptions, type ToolResult } from "../core/operations";

const CREATES = new Set(["canvas_write_node", "canvas_write_table"]);

/** News of work that is done or paid for, and a plan that finds its own group again: welcome however late. */
const ALWAYS_WELCOME = new Set(["canvas_patch_node", "canvas_apply_split_plan"]);

const CHANGED = "PROJECT_CHANGED";
const outdated = () => refuse("当前画布对应的是旧项目，请重新打开目标项目后再试", CHANGED);

/**
 * A program outside knows a project by its name and id. Answers why the page cannot work on it, after dropping what
 * the page still held of another project of that name.
 */
function claimProject(canvas: Canvas, name: string, id: string): ToolResult | undefined {
  const { state, page, projectStates, projectNames } = canvas;
  if (name === state.projectName) {
    if (page.activeProjectId && page.activeProjectId !== id) return outdated();
    page.activeProjectId = id;
    return undefined;
  }
  const held = projectStates.get(name);
  if (held?.loaded && held.projectId && held.projectId !== id) {
    // What is not on disk yet must not be dropped.
    if (held.unsaved) return outdated();
    projectStates.delete(name);
  }
  const successor = canvas.resolveProjectName(name);
  const successorId =
    successor === state.projectName ? page.activeProjectId : projectStates.get(successor)?.projectId;
  if (projectNames.isForgotten(name) || (successor !== name && successorId !== id)) projectNames.live(name);
  return undefined;
}

/** The node that an earlier copy of the request made, or the refusal when the key was used for something else. */
function earlier(canvas: Canvas, { mutationKey, mutationFingerprint }: CanvasToolRequest) {
  const node = mutationKey && canvas.state.nodes.find((one) => one.mcpMutationKey === mutationKey);
  if (!node) return undefined;
  if (mutationFingerprint && node.mcpMutationFingerprint !== mutationFingerprint) {
    return refuse("此请求 ID 已用于其他内容，请使用新的请求 ID", "REQUEST_CONFLICT");
  }
  const size = node.type === "table" && { columns: node.columns?.length, rows: node.rows?.length };
  return { ok: true, node_id: node.id, data: { node_id: node.id, reused: true, ...size } };
}

/** Runs a request. One that makes a node and comes again, since its answer was lost, finds the node that it made. */
export function applyOnce(canvas: Canvas, request: CanvasToolRequest, options: ToolOptions = {}) {
  const { tool, args, mutationKey, mutationFingerprint, deadline = Number.POSITIVE_INFINITY } = request;
  const isRepeatable = mutationKey || ALWAYS_WELCOME.has(tool) || !canvas.operations.changes(tool, args);
  // Whoever was told that it failed asks again, and would get it twice.
  if (Date.now() > deadline && !isRepeatable) return refuse("画布响应超时，这次操作没有执行");
  if (!CREATES.has(tool) || !mutationKey) return canvas.applyTool(tool, args, options);
  const before = earlier(canvas, request);
  if (before) return before;
  const made = canvas.applyTool(tool, args, options) as ToolResult;
  const node = made.ok ? canvas.nodeById(made.node_id) : undefined;
  if (node) node.mcpMutationKey = mutationKey;
  if (node && mutationFingerprint) node.mcpMutationFingerprint = mutationFingerprint;
  return made;
}

/** A change that the caller must be able to rely on is on disk when it is answered. */
export async function keep(canvas: Canvas, project: string, reason: string, result: ToolResult) {
  if (await canvas.flushProjectSaveFor(project, reason)) return result;
  const { code, message } = canvas.autosave.failure ?? {};
  return refuse(message || "画布操作未能保存", code || "SAVE_FAILED");
}

/** Works on exactly the project that a program outside names; what it asked to keep is on disk when it hears of it. */
export async function runOutsideRequest(canvas: Canvas, request: CanvasToolRequest): Promise<ToolResult> {
  const { tool, args, workspace = "", workspaceId = "", durable } = request;
  const store = canvas.bridge?.projects;
  if (!workspace || !canvas.operations.get(tool)?.outside || !store) {
    return refuse("外部画布操作缺少明确的目标项目或操作不可用", "INVALID_OPERATION");
  }
  await canvas.whenRestored();
  const { projects } = await store.list();
  const isStored = projects.some((row) => row.name === workspace && row.projectId === workspaceId);
  if (!isStored) return refuse("找不到指定项目，请重新读取项目列表", CHANGED);
  const refusal = claimProject(canvas, workspace, workspaceId);
  if (refusal) return refusal;

  const options = { external: true, createOnly: CREATES.has(tool) };
  const result = await canvas.workIn(workspace, () => applyOnce(canvas, request, options));
  if (!result) return refuse("找不到指定项目，请重新读取项目列表", CHANGED);
  if (!result.ok || !durable || !canvas.operations.changes(tool, args)) return result;
  return keep(canvas, workspace, "external-agent", result);
}
