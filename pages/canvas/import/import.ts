import { HEIC_REFUSED, type ImportedItem, isHeic, type MediaFileKind } from "../../../common/records/media";
import { isRunning } from "../../../common/records/node-status";
import { cutTo, failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { storeMedia } from "../../store-media";
import { giveUp } from "../commands/node-text";
import { overlaps } from "../core/boxes";
import { type Canvas, extend } from "../core/canvas";
import { MEDIA_MAX_SIDE, NODE_HEADING } from "../core/constants";
import type { MediaSize } from "../core/media-size";
import { freePlace } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasNode, Point } from "../core/types";
import { revealMedium } from "../generation/landing";
import { dropKindOf, type FileEntry, isPlainText } from "./files";

export type ImportResult =
  | { ok: true; kind: MediaFileKind; title: string; src: string }
  | { ok: true; kind: "document"; title: string; text: string; docKind: string }
  | { ok: false; error: string };

type Imported = Extract<ImportResult, { ok: true }>;

export interface DropPlace {
  /** The drop point on the screen. */
  clientX?: number;
  clientY?: number;
  /** The node on which the files were dropped. */
  intoNodeId?: string;
  /** A world point. */
  customAnchor?: Point | null;
  /** Whoever asked goes on where they are: neither the view nor the selection follows the files. */
  isAside?: boolean;
}

export type LocalPath = string | { path: string; name?: string; type?: string };

declare module "../core/canvas" {
  interface Canvas {
    /** Brings a file in without making a node; a failure is an answer, too. */
    importSingleFile(file: FileEntry): Promise<ImportResult>;
    /** Puts files on the canvas, or into the node under them; answers how many nodes received something. */
    importDroppedFiles(files: (FileEntry | null | undefined)[], place?: DropPlace): Promise<number>;
    /** The same for files that another page only knows by their paths. */
    importLocalPaths(paths: LocalPath | LocalPath[]): Promise<number>;
  }
}

const MAX_TEXT = 120_000;
const CELL = { width: 380, height: 330 };
const CLEARANCE = 20;
/** As high as a row becomes. */
const UPRIGHT = MEDIA_MAX_SIDE + NODE_HEADING + CLEARANCE;
/** A long film is on its way for a while. */
const NOTICE_MS = 2000;

const columnsFor = (count: number) => (count <= 4 ? Math.min(count, 2) : 3);

const rowOf = (index: number, count: number) => Math.floor(index / columnsFor(count));

/** How far the point of one of several files lies from that of the first. */
const gridOffset = (index: number, count: number): Point => ({
  x: (index % columnsFor(count)) * CELL.width,
  y: rowOf(index, count) * CELL.height,
});

/** The nodes of one import by their rows, each with how far it had to make way. */
type Rows = { ids: string[]; sunk: number }[];

const isSubject = ({ type }: CanvasNode) => type === "subject";

const textHeight = (text: string) => Math.min(520, Math.max(175, 60 + 18 * text.split("\n").length));

export function installImport(canvas: Canvas) {
  const { state } = canvas;

  const asDocument = (title: string, text: string, docKind: string): ImportResult =>
    text.trim()
      ? { ok: true, kind: "document", title, text: cutTo(text, MAX_TEXT), docKind }
      : { ok: false, error: `${title} 里没有可用的文字` };

  const fromItem = (title: string, item: ImportedItem): ImportResult => {
    if (!item.ok) return item;
    if (item.kind === "document") return asDocument(title, item.text, item.docKind);
    return { ok: true, kind: item.kind, title, src: item.mediaUrl };
  };

  /** Without a path the page must read the file itself. */
  async function readHere(file: File, kind: Exclude<ReturnType<typeof dropKindOf>, "">) {
    const { name: title } = file;
    const ext = title.slice(title.lastIndexOf("."));
    if (kind === "document") {
      if (isPlainText(title)) return asDocument(title, await file.text(), "");
      return {
        ok: false,
        error: `${title} 需要在桌面版里导入（浏览器环境不能解析 PDF/Office 文档）`,
      } as const;
    }
    if (file.size === 0) return { ok: false, error: "没有拿到文件内容" } as const;
    return { ok: true, kind, title, src: await storeMedia(canvas, file, { prefix: kind, ext }) } as const;
  }

  async function importSingleFile(file: FileEntry): Promise<ImportResult> {
    const notice = setInterval(() => canvas.toast(`正在导入 ${file.name}…`), NOTICE_MS);
    try {
      const result = await take(file);
      // A Mac writes the é of a file's name in two signs, and people type one.
      return result.ok ? { ...result, title: result.title.normalize() } : result;
    } finally {
      clearInterval(notice);
    }
  }

  async function take(file: FileEntry): Promise<ImportResult> {
    if (isHeic(file)) return { ok: false, error: HEIC_REFUSED };
    const kind = dropKindOf(file);
    if (!kind) return { ok: false, error: `${file.name || "这个文件"} 类型不支持` };
    const { bridge } = canvas;
    const path = ("path" in file && file.path) || (file instanceof File && bridge?.pathForFile(file)) || "";
    if (path && bridge) {
      const failure = kind === "document" ? "文档解析失败" : "导入失败";
      const { items } = await dataOf(bridge.media.importFiles({ paths: [path] }), failure);
      return fromItem(file.name, items[0]);
    }
    if (!(file instanceof File)) return { ok: false, error: "没有拿到文件内容" };
    return readHere(file, kind);
  }

  /** Fails for a file that nothing can open. What the page cannot play may still be worked on. */
  async function measure(result: Imported): Promise<MediaSize | undefined> {
    if (result.kind === "document") return undefined;
    const { src, kind } = result;
    const size = kind === "audio" ? null : await canvas.probeMediaSize(src, kind === "video");
    if (size !== null) return size;
    const isPicture = kind === "image";
    const answer = isPicture
      ? undefined
      : await canvas.bridge?.videoTools.probe({ url: src }).catch(() => undefined);
    if (!isPicture && (!answer || answer.ok || answer.error.code !== "BAD_MEDIA"))
      return kind === "video" && answer?.ok ? answer.data : undefined;
    await canvas.bridge?.media.discard({ mediaUrl: src }).catch(() => undefined);
    throw new Error(`${isPicture ? "图片" : "文件"}已损坏，打不开`);
  }

  function takes(node: CanvasNode, { kind }: Imported) {
    if (kind === "document") return node.type === "text";
    // What it is generating would replace any file that it takes in meanwhile.
    return (node.type === kind && !isRunning(node)) || (kind === "image" && isSubject(node));
  }

  /** Answers whether the node has changed. */
  function fill(node: CanvasNode, result: Imported, size?: MediaSize): boolean {
    const { title } = result;
    canvas.pushHistory();
    if (result.kind === "document") {
      setFields(node, { text: result.text, title });
      return true;
    }
    const { src, kind } = result;
    if (isSubject(node)) {
      if (!node.plevikSlot) return canvas.addSubjectMembers(node, [{ src, name: title }], true).length > 0;
      canvas.setPlevikSlotImage(node, src, title, { skipRender: true });
      return true;
    }
    const { durationSec = 0 } = size ?? {};
    if (node.status === "error") setFields(node, giveUp(node));
    canvas.putMedium(node, { src, title, status: "ready", mediaKind: kind, durationSec, imported: true });
    revealMedium(node);
    return true;
  }

  /** A new node of its own. */
  function create(result: Imported, point: Point, size?: MediaSize): CanvasNode {
    canvas.pushHistory();
    const type = result.kind === "document" ? "text" : result.kind;
    const { width, height } = canvas.kinds.get(type);
    const place = { x: Math.round(point.x - width / 2), y: Math.round(point.y - height / 2) };
    const { durationSec = 0 } = size ?? {};
    const content: Partial<CanvasNode> =
      result.kind === "document"
        ? { text: result.text, height: textHeight(result.text) }
        : { src: result.src, status: "ready", mediaKind: result.kind, durationSec, imported: true };
    const node = canvas.addNode(type, {
      title: result.title,
      ...place,
      ...content,
      within: true,
    }) as CanvasNode;
    if (size) canvas.setMediaNodeDisplaySize(node, size.width, size.height);
    return node;
  }

  /** An upright picture is taller than a cell of the grid; the row below it makes room, and stays a row. */
  function lineUp(node: CanvasNode, rows: Rows, at: number) {
    rows[at] ??= { ids: [], sunk: 0 };
    const row = rows[at];
    node.y += row.sunk;
    row.ids.push(node.id);
    const nodesOf = (some: Rows) => some.flatMap(({ ids }) => ids).flatMap((id) => canvas.nodeById(id) ?? []);
    const inTheWay = nodesOf(rows.slice(0, at)).filter((above) => overlaps(above, node));
    const sinks = Math.max(
      0,
      ...inTheWay.map(({ y, height }) => Math.round(y + height + CLEARANCE) - node.y),
    );
    for (const one of nodesOf([row])) one.y += sinks;
    row.sunk += sinks;
  }

  /** The first point of a grid of files that covers nothing, as near to the given corner as there is room. */
  function freeAnchor(count: number, corner: (width: number, height: number) => Point): Point {
    const rows = rowOf(count - 1, count) + 1;
    const width = columnsFor(count) * CELL.width;
    const grid = { ...corner(width, rows * CELL.height), width, height: rows * UPRIGHT };
    const { x, y } = freePlace(grid, canvas.visibleNodes());
    return { x: Math.round(x + CELL.width / 2), y: Math.round(y + CELL.height / 2) };
  }

  function anchorFor(count: number, into: boolean, { clientX, clientY, customAnchor }: DropPlace): Point {
    if (customAnchor) return { ...customAnchor };
    if (clientX !== undefined && clientY !== undefined) return canvas.toWorld(clientX, clientY);
    const { x, y } = canvas.viewportCenter();
    if (into) return { x, y };
    return freeAnchor(count, (width, height) => ({ x: x - width / 2, y: y - height / 2 }));
  }

  /** `fresh` are the nodes that hold something for the first time. */
  function report(fresh: CanvasNode[], filled: CanvasNode | undefined) {
    const told: string[] = [];
    if (filled?.type === "subject") {
      const count = filled.members?.length ?? 0;
      told.push(`已放入「${filled.title}」${count ? `（共 ${count} 张）` : ""}`);
    } else if (filled && !fresh.includes(filled)) told.push(`已替换「${filled.title}」`);
    if (fresh.length > 0) {
      const isText = fresh.every((node) => node.type === "text");
      told.push(`已导入 ${fresh.length} ${isText ? "份文档" : "个素材到画布"}`);
    }
    canvas.toast(told.join("，"));
  }

  async function importDroppedFiles(given: (FileEntry | null | undefined)[], place: DropPlace = {}) {
    const files = given.filter((file): file is FileEntry => !!file);
    if (files.length === 0) return 0;
    const owner = canvas.projectMark();
    const into = canvas.nodeById(place.intoNodeId)?.id;
    const findAnchor = () => anchorFor(files.length, !!into, place);
    const isPlaced = !!place.customAnchor || place.clientX !== undefined;
    // The free place is looked for when there is something to put there: other files may have come meanwhile.
    let anchor = isPlaced ? findAnchor() : undefined;
    const rows: Rows = [];
    const failures: string[] = [];
    let filled = "";
    let wasEmpty = false;
    /** What a card does not take, or has no room for any more, stands beside it. */
    const rest: { anchor?: Point; count: number } = { count: 0 };

    for (const [index, file] of files.entries()) {
      try {
        const result = await importSingleFile(file);
        if (!result.ok) throw new Error(result.error);
        const size = await measure(result);
        await canvas.landIn(owner, "import", () => {
          const target = canvas.nodeById(into);
          const isFull = target && filled === target.id && (!isSubject(target) || !!target.plevikSlot);
          if (target && !isFull && takes(target, result)) {
            wasEmpty = !target.src && !target.text;
            filled = fill(target, result, size) ? target.id : filled;
            return;
          }
          const [at, count] = target ? [rest.count, files.length - (filled ? 1 : 0)] : [index, files.length];
          if (target) {
            rest.count += 1;
            rest.anchor ??= freeAnchor(count, () => target);
          } else anchor ??= findAnchor();
          const { x, y } = (target ? rest.anchor : anchor) as Point;
          const offset = gridOffset(at, count);
          lineUp(create(result, { x: x + offset.x, y: y + offset.y }, size), rows, rowOf(at, count));
        });
      } catch (error) {
        const [name, reason] = [file.name || "文件", failureOf(error).message || "读取失败"];
        failures.push(reason.startsWith(name) ? reason : `${name}：${reason}`);
      }
    }

    const created = rows.flatMap(({ ids }) => ids);
    if (created.length > 0 || filled) {
      await canvas.workIn(owner, () => {
        const nodes = created.map(canvas.nodeById).filter((node) => node !== undefined);
        const target = canvas.nodeById(filled);
        const shown = target ?? nodes.at(-1);
        if (!shown) return;
        if (!place.isAside) {
          state.selected = new Set([shown.id]);
          state.generationClosedFor = null;
        }
        canvas.renderAll();
        // What nobody has placed had to make way for what was there.
        if (!isPlaced && !place.isAside) canvas.revealNode(shown);
        report(target && wasEmpty && !isSubject(target) ? [target, ...nodes] : nodes, target);
      });
    }
    const more = failures.length > 1 ? `（另有 ${failures.length - 1} 个文件没有导入）` : "";
    if (failures.length > 0) canvas.toast(failures[0] + more, "alert");
    return created.length + (filled ? 1 : 0);
  }

  function entryOf(given: LocalPath): FileEntry | undefined {
    const {
      path,
      name,
      type = "",
    } = typeof given === "string" ? ({ path: given } as Exclude<LocalPath, string>) : given;
    const whole = String(path ?? "").trim();
    return whole ? { path: whole, name: name || whole.split(/[\\/]/).at(-1) || whole, type } : undefined;
  }

  extend(canvas, {
    importSingleFile,
    importDroppedFiles,
    importLocalPaths: (paths) => importDroppedFiles([paths].flat().map(entryOf)),
  });
}
