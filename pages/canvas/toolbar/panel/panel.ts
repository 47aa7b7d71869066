/*
 * Opens, draws, places and closes the one panel in which a tool is set up, and starts the tool's
 * work. `state.imageTool` holds only the ids of tool and node; `openTool` turns them into live
 * objects whenever they are needed, and a failed lookup makes the next drawing hide the panel.
 * Every drawing goes through `renderImageToolPanel`, which patches the markup, measures and then
 * places. Work runs through `start`, whose `busy` set outlives the panel, so a tool reopened on
 * the same node still shows that it is working.
 */
import { html, icon, type Markup } from "../../../html";
import { patch } from "../../../patch";
import { type Canvas, extend } from "../../core/canvas";
import { keepNewsClear } from "../../core/news";
import type { CanvasNode } from "../../core/types";
import { inner } from "../inner";
import { type Frame, panelPlace } from "../place";
import type { AnyDraft, ToolbarTool, ToolPanel } from "../tools";

export interface OpenTool {
  tool: ToolbarTool & { panel: ToolPanel };
  node: CanvasNode;
  draft: AnyDraft;
}

declare module "../../core/canvas" {
  interface Canvas {
    /** Opens a tool's panel for a finished picture or film, by default the selected one; without a panel it works at once. */
    openImageTool(toolId: string, node?: CanvasNode, by?: "user" | "agent"): void;
    /** Closes the open panel; what was set in it stays on the node. */
    closeImageToolPanel(): void;
    /** Draws the open panel anew where it differs. */
    renderImageToolPanel(): void;
    /** The open tool with its node as it is now. */
    openTool(): OpenTool | undefined;
    /** The send button's work, with the button at rest until it is done. */
    sendImageTool(): void;
  }
}

export function installToolPanel(canvas: Canvas) {
  const { state, hooks } = canvas;
  const panel = canvas.element("imageToolPanel");
  const viewport = canvas.element("canvasViewport");
  // A first guess, replaced as soon as the panel can be measured.
  const size = { width: 560, height: 380 };
  // Set only while a panel stands beside its picture; hidden and modal panels have none.
  let frame: Frame | undefined;
  /** Tools at work, by tool and node: a second press must not start the same again. */
  const busy = new Set<string>();
  const keyOf = ({ tool, node }: Pick<OpenTool, "node"> & { tool: ToolbarTool }) => `${tool.id} ${node.id}`;

  function openTool(): OpenTool | undefined {
    const node = canvas.nodeById(state.imageTool?.nodeId);
    const tool = canvas.toolbarTools.get(state.imageTool?.id ?? "");
    if (!node || !tool?.panel) return undefined;
    return { tool: tool as OpenTool["tool"], node, draft: canvas.toolDraft(node, tool.id) };
  }

  function footMarkup(open: OpenTool): Markup {
    const { tool, node, draft } = open;
    const { send, note } = tool.panel;
    const isBusy = busy.has(keyOf(open));
    // A tool that names no condition is ready whenever it is not at work.
    const isReady = !isBusy && (send?.isReady?.(node, draft) ?? true);
    const button = send
      ? html`<button type="button" class="button ${send.isWarning?.(node, draft) ? "warning" : "primary"} small" data-tool-send ${isReady ? "" : "disabled"}>${icon(isBusy ? "loader" : "send", isBusy ? "spinner" : "")}${typeof send.label === "string" ? send.label : send.label(node, draft)}</button>`
      : isBusy && icon("loader", "spinner");
    const told = note?.(node, draft);
    return html`<footer>${canvas.toolModelMarkup(tool, draft)}<p title="${told ?? ""}">${told ?? ""}</p><output title="实际用量以服务端结算为准">${canvas.toolPrice(tool, node, draft)}</output>${button}</footer>`;
  }

  function markup(open: OpenTool): Markup {
    const { tool, node, draft } = open;
    const badge = tool.approximate
      ? html`<span class="badge" title="当前用通用图生图近似，不是专用模型">近似</span>`
      : "";
    return html`<header>${icon(tool.icon)}<h3 id="imageToolTitle">${tool.panel.title ?? tool.label}</h3>${badge}<button type="button" class="icon-button small" data-tool-close aria-label="关闭" title="关闭">${icon("x")}</button></header><div class="image-tool-body" data-key="${`${tool.id} ${node.id}`}">${tool.panel.body(node, draft)}</div>${footMarkup(open)}`;
  }

  function place() {
    const node = canvas.nodeById(state.imageTool?.nodeId);
    if (panel.hidden || !node) return;
    // Cleared first, so that the modal branch leaves no old frame behind.
    frame = undefined;
    const { topRoom, height } = inner(canvas).pictureArea;
    if (panel.classList.contains("is-modal")) {
      // Inline positions from an earlier panel would override the stylesheet's.
      Object.assign(panel.style, { left: "", top: "" });
      // The top edge of a vertically centred panel: 380 high in an area of 900 gives 260.
      keepNewsClear("panel", (height - size.height) / 2);
    } else {
      const { left, top } = panelPlace(
        inner(canvas).screenFrame(node),
        size,
        inner(canvas).pictureArea,
        topRoom,
      );
      panel.style.left = `${Math.round(left)}px`;
      panel.style.top = `${Math.round(top)}px`;
      frame = { left, top, ...size };
      keepNewsClear("panel", top);
    }
  }

  function measure() {
    // A hidden panel measures 0, and then the last known size stays.
    Object.assign(size, {
      width: panel.offsetWidth || size.width,
      height: panel.offsetHeight || size.height,
    });
  }

  // A smaller window makes the panel smaller too.
  new ResizeObserver(() => {
    measure();
    place();
  }).observe(panel);

  function hide() {
    if (panel.hidden) return;
    // Asked before the content goes, because removing the focused element takes the focus with it.
    const hadKeyboard = panel.contains(document.activeElement);
    panel.hidden = true;
    keepNewsClear("panel");
    frame = undefined;
    panel.replaceChildren();
    if (hadKeyboard) viewport.focus({ preventScroll: true });
  }

  function renderImageToolPanel() {
    const open = openTool();
    if (!open) {
      hide();
      return;
    }
    // Asked before patching, which may remove or disable the element that has the focus.
    const hadKeyboard = panel.contains(document.activeElement);
    patch(panel, markup(open), { keepsTyping: true });
    panel.dataset.tool = open.tool.id;
    panel.classList.toggle("is-modal", !!open.tool.panel.modal);
    panel.classList.toggle("is-wide", !!open.tool.panel.wide);
    panel.hidden = false;
    // Keys must not fall through to the node behind the panel, where Backspace deletes.
    const focused = document.activeElement;
    if (hadKeyboard && (!panel.contains(focused) || focused?.matches(":disabled")))
      panel.focus({ preventScroll: true });
    // Only a visible panel has a size, and placing needs the new one.
    measure();
    place();
    open.tool.panel.drawn?.(open.node, open.draft, panel);
  }

  function closeImageToolPanel() {
    // Another project's document takes the record away, not the panel.
    if (!state.imageTool && panel.hidden) return;
    state.imageTool = null;
    hide();
    canvas.renderImageToolbar();
  }

  function openImageTool(toolId: string, node = canvas.selectedMedium(), by: "user" | "agent" = "user") {
    if (!node) return;
    const refusal = canvas.toolRefusal(node, toolId);
    if (refusal) {
      canvas.toast(refusal, "alert");
      return;
    }
    const tool = canvas.toolbarTools.get(toolId) as ToolbarTool;
    // Without a panel to show, whatever panel is open gives way and the work starts at once.
    if (!tool.panel || tool.skipsPanel?.(node)) {
      closeImageToolPanel();
      state.imageToolbarMenu = "";
      canvas.renderImageToolbar();
      start(tool, node);
      return;
    }
    inner(canvas).markToolSeen(toolId);
    // This and the next assignment come before the selection: `selectNode` may run `sync`, which
    // closes a panel whose tool is not yet recorded or whose node has the generation card open.
    Object.assign(state, { imageTool: { id: toolId, nodeId: node.id }, imageToolbarMenu: "" });
    // The generation card would stand in the same place.
    state.generationOpenedFor = null;
    if (state.selected.size === 1 && state.selected.has(node.id)) canvas.updateGenerationOverlay();
    else canvas.selectNode(node.id);
    renderImageToolPanel();
    canvas.renderImageToolbar();
    const open = openTool();
    // Asked anew, since the steps above may have closed the tool again.
    if (open) open.tool.panel.opened?.(open.node, open.draft, by);
    // It may open by itself while somebody writes; who presses a button is in no field.
    if (document.activeElement?.matches("input, textarea, [contenteditable]")) return;
    const field = panel.querySelector<HTMLTextAreaElement>("textarea:not([readonly])");
    (field ?? panel).focus({ preventScroll: true });
    // The caret goes behind the text already there, so that typing continues it.
    field?.setSelectionRange(field.value.length, field.value.length);
  }

  function sendImageTool() {
    const open = openTool();
    if (!open) return;
    const { tool, node, draft } = open;
    // Ctrl+Enter comes here without the button, so its condition is checked again.
    if (tool.panel.send?.isReady?.(node, draft) === false) return;
    // The node may have changed since the panel was opened.
    const refusal = canvas.toolRefusal(node, tool.id);
    if (refusal) canvas.toast(refusal, "alert");
    else start(tool, node);
  }

  function start(tool: ToolbarTool, node: CanvasNode) {
    const key = keyOf({ tool, node });
    if (busy.has(key)) return;
    const draft = tool.panel ? canvas.toolDraft(node, tool.id) : {};
    busy.add(key);
    // Shows the spinner and the disabled button before the work begins.
    renderImageToolPanel();
    // Starting inside a promise turns an error that `send` throws directly into a rejection, so it
    // too reaches the toast and frees the key.
    Promise.resolve()
      .then(() => (tool.send ? tool.send(node, draft) : canvas.runImageToolGeneration(node, tool.id)))
      .catch((error) => canvas.toast(error?.message || "处理失败", "alert"))
      .finally(() => {
        busy.delete(key);
        // Draws whichever tool is open by now, which need not be the one that has finished.
        renderImageToolPanel();
      });
  }

  /** The panel belongs to the selected picture, and yields to the generation card. */
  function sync() {
    const nodeId = state.imageTool?.nodeId;
    // All three must hold: a tool is recorded, its node is the selected medium, and the generation
    // card is not open for that node.
    const isShown =
      !!nodeId && canvas.selectedMedium()?.id === nodeId && state.generationOpenedFor !== nodeId;
    if (isShown) renderImageToolPanel();
    else closeImageToolPanel();
  }

  extend(canvas, {
    openImageTool,
    closeImageToolPanel,
    renderImageToolPanel,
    openTool,
    sendImageTool,
    // Drawn first, then announced, so that listeners to `changed` find the panel up to date.
    toolDraftChanged() {
      renderImageToolPanel();
      hooks.changed.run(state);
    },
  });
  // A function, because `frame` is replaced at each placing.
  extend(inner(canvas), { imageToolPanelFrame: () => frame });
  hooks.selected.add(sync);
  // Moving the view changes only where the panel stands, so nothing is drawn anew.
  hooks.viewMoved.add(place);
  hooks.projectShown.add(closeImageToolPanel);
  canvas.commands.add({
    name: "close-image-tool",
    keys: ["Escape"],
    // With no tool open, this command leaves Escape alone.
    when: () => !!state.imageTool,
    run: closeImageToolPanel,
  });
}
