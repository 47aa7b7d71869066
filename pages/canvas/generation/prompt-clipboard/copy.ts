import { promptMarker, promptMarkers } from "../../../../common/prompts/prompt-tokens";
import { escapeHtml } from "../../../markup";
import { beginCopy, writeClipboard } from "../../../shell/clipboard";
import { type Canvas, extend } from "../../core/canvas";
import { drawingSurface, loadNativeImage } from "../../core/pixels";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "../card/inner";
import { selectedPrompt } from "../card/prompt-dom";

declare module "../../core/canvas" {
  interface Canvas {
    /**
     * Copies a prompt as models read it, and beside it with its pictures for programs that show them. `plainText`
     * stands in for a node without a prompt of its own. `images` counts the pictures that went along.
     */
    copyPromptWithRefs(node: CanvasNode, plainText?: string): Promise<{ ok: boolean; images: number }>;
  }
}

/** Pictures are shown small, but a page with a sharp screen may paste them. */
const MAX_EDGE = 720;

const BLOCK = `font-family:system-ui,-apple-system,'Segoe UI','Microsoft YaHei',sans-serif;font-size:13px;line-height:1.7`;
const PICTURE =
  "max-width:180px;max-height:180px;vertical-align:middle;border-radius:6px;margin-left:4px;margin-right:4px";

/** Line breaks are marked, since other programs fold those inside text. */
const escapeText = (text: string) => escapeHtml(text).replaceAll("\n", "<br>");

/** The picture as a JPEG that other programs can show; empty when there is none to be had. */
async function inlinePicture(canvas: Canvas, src: string): Promise<string> {
  if (!src || /^data:image\//i.test(src)) return src;
  try {
    const image = await loadNativeImage(canvas, src);
    const { naturalWidth, naturalHeight } = image;
    const scale = Math.min(1, MAX_EDGE / Math.max(naturalWidth, naturalHeight, 1));
    const { surface, context } = drawingSurface(naturalWidth * scale, naturalHeight * scale);
    // What is transparent would come out black.
    context.fillStyle = "#ffffff";
    context.fillRect(0, 0, surface.width, surface.height);
    context.drawImage(image, 0, 0, surface.width, surface.height);
    return surface.toDataURL("image/jpeg", 0.9);
  } catch {
    return "";
  }
}

/** The pictures of the references that a prompt names, by token. */
async function picturesOf(canvas: Canvas, node: CanvasNode) {
  const pictures = new Map<string, string>();
  for (const { token, kind, src, poster } of canvas.promptRefSlots(node)) {
    if (kind === "audio" || !node.prompt?.includes(token)) continue;
    pictures.set(token, await inlinePicture(canvas, kind === "video" ? poster : src));
  }
  return pictures;
}

/** The prompt with its references and the given pictures; empty when it names none. */
function promptHtml(canvas: Canvas, node: CanvasNode, pictures = new Map<string, string>()) {
  const prompt = node.prompt ?? "";
  const slots = new Map(canvas.promptRefSlots(node).map((slot) => [slot.token, slot]));
  let [html, images, read] = ["", 0, 0];
  for (const { from, to } of promptMarkers(prompt)) {
    html += escapeText(prompt.slice(read, from));
    read = to;
    const slot = slots.get(prompt.slice(from, to));
    if (!slot) continue;
    const { kind, name, label, token } = slot;
    const picture = pictures.get(token);
    if (picture) images += 1;
    const image = picture
      ? `<img src="${escapeHtml(picture)}" alt="${escapeHtml(name)}" style="${PICTURE}">`
      : "";
    html += `<span data-kelvo-ref="${escapeHtml(slot.refId)}" data-kelvo-kind="${kind}" data-kelvo-label="${escapeHtml(label)}" style="display:inline-block;vertical-align:middle">${image}<span style="font-size:12px;color:#777777">@${escapeHtml(label)}</span></span>`;
  }
  if (read === 0) return { html: "", images: 0 };
  return { html: `<div style="${BLOCK}">${html}${escapeText(prompt.slice(read))}</div>`, images };
}

export function installPromptCopy(canvas: Canvas) {
  let copiedPictures = Promise.resolve(new Map<string, string>());

  /** A chip is marked for the editor alone: what the browser copies of it would be its words. */
  function copySelected(event: ClipboardEvent) {
    const isLast = beginCopy();
    const selected = selectedPrompt();
    const node = canvas.nodeById(selected?.nodeId);
    if (!selected || !node || !event.clipboardData) return;
    event.preventDefault();
    canvas.forgetOwnCopy();
    const piece = { ...node, prompt: selected.text };
    copiedPictures = picturesOf(canvas, piece);
    const text = canvas.promptTextForModel(piece);
    event.clipboardData.setData("text/plain", text);
    event.clipboardData.setData("text/html", promptHtml(canvas, piece).html);
    if (event.type === "cut" && selected.host.isContentEditable) document.execCommand("delete");
    // It can be pasted at once; other projects and programs need the pictures, which take a moment.
    void copiedPictures.then((pictures) => {
      const { html, images } = promptHtml(canvas, piece, pictures);
      if (images > 0 && isLast()) void writeClipboard({ text, html });
    });
  }
  document.addEventListener("copy", copySelected);
  document.addEventListener("cut", copySelected);

  extend(cardOf(canvas), {
    copiedPicture: async (refId) => (await copiedPictures).get(promptMarker(refId)) ?? "",
  });
  extend(canvas, {
    async copyPromptWithRefs(node, plainText = "") {
      const text = plainText.trim() ? plainText : canvas.promptTextForModel(node);
      if (!text.trim()) return { ok: false, images: 0 };
      const { html, images } = promptHtml(canvas, node, await picturesOf(canvas, node));
      canvas.forgetOwnCopy();
      if (html && (await writeClipboard({ text, html }))) return { ok: true, images };
      return { ok: await canvas.copyPlainText(text), images: 0 };
    },
  });
}
