// Tells which GPU the WebGL of a headless browser lands on under each set of flags.
import { withBrowser } from "../../_shared/film/browser";
import { messageOf, runAsProgram } from "../../_shared/front";
import { GPU_ANGLES, projectDriver } from "../renderer/tools";
import { gpuInfo } from "./src/core/gpu";

/**
 * Shared by every set, so the answers differ only by the flags under test.
 */
const BASE = ["--no-sandbox", "--ignore-gpu-blocklist", "--enable-gpu-rasterization"];
const SETS = {
  "angle-vulkan": GPU_ANGLES.vulkan,
  "gl-egl": ["--use-gl=egl"],
  "angle-gl-egl": GPU_ANGLES["gl-egl"],
  "kit-default": ["--use-gl=angle"],
};

/**
 * Flags count only when a browser starts, so each set needs a launch of its own. gpuInfo then runs
 * inside the page, where a document exists.
 */
async function probe(executable: string | undefined, flags: string[]): Promise<string> {
  if (!executable) throw new Error("usage: node gpu_probe.mjs <chrome path>");
  return withBrowser(
    await projectDriver(import.meta.url),
    { executable, flags: [...BASE, ...flags] },
    async (browser) => (await browser.newPage()).evaluate(gpuInfo),
  );
}

await runAsProgram(import.meta.url, async ([executable]) => {
  for (const [name, flags] of Object.entries(SETS)) {
    // A failed launch becomes that set's answer, cut to one line, and the next set still gets its
    // turn.
    const answer = await probe(executable, flags).catch(
      (error) => `FAILED: ${messageOf(error).split("\n")[0]}`,
    );
    console.log(name.padEnd(13), answer);
  }
});
