/*
 * Adds the toolbar tool that brings a film to another shape, by cutting or by padding. The choices
 * live in one `RatioDraft`: `draft` fills it with defaults, the panel's controls change it in
 * place, and the body, the note and the ready check read it. Sizes come from `cropSizes` fed by
 * `cropOf`, which also builds what `send` gives the bridge, so the size announced and the crop
 * asked for start from the same values. The finished film lands as a new video node.
 */
import { cropSizes, type FilmCrop } from "../../../common/film-crop";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { options, ratioOption } from "../generation/card/sheet";
import { shortTitle } from "./jobs";
import { filmStage, showSameMoment } from "./stage";

/**
 * A `w` or `h` of 0 stands for a field that is empty or can't be read; `isRatio` refuses it.
 */
interface RatioDraft {
  w: number;
  h: number;
  mode: "crop" | "pad";
  anchor: string;
  shortSide: number | "source";
}

/**
 * Compared as text with `w:h`, not by value: 9 and 16 match the first entry, while 18 and 32 count
 * as custom.
 */
const PRESETS = ["9:16", "16:9", "1:1", "4:3", "3:4", "4:5", "21:9"];
const NAMES: Record<string, string> = { "9:16": "竖屏", "16:9": "横屏", "1:1": "方形", "21:9": "宽银幕" };
/** Hardly anything plays a longer side, and soon beyond it the encoder gives up. */
const LONGEST_SIDE = 8192;
/**
 * Must not equal a preset, or choosing custom would light up that preset instead.
 */
const CUSTOM = { w: 7, h: 3 };
/**
 * `look` searches these keys for the words left, right, top and bottom, so a new key has to be
 * built from them. `center` holds none of them and ends in the middle.
 */
const ANCHORS = {
  "top-left": "左上",
  top: "靠上",
  "top-right": "右上",
  left: "靠左",
  center: "居中",
  right: "靠右",
  "bottom-left": "左下",
  bottom: "靠下",
  "bottom-right": "右下",
};
const MODES = [
  { value: "crop", label: "裁剪填满（切掉多出来的画面）" },
  { value: "pad", label: "补边留黑（完整保留原画面）" },
];
/**
 * The values are text because they sit in buttons; `draft` turns the numeric ones into numbers and
 * keeps `source` as it is.
 */
const SIDES = [
  { value: "1080", label: "1080（推荐）" },
  { value: "720", label: "720（省空间）" },
  { value: "480", label: "480（预览用）" },
  { value: "source", label: "跟随源片短边" },
];

/**
 * 0 and NaN both fail, 100 still passes, and fractions such as 2.35 are let through.
 */
const isSide = (value: number) => value > 0 && value <= 100;
const isRatio = ({ w, h }: Pick<RatioDraft, "w" | "h">) => isSide(w) && isSide(h);

/**
 * The trim is for ratios without a name: `4:5 ` becomes `4:5`, whereas 1:1 reads `1:1 方形`.
 */
export const filmRatioOption = (ratio: string) => ({
  ...ratioOption(ratio),
  label: `${ratio} ${NAMES[ratio] ?? ""}`.trim(),
});

/** The choice that a ratio stands for, whether it was picked or typed. */
export const ratioPresetOf = ({ w, h }: Pick<RatioDraft, "w" | "h">) =>
  PRESETS.find((preset) => preset === `${w}:${h}`) ?? "custom";

/** Films are brought to another shape. */
export function installRatioTool(canvas: Canvas) {
  // A `shortSide` of 0 is how a crop says that the film's own short side is kept.
  const cropOf = ({ w, h, mode, anchor, shortSide }: RatioDraft): FilmCrop => ({
    ratioW: w,
    ratioH: h,
    mode,
    anchor,
    shortSide: shortSide === "source" ? 0 : shortSide,
  });

  // A film whose size is still undefined is reckoned as 1080 × 1080, so the limit can be tested
  // before the real size is known.
  function isTooLarge(
    { mediaWidth: width = 1080, mediaHeight: height = 1080 }: CanvasNode,
    draft: RatioDraft,
  ) {
    const { size } = cropSizes({ width, height }, cropOf(draft));
    return Math.max(size.width, size.height) > LONGEST_SIDE;
  }

  function ratioOutputSize(node: CanvasNode, draft: RatioDraft): string {
    if (!isRatio(draft)) return "宽比和高比填 1–100 之间的整数，比如 9 : 16";
    if (isTooLarge(node, draft)) return `输出太大：长边最多 ${LONGEST_SIDE}，请调小比例或短边`;
    const { mediaWidth: width, mediaHeight: height } = node;
    if (!width || !height) return "";
    const { size } = cropSizes({ width, height }, cropOf(draft));
    return `输出 ${size.width} × ${size.height}`;
  }

  /** What stays in the frame is what the anchor says. */
  function look({ mode, anchor }: RatioDraft) {
    // `top-left` gives `0% 0%`, `right` gives `100% 50%`. CSS reads the horizontal value first.
    const side = (low: string, high: string) =>
      anchor.includes(low) ? "0%" : anchor.includes(high) ? "100%" : "50%";
    const fit = mode === "pad" ? "contain" : "cover";
    return `object-fit:${fit};object-position:${side("left", "right")} ${side("top", "bottom")}`;
  }

  canvas.toolbarTools.add({
    id: "ratio",
    label: "裁剪",
    desc: "换一个画面比例",
    icon: "crop",
    on: "film",
    place: "bar",
    order: 20,
    // The defaults 9 and 16 serve missing values; a 0 already in the draft stays 0, so a field the
    // user has emptied is not refilled. An unknown anchor becomes `center`, and a short side that
    // is no number or 0 becomes 1080.
    draft({ w = 9, h = 16, mode, anchor = "", shortSide }: Partial<RatioDraft>): RatioDraft {
      return {
        w: Number(w) || 0,
        h: Number(h) || 0,
        mode: mode === "pad" ? "pad" : "crop",
        anchor: anchor in ANCHORS ? anchor : "center",
        shortSide: shortSide === "source" ? shortSide : Number(shortSide) || 1080,
      };
    },
    panel: {
      title: "按比例裁剪",
      opened: (node) => showSameMoment(canvas, node),
      body(node, draft: RatioDraft) {
        const { w, h, mode, anchor, shortSide } = draft;
        // A square stage stands in while a side is out of range, which also avoids dividing by 0.
        const shape = isRatio(draft) ? w / h : 1;
        // A side of 0 is shown as an empty field, not as a zero the user has to delete.
        const field = (name: "w" | "h", label: string) =>
          html`<input class="input" type="number" min="1" max="100" step="any" value="${draft[name] || ""}" data-ratio-side="${name}" aria-label="${label}" />`;
        const places = Object.entries(ANCHORS).map(
          ([id, label]) =>
            html`<button type="button" data-ratio-anchor="${id}" aria-label="${label}" title="${label}" aria-pressed="${id === anchor}"></button>`,
        );
        const ratios = [...PRESETS.map(filmRatioOption), { value: "custom", label: "自定义" }];
        return html`<div class="film-tool">${filmStage(canvas, node, { shape, style: look(draft) })}<div>${options("画面比例", "data-ratio-preset", ratioPresetOf(draft), ratios)}<div class="tool-line"><span>宽 : 高</span><span class="ratio-sides">${field("w", "宽比")}:${field("h", "高比")}</span></div><div class="tool-line"><span>处理方式</span>${options("处理方式", "data-ratio-mode", mode, MODES)}</div><div class="tool-line"><span>取景位置</span><span class="ratio-anchors" role="group" aria-label="取景位置">${places}</span></div><div class="tool-line"><span>输出短边</span>${options("输出短边", "data-ratio-short", String(shortSide), SIDES)}</div></div></div>`;
      },
      note: ratioOutputSize,
      send: {
        label: "开始裁剪",
        // The same two tests give `ratioOutputSize` its messages, so a disabled button comes with
        // its reason in the note.
        isReady: (node, draft: RatioDraft) => isRatio(draft) && !isTooLarge(node, draft),
      },
      controls: [
        {
          on: "click",
          control: "[data-ratio-preset]",
          // `custom` splits into no usable numbers, so `w` and `h` are read for presets alone.
          // Choosing custom at 16:9 moves to 7:3, because the draft would otherwise still match
          // its preset; at 5:2 nothing changes.
          run({ draft, value }) {
            const [w, h] = value.split(":").map(Number);
            if (value !== "custom") Object.assign(draft, { w, h });
            // A ratio of the user's own is not written over.
            else if (ratioPresetOf(draft) !== "custom") Object.assign(draft, CUSTOM);
          },
        },
        {
          on: "input",
          control: "[data-ratio-side]",
          // Clearing the field gives 0. Typing 16 and 9 makes `ratioPresetOf` mark the 16:9
          // button, as if it had been picked.
          run({ draft, value, element }) {
            draft[element.dataset.ratioSide as "w" | "h"] = Number(value) || 0;
          },
        },
        { on: "click", control: "[data-ratio-mode]", run: ({ draft, value }) => (draft.mode = value) },
        { on: "click", control: "[data-ratio-anchor]", run: ({ draft, value }) => (draft.anchor = value) },
        { on: "click", control: "[data-ratio-short]", run: ({ draft, value }) => (draft.shortSide = value) },
      ],
    },
    // The crop is built once, ahead of the job, so the title names the ratio that was sent even if
    // the draft changes in between.
    send(node, draft: RatioDraft) {
      const crop = cropOf(draft);
      return canvas.runVideoToolJob(node, {
        label: "比例裁剪",
        work: (bridge, film) => bridge.crop({ ...film, ...crop }),
        land(source, made) {
          const { durationSec } = made;
          const title = `${shortTitle(source)} · ${crop.ratioW}x${crop.ratioH}`;
          const film = canvas.addMadeFromVideo("video", source, made, { title, durationSec });
          return { nodes: [film], done: "比例裁剪完成，结果在右侧" };
        },
      });
    },
  });
}
