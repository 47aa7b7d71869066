// The registered connector package, and the helpers that work on it.
import { realpathSync, statSync } from "node:fs";
import { basename, dirname, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";
import { fieldsIn } from "../../_shared/files";
import { type RunResult, succeeded } from "../../_shared/process";

/** A failure whose message is its code. */
export class Refusal extends Error {}

export interface Reply {
  ok: boolean;
  code: string;
  [field: string]: unknown;
}

export const besideUs = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/** Only the package's own Python is ever run, never one from the search path. */
export function managedPackage(packageDir: string, env: NodeJS.ProcessEnv) {
  const root = realpathSync(packageDir);
  if (basename(root) !== "blender-mcp" || basename(dirname(root)) !== "python-packages")
    throw new Refusal("unsupported_package_layout");
  const python = env.HUB_PYTHON?.trim() || join(root, "../../python/python.exe");
  if (!isAbsolute(python) || !statSync(python).isFile()) throw new Refusal("managed_python_unavailable");
  return { root, python };
}

/** A helper that was cut off may or may not have done its work: that is `unknownCode`. */
export function replyOf(result: RunResult, unknownCode: string): Reply {
  if (result.timedOut || (result.signal && !result.overflowed)) throw new Refusal(unknownCode);
  const reply = succeeded(result) ? fieldsIn(result.stdout) : {};
  if (typeof reply.ok !== "boolean" || typeof reply.code !== "string")
    throw new Error("Invalid helper response");
  return reply as Reply;
}
