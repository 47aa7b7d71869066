/*
 * Fills one popover element with the shortcuts, the stickers or the canvas settings, and acts on
 * what is clicked there. The contents are built anew at each opening from the state and from the
 * viewport's data attributes, so the pressed choices are current. A chosen pattern goes into the
 * state and is reported as a change, while a colour is kept on the viewport element. The popover
 * closes on a press outside, through the closePanels hook, or after a sticker or the model centre
 * was chosen.
 */
import { type IconName, icon } from "../../markup";
import { type Canvas, extend } from "../core/canvas";
import type { Background } from "../core/types";
import { inner } from "./inner";

declare module "../core/canvas" {
  interface Canvas {
    showHelp(): void;
  }
}

const KEYS: [string, string][] = [
  ["V", "移动 / 选择"],
  ["H", "小手工具"],
  ["Space", "临时平移"],
  ["滚轮", "平移画布"],
  ["Ctrl 滚轮", "缩放画布"],
  ["Shift 1", "适应视图"],
  ["N", "添加节点"],
  ["Ctrl Z", "撤销"],
  ["Enter", "写提示词"],
  ["T", "图片工具"],
  ["Delete", "删除节点"],
  ["Ctrl G", "编组"],
];
const STICKERS: [IconName, string][] = [
  ["tag", "创意标签"],
  ["sparkles", "灵感标记"],
  ["heart", "喜欢这版"],
];
const PATTERNS: [Background, string][] = [
  ["plain", "空白"],
  ["dots", "点阵"],
  ["grid", "网格"],
];
const DARK = "#17171a";
const COLORS: [string, string][] = [
  ["", "默认"],
  ["#f2f2f5", "浅灰"],
  ["#eef1f6", "冷色"],
  [DARK, "深色"],
];

export function installPopover(canvas: Canvas) {
  const { state } = canvas;
  const popover = canvas.element("canvasPopover");
  const viewport = canvas.element("canvasViewport");

  const heading = (title: string) =>
    `<header class="popover-heading"><h3 id="canvasPopoverTitle">${title}</h3><button type="button" class="icon-button small" data-close-panel="canvasPopover" aria-label="关闭" title="关闭">${icon("x")}</button></header>`;

  // The label also goes into attributes and has to be plain text; content may be markup, such as
  // an icon or a swatch.
  const choice = (attribute: string, value: string, label: string, pressed: boolean, content = label) =>
    `<button type="button" class="choice" ${attribute}="${value}" aria-pressed="${pressed}" aria-label="${label}" title="${label}">${content}</button>`;

  const contents = {
    help: () =>
      `${heading("画布快捷键")}<div class="keys">${KEYS.map(([key, label]) => `<span><kbd>${key}</kbd> ${label}</span>`).join("")}</div><p>空白处拖动框选；Shift 点击可多选。双击画布也能添加节点。</p><p>表格节点可拖四边或四角改尺寸，双击单元格直接改内容。</p>`,
    stickers: () =>
      `${heading("Stickers")}<p>添加一个本地视觉标记</p><div class="choices">${STICKERS.map(([kind, label]) => choice("data-sticker", kind, label, false, icon(kind))).join("")}</div>`,
    settings: () => {
      // setColor leaves the chosen colour here, so the settings can mark it when they are opened
      // again.
      const color = viewport.dataset.settingsColor ?? "";
      return `${heading("画布设置")}<h4>背景样式</h4><div class="choices">${PATTERNS.map(([pattern, label]) => choice("data-background-choice", pattern, label, pattern === state.background)).join("")}</div><h4>背景颜色</h4><div class="choices">${COLORS.map(([value, label]) => choice("data-canvas-color", value, label, value === color, `<i class="swatch" style="background:${value || "var(--canvas)"}"></i>${label}`)).join("")}</div><button type="button" class="menu-item" data-open-models>${icon("coins")}<span>模型与额度<small>查看可用模型和剩余额度</small></span></button>`;
    },
  };

  // closeMenus has to come first: it runs closePanels, whose handler below hides this very
  // popover.
  function showPopover(kind: keyof typeof contents) {
    canvas.closeMenus();
    popover.innerHTML = contents[kind]();
    popover.dataset.kind = kind;
    popover.setAttribute("aria-labelledby", "canvasPopoverTitle");
    popover.hidden = false;
    // The first button is the one in the heading that closes the popover.
    popover.querySelector<HTMLElement>("button")?.focus({ preventScroll: true });
  }

  function setBackground(pattern: Background) {
    state.background = pattern;
    viewport.dataset.background = pattern === "plain" ? "" : pattern;
    canvas.hooks.changed.run(state);
  }

  // An empty colour takes the inline styles and the ground mark away again. Otherwise the ground
  // is dark for DARK alone and light for every other colour.
  function setColor(color: string) {
    viewport.dataset.settingsColor = color;
    viewport.style.backgroundColor = color;
    viewport.style.setProperty("--canvas", color || null);
    if (color) viewport.dataset.ground = color === DARK ? "dark" : "light";
    else delete viewport.dataset.ground;
  }

  // Listening on the popover itself outlasts the replacing of its contents. The nearest button
  // counts, since the click may land on an icon or swatch inside it.
  popover.addEventListener("click", (event) => {
    const control = (event.target as Element).closest<HTMLElement>("button");
    if (!control) return;
    const { sticker, backgroundChoice, canvasColor } = control.dataset;
    if (sticker) {
      inner(canvas).addSpecialNode(sticker);
      popover.hidden = true;
    } else if (backgroundChoice) setBackground(backgroundChoice as Background);
    else if (canvasColor !== undefined) setColor(canvasColor);
    else if (control.hasAttribute("data-open-models")) {
      popover.hidden = true;
      canvas.ui.openModelCenter();
      return;
    } else return;
    // The contents are not rebuilt after a choice, so the mark is moved by hand among the buttons
    // of the same row, and the focus stays where it is.
    for (const other of control.parentElement?.children ?? [])
      other.setAttribute("aria-pressed", String(other === control));
  });
  document.addEventListener("pointerdown", (event) => {
    const target = event.target as Element;
    // A press on a button that opens one of these contents is left to that button. Own keys alone
    // count, so an action named like an inherited method would not pass for one.
    const opener = target.closest<HTMLElement>("[data-canvas-action]")?.dataset.canvasAction ?? "";
    if (popover.hidden || popover.contains(target) || Object.hasOwn(contents, opener)) return;
    popover.hidden = true;
  });

  canvas.hooks.closePanels.add(() => {
    // Asked before hiding, because a hidden element can lose the focus. The viewport takes it over
    // only from the popover, never from a field elsewhere.
    const hadFocus = popover.contains(document.activeElement);
    popover.hidden = true;
    if (hadFocus) viewport.focus({ preventScroll: true });
  });
  // Shows the loaded pattern without going through setBackground, which would report the loading
  // as a change.
  canvas.hooks.settingsLoaded.add(
    () => void (viewport.dataset.background = state.background === "plain" ? "" : state.background),
  );
  extend(canvas, { showHelp: () => showPopover("help") });
  extend(inner(canvas), {
    showPopover,
    addSpecialNode(kind) {
      canvas.page.pendingPosition = null;
      // The kind is any string, so one that is not in the list still gets a title.
      const title = STICKERS.find(([own]) => own === kind)?.[1] ?? "标签";
      canvas.revealNode(canvas.addNode("label", { sticker: kind, title, clear: true }));
    },
  });
}
