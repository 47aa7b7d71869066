/*
 * Adds three tools for films: other colours, a line of text, and double size. The first two
 * preview their draft in the panel with an SVG filter or styled text, while the film itself is
 * made by the bridge. All three go through `redrawn`, which runs the job and lands the result as a
 * new film. Drafts hold percentages and film pixels; `send` turns the percentages into fractions
 * for the request.
 */
import { cutTo } from "../../../common/values";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { options } from "../generation/card/sheet";
import { rangeControl, rangeRow } from "../toolbar/panel/range-row";
import { shortTitle, type VideoToolJob } from "./jobs";
import { filmStage, showSameMoment } from "./stage";

/**
 * Percentages, where 0 changes nothing. The tool's `draft` keeps them from −50 to 50, saturation
 * up to 100.
 */
interface ColorDraft {
  brightness: number;
  contrast: number;
  saturation: number;
}
/**
 * `size` is in pixels of the film, `opacity` in percent, and `position` a key of `POSITIONS`.
 */
interface WatermarkDraft {
  text: string;
  position: string;
  size: number;
  opacity: number;
}
type Made = { mediaUrl: string; width: number; height: number; durationSec: number };

/**
 * A reset copies these values into the draft, so this record itself stays unchanged.
 */
const PLAIN: ColorDraft = { brightness: 0, contrast: 0, saturation: 0 };
/**
 * The keys are stored in drafts, sent with the request and used in class names, so renaming one
 * affects all three.
 */
const POSITIONS = {
  "top-left": "左上",
  "top-right": "右上",
  center: "居中",
  "bottom-left": "左下",
  "bottom-right": "右下",
};
/** From the edges, in pixels of the film. */
const MARGIN = 24;

/**
 * Only a missing value takes `usual`; what is not a number counts as 0 and is then clamped. With
 * 10, 80 and 26, `undefined` gives 26, 200 gives 80 and "abc" gives 10.
 */
const within = (value: unknown, low: number, high: number, usual: number) =>
  Math.min(high, Math.max(low, Number(value ?? usual) || 0));

/** The encoder adds brightness to a film's own levels, which reach from 16 to 235. */
const LIGHT = 255 / 219;

/** What the film's colours become, as the matrix of a filter: the encoder changes brightness apart from colour. */
export function colorMatrix({ brightness, contrast, saturation }: ColorDraft): string {
  // Brightness 10, contrast 20 and saturation 0 give a light of 0.116, a slope of 1.2 and a
  // strength of 1. The offset is then −0.1 + 0.116 = 0.016, and the first row reads 1.060 0.117
  // 0.023 0.000 0.016.
  const [light, slope, strength] = [(LIGHT * brightness) / 100, 1 + contrast / 100, 1 + saturation / 100];
  const luma = [0.299, 0.587, 0.114];
  // The first term keeps middle grey in place when contrast changes: 0.5 × slope + (1 − slope) / 2
  // is 0.5 for any slope.
  const offset = (1 - slope) / 2 + light;
  // The luma shares add up to 1, so the colour entries of a row add up to `slope`. Greys therefore
  // follow contrast alone, and saturation acts only on a colour's distance from its luma.
  const rows = luma.map((_, row) => [
    ...luma.map((share, column) => (slope - strength) * share + (row === column ? strength : 0)),
    ...[0, offset],
  ]);
  // The last row passes alpha through unchanged.
  return [...rows, [0, 0, 0, 1, 0]].map((row) => row.map((value) => value.toFixed(3)).join(" ")).join(" ");
}

/** Films in other colours, with words on them, larger. */
export function installLookTools(canvas: Canvas) {
  // Answers a function of the node, so a tool without settings can use it as its `send`, while the
  // others build the request from their draft and call it at once.
  const redrawn = (label: string, suffix: string, work: VideoToolJob<Made>["work"]) => (node: CanvasNode) =>
    canvas.runVideoToolJob<Made>(node, {
      label,
      work,
      land(source, made) {
        const { durationSec } = made;
        const title = `${shortTitle(source)} · ${suffix}`;
        const film = canvas.addMadeFromVideo("video", source, made, { title, durationSec });
        return { nodes: [film], done: `${label}完成，结果在右侧` };
      },
    });

  canvas.toolbarTools.add({
    id: "color",
    label: "调色",
    desc: "亮度、对比度、饱和度",
    icon: "palette",
    on: "film",
    place: "bar",
    order: 30,
    draft: ({ brightness, contrast, saturation }: Partial<ColorDraft>): ColorDraft => ({
      brightness: within(brightness, -50, 50, 0),
      contrast: within(contrast, -50, 50, 0),
      saturation: within(saturation, -50, 100, 0),
    }),
    panel: {
      opened: (node) => showSameMoment(canvas, node),
      body(node, draft: ColorDraft) {
        // The sliders repeat the limits in `draft`. Change both together, or values beyond the
        // clamp will jump back.
        const row = (field: keyof ColorDraft, label: string, max = 50) =>
          rangeRow({ label, field, min: -50, max, unit: "%" }, draft[field]);
        // SVG filters calculate in linear RGB unless told otherwise, which would give other
        // colours for the same matrix.
        const filter = html`<svg width="0" height="0" aria-hidden="true"><filter id="filmColor" color-interpolation-filters="sRGB"><feColorMatrix values="${colorMatrix(draft)}" /></filter></svg>`;
        const stage = filmStage(canvas, node, { style: "filter:url(#filmColor)", over: filter });
        return html`<div class="film-tool">${stage}<div>${row("brightness", "亮度")}${row("contrast", "对比度")}${row("saturation", "饱和度", 100)}<button type="button" class="button quiet small" data-color-reset>重置</button></div></div>`;
      },
      send: { label: "开始调色" },
      controls: [
        { on: "click", control: "[data-color-reset]", run: ({ draft }) => Object.assign(draft, PLAIN) },
        rangeControl,
      ],
    },
    send(node, { brightness, contrast, saturation }: ColorDraft) {
      const share = { brightness: brightness / 100, contrast: contrast / 100, saturation: saturation / 100 };
      return redrawn("调色", "调色", (bridge, film) => bridge.color({ ...film, ...share }))(node);
    },
  });

  canvas.toolbarTools.add({
    id: "film-watermark",
    draftName: "watermark",
    label: "水印",
    desc: "在画面上加一行字",
    icon: "text",
    on: "film",
    place: "more",
    order: 20,
    // Runs on whatever was stored, so each field may be missing or wrong. An unknown position
    // becomes the bottom right, and the text has the same limit of 40 as the input.
    draft: ({ text, position = "", size, opacity }: Partial<WatermarkDraft>): WatermarkDraft => ({
      text: cutTo(String(text ?? ""), 40),
      position: position in POSITIONS ? position : "bottom-right",
      size: within(size, 10, 80, 26),
      opacity: within(opacity, 10, 100, 85),
    }),
    panel: {
      opened: (node) => showSameMoment(canvas, node),
      body(node, draft: WatermarkDraft) {
        const { text, position, size, opacity } = draft;
        // A `cqw` is a hundredth of the container's width, so the text keeps its proportion to the
        // film at any panel size: 26 pixels on a film 1280 wide are 2.031cqw. An unknown width
        // counts as 1280.
        const share = (pixels: number) => `${((pixels / (node.mediaWidth || 1280)) * 100).toFixed(3)}cqw`;
        const look = `font-size:${share(size)};padding:${share(MARGIN)};opacity:${opacity / 100}`;
        const over = html`<p class="film-mark is-${position}" style="${look}">${text}</p>`;
        const places = Object.entries(POSITIONS).map(([value, label]) => ({ value, label }));
        return html`<div class="film-tool is-tall">${filmStage(canvas, node, { over })}<div><input class="input" data-mark-text maxlength="40" value="${text}" placeholder="输入要盖在画面上的文字" aria-label="水印文字" />${options("位置", "data-mark-place", position, places)}${rangeRow({ label: "字号", field: "size", min: 10, max: 80, unit: "px" }, size)}${rangeRow({ label: "不透明度", field: "opacity", min: 10, max: 100, unit: "%" }, opacity)}</div></div>`;
      },
      send: { label: "开始加水印", isReady: (_, { text }: WatermarkDraft) => !!text.trim() },
      controls: [
        { on: "input", control: "[data-mark-text]", run: ({ draft, value }) => (draft.text = value) },
        { on: "click", control: "[data-mark-place]", run: ({ draft, value }) => (draft.position = value) },
        rangeControl,
      ],
    },
    // Only the opacity changes its unit, 85 becoming 0.85; text, position and size go out as they
    // are.
    send(node, { opacity, ...mark }: WatermarkDraft) {
      const request = { ...mark, opacity: opacity / 100 };
      return redrawn("水印", "水印", (bridge, film) => bridge.watermark({ ...film, ...request }))(node);
    },
  });

  canvas.toolbarTools.add({
    id: "upscale",
    label: "放大 2 倍",
    desc: "宽高各放大一倍",
    icon: "enlarge",
    on: "film",
    place: "more",
    order: 10,
    send: redrawn("放大 2 倍", "2x", (bridge, film) => bridge.upscale({ ...film, factor: 2 })),
  });
}
