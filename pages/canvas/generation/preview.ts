/*
 * Fakes a generation without sending one: a node is marked queued or failed at once, and a queued
 * one gets a stock film or picture 1.8 seconds later. It is looked up again by id at that point,
 * so a node removed meanwhile is left alone.
 */
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode, MediaKind } from "../core/types";
import { handoffDerivedResult } from "./derived";

const PREVIEW_MS = 1800;

/** Shows how a generation looks where there is no main process to carry it out. */
export function previewGeneration(canvas: Canvas, node: CanvasNode) {
  if (node.type === "audio") {
    canvas.toast("音频生成需要桌面端和已配置的 mirabo API Key", "alert");
    return;
  }
  const fails = node.prompt?.includes("失败");
  setFields(node, {
    status: fails ? "error" : "queued",
    progress: 0,
    resultDemo: true,
    error: fails ? "本地演示失败状态：桌面版会显示真实接口错误。" : "",
  });
  if (!fails) node.taskId = `demo-${Date.now().toString(36)}`;
  canvas.renderAll();
  if (fails) return;
  canvas.toast("本地预览已提交模拟任务，桌面版将调用模型网关");
  // The span given here is 3600 ms, twice the timer's 1800, so the fake result has arrived before
  // it ends.
  canvas.followElsewhere(node.id, 2 * PREVIEW_MS);
  setTimeout(() => finish(canvas, node.id), PREVIEW_MS);
}

function finish(canvas: Canvas, nodeId: string) {
  const node = canvas.nodeById(nodeId);
  if (!node) return;
  const isVideo = node.type === "video";
  setFields(node, {
    status: "ready",
    progress: 100,
    src: isVideo ? canvas.ui.ASSETS.city : canvas.ui.ASSETS.robot,
    title: isVideo ? "演示短片.mp4" : "演示图片.png",
    mediaKind: node.type as MediaKind,
    resultDemo: true,
  });
  handoffDerivedResult(canvas, node);
  canvas.renderAll();
}
