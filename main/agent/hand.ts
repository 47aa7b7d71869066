import { isAbsolute } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { isComing } from "../../common/records/node-status";
import { type NodeView, nodeIn } from "../../common/records/node-view";
import { asText, failureOf, fieldsOf, trimmedText } from "../../common/values";
import type { RunCanvas, ToolArgs, ToolResult } from "../base/tools/record";
import { MediaError } from "../media/errors";
import type { Work } from "../media/ffmpeg";
import { contains, realpathLoose } from "../workspace/paths";
import type { BuiltInArgs } from "./tools/declared";
import type { AgentContext } from "./types";
import { whenSpoken } from "./unattended";

export interface MediaNode extends NodeView {
  title: string;
  /** Of a file in the media folder, or the data themselves. */
  address: string;
}

export const NOT_STORED = "的文件不在媒体库里，请先导入";
const TITLE = 80;
const TELL_EVERY_MS = 1000;
const RESERVE_MS = 20_000;

export const titled = (given: unknown, usual: string) => (trimmedText(given) || usual).slice(0, TITLE);

/** Canvases come from models, from outside agents and with projects of others; none of them may name a file elsewhere. */
function ownAddress(address: string, mediaDir: string): string {
  if (/^(?:kelvo-media:\/\/|data:)/.test(address)) return address;
  try {
    const path = /^file:/i.test(address) ? fileURLToPath(address) : address;
    return isAbsolute(path) && contains(realpathLoose(mediaDir), realpathLoose(path)) ? path : "";
  } catch {
    return "";
  }
}

/** As it can be sent to a model: pictures of the web and of the gallery are no files of this computer. */
export const sendableAddress = (address: string, mediaDir: string): string =>
  /^(?:https?|kelvo-gallery):\/\//i.test(address) ? address : ownAddress(address, mediaDir);

/** Names a card by its title, as people know it. The model also gets the id: titles may be alike. */
export function unusable({ id, title }: Pick<NodeView, "id" | "title">, reason: string, code: string) {
  const name = trimmedText(title) ? `「${trimmedText(title)}」` : `节点 ${id} `;
  return Object.assign(new MediaError(name + reason, code), { nodeId: id });
}

export type Hand = ReturnType<typeof createHand>;

/** What one call needs of the canvas. It stays with the project in which it began, wherever the run goes meanwhile. */
export function createHand(context: AgentContext, tool: string) {
  const { canvas, workspace, mediaDir, signal, callId: id } = context;
  const call: RunCanvas["call"] = (operation, args, options) =>
    canvas.call(operation, args, { ...options, workspace });

  async function read(nodeId: unknown): Promise<NodeView> {
    const answer = await call("canvas_get_node", { id: nodeId });
    const node = answer.ok && nodeIn(answer);
    if (!node) throw new MediaError(answer.error || `找不到节点 ${nodeId}`, "NO_NODE");
    return node;
  }

  /** What was ordered a moment ago is waited for. */
  async function whenMade(node: NodeView): Promise<NodeView> {
    if (!isComing(node)) return node;
    tell(`正在等「${trimmedText(node.title) || "素材"}」做好`);
    const wait = (ms: number) => sleep(ms, undefined, { signal });
    const made = await whenSpoken(canvas, node.id, workspace, wait, signal);
    if (made?.status === "error") throw unusable(node, `没有做成：${made.error}`, "NO_MEDIA");
    return made ?? node;
  }

  /** `unfit` is a tool's own word for a node of another type or without media. */
  async function medium(nodeId: unknown, types = ["video", "link"], unfit = ""): Promise<MediaNode> {
    const given = await read(nodeId);
    // From the phone nobody waits for a film before something is to be made of it, whichever message has ordered it.
    const node = context.films && given.type === "video" ? await whenMade(given) : given;
    const { type } = node;
    if (!types.includes(type)) {
      throw unusable(node, unfit || `是 ${type}，不是 ${types.join("/")} 类型`, "WRONG_TYPE");
    }
    const medium = trimmedText(node.resolvedMediaUrl) || trimmedText(node.src);
    if (!medium) {
      const reason = type === "link" ? "请先解析该链接" : "尚未生成完成";
      throw unusable(node, unfit || `还没有可用的本地媒体（${reason}）`, "NO_MEDIA");
    }
    const address = ownAddress(medium, mediaDir);
    if (!address) throw unusable(node, NOT_STORED, "NOT_LOCAL");
    return { ...node, id: String(node.id ?? nodeId), type, title: trimmedText(node.title), address };
  }

  /** As `medium`, for a sound: a speech that was ordered a moment ago is waited for. */
  async function sound(nodeId: unknown, types: string[]): Promise<MediaNode> {
    const node = await read(nodeId);
    if (node.type === "audio") await whenMade(node);
    return medium(nodeId, types);
  }

  /** Answers the new node's id: what no node shows has not been made for the user. */
  async function place(fields: ToolArgs): Promise<string> {
    const { ok, node_id, data, error } = await call("canvas_write_node", fields);
    const nodeId = node_id || asText(data?.node_id);
    if (ok && nodeId) return nodeId;
    const hint = fields.src ? `文件已存入媒体库：${fields.src}` : undefined;
    throw new MediaError(error || "写入画布失败", "CANVAS_WRITE_FAILED", hint);
  }

  /**
   * A node for what is about to be ordered. It is on disk before anything is paid for: after a crash the canvas shows
   * that something had been sent.
   */
  async function reserve(fields: ToolArgs, usual: string): Promise<string> {
    const made = await call("canvas_write_node", fields, { durable: true, timeoutMs: RESERVE_MS });
    const id = made.node_id || asText(made.data?.node_id);
    if (made.ok && id) return id;
    const error = made.error || usual;
    // Nothing will come for it.
    if (id) await call("canvas_patch_node", { id, status: "error", error });
    throw new MediaError(error, "CANVAS_WRITE_FAILED");
  }

  const tell = (message: string) =>
    context.emit({ type: "agent:tool_progress", id, tool, phase: "running", message });

  /** Long work that the user can watch and stop. */
  function work(message: string): Work {
    let last = Date.now();
    tell(`${message}…`);
    return {
      signal,
      onProgress(share) {
        if (Date.now() - last < TELL_EVERY_MS) return;
        last = Date.now();
        tell(`${message}… ${Math.round(share * 100)}%`);
      },
    };
  }

  return { call, read, medium, sound, place, reserve, tell, work };
}

/** A failure as the model reads it, with what later calls are judged by. */
export function failure(error: unknown, usual: string, more?: object): ToolResult {
  const { code, hint, status, noRetrySameRequest, credits, message: said } = failureOf(error);
  const message = said || usual;
  const nodeId = asText(fieldsOf(error).nodeId);
  return {
    ok: false,
    error: hint && !message.includes(hint) ? `${message}\n提示：${hint}` : message,
    ...(code && { code }),
    ...(status && { status }),
    ...(noRetrySameRequest && { noRetrySameRequest }),
    ...(typeof credits === "number" && { credits }),
    ...((hint || more || nodeId) && {
      data: { code, hint, ...(nodeId && { unusable_node_id: nodeId }), ...more },
    }),
  };
}

/** An operation of a tool, which gets its hand on the canvas and answers its failures. */
export const withHand =
  <Name extends string>(
    tool: Name,
    usual: string,
    run: (args: BuiltInArgs<Name>, hand: Hand, context: AgentContext) => Promise<ToolResult>,
  ) =>
  async (args: ToolArgs, context: AgentContext): Promise<ToolResult> => {
    try {
      return await run((args ?? {}) as BuiltInArgs<Name>, createHand(context, tool), context);
    } catch (error) {
      return failure(error, usual);
    }
  };
