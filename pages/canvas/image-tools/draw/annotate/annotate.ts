/*
 * Lets the user draw marks on a picture in a tool panel and sends them off as a local edit of its
 * node. Presses, keys and controls change a draft, and paint draws the draft's marks afresh on the
 * surface. The array from before a change goes to the undo steps that createPast keeps for each
 * node; this works because arrays and marks are replaced, never changed in place. Typed words take
 * a detour: they show on a selected text at once, and placeWords then moves them to a mark of
 * their own.
 */
import { html } from "../../../../html";
import type { Canvas } from "../../../core/canvas";
import { clonePlain } from "../../../core/clone";
import { arrowOf } from "../../../toolbar/panel/arrows";
import type { ToolControl, ToolGesture } from "../../../toolbar/tools";
import { drawAnnotationShape, getMosaicPatternCanvas, getShapePixelBounds } from "../../local/annotations";
import { freshSurface, stageMarkup } from "../stage";
import type { Point } from "../strokes";
import {
  ANNOTATE_TOOLS,
  drawnTo,
  isStroke,
  isVisible,
  isWords,
  type Mark,
  type MarkType,
  movedBy,
} from "./marks";
import {
  type AnnotateDraft,
  chosenMark,
  hintFor,
  selectedMark,
  styleMarkup,
  toolsMarkup,
  wordsAtHand,
} from "./panel";
import { createPast } from "./past";

const SURFACE = "[data-annotate-surface]";
/**
 * In pixels on the screen: how far outside a mark's bounds a press still hits it.
 */
const REACH = 14;
const STEP = 0.01;
/** Where a mark stands that is placed with the keyboard. */
const MIDDLE = { x: 0.35, y: 0.4 };
const ABOUT = "可绘制形状、箭头、文字与标签。按住 Shift 锁定正圆/正方形；应用后保留原图并创建标注副本。";
const NEED_WORDS = "先输入要放到图片上的文字";

const newId = () => `annotation-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 5)}`;

/** Lines, arrows, words and mosaic on a copy of a picture. */
export function installAnnotateTool(canvas: Canvas) {
  // These three outlive a single panel and serve whichever node is open: steps are told apart by
  // node id, the mosaic pattern by its key, the unreadable source by comparing it with the node's
  // src.
  const past = createPast(canvas);
  let unreadable: string | undefined;
  let blocks: { key: string; pattern?: HTMLCanvasElement } = { key: "" };

  // The caller has to rule out the select tool first, since the cast would let it through as a
  // type. Strokes begin with the pressed point, so a press without a drag still leaves a dot.
  function newMark(draft: AnnotateDraft, { x, y }: Point): Mark {
    const { color, strokeWidth, fontSize } = draft;
    const type = draft.tool as MarkType;
    const common = { id: newId(), type, x, y, w: 0, h: 0, color };
    if (isWords(type)) return { ...common, fontSize, text: wordsAtHand(draft).trim() };
    return { ...common, strokeWidth, ...(isStroke(type) && { points: [{ x, y }] }) };
  }

  // Replaces the mark with the same id where it stands, which keeps the painting order, or adds a
  // new one on top. The array is new each time, so those held by undo steps or by a drag stay as
  // they were.
  function put(draft: AnnotateDraft, mark: Mark) {
    const isKnown = draft.shapes.some(({ id }) => id === mark.id);
    draft.shapes = isKnown
      ? draft.shapes.map((one) => (one.id === mark.id ? mark : one))
      : [...draft.shapes, mark];
    draft.selectedId = mark.id;
  }

  /** Words that were typed and then placed are the new mark's: the one that they were seen on keeps its own. */
  function placeWords(nodeId: string, draft: AnnotateDraft, point: Point) {
    // Built before the withdrawal: afterwards the selected mark has its old words again, and
    // wordsAtHand would answer those.
    const mark = newMark(draft, point);
    // If typing was the last step, the marks from before it come back: a text "A" that was retyped
    // as "B" reads "A" again, and the new mark gets "B". Otherwise withdraw answers undefined and
    // the marks stay.
    draft.shapes = past.withdraw(nodeId, `text ${draft.selectedId}`) ?? draft.shapes;
    past.note(nodeId, draft.shapes);
    put(draft, mark);
  }

  /** What a control says holds for the selected mark, and for those to come. */
  function restyle(nodeId: string, draft: AnnotateDraft, style: Partial<Mark>) {
    Object.assign(draft, style);
    const mark = selectedMark(draft);
    // Colour reaches the selected mark only while the select tool is in hand. Width goes to marks
    // that are not words, size and text to those that are: for a strokeWidth of 4 the right side
    // is false, which equals isWords of a rectangle but not of a text.
    const isMeant = style.color ? draft.tool === "select" : mark && isWords(mark.type) === !style.strokeWidth;
    if (!mark || !isMeant) return;
    const typing = `text ${mark.id}`;
    // The size that is picked for typed words goes with them when they are placed.
    const isForWords = draft.tool !== "select" && past.goesOn(nodeId, typing);
    // Keystrokes on one mark share a part and so one undo step; the empty part makes another
    // change a step of its own.
    past.note(nodeId, draft.shapes, style.text !== undefined || isForWords ? typing : "");
    put(draft, { ...mark, ...style });
  }

  function remove(nodeId: string, draft: AnnotateDraft) {
    const mark = selectedMark(draft);
    if (!mark) return;
    past.note(nodeId, draft.shapes);
    Object.assign(draft, { shapes: draft.shapes.filter((one) => one !== mark), selectedId: "" });
  }

  function step(name: string, nodeId: string, draft: AnnotateDraft) {
    if (name === "undo") past.undo(nodeId, draft);
    else if (name === "redo") past.redo(nodeId, draft);
    else {
      past.note(nodeId, draft.shapes);
      Object.assign(draft, { shapes: [], selectedId: "" });
    }
  }

  const press: ToolGesture<AnnotateDraft>["press"] = ({ node, draft, element, point }) => {
    const surface = element as HTMLCanvasElement;
    const { width, height } = surface.getBoundingClientRect();
    // put replaces the array, so this one stays the state that undo returns to, or that a drag too
    // small to see falls back on.
    const before = draft.shapes;
    // The words go to the place that is pressed now; the field tells of them as it loses the focus.
    draft.awaited = undefined;
    // Taking the focus from the text field can fire its change event, whose handler places words
    // at draft.awaited. That has to be cleared before this line, or the words would land at the
    // older place.
    surface.focus({ preventScroll: true });

    if (draft.tool === "select") {
      const context = surface.getContext("2d");
      const isHit = (mark: Mark) => {
        if (!context) return false;
        const room = getShapePixelBounds(context, mark, width, height);
        const reach = Math.max(REACH, 2 * (mark.strokeWidth ?? 0));
        const [x, y] = [point.x * width - room.x, point.y * height - room.y];
        return x > -reach && y > -reach && x < room.width + reach && y < room.height + reach;
      };
      // Later marks are painted over earlier ones, so the last hit is the one on top.
      const mark = before.findLast(isHit);
      draft.selectedId = mark?.id ?? "";
      if (!mark) return {};
      return {
        // Counts from the mark as it was at the press, so the distances of successive moves do not
        // add up.
        move: ({ x, y }) => put(draft, movedBy(mark, x - point.x, y - point.y)),
        // A click that moved nothing has left the array in place, and so makes no undo step.
        end: () => draft.shapes !== before && past.note(node.id, before),
      };
    }

    if (isWords(draft.tool)) {
      if (!wordsAtHand(draft).trim()) return { end: () => askForWords(draft, point) };
      placeWords(node.id, draft, point);
      return {};
    }

    let mark = newMark(draft, point);
    put(draft, mark);
    return {
      move(to, { shiftKey }) {
        // The mark is carried from move to move because a stroke gains its points one after
        // another; a box is worked out anew from its fixed start.
        mark = drawnTo(mark, to, { width, height }, shiftKey);
        put(draft, mark);
      },
      end() {
        // Noted once, at the end, so a whole drag is a single undo step. A mark under 3 px is
        // taken out again and leaves none.
        if (isVisible(mark, { width, height })) past.note(node.id, before);
        else Object.assign(draft, { shapes: before, selectedId: "" });
      },
    };
  };

  /** What is typed next belongs where the press asked for it. */
  function askForWords(draft: AnnotateDraft, point: Point) {
    draft.awaited = point;
    canvas.toast(NEED_WORDS, "alert");
    canvas.element("imageToolPanel").querySelector<HTMLElement>("[data-annotate-text]")?.focus();
  }

  /** Enter places a mark; arrows move the selected one, with Shift they change its size. */
  const keys: ToolControl<AnnotateDraft>["run"] = ({ node, draft, event }) => {
    const { key, shiftKey } = event as KeyboardEvent;
    const target = event.target as Element;
    // Fields keep their own keys, and Enter on a button still presses it. Past this line Enter
    // means that the target is the surface, which the measuring below counts on.
    if (target.closest("input, select") || (key === "Enter" && !target.matches(SURFACE))) return;
    const [dx, dy] = arrowOf(event).map((step) => STEP * step);
    const mark = selectedMark(draft);
    if (key === "Delete" || key === "Backspace") remove(node.id, draft);
    else if (key === "Enter" && draft.tool !== "select") {
      if (isWords(draft.tool) && !wordsAtHand(draft).trim()) askForWords(draft, MIDDLE);
      else {
        const { width, height } = target.getBoundingClientRect();
        // From 0.35, 0.4 a box or line reaches to 0.65, 0.6, while a stroke runs level to 0.65,
        // 0.4.
        const end = { x: MIDDLE.x + 0.3, y: MIDDLE.y + (isStroke(draft.tool) ? 0 : 0.2) };
        if (isWords(draft.tool)) placeWords(node.id, draft, MIDDLE);
        else {
          past.note(node.id, draft.shapes);
          put(draft, drawnTo(newMark(draft, MIDDLE), end, { width, height }, false));
        }
        // Back to selecting, so the new mark gets its frame and a second Enter does not place
        // another.
        draft.tool = "select";
      }
    } else if (mark && (dx || dy)) {
      // Key presses in a row that move the same mark are one undo step; turning to its size, or to
      // another mark, starts a new one.
      past.note(node.id, draft.shapes, `${shiftKey ? "size" : "place"} ${mark.id}`);
      put(draft, shiftKey ? { ...mark, w: mark.w + dx, h: mark.h + dy } : movedBy(mark, dx, dy));
    } else return;
    event.preventDefault();
  };

  function paint(draft: AnnotateDraft, panel: HTMLElement) {
    const fresh = freshSurface(panel.querySelector<HTMLCanvasElement>(SURFACE));
    const picture = panel.querySelector("img");
    if (!fresh || !picture) return;
    const { context, width, height } = fresh;
    const needsBlocks = draft.shapes.some(({ type }) => type === "mosaic");
    // The mosaic pattern is kept for one picture at one surface size, and made again when either
    // differs. While the picture is still loading, its onload asks for another rendering instead.
    const key = `${picture.src} ${width} ${height}`;
    if (needsBlocks && !picture.complete) picture.onload = () => canvas.renderImageToolPanel();
    else if (needsBlocks && blocks.key !== key && picture.naturalWidth)
      blocks = { key, pattern: getMosaicPatternCanvas(picture, width, height) };
    const pattern = blocks.key === key ? blocks.pattern : undefined;
    const selected = chosenMark(draft);
    for (const mark of draft.shapes)
      drawAnnotationShape(context, mark, width, height, mark === selected, pattern);
  }

  canvas.toolbarTools.add({
    id: "annotate",
    label: "标注",
    desc: "在图上画框、箭头、文字和马赛克",
    icon: "pencil",
    place: "bar",
    order: 25,
    // Fills in what a partial draft lacks: an unknown tool becomes select, a width of 0 or NaN
    // becomes 4, such a font size 24. A pending awaited point is not taken over.
    draft({ shapes, selectedId, tool, color, strokeWidth, fontSize, text }: Partial<AnnotateDraft>) {
      const isTool = ANNOTATE_TOOLS.some(([id]) => id === tool);
      return {
        shapes: Array.isArray(shapes) ? shapes : [],
        selectedId: selectedId ?? "",
        tool: (isTool && tool) || "select",
        color: color || "#ff3b30",
        strokeWidth: Number(strokeWidth) || 4,
        fontSize: Number(fontSize) || 24,
        text: text ?? "",
      };
    },
    panel: {
      wide: true,
      body(node, draft: AnnotateDraft) {
        const can = { undo: past.canUndo(node.id, draft), redo: past.canRedo(node.id) };
        const surface = html`<canvas data-own data-annotate-surface tabindex="0" aria-label="图片标注画布，回车放置，方向键移动"></canvas>`;
        const stage = stageMarkup(
          canvas,
          node,
          "待标注图片",
          surface,
          html`data-picks="${draft.tool === "select"}"`,
        );
        return html`${toolsMarkup(draft)}${styleMarkup(draft, can)}${stage}<p class="tool-hint">${ABOUT}</p>`;
      },
      note: ({ src }, draft: AnnotateDraft) =>
        src === unreadable ? "图片加载失败，无法标注" : hintFor(draft),
      send: { label: "应用标注", isReady: (_, { shapes }: AnnotateDraft) => shapes.length > 0 },
      drawn({ src }, draft, panel) {
        const picture = panel.querySelector("img");
        if (picture) {
          picture.onerror = () => {
            // Keeping the source instead of a flag ties the failure note to this picture: it goes
            // once the node has another src.
            unreadable = src;
            canvas.renderImageToolPanel();
          };
        }
        paint(draft, panel);
      },
      gestures: [{ on: SURFACE, press }],
      controls: [
        {
          on: "click",
          control: "[data-annotate-tool]",
          run({ draft, value }) {
            draft.tool = value;
          },
        },
        {
          on: "click",
          control: "[data-annotate-color]",
          run: ({ node, draft, value }) => restyle(node.id, draft, { color: value }),
        },
        {
          on: "click",
          control: "[data-annotate-stroke]",
          run: ({ node, draft, value }) => restyle(node.id, draft, { strokeWidth: Number(value) }),
        },
        {
          on: "change",
          control: "[data-annotate-font]",
          // The control's value is text, while the panel compares sizes with ===, so it has to
          // become a number.
          run: ({ node, draft, value }) => restyle(node.id, draft, { fontSize: Number(value) }),
        },
        {
          on: "input",
          control: "[data-annotate-text]",
          run: ({ node, draft, value }) => restyle(node.id, draft, { text: value }),
        },
        {
          on: "change",
          control: "[data-annotate-text]",
          run({ node, draft }) {
            // Places the words that an earlier press asked for. If the field is left empty the
            // request lapses, so later typing does not land at an old point.
            if (draft.awaited && draft.text.trim()) placeWords(node.id, draft, draft.awaited);
            draft.awaited = undefined;
          },
        },
        {
          on: "click",
          control: "[data-annotate-step]",
          run: ({ node, draft, value }) => step(value, node.id, draft),
        },
        { on: "keydown", control: '[data-tool="annotate"]', run: keys },
      ],
    },
    send: (node, { shapes }: AnnotateDraft) =>
      canvas.deriveLocalEdit(node, { action: "annotate", annotations: clonePlain(shapes) }),
  });

  /** The canvas's own undo would take back something behind the panel, and its delete the picture itself. */
  const open = () => {
    const tool = canvas.openTool();
    return tool?.tool.id === "annotate" ? tool : undefined;
  };
  const onMarks = (name: string, keys: string[], run: (nodeId: string, draft: AnnotateDraft) => void) => ({
    name: `annotate-${name}`,
    keys,
    when: () => !!open(),
    run() {
      const { node, draft } = open() ?? {};
      if (node) run(node.id, draft);
      canvas.toolDraftChanged();
    },
  });
  // past.undo and past.redo can be handed over bare, as they work on variables they enclose and
  // not on `this`.
  canvas.commands.add(
    onMarks("undo", ["Mod+Z"], past.undo),
    onMarks("redo", ["Mod+Shift+Z", "Mod+Y"], past.redo),
    onMarks("delete", ["Delete", "Backspace"], remove),
  );
}
