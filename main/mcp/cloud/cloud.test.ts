/*
 * Runs the cloud addresses against a local HTTP server that plays the relay and another that plays
 * the MCP service. The relay's server takes the program's WebSocket and also answers requests to
 * the public address it hands out, so a test chooses what the outside check sees. Account and
 * switch are plain fields in `hands`, which a test changes between calls to sign somebody out or
 * in.
 */
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { createToken } from "../preferences";
import { createCloudAddresses } from "./index";

/**
 * Port 0 lets the system choose a free port. Open connections are cut at the end, as a request
 * left unanswered on purpose would otherwise keep the server from closing.
 */
async function listen(answer?: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { server, port: (server.address() as AddressInfo).port };
}

/** Greets as the service does. */
const greet: RequestListener = async (request, response) => {
  let text = "";
  for await (const chunk of request) text += chunk;
  const result = { serverInfo: { name: "kelvo-design" } };
  response.setHeader("content-type", "application/json");
  response.end(JSON.stringify({ jsonrpc: "2.0", id: JSON.parse(text).id, result }));
};

/** `outside` answers at the public address. */
async function setUp(outside: RequestListener = greet) {
  const service = await listen(greet);
  const relay = await listen(outside);
  const lines: WebSocket[] = [];
  const sockets = new WebSocketServer({ server: relay.server });
  sockets.on("connection", (line) => {
    lines.push(line);
    const url = `http://127.0.0.1:${relay.port}/mcp/cloud/${"a".repeat(32)}`;
    line.send(JSON.stringify({ type: "ready", url }));
  });
  // Read afresh by the callbacks below, so a change takes effect at the next call.
  const hands = {
    owner: "kelvo:anna" as string | null,
    confirms: true,
    /** The user's own setting, which a failed start must leave as it was. */
    isOn: false,
    closing: false,
  };
  const cloud = createCloudAddresses({
    host: {
      closing: () => hands.closing,
      listening: () => hands.isOn,
      port: () => service.port,
      // Answers the way back to the earlier state, not simply to off: a service that was on before
      // stays on after a failed start.
      async switchOn() {
        const before = hands.isOn;
        hands.isOn = true;
        return async () => void (hands.isOn = before);
      },
    },
    account: {
      getMcpOwnerKey: () => hands.owner,
      issueMcpSession: async () => ({
        ticket: createToken(),
        tenant: "kelvo",
        uid: "anna",
        expiresAt: Date.now() + 1000,
      }),
      captureMcpSession: (ownerKey) => ({ ownerKey, verify: async () => hands.confirms }) as any,
    },
    relayUrl: `http://127.0.0.1:${relay.port}`,
    checkMs: 2000,
  });
  onTestFinished(() => cloud.close());
  return { cloud, hands, lines };
}

const own = "https://agent.example.com/mcp/cloud";

test("an address is only offered once an agent could use it, and goes with its account and its relay", async () => {
  const { cloud, hands, lines } = await setUp();
  await cloud.save(own);
  const starting = cloud.start();
  // Checked without awaiting: the start has to show up at once, and the user's own address must
  // not be offered in the meantime.
  expect(cloud.status()).toMatchObject({ cloudStarting: true, cloudUrl: "", cloudToken: "" });
  await starting;
  // A second start with a ready address of the same account returns early, hence the single line
  // at the relay.
  await cloud.start();
  expect(lines).toHaveLength(1);
  const ready = cloud.status();
  expect(ready).toMatchObject({ cloudAutomatic: true, cloudPublicVerified: true, cloudError: "" });
  expect(ready.cloudAgentCopyPrompt).toContain(`Bearer ${ready.cloudToken}`);
  expect(ready.cloudAgentPrompt).not.toContain(ready.cloudToken);

  // The address is hidden, not ended, while another account is signed in; the relay's line is
  // still open when the first one returns.
  hands.owner = "kelvo:bert";
  expect(cloud.status()).toMatchObject({ cloudUrl: "", cloudToken: "", cloudAgentCopyPrompt: "" });
  hands.owner = "kelvo:anna";
  lines[0].close();
  await expect.poll(() => cloud.status().cloudError).toBe("云端中转已断开，请重新生成接入指令");
  // The successful start has replaced the user's own address, so there is none to fall back on.
  expect(cloud.current()).toBeNull();

  await cloud.start();
  // Not awaited: the address has to be gone by the time the call returns.
  cloud.invalidate();
  expect(cloud.current()).toBeNull();
  expect(cloud.status().cloudError).toBe("Kelvo Design 账号或设备已更改，请重新生成云端接入指令");
});

test("a network that hides the address from this computer does not stop it; a wrong answer there does", async () => {
  // The outside never answers, so the check uses up its 2000 ms, finds the address unreachable and
  // then settles for the local service.
  const hidden = await setUp(() => undefined);
  await hidden.cloud.start();
  expect(hidden.cloud.status()).toMatchObject({ cloudAutomatic: true, cloudPublicVerified: false });

  // An answer without the JSON content type makes the check say "refused", and then the local
  // service is not even asked.
  const wrong = await setUp((_, response) => void response.end("<html>"));
  await wrong.cloud.save(own);
  const message = "云端 MCP 连接校验失败，请检查网络后重试";
  await expect(wrong.cloud.start()).rejects.toThrow(message);
  // The user's own address is given up only after a start has succeeded, so it survives this one.
  expect(wrong.cloud.current()).toMatchObject({ url: own, automatic: false });
  expect([wrong.hands.isOn, wrong.cloud.status().cloudError]).toEqual([false, message]);
});

test("signing out while an address is being made ends that, with the reason", async () => {
  const { cloud, hands } = await setUp(() => undefined);
  const starting = cloud.start();
  // The expectation is attached before the start is ended, so that its rejection never goes
  // unhandled.
  const failed = expect(starting).rejects.toThrow("账号或设备已更改");
  // The URL is set once the relay is ready and just before the check, so the sign-out falls into
  // the middle of the check.
  await expect.poll(() => cloud.current()?.url).toBeTruthy();
  hands.owner = null;
  cloud.invalidate();
  await failed;
  expect([cloud.current(), hands.isOn]).toEqual([null, false]);
});

test("the user's own address is a public one, and keeps its token while it and the account stay", async () => {
  const { cloud, hands } = await setUp();
  // The upper-case path passes the first pattern, which ignores case, and fails the exact
  // comparison of the path; the IP address fails because its last label has no letter.
  const refused = [
    ...["http://agent.example.com/mcp/cloud", `${own}/`, `${own}?a`, "https://a@agent.example.com/mcp/cloud"],
    ...["https://agent.example.com/MCP/cloud", "https://localhost/mcp/cloud", "https://10.0.0.1/mcp/cloud"],
    ...["https://nas.local/mcp/cloud", "https://a.home.arpa/mcp/cloud", "https://a..com/mcp/cloud", 5],
  ];
  for (const address of refused) {
    await expect(cloud.save(address as string), String(address)).rejects.toThrow("请输入使用公网域名");
  }
  // Blanks go, scheme and host become lower case, and the port stays.
  await cloud.save(" HTTPS://Agent.Example.com:8443/mcp/cloud ");
  const first = cloud.current()!;
  expect(first.url).toBe("https://agent.example.com:8443/mcp/cloud");
  const { token } = first;
  await cloud.save(first.url);
  expect(cloud.current()!.token).toBe(token);
  hands.owner = "kelvo:bert";
  await expect(cloud.rotate()).rejects.toThrow("当前 Kelvo Design 账号已更改，请重新接入");
  // Same URL, other account: the token must change, or the earlier account's agents could still
  // use it.
  await cloud.save(first.url);
  expect(cloud.current()!.token).not.toBe(token);
  hands.confirms = false;
  await expect(cloud.save(own)).rejects.toThrow("请先登录并验证当前 Kelvo Design 设备");
  // Taking the address away needs no confirmed device, so it works even now.
  await cloud.save("");
  expect(cloud.current()).toBeNull();
  await expect(cloud.rotate()).rejects.toThrow("请先设置云端 MCP 地址");
});
