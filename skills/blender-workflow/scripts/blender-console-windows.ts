import { win32 } from "node:path";
import { powerShell } from "../../_shared/desktop/system";
import { readJson } from "../../_shared/files";
import { runAsProgram } from "../../_shared/front";
import { runProcess, succeeded } from "../../_shared/process";
import { besideUs } from "./package";

/** Paths and the line travel in the environment, never in a command's text. */
export async function dispatch([app, dispatchFile, jobFile]: string[], run = runProcess) {
  const env = {
    ...process.env,
    WEXO_BLENDER_KEYS: besideUs("console-keys.ps1"),
    WEXO_BLENDER_APP: win32.normalize(app),
    WEXO_BLENDER_LINE: readJson<{ command: string }>(dispatchFile).command,
    WEXO_BLENDER_LAUNCHED: String(readJson<{ launched: boolean }>(jobFile).launched),
  };
  const args = powerShell("& ([scriptblock]::Create([IO.File]::ReadAllText($env:WEXO_BLENDER_KEYS)))");
  const result = await run("powershell.exe", ["-STA", ...args], { env, timeoutMs: 14_000 });
  // PowerShell may have failed after the last key.
  const unknown = result.error ? "console_unavailable" : "startup_outcome_unknown";
  const code = (succeeded(result) && result.stdout.trim().match(/^\w+$/)?.[0]) || unknown;
  return { ok: code === "console_dispatched", code, hostControlVerified: false };
}

await runAsProgram(import.meta.url, async (args) => console.log(JSON.stringify(await dispatch(args))));
