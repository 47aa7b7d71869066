/*
 * Collects brush strokes over a picture and turns them into a black and white mask for a
 * generation that erases what is painted. Pointer presses and keys replace draft.strokes, and the
 * panel paints them in red on its surface. When the generation asks for its references, maskOf
 * paints the same strokes in white on a surface of its own, and the stored result goes along
 * behind the source picture. Points are shares of the picture's sides, so the two surfaces may
 * differ in size.
 */
import { eraseOrder } from "../../../../common/image-tools/cutting-orders";
import { html } from "../../../html";
import type { Canvas } from "../../core/canvas";
import { drawingSurface, loadNativeImage, storeDrawing } from "../../core/pixels";
import type { CanvasNode } from "../../core/types";
import { arrowOf } from "../../toolbar/panel/arrows";
import { rangeControl, rangeRow } from "../../toolbar/panel/range-row";
import { maskingModels } from "../derived/models";
import { freshSurface, stageMarkup } from "./stage";
import { isStroke, paintStrokes, type Stroke, withPoint } from "./strokes";

interface EraseDraft {
  strokes: Stroke[];
  /**
   * Copied into a stroke when it is begun, so a later change of the slider leaves finished strokes
   * as they are.
   */
  brush: number;
  prompt: string;
}

const SURFACE = "[data-erase-surface]";
/**
 * Upper limit in pixels; a narrower picture gets a mask of its own width.
 */
const MASK_WIDTH = 1024;
const BRUSH = { label: "画笔", field: "brush", min: 8, max: 90, unit: "%" };
const STEP = 0.01;

/**
 * Makes a new array instead of shortening the old one; without strokes the result is just empty
 * again.
 */
const takeBack = (draft: EraseDraft) => void (draft.strokes = draft.strokes.slice(0, -1));

/** Takes what the user has painted over out of a picture. */
export function installEraseTool(canvas: Canvas) {
  /** White where something is to go. */
  async function maskOf(src: string, strokes: Stroke[]): Promise<string> {
    const { naturalWidth, naturalHeight } = await loadNativeImage(canvas, src);
    const width = Math.min(MASK_WIDTH, naturalWidth);
    // Keeps the picture's proportions: 4000 by 3000 gives a mask of 1024 by 768.
    const { surface, context } = drawingSurface(width, (width * naturalHeight) / naturalWidth);
    context.fillStyle = "#000000";
    // The black has to go on before the strokes, or it would cover them. What is still black at
    // the end is the part to keep.
    context.fillRect(0, 0, surface.width, surface.height);
    paintStrokes(context, strokes, "#ffffff");
    return storeDrawing(canvas, surface, "mask");
  }

  async function references({ title, src = "" }: CanvasNode, { strokes }: EraseDraft) {
    // Whatever fails, from loading the picture to storing the mask, gives the same message, with
    // the real error kept as its cause.
    const mask = await maskOf(src, strokes).catch((cause) => {
      throw new Error("蒙版生成失败，请重新涂抹", { cause });
    });
    // The source comes first and the mask second; the count that pictures answers below has to
    // match this list.
    return [
      { id: "ref-source", name: title || "图片", src, kind: "image" as const },
      { id: "ref-mask", name: "擦除蒙版", src: mask, kind: "image" as const, internalMask: true },
    ];
  }

  const body = (node: CanvasNode, { strokes, brush, prompt }: EraseDraft) => {
    const surface = html`<canvas data-own data-erase-surface class="erase-mask" tabindex="0" aria-label="擦除区域，回车点一笔，方向键移动"></canvas>`;
    const hint = strokes.length > 0 ? "" : html`<span class="stage-hint">用画笔涂抹要擦掉的区域</span>`;
    const idle = strokes.length > 0 ? "" : "disabled";
    return html`${stageMarkup(canvas, node, "擦除区域", html`${surface}${hint}`)}<div class="tool-line">${rangeRow(BRUSH, brush)}<button type="button" class="button small" data-erase-back ${idle}>撤销一笔</button><button type="button" class="button small" data-erase-clear ${idle}>清空蒙版</button></div><input class="input" data-erase-wish value="${prompt}" maxlength="120" aria-label="补充说明（可选）" placeholder="补充说明（可选），比如：擦掉后补成草地" /><p class="tool-hint">涂抹区域会被擦除，并由模型用周围环境自然补全；未涂抹的部分保持不变。</p>`;
  };

  /** The canvas's own undo would take back something behind the panel. */
  canvas.commands.add({
    name: "erase-undo",
    keys: ["Mod+Z"],
    when: () => canvas.openTool()?.tool.id === "erase",
    run() {
      // Relies on the check in `when`: without an open tool there would be no draft to take a
      // stroke from.
      takeBack(canvas.openTool()?.draft);
      canvas.toolDraftChanged();
    },
  });

  canvas.toolbarTools.add({
    id: "erase",
    label: "擦除",
    desc: "涂掉不要的东西，用周围环境补全",
    icon: "eraser",
    place: "bar",
    order: 52,
    // Entries that isStroke refuses are dropped, and a brush that is 0, missing or not a number
    // becomes 28.
    draft: ({ strokes, brush, prompt }: Partial<EraseDraft>) => ({
      strokes: Array.isArray(strokes) ? strokes.filter(isStroke) : [],
      brush: Number(brush) || 28,
      prompt: prompt ?? "",
    }),
    panel: {
      wide: true,
      body,
      note: (_, { strokes }: EraseDraft) => (strokes.length > 0 ? `已涂 ${strokes.length} 笔` : "待涂抹"),
      send: { label: "开始擦除", isReady: (_, { strokes }: EraseDraft) => strokes.length > 0 },
      drawn(_, { strokes }: EraseDraft, panel) {
        const fresh = freshSurface(panel.querySelector<HTMLCanvasElement>(SURFACE));
        if (fresh) paintStrokes(fresh.context, strokes, "#e2453c");
      },
      gestures: [
        {
          on: SURFACE,
          press({ draft, element, point }) {
            // The strokes before this one stay fixed during the drag. Each move joins them with
            // the one growing stroke, so a drag adds a single stroke, and taking one back removes
            // it whole.
            const before = draft.strokes;
            const { brush } = draft;
            let points = withPoint([], point);
            draft.strokes = [...before, { brush, points }];
            // With the focus here, Enter and the arrow keys work on the surface right after a
            // press.
            element.focus({ preventScroll: true });
            return {
              move(to) {
                points = withPoint(points, to);
                draft.strokes = [...before, { brush, points }];
              },
            };
          },
        },
      ],
      controls: [
        rangeControl,
        {
          on: "input",
          control: "[data-erase-wish]",
          run: ({ draft, value }) => void (draft.prompt = value),
        },
        {
          on: "click",
          control: "[data-erase-back]",
          run: ({ draft }) => takeBack(draft),
        },
        { on: "click", control: "[data-erase-clear]", run: ({ draft }) => void (draft.strokes = []) },
        {
          on: "keydown",
          control: SURFACE,
          // Enter sets a dot in the middle, and arrows then shift the last stroke, by 0.01 of the
          // picture's side for each unit from arrowOf. The stroke is replaced by a moved copy, not
          // changed in place.
          run({ draft, event }) {
            const { key } = event as KeyboardEvent;
            const [dx, dy] = arrowOf(event).map((step) => STEP * step);
            const last: Stroke | undefined = draft.strokes.at(-1);
            if (key === "Enter") {
              draft.strokes = [...draft.strokes, { brush: draft.brush, points: [{ x: 0.5, y: 0.5 }] }];
            } else if (last && (dx || dy)) {
              const points = last.points.map(({ x, y }) => ({ x: x + dx, y: y + dy }));
              draft.strokes = [...draft.strokes.slice(0, -1), { ...last, points }];
            } else return;
            // Keys that were not used have returned before this, so they keep their usual effect,
            // such as Tab moving the focus on.
            event.preventDefault();
          },
        },
      ],
    },
    generation: {
      prompt: (_, { prompt }: EraseDraft) => eraseOrder(prompt.trim()),
      // Answers undefined once there is a stroke, the same condition that makes the send button
      // ready.
      missing: (_, { strokes }: EraseDraft) => (strokes.length > 0 ? undefined : "先用画笔涂出要擦掉的区域"),
      references,
      pictures: () => 2,
      models: maskingModels,
    },
  });
}
