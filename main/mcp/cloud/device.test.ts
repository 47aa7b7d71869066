/*
 * Covers cloud addresses that belong to a device instead of an account. The quick tunnel and the
 * outside check are replaced by functions that succeed at once, so the first two tests turn on
 * what is stored and which addresses are accepted. The last one starts the relay directly and
 * watches how it introduces itself.
 */
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { settings } from "../../settings";
import { createToken } from "../preferences";
import { connectAgent, startService } from "../service.fixture";
import { createCloudAddresses } from "./index";
import { startRelay } from "./relay";

const OWN = "https://own.example.com/mcp/cloud";

const startDevice = (url = "") =>
  startService(
    {},
    {
      account: undefined,
      createCloud: (host) =>
        createCloudAddresses({
          host,
          relayUrl: "https://relay.example.com/v1",
          device: {
            userDataDir: "",
            // Hands back the given URL unchecked, so that accepting or refusing it is left to the
            // code under test.
            startQuickTunnel: async () => ({ url, localUrl: "", stop: async () => {} }),
          },
          // With "verified" the loopback check is skipped, and the empty `localUrl` is never
          // requested.
          verifyCloud: async () => "verified",
        }),
    },
  );

test("a device keeps the user's own address, and its requests need no account", async () => {
  const { service, create, port } = await startDevice();
  await service.saveCloud(OWN);
  // Rotated before the restart, so the comparison below shows that the new token was stored and
  // not the first one.
  const { cloudToken } = await service.rotateCloud();
  await service.save({ enabled: true, port });
  await service.close();
  const again = create();
  onTestFinished(again.close);
  await again.start();
  expect(await again.status()).toMatchObject({ cloudUrl: OWN, cloudToken, cloudAccountRequired: false });
  const url = `http://127.0.0.1:${port}/mcp/cloud`;
  const agent = await connectAgent({ url, headers: { authorization: `Bearer ${cloudToken}` } });
  expect(await agent.call("kelvo_list_projects")).toMatchObject({ projects: [] });
  await agent.client.close();
});

// The first label is cut off and the rest must equal the tunnel's domain: `a.b.` leaves `b.` in
// front of it, and a port stays attached behind it, so both fail. The relay's address is compared
// whole, with its `/v1` replaced by `/mcp/cloud`.
test.each([
  [`https://calm-lake.${settings.tunnel.domain}/mcp/cloud`, true],
  ["https://relay.example.com/mcp/cloud", true],
  [`https://a.b.${settings.tunnel.domain}/mcp/cloud`, false],
  [`https://a.${settings.tunnel.domain}:8443/mcp/cloud`, false],
  ["https://elsewhere.example.com/mcp/cloud", false],
])("%s as its automatic address: %s", async (url, isTaken) => {
  const { service, create } = await startDevice(url);
  await service.saveCloud(OWN);
  // A refused address rejects the start; the status below tells the cases apart.
  await service.startCloud().catch(() => undefined);
  expect(await service.status()).toMatchObject(
    isTaken
      ? { cloudUrl: url, cloudAutomatic: true }
      : { cloudUrl: OWN, cloudError: "云端中转没有返回有效的 HTTPS 地址" },
  );
  // A new instance knows just what was stored. An automatic address is never stored, and taking
  // one removes the user's own, so nothing is left after a success.
  expect((await create().status()).cloudUrl).toBe(isTaken ? "" : OWN);
});

test("the relay knows a device by its key", async () => {
  const { userData: userDataDir, port } = await startService();
  const relay = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  onTestFinished(() => relay.close());
  await once(relay, "listening");
  const relayUrl = `http://127.0.0.1:${(relay.address() as AddressInfo).port}`;
  const seen: unknown[] = [];
  relay.on("connection", (line, { url, headers }) => {
    seen.push(url, headers.authorization);
    line.send(JSON.stringify({ type: "ready", url: `${relayUrl}/mcp/cloud` }));
  });
  // Without a ticket the device's key file has to identify it, so the file decides how each start
  // ends.
  const start = () =>
    startRelay({ relayUrl, userDataDir, port, signal: new AbortController().signal, onExit() {} });
  await expect(start()).rejects.toThrow("尚未配置");
  const [file, key] = [join(userDataDir, "mcp-mirabo-relay/device.key"), createToken()];
  mkdirSync(join(file, ".."));
  writeFileSync(file, "short");
  await expect(start()).rejects.toThrow("格式无效");
  writeFileSync(file, `${key}\n`);
  await (await start()).stop();
  // One pair of entries: the two failed starts never reached the relay. The line break after the
  // key in the file is not sent.
  expect(seen).toEqual(["/kelvo-mcp/connect", `Bearer ${key}`]);
});
