/*
 * Gives the agent three tools over the local folder that a canvas is bound to: list its entries,
 * read a file's text in pieces, and bring a file into the canvas as a node. Each call takes the
 * root from its context and refuses without one. Read and import then go through `locate`, which
 * checks the path and classifies the file, and the kind chooses the branch: plain text comes from
 * the workspace, documents from the extractor, media is copied into the media folder. The helpers
 * `locate` and `documentText` report failure as a string, which the callers turn into a refusal.
 */
import { copyFile, mkdir } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { FileKind } from "../../common/records/folders";
import { cutTo, textOrNull, trimmedText } from "../../common/values";
import { classifyFileKind } from "../base/file-kinds";
import { mediaName } from "../base/media-names";
import { refusal } from "../base/tools/answers";
import { orderedBy } from "../base/tools/ordered-by";
import { readPiece } from "../base/tools/pieces";
import { defineTool, type ToolContext, type ToolDefinition, type ToolResult } from "../base/tools/record";
import type { DocumentReader } from "../documents/reader";
import { mediaAddress } from "../gateway/media-folder";
import type { WorkspaceManager } from "../workspace/guard";

/**
 * Compared with `>`, so a file of exactly this size still goes in.
 */
const MAX_IMPORT_BYTES = 1024 ** 3;
/** As much as a text that is brought in by hand. */
const MAX_CANVAS_TEXT_CHARS = 120_000;
/**
 * Asked of the workspace before filtering, while at most 200 entries are answered, so a filter by
 * kind has more to choose from than the caller's own limit.
 */
const LISTED = 500;
/** The chat passes on no more of a result. */
const READ_LIMIT = 11_500;
/**
 * Tested against the names of files only; directories are not held back by it.
 */
const HIDDEN = /^\.|^(?:desktop\.ini|thumbs\.db)$/i;
const MEDIA: readonly FileKind[] = ["image", "video", "audio"];

/**
 * Brings a loose argument into min..max. Whatever truncates to zero or is no number takes
 * `otherwise`, before the bounds apply. With (1, 200, 60): undefined gives 60, 0 gives 60, -5
 * gives 1, 2.9 gives 2 and 500 gives 200.
 */
const within = (value: unknown, min: number, max: number, otherwise: number) =>
  Math.min(max, Math.max(min, Math.trunc(Number(value)) || otherwise));

/**
 * `rel` is the path as the workspace answered it, not as the agent wrote it; `path` is the same
 * joined to the root; `size` is in bytes.
 */
interface Located {
  rel: string;
  path: string;
  size: number;
  kind: FileKind;
}

export interface FolderToolOptions {
  workspace: WorkspaceManager;
  documents: Pick<DocumentReader, "extractDocumentText">;
  log(line: string): void;
}

/** Cards that are laid before their pictures are seen would cover each other when those arrive. */
async function sizeOf(path: string): Promise<{ width?: number; height?: number }> {
  // The import stands inside the `try`, so a library that won't load ends like an unreadable
  // picture: no dimensions, and the import goes on without them. `autoOrient` gives width and
  // height after the EXIF rotation, as the picture is seen.
  try {
    const { default: sharp } = await import("../../host/sharp");
    return (await sharp(path).metadata()).autoOrient;
  } catch {
    return {};
  }
}

/** With which the agent looks into the local folder that the canvas is bound to. */
export function createFolderTools({ workspace, documents, log }: FolderToolOptions) {
  // A root that trims to nothing counts as no bound folder, and each tool refuses on it before any
  // file is looked at.
  const rootOf = (context: ToolContext) => trimmedText(context.workspaceRoot);

  // Turns an agent's path into a checked file, or into the text of a refusal; callers tell the two
  // apart with `typeof`. `notFile` is the caller's own wording for a directory. The joined path is
  // checked against the root once more, because `copyFile` and the extractor later take it
  // directly, without the workspace between.
  function locate(rel: string, root: string, notFile: string): Located | string {
    const found = workspace.stat(rel, { root });
    if (!found.ok) return found.error || `文件不可访问：${rel}`;
    if (found.data.type !== "file") return notFile;
    const path = join(root, found.data.rel);
    if (!workspace.isInside(root, path)) return "路径越界";
    return { rel: found.data.rel, path, size: found.data.size, kind: classifyFileKind(path) };
  }

  async function documentText(path: string): Promise<{ text: string; kind: string } | string> {
    try {
      // The `await` is needed: without it a rejected promise would leave the function past this
      // `catch`, and callers would get an exception instead of a message.
      return await documents.extractDocumentText(path);
    } catch (error) {
      return (error as Error).message || "文档解析失败";
    }
  }

  async function list(
    args: { rel?: string; depth?: number; kind?: string; limit?: number },
    context: ToolContext,
  ): Promise<ToolResult> {
    const root = rootOf(context);
    if (!root) return refusal("当前画布尚未绑定本地项目文件夹，无法浏览本地文件");
    const kind = trimmedText(args.kind).toLowerCase() || "all";
    const limit = within(args.limit, 1, 200, 60);
    const listing = workspace.list(trimmedText(args.rel) || ".", {
      root,
      depth: within(args.depth, 1, 3, 2),
      limit: LISTED,
    });
    if (!listing.ok) return refusal(listing.error || "列目录失败");
    const isWanted = (found: FileKind) =>
      kind === "all" || found === kind || (kind === "media" && MEDIA.includes(found));
    // Directories stay only under `all`, since they have no kind that a filter could match. Files
    // are classified by name alone, so listing opens none of them.
    const entries = listing.data.entries
      .map(({ rel, name, type, size, skipped }) =>
        type === "dir"
          ? { rel, name, type, kind: "dir" as const, size: 0, skipped: skipped === true }
          : { rel, name, type, kind: classifyFileKind(name), size },
      )
      .filter(({ name, kind: found }) =>
        found === "dir" ? kind === "all" : !HIDDEN.test(name) && isWanted(found),
      );
    // Either cut counts: the workspace stopped early, or more entries passed the filter than the
    // limit allows. So `total` may be 12 with `truncated` true, when further matches could lie
    // beyond the entries that were listed.
    const truncated = listing.data.truncated || entries.length > limit;
    const data = {
      root,
      rel: listing.data.rel,
      total: entries.length,
      truncated,
      entries: entries.slice(0, limit),
    };
    return { ok: true, data };
  }

  async function read(
    args: { rel: string; offset?: number; limit?: number },
    context: ToolContext,
  ): Promise<ToolResult> {
    const root = rootOf(context);
    if (!root) return refusal("当前画布尚未绑定本地项目文件夹，无法读取本地文件");
    const file = locate(args.rel, root, "只能读取普通文件，查看目录请用 folder_list_files");
    if (typeof file === "string") return refusal(file);
    if (MEDIA.includes(file.kind)) {
      return refusal(
        "这是图片/音视频媒体文件，无法直接按文本读取。请改用 folder_import_to_canvas 将它导入画布后再通过 canvas_get_node 查看或直接引用",
      );
    }
    // A plain zero is a valid offset here, so `within`, which replaces zero by its default, would
    // not serve as well.
    const offset = Math.max(0, Math.trunc(Number(args.offset)) || 0);
    const limit = within(args.limit, 1, 20_000, 12_000);
    if (file.kind !== "doc") {
      return readPiece(limit, READ_LIMIT, (length) => {
        const part = workspace.read(file.rel, { root, offset, limit: length });
        return part.ok ? { ok: true, data: part.data } : refusal(part.error || "读取文件失败");
      });
    }
    // Extracted once, ahead of `readPiece`, so that the callback below only cuts a text already in
    // memory, whatever length it is asked for.
    const document = await documentText(file.path);
    if (typeof document === "string") return refusal(document);
    return readPiece(limit, READ_LIMIT, (length) => {
      const text = cutTo(document.text.slice(offset), length);
      // Measured by the text really cut, not by the length asked for, so the next call neither
      // skips nor repeats. Of 30,000 characters, offset 12,000 with 11,000 returned gives
      // `nextOffset` 23,000. An offset past the end gives an empty text and null.
      const rest = offset + text.length < document.text.length;
      return {
        ok: true,
        data: {
          rel: file.rel,
          docKind: document.kind,
          text,
          totalChars: document.text.length,
          nextOffset: rest ? offset + text.length : null,
          truncated: rest,
        },
      };
    });
  }

  async function importMedia(file: Located, title: string, context: ToolContext): Promise<ToolResult> {
    const { rel, kind, path, size } = file;
    if (!context.mediaDir) return refusal("媒体目录未配置，无法导入媒体文件");
    if (size > MAX_IMPORT_BYTES) return refusal("文件超过 1 GB，无法导入画布");
    try {
      const extension = extname(path).toLowerCase();
      // `basename` removes a suffix only on an exact match, so it gets the extension in its
      // original case: `Shot.JPG` becomes `Shot` and `.jpg`. With the lowered one, `.JPG` would
      // stay in the name.
      const stored = mediaName(basename(path, extname(path)), extension);
      await mkdir(context.mediaDir, { recursive: true });
      // The copy comes before the node is written, so the node's `src` names a file that is
      // already there.
      await copyFile(path, join(context.mediaDir, stored));
      const mediaUrl = mediaAddress(stored);
      // Within this block `size` means the picture's dimensions and hides the byte count above,
      // which is why the limit is checked outside. Empty for video and audio, so the spread then
      // adds nothing to the node.
      const size = kind === "image" ? await sizeOf(path) : {};
      const ordered = orderedBy(context);
      const node = { kind, title, src: mediaUrl, status: "ready", imported: true, ordered, ...size };
      const written = await context.canvas.call("canvas_write_node", node);
      if (!written.ok) return refusal(written.error || "写入画布节点失败");
      // The id may stand on the answer itself or within its `data`; the first has precedence.
      const node_id = written.node_id ?? textOrNull(written.data?.node_id);
      return { ok: true, node_id, data: { rel, kind, title, mediaUrl, node_id } };
    } catch (error) {
      log(`[folderTools] 导入媒体失败：${(error as Error).message}`);
      return refusal((error as Error).message || "导入媒体文件失败");
    }
  }

  async function importText(
    file: Located,
    root: string,
    title: string,
    context: ToolContext,
  ): Promise<ToolResult> {
    let text: string;
    let total: number;
    if (file.kind === "doc") {
      const document = await documentText(file.path);
      if (typeof document === "string") return refusal(document);
      text = document.text.trim();
      total = text.length;
    } else {
      const part = workspace.read(file.rel, { root, offset: 0, limit: MAX_CANVAS_TEXT_CHARS });
      if (!part.ok) return refusal(part.error || "读取文本失败");
      text = part.data.text.trim();
      // Only the first piece of a plain text was read, so its own length can't tell whether
      // anything is left out. A document is extracted whole and counts itself.
      total = part.data.totalChars;
    }
    if (!text) return refusal("文档内容为空，无法导入文本节点");
    const content = cutTo(text, MAX_CANVAS_TEXT_CHARS);
    // False when everything fits, and spreading false adds no field to the answer. A document of
    // 150,000 characters gets the note; one of exactly 120,000 does not.
    const note =
      total > MAX_CANVAS_TEXT_CHARS &&
      `全文 ${total} 字，节点里只有前 ${content.length} 字；其余的用 folder_read_file 读取`;
    const node = { kind: "text", title, content };
    const written = await context.canvas.call("canvas_write_node", node);
    if (!written.ok) return refusal(written.error || "写入文本节点失败");
    const node_id = written.node_id ?? textOrNull(written.data?.node_id);
    return {
      ok: true,
      node_id,
      data: { rel: file.rel, kind: "text", title, node_id, ...(note && { note }) },
    };
  }

  async function importFile(
    args: { rel: string; title?: string },
    context: ToolContext,
  ): Promise<ToolResult> {
    const root = rootOf(context);
    if (!root) return refusal("当前画布尚未绑定本地项目文件夹");
    const file = locate(args.rel, root, "只能导入文件，不能导入目录");
    if (typeof file === "string") return refusal(file);
    // A blank title falls back to the file name, in composed Unicode form (NFC), since some file
    // systems hand out accents as separate characters.
    const title = trimmedText(args.title).slice(0, 80) || basename(file.path).normalize();
    if (MEDIA.includes(file.kind)) return importMedia(file, title, context);
    if (file.kind === "doc" || file.kind === "text") return importText(file, root, title, context);
    return refusal(`暂不支持导入此类型文件：${basename(file.path)}`);
  }

  // Schema for a path argument. The bounds and defaults in the schemas below repeat those that
  // `list`, `read` and `importFile` apply themselves, so both places have to change together.
  const rel = (desc: string) => ({ type: "string" as const, maxLength: 400, desc });
  const tools: ToolDefinition[] = [
    defineTool({
      name: "folder_list_files",
      title: "查看项目文件夹文件",
      description:
        "列出当前画布绑定的本地项目文件夹里的文件和目录，跳过依赖目录和敏感凭据。写脚本、找素材或产品文档前先调用它。",
      args: {
        rel: rel("相对路径，默认 ."),
        depth: { type: "number", min: 1, max: 3, desc: "层数，默认 2" },
        kind: {
          type: "string",
          enum: ["all", "media", "image", "video", "audio", "doc"],
          desc: "文件类型，默认 all",
        },
        limit: { type: "number", min: 1, max: 200, desc: "最多条数，默认 60" },
      },
      sideEffect: "none",
      inDramas: true,
      resultLimit: 10_000,
      run: list,
    }),
    defineTool({
      name: "folder_read_file",
      title: "读取项目文件夹文档",
      description:
        "只读读取项目文件夹里的文本（Markdown、TXT、CSV、JSON、脚本）或 .docx、.xlsx、.pptx、.pdf 的文字，适合产品卖点文档、脚本和设定。",
      args: {
        rel: { ...rel("相对路径，如 产品卖点.docx、KELVO.md"), required: true },
        offset: { type: "number", min: 0, desc: "从第几个字开始，默认 0" },
        limit: { type: "number", min: 1, max: 20_000, desc: "最多字数，默认 12000" },
      },
      sideEffect: "none",
      inDramas: true,
      resultLimit: READ_LIMIT,
      run: read,
    }),
    defineTool({
      name: "folder_import_to_canvas",
      title: "从项目文件夹导入到画布",
      description:
        "把绑定文件夹里的图片、视频、音频或文本文档导入当前画布成为节点；图片和视频返回的 node_id 可以直接作为生成的参考。",
      args: {
        rel: { ...rel("相对路径，如 assets/product.jpg"), required: true },
        title: { type: "string", maxLength: 80, desc: "节点标题，默认文件名" },
      },
      sideEffect: "canvas",
      countsAs: "new",
      inDramas: true,
      run: importFile,
    }),
  ];
  return { tools };
}
