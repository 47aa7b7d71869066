import { trimmedText } from "../../../common/values";
import {
  COMMAND_ALLOWLIST,
  GIT_CHANGES,
  GIT_DESTRUCTIVE,
  GIT_HARMLESS,
  PACKAGE_CHANGE_ALIASES,
  PACKAGE_CHANGES,
  PACKAGE_PREFIXES,
} from "./command-words";

interface CommandRisk {
  /** "deny" never runs, "ask" runs when the user agrees. */
  risk: "deny" | "ask" | "safe";
  reason: string;
}

export const argumentsOf = (args: unknown): string[] => (Array.isArray(args) ? args.map(String) : []);

/** "NPM.cmd" and "npm" are one program. */
export const programName = (command: unknown) =>
  trimmedText(command)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat|com)$/, "");

function refusedName(command: unknown): string {
  const name = programName(command);
  if (!name) return "缺少命令名";
  if (!/^[a-z0-9][a-z0-9_-]*$/.test(name)) return `命令名非法（不允许路径或空格）：${command}`;
  return COMMAND_ALLOWLIST.has(name) ? "" : `命令不在允许清单：${command}`;
}

const SYNTAX: [breaks: (arg: string) => boolean, message: string][] = [
  [(arg) => /[;&|`^\r\n\0]/.test(arg), "含有 shell 元字符，已拒绝"],
  // Arrows and comparisons are code.
  [(arg) => /[<>]/.test(arg.replace(/=>|<=|->|<-/g, "")), "含有重定向符，已拒绝"],
  // The interpreter of Windows also cuts and replaces while it expands: %NAME:~0,1%, %NAME:a=b%.
  [(arg) => /%[a-z_][\w()]*%|%[^%]+:(?:~|[^%=]+=)[^%]*%|\$\(|\$\{/i.test(arg), "含有变量展开语法，已拒绝"],
  [(arg) => arg.includes('"'), "含有双引号，已拒绝（请改用临时脚本文件）"],
];

/** On Windows all arguments pass through the command interpreter, quoted. */
function refusedArgument(args: string[]): string {
  for (const [index, arg] of args.entries()) {
    const broken = SYNTAX.find(([breaks]) => breaks(arg));
    if (broken) return `参数 #${index} ${broken[1]}：${arg}`;
  }
  return "";
}

/**
 * The words that may be the subcommand, in lower case. An option before a word may have taken it as its value, so that
 * `git -C web push` and `npm --prefix web publish` are seen for what they are.
 */
function subcommandsOf(args: string[], prefixes?: ReadonlySet<string>): string[] {
  const words: string[] = [];
  let maybeValue = false;
  for (const arg of args) {
    if (/^[-+]/.test(arg)) {
      maybeValue = !/=|^--no-|^\+/.test(arg);
      continue;
    }
    const word = arg.toLowerCase();
    words.push(word);
    if (!maybeValue && !prefixes?.has(word)) break;
    maybeValue = prefixes?.has(word) === true;
  }
  return words;
}

/** Programs take the beginning of a long option for the whole. */
const hasOption = (args: string[], option: string) =>
  args.some((arg) => arg.length > 2 && option.startsWith(arg.toLowerCase()));

function forbiddenGit(args: string[]): string {
  const words = subcommandsOf(args);
  const isForce = hasOption(args, "--force") || args.some((arg) => /^-[a-z]*f[a-z]*$/i.test(arg));
  // "+branch" forces that branch alone.
  const isForcedPush = isForce || hasOption(args, "--mirror") || args.some((arg) => arg.startsWith("+"));
  if (args.some((arg) => /^(?:-c|--config-env=)?alias\./i.test(arg))) return "用别名改写命令（git alias）";
  if (words.includes("push") && isForcedPush) return "强制推送（git push --force）";
  if (words.includes("reset") && hasOption(args, "--hard")) return "丢弃本地改动（git reset --hard）";
  if (words.includes("clean") && (isForce || args.some((arg) => /^-[a-z]*f/i.test(arg)))) {
    return "清理未跟踪文件（git clean -f）";
  }
  return "";
}

const isPackageManager = (name: string) => name === "npm" || name === "pnpm" || name === "yarn";

function forbiddenCombination(name: string, args: string[]): string {
  if (name === "git") return forbiddenGit(args);
  const publishes =
    isPackageManager(name) &&
    subcommandsOf(args, PACKAGE_PREFIXES).some((word) => word.length > 1 && "publish".startsWith(word));
  if (!publishes) return "";
  return name === "npm" ? "发布到 npm registry（npm publish）" : `发布到 registry（${name} publish）`;
}

function packageRisk(name: string, args: string[]): string {
  const words = subcommandsOf(args, PACKAGE_PREFIXES);
  const runs = words.find((word) => ["exec", "dlx", "x"].includes(word));
  const creates = words.find((word) => word === "create" || word === "init" || word === "innit");
  const isNamed = creates && args.some((arg) => !arg.startsWith("-") && arg.toLowerCase() !== creates);
  if (runs || isNamed) return `${name} ${runs ?? creates} 会下载并执行第三方包`;
  if (words.some((word) => word.length > 2 && "unpublish".startsWith(word)))
    return `${name} unpublish 会从 registry 撤下已发布的包`;
  const changes = words.find(
    (word) =>
      PACKAGE_CHANGE_ALIASES.has(word) ||
      (word.length > 1 && PACKAGE_CHANGES.some((full) => full.startsWith(word))),
  );
  if (changes) return `${name} ${changes} 会修改依赖与 node_modules`;
  // Alone it installs.
  const isInstall =
    name === "yarn" && words.length === 0 && !args.some((arg) => /^(?:-v|--version|-h|--help)$/.test(arg));
  return isInstall ? "yarn install 会修改依赖与 node_modules" : "";
}

/** Short options may stand together ("-rf"), long ones may be shortened and carry a value ("--prun=now"). */
function hasForm(args: string[], form: string): boolean {
  if (form.startsWith("--"))
    return hasOption(
      args.map((arg) => arg.split("=")[0]),
      form,
    );
  return args.some((arg) =>
    form.startsWith("-") ? /^-[a-z]+$/i.test(arg) && arg.includes(form[1]) : arg === form,
  );
}

function destructiveGit(args: string[], words: string[]): string {
  for (const word of words.filter((one) => Object.hasOwn(GIT_DESTRUCTIVE, one))) {
    const own = args.slice(args.findIndex((arg) => arg.toLowerCase() === word) + 1);
    const form = GIT_DESTRUCTIVE[word].find((one) => hasForm(own, one));
    if (form)
      return `git ${word} ${form} ${word === "config" ? "会改动这个仓库以外的设置" : "可能丢掉改动或历史"}`;
  }
  return "";
}

function gitRisk(args: string[]): string {
  const words = subcommandsOf(args);
  if (words.includes("push")) return "git push 会改动远端仓库";
  const changes = words.find((word) => GIT_CHANGES.has(word));
  if (changes) return `git ${changes} 会改动本地工作区状态`;
  const destroys = destructiveGit(args, words);
  if (destroys) return destroys;
  const last = words.at(-1);
  return last && !GIT_HARMLESS.has(last) ? `git ${last} 可能是别名，无法判断它会做什么` : "";
}

const includesAny = (words: string[], wanted: string) =>
  words.find((word) => wanted.split(" ").includes(word));

const RISKS: Record<string, (args: string[], words: string[]) => string | undefined | false> = {
  npx: () => "npx 会临时下载并执行第三方包",
  git: gitRisk,
  pip(_, words) {
    const sub = includesAny(words, "install uninstall download wheel");
    return sub && `pip ${sub} 会修改 Python 环境`;
  },
  cargo(_, words) {
    const sub = includesAny(words, "add install publish update");
    return sub && `cargo ${sub} 会修改依赖或安装新工具`;
  },
  go(args, words) {
    const sub = includesAny(words, "install get");
    if (sub) return `go ${sub} 会下载依赖`;
    return words.includes("run") && args.some((arg) => arg.includes("@")) && "go run 会下载并执行第三方包";
  },
  dotnet(_, words) {
    const sub = includesAny(words, "add restore");
    return sub && `dotnet ${sub} 会修改依赖`;
  },
  python: (args) =>
    args.some(
      (arg, index) =>
        /^-[a-z]*m(?:ensure)?pip/i.test(arg) ||
        (/^-[a-z]*[mc]$/i.test(arg) && /^(?:ensure)?pip/i.test(args[index + 1] ?? "")),
    ) && "python -m pip 会修改 Python 环境",
};
RISKS.python3 = RISKS.python;

/** What must never run, with the reason; `combination` stands before a combination's name. */
export function refusalOf(command: unknown, args: string[], combination: string): string {
  const refused = refusedName(command) || refusedArgument(args);
  if (refused) return refused;
  const forbidden = forbiddenCombination(programName(command), args);
  return forbidden && combination + forbidden;
}

/** Whoever wants the user's consent asks this first: the runner itself runs an "ask" command like a "safe" one. */
export function classifyCommand(command: unknown, given?: unknown): CommandRisk {
  const args = argumentsOf(given);
  const refused = refusalOf(command, args, "危险参数组合：");
  if (refused) return { risk: "deny", reason: refused };
  const name = programName(command);
  const reason = isPackageManager(name)
    ? packageRisk(name, args)
    : RISKS[name]?.(args, subcommandsOf(args)) || "";
  return { risk: reason ? "ask" : "safe", reason };
}
