/*
 * Command line for preparing the client, running one step of a job and binding a recovered result.
 * It prints the outcome as JSON and also exports the functions for use as a module.
 */
import { printJson, runAsProgram } from "../../_shared/front";
import { tellRedacted } from "../job/failure";
import { prepare } from "../job/readiness";
import { recoverLocal } from "../job/recovery";
import { runJob } from "../job/run";

export { jsonPayloads, redact, runProcess, taskFacts } from "../job/client";
export { installSource } from "../job/install";
export { prepare, recoverLocal, runJob };

const USAGE =
  "Usage: node dreamina-runtime.mjs prepare [--install] | run <workspace>/.wexo/dreamina-jobs/<job>/request.json | recover-local <request.json> <web-result.json>";

function carryOut([command, ...args]: string[]) {
  // Joined arguments match only for none or a single "--install"; two of them give
  // "--install,--install" and end in the usage error.
  if (command === "prepare" && ["", "--install"].includes(args.join())) return prepare(args.length > 0);
  if (command === "run" && args[0]) return runJob(args[0]);
  if (command === "recover-local" && args[0] && args[1]) return recoverLocal(args[0], args[1]);
  throw new Error(USAGE);
}

await runAsProgram(import.meta.url, async (args) => printJson(await carryOut(args)), tellRedacted);
