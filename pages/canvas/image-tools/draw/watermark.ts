/*
 * Offers a panel in which a line of text is laid over a picture, and hands the finished choice to
 * the canvas as a local edit. The draft is the one shared state: `draft` makes a complete one from
 * whatever was stored, the controls write into it, and `body` draws the preview from it. On
 * sending, the draft's fields go to `deriveLocalEdit` under the action `watermark`.
 */
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { options } from "../../generation/card/sheet";
import { rangeControl, rangeRow } from "../../toolbar/panel/range-row";
import { stageMarkup } from "./stage";

interface WatermarkDraft {
  text: string;
  /** In percent of the picture's width. */
  size: number;
  opacity: number;
  position: string;
}

const POSITIONS = [
  { value: "tl", label: "左上" },
  { value: "tc", label: "上中" },
  { value: "tr", label: "右上" },
  { value: "center", label: "居中" },
  { value: "bl", label: "左下" },
  { value: "bc", label: "下中" },
  { value: "br", label: "右下" },
];
const SLIDERS = [
  { field: "size", label: "字号", min: 2, max: 14, unit: "%" },
  { field: "opacity", label: "不透明度", min: 10, max: 100, unit: "%" },
] as const;

/**
 * Missing, unreadable and zero values become the usual one before the limits apply: a size of 0
 * gives 4, not 2, while 20 gives 14.
 */
const within = (value: unknown, min: number, max: number, usual: number) =>
  Math.min(max, Math.max(min, Number(value) || usual));

/** Writes a line of text over a copy of a picture. */
export function installWatermarkTool(canvas: Canvas) {
  canvas.toolbarTools.add({
    id: "watermark",
    label: "水印",
    desc: "在图上加一行文字水印",
    icon: "droplet",
    place: "more",
    order: 80,
    isNew: true,
    panorama: true,
    draft: ({ text, size, opacity, position }: Partial<WatermarkDraft>): WatermarkDraft => ({
      text: text ?? "KELVO DESIGN",
      size: within(size, 2, 14, 4),
      opacity: within(opacity, 10, 100, 60),
      position: POSITIONS.find(({ value }) => value === position)?.value ?? "br",
    }),
    panel: {
      body(node, draft: WatermarkDraft) {
        const { text, size, opacity, position } = draft;
        // The draft holds percent but CSS takes a fraction, so 60 becomes 0.6.
        const mark = html`<span class="watermark" data-position="${position}" style="--size:${size};opacity:${opacity / 100}">${text}</span>`;
        return html`${stageMarkup(canvas, node, "预览", mark)}<input class="input" data-watermark-text value="${text}" maxlength="40" aria-label="文字内容" placeholder="文字内容" /><div class="ranges">${SLIDERS.map((range) => rangeRow(range, draft[range.field]))}</div>${options("位置", "data-watermark-position", position, POSITIONS)}`;
      },
      send: { label: "应用水印", isReady: (_, { text }: WatermarkDraft) => !!text.trim() },
      controls: [
        {
          on: "input",
          control: "[data-watermark-text]",
          run: ({ draft, value }) => void (draft.text = value),
        },
        {
          on: "click",
          control: "[data-watermark-position]",
          run: ({ draft, value }) => void (draft.position = value),
        },
        rangeControl,
      ],
    },
    send: (node, draft: WatermarkDraft) => canvas.deriveLocalEdit(node, { ...draft, action: "watermark" }),
  });
}
