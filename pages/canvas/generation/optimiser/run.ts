/*
 * Sends a node's prompt to the language model and puts the answer in its place. A press passes the
 * guards and the questions to the account, then `rewrite` records the run, sends the request and
 * waits, while events from the bridge feed the same record. The record sits in `runs`, which the
 * card shares to draw its progress and to know that a node is busy. The answer is read with the
 * reference slots as they were when the request was made. A failure leaves the prompt as it was
 * and tells the user.
 */
import type { OptimizeResult } from "../../../../common/chat";
import { realSceneOf, sceneNamedIn } from "../../../../common/image-tools/realism-order";
import { optimizeChainOf } from "../../../../common/models/prompt-labels";
import { looksLikeMetaReply } from "../../../../common/refusals";
import { friendlyMessage } from "../../../friendly-message";
import { type Canvas, extend } from "../../core/canvas";
import { timeMark } from "../../core/lookups";
import type { CanvasNode } from "../../core/types";
import { hasModelAccess } from "../access";
import { onAction } from "../card/controls";
import { cardOf } from "../card/inner";
import { lastOptimizeModel } from "./models";
import { noteEvent, type OptimizeLive, startLive } from "./progress";

declare module "../../core/canvas" {
  interface Canvas {
    /** Has a node's prompt rewritten; settles when the prompt is there or the user knows why not. */
    runOptimize(node: CanvasNode): Promise<void>;
  }
}

/** A rewrite of more than this is read in the large editor. */
const LONG = 320;

/**
 * The slice drops the leading "0."; a short fraction is filled up, so 0.5, which is "0.i" in base
 * 36, gives "i0000".
 */
const requestId = () => `opt-${timeMark()}-${Math.random().toString(36).slice(2, 7).padEnd(5, "0")}`;

export function installOptimizeRuns(canvas: Canvas) {
  /** By node. Kept here and not on the node: saved with the project, a busy mark would outlive its run. */
  const runs = new Map<string, OptimizeLive>();
  /** Between the press and the run lie questions to the account. */
  const asking = new Set<string>();
  let isListening = false;

  function listen() {
    if (isListening) return;
    isListening = true;
    canvas.bridge?.mirabo.onOptimizeEvent((event) => {
      // Events carry the id of the request, not of the node; those of a run that has ended find
      // nothing and are dropped.
      const live = [...runs.values()].find((one) => one.id === event.id);
      if (!live) return;
      noteEvent(live, event);
      cardOf(canvas).paintOptimizeLive();
    });
  }

  const plainPrompt = (node: CanvasNode) =>
    canvas.normalizePromptMentions(node, canvas.promptTextForModel(node)).trim();

  function realismOf({ prompt = "" }: CanvasNode) {
    const scene = sceneNamedIn(prompt);
    if (!scene) return undefined;
    const { name, focus } = realSceneOf(scene);
    return { name, items: [...focus] };
  }

  function request(node: CanvasNode, id: string) {
    const isVideo = node.type === "video";
    // Only pictures are told about a scene. The optional keys are spread in, so they are missing
    // rather than undefined when they do not apply.
    const realism = isVideo ? undefined : realismOf(node);
    return {
      id,
      prompt: plainPrompt(node),
      kind: isVideo ? ("video" as const) : ("image" as const),
      ...(isVideo && { seconds: node.videoSeconds }),
      ratio: node.videoRatio,
      references: canvas.optimizeReferences(node),
      chain: optimizeChainOf(node, lastOptimizeModel()),
      ...(realism && { realism }),
    };
  }

  async function mayStart(node: CanvasNode): Promise<boolean> {
    // The checks that need no waiting come first, so the account is not asked about an empty
    // prompt.
    if (!plainPrompt(node)) {
      canvas.toast("先写下画面描述，再点优化", "alert");
      canvas.focusPromptEditor();
      return false;
    }
    if (!canvas.bridge?.mirabo?.optimize) {
      canvas.toast("当前不在桌面端环境，无法优化提示词", "alert");
      return false;
    }
    return hasModelAccess(canvas);
  }

  // Gives the trimmed rewrite or throws; the throw comes before anything is written to the node.
  function rewriteOf(result: OptimizeResult, type: string): string {
    const text = String(result?.prompt ?? "").trim();
    if (!text) throw new Error("优化模型没有返回内容");
    if (looksLikeMetaReply(text, type)) {
      throw new Error("优化模型这次没按提示词格式改写，原文已保留，改写一下描述再点一次");
    }
    return text;
  }

  function tell({ modelFallback, requestedModel, model }: OptimizeResult, live: OptimizeLive) {
    const seconds = Math.round((Date.now() - live.startedAt) / 1000);
    // The notice from the events is preferred, and the result's own model name serves when no such
    // event came.
    const why = live.notice || `${requestedModel} 暂不可用`;
    const fallback = modelFallback ? `（${why}，已用 ${model} 完成）` : "";
    // Under half a second rounds to 0 and is left out.
    const time = seconds > 0 ? `用时 ${seconds}s · ` : "";
    canvas.toast(`提示词已优化${fallback}，${time}可继续修改或按回车生成`);
  }

  /** The keyboard goes back to the prompt, unless the user has taken it somewhere else meanwhile. */
  function returnKeyboard(nodeId: string) {
    const active = document.activeElement;
    const isFree =
      !active || active === document.body || canvas.element("generationOverlay").contains(active);
    if (canvas.overlayNodeId === nodeId && isFree) canvas.focusPromptEditor();
  }

  function redraw(nodeId: string) {
    canvas.redrawCard(canvas.nodeById(nodeId));
    // Also needed after a run has ended: this paint releases the height that was fixed while the
    // text was coming in.
    cardOf(canvas).paintOptimizeLive();
  }

  async function rewrite(node: CanvasNode) {
    const { id: nodeId, type, prompt: before = "" } = node;
    const project = canvas.projectMark();
    const live = startLive(requestId());
    const sent = request(node, live.id);
    // Taken before the first wait, together with the request. References may change while the
    // model writes, and its "图1" means the first picture of this moment.
    const slots = canvas.promptRefSlots(node);
    listen();
    // Listening and recording come before the request, so that its first event already finds the
    // run.
    runs.set(nodeId, live);
    redraw(nodeId);
    try {
      const result = await canvas.bridge!.mirabo.optimize(sent);
      const text = rewriteOf(result, type);
      // The mark taken at the start ties the answer to the project it belongs to, since another
      // may be open by now.
      const landed = await canvas.landIn(project, "optimize", () => {
        runs.delete(nodeId);
        const now = canvas.nodeById(nodeId);
        if (!now) return false;
        // Must come before the changes below, so that undo leads back to the user's own prompt.
        canvas.pushHistory();
        // A second rewrite does not replace what is kept: "山" stays, not the first rewrite of it.
        now.previousPrompt ||= before.trim();
        now.prompt = canvas.restoreReferenceTokens(now, text, before, slots);
        if (text.length > LONG) now.expanded = true;
        return true;
      });
      if (!landed) return;
      redraw(nodeId);
      returnKeyboard(nodeId);
      tell(result, live);
    } catch (error) {
      runs.delete(nodeId);
      redraw(nodeId);
      // When the handler deals with the error itself, no second message is shown.
      if (!(await canvas.ui.handleModelAuthError(error))) canvas.toast(friendlyMessage(error), "alert");
    } finally {
      // Covers the case in which the landing step was not run; otherwise the node would stay busy.
      runs.delete(nodeId);
      // It was paid for, or given back.
      void canvas.ui.refreshAccountSession();
    }
  }

  async function runOptimize(node: CanvasNode) {
    // A shot of a group is not rewritten here; its group's review is opened instead.
    if (node.plevikShot) {
      const group = canvas.nodeById(node.parentId);
      if (group?.plevik) await canvas.openPlevikReview(group, [node]);
      return;
    }
    if (runs.has(node.id) || asking.has(node.id)) return;
    asking.add(node.id);
    // Released even when the check fails, so that the button can be pressed again.
    const isAllowed = await mayStart(node).finally(() => asking.delete(node.id));
    // The user may have gone on writing.
    const now = isAllowed ? canvas.nodeById(node.id) : undefined;
    if (now && plainPrompt(now)) await rewrite(now);
  }

  canvas.cardControls.push(onAction("optimize", runOptimize));
  extend(canvas, { runOptimize });
  // The map itself is shared, not a copy: the button advances the very records that the events
  // change.
  extend(cardOf(canvas), { isOptimizing: (node) => runs.has(node.id), optimizeRuns: runs });
}
