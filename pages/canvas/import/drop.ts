import { isRunning } from "../../../common/records/node-status";
import { TYPING } from "../commands/keyboard";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { dataTransferFiles, dataTransferHasFiles } from "./files";
import { inner } from "./inner";

const FILLABLE = new Set(["image", "video", "audio", "text", "subject"]);
const CAPTION = "图片 / 视频 / 音频 / PDF / Word / Excel / PPT / 文本";

/** Whether a card may take one of the dragged files: their names are only known when they are dropped. */
function mayTake({ type }: CanvasNode, { dataTransfer }: DragEvent): boolean {
  return [...(dataTransfer?.items ?? [])].some((item) => {
    if (!item.type) return true;
    const kind = /^(?:image|video|audio)(?=\/)/.exec(item.type)?.[0] ?? "text";
    return kind === type || (kind === "image" && type === "subject");
  });
}

/** The field with the keyboard, if something is written there already. */
function begunField(): Element | null {
  const field = document.activeElement;
  // A slider has a value, too.
  if (!field?.matches(TYPING) || field.matches("[type='range'], [type='checkbox']")) return null;
  return ("value" in field ? field.value : field.textContent) ? field : null;
}

/** Files that are dragged in from the desktop. */
export function installFileDrop(canvas: Canvas) {
  const area = canvas.element("canvasArea");
  const hint = canvas.element("canvasDropHint");
  /** Each element that the drag enters reports for itself; it has left when as many were left. */
  let depth = 0;
  let marked: HTMLElement | undefined;

  function showDropHint(active: boolean, label = "") {
    hint.classList.toggle("is-active", active);
    const caption = hint.querySelector("small") as HTMLElement;
    if (caption.textContent !== (label || CAPTION)) caption.textContent = label || CAPTION;
  }

  function mark(card?: HTMLElement) {
    if (card === marked) return;
    marked?.classList.remove("is-drop-target");
    card?.classList.add("is-drop-target");
    marked = card;
  }

  function under(event: DragEvent): { card?: HTMLElement; node?: CanvasNode } {
    const card = (event.target as Element).closest<HTMLElement>("[data-node-id]") ?? undefined;
    const node = canvas.nodeById(card?.dataset.nodeId);
    return node && FILLABLE.has(node.type) && !isRunning(node) ? { card, node } : {};
  }

  /** Over the card of a generation they are meant for it. */
  const referring = (event: DragEvent) =>
    (event.target as Element).closest("#generationOverlay")
      ? canvas.nodeById(canvas.overlayNodeId)
      : undefined;

  function end() {
    depth = 0;
    showDropHint(false);
    mark();
  }

  area.addEventListener("dragenter", (event) => {
    if (!dataTransferHasFiles(event)) return;
    event.preventDefault();
    depth += 1;
    if (depth === 1) showDropHint(true);
  });
  area.addEventListener("dragover", (event) => {
    if (!dataTransferHasFiles(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
    const { card, node: below } = under(event);
    const node = below && mayTake(below, event) ? below : undefined;
    mark(node && card);
    if (referring(event)) showDropHint(true, "松开将加为参考素材");
    else if (!node) showDropHint(true);
    else if (node.type === "subject") showDropHint(true, `松开将把素材放进「${node.title || "主体"}」`);
    else showDropHint(true, `松开将替换「${node.title || "这个节点"}」`);
  });
  area.addEventListener("dragleave", (event) => {
    if (!dataTransferHasFiles(event)) return;
    depth = Math.max(0, depth - 1);
    if (depth === 0) end();
  });
  area.addEventListener("drop", (event) => {
    if (!dataTransferHasFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    const { node } = under(event);
    const referrer = referring(event);
    end();
    if (referrer) {
      const { files } = event.dataTransfer!;
      void inner(canvas)
        .addReferences(referrer, [...files])
        .catch((error) => canvas.toast(error?.message || "读取文件失败", "alert"));
      return;
    }
    const field = begunField();
    // As a click there does.
    if (!field) canvas.element("canvasViewport").focus({ preventScroll: true });
    const { clientX, clientY } = event;
    // With the selection a card would go that is being written.
    const place = { clientX, clientY, intoNodeId: node?.id, isAside: area.contains(field) };
    void canvas.importDroppedFiles(dataTransferFiles(event), place);
  });
}
