/*
 * Carries out an agent's file operations: searching, reading, writing, patching and listing within
 * one workspace root. Each tool checks its arguments, hands the work to the workspace, and shapes
 * the reply into a result for the agent and a short line for the user. Bad arguments and failed
 * operations come back as ordinary outcomes with `ok: false`. Successful writes and patches are
 * also noted on the task, which is how its list of changes grows.
 */
import { asText, trimmedText } from "../../../common/values";
import { readPiece } from "../../base/tools/pieces";
import { type Args, argOf, clamped, cut, editsOf, relativePath, sizeText, textOf } from "./args";
import { type CodeTask, noteChange, type ToolOutcome } from "./task";

export type CodeTool = (task: CodeTask, args: Args) => ToolOutcome | Promise<ToolOutcome>;

/**
 * Caps both search matches and listed entries, whatever the call asked for.
 */
const MOST = 200;
/** What a result says besides the text of a file. */
const FRAME = 100;

/**
 * The error carries a complete call to copy, such as
 * `{"tool":"ws_search","args":{"query":"add"}}`, so `tool` must be the name under which the tool
 * is registered.
 */
export const invalidArgs = (tool: string, message: string, example: object): ToolOutcome => ({
  result: {
    ok: false,
    error: `${tool}：${message}。正确写法：${JSON.stringify({ tool, args: example })}`,
  },
  brief: `${tool} 参数不合法`,
});

/**
 * An empty error text gives way to the fallback, so the agent always has a reason to read.
 */
const failed = (error: string, fallback: string, brief: string): ToolOutcome => ({
  result: { ok: false, error: error || fallback },
  brief,
});

const NO_PATH = "缺少工作区内的相对路径（不要传绝对路径）";

const search: CodeTool = async ({ workspace, root, settings, signal }, args) => {
  const query = trimmedText(argOf(args, "query"));
  if (!query) return invalidArgs("ws_search", "缺少搜索关键词", { query: "add" });
  // A blank pattern becomes undefined, so it is not taken for a pattern that is empty.
  const glob = trimmedText(args.glob) || undefined;
  const maxResults = clamped(args.maxResults, settings.maxSearchResults, 1, MOST);
  const reply = await workspace.search(query, { root, maxResults, glob, signal });
  if (!reply.ok) return failed(reply.error, "搜索失败", `搜索「${query}」失败`);
  const matches = reply.data.matches
    .slice(0, MOST)
    .map(({ rel, line, text }) => ({ rel, line, text: cut(text, 200) }));
  // A full 200 counts as truncated even if the workspace reports no more: 200 matches give true,
  // 199 leave it to the workspace's own flag.
  const truncated = reply.data.truncated || matches.length === MOST;
  return {
    result: { ok: true, query, count: matches.length, matches, truncated },
    brief: `搜索「${cut(query, 20)}」，命中 ${matches.length} 处`,
  };
};

const read: CodeTool = ({ workspace, root, settings }, args) => {
  const rel = relativePath(args);
  if (!rel) return invalidArgs("ws_read", NO_PATH, { rel: "calc.js" });
  const offset = clamped(args.offset, 0, 0, 10_485_760);
  const limit = clamped(args.limit, settings.readLimit, 1, 200_000);
  // The text has to share the result's size limit with the other fields, so `FRAME` is held back
  // for them. The callback reads the length it is handed, not `limit`.
  const reply = readPiece(limit, settings.resultTruncate - FRAME, (length) =>
    workspace.read(rel, { root, offset, limit: length }),
  );
  if (!reply.ok) return failed(reply.error, "读取失败", `读取 ${rel} 失败`);
  const { text, totalChars, nextOffset, truncated } = reply.data;
  // Size of the piece returned, not of the file, and in bytes: one Chinese character counts as
  // three.
  const size = sizeText(Buffer.byteLength(text));
  return {
    result: { ok: true, rel: reply.data.rel, offset, totalChars, nextOffset, truncated, text },
    brief: `读取 ${reply.data.rel}（${size}${truncated ? "，已截断" : ""}）`,
  };
};

const write: CodeTool = (task, args) => {
  const rel = relativePath(args);
  if (!rel) return invalidArgs("ws_write", NO_PATH, { rel: "calc.js", content: "…" });
  const text = textOf(args, "content");
  // Only undefined is refused. An empty string is valid content and gives an empty file.
  if (text === undefined) {
    return invalidArgs("ws_write", "content 必须是字符串，JSON 也要写成文本", {
      rel: "a.json",
      content: '{"a": 1}',
    });
  }
  const reply = task.workspace.write(rel, text, { root: task.root, backup: true });
  if (!reply.ok) return failed(reply.error, "写入失败", `写入 ${rel} 失败`);
  const { bytes, created, backupPath, diffSummary } = reply.data;
  // Noted only after the write succeeded, under the path the workspace reports.
  noteChange(task, { rel: reply.data.rel, bytes, created });
  return {
    result: { ok: true, rel: reply.data.rel, bytes, created, backupPath: backupPath ?? "", diffSummary },
    brief: `写入 ${reply.data.rel}（${sizeText(bytes)}，${created ? "新建" : "覆盖"}）`,
  };
};

const patch: CodeTool = (task, args) => {
  const rel = relativePath(args);
  if (!rel) return invalidArgs("ws_patch", NO_PATH, { rel: "calc.js", edits: ["…"] });
  const edits = editsOf(args);
  const example = { rel: "calc.js", edits: [{ find: "a - b", replace: "a + b" }] };
  if (edits.length === 0) return invalidArgs("ws_patch", "edits 至少要有一条 {find, replace}", example);
  // One edit without a replacement refuses the whole call before the file is touched. An empty
  // replacement passes, which deletes the found text. The check also narrows the type for `patch`.
  if (!edits.every((edit): edit is Required<typeof edit> => edit.replace !== undefined)) {
    return invalidArgs("ws_patch", "replace 必须是字符串", example);
  }
  const reply = task.workspace.patch(rel, edits, { root: task.root });
  if (!reply.ok) return failed(reply.error, "替换失败", `修改 ${rel} 失败`);
  const { applied, diffSummary } = reply.data;
  // The size is not taken from the reply, so 0 here does not mean an empty file.
  noteChange(task, { rel: reply.data.rel, bytes: 0, created: false });
  return {
    result: { ok: true, rel: reply.data.rel, applied, diffSummary },
    brief: `修改 ${reply.data.rel}，应用 ${applied} 处替换`,
  };
};

const list: CodeTool = ({ workspace, root }, args) => {
  const asked = trimmedText(argOf(args, "rel"));
  // Nothing, `.` and `./` all mean the root itself; anything else must pass as a relative path.
  const rel = /^(?:\.\/?)?$/.test(asked) ? "." : relativePath(args);
  if (!rel) return invalidArgs("ws_list", "缺少工作区内的相对路径", { rel: "." });
  const depth = clamped(args.depth, 1, 1, 3);
  const limit = clamped(args.limit, 100, 1, 500);
  const reply = workspace.list(rel, { root, depth, limit });
  if (!reply.ok) return failed(reply.error, "列目录失败", `列目录 ${rel} 失败`);
  const { entries: all, truncated } = reply.data;
  const entries = all.slice(0, MOST).map(({ name, rel, type, size }) => ({ name, rel, type, size }));
  // A limit of 500 may bring 300 entries, of which 200 are kept; that cut has to be reported
  // although the workspace saw none.
  const isCut = truncated || all.length > MOST;
  // `truncated` is present only when something was left out, unlike in a search, where it is
  // always given.
  return {
    result: { ok: true, rel, count: entries.length, ...(isCut && { truncated: true }), entries },
    brief: `列出 ${asText(rel)}，${entries.length} 项`,
  };
};

/**
 * The keys must match the names in the error examples above, or an agent would be told to call a
 * tool that does not exist.
 */
export const fileTools: Record<string, CodeTool> = {
  ws_search: search,
  ws_read: read,
  ws_write: write,
  ws_patch: patch,
  ws_list: list,
};
