/*
 * Finds the client's executable and tells whether it works and is signed in. prepare searches
 * first, installs only when allowed and nothing was found, then calls the client for its help,
 * version and account. The first two failures return early; the account call's exit code decides
 * between ready and the rest.
 */
import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join, resolve } from "node:path";
import { isFile } from "../../_shared/files";
import { jsonPayloads, redact, runProcess } from "./client";
import { CLIENT_NAME, installBinary } from "./install";

const SIGNED_OUT = /未检测到有效登录态|请先执行 dreamina login|not logged in|authentication required/i;

function mayRun(file: string): boolean {
  try {
    // A folder can pass the execute check too, hence isFile. An empty path throws and gives false.
    accessSync(file, constants.X_OK);
    return isFile(file);
  } catch {
    return false;
  }
}

export function findExecutable(): string | undefined {
  const { DREAMINA_CLI_PATH: named = "", PATH = "" } = process.env;
  const folders = [
    ...PATH.split(delimiter).filter(Boolean),
    join(homedir(), ".local/bin"),
    join(homedir(), "bin"),
  ];
  // The named path wins over PATH, and PATH over the home folders.
  const found = [named, ...folders.map((folder) => join(folder, CLIENT_NAME))].find(mayRun);
  return found && resolve(found);
}

export async function prepare(mayInstall = false) {
  const found = findExecutable();
  const cli = found ?? (mayInstall && (await installBinary()));
  if (!cli) return { status: "client_missing", next: "prepare --install" };

  const help = await runProcess(cli, ["-h"]);
  // A working client must list query_result, the command that run.ts uses to follow a task.
  if (help.code !== 0 || !help.stdout.includes("query_result")) {
    return { status: "client_unusable", cli, error: redact(help.stderr || help.stdout) };
  }
  const version = await runProcess(cli, ["version"]);
  const { code, stdout, stderr } = await runProcess(cli, ["user_credit"]);
  const said = `${stderr}\n${stdout}`;
  return {
    status: code === 0 ? "ready" : SIGNED_OUT.test(said) ? "login_required" : "account_check_failed",
    cli,
    installed: !found,
    version: jsonPayloads(version.stdout),
    account: redact(jsonPayloads(stdout)),
    ...(code !== 0 && { error: redact(said.trim()).slice(0, 2000) }),
  };
}
