/*
 * Lists the media and documents of one bound folder with optional small previews. A request is
 * matched to a folder, the folder is registered with the workspace and read through it, and the
 * entries then pass a chain of filters, a sort and a cut. Previews come last and are written into
 * the items that remain, so pictures beyond the cut are not decoded.
 */
import { extname, resolve } from "node:path";
import type {
  FolderAsset,
  FolderAssets,
  FolderAssetsRequest,
  FolderReply,
} from "../../common/records/folders";
import type { Pictures } from "../../host";
import { classifyFileKind } from "../base/file-kinds";
import type { WorkspaceManager } from "../workspace/guard";
import { type FolderList, isDirectory } from "./folder-list";

/**
 * Counts previews that were made; a picture that cannot be converted uses up none of them.
 */
const MAX_THUMBS = 30;
/** Pictures decoded side by side; more would keep the disk from everybody else. */
const THUMBS_AT_ONCE = 3;
/**
 * The kinds that the combined filter `media` stands for; other values of `kind` are compared
 * directly.
 */
const MEDIA = new Set(["image", "video", "audio"]);

interface FolderAssetsOptions {
  folders: FolderList;
  workspace: WorkspaceManager;
  pictures?: Pick<Pictures, "convert">;
}

/**
 * Looks at the entry's own name alone, so `.kelvo/project.md` passes although its directory starts
 * with a dot.
 */
const isHidden = (name: string) => name.startsWith(".") || /^(?:desktop\.ini|thumbs\.db)$/i.test(name);

/** The media and documents of a bound folder, the newest first. */
export function createFolderAssets({ folders, workspace, pictures }: FolderAssetsOptions) {
  // Fills `thumb` in the given items and returns nothing; without a converter the items keep their
  // empty text.
  async function addThumbs(items: FolderAsset[]) {
    const waiting = items.filter(({ kind, ext }) => kind === "image" && ext !== ".svg");
    let made = 0;
    while (pictures && waiting.length > 0 && made < MAX_THUMBS) {
      // The batch shrinks near the limit: with 29 made, `Math.min(3, 1)` takes one more. After
      // failures the loop goes on with the pictures still waiting.
      const batch = waiting.splice(0, Math.min(THUMBS_AT_ONCE, MAX_THUMBS - made));
      await Promise.all(
        batch.map(async (item) => {
          // Caught for each picture, since one rejection would make `Promise.all` reject and the
          // whole listing with it.
          try {
            const jpeg = await pictures.convert(item.absPath, { width: 96, format: "jpeg", quality: 72 });
            item.thumb = `data:image/jpeg;base64,${jpeg.toString("base64")}`;
            made += 1;
          } catch {
            // No picture after all: it is listed without one.
          }
        }),
      );
    }
  }

  return async function listAssets(request: FolderAssetsRequest): Promise<FolderReply<FolderAssets>> {
    const folder = folders.find(request.folderId);
    if (!folder) return { ok: false, error: "找不到指定文件夹" };
    const { id, name, rootPath } = folder;
    if (!isDirectory(rootPath)) return { ok: false, error: `本地目录不存在：${rootPath}` };
    workspace.register(rootPath);
    const listed = workspace.list(request.rel || ".", { root: rootPath, depth: 3, limit: 600 });
    if (!listed.ok) return { ok: false, error: listed.error || "读取目录失败" };

    const wanted = String(request.kind || "all").toLowerCase();
    // Matched against the path below the folder, so " SUB " becomes "sub" and finds `sub/plan.pdf`
    // by its directory.
    const query = String(request.query ?? "")
      .trim()
      .toLowerCase();
    const found = listed.data.entries
      .filter((entry) => entry.type === "file" && !isHidden(entry.name))
      .map(
        (entry): FolderAsset => ({
          name: entry.name,
          rel: entry.rel,
          absPath: resolve(rootPath, entry.rel),
          kind: classifyFileKind(entry.name),
          ext: extname(entry.name).toLowerCase(),
          size: entry.size,
          mtimeMs: entry.mtimeMs,
          thumb: "",
        }),
      )
      .filter(({ kind }) => kind !== "other")
      .filter(({ kind }) => wanted === "all" || (wanted === "media" ? MEDIA.has(kind) : kind === wanted))
      .filter(({ rel }) => rel.toLowerCase().includes(query))
      .filter(({ absPath }) => workspace.isInside(rootPath, absPath));
    const { compare } = new Intl.Collator();
    // Equal times give 0, which is falsy, and the path then settles the order.
    found.sort((a, b) => b.mtimeMs - a.mtimeMs || compare(a.rel, b.rel));

    // A missing, zero or unreadable limit becomes 80, -5 becomes 1 and 999 becomes 200. `total`
    // below still counts the matches before this cut.
    const limit = Math.min(200, Math.max(1, Math.trunc(Number(request.limit)) || 80));
    const items = found.slice(0, limit);
    if (request.includeThumbs !== false) await addThumbs(items);
    return { ok: true, data: { folderId: id, folderName: name, rootPath, total: found.length, items } };
  };
}
