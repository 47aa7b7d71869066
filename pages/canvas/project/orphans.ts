import { isRunning } from "../../../common/records/node-status";
import { steadyNow } from "../../../common/steady-time";
import { friendlyMessage, plainMessage } from "../../friendly-message";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

declare module "../core/canvas" {
  interface Canvas {
    /** Somebody other than this page's runs drives the node's generation, at most until the limit. */
    followElsewhere(nodeId: string, limitMs?: number): void;
    endFollow(nodeId: string): void;
    /** Whether a generating node will hear of its result. */
    isFollowed(node: CanvasNode): boolean;
    /** Settles a node whose generation cannot be taken back. */
    failInterruptedNode(
      node: CanvasNode,
      detail: unknown,
      note?: string,
      options?: { background?: boolean },
    ): void;
    readonly resumeTrace: string[];
    traceResume(tag: string, text: string): void;
  }
}

const TICK_MS = 4000;
const FOLLOW_MS = 30 * 60_000;
const TRACE_LENGTH = 200;

/** A generation that nobody follows any more will never end; the user must hear of it. */
export function installOrphanCheck(canvas: Canvas) {
  const { state, autosave } = canvas;
  const elsewhere = new Map<string, number>();
  const resumeTrace: string[] = [];
  let seen = new Set<string>();

  function traceResume(tag: string, text: string) {
    resumeTrace.push(`${new Date().toISOString()} ${tag} ${text}`);
    if (resumeTrace.length > TRACE_LENGTH) resumeTrace.shift();
  }

  function failInterruptedNode(
    node: CanvasNode,
    detail: unknown,
    note = "后台没能接回这次生成",
    { background = false } = {},
  ) {
    const text = typeof detail === "string" ? plainMessage(detail) : detail ? friendlyMessage(detail) : "";
    setFields(node, {
      status: "error",
      progress: 0,
      resumed: false,
      resumePending: false,
      error: text ? `${note}：${text}` : note,
    });
    traceResume("fail", `${node.id} ${node.error?.slice(0, 80)}`);
    if (!background) canvas.renderAll();
  }

  const isFollowed = (node: CanvasNode) =>
    node.resumePending === true ||
    (elsewhere.get(node.id) ?? 0) > steadyNow() ||
    canvas.hooks.followed.ask(node) === true;

  function reconcile() {
    if (document.hidden || !autosave.loaded) return;
    const lost = state.nodes.filter((node) => isRunning(node) && !isFollowed(node));
    // One look may fall between two steps of a run; two do not.
    const twice = lost.filter((node) => seen.has(node.id));
    seen = new Set(lost.filter((node) => !twice.includes(node)).map((node) => node.id));
    for (const node of twice) {
      const detail =
        node.type === "image" ? "图可能已经生成并计费，先核对用量，确认没有再点生成" : "可以点重试再来一次";
      failInterruptedNode(node, detail, "这次生成中断了");
    }
    if (twice.length === 0) return;
    autosave.lastFingerprint = "";
    void canvas.flushProjectSave("interrupted");
  }

  extend(canvas, {
    followElsewhere: (nodeId, limitMs = FOLLOW_MS) => void elsewhere.set(nodeId, steadyNow() + limitMs),
    endFollow: (nodeId) => void elsewhere.delete(nodeId),
    isFollowed,
    failInterruptedNode,
    resumeTrace,
    traceResume,
  });
  setInterval(reconcile, TICK_MS);
}
