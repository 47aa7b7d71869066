import { spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import puppeteer, { type Browser } from "puppeteer-core";
import { findProgram } from "../../host/system/run";
import { TEST_LIMIT } from "./limits";

export interface Screen {
  display: string;
  close(): void;
}

/** A screen that nobody sees; undefined where the system has no program for one. */
export async function openScreen(): Promise<Screen | undefined> {
  const program = findProgram("Xvfb");
  if (!program) return undefined;
  const args = ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"];
  const child = spawn(program, args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const number = await new Promise<string>((resolve, reject) => {
    (child.stdio[3] as Readable).once("data", (chunk) => resolve(String(chunk).trim()));
    child.once("exit", () => reject(new Error("Xvfb does not start")));
  });
  return { display: `:${number}`, close: () => void child.kill() };
}

/**
 * A start script for the program's browser that also lets a test look into its windows; answers the script's path
 * and how to connect once the browser runs.
 */
export function openBrowser(browser: string, folder: string, profile: string) {
  const script = join(folder, "browser.sh");
  writeFileSync(script, `#!/bin/sh\nexec "${browser}" --remote-debugging-port=0 "$@"\n`, { mode: 0o755 });
  return {
    script,
    async connect(): Promise<Browser> {
      const file = join(profile, "DevToolsActivePort");
      for (;;) {
        try {
          const [port] = readFileSync(file, "utf8").split("\n");
          return await puppeteer.connect({
            browserURL: `http://127.0.0.1:${port}`,
            defaultViewport: null,
            protocolTimeout: TEST_LIMIT,
          });
        } catch {
          // Until it runs, the file is missing or an earlier browser's.
          await new Promise((resolve) => setTimeout(resolve, 50));
        }
      }
    },
  };
}
