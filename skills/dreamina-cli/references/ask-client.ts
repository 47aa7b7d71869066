// The sub-agent may not start the client itself. This lets it ask the two things that cost nothing.
import { demand, runAsProgram } from "../../_shared/front";
import { jsonPayloads, redact, runProcess } from "../job/client";
import { tellRedacted } from "../job/failure";
import { OPERATIONS } from "../job/folder";
import { findExecutable } from "../job/readiness";

async function main([wish, ...rest]: string[]) {
  // Accepts "help" alone or with one known command; further words are refused instead of being
  // passed on.
  const isHelp =
    wish === "help" && rest.length <= 1 && rest.every((name) => [...OPERATIONS, "list_task"].includes(name));
  demand(
    isHelp || wish === "list_task",
    "Usage: node ask-client.mjs help [operation] | list_task [its options]",
  );
  const cli = findExecutable();
  demand(cli, "No client was found; run prepare.");
  // "help list_task" becomes "list_task -h", and "help" alone becomes "-h".
  const { code, stdout, stderr } = await runProcess(cli, isHelp ? [...rest, "-h"] : [wish, ...rest]);
  demand(code === 0, stderr || stdout || "The client did not answer.");
  // Help is plain text and is printed as such, while list_task's answer is reduced to its JSON
  // payloads. Both are redacted.
  console.log(isHelp ? redact(stdout + stderr) : JSON.stringify(redact(jsonPayloads(stdout))));
}

await runAsProgram(import.meta.url, main, tellRedacted);
