/*
 * Command line for publishOutput: takes the request and the manifest, and prints one line of JSON.
 */
import { runAsProgram } from "../../_shared/front";
import { tellFailure } from "../job/failure";
import { publishOutput } from "../job/publish";

export { publishOutput };

await runAsProgram(
  import.meta.url,
  async ([request, manifest]) => console.log(JSON.stringify(await publishOutput(request, manifest))),
  tellFailure,
);
