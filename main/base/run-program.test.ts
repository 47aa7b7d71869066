/*
 * Checks that a process tree dies when the program that runs it exits. Three processes take part:
 * this test holds a server, a spawned program calls `runProgram`, and that one's child connects
 * back to the server. The child's first output makes its parent exit, and the closing of the
 * socket shows that the child is gone.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, onTestFinished, test } from "vitest";

// On Windows no program has a group of its own.
test.skipIf(process.platform === "win32")(
  "a program that leads its own group ends with the one that runs it",
  async () => {
    const server = createServer().listen(0, "127.0.0.1");
    onTestFinished(() => void server.close());
    await once(server, "listening");
    // The open connection would keep this process alive for good, so only a kill can end it.
    const work = `require("net").connect(${(server.address() as AddressInfo).port}, () => console.log("begun"))`;
    const contents = `
    import { runProgram } from "./run-program";
    void runProgram(process.execPath, ["-e", ${JSON.stringify(work)}], { tree: true, onOutput: () => process.exit() });`;
    const stdin = {
      contents,
      resolveDir: import.meta.dirname,
      sourcefile: join(import.meta.dirname, "exit.ts"),
    };
    // Bundled into one script, since `-e` takes plain text and could not resolve the TypeScript
    // imports.
    const { outputFiles } = await build({ stdin, bundle: true, platform: "node", write: false });
    spawn(process.execPath, ["-e", outputFiles[0].text]);
    const [socket]: Socket[] = await once(server, "connection");
    onTestFinished(() => void socket.destroy());
    // Unless the socket is read, its end goes unnoticed and "close" does not come.
    socket.on("error", () => undefined).resume();
    await expect(once(socket, "close")).resolves.toBeDefined();
  },
);
