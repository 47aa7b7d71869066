// Copies the sample film and the motion kit into a folder, to start from.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { copyTemplate } from "../../_shared/copy-template";
import { runAsProgram } from "../../_shared/front";

await runAsProgram(import.meta.url, ([folder]) => {
  copyTemplate(new URL("sample-project", import.meta.url), folder, "src/index.html");
  cpSync(new URL("motion-kit", import.meta.url), join(folder, "motion-kit"), {
    recursive: true,
    force: false,
  });
});
