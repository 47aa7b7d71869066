/*
 * Checks which addresses are accepted, how a service is recognised, what each one is sent and how
 * its answer is judged. Payloads and address rules are tested as plain functions. Signatures and
 * answers go through `sendWebhook` with a fake request that records the call, so nothing leaves
 * the process. Redirects use a real local server, because there the method, the path and the
 * repeated body matter.
 */
import { createHmac } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test, vi } from "vitest";
import { buildWebhookPayload, detectWebhookType, sendWebhook, validateWebhookUrl } from ".";

const TOO_PLAIN = "Webhook 仅支持 HTTPS 地址（本地调试允许 localhost / 127.0.0.1）";

// Accepted addresses come back normalised: spaces go, the host is in lower case and the default
// port 80 disappears. A host that merely begins with "localhost" is not local.
test.each([
  [" https://A.example/x ", "https://a.example/x"],
  ["http://LOCALHOST:80/x", "http://localhost/x"],
  ["http://[::1]:90/", "http://[::1]:90/"],
  ["http://a.example/", TOO_PLAIN],
  ["http://localhost.a.example/", TOO_PLAIN],
  ["a.example", "Webhook URL 格式无效"],
  [" ", "请填写 Webhook URL"],
])("the address %s gives %s", (address, expected) => {
  const checked = validateWebhookUrl(address);
  expect(checked.ok ? checked.url : checked.error).toBe(expected);
});

// An unknown type such as "slack" leaves the choice to the address, while " Custom " is tidied and
// outweighs it. A service's domain counts only at the end of the host and after a dot.
test.each([
  ["https://open.larksuite.com/x", "auto", "feishu"],
  ["https://open.feishu.cn/x", "slack", "feishu"],
  ["https://oapi.dingtalk.com/x", undefined, "dingtalk"],
  ["https://qyapi.weixin.qq.com/x", "", "wecom"],
  ["https://feishu.cn.evil.example/x", "auto", "custom"],
  ["https://notfeishu.cn/x", "auto", "custom"],
  ["https://open.feishu.cn/x", " Custom ", "custom"],
])("%s asked as %s is %s", (address, requested, type) => {
  expect(detectWebhookType(address, requested)).toBe(type);
});

/**
 * The status "x" is in no table, so the notices must show a failure; 125,000 ms must read "2m5s".
 */
const event = { taskName: "早报", status: "x", trigger: "retry", workspace: "画布", elapsedMs: 125_000 };
/**
 * The error is one character over the limit of 400, the shortest text that gets cut.
 */
const long = { ...event, error: "e".repeat(401), replySummary: " 完成 " };

test("a notice reads the same in every service, and a program gets all of it", () => {
  const error = `${"e".repeat(400)}…`;
  expect(buildWebhookPayload("feishu", long).content).toEqual({
    text: `[Kelvo Design 定时任务] ❌ 失败 · 早报\n触发方式：失败重试 | 耗时：2m5s\n目标画布：画布\n错误信息：${error}\n执行摘要：\n完成`,
  });
  expect(buildWebhookPayload("dingtalk", long).markdown).toEqual({
    title: "Kelvo Design · 早报 ❌ 失败",
    text: `### Kelvo Design · 早报 ❌ 失败\n- **触发方式**：失败重试\n- **耗时**：2m5s\n- **目标画布**：画布\n- **错误信息**：${error}\n\n完成`,
  });
  // Has no canvas, error or summary, and their lines must be missing altogether instead of
  // standing empty.
  expect(buildWebhookPayload("wecom", { status: "test", trigger: "test" }).markdown).toEqual({
    content: "**Kelvo Design · 未命名定时任务 🔔 测试推送**\n> 触发方式：配置测试\n> 耗时：0s",
  });
  // An unknown type gets the full record: the error keeps its 401 characters and the summary its
  // spaces. The secret leaves no trace, and an empty trigger becomes "cron".
  expect(buildWebhookPayload("other", { ...long, trigger: "" }, "secret")).toEqual({
    event: "kelvo.schedule.run",
    taskId: "",
    runId: "",
    credits: 0,
    modelCredits: 0,
    ...long,
    trigger: "cron",
    startedAt: "",
    finishedAt: "",
  });
});

test.each([
  [59_499, "59s"],
  [59_500, "1m"],
  [3_700_000, "61m40s"],
  [-5, "0s"],
])("%i ms take %s", (elapsedMs, text) => {
  // The closing quote belongs to the expected text, so "1m" would not match "1m0s".
  expect(JSON.stringify(buildWebhookPayload("wecom", { elapsedMs }))).toContain(`耗时：${text}"`);
});

/** Sends a notice to a service that answers as given. */
async function send(url: string, answer: Response | Error, secret = "") {
  const request = vi.fn(async (_url: string, _init: RequestInit) => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const result = await sendWebhook({ url, secret, event }, request as any);
  // When the address is refused, no request is made and there is no first call to take apart.
  const [address, init] = request.mock.calls[0] ?? [];
  return { result, url: address ? new URL(address) : undefined, body: init && JSON.parse(String(init.body)) };
}

test("each service gets the signature where it looks for it", async () => {
  // A function instead of a shared value, because the body of a Response can be read only once.
  const ok = () => Response.json({});
  const feishu = await send("https://open.feishu.cn/x", ok(), " key ");
  // The key is the timestamp and the secret without the spaces it was entered with; nothing is fed
  // into the hash.
  const expected = createHmac("sha256", `${feishu.body.timestamp}\nkey`).digest("base64");
  expect(feishu.body.sign).toBe(expected);
  // Ten digits mean seconds; milliseconds would have thirteen.
  expect(feishu.body.timestamp).toMatch(/^\d{10}$/);

  const { url, body } = await send(
    "https://oapi.dingtalk.com/x?access_token=a&sign=old&timestamp=1",
    ok(),
    "key",
  );
  const time = url!.searchParams.get("timestamp");
  // Reading all values shows that the old signature was replaced and not joined by a second one.
  expect(url!.searchParams.getAll("sign")).toEqual([
    createHmac("sha256", "key").update(`${time}\nkey`).digest("base64"),
  ]);
  // "%25" would mean that the signature was encoded twice, and a bare "+" would be read as a
  // space.
  expect(url!.search).not.toMatch(/%25|[+/]/);
  expect(body.sign).toBeUndefined();
  expect((await send("https://a.example/x", ok(), "key")).url!.href).toBe("https://a.example/x");
});

/**
 * Delivers 1,024 bytes per pull without end. Reading stops after 64 chunks, at 65,536 bytes;
 * without that limit the case using it would never finish.
 */
const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1024)) });

// The same code means different things by address: it is a failure for the service that uses it
// and is ignored for a custom one. A body that is not JSON is no failure while the status is 200,
// and an empty error body leaves just the status.
test.each([
  ["https://open.feishu.cn/x", Response.json({ code: 0 }), ""],
  ["https://open.feishu.cn/x", Response.json({ code: 19021, msg: "sign match fail" }), "sign match fail"],
  ["https://oapi.dingtalk.com/x", Response.json({ errcode: -1, errmsg: "系统繁忙" }), "系统繁忙"],
  ["https://qyapi.weixin.qq.com/x", Response.json({ errcode: -1 }), "错误码 -1"],
  ["https://a.example/x", Response.json({ code: 5, errcode: 5 }), ""],
  ["https://open.feishu.cn/x", new Response("ok"), ""],
  ["https://a.example/x", Response.json({ message: "no" }, { status: 403 }), "HTTP 403：no"],
  ["https://a.example/x", new Response("", { status: 500 }), "HTTP 500"],
  ["https://a.example/x", new Response(endless), ""],
  ["https://a.example/x", new Error("没有网络"), "没有网络"],
  ["ftp://a.example/x", new Response(""), TOO_PLAIN],
])("case %#: what %s answers is told as it is", async (url, answer, error) => {
  const { result } = await send(url, answer);
  expect(result.ok ? "" : result.error).toBe(error);
});

// 302 is not followed and counts as a failure. 307 repeats the post at the relative path. 308 back
// to itself ends after the first post and five redirects. A target on plain HTTP is refused before
// a second request goes out.
test.each([
  [302, "/login", "HTTP 302", ["POST /hook"]],
  [307, "/hook/", "", ["POST /hook", "POST /hook/"]],
  [308, "/hook", "HTTP 308", Array(6).fill("POST /hook")],
  [307, "http://a.example/", TOO_PLAIN, ["POST /hook"]],
])("a service that answers %i to %s: %j", async (status, location, error, expected) => {
  const asked: string[] = [];
  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    asked.push(`${request.method} ${request.url}`);
    let body = "";
    for await (const chunk of request) body += chunk;
    bodies.push(body);
    // Only this exact path redirects; "/hook/" answers with an empty 200, which counts as
    // delivered.
    if (request.url === "/hook") response.writeHead(status, { location });
    response.end();
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  try {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook`;
    const result = await sendWebhook({ url, event });
    expect(result.ok ? "" : result.error).toBe(error);
    expect(asked).toEqual(expected);
    // One distinct body over all requests shows that the notice goes along unchanged on each hop.
    expect(new Set(bodies).size).toBe(1);
  } finally {
    // Closing stops new connections; those kept open for reuse are then cut so that they do not
    // hold the server.
    server.close();
    server.closeAllConnections();
  }
});
