// Prints the address of the page on which the user chooses voices. Its server outlives this command.
import { fork } from "node:child_process";
import { existsSync, renameSync } from "node:fs";
import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { CommandError, printJson, runAsProgram } from "../../_shared/front";
import { answerFileOf, readPreview, servePreview } from "./server";

await runAsProgram(import.meta.url, async ([name, role]) => {
  if (!name) throw new CommandError("usage: preview.mjs <data.json>");
  const dataFile = resolve(name);
  if (role === "--serve") {
    process.send?.(await servePreview(dataFile, new URL("../page/voice-preview.html", import.meta.url)));
    return;
  }
  // Read here too: the server has no output on which to complain.
  readPreview(dataFile);
  const feedback = answerFileOf(dataFile);
  // The last round's answer must not pass for this one's.
  if (existsSync(feedback)) renameSync(feedback, feedback.replace(/json$/, "previous.json"));
  const server = fork(fileURLToPath(import.meta.url), [dataFile, "--serve"], {
    detached: true,
    stdio: "ignore",
  });
  const url = await new Promise((started, failed) => {
    server.once("message", started).once("exit", () => failed(new Error("the preview server did not start")));
  });
  server.disconnect();
  server.unref();
  printJson({ url, feedback, pid: server.pid });
});
