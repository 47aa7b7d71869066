/*
 * Draws the bodies and badges of a workbench's nodes and takes in what is typed on its cards.
 * Installing puts both drawing functions into the canvas hooks, where undefined means that the
 * workbench has nothing of its own to draw for a node. A typed line goes into its card's text, a
 * typed brief into the group's direction. During typing only the small header is redrawn, never
 * the textarea, which would lose its caret.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { evaluateSpeechRate } from "../../../../common/planning/replicate/speech-rate";
import { escapedByHand } from "../../../html";
import { escapeHtml, type IconName, icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { followTyping } from "../../core/typing";
import { actionButton, chip } from "../bar";
import { groupWorkOf } from "../group-work";
import {
  extrasOf,
  isKeyframe,
  isPlevikKeyframeStale,
  isPlevikShotStale,
  isSegment,
  lengthOf,
  type Segment,
  workbenchOf,
} from "./records";

/* What the workbench draws on its nodes, and what is typed into them. */

const RATE_TONES = { ok: "accent", empty: "", fast: "warning", slow: "warning" };

function plevikDirectorMarkup(canvas: Canvas, card: CanvasNode): string {
  const group = workbenchOf(canvas, card);
  const { hook, rhythm, protagonistSummary: who } = group?.plevik.analysis ?? {};
  // Who leads is preferred over the hook, and a fixed sentence stands in when the analysis has
  // neither. The tooltip below joins whatever there is.
  const summary = who ? `主次：${who}` : hook ? `钩子：${hook}` : "保持原片钩子与镜头推进节奏";
  const more = [hook && `钩子：${hook}`, rhythm && `节奏：${rhythm}`, who].filter(Boolean).join(" | ");
  const disabled = group !== undefined && groupWorkOf(canvas, group) === "rewriting";
  const id = group?.id ?? "";
  return (
    `<div class="node-body plevik-card"><header title="${escapeHtml(more)}"><span>${escapeHtml(summary)}</span></header>` +
    `<textarea class="input" data-plevik-brief="${escapeHtml(id)}" aria-label="改版需求" spellcheck="false" placeholder="输入改版需求（选填），例如：换成我家新品和人设，改成吐槽口语风…">${escapeHtml(group?.plevik.direction)}</textarea>` +
    `${actionButton("data-plevik-rewrite", id, disabled ? "改稿中…" : "按原片节奏重写台词", { icon: "sparkles", disabled })}</div>`
  );
}

function paceMarkup(canvas: Canvas, card: CanvasNode): string {
  const segment = canvas.nodeById(card.plevikDialogue?.shotNodeId);
  // The segment's own length comes first, then the span noted on the card, and 8 seconds if that
  // is 0 or missing.
  const span = isSegment(segment) ? lengthOf(segment) : card.plevikDialogue?.span || 8;
  const { chars, status, label } = evaluateSpeechRate(
    card.text,
    span,
    workbenchOf(canvas, card)?.plevik.baselineCpm,
  );
  return `<span>${span}s · ${chars}字</span>${chip(label, { tone: RATE_TONES[status] })}`;
}

const plevikDialogueMarkup = (canvas: Canvas, card: CanvasNode) =>
  `<div class="node-body plevik-card"><header>${paceMarkup(canvas, card)}</header>` +
  `<textarea class="input" data-plevik-line="${escapeHtml(card.id)}" aria-label="段落台词" spellcheck="false" placeholder="输入这一段要念的台词（不填则无对白）">${escapeHtml(card.text)}</textarea>` +
  `${actionButton("data-plevik-prompt-modal", card.plevikDialogue?.shotNodeId ?? "", "查看/编辑 H3 提示词", { icon: "text", tone: "quiet" })}</div>`;

const placeholder = (sign: IconName, ...parts: string[]) =>
  `<div class="node-body node-placeholder">${icon(sign)}${parts.join("")}</div>`;

/**
 * A gap below 0.15 s between source and generated length is not mentioned: 5.1 s against 5 s shows
 * just 5s, whereas 6.2 s against 8 s shows both. A span of 0 means unknown and shows the generated
 * length alone.
 */
function waitingSegment({ id, plevikShot: { span = 0 }, videoSeconds = 8 }: Segment): string {
  const length =
    span > 0 && Math.abs(span - videoSeconds) >= 0.15
      ? `原片 ${span}s（生成 ${videoSeconds}s）`
      : `${videoSeconds}s`;
  return placeholder(
    "video",
    `<span>等待出片 · ${length}</span>`,
    actionButton("data-plevik-run-one", id, "单独出片"),
  );
}

function bodyOf(canvas: Canvas, node: CanvasNode): string | undefined {
  if (node.plevikDirector) return plevikDirectorMarkup(canvas, node);
  if (node.plevikDialogue) return plevikDialogueMarkup(canvas, node);
  // Finished media draws itself. A node marked empty still gets its placeholder, even if it has a
  // source. The two cards are handled above, so this test never reaches them.
  if (node.src && node.status !== "empty") return undefined;
  if (isSegment(node)) return waitingSegment(node);
  if (!node.plevikMaster) return undefined;
  const length = replicateTimeLabel(node.plevikMaster.total);
  return placeholder(
    "film",
    `<span>成片预览 · ${length}</span>`,
    "<small>全部出片后点顶栏「缝合成片」</small>",
  );
}

function badgesOf(canvas: Canvas, node: CanvasNode): string | undefined {
  const changed = (isStale: boolean, advice: string) =>
    isStale ? chip(`上游已变更 · ${advice}`, { tone: "warning" }) : "";
  const buttons = (...all: string[]) => `<span class="plevik-actions">${all.join("")}</span>`;
  if (node.plevikSourceFrame) return chip("原片");
  // The buttons carry different ids: enlarging and swapping name the keyframe itself, repainting
  // names the segment it belongs to.
  if (isKeyframe(node)) {
    const extras = extrasOf(node).length;
    return [
      changed(isPlevikKeyframeStale(canvas, node), "建议重绘"),
      extras > 0 ? chip(`+${extras} 帧`) : "",
      buttons(
        actionButton("data-plevik-preview-kf", node.id, "放大"),
        actionButton("data-plevik-repaint-one", node.plevikKeyframe.shotNodeId, "重绘"),
        actionButton("data-plevik-swap-kf", node.id, "换图"),
      ),
    ].join("");
  }
  if (!isSegment(node)) return undefined;
  return (
    changed(isPlevikShotStale(node), "建议重跑") +
    buttons(
      actionButton("data-plevik-run-one", node.id, "重跑本段"),
      actionButton("data-plevik-prompt-modal", node.id, "提示词"),
    )
  );
}

/**
 * Undefined must pass through as it is, or nodes outside the workbench would be given an empty
 * body or badge.
 */
const marked = (text: string | undefined) => (text === undefined ? undefined : escapedByHand(text));

export function installWorkbenchCards(canvas: Canvas) {
  const { hooks, state } = canvas;
  hooks.body.add((node) => marked(bodyOf(canvas, node)));
  hooks.mediaBadge.add((node) => marked(badgesOf(canvas, node)));

  followTyping(canvas, {
    attribute: "data-plevik-line",
    field: "text",
    // The text is stored first because the pace is measured from the card, not from the field.
    write(card, _, typed) {
      card.text = typed;
      const head = canvas.nodeElement(card.id)?.querySelector(".plevik-card > header");
      if (head) head.innerHTML = paceMarkup(canvas, card);
    },
  });
  canvas.controls.add(
    {
      on: "input",
      attribute: "data-plevik-brief",
      // Every keystroke is stored here without further effect; the change handler below runs the
      // changed hooks once, when the edit is committed.
      run({ value, element }) {
        const plevik = canvas.nodeById(value)?.plevik;
        if (plevik) plevik.direction = (element as HTMLTextAreaElement).value;
      },
    },
    { on: "change", attribute: "data-plevik-brief", run: () => hooks.changed.run(state) },
  );

  // A card is drawn anew when its edit ends. That must wait for the click, or the pressed button is gone before it.
  const host = canvas.element("canvasNodes");
  // Matches only buttons that are direct children of a card.
  const isCardButton = ({ target }: Event) => (target as Element).closest(".plevik-card > button");
  // Preventing the default keeps the focus in the textarea while the mouse goes down, so the edit
  // does not end yet.
  host.addEventListener("mousedown", (event) => isCardButton(event) && event.preventDefault());
  // Here the edit does end: focus moves to the viewport in the capture phase, ahead of listeners
  // that wait for the click to bubble, so the typed text is committed before they act. Without
  // preventScroll the view could jump.
  host.addEventListener(
    "click",
    (event) => isCardButton(event) && canvas.element("canvasViewport").focus({ preventScroll: true }),
    true,
  );
}
