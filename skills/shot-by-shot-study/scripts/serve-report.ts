/*
 * Serves a report folder from the command line, on a given port or on a free one, and keeps
 * running because the listening server holds the process open.
 */
import { once } from "node:events";
import { runAsProgram } from "../../_shared/front";
import { serveReport } from "../report/server";

export { serveReport };

await runAsProgram(import.meta.url, async ([folder, option, value = ""]) => {
  if (!folder || folder === "--help") return console.log("node serve-report.mjs REPORT_FOLDER [--port PORT]");
  const port = option === "--port" ? value : "0";
  if (!/^\d+$/.test(port) || Number(port) > 65_535) throw new Error("Invalid port");
  await once(serveReport(folder, Number(port)), "listening");
});
