/*
 * Bundles a small program and runs it in a Node process of its own, because a quit ends the
 * process it happens in. What that process printed shows the order of the steps.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, test } from "vitest";

test("a quit waits for what is still on its way to the disk", async () => {
  const contents = `
    import { createLifecycle } from "./lifecycle";
    const lifecycle = createLifecycle(async () => console.log("closed"));
    lifecycle.onExit(() => new Promise((resolve) => setTimeout(resolve, 100)).then(() => console.log("saved")));
    lifecycle.quit();`;
  const stdin = {
    contents,
    resolveDir: import.meta.dirname,
    sourcefile: join(import.meta.dirname, "quit.ts"),
  };
  const { outputFiles } = await build({ stdin, bundle: true, platform: "node", write: false });
  const printed = execFileSync(process.execPath, ["-e", outputFiles[0].text], { encoding: "utf8" });
  // The clean-up comes first; "saved" follows 100 ms later, well within the limit of 10 seconds.
  expect(printed).toBe("closed\nsaved\n");
});
