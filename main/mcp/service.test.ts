import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, test } from "vitest";
import { SETTINGS_FILE } from "./service";
import {
  ANNA,
  type Asked,
  agentOf,
  ask,
  BERT,
  connectAgent,
  freePort,
  startService,
} from "./service.fixture";

const DOCUMENT = { nodes: [{ id: "a", type: "text", text: "雨" }], edges: [] };

test("an agent gets in with the connection record until the token is renewed or the service is switched off", async () => {
  const { service, status, port, projects, hands } = await startService();
  expect(status).toMatchObject({ running: true, error: "", allowAllProjects: true });
  expect(status.agentPrompt.endsWith(JSON.stringify(status.workBuddyConfig))).toBe(true);
  await projects.save({ projectName: "湖", doc: DOCUMENT });

  const agent = await agentOf(status);
  expect(agent.client.getServerVersion()).toMatchObject({ name: "kelvo-design", version: "1.2.3" });
  // Counts the entries of `TOOLS`, so adding or removing a tool changes this number.
  expect((await agent.client.listTools()).tools).toHaveLength(10);
  expect(await agent.call("kelvo_list_projects")).toMatchObject({
    projects: [{ name: "湖", node_count: 1 }],
  });

  // What is running when the token changes may finish, but its answer goes to nobody.
  hands.job = async () => void (await service.rotate());
  const job = { project_id: "p", job_id: "j" };
  // The grant is given under the old token, the job then renews it, and the closing
  // `assertCurrent` turns the result into this code. The listener stays up during a renewal, so
  // the record can still be delivered.
  expect(await agent.call("kelvo_get_job", job)).toMatchObject({ code: "MCP_ACCESS_REVOKED" });
  // The old token now fails at the endpoint, before any tool, so the call rejects instead of
  // returning a record.
  await expect(agent.call("kelvo_list_projects")).rejects.toThrow("访问令牌无效");
  // The record must be read again, since `status` still holds the token from before.
  const renewed = await agentOf(await service.status());
  expect(await renewed.call("kelvo_list_projects")).toMatchObject({ projects: [{}] });

  await service.save({ ...service.getPreferences(), enabled: false });
  await expect(ask(port, {})).rejects.toThrow("ECONNREFUSED");
});

test("a request that does not prove itself is refused before anything is done", async () => {
  const { port, status } = await startService();
  const { Authorization } = (status.workBuddyConfig as any).mcpServers["kelvo-design"].headers;
  const json = { "Content-Type": "application/json" };
  const proved = { ...json, Authorization };
  const large = Buffer.alloc(600 * 1024, " ");
  // Each row holds a request, then the HTTP status, JSON-RPC code and message it must get. The GET
  // without a token expects 401 and not 405, which fixes that the token is checked before the
  // method. A body that is too large gets 413 both ways, but with -32600 when its length is
  // declared and -32700 when it comes in chunks. The last bytes are a quoted string around 0xff,
  // which is not valid UTF-8 and must not be quietly replaced while decoding.
  const cases: [Asked, number, number, string][] = [
    [{ path: "/mcp/", headers: proved }, 404, -32_601, "MCP 地址为 /mcp"],
    [{ path: "/mcp/cloud", headers: proved }, 404, -32_601, "MCP 地址为 /mcp"],
    [{ headers: { ...proved, Host: `localhost:${port}` } }, 403, -32_600, "MCP 仅接受本地连接"],
    [{ headers: { ...proved, Origin: "https://evil.example" } }, 403, -32_600, "MCP 仅接受本地连接"],
    [{ headers: json, method: "GET" }, 401, -32_600, "访问令牌无效，请从 Kelvo Design 复制最新连接配置"],
    [
      { headers: { ...json, Authorization: `${Authorization}x` } },
      401,
      -32_600,
      "访问令牌无效，请从 Kelvo Design 复制最新连接配置",
    ],
    [{ headers: proved, method: "GET" }, 405, -32_600, "此 MCP 端点接受 POST 请求"],
    [
      { headers: { Authorization, "Content-Type": "text/plain" } },
      415,
      -32_600,
      "请求必须为 application/json",
    ],
    [
      { headers: { ...proved, "Content-Length": String(large.length) }, body: large },
      413,
      -32_600,
      "MCP 请求体过大",
    ],
    [{ headers: { ...proved, "Transfer-Encoding": "chunked" }, body: large }, 413, -32_700, "MCP 请求体过大"],
    [{ headers: proved }, 400, -32_700, "无效的 JSON 请求"],
    [{ headers: proved, body: Buffer.from([0x22, 0xff, 0x22]) }, 400, -32_700, "无效的 JSON 请求"],
  ];
  for (const [asked, status, code, message] of cases) {
    expect(await ask(port, asked)).toMatchObject({
      status,
      headers: { "cache-control": "no-store" },
      body: { jsonrpc: "2.0", id: null, error: { code, message } },
    });
  }
  // The scheme and the media type count in either case, and a charset may follow. The transport
  // wants both types in `Accept`, although the answer is plain JSON.
  const accepted = {
    Authorization: Authorization.replace("Bearer", "bearer"),
    "Content-Type": "APPLICATION/JSON; charset=utf-8",
    Accept: "application/json, text/event-stream",
  };
  // No `initialize` goes before this, because the transport keeps no sessions.
  const body = JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/list" });
  expect(await ask(port, { headers: accepted, body })).toMatchObject({ status: 200, body: { id: 1 } });
});

test("where only some projects are open, an agent sees those and does there what was granted", async () => {
  const { service, projects, status, hands } = await startService();
  const ids: string[] = [];
  for (const projectName of ["湖", "山", "林"]) {
    const saved = await projects.save({ projectName, doc: DOCUMENT });
    ids.push(saved.ok ? saved.projectId : "");
  }
  const [lake, hill, wood] = ids;
  // The lake may be read, the hill may be used for generating, and the wood has no entry.
  const grants = { [lake]: { read: true }, [hill]: { generate: true } };
  await service.save({ ...service.getPreferences(), allowAllProjects: false, grants });
  hands.job = async () => ({ done: true });

  // Saving keeps an existing token, so the record from before the change still lets the agent in.
  const agent = await agentOf(status);
  const listed = (await agent.call("kelvo_list_projects")).projects.map((one: any) => one.project_id);
  expect(listed.sort()).toEqual([lake, hill].sort());
  // Hides the imported `ask` within this test; this one calls a tool on a project.
  const ask = (name: string, project_id: string, more = {}) => agent.call(name, { project_id, ...more });
  expect(await ask("kelvo_get_project", lake)).toMatchObject({ name: "湖", nodes: [{ text: "雨" }] });
  expect(await ask("kelvo_export_asset", lake, { node_id: "a" })).toEqual({ done: true });
  expect(await ask("kelvo_get_job", hill, { job_id: "j" })).toEqual({ done: true });
  const text = { request_id: "1", title: "剧本", content: "第一幕" };
  // All five calls start at once and are awaited in turn. Their arguments fit the schemas, so the
  // refusals come from the grants. "constructor" stands for a name that every plain object
  // inherits and that must not pass as a grant.
  for (const refused of [
    ask("kelvo_add_text", lake, text),
    ask("kelvo_get_project", hill),
    ask("kelvo_get_project", wood),
    ask("kelvo_get_project", "constructor"),
    agent.call("kelvo_create_project", { name: "新" }),
  ]) {
    expect(await refused).toMatchObject({ code: "PROJECT_ACCESS_DENIED" });
  }
});

test("an agent from the cloud reaches the projects of the account that let it in, and only while that is signed in", async () => {
  const { port, projects, hands } = await startService();
  await projects.save({ projectName: "安娜的", doc: DOCUMENT }, { ownerKey: ANNA });
  const others = await projects.save({ projectName: "别人的", doc: DOCUMENT }, { ownerKey: BERT });
  const token = "c".repeat(43);
  const address = { url: "https://relay.example/mcp/cloud", token, ownerKey: ANNA, automatic: false };
  hands.address = address;
  hands.owner = ANNA;
  // The origin has to match that of the address, not that of the local listener.
  const headers = { Authorization: `Bearer ${token}`, Origin: "https://relay.example" };
  const url = `http://127.0.0.1:${port}/mcp/cloud`;

  const agent = await connectAgent({ url, headers });
  expect(await agent.call("kelvo_list_projects")).toMatchObject({ projects: [{ name: "安娜的" }] });
  const foreign = { project_id: others.ok && others.projectId };
  // All projects are open here, so the grant passes and the lookup by owner fails; the agent is
  // not told that the project exists.
  expect(await agent.call("kelvo_get_project", foreign)).toMatchObject({ code: "PROJECT_NOT_FOUND" });
  const made = await agent.call("kelvo_create_project", { name: "云上" });
  expect(made).toMatchObject({ created: true });
  expect((await projects.list({ ownerKey: ANNA })).projects).toHaveLength(2);
  // The local path expects the local token and origin, so what opens the cloud path does not open
  // this one.
  await expect(connectAgent({ url: url.replace("/cloud", ""), headers })).rejects.toThrow();

  hands.confirms = false;
  await expect(agent.call("kelvo_list_projects")).rejects.toThrow("账号或设备授权已失效");
  // An automatic address is not confirmed with the account's site, so the call passes while
  // `confirms` is still false.
  hands.address = { ...address, automatic: true };
  expect(await agent.call("kelvo_list_projects")).toMatchObject({ projects: [{}, {}] });
  // The address still belongs to ANNA, and a route stops counting once another account is signed
  // in.
  hands.owner = BERT;
  await expect(agent.call("kelvo_list_projects")).rejects.toThrow("访问令牌无效");
});

test("arguments that a tool does not take never reach it", async () => {
  const { status, hands } = await startService();
  const agent = await agentOf(status);
  const seen: object[] = [];
  hands.job = async (request) => {
    seen.push(request);
    throw new Error("");
  };
  const video = { project_id: "p", request_id: "r", node_id: "n" };
  // Seconds run from 4 to 25, so 3 and 26 lie just outside; 4.5 is not whole, "5" is not
  // converted, and `colour` is an unknown key.
  for (const wrong of [{ seconds: 3 }, { seconds: 26 }, { seconds: 4.5 }, { seconds: "5" }, { colour: 1 }]) {
    expect(await agent.call("kelvo_submit_video", { ...video, ...wrong })).toMatch(/Invalid arguments/);
  }
  // The job throws an error with no code and an empty message, so both fall back to these
  // defaults.
  const failed = { code: "TOOL_FAILED", message: "Kelvo Design 工具执行失败" };
  expect(await agent.call("kelvo_submit_video", { ...video, node_id: " n " })).toEqual(failed);
  // One entry proves that the five wrong calls never got here, and its `node_id` shows that " n "
  // was trimmed to "n".
  expect(seen).toEqual([video]);
});

test("the settings file brings back what was saved, and never opens more than an older one did", async () => {
  const { userData, service, status, create, hands } = await startService({ maxImageCredits: 0 });
  const file = join(userData, SETTINGS_FILE);
  const saved = JSON.parse(readFileSync(file, "utf8"));
  // A new service reads the file when it is created, so it need not be started. The one already
  // running keeps its settings in memory and does not notice the replaced file.
  const load = (record: object) => {
    writeFileSync(file, JSON.stringify(record));
    return create().getPreferences();
  };
  expect(load(saved)).toEqual(service.getPreferences());
  // In this older record a limit of 0 is read as null, whereas the 0 saved above stays 0.
  const older = { enabled: true, maxImageCredits: 0 };
  expect(load(older)).toMatchObject({ enabled: true, allowAllProjects: false, maxImageCredits: null });
  // A grant counts only if it is exactly `true`, so 1 is dropped and no grants are left; the next
  // record keeps its grant and stays limited to it.
  expect(load({ grants: { p: { read: 1 } } })).toMatchObject({ allowAllProjects: true, grants: {} });
  expect(load({ grants: { p: { read: true } } })).toMatchObject({ allowAllProjects: false });
  // A port out of range in the file gives the default port and a service that is off, where `save`
  // would throw.
  expect(load({ ...saved, port: 80 })).toMatchObject({ enabled: false, port: 17_680 });
  expect(hands.log.join()).not.toContain(saved.token);

  for (const [wrong, message] of [
    [{ port: "" }, "端口必须是 1024 到 65535 之间的整数"],
    [{ maxImageCredits: -1 }, "生图执行上限必须在 0 到 1000000 之间"],
  ] as const) {
    await expect(service.save({ ...status, ...wrong })).rejects.toThrow(message);
  }
  expect(service.getPreferences()).toMatchObject({ enabled: true, maxImageCredits: 0 });
});

test("a port that is taken is named, and the service comes up on another", async () => {
  const { service, port, status } = await startService();
  const taken = await freePort();
  const other = createServer().listen(taken, "127.0.0.1");
  // A port that cannot be had does not make `save` fail; the reason stands in the status.
  const busy = await service.save({ ...status, port: taken });
  other.close();
  expect(busy).toMatchObject({
    running: false,
    error: `端口 ${taken} 已被占用，请更换端口。`,
    workBuddyConfig: null,
    agentPrompt: "",
  });
  // The former port is free again, because the old listener was stopped before the other port was
  // tried.
  expect(await service.save({ ...status, port })).toMatchObject({ running: true, error: "" });
});

test("an address in the cloud switches the service on, and off again when it comes to nothing", async () => {
  const { service, port, hands } = await startService({ enabled: false });
  const putBack = await hands.cloudHost.switchOn();
  expect(await service.status()).toMatchObject({ enabled: true, running: true });
  await putBack();
  expect(await service.status()).toMatchObject({ enabled: false, running: false });

  const other = createServer().listen(port, "127.0.0.1");
  await expect(hands.cloudHost.switchOn()).rejects.toThrow("已被占用");
  other.close();
  // Putting the settings back also clears the start error, so the reason reaches the caller
  // through the rejection alone.
  expect(await service.status()).toMatchObject({ enabled: false, error: "" });
});

test("a service that closes answers nobody and takes no more settings", async () => {
  const { service, port, status } = await startService();
  await service.close();
  await expect(ask(port, {})).rejects.toThrow("ECONNREFUSED");
  await expect(service.save(status)).rejects.toThrow("Kelvo Design 正在退出");
  // Starting after closing does not throw, unlike `save`, but nothing listens.
  await service.start();
  expect(await service.status()).toMatchObject({ running: false });
});
