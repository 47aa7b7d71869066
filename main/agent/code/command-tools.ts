import { randomUUID } from "node:crypto";
import { devNull } from "node:os";
import { trimmedText } from "../../../common/values";
import type { WorkspaceEntry } from "../../workspace/guard";
import { argOf, clamped, cut } from "./args";
import type { CommandOrder, CommandResult } from "./command-runner";
import { type CodeTool, invalidArgs } from "./file-tools";
import { type CodeTask, noteChange, type ToolOutcome } from "./task";

type Files = Map<string, WorkspaceEntry>;

/** All files of the folder; null when there are too many to compare. */
export function filesOf({ workspace, root }: CodeTask): Files | null {
  const reply = workspace.list(".", { root, depth: 12, limit: 5000 });
  if (!reply.ok || reply.data.truncated) return null;
  return new Map(reply.data.entries.filter(({ type }) => type === "file").map((file) => [file.rel, file]));
}

/** The user is told of every change in the folder, also of those that a script made. */
async function watchingFiles<Result>(task: CodeTask, work: () => Promise<Result>): Promise<Result> {
  const before = filesOf(task);
  try {
    return await work();
  } finally {
    const after = before && filesOf(task);
    for (const [rel, file] of after ?? []) {
      const known = before!.get(rel);
      if (known?.mtimeMs === file.mtimeMs && known.size === file.size) continue;
      noteChange(task, { rel, bytes: file.size, created: !known });
    }
    for (const rel of (after && before?.keys()) ?? []) {
      if (!after!.has(rel)) noteChange(task, { rel, bytes: 0, created: false, deleted: true });
    }
  }
}

/**
 * Marks which deleted files are lost; `before` are those with which the task began. What was moved, copied or given
 * another name has its size.
 */
export function markLost(task: CodeTask, before: Files | null) {
  const after = before && filesOf(task);
  if (!after) return;
  const places = [...after.values()].filter(({ rel, mtimeMs }) => before.get(rel)?.mtimeMs !== mtimeMs);
  const sizes = new Set(places.map(({ size }) => size));
  for (const change of task.filesChanged) {
    const file = change.deleted && before.get(change.rel);
    if (file && !sizes.has(file.size)) change.lost = true;
  }
}

async function refusal(
  task: CodeTask,
  command: string,
  args: string[],
  printable: string,
): Promise<ToolOutcome | undefined> {
  const { risk, reason } = task.runner.classifyCommand(command, args);
  const short = cut(printable, 40);
  const denied = (error: string, brief: string) => ({
    result: { ok: false, denied: true, error, command: printable },
    brief,
  });
  if (risk === "deny") return denied(`命令被拒绝执行：${reason || "风险过高"}`, `拒绝执行 ${short}`);
  if (risk === "safe") return undefined;
  if (!task.confirm) {
    const error = `命令「${printable}」需要人工确认，当前没有确认通道，已拒绝。请改用更安全的命令。`;
    return denied(error, `缺少确认通道，跳过 ${short}`);
  }
  const allowed = await task.confirm({ command, args, risk, reason }).catch(() => false);
  return allowed === true ? undefined : denied(`用户拒绝执行命令「${printable}」`, `用户拒绝 ${short}`);
}

const WORD = /(?:[^\s"']|"[^"]*"|'[^']*')+/g;

/** A command line's words: what stands in quotes is part of one. Undefined when a quote is escaped or left over. */
function wordsIn(line: string): string[] | undefined {
  if (/\\["']/.test(line) || /["']/.test(line.replace(WORD, ""))) return undefined;
  return (line.match(WORD) ?? []).map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, "$1$2"));
}

const runCommand: CodeTool = async (task, given) => {
  let command = trimmedText(argOf(given, "command"));
  const list = argOf(given, "argv");
  let args = Array.isArray(list) ? list.map(String) : [];
  if (args.length === 0) {
    const words = wordsIn(command);
    const apart = { command: "git", argv: ["commit", "-m", "第一稿 完成"] };
    if (!words) return invalidArgs("run_command", "带引号的参数要逐个放进 argv", apart);
    [command = "", ...args] = words;
  }
  if (!command) return invalidArgs("run_command", "缺少要执行的命令", { command: "npm", argv: ["test"] });
  const printable = [command, ...args].join(" ");
  const short = cut(printable, 40);

  const refused = await refusal(task, command, args, printable);
  if (refused) return refused;
  task.signal?.throwIfAborted();
  const { settings, root, signal, runner, workspace } = task;
  // The user may have taken the folder back meanwhile.
  const resolved = workspace.resolve(root);
  if (!resolved.ok) return { result: { ok: false, error: resolved.error }, brief: `拒绝执行 ${short}` };
  const ran = await watchingFiles(task, () =>
    runner.runCommand({
      command,
      args,
      cwd: root,
      root,
      timeoutMs: clamped(given.timeoutMs, 120_000, 1000, Math.max(30_000, settings.timeoutMs)),
      signal,
      maxOutputBytes: settings.commandOutputBytes,
    }),
  );
  const { ok, argv, exitCode, durationMs, stdout, stderr, truncated, denied, reason } = ran;
  task.commands.push({ command, argv, exitCode, ok, durationMs });
  return {
    result: {
      ok,
      command: ran.command,
      argv,
      exitCode,
      signal: ran.signal,
      durationMs,
      stdout: cut(stdout, 8000),
      stderr: cut(stderr, 4000),
      truncated,
      denied,
      reason,
    },
    brief: ok
      ? `运行 ${short}（退出码 0，${(durationMs / 1000).toFixed(1)}s）`
      : `运行 ${short}（失败，退出码 ${exitCode ?? "?"}）`,
  };
};

/** A repository's settings may name programs, and it may be anybody's. Looking at it must start none of them. */
const ONLY_LOOKING = [
  "--no-pager",
  "--no-optional-locks",
  "-c",
  "core.fsmonitor=false",
  "-c",
  `core.hooksPath=${devNull}`,
];
/**
 * What is missing here may lie elsewhere, behind a program that the repository names. Older versions know only the list
 * of allowed protocols, and a repository can have a program for any name: this one it cannot guess.
 */
const noFetching = () => ({ GIT_ALLOW_PROTOCOL: `none-${randomUUID()}`, GIT_NO_LAZY_FETCH: "1" });

/** The options that switch the repository's own filters off; undefined when that cannot be said of all of them. */
function withoutFilters({ exitCode, stdout, truncated }: CommandResult): string[] | undefined {
  // 1: it has none.
  if ((exitCode !== 0 && exitCode !== 1) || truncated) return undefined;
  const own = stdout.split("\n").filter((line) => /^(?!system|global)\w+\tfilter\./.test(line));
  const names = own.map((line) => /^\w+\t(filter\.[\w.-]+)\.\w+$/.exec(line)?.[1]);
  if (names.includes(undefined)) return undefined;
  return [...new Set(names)].flatMap((name) =>
    ["clean=", "process=", "required=false"].flatMap((setting) => ["-c", `${name}.${setting}`]),
  );
}

const gitDiff: CodeTool = async ({ runner, root, signal }) => {
  const git = (...args: string[]): Promise<CommandResult> => {
    const limits: CommandOrder = { timeoutMs: 30_000, maxOutputBytes: 8000, signal };
    return runner.runCommand({
      command: "git",
      args: [...ONLY_LOOKING, ...args],
      cwd: root,
      root,
      env: noFetching(),
      ...limits,
    });
  };
  const failure = ({ stderr, reason }: CommandResult, usual: string): ToolOutcome => ({
    result: { ok: false, error: cut(stderr.trim() || reason || usual, 400) },
    brief: "查看 git 变更失败（可能不是 git 仓库）",
  });
  const settings = await git("config", "--show-scope", "--name-only", "--get-regexp", "filter[.]");
  const unfiltered = withoutFilters(settings);
  if (!unfiltered) return failure(settings, "这个仓库的 filter 设置无法关闭，没有查看");
  // A repository can say that its files lie in any folder of the disk.
  const place = await git("rev-parse", "--is-inside-work-tree");
  if (place.stdout.trim() === "false") return failure(place, "这个仓库的文件不在当前文件夹里，没有查看");
  const status = await git(...unfiltered, "status", "--porcelain", "--ignore-submodules", "--", ".");
  if (!status.ok) return failure(status, "不是 git 仓库或 git 不可用");
  const plainly = ["--no-color", "--no-ext-diff", "--no-textconv", "--ignore-submodules"];
  const stat = await git(...unfiltered, "diff", "--stat", ...plainly, "--", ".");
  const changedFiles = status.stdout.split("\n").filter((line) => line.trim()).length;
  return {
    result: {
      ok: true,
      clean: changedFiles === 0,
      changedFiles,
      status: cut(status.stdout, 4000),
      stat: stat.ok ? cut(stat.stdout, 4000) : "",
    },
    brief: changedFiles > 0 ? `查看 git 变更（${changedFiles} 个文件有改动）` : "查看 git 变更（工作区干净）",
  };
};

export const commandTools: Record<string, CodeTool> = { run_command: runCommand, git_diff: gitDiff };
