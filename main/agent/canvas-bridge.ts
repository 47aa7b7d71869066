import { topLevel } from "../../common/channels";
import type { CanvasToolRequest } from "../../common/channels/canvas";
import type { Fields } from "../../common/values";
import { operationOf } from "../base/tools/canvas-operations";
import type { CanvasAnswer, CanvasCallOptions } from "../base/tools/record";
import type { MainChannels, Page } from "../channels";

const DEFAULT_TIMEOUT = 5000;
/** The share of the time in which the page may begin; the rest is for the work and its answer. */
const TO_BEGIN = 0.8;

/** The window whose page holds the canvas. */
export interface CanvasWindow {
  readonly closed: boolean;
  pages(): Page[];
}

/** What an agent's run has put on a canvas. */
export interface MadeNode {
  runId: string;
  nodeId: string;
  /** The project's name. */
  workspace: string;
}

interface Pending {
  resolve(answer: CanvasAnswer): void;
  timer: ReturnType<typeof setTimeout>;
  page: Page;
}

export interface CanvasBridgeOptions {
  channels: Pick<MainChannels, "listen" | "sendTo">;
  timeoutMs?: number;
  log?: (line: string) => void;
}

export type CanvasBridge = ReturnType<typeof createCanvasBridge>;

const failure = (error: string): CanvasAnswer => ({ ok: false, error });
const trimmedIfText = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/**
 * The canvas lives in the main window's page. This carries operations there, one a request, and brings the page's
 * answers back.
 */
export function createCanvasBridge({
  channels,
  timeoutMs = DEFAULT_TIMEOUT,
  log = () => {},
}: CanvasBridgeOptions) {
  if (!channels) throw new Error("createCanvasBridge 需要主进程的请求通道");
  const pending = new Map<string, Pending>();
  let window: CanvasWindow | (() => CanvasWindow | undefined) | undefined;
  const makers: ((made: MadeNode) => void)[] = [];
  let sequence = 0;
  /** By project: a change made elsewhere would leave the user's page with an old version. */
  const workedOnIn = new Map<string, Page>();

  function settle(requestId: string, answer: CanvasAnswer) {
    const request = pending.get(requestId);
    if (!request) return;
    pending.delete(requestId);
    clearTimeout(request.timer);
    request.resolve(answer);
  }

  /**
   * Of several pages the preferred one, else the one where the user last came to the project, else the one that was
   * opened last.
   */
  function livePage(workspace: string, preferred?: Page): Page | undefined {
    const bound = typeof window === "function" ? window() : window;
    if (!bound || bound.closed) return undefined;
    const pages = bound.pages().filter((page) => !page.gone);
    const isOpen = (page?: Page) => !!page && pages.includes(page);
    return [preferred, workedOnIn.get(workspace)].find(isOpen) ?? pages.at(-1);
  }

  function target({ workspace, workspaceId, ...options }: CanvasCallOptions): Partial<CanvasToolRequest> {
    const name = trimmedIfText(workspace);
    const id = trimmedIfText(workspaceId);
    const { durable, mutationKey, mutationFingerprint } = options;
    return {
      ...(name && { workspace: name }),
      ...(id && { workspaceId: id }),
      ...((id || durable) && { durable: durable === true }),
      ...(mutationKey && { mutationKey, mutationFingerprint }),
    };
  }

  channels.listen(topLevel.tellCanvasProject, ({ projectName }, page) => {
    workedOnIn.set(projectName, page);
  });
  channels.listen(topLevel.sendCanvasToolResult, (message, page) => {
    const { requestId, ok, data, node_id, code, error } = message ?? {};
    // Another page may show the same canvas; only the one that was asked may answer.
    if (pending.get(requestId)?.page !== page) return;
    settle(requestId, {
      ok: ok !== false,
      data: data as Fields | undefined,
      node_id,
      ...(code && { code }),
      error: error ?? "",
    });
  });

  return {
    /** Where the requests go; a function is asked anew for each. */
    bindWindow(provider: typeof window) {
      window = provider;
    },

    /** Hears at once of each node that a run has made: also of one that an earlier start of the program paid for. */
    onMade: (listener: (made: MadeNode) => void) => void makers.push(listener),

    /** Asks the page for an operation. Never rejects. */
    call(tool: string, args: Fields = {}, options: CanvasCallOptions = {}): Promise<CanvasAnswer> {
      const name = String(tool ?? "").trim();
      const operation = operationOf(name);
      if (!operation) return Promise.resolve(failure(`未知画布操作 ${name}`));
      const page = livePage(trimmedIfText(options.workspace), options.page);
      if (!page) return Promise.resolve(failure("画布窗口不可用"));

      sequence += 1;
      const requestId = `ct-${Date.now().toString(36)}-${sequence}`;
      const { runId } = options;
      const limit = Number(options.timeoutMs) > 0 ? Number(options.timeoutMs) : timeoutMs;
      return new Promise((resolve) => {
        const timer = setTimeout(() => {
          log(`[canvas-bridge] timeout ${name} ${requestId}`);
          settle(requestId, failure(`画布响应超时（${limit}ms）`));
        }, limit);
        const tell = (answer: CanvasAnswer) => {
          const { ok, node_id: nodeId } = answer;
          if (ok && nodeId && runId && operation.makes)
            for (const hear of makers) hear({ runId, nodeId, workspace: trimmedIfText(options.workspace) });
          resolve(answer);
        };
        pending.set(requestId, { resolve: tell, timer, page });
        try {
          const deadline = Date.now() + limit * TO_BEGIN;
          const request = { requestId, tool: name, args: args ?? {}, deadline, ...target(options) };
          channels.sendTo(page, topLevel.onCanvasToolRequest, request);
        } catch (error) {
          settle(requestId, failure(`画布通信失败：${(error as Error).message}`));
        }
      });
    },

    rejectAll(reason = "画布连接已关闭") {
      for (const requestId of [...pending.keys()]) settle(requestId, failure(reason));
    },

    pendingCount: () => pending.size,
  };
}
