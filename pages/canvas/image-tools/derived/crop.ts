/*
 * Lets the user choose a part of a picture and has it cut out as a local edit, without a model.
 * The area is kept in fractions of the picture, so it holds at any display size. Dragging and
 * arrow keys both go through `pull`, which records the area as the user's own; choosing an aspect
 * instead fits a new area into that recorded one. Pixels come in only for the size in the note.
 */
import { at, clamp } from "../../../../common/values";
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { options, ratioOption } from "../../generation/card/sheet";
import { arrowOf } from "../../toolbar/panel/arrows";
import { shapeOf } from "../../toolbar/place";

/** In fractions of the picture. */
export interface CropArea {
  x: number;
  y: number;
  w: number;
  h: number;
}
interface CropDraft {
  rect: CropArea;
  aspect: string;
  /** As the user last drew it, so that trying one aspect after the other does not shrink it. */
  drawn: CropArea;
}

const WHOLE_BUT_MARGIN: CropArea = { x: 0.08, y: 0.08, w: 0.84, h: 0.84 };
const SMALLEST = 0.08;
const STEP = 0.01;
const ASPECTS = ["1:1", "4:3", "3:2", "16:9", "9:16"];

/** The area moved or pulled at a corner ("nw" … "se") by a share of the picture. */
export function draggedArea({ x, y, w, h }: CropArea, handle: string, dx: number, dy: number): CropArea {
  // Without a handle the whole area moves. Its size stays, so x may go no further than 1 - w.
  if (!handle) return { x: clamp(x + dx, 0, 1 - w), y: clamp(y + dy, 0, 1 - h), w, h };
  let [left, top, right, bottom] = [x, y, x + w, y + h];
  // Each letter of the handle moves one edge while the opposite one stays put, and the edges stop
  // 0.08 apart. From the starting area, "se" pulled by 0.2 and -0.9 puts right at 1 and bottom at
  // 0.16, which leaves 0.92 by 0.08.
  if (handle.includes("w")) left = clamp(left + dx, 0, right - SMALLEST);
  if (handle.includes("e")) right = clamp(right + dx, left + SMALLEST, 1);
  if (handle.includes("n")) top = clamp(top + dy, 0, bottom - SMALLEST);
  if (handle.includes("s")) bottom = clamp(bottom + dy, top + SMALLEST, 1);
  return { x: left, y: top, w: right - left, h: bottom - top };
}

/** The largest area of an aspect within the present one, around the same middle. `shape` is the picture's own. */
export function areaOfAspect({ x, y, w, h }: CropArea, aspect: string, shape: number): CropArea {
  // "free" has no second number and gives NaN, which fails the test below, so the area comes back
  // unchanged.
  const [a, b] = aspect.split(":").map(Number);
  if (!(a > 0 && b > 0 && shape > 0)) return { x, y, w, h };
  // Width and height are shares of different lengths, so the aspect is divided by the picture's
  // shape. For 1:1 in a picture of shape 1.5, an area of 0.84 by 0.84 becomes min(0.84, 0.56) =
  // 0.56 wide and 0.56 × 1.5 = 0.84 high.
  const width = Math.min(w, (h * (a / b)) / shape);
  const height = (width * shape) / (a / b);
  return {
    x: clamp(x + w / 2 - width / 2, 0, 1 - width),
    y: clamp(y + h / 2 - height / 2, 0, 1 - height),
    w: width,
    h: height,
  };
}

function isArea(area: unknown): area is CropArea {
  // Whatever turns into NaN here fails the comparisons, so a stored area with an unreadable side
  // is refused.
  const [x, y, w, h] = ["x", "y", "w", "h"].map((side) => Number(at(area, side)));
  return [x, y, w, h].every((value) => value >= 0 && value <= 1) && w > 0 && h > 0;
}

/** Cuts a part out of a picture. */
export function installCropTool(canvas: Canvas) {
  // Empty while the picture's size is unknown. Rounding cannot bring a side below 1 pixel: 3000
  // wide at 0.84 gives 2520.
  function sizeOf({ mediaWidth, mediaHeight }: CanvasNode, { w, h }: CropArea): string {
    if (!mediaWidth || !mediaHeight) return "";
    const side = (whole: number, share: number) => Math.max(1, Math.round(whole * share));
    return `输出 ${side(mediaWidth, w)} × ${side(mediaHeight, h)}`;
  }

  canvas.toolbarTools.add({
    id: "crop",
    label: "裁剪",
    desc: "裁出画面的一部分",
    icon: "crop",
    place: "bar",
    order: 10,
    panorama: true,
    draft({ rect, aspect, drawn }: Partial<CropDraft>): CropDraft {
      // The default is copied so that the draft does not hold the shared constant itself.
      const area = isArea(rect) ? rect : { ...WHOLE_BUT_MARGIN };
      const isKnown = aspect && ASPECTS.includes(aspect);
      return { rect: area, aspect: isKnown ? aspect : "free", drawn: isArea(drawn) ? drawn : area };
    },
    panel: {
      body(node, { rect, aspect }: CropDraft) {
        const percent = (value: number) => `${(value * 100).toFixed(2)}%`;
        const box = `left:${percent(rect.x)};top:${percent(rect.y)};width:${percent(rect.w)};height:${percent(rect.h)}`;
        const corners = ["nw", "ne", "sw", "se"].map((corner) => html`<i data-crop-handle="${corner}"></i>`);
        const picture = canvas.mediaAddress(node.src);
        const free = { value: "free", label: "自由" };
        return html`<div class="crop-stage" data-crop-stage style="--shape:${shapeOf(node)}"><img src="${picture}" alt="待裁剪图片" draggable="false" /><div class="crop-box" data-crop-box style="${box}" tabindex="0" role="group" aria-label="裁剪框，方向键移动，按住 Shift 缩放">${corners}</div></div>${options("裁剪比例", "data-crop-aspect", aspect, [free, ...ASPECTS.map(ratioOption)])}<p class="tool-hint">拖动框体移动，拖四角缩放。本地裁剪不消耗额度。</p>`;
      },
      note: (node, { rect }: CropDraft) => sizeOf(node, rect),
      send: { label: "应用裁剪" },
      controls: [
        {
          on: "click",
          control: "[data-crop-aspect]",
          run({ node, draft, value }) {
            draft.aspect = value;
            // Fits into `drawn`, not into the present `rect`, and leaves `drawn` alone. "free"
            // keeps the area as it stands.
            if (value !== "free") draft.rect = areaOfAspect(draft.drawn, value, shapeOf(node));
          },
        },
        {
          on: "keydown",
          control: "[data-crop-box]",
          run({ draft, event }) {
            const [dx, dy] = arrowOf(event);
            // Other keys keep their usual effect, since only a real step reaches `preventDefault`.
            if (!dx && !dy) return;
            event.preventDefault();
            // With Shift the arrows pull the lower right corner, one hundredth of the picture at a
            // time.
            const handle = (event as KeyboardEvent).shiftKey ? "se" : "";
            pull(draft, draft.rect, handle, STEP * dx, STEP * dy);
          },
        },
      ],
      gestures: [
        {
          on: "[data-crop-stage]",
          press({ draft, target, point }) {
            // Each move is measured from the press and applied to this first area. Going past an
            // edge and back therefore returns the box to the hand, without adding up the clamped
            // steps.
            const start = { ...draft.rect };
            const handle = target.closest<HTMLElement>("[data-crop-handle]")?.dataset.cropHandle ?? "";
            return {
              move: ({ x, y }) => pull(draft, start, handle, x - point.x, y - point.y),
            };
          },
        },
      ],
    },
    send(node, { rect: { x, y, w, h } }: CropDraft) {
      const area = { crop_x: x, crop_y: y, crop_w: w, crop_h: h };
      return canvas.deriveLocalEdit(node, { action: "crop", isDrawn: true, ...area });
    },
  });

  /** The corner follows the hand, whatever aspect was chosen before. */
  function pull(draft: CropDraft, start: CropArea, handle: string, dx: number, dy: number) {
    draft.rect = draggedArea(start, handle, dx, dy);
    // Both fields may share one object because areas are replaced here, not changed in place.
    draft.drawn = draft.rect;
  }
}
