// Assumed, not checked against the real add-on: its file is addon.py, its port 9876, and it answers this one request.
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { codeOf, fieldsIn, isFile } from "../../_shared/files";
import { runAsProgram } from "../../_shared/front";

const PORT = 9876;

async function askForScene(): Promise<string> {
  const socket = connect({ host: "127.0.0.1", port: PORT, signal: AbortSignal.timeout(7000) }).setEncoding(
    "utf8",
  );
  socket.write(JSON.stringify({ type: "get_scene_info" }));
  try {
    let heard = "";
    for await (const chunk of socket) {
      heard += chunk;
      const { status, result } = fieldsIn(heard);
      if (status)
        return status === "success" && result && !Object(result).error ? "scene_read" : "scene_read_failed";
    }
    return "service_not_responding";
  } catch (error) {
    // Only a port that nobody holds may lead to a start.
    return codeOf(error) === "ECONNREFUSED" ? "service_not_connected" : "service_not_responding";
  }
}

async function probe(root: string) {
  const addon = join(root, "addon.py");
  if (!isFile(addon)) return { ok: false, code: "addon_missing", hostControlVerified: false };
  const addonSha256 = createHash("sha256").update(readFileSync(addon)).digest("hex");
  const code = await askForScene();
  const ok = code === "scene_read";
  return { ok, code, hostControlVerified: ok, addonSha256, port: PORT };
}

await runAsProgram(import.meta.url, async ([action, root]) => {
  console.log(
    JSON.stringify(
      action === "--status" && root ? await probe(root) : { ok: false, code: "invalid_arguments" },
    ),
  );
});
