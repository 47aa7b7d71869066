/*
 * Puts a reverse-prompt result on the canvas, either as a video node filled in and ready to
 * generate, or as picture sheets with a written report. Both ways push history before the first
 * node is added, then change the state, render, reveal the main new node, run the `changed` hook
 * and end with a toast. The texts come from `texts.ts`; here they are given a place, a size and
 * links back to the source film.
 */
import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import type { ReversePromptResult } from "../../../../common/records/reverse-prompt";
import type { Canvas } from "../../core/canvas";
import { timeMark } from "../../core/lookups";
import { displaySizeOf } from "../../core/media-size";
import { textNodeSize } from "../../core/tables";
import type { CanvasNode } from "../../core/types";
import { shortTitle } from "../jobs";
import { activeReversePromptForMakeSame, buildReversePromptMarkdownReport, type PromptChoice } from "./texts";

const GAP = { beside: 80, column: 36, row: 44 };

/** A node that would make the film again, ready to be looked over; nothing is bought yet. */
export function makeSameFromReversePrompt(
  canvas: Canvas,
  source: CanvasNode,
  result: ReversePromptResult,
  choice: PromptChoice,
) {
  const { text, seconds, useRefFrame } = activeReversePromptForMakeSame(result, choice);
  // Tested before `pushHistory`, so a refusal leaves neither a history entry nor a node behind.
  if (!text) {
    canvas.toast("当前没有可用的提示词", "alert");
    return;
  }
  canvas.pushHistory();
  const base = shortTitle(source, 14);
  // The spread of `meta` gives the frame the film's width and height along with its own address.
  const first = { mediaUrl: result.firstFrameUrl, ...result.meta };
  const frame = useRefFrame
    ? canvas.addMadeFromVideo("image", source, first, { title: `${base} · 首帧` })
    : undefined;
  // The new film is placed from the frame when there is one, so that the row reads source, frame,
  // film.
  const beside = frame ?? source;
  const length = Math.round(result.meta.durationSec);
  // Compared after rounding: 24.4 s against 12 is a part, while 12.3 s rounds to 12 and counts as
  // whole.
  const isPart = length > seconds;
  const { width, height } = canvas.kinds.get("video");
  const film = canvas.addNode("video", {
    ...canvas.derivedPlacement(beside, width, height),
    title: `${base} · 同款复刻${isPart ? `（前 ${seconds} 秒）` : ""}`,
    prompt: frame ? text.replaceAll(/@图1(?!\d)/g, promptMarker(frame.id)) : text,
    videoRatio: result.meta.ratio || "9:16",
    videoSeconds: seconds,
    references: frame
      ? [{ id: frame.id, name: frame.title, src: frame.src ?? "", kind: "image", origin: "edge" }]
      : [],
    derivedFrom: source.id,
    within: true,
  }) as CanvasNode;
  // Goes with the reference above, whose `origin` is `edge`: the link is recorded both in the node
  // and in the list of edges.
  if (frame) canvas.state.edges.push({ id: `edge-${timeMark()}`, from: frame.id, to: film.id });
  canvas.closeImageToolPanel();
  canvas.state.selected = new Set([film.id]);
  canvas.renderAll();
  canvas.revealNode(film);
  canvas.openGenerationFor(film);
  canvas.hooks.changed.run(canvas.state);
  const made = frame ? "已创建同款节点并绑定首帧 @图1，可直接调整或生成" : "已创建同款节点并填入反推提示词";
  const rest = `。原片 ${length} 秒，这个节点只做前 ${seconds} 秒`;
  canvas.toast(isPart ? made + rest : made);
}

/** Lays the sheets of pictures and the report beside the film. */
export function placeReversePromptOnCanvas(canvas: Canvas, source: CanvasNode, result: ReversePromptResult) {
  canvas.pushHistory();
  const base = shortTitle(source, 16);
  // Sheets without an address are dropped before anything is counted, so they leave no gaps in the
  // grid, the numbering or the toast.
  const sheets = result.contactSheets.filter(({ mediaUrl }) => mediaUrl);
  const text = buildReversePromptMarkdownReport(source.title || "视频", result);
  const size = textNodeSize(text);
  const report = { width: Math.max(420, size.width), height: Math.min(540, Math.max(260, size.height)) };

  // Whatever its place is made for, a picture takes its own shape.
  const boxes = sheets.map(({ cols, rows }) =>
    displaySizeOf(cols * (result.meta.width || 1), rows * (result.meta.height || 1)),
  );
  // The 0 is for a result without sheets, where `Math.max` of nothing would be -Infinity.
  const column = Math.max(0, ...boxes.map(({ width }) => width)) + GAP.column;
  const row = Math.max(0, ...boxes.map(({ height }) => height)) + GAP.row;
  const rows = Math.ceil(sheets.length / 2);
  // With three sheets 300 wide, a column is 336 and the block 2 × 336 - 36 = 636 wide. Without
  // sheets the sum is negative and the report's width wins.
  const all = {
    width: Math.max(report.width, Math.min(2, sheets.length) * column - GAP.column),
    height: rows * row + report.height,
  };
  // As one block, since anything may lie there by now.
  const { x: left, y: top } = canvas.derivedPlacement(
    { ...source, width: source.width + GAP.beside / 2 },
    all.width,
    all.height,
  );
  // The node's id keeps the edge ids apart even where `timeMark` gives the same value twice in
  // this loop.
  const join = ({ id }: CanvasNode) =>
    canvas.state.edges.push({ id: `edge-${timeMark()}-${id}`, from: source.id, to: id, lineage: true });
  const common = { derivedFrom: source.id, within: true };
  // Two to a row: index 0 and 1 share the first, index 2 starts the second at `left`.
  for (const [index, { mediaUrl: src }] of sheets.entries()) {
    const title = `${base} · 关键帧拼图${sheets.length > 1 ? ` ${index + 1}` : ""}`;
    const x = left + (index % 2) * column;
    const y = top + Math.floor(index / 2) * row;
    const picture = { ...common, ...boxes[index], x, y, title, src, status: "ready" as const };
    join(canvas.addNode("image", picture) as CanvasNode);
  }
  // Without sheets `rows` is 0 and the report moves up to `top`.
  const y = top + rows * row;
  const title = `${base} · 拆解与反推提示词`;
  const note = canvas.addNode("text", { ...common, ...report, x: left, y, title, text }) as CanvasNode;
  join(note);
  canvas.renderAll();
  canvas.revealNode(note);
  canvas.hooks.changed.run(canvas.state);
  canvas.toast(`已将关键帧与拆解报告铺到画布（${sheets.length + 1} 个节点）`);
}
