import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, win32 } from "node:path";
import { findBrowser } from "../../host/browser/find";
import { settings } from "../settings";

interface ProgramLine {
  command: string;
  args: string[];
}

/** The entry script of the browser-automation server that came with the program; empty when it did not. */
export function resolveLocalPlaywrightMcpCli(): string {
  try {
    const manifest = createRequire(import.meta.url).resolve("@playwright/mcp/package.json");
    const script = join(dirname(manifest), "cli.js");
    return existsSync(script) ? script : "";
  } catch {
    return "";
  }
}

const lastSegment = (command: string) => command.trim().split(/[\\/]/).at(-1)!.toLowerCase();

/** Left to itself the server knows only Chrome in its usual place, and not how this computer lets a browser start. */
function browserSettings(args: string[]): Record<string, string> {
  const program = findBrowser(settings.browser);
  // The user's own choice in mcp.json stands.
  if (
    !program ||
    args.some((arg) => /^--(?:browser|executable-path|config|extension|.*endpoint)\b/.test(arg))
  )
    return {};
  return {
    PLAYWRIGHT_MCP_EXECUTABLE_PATH: program,
    ...(settings.headless && { PLAYWRIGHT_MCP_HEADLESS: "true" }),
    ...(process.platform === "linux" && process.getuid?.() === 0 && { PLAYWRIGHT_MCP_SANDBOX: "false" }),
  };
}

/** In place of a download: the server that we have ourselves, run by our own Node.js. */
export function resolveLocalPlaywrightMcpCommand(
  command: string,
  args: string[],
  env: Record<string, string>,
  script = resolveLocalPlaywrightMcpCli,
): (ProgramLine & { env: Record<string, string>; local: true }) | undefined {
  const at = args.findIndex((arg) => /^@playwright\/mcp(?:@[\w.^~-]+)?$/i.test(arg));
  if (at < 0 || !/^(?:npx|node)(?:\.cmd|\.exe)?$/.test(lastSegment(command))) return undefined;
  const path = script();
  if (!path) return undefined;
  const before = args.slice(0, at).filter((arg) => arg !== "-y" && arg !== "--yes");
  return {
    command: process.execPath,
    args: [path, ...before, ...args.slice(at + 1)],
    env: { ...browserSettings(args), ...env },
    local: true,
  };
}

/** Windows starts no batch file without a shell, so npx and npm are run as what they are: scripts of Node.js. */
export function resolveWindowsNodeCli(
  command: string,
  args: string[],
  {
    platform = process.platform,
    env = process.env,
    exists = existsSync,
  }: { platform?: string; env?: NodeJS.ProcessEnv; exists?: (path: string) => boolean } = {},
): ProgramLine {
  const tool = /^(npx|npm)(?:\.cmd)?$/.exec(lastSegment(command))?.[1];
  if (platform !== "win32" || !tool) return { command, args: args.map(String) };
  const { PATH, Path, LOCALAPPDATA, NVM_SYMLINK } = env;
  const folders = [
    /[\\/]/.test(command) ? win32.dirname(command.trim()) : "",
    ...(PATH ?? Path ?? "").split(";").map((entry) => entry.trim().replace(/^"|"$/g, "")),
    "C:\\Program Files\\nodejs",
    "C:\\Program Files (x86)\\nodejs",
    LOCALAPPDATA ? win32.join(LOCALAPPDATA, "Volta\\bin") : "",
    NVM_SYMLINK ?? "",
  ];
  for (const folder of new Set(folders.filter(Boolean).map(win32.normalize))) {
    const node = win32.join(folder, "node.exe");
    const script = win32.join(folder, `node_modules\\npm\\bin\\${tool}-cli.js`);
    if (exists(node) && exists(script)) return { command: node, args: [script, ...args.map(String)] };
  }
  throw new Error("未检测到本机 Node.js / npx（需要安装 Node.js 18+ 才能启动此 MCP 服务）");
}
