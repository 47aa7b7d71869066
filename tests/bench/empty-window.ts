// The program without anything in it: what its services and pages add to the start is measured beside this.
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { startHost } from "../../host";

const dataDir = process.argv[2];
mkdirSync(dataDir, { recursive: true });
const host = await startHost({
  name: "Empty",
  id: "empty",
  command: [],
  domain: "kelvo.localhost",
  dataDir,
  wireDir: join(dirname(dirname(fileURLToPath(import.meta.url))), "host"),
  browser: process.env.KELVO_BROWSER,
  browserSetting: "KELVO_BROWSER",
  headless: false,
  announce: () => undefined,
});
const page = { "content-type": "text/html" };
host.server.handleOrigin("main", () => new Response("<head><title>Empty</title></head>", { headers: page }));
host.windows.onAllClosed(() => host.lifecycle.quit());
host.windows.open(
  { origin: "main", title: "Empty", width: 1440, height: 960 },
  { loaded: () => console.log("renderer loaded") },
);
