import { isRunning } from "../../../common/records/node-status";
import { escapeHtml, icon } from "../../markup";
import { onLetGo } from "../../presses";
import { type Canvas, extend } from "./canvas";
import { RESIZE_DIRECTIONS } from "./constants";
import { holdFilm } from "./late-films";
import { type ElementPlan, holdsEditor, noteScroll, paintBox, paintElement } from "./node-element";
import type { CanvasNode, NodeStatus } from "./types";

declare module "./canvas" {
  interface Canvas {
    /** The one redraw that everybody calls after changing the document. */
    renderAll(): void;
    renderNodes(): void;
    /** Redraws one node where it stands, for news that touch nothing else. */
    renderNode(node: CanvasNode): void;
    /** Shows the selection on the drawn nodes. */
    renderSelection(): void;
    /** Makes a node the selection, or adds it; an additive press on a selected node takes it out. */
    selectNode(id: string, additive?: boolean): void;
    /** The element of the node under the pointer, also where a drawing stands for the nodes. */
    nodeElementAt(event: Pick<MouseEvent, "target" | "clientX" | "clientY">): HTMLElement | null;
    /** The drawn element of a node. */
    nodeElement(id: string): HTMLElement | null;
    /** Writes a node's box to its element without redrawing it. */
    paintNodeGeometry(node: CanvasNode): void;
    effectiveStatus(node: CanvasNode): NodeStatus;
  }
}

/** So many new nodes are a project that opens. */
const MANY = 100;

/** Work under way: however long its name, the percentage stays in sight. */
export const workContent = (label: string, percent: number) =>
  `${icon("loader", "spinner")}<span>${escapeHtml(label)}</span>${percent > 0 ? `<span> ${percent}%</span>` : ""}<i style="width:${percent}%"></i>`;

export function installDrawing(canvas: Canvas) {
  const { state, page, hooks, kinds } = canvas;
  const elements = new Map<string, HTMLElement>();

  const effectiveStatus = (node: CanvasNode): NodeStatus => node.status ?? (node.src ? "ready" : "empty");

  function resizeHandlesMarkup(node: CanvasNode) {
    if (!kinds.get(node.type).resizable) return "";
    const handles = RESIZE_DIRECTIONS.map(
      (direction) => `<i data-resize-dir="${direction}" data-resize-id="${escapeHtml(node.id)}"></i>`,
    ).join("");
    const size = `${Math.round(node.width)} × ${Math.round(node.height)}`;
    return `<div class="node-resize">${handles}<output data-resize-badge>${size}</output></div>`;
  }

  /** Planner placeholders wait for generated output and offer no upload. */
  const uploadable = (node: CanvasNode) =>
    (node.type === "image" || node.type === "video") &&
    effectiveStatus(node) === "empty" &&
    !(node.replicate || node.split || node.plevikShot || node.plevikMaster || node.longformMaster);

  function headingMarkup(node: CanvasNode) {
    const id = escapeHtml(node.id);
    const label = node.type === "video" ? "上传视频" : "上传图片";
    const upload = uploadable(node)
      ? `<button type="button" data-upload-node="${id}" aria-label="${label}" title="${label}">${icon("upload")}</button>`
      : "";
    const media = node.type === "image" || node.type === "video" || node.type === "audio";
    const download =
      media && node.src && effectiveStatus(node) === "ready"
        ? `<button type="button" data-node-download="${id}" aria-label="下载到本地" title="下载到本地">${icon("download")}</button>`
        : "";
    const name = escapeHtml(node.title);
    return `<header class="node-heading">${icon(kinds.get(node.type).icon)}<span title="${name}">${name}</span>${upload}${download}</header>`;
  }

  function errorMarkup(node: CanvasNode) {
    const actions =
      hooks.errorActions.ask(node) ??
      `<button type="button" class="button small" data-retry-node="${escapeHtml(node.id)}">重试</button>`;
    const reason = escapeHtml(node.error || "模型返回了错误，可点重试再试一次。");
    return `<div class="node-body node-error" role="alert">${icon("help")}<strong>生成失败</strong><p title="${reason}">${reason}</p><div>${actions}</div></div>`;
  }

  function bodyMarkup(node: CanvasNode) {
    if (isRunning(node)) return canvas.generationWash(node).ground;
    const kind = kinds.get(node.type);
    if (node.status === "error" && !kind.ownFailures) return errorMarkup(node);
    return (hooks.body.ask(node) ?? kind.body(node)).text;
  }

  /** A part of its own: the film below it goes on playing while this is drawn anew. */
  function workMarkup(node: CanvasNode): string {
    const work = hooks.work.ask(node);
    if (!work) return "";
    const percent = Math.round((work.share ?? 0) * 100);
    return `<div class="node-work" role="status">${workContent(work.label, percent)}</div>`;
  }

  function wholePlan(node: CanvasNode): ElementPlan {
    const kind = kinds.get(node.type);
    const look = kind.look?.(node) ?? {};
    // A film moves by itself.
    const isLive = node.type === "image" && Boolean(node.live);
    const classes = [
      "canvas-node",
      state.selected.has(node.id) && "is-selected",
      node.isNew && "is-new",
      isLive && "is-live",
      look.className,
    ];
    const handle = kind.unconnectable
      ? ""
      : `<button type="button" class="node-handle" data-handle-id="${escapeHtml(node.id)}" aria-label="${kind.handleLabel ?? "添加或连接节点"}"><span>${icon("plus")}</span></button>`;
    return {
      className: classes.filter(Boolean).join(" "),
      attributes: {
        "data-node-id": node.id,
        "data-node-type": node.type,
        "data-node-status": effectiveStatus(node),
        "data-node-live": isLive ? "true" : undefined,
        "data-split-frame": node.splitFrame || node.splitRepaint ? "true" : undefined,
        "data-split-dialogue": node.splitDialogue ? "true" : undefined,
        "data-plevik-dialogue": node.plevikDialogue ? "true" : undefined,
        "data-plevik-director": node.plevikDirector ? "true" : undefined,
        "data-plevik-frame": node.plevikSourceFrame || node.plevikKeyframe ? "true" : undefined,
        "data-plevik-shot": node.plevikShot ? "true" : undefined,
        ...look.attributes,
      },
      box: { x: node.x, y: node.y, width: node.width, height: node.height },
      style: look.style,
      parts: kind.parts
        ? kind.parts(node)
        : [
            kind.headless ? "" : headingMarkup(node),
            bodyMarkup(node),
            handle,
            resizeHandlesMarkup(node),
            isRunning(node) ? canvas.generationWash(node).words : workMarkup(node),
          ],
    };
  }

  /** A card that fails must not keep the others from being drawn: the project would neither open nor be saved. */
  function planOf(node: CanvasNode): ElementPlan {
    try {
      return wholePlan(node);
    } catch (error) {
      console.error(error);
      return {
        className: state.selected.has(node.id) ? "canvas-node is-selected" : "canvas-node",
        attributes: { "data-node-id": node.id, "data-node-type": node.type },
        box: node,
        parts: [`<div class="node-body node-placeholder">${icon("help")}<p>这张卡片暂时显示不出来</p></div>`],
      };
    }
  }

  function renderNodes() {
    if (page.backgroundToolContext) return;
    const host = canvas.element("canvasNodes");
    const hadFocus = host.contains(document.activeElement);
    const visible = canvas.visibleNodes();
    const order = [...visible.filter(canvas.isGroup), ...visible.filter((node) => !canvas.isGroup(node))];
    const ids = new Set(order.map((node) => node.id));
    for (const [id, element] of elements) {
      if (ids.has(id) && element.isConnected) continue;
      element.remove();
      elements.delete(id);
    }
    const isOpening = order.length - elements.size > MANY;
    let previous: Element | null = null;
    for (const node of order) {
      canvas.syncMediaNodeDimensions(node);
      const known = elements.get(node.id);
      const element = known ?? document.createElement("div");
      elements.set(node.id, element);
      paintElement(element, planOf(node));
      if (isOpening && !known) holdFilm(element);
      const follower: Element | null = previous ? previous.nextElementSibling : host.firstElementChild;
      // Moving an element that is being typed in would end the edit.
      if (follower !== element && !(element.isConnected && holdsEditor(element)))
        host.insertBefore(element, follower);
      previous = element;
    }
    canvas.element("canvasEmptyGuide").hidden = state.nodes.length > 0;
    // The button that was pressed may have been replaced; the keyboard stays on the canvas.
    if (hadFocus && document.activeElement === document.body)
      canvas.element("canvasViewport").focus({ preventScroll: true });
    shownSelection = new Set(state.selected);
    hooks.nodesDrawn.run();
    hooks.selected.run();
  }

  let shownSelection = new Set<string>();
  function renderSelection() {
    if (page.backgroundToolContext) return;
    for (const id of new Set([...shownSelection, ...state.selected])) {
      const node = canvas.nodeById(id);
      const element = elements.get(id);
      if (node && element) paintElement(element, planOf(node));
    }
    shownSelection = new Set(state.selected);
    hooks.selected.run();
  }

  function selectNode(id: string, additive = false) {
    state.selected = new Set(additive ? state.selected : []);
    if (!state.selected.delete(id)) state.selected.add(id);
    renderSelection();
  }

  function renderAll() {
    if (page.backgroundToolContext) return;
    hooks.beforeDraw.run();
    renderNodes();
    canvas.renderEdges();
    hooks.drawn.run();
    canvas.applyTransform();
  }

  extend(canvas, {
    renderAll,
    renderNodes,
    renderNode(node) {
      const element = elements.get(node.id);
      if (!element || page.backgroundToolContext) return;
      paintElement(element, planOf(node));
      hooks.nodeDrawn.run();
    },
    renderSelection,
    selectNode,
    nodeElementAt(event) {
      const under = (event.target as Element | null)?.closest<HTMLElement>("[data-node-id]");
      if (under || !canvas.element("canvasViewport").classList.contains("is-far")) return under ?? null;
      return elements.get(canvas.hitNode(canvas.toWorld(event.clientX, event.clientY))?.id ?? "") ?? null;
    },
    nodeElement: (id) => elements.get(id) ?? null,
    paintNodeGeometry(node) {
      const element = elements.get(node.id);
      if (element) paintBox(element, node);
    },
    effectiveStatus,
  });

  // What could not be redrawn under the caret or a finger is redrawn when the edit or the press ends.
  const renderSoon = () => requestAnimationFrame(renderNodes);
  const nodes = canvas.element("canvasNodes");
  nodes.addEventListener("focusout", renderSoon);
  nodes.addEventListener("scroll", noteScroll, { capture: true, passive: true });
  onLetGo((control) => nodes.contains(control) && renderSoon());
}
