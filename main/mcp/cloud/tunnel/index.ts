/*
 * Runs the tunnel program as a child process behind a local filtering proxy and reports the public
 * address it prints. The program's file and the proxy come first, since the child is started with
 * the proxy's address. The start resolves once the output has shown both an origin and a
 * registered connection, in either order. Stopping, failing and the child's own exit meet in one
 * shutdown that closes the proxy and waits for the child.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { inheritedEnv } from "../../../base/child-env";
import { runProgram } from "../../../base/run-program";
import { settings } from "../../../settings";
import { CLOUD_PATH } from "../frames";
import { checkPort, type PublicAddress, type PublicAddressOrder } from "../provider";
import { prepareCloudflared } from "./program";
import { startProxy } from "./proxy";

export interface TunnelOverrides {
  prepareBinary?(folder: string, signal: AbortSignal): Promise<string>;
  spawnProcess?: typeof runProgram;
  startupTimeoutMs?: number;
}

const MAX_LINE = 8192;
/**
 * One host label of 1 to 63 characters, directly under the configured domain. The lookahead
 * demands an end after it, so the same text followed by `.elsewhere.example` does not match.
 */
const TUNNEL_ORIGIN = new RegExp(
  `https://[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?\\.${settings.tunnel.domain.replaceAll(".", "\\.")}(?=/?(?:[\\s|"\\\\]|$))`,
  "i",
);

/** Nothing of a tunnel that the user runs for other purposes. */
const ownEnv = () =>
  Object.fromEntries(
    Object.entries(inheritedEnv()).filter(([name]) => !/^(?:TUNNEL|CLOUDFLARED)_/i.test(name)),
  );

/** Gives this computer a public address that needs no account and lasts as long as its program runs. */
export async function startKelvoQuickTunnel(
  { userDataDir, port, onExit, signal }: PublicAddressOrder,
  {
    prepareBinary = prepareCloudflared,
    spawnProcess = runProgram,
    startupTimeoutMs = 45_000,
  }: TunnelOverrides = {},
): Promise<PublicAddress> {
  signal.throwIfAborted();
  checkPort(port);
  const folder = join(userDataDir, "mcp-quick-tunnel");
  await mkdir(folder, { recursive: true });
  const program = await prepareBinary(folder, signal);
  const config = join(folder, "quick-config.yml");
  await writeFile(config, "{}\n");
  signal.throwIfAborted();

  let origin = "";
  // The proxy reads the origin anew through this function; while it is empty, every request is
  // answered with 404.
  const proxy = await startProxy(port, () => origin);
  if (signal.aborted) {
    await proxy.close();
    throw signal.reason;
  }

  return new Promise((resolve, reject) => {
    const ending = new AbortController();
    const kill = () => ending.abort();
    const calledOff = () => fail(signal.reason);
    const timer = setTimeout(() => fail(new Error("启动自动中转超时，请检查网络后重试。")), startupTimeoutMs);
    const unfinished = { stdout: "", stderr: "" };
    let isRegistered = false;
    let isReady = false;
    let stopping: Promise<void> | undefined;

    // Also detaches the caller's signal, so after readiness an abort no longer ends the tunnel and
    // `stop` has to be called.
    function endStart() {
      clearTimeout(timer);
      signal.removeEventListener("abort", calledOff);
    }

    function stop() {
      endStart();
      process.off("exit", kill);
      kill();
      stopping ??= Promise.all([proxy.close(), ended]).then(() => undefined);
      return stopping;
    }

    // Reports only after the proxy and the child are gone, to `reject` before readiness and to
    // `onExit` after it; calls that come once stopping has begun are ignored.
    function fail(error: Error) {
      if (stopping) return;
      const tell = isReady ? onExit : reject;
      stop()
        .then(() => tell(error))
        .catch(() => undefined);
    }

    function onOutput(text: string, stream: keyof typeof unfinished) {
      if (isReady || stopping) return;
      const lines = (unfinished[stream] + text).split(/\r?\n/);
      // Output may break anywhere: `INF Regis` waits here until `tered tunnel connection` and a
      // newline arrive.
      unfinished[stream] = lines.pop()!.slice(-MAX_LINE);
      for (const line of lines) {
        origin ||= TUNNEL_ORIGIN.exec(line)?.[0].toLowerCase() ?? "";
        isRegistered ||= line.includes("Registered tunnel connection");
      }
      if (!origin || !isRegistered) return;
      isReady = true;
      endStart();
      resolve({ url: origin + CLOUD_PATH, localUrl: `http://${proxy.address}${CLOUD_PATH}`, stop });
    }

    const args = [
      ...["tunnel", "--config", config, "--no-autoupdate", "--loglevel", "info", "--protocol", "http2"],
      ...[
        "--metrics",
        "127.0.0.1:0",
        "--url",
        `http://${proxy.address}`,
        "--http-host-header",
        proxy.address,
      ],
    ];
    process.on("exit", kill);
    signal.addEventListener("abort", calledOff);
    const ended = spawnProcess(program, args, {
      env: ownEnv(),
      signal: ending.signal,
      onOutput,
      keep: MAX_LINE,
    }).then(
      () => fail(new Error("自动中转已退出，请重新生成接入指令。")),
      () => fail(new Error("无法启动自动中转组件。")),
    );
  });
}
