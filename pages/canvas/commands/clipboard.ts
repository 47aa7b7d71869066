import { withOwnReferences } from "../../../common/models/prompt-text";
import type { ClipboardData } from "../../../common/records/media";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { copyUnderWay, writeClipboard, writePicture } from "../../shell/clipboard";
import { overlaps, unionBox } from "../core/boxes";
import { type Canvas, extend } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { isSamePicture, readAsPng } from "../core/pixels";
import { setFields } from "../core/set-fields";
import type { CanvasEdge, CanvasNode, Point } from "../core/types";
import { inner } from "./inner";
import { TYPING } from "./keyboard";

interface OwnCopy {
  /** The selected nodes, and of selected groups their children, as they were. */
  nodes: CanvasNode[];
  children: Map<string, CanvasNode[]>;
  edges: CanvasEdge[];
}

declare module "../core/canvas" {
  interface Canvas {
    /** Answers whether the text reached the system clipboard. */
    copyPlainText(text: string): Promise<boolean>;
    clipboardSnapshot(): {
      text: string;
      stale: boolean;
      nodes: { id: string; title: string; kind: string; text: string }[];
    };
    /** The next canvas paste takes the system clipboard, not the copied nodes. */
    forgetOwnCopy(): void;
  }
}

const FRESH_MS = 300_000;
const STEP = 35;

/** Every system ends its lines in its own way. */
const plain = (text = "") => text.replaceAll("\r", "").trim();
const pad = (value: number) => String(value).padStart(2, "0");

/** The oldest way, which works where a page may not reach the clipboard. */
function copyByHand(text: string): boolean {
  const field = document.createElement("textarea");
  const focused = document.activeElement as HTMLElement | null;
  Object.assign(field, { value: text, readOnly: true });
  field.style.cssText = "position:fixed;left:-9999px";
  document.body.append(field);
  field.select();
  const copied = document.execCommand?.("copy") ?? false;
  field.remove();
  focused?.focus({ preventScroll: true });
  return copied;
}

export function installClipboard(canvas: Canvas) {
  const { state, page } = canvas;
  let own: OwnCopy | null = null;
  /** When a node's picture or text was put on the system clipboard; 0 when something else was copied since. */
  let stamp = 0;
  let copiedText = "";
  let copiedPicture: Blob | undefined;
  /** When the system clipboard would not take a copy: whatever it holds is older. */
  let refusedAt = 0;
  /** The last copy of nodes. They are there at once; a large photo takes seconds to reach the clipboard. */
  let copyOfNodes: Promise<unknown> | undefined;

  const isFresh = (time: number) => time > 0 && Date.now() - time < FRESH_MS;
  const textOf = (node: CanvasNode) => canvas.nodeTextPayload(node);

  async function copySelected() {
    const nodes = state.nodes.filter((node) => state.selected.has(node.id));
    if (nodes.length === 0) return;
    const chosen = new Set(nodes.map((node) => node.id));
    // In another project their connections could not be followed any more.
    const cloned = (some: CanvasNode[]) =>
      clonePlain(some.map((node) => withOwnReferences(canvas.scene, node)));
    own = {
      nodes: cloned(nodes.filter((node) => !chosen.has(node.parentId ?? ""))),
      children: new Map(
        nodes.filter(canvas.isGroup).map((group) => [group.id, cloned(canvas.groupChildren(group.id))]),
      ),
      edges: clonePlain(state.edges),
    };
    const copy = copyUnderWay(putOnClipboard(nodes));
    copyOfNodes = copy;
    canvas.toast(
      (await copy)
        ? "已复制图片到系统剪贴板（可直接发微信或按 Ctrl+V 粘贴）"
        : `已复制 ${nodes.length} 个节点，可按 Ctrl+V 粘贴`,
    );
  }

  /**
   * What other programs can use of the copied nodes; where that is nothing the clipboard is emptied, for whatever stood
   * there could be pasted into a prompt. Answers whether it is a picture.
   */
  async function putOnClipboard(nodes: CanvasNode[]): Promise<boolean> {
    const [first] = nodes;
    const { src } = first;
    forgetOwnCopy();
    if (nodes.length === 1 && first.type === "image" && src) {
      let drawn: Blob | undefined;
      const draw = async () => {
        drawn = await readAsPng(canvas, src);
        return drawn;
      };
      if (await writePicture(src, draw)) {
        copiedPicture = drawn ?? pictureIn(await readSystem());
        stamp = Date.now();
        return true;
      }
    }
    copiedText = nodes.length === 1 ? textOf(first) : "";
    if (copiedText) stamp = Date.now();
    if (!(await writeClipboard({ text: copiedText }))) refusedAt = Date.now();
    return false;
  }

  function forgetOwnCopy() {
    copyOfNodes = undefined;
    stamp = 0;
    copiedText = "";
    copiedPicture = undefined;
    refusedAt = 0;
  }

  /** What the program sees of the clipboard: the system's in a window of its own, else only what it has put there. */
  async function readSystem(): Promise<ClipboardData | undefined> {
    const answer = await canvas.bridge?.clipboard.read().catch(() => undefined);
    return answer?.ok ? answer.data : undefined;
  }

  function pictureIn(held: ClipboardData | undefined): Blob | undefined {
    if (!held?.image?.base64) return undefined;
    const bytes = Uint8Array.from(atob(held.image.base64), (letter) => letter.charCodeAt(0));
    return new Blob([bytes], { type: held.image.mime || "image/png" });
  }

  /** Whether the clipboard still holds what the copied nodes have put there. */
  const isOwnText = (text: string) => isFresh(stamp) && text !== "" && text === plain(copiedText);
  async function isOwnPicture(picture: Blob): Promise<boolean> {
    if (!picture.type.startsWith("image/")) return false;
    if (!copiedPicture) return isFresh(stamp) && !copiedText;
    return isSamePicture([picture, copiedPicture]).catch(() => false);
  }

  /** With its corner on the given point; else beside what was copied, or in the middle when that is out of sight. */
  function pasteOffset(nodes: CanvasNode[], anchor: Point | null): Point & { isBeside?: boolean } {
    const { left, top, right, bottom, centerX, centerY } = unionBox(nodes);
    if (anchor) return { x: anchor.x - left, y: anchor.y - top };
    const beside = { x: STEP + 5, y: STEP + 5 };
    const { width, height } = canvas.viewportBox();
    const center = canvas.viewportCenter();
    const away = (from: number, to: number, middle: number, size: number) =>
      size > 0 && (from > middle + size / state.zoom / 2 || to < middle - size / state.zoom / 2);
    const unseen =
      away(left + beside.x, right + beside.x, center.x, width) ||
      away(top + beside.y, bottom + beside.y, center.y, height);
    return unseen ? { x: center.x - centerX, y: center.y - centerY } : { ...beside, isBeside: true };
  }

  function pasteNodes(anchor: Point | null): boolean {
    if (!own || own.nodes.length === 0) return false;
    canvas.pushHistory();
    const { nodes, children } = own;
    const by = pasteOffset(nodes, anchor);
    const copied = new Map<string, CanvasNode>();
    function copy(node: CanvasNode, parentId: string | null | undefined, { x, y } = by) {
      const place = { x: Math.round(node.x + x), y: Math.round(node.y + y) };
      const group = canvas.nodeById(parentId);
      // A group would stretch to whatever lands elsewhere, and one of another project is not here.
      const isTakenIn = by.isBeside && canvas.isGroup(group) && overlaps(group!, { ...node, ...place });
      const made = canvas.copyNode(node, {
        ...place,
        isNew: true,
        title: node.title ? `${node.title} 副本` : node.title,
        parentId: isTakenIn ? parentId : null,
      });
      copied.set(node.id, made);
      return made;
    }
    const pasted = nodes.filter((node) => !canvas.isGroup(node)).map((node) => copy(node, node.parentId));
    for (const group of nodes.filter(canvas.isGroup)) {
      const frame = copy(group, null);
      const source = canvas.nodeById(group.id);
      const isHere = source && canvas.isGroup(source);
      const present = isHere ? canvas.groupChildren(group.id) : children.get(group.id);
      // The copied frame moves on with every paste, the children on the canvas do not.
      const shift = isHere ? { x: frame.x - source.x, y: frame.y - source.y } : by;
      const inside = (present ?? []).map((child) =>
        setFields(copy(child, null, shift), { parentId: frame.id }),
      );
      pasted.push(frame, ...inside);
    }
    state.nodes.push(...pasted);
    canvas.hooks.copied.run(copied, canvas.nodeById(nodes[0].id) ? state.edges : own.edges);
    for (const node of pasted)
      canvas.syncGroupBounds(canvas.isGroup(node) ? node : canvas.nodeById(node.parentId));
    state.selected = new Set(pasted.map((node) => node.id));
    // The next paste lands further along, not on top.
    for (const node of [...nodes, ...[...children.values()].flat()]) {
      node.x += STEP;
      node.y += STEP;
    }
    canvas.renderAll();
    canvas.hooks.changed.run(state);
    setTimeout(() => {
      for (const node of pasted) {
        node.isNew = false;
        canvas.nodeElement(node.id)?.classList.remove("is-new");
      }
    }, 220);
    canvas.toast(`已粘贴 ${pasted.length} 个节点`);
    return true;
  }

  /** A node of its own for what the clipboard held, selected alone; on top of another only where the user points. */
  function land(type: string, anchor: Point | null, fields: Partial<CanvasNode>, message: string) {
    page.pendingPosition = anchor;
    const node = canvas.addNode(type, { ...fields, silent: true, clear: true });
    if (!anchor) canvas.revealNode(node);
    page.pendingPosition = null;
    canvas.toast(message);
    return true;
  }

  async function pasteScreenshot(
    image: { base64: string; mime?: string },
    anchor: Point | null,
    owner: string,
  ) {
    const mime = image.mime || "image/png";
    const now = new Date();
    const title = `截图-${pad(now.getHours())}${pad(now.getMinutes())}${pad(now.getSeconds())}.png`;
    let src = `data:${mime};base64,${image.base64}`;
    const media = canvas.bridge?.media;
    // Inlined pictures would make the project too large to be saved.
    if (media) {
      try {
        const saving = media.save({ data: src, prefix: "screenshot", ext: ".png" });
        src = (await dataOf(saving, "截图没有保存到媒体库")).mediaUrl;
      } catch (error) {
        canvas.toast(failureOf(error).message || "截图没有保存到媒体库", "alert");
        return false;
      }
    }
    const fields: Partial<CanvasNode> = { title, src, status: "ready", mediaKind: "image" };
    return canvas.landIn(owner, "paste", () => land("image", anchor, fields, "已把截图粘贴到画布"));
  }

  function filesOf(event: ClipboardEvent | undefined): File[] {
    const data = event?.clipboardData;
    if (!data) return [];
    if (data.files.length > 0) return [...data.files];
    return [...data.items].filter((item) => item.kind === "file").flatMap((item) => item.getAsFile() ?? []);
  }

  function takes(event: ClipboardEvent | undefined): boolean {
    const target = event?.target;
    if (canvas.ui.state.route !== "canvas" || canvas.ui.modalRoot.hidden === false) return false;
    if (canvas.isCovered()) return false;
    if (!(target instanceof Element && target.closest(TYPING))) return true;
    // On a new canvas the conversation has the keyboard, and copied nodes bring its field nothing.
    const bringsNothing = filesOf(event).length === 0 && !event?.clipboardData?.getData("text/plain");
    return !!own && state.nodes.length === 0 && bringsNothing;
  }

  async function performPaste({
    event,
    anchor = null,
  }: {
    event?: ClipboardEvent;
    anchor?: Point | null;
  } = {}) {
    if (!takes(event)) return false;
    const owner = canvas.projectMark();
    // During a copy the event still brings what was there before.
    const copying = window.copyUnderWay;
    const brought = copying ? undefined : event;
    const files = filesOf(brought);
    const typed = plain(brought?.clipboardData?.getData("text/plain"));
    // It must be said before the first wait; what the canvas cannot use, the page cannot either.
    event?.preventDefault();
    const pasteOwn = () => canvas.landIn(owner, "paste", () => pasteNodes(anchor));
    if (copying && copying === copyOfNodes) return pasteOwn();
    await copying;
    if (own && (isFresh(refusedAt) || isOwnText(typed))) return pasteOwn();
    if (files.length > 0) {
      if (own && files.length === 1 && (await isOwnPicture(files[0]))) return pasteOwn();
      await canvas.importDroppedFiles(files, { customAnchor: anchor });
      return true;
    }
    const read = await readSystem();
    if (read?.files?.length) {
      await canvas.importDroppedFiles(read.files, { customAnchor: anchor });
      return true;
    }
    // A browser's tab pastes from a clipboard that the program does not see; what the program holds is older then.
    const isSeen = !typed || (!!read?.text && typed.startsWith(plain(read.text)));
    const held = isSeen ? read : undefined;
    const text = typed || plain(held?.text);
    const picture = pictureIn(held);
    const isOwn = picture && !text ? await isOwnPicture(picture) : !text || isOwnText(text);
    if (own && isOwn) return pasteOwn();
    if (held?.image?.base64) return pasteScreenshot(held.image, anchor, owner);
    if (text) {
      const height = Math.min(520, Math.max(175, 60 + 18 * text.split("\n").length));
      const fields = { title: "粘贴的文本", text, height };
      return canvas.landIn(owner, "paste", () =>
        land("text", anchor, fields, "已把剪贴板文本粘贴成文本节点"),
      );
    }
    canvas.toast("剪贴板里没有可粘贴的内容", "alert");
    return false;
  }

  extend(canvas, {
    async copyPlainText(text) {
      if (!text.trim()) return false;
      forgetOwnCopy();
      return (await copyUnderWay(writeClipboard({ text }))) || copyByHand(text);
    },
    forgetOwnCopy,
    clipboardSnapshot: () => ({
      text: copiedText,
      stale: !isFresh(stamp),
      nodes: (own?.nodes ?? [])
        .filter((node) => node.type === "text" || node.type === "table")
        .map((node) => ({
          id: node.id,
          title: node.title || (node.type === "table" ? "表格" : "文本"),
          kind: node.type,
          text: textOf(node),
        }))
        .filter((entry) => entry.text !== ""),
    }),
  });
  extend(inner(canvas), { copySelected, performPaste });

  document.addEventListener("paste", (event) => void performPaste({ event }));
  canvas.addActions.set("paste", () => {
    canvas.closeAddMenu();
    void performPaste({ anchor: page.pendingPosition ?? canvas.viewportCenter() });
  });
  canvas.commands.add({
    name: "copy",
    keys: ["Mod+C"],
    when: () => state.selected.size > 0,
    run: () => void copySelected(),
  });
  canvas.menuEntries.push(
    {
      action: "copy",
      label: "复制节点",
      icon: "copy",
      menu: "node",
      order: 130,
      run: () => void copySelected(),
    },
    {
      action: "paste",
      label: "粘贴",
      icon: "clipboard",
      menu: "canvas",
      order: 100,
      run: () => void performPaste({ anchor: page.pendingPosition }),
    },
  );
}
