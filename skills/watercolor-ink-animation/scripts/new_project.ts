/*
 * Copies the template into the folder named on the command line.
 */
import { copyTemplate } from "../../_shared/copy-template";
import { runAsProgram } from "../../_shared/front";

await runAsProgram(import.meta.url, ([folder]) =>
  copyTemplate(new URL("../template", import.meta.url), folder, "studio.html"),
);
