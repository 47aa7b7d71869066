import { promptMarker } from "../../../../common/prompts/prompt-tokens";
import { cutTo } from "../../../../common/values";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode, MediaKind, Reference } from "../../core/types";
import type { PastedPrompt } from "../card/inner";
import { cardOf } from "../card/inner";
import { slotFor } from "../mentions/options";

const REFERENCE = "data-kelvo-ref";
const KINDS: string[] = ["image", "audio", "video"] satisfies MediaKind[];
/** Pictures that are put back stand beside each other, not on one spot. */
const STEP = 40;

/** What the prompt says, its references as the given tokens; one without a token goes with its label. */
function readPastedText(body: Node, tokens: Map<string, string>): string {
  let text = "";
  const read = (parent: Node) => {
    for (const child of parent.childNodes) {
      if (child.nodeType === Node.TEXT_NODE) text += (child.nodeValue ?? "").replaceAll("\u00a0", " ");
      if (!(child instanceof Element)) continue;
      const id = child.getAttribute(REFERENCE);
      if (id !== null) text += tokens.has(id) ? `${tokens.get(id)} ` : "";
      else if (child.nodeName === "BR") text += "\n";
      else {
        const isBlock = child.nodeName === "DIV" || child.nodeName === "P";
        if (isBlock && text && !text.endsWith("\n")) text += "\n";
        read(child);
      }
    }
  };
  read(body);
  return text.replace(/[ \t]{2,}/g, " ").replace(/^\n+|\n+$/g, "");
}

/** Reads a prompt that was copied with its pictures, here or in another project. */
export function installPromptPaste(canvas: Canvas) {
  async function store(picture: string): Promise<string> {
    const saved = await canvas.bridge?.media
      ?.save({ data: picture, prefix: "prompt-ref", ext: ".jpg" })
      .catch(() => undefined);
    return saved?.ok ? saved.data.mediaUrl : picture;
  }

  /** A picture that this project does not have, as a node of its own; what the user has selected stays selected. */
  async function putBack(picture: string, name: string, place: number, project: string) {
    const src = await store(picture);
    return canvas.landIn(project, "paste", () => {
      const { x, y } = canvas.page.pendingPosition ?? canvas.viewportCenter();
      const at = { x: Math.round(x + place * STEP), y: Math.round(y + place * STEP) };
      const media = { src, status: "ready", mediaKind: "image" } as const;
      canvas.pushHistory();
      return canvas.addNode("image", { title: cutTo(name, 40), ...media, ...at, within: true });
    });
  }

  async function promptRefsFromClipboardHtml(html: string, node: CanvasNode): Promise<PastedPrompt | null> {
    if (!html.toLowerCase().includes(REFERENCE)) return null;
    // Parsed, it runs no script and loads no picture.
    const { body } = new DOMParser().parseFromString(html, "text/html");
    const project = canvas.ownerProject();
    // Gathers the references as the node would have them.
    const draft = { ...node, references: [...node.references] };
    const added: Reference[] = [];
    const tokens = new Map<string, string>();
    let reimported = 0;

    for (const span of body.querySelectorAll<HTMLElement>(`[${REFERENCE}]`)) {
      const { kelvoRef: id = "", kelvoKind = "image", kelvoLabel = "" } = span.dataset;
      if (!id || tokens.has(id) || !KINDS.includes(kelvoKind)) continue;
      const own = canvas.promptRefSlots(draft).find((slot) => slot.refId === id);
      if (own) {
        tokens.set(id, own.token);
        continue;
      }
      const reference: Reference = { id, name: "", src: "", kind: kelvoKind as MediaKind, viaPrompt: true };
      const source = canvas.ownerProject() === project ? canvas.nodeById(id) : undefined;
      const picture =
        span.querySelector("img")?.getAttribute("src") ?? (await cardOf(canvas).copiedPicture(id));
      if (source?.src) Object.assign(reference, { name: source.title || source.type, src: source.src });
      else if (reference.kind === "image" && /^data:image\//i.test(picture)) {
        // Only what the prompt can name is worth a new node.
        if (!slotFor(canvas, draft, { ...reference, src: picture })) continue;
        const name = kelvoLabel ? `参考图${kelvoLabel.replace(/^图/, "")}` : "粘贴的参考图";
        const made = await putBack(picture, name, reimported + 1, project);
        if (!made) continue;
        reimported += 1;
        Object.assign(reference, { id: made.id, name: made.title, src: made.src });
      } else continue;

      const found = slotFor(canvas, draft, reference);
      if (!found) continue;
      draft.references.push(...found.added);
      added.push(...found.added);
      tokens.set(id, promptMarker(found.slot.refId));
    }
    const text = tokens.size > 0 ? readPastedText(body, tokens) : "";
    return text.trim() ? { text, references: added, reimported } : null;
  }

  extend(cardOf(canvas), { promptRefsFromClipboardHtml });
}
