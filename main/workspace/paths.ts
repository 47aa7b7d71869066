import { realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, resolve, sep } from "node:path";

/** On Windows two paths that differ only in case are one. */
export const pathKey = (path: string) => (process.platform === "win32" ? path.toLowerCase() : path);

/** A drive path counts on every system: a model may have it from anywhere. */
export const isAbsolutePath = (path: string) => isAbsolute(path) || /^[a-z]:[\\/]/i.test(path);

/** Whether the target is the folder or lies in it, judged on the paths as written. */
export function contains(folder: string, target: string): boolean {
  const outer = pathKey(resolve(folder));
  const inner = pathKey(resolve(target));
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep);
}

/** Where the path really leads; what does not exist yet is judged by its nearest existing folder. */
export function realpathLoose(path: string): string {
  const whole = resolve(path);
  const rest: string[] = [];
  for (let current = whole; ; current = dirname(current)) {
    try {
      return join(realpathSync(current), rest.reverse().join(sep));
    } catch {
      if (dirname(current) === current) return whole;
      rest.push(basename(current));
    }
  }
}

const DENY_NAMES = new Set([
  ".env",
  ".npmrc",
  ".git-credentials",
  "credentials.json",
  ".netrc",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
]);
const DENY_EXT = /\.(?:pem|key|pfx|p12|keystore|jks|ppk|asc)$/;

/** Files that hold credentials stay closed to every caller. */
export function isDeniedName(path: string): boolean {
  const name = basename(path).toLowerCase();
  // Windows opens "id_rsa" by these names too.
  const opened = name.replace(/[. ]*(?:::\$data)?$/, "");
  return [name, opened].some((one) => DENY_NAMES.has(one) || one.startsWith(".env.") || DENY_EXT.test(one));
}

/** Heavy folders that walks list and never enter. */
const SKIP_DIRS = new Set([
  "node_modules",
  ".git",
  "dist",
  "out",
  ".venv",
  "venv",
  "__pycache__",
  ".cache",
  ".next",
  ".nuxt",
  "build",
  "coverage",
  ".idea",
  ".vscode",
  ".kelvo-backup",
]);
export const isSkippedDir = (name: string) => SKIP_DIRS.has(name.toLowerCase());
export const MAX_WALK_DEPTH = 12;

/** The form of every relative path in an answer. */
export const relativeTo = (root: string, path: string) => {
  const rest = resolve(path).slice(resolve(root).length);
  return rest.split(sep).filter(Boolean).join("/") || ".";
};
