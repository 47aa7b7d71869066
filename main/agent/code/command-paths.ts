import { statSync } from "node:fs";
import { resolve } from "node:path";
import { contains, isDeniedName, realpathLoose } from "../../workspace/paths";
import { FOLDER_OPTIONS, VIEWERS } from "./command-words";

/** Judged as written and where its links lead. */
const isInside = (root: string, path: string) => contains(root, path) && contains(root, realpathLoose(path));

/** Where a program arrives: the system follows a link before it takes the next step, also when that is "..". */
function followed(cwd: string, path: string): string {
  if (process.platform === "win32") return resolve(cwd, path);
  return path
    .split("/")
    .reduce((at, step) => realpathLoose(resolve(at, step)), path.startsWith("/") ? "/" : cwd);
}

const staysInside = (root: string, cwd: string, path: string) =>
  isInside(root, resolve(cwd, path)) && contains(root, followed(cwd, path));

/** Why a command may not run in the folder; empty when it may. */
export function refusedFolder(root: string, cwd: string): string {
  if (!isInside(root, cwd)) return `工作目录越界：${cwd} 不在 ${root} 内`;
  const stats = statSync(cwd, { throwIfNoEntry: false });
  if (!stats) return `工作目录不存在：${cwd}`;
  return stats.isDirectory() ? "" : `工作目录不是目录：${cwd}`;
}

/** The folders that options name, in all the ways to write them: "-C web", "-Cweb", "--dir web", "--di=web". */
function foldersNamed(args: string[], options: readonly string[]): string[] {
  return args.flatMap((arg, index) => {
    const next = args[index + 1] ?? "";
    if (!arg.startsWith("--")) {
      const short = options.find((option) => !option.startsWith("--") && arg.startsWith(option));
      return short ? [arg.slice(short.length) || next] : [];
    }
    const [name, ...value] = arg.split("=");
    const isMeant = name.length > 3 && options.some((option) => option.startsWith(name));
    return isMeant ? [value.join("=") || next] : [];
  });
}

/** "/b": how programs of Windows are told what to do. */
export const WINDOWS_SWITCH = /^\/[a-z:-]+$/i;

/** A command that leaves the folder by its arguments, or shows what the agent may not read. */
export function refusedPaths(root: string, cwd: string, name: string, args: string[]): string {
  for (const folder of foldersNamed(args, FOLDER_OPTIONS[name] ?? [])) {
    if (!staysInside(root, cwd, folder)) return `工作目录越界：${folder} 不在 ${root} 内`;
  }
  if (!VIEWERS.has(name)) return "";
  const isSwitch = (arg: string) =>
    arg.startsWith("-") || (process.platform === "win32" && WINDOWS_SWITCH.test(arg));
  for (const arg of args.filter((arg) => !isSwitch(arg))) {
    if (!staysInside(root, cwd, arg)) return `路径越界：${arg}`;
    // The interpreter of Windows fills patterns in by itself.
    const isHidden = [resolve(cwd, arg), followed(cwd, arg)].some(isDeniedName) || /[*?]/.test(arg);
    if (isHidden && (name === "cat" || name === "type")) return `该文件被策略禁止读取：${arg}`;
  }
  return "";
}
