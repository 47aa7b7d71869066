import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { remoteControl } from "../../practice/control";
import { removeFolder } from "./folders";

/** A gateway that goes on when the program is killed, as the real one does. */
export async function startLastingGateway() {
  const token = "lasting";
  const folder = mkdtempSync(join(tmpdir(), "kelvo-gateway-"));
  const gateway = spawn(
    process.execPath,
    [join(import.meta.dirname, "../../dist/practice/index.js"), folder],
    {
      env: { ...process.env, KELVO_PRACTICE_TOKEN: token },
      stdio: ["ignore", "pipe", "inherit"],
    },
  );
  const origin = await new Promise<string>((resolve) => {
    let printed = "";
    gateway.stdout?.on("data", (chunk) => {
      printed += chunk;
      const [, address] = printed.match(/练习网关 (\S+)/) ?? [];
      if (address) resolve(address);
    });
  });
  return {
    /** What a program needs to use it. */
    env: { KELVO_GATEWAY_URL: `${origin}/v1` },
    practice: remoteControl(async () => origin, token),
    stop() {
      gateway.kill();
      removeFolder(folder);
    },
  };
}
