import { type Fields, fieldsOf, isRecord } from "../../common/values";

const DEFAULT_TIMEOUT = 30_000;

export class McpTimeoutError extends Error {
  override readonly name = "McpTimeoutError";
  readonly code = "timeout";
  constructor(method: string, ms: number) {
    super(`调用 ${method} 超时（${ms}ms）`);
  }
}

export class McpClosedError extends Error {
  override readonly name = "McpClosedError";
  readonly code = "closed";
  constructor(reason: string) {
    super(reason ? `连接已关闭：${reason}` : "连接已关闭");
  }
}

interface RpcOptions {
  /** Takes one message as text; `id` is that of a request, which `fail` can end. */
  send(text: string, id?: number): void;
  onNotification?(method: string, params: Fields): void;
  defaultTimeoutMs?: number;
}

export type Rpc = ReturnType<typeof createRpc>;

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

const line = (message: object) => `${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`;

/** What a server may ask of us: that we live, and for folders, of which we show none. */
function answerRequest(method: unknown) {
  if (method === "ping") return { result: {} };
  if (method === "roots/list") return { result: { roots: [] } };
  return { error: { code: -32601, message: "Method not found" } };
}

function errorOf(error: unknown): Error {
  const { message, code, data } = isRecord(error) ? error : {};
  return Object.assign(new Error(typeof message === "string" && message ? message : "对端返回错误"), {
    code,
    data,
  });
}

/** One side of a JSON-RPC connection. Answers find their requests by id alone, in any order. */
export function createRpc({ send, onNotification, defaultTimeoutMs = DEFAULT_TIMEOUT }: RpcOptions) {
  const pending = new Map<unknown, Waiting>();
  let lastId = 0;
  let closed = false;
  let closeReason = "";

  function take(id: unknown): Waiting | undefined {
    const waiting = pending.get(id);
    pending.delete(id);
    clearTimeout(waiting?.timer);
    return waiting;
  }

  return {
    /** Who stops waiting says so, and the server may spare itself the work. */
    request(
      method: string,
      params?: object,
      { timeoutMs = 0, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
    ): Promise<unknown> {
      if (closed) return Promise.reject(new McpClosedError(closeReason));
      if (signal?.aborted) return Promise.reject(new Error("已取消"));
      lastId += 1;
      const id = lastId;
      const limit = timeoutMs > 0 ? timeoutMs : defaultTimeoutMs;
      let stop = () => {};
      const answer = new Promise((resolve, reject) => {
        const timer = setTimeout(() => take(id)?.reject(new McpTimeoutError(method, limit)), limit);
        pending.set(id, { resolve, reject, timer });
        try {
          send(line({ id, method, params }), id);
        } catch (error) {
          take(id)?.reject(error as Error);
        }
        stop = () => {
          take(id)?.reject(new Error("已取消"));
          this.notify("notifications/cancelled", { requestId: id });
        };
        signal?.addEventListener("abort", stop, { once: true });
      });
      return answer.finally(() => signal?.removeEventListener("abort", stop));
    },

    notify(method: string, params?: object): boolean {
      if (closed) return false;
      try {
        send(line({ method, params }));
        return true;
      } catch {
        return false;
      }
    },

    /** The request cannot be answered any more; one that has its answer hears nothing. */
    fail(id: number | undefined, error: () => Error): void {
      if (pending.has(id)) take(id)?.reject(error());
    },

    /** Whatever a server writes that is no message of the protocol is passed over. */
    handleLine(text: string): void {
      const trimmed = text.trim();
      if (!trimmed.startsWith("{")) return;
      let message: Fields;
      try {
        message = JSON.parse(trimmed);
      } catch {
        return;
      }
      const { id, method, result, error } = message;
      const hasId = id !== undefined && id !== null;
      if (hasId && (result !== undefined || error !== undefined)) {
        const waiting = take(id);
        if (error) waiting?.reject(errorOf(error));
        else waiting?.resolve(result);
        return;
      }
      if (typeof method !== "string") return;
      try {
        if (hasId) send(line({ id, ...answerRequest(method) }));
        else onNotification?.(method, fieldsOf(message.params));
      } catch {
        // The other side does not listen any more.
      }
    },

    close(reason = ""): void {
      if (closed) return;
      closed = true;
      closeReason = reason;
      for (const id of [...pending.keys()]) take(id)?.reject(new McpClosedError(reason));
    },
    get closed() {
      return closed;
    },
  };
}
