/*
 * Confines file operations to a list of authorised folders that is held in memory and shared by
 * all methods of one manager. A typical call picks a folder with rootFor, turns the given path
 * into a checked real path with vet, looks at it with statOf and only then reads or writes.
 * Helpers inside throw, and answer or a local catch turns that into a refusal, so callers test ok
 * instead of catching. Edits, atomic writes, backups, path rules and the search itself come from
 * the neighbouring modules. Relative paths belong to the folder registered first, so the order of
 * registration matters.
 */
import { isUtf8 } from "node:buffer";
import { readFileSync, realpathSync, type Stats, statSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { decodeText } from "../../common/decode-text";
import { cutTo, failureOf, reasonOf, trimmedText } from "../../common/values";
import { applyEdits, atomicWrite, backUp, type DiffSummary, diffSummary, type WorkspaceEdit } from "./edits";
import {
  contains,
  isAbsolutePath,
  isDeniedName,
  isSkippedDir,
  MAX_WALK_DEPTH,
  pathKey,
  realpathLoose,
  relativeTo,
} from "./paths";
import { entriesOf, type SearchMatch, searchFolder } from "./search";

/** An authorised folder: its real path and its name. */
export interface WorkspaceRoot {
  /**
   * Links are already resolved here; the containment checks compare real paths against it.
   */
  root: string;
  name: string;
}

export interface WorkspaceRefusal {
  ok: false;
  error: string;
}
export type WorkspaceReply<Data> = { ok: true; data: Data } | WorkspaceRefusal;

export interface WorkspaceEntry {
  name: string;
  /**
   * Relative to the authorised folder, even when a folder below it was listed.
   */
  rel: string;
  type: "dir" | "file";
  /**
   * Zero, like mtimeMs, when the entry could not be examined.
   */
  size: number;
  mtimeMs: number;
  /** A heavy folder, listed and not entered. */
  skipped?: true;
}

export interface WorkspaceManagerOptions {
  allowList?: string[];
  /** Most characters that one `read` gives. */
  maxReadBytes?: number;
  /**
   * Counted in bytes, for files that `read` and `patch` open and for the content that `write`
   * takes. Zero, negative or non-numeric values give the default.
   */
  maxFileBytes?: number;
  log?: (line: string) => void;
}

/** The folder in which the caller works; absent: the first authorised one. */
interface InRoot {
  /**
   * Must be absolute. A folder below an authorised one is accepted, but stands for the innermost
   * authorised folder around it, so relative paths start there.
   */
  root?: string;
}

export type WorkspaceManager = ReturnType<typeof createWorkspaceManager>;

const refusal = (error: unknown): WorkspaceRefusal => ({
  ok: false,
  error: reasonOf(error),
});

/**
 * The work must be synchronous: a promise would be wrapped as data at once and its rejection would
 * escape the catch.
 */
function answer<Data>(work: () => Data): WorkspaceReply<Data> {
  try {
    return { ok: true, data: work() };
  } catch (error) {
    return refusal(error);
  }
}

const positive = (value: unknown, fallback: number) => (Number(value) > 0 ? Number(value) : fallback);
/**
 * A whole number from 1 to most. With a fallback of 300 and a most of 5000, 0 and text that is no
 * number give 300, 2.9 gives 2, -3 gives 1 and 9000 gives 5000.
 */
const within = (value: unknown, fallback: number, most: number) =>
  Math.min(most, Math.max(1, Math.trunc(Number(value)) || fallback));

/** Nothing lies below a file, nor where a link leads to itself. */
function statOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch (error) {
    const { code } = failureOf(error);
    // A plainly missing entry has already answered undefined through throwIfNoEntry. Other
    // failures, such as denied access, go on, so that they are not taken for a missing file.
    if (code === "ENOTDIR" || code === "ELOOP") return undefined;
    throw error;
  }
}

const NOTHING_REGISTERED = "工作区未授权：尚未登记任何目录";

/**
 * The gate to the user's authorised folders. Paths come from language models: each one is judged as written and
 * again where its links lead, before anything touches the disk. Every operation answers; none throws.
 */
export function createWorkspaceManager(options: WorkspaceManagerOptions = {}) {
  const { log = () => undefined } = options;
  const maxReadBytes = positive(options.maxReadBytes, 200_000);
  const maxFileBytes = positive(options.maxFileBytes, 2_000_000);
  // The first entry serves relative paths. The array is changed in place, never replaced, because
  // all the functions below close over it.
  const roots: WorkspaceRoot[] = [];

  function addRoot(path: string): WorkspaceRoot | null {
    const whole = resolve(path);
    // resolve turns an empty path into the current working directory, so without the first test an
    // empty entry would authorise that folder.
    if (!path || !statOf(whole)?.isDirectory()) return null;
    const root = realpathSync(whole);
    // Compared by real path, so registering a folder again through a link gives the known record
    // and no second one.
    const known = roots.find((record) => pathKey(record.root) === pathKey(root));
    if (known) return known;
    const record = { root, name: basename(root) || root };
    roots.push(record);
    return record;
  }

  /** The authorised folder that holds the path, the innermost of several. */
  function pickRoot(path: string): WorkspaceRoot | undefined {
    if (!isAbsolutePath(path)) return roots[0];
    const real = realpathLoose(path);
    // A path has to lie in the root both as written and with links resolved. Roots that hold the
    // same path are nested, so the longest is the innermost: of /w and /w/sub, the second serves
    // /w/sub/x. filter makes a new array, so the sort leaves the order of registration alone.
    return roots
      .filter(({ root }) => contains(root, path) && contains(root, real))
      .sort((a, b) => b.root.length - a.root.length)[0];
  }

  function scopedRoot(root: unknown): WorkspaceRoot {
    const path = trimmedText(root);
    if (roots.length === 0) throw new Error(NOTHING_REGISTERED);
    // pickRoot would answer a relative path with the first root, and a mistaken name would then
    // quietly work in the wrong folder.
    const record = isAbsolutePath(path) ? pickRoot(path) : undefined;
    if (!record) throw new Error(`工作区未授权：${path}`);
    return record;
  }

  function rootFor(rel: unknown, root: unknown): WorkspaceRoot {
    // A named root wins. Without one, an absolute path finds its own folder and a relative one
    // goes to the first.
    if (trimmedText(root)) return scopedRoot(root);
    if (roots.length === 0) throw new Error(NOTHING_REGISTERED);
    const record = pickRoot(trimmedText(rel));
    if (!record) throw new Error(`路径越界：${trimmedText(rel)}`);
    return record;
  }

  /** The real path that the rest of the operation works on. */
  function vet({ root }: WorkspaceRoot, rel: unknown, mode: "read" | "write") {
    // A missing path means the root itself, but a blank one is an error; `list` therefore puts "."
    // in place of blank text beforehand.
    const text = rel === undefined || rel === null ? "." : String(rel).trim();
    if (!text) throw new Error("缺少文件路径");
    if (text.includes("\0")) throw new Error("路径非法");
    // join folds "..", so with the root /w the path "../x" becomes /x and fails the containment
    // check below.
    const written = isAbsolutePath(text) ? resolve(text) : join(root, text);
    const path = realpathLoose(written);
    // The first test stops paths that climb out, the second those that a link leads out.
    if (!contains(root, written) || !contains(root, path)) throw new Error(`路径越界：${text}`);
    // Judged on the real path, so a link with a harmless name does not open a credential file.
    if (isDeniedName(path)) {
      throw new Error(mode === "write" ? "该文件被策略禁止写入" : "该文件被策略禁止读取");
    }
    // A folder that was renamed, or whose drive was taken out, is not made anew in its old place.
    if (mode === "write" && !statOf(root)) throw new Error(`目录不存在：${root}`);
    // Callers must go on with this path and not with the given text, which is kept for messages.
    // rel follows the real path too, so a link alias.txt to a.txt is reported as a.txt.
    return { path, rel: relativeTo(root, path), text };
  }

  function walk(root: string, folder: string, depth: number, limit: number) {
    const entries: WorkspaceEntry[] = [];
    const { compare } = new Intl.Collator();

    /** False when the limit ended the walk. */
    function enter(path: string, level: number): boolean {
      // An entry that is a symbolic link is neither of the two, so links are left out and the walk
      // can neither leave the folder through one nor run in a circle.
      const found = entriesOf(path).filter((entry) => entry.isDirectory() || entry.isFile());
      found.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name));
      // every stops at the first false, and that false passes up through all levels, which ends
      // the whole walk.
      return found.every((entry) => {
        // Tested before an entry is added, so a folder with exactly as many entries as the limit
        // is not reported as truncated.
        if (entries.length >= limit) return false;
        const whole = join(path, entry.name);
        const isDirectory = entry.isDirectory();
        const skipped = isDirectory && isSkippedDir(entry.name);
        let stats: Stats | undefined;
        try {
          stats = statOf(whole);
        } catch {
          // It is listed all the same.
        }
        entries.push({
          name: entry.name,
          rel: relativeTo(root, whole),
          type: isDirectory ? "dir" : "file",
          size: stats?.size ?? 0,
          mtimeMs: Math.round(stats?.mtimeMs ?? 0),
          ...(skipped && { skipped }),
        });
        // True means go on with the next sibling. A folder is entered right after it was listed,
        // so its content stands directly behind it.
        return !isDirectory || skipped || level >= depth || enter(whole, level + 1);
      });
    }

    const truncated = !enter(folder, 1);
    return { entries, truncated };
  }

  // A zero byte marks a file as binary. Reading may decode other encodings, while patching insists
  // on UTF-8, where decoding and writing back keep the untouched parts as they were.
  function textFile(path: string, mode: "read" | "patch"): string {
    const bytes = readFileSync(path);
    // Text of another encoding can be shown, but writing it back would garble the whole file.
    const closed = bytes.includes(0) || (mode === "patch" && !isUtf8(bytes));
    if (closed) throw new Error(mode === "patch" ? "二进制文件不支持修改" : "二进制文件不支持读取");
    return mode === "patch" ? bytes.toString() : decodeText(bytes);
  }

  for (const entry of Array.isArray(options.allowList) ? options.allowList : []) {
    try {
      // addRoot answers null for a path that is empty, missing or no folder, and throws for other
      // failures; either way the remaining entries are still tried.
      if (!addRoot(trimmedText(entry))) log(`[workspace] 忽略无效授权目录：${entry}`);
    } catch {
      log(`[workspace] 忽略无效授权目录：${entry}`);
    }
  }

  return {
    register(rootPath: string): ({ ok: true } & WorkspaceRoot) | WorkspaceRefusal {
      const path = trimmedText(rootPath);
      if (!path) return refusal("缺少工作区路径");
      try {
        // addRoot also answers a folder that is already known; only a longer list shows that a new
        // one was added and is worth a log line.
        const before = roots.length;
        const record = addRoot(path);
        // Null does not tell a missing path from a file, so the path is looked at once more to
        // choose the message.
        if (!record) return refusal(statOf(resolve(path)) ? `不是目录：${path}` : `目录不存在：${path}`);
        if (roots.length > before) log(`[workspace] 已授权工作区：${record.root}`);
        return { ok: true, ...record };
      } catch {
        return refusal(`无法登记工作区：${path}`);
      }
    },

    unregister(rootPath: string): { ok: true; removed: boolean } | WorkspaceRefusal {
      const path = trimmedText(rootPath);
      if (!path) return refusal("缺少工作区路径");
      // Both the path as written and its real form are compared, so a folder can be removed by its
      // link, or by its stored path after it has vanished from disk.
      const keys = [resolve(path), realpathLoose(path)].map(pathKey);
      const kept = roots.filter(({ root }) => !keys.includes(pathKey(root)));
      const removed = kept.length < roots.length;
      roots.splice(0, roots.length, ...kept);
      return { ok: true, removed };
    },

    // Copies, so that a caller cannot change the records that the checks rely on.
    listRoots: (): WorkspaceRoot[] => roots.map((record) => ({ ...record })),

    // Answers the authorised folder around the path, not the path itself. Inside these methods a
    // bare resolve is still the one of node:path.
    resolve(rootPath: string): { ok: true; root: string } | WorkspaceRefusal {
      if (!trimmedText(rootPath)) return refusal("缺少工作区路径");
      try {
        return { ok: true, root: scopedRoot(rootPath).root };
      } catch (error) {
        return refusal(error);
      }
    },

    list(rel?: string, { root, depth, limit }: InRoot & { depth?: number; limit?: number } = {}) {
      return answer(() => {
        const record = rootFor(rel, root);
        const target = vet(record, trimmedText(rel) || ".", "read");
        const stats = statOf(target.path);
        if (!stats) throw new Error(`路径不存在：${target.text}`);
        if (!stats.isDirectory()) throw new Error("只能列举目录");
        const walked = walk(
          record.root,
          target.path,
          within(depth, 1, MAX_WALK_DEPTH),
          within(limit, 300, 5000),
        );
        return { root: record.root, rel: target.rel, ...walked };
      });
    },

    read(rel: string, { root, offset, limit }: InRoot & { offset?: number; limit?: number } = {}) {
      return answer(() => {
        const target = vet(rootFor(rel, root), rel, "read");
        const stats = statOf(target.path);
        if (!stats) throw new Error(`文件不存在：${target.text}`);
        if (stats.isDirectory()) throw new Error("这是目录，请改用 list");
        if (!stats.isFile()) throw new Error("只能读取普通文件");
        // Checked before the file is loaded, because even a small piece needs the whole file in
        // memory: offsets count decoded characters.
        if (stats.size > maxFileBytes) {
          throw new Error(
            `文件过大（${stats.size} 字节，上限 ${maxFileBytes}），请改用 search 或 patch 定位`,
          );
        }
        const whole = textFile(target.path, "read");
        const from = Math.max(0, Math.trunc(Number(offset)) || 0);
        // The limit counts characters, despite the name maxReadBytes. cutTo may give one less than
        // asked, so the next offset comes from the actual length.
        const text = cutTo(whole.slice(from), within(limit, maxReadBytes, maxReadBytes));
        // With 10 characters and a limit of 8 the first piece ends at 8, which becomes nextOffset;
        // the second ends at 10 and gives null. An offset beyond the end gives empty text and no
        // next offset.
        const end = from + text.length;
        const truncated = end < whole.length;
        return {
          rel: target.rel,
          text,
          totalChars: whole.length,
          nextOffset: truncated ? end : null,
          truncated,
          bytes: stats.size,
        };
      });
    },

    async search(
      query: string,
      {
        root,
        maxResults,
        glob,
        signal,
      }: InRoot & { maxResults?: number; glob?: string; signal?: AbortSignal } = {},
    ): Promise<
      WorkspaceReply<{ matches: SearchMatch[]; truncated: boolean; scanned: number; root: string }>
    > {
      // answer does not wait for promises, so the search catches for itself; the await in the
      // return keeps a late rejection or an abort inside this try.
      try {
        const wanted = trimmedText(query);
        if (!wanted) throw new Error("缺少检索关键字");
        // The empty path is relative, so without a named root the first authorised folder is
        // searched.
        const folder = rootFor("", root).root;
        const most = within(maxResults, 60, 500);
        return { ok: true, data: await searchFolder(folder, wanted, most, trimmedText(glob), signal) };
      } catch (error) {
        return refusal(error);
      }
    },

    /** Replaces the whole file; what was there is copied into the backup folder first. */
    write(rel: string, content: string, { root, backup }: InRoot & { backup?: boolean } = {}) {
      return answer(() => {
        const record = rootFor(rel, root);
        const target = vet(record, rel, "write");
        const text = content === undefined || content === null ? "" : String(content);
        // UTF-8 bytes and not text.length: a Chinese character mostly takes three.
        const bytes = Buffer.byteLength(text);
        if (bytes > maxFileBytes) {
          throw new Error(`内容过大（${bytes} 字节，上限 ${maxFileBytes}），请拆分为多次 patch`);
        }
        const stats = statOf(target.path);
        if (stats?.isDirectory()) throw new Error("目标是一个目录，不能写入");
        // Reading a pipe would never end.
        const isFile = stats?.isFile() === true;
        let before = "";
        try {
          if (isFile) before = readFileSync(target.path, "utf8");
        } catch {
          // The summary then counts the whole text as new.
        }
        // Made before the write, so a backup that fails throws while the file is still untouched.
        // The backup folder goes through vet as well, so a link of that name that leads outside is
        // refused.
        const backupPath =
          isFile && backup !== false ? backUp(vet(record, ".kelvo-backup", "write").path, target.path) : null;
        atomicWrite(target.path, text);
        log(`[workspace] 写入 ${target.rel}（${bytes} 字节）`);
        // created rests on the stats taken before the write; asked now, the file would exist in
        // either case.
        return {
          rel: target.rel,
          bytes,
          created: !stats,
          backupPath,
          diffSummary: diffSummary(before, text),
        };
      });
    },

    /** Changes parts of a file; when one edit does not fit, nothing is written. */
    patch(
      rel: string,
      edits: WorkspaceEdit[],
      { root }: InRoot = {},
    ): WorkspaceReply<{ rel: string; applied: number; diffSummary: DiffSummary }> {
      return answer(() => {
        const record = rootFor(rel, root);
        if (!Array.isArray(edits) || edits.length === 0) throw new Error("缺少编辑片段");
        const target = vet(record, rel, "write");
        const stats = statOf(target.path);
        if (!stats) throw new Error(`文件不存在：${target.text}`);
        if (!stats.isFile()) throw new Error("只能修改普通文件");
        if (stats.size > maxFileBytes) throw new Error("文件过大，请改用 write 全量覆盖");
        const before = textFile(target.path, "patch");
        // Each edit works on the result of the one before, so a later find can match text that an
        // earlier replace put in. A failing edit throws here, ahead of the write.
        const after = applyEdits(before, edits);
        atomicWrite(target.path, after);
        log(`[workspace] 片段替换 ${target.rel}（${edits.length} 处）`);
        // applied counts the edits, not the places changed: one edit with all set counts once.
        return { rel: target.rel, applied: edits.length, diffSummary: diffSummary(before, after) };
      });
    },

    stat(rel: string, { root }: InRoot = {}) {
      return answer(() => {
        // Uses the rules of reading, so even the size of a credential file is refused.
        const target = vet(rootFor(rel, root), rel, "read");
        const stats = statOf(target.path);
        if (!stats) throw new Error(`路径不存在：${target.text}`);
        const type: "dir" | "file" | "other" = stats.isDirectory()
          ? "dir"
          : stats.isFile()
            ? "file"
            : "other";
        return { rel: target.rel, type, size: stats.size, mtimeMs: Math.round(stats.mtimeMs) };
      });
    },

    /** Whether the path, links resolved, lies in the root or in the narrower folder that is named. */
    isInside(rootPath: string, path: string): boolean {
      try {
        const scopePath = trimmedText(rootPath);
        const wanted = trimmedText(path);
        const record = pickRoot(scopePath);
        if (!record || !wanted || wanted.includes("\0")) return false;
        // A relative or empty scope is taken from the first root; an absolute one replaces
        // record.root in resolve.
        const scope = realpathLoose(resolve(record.root, scopePath));
        // The scope must lie in its root and the path in the scope, so with the scope /w/sub the
        // file /w/x.txt is outside although /w is authorised.
        return contains(record.root, scope) && contains(scope, realpathLoose(resolve(scope, wanted)));
      } catch {
        // A path that cannot be resolved counts as outside.
        return false;
      }
    },
  };
}
