import { writeFileSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { createFriendlyError } from "./friendly-error";
import { type Answer, createTestCore, fullQuota, startGateway } from "./gateway.fixture";
import { createApiRequest } from "./requests";
import type { BillingScope } from "./types";

async function connect(answer: Answer, apiKeys = ["k1"]) {
  // The quota question is always answered with full buckets, so `answer` sees just the requests a
  // test is about. The question still appears in `received` and `paths()`.
  const gateway = await startGateway((request, response) =>
    request.path === "/v1/credits" ? { body: fullQuota } : answer(request, response),
  );
  const core = createTestCore(gateway.url);
  core.config.writeConfig({ apiKeys });
  return { ...core, gateway, api: core.requests.apiRequest };
}

const failure = (promise: Promise<unknown>): Promise<any> =>
  promise.then(
    () => expect.fail("it should have failed"),
    (error) => error,
  );

test("a paid request asks for the quota first; a read and a recovery do not", async () => {
  const { api, gateway } = await connect(({ method, path, body }) => ({ body: { method, path, body } }));
  expect(await api("/v1/images/generations", { method: "POST", body: { n: 1 } })).toEqual({
    method: "POST",
    path: "/v1/images/generations",
    body: { n: 1 },
  });
  await api("/v1/models");
  await api("/v1/tasks/7/recover", { method: "POST" });
  expect(gateway.paths()).toEqual([
    "GET /v1/credits",
    "POST /v1/images/generations",
    "GET /v1/models",
    "POST /v1/tasks/7/recover",
  ]);
  // Entry 0 is the quota question, so entry 1 is the paid request.
  expect(gateway.received[1].key).toBe("k1");
});

test("a bucket that is used up stops the request before it leaves", async () => {
  // Only the video bucket is empty. The refusal therefore also shows that a video request is held
  // against that bucket and not against another.
  const empty = { quota: { ...fullQuota.quota, videoSeconds: { left: 0, total: 5 } } };
  const gateway = await startGateway(() => ({ body: empty }));
  const { config, requests } = createTestCore(gateway.url);
  config.writeConfig({ apiKeys: ["k"] });
  const error = await failure(requests.apiRequest("/v1/videos/generations", { method: "POST", body: {} }));
  expect(error).toMatchObject({
    code: "ACCOUNT_QUOTA_REQUIRED",
    status: 402,
    message: "视频额度已用完，请补充后再试",
  });
  expect(gateway.paths()).toEqual(["GET /v1/credits"]);
});

test("nothing is bought whose result would find no place on the disk", async () => {
  const { api, gateway, media } = await connect(() => ({ body: {} }));
  // A full disk refuses in the same way.
  writeFileSync(media.mediaDir(), "");
  expect(await failure(api("/v1/audio/speech", { method: "POST", body: {} }))).toMatchObject({
    code: "MEDIA_WRITE_FAILED",
    message: expect.stringMatching(/^没有提交：无法写入媒体文件夹/),
  });
  // The quota question went out, but the submission did not: the place on the disk is checked
  // before anything is bought.
  expect(gateway.paths()).toEqual(["GET /v1/credits"]);
  // What needs no place there is not refused for it.
  expect(await api("/v1/audio/transcriptions", { method: "POST", body: {} })).toEqual({});
});

test("a broken read is tried over fresh connections, a broken submission is not sent again", async () => {
  let reads = 0;
  const { api, gateway, pauses } = await connect(({ method }, response) => {
    // Two reads are cut off and the third is answered. One pause of 600 ms is recorded, so one of
    // the two repeats goes out without a wait.
    if (method === "GET" && ++reads === 3) return { body: "[]" };
    response.destroy();
    return undefined;
  });
  expect(await api("/v1/models")).toEqual([]);
  expect(pauses).toEqual([600]);
  const error = await failure(api("/v1/videos/generations", { method: "POST", body: {} }));
  // The submission reached the gateway before the connection broke, so its outcome is unknown and
  // the error forbids a repeat.
  const sent = { code: "NETWORK", message: `无法连接 ${gateway.url}/v1`, noRetrySameRequest: true };
  expect(error).toMatchObject(sent);
  expect(error.hint).toMatch(/^检查网络或代理设置（ECONNRESET/);
  expect(gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(1);
});

test("a generation that reached nobody is not said to be paid for, and may be sent again", async () => {
  const gateway = await startGateway((_, response) => {
    // Stops listening while the quota question is being answered. The answer still arrives, but
    // the submission that follows finds no one to connect to.
    (response.socket as any).server.close();
    return { body: fullQuota };
  });
  const { config, requests } = createTestCore(gateway.url);
  config.writeConfig({ apiKeys: ["k"] });
  const error = await failure(requests.apiRequest("/v1/videos/generations", { method: "POST", body: {} }));
  // The pattern allows no `；` after the code, so no further clause, such as one about a possible
  // charge, may follow.
  expect(error.hint).toMatch(/^检查网络或代理设置（ECONNREFUSED[^；]*$/);
  expect(error.noRetrySameRequest).toBeUndefined();
});

test("a generation whose reply broke off may be paid for, so it forbids another attempt", async () => {
  const { api, gateway } = await connect((_, response) => {
    // Sends the head and one character and never ends, so the time runs out while the body is
    // being read, not while waiting for a reply.
    response.writeHead(200).write("{");
    return undefined;
  });
  const submit = (path: string, options = {}) =>
    failure(api(path, { method: "POST", body: {}, timeout: 1500, ...options }));
  expect(await submit("/v1/images/generations")).toMatchObject({
    code: "TIMEOUT",
    message: "读取响应超时，连接已中断",
    noRetrySameRequest: true,
    hint: expect.stringContaining(new URL(gateway.url).host),
  });
  // The same break in a chat does not forbid another attempt.
  expect((await submit("/v1/chat/completions")).noRetrySameRequest).toBeUndefined();

  const stop = new AbortController();
  // Counted here because earlier submissions left their paths behind. Aborting before the second
  // new path appears would cancel the quota question instead of the generation.
  const sent = gateway.paths().length;
  const stopped = submit("/v1/images/generations", { timeout: 5000, signal: stop.signal });
  // The question for the quota, then the request.
  await vi.waitFor(() => expect(gateway.paths()).toHaveLength(sent + 2));
  stop.abort();
  expect(await stopped).toMatchObject({ code: "CANCELLED", message: "已停止生成" });
  // The signal is already aborted, so the call ends at the quota check, and the message differs
  // from the one above.
  expect(await submit("/v1/images/generations", { signal: stop.signal })).toMatchObject({
    code: "CANCELLED",
    message: "已停止额度核验",
  });
});

test.each([
  [500, true],
  [400, false],
])("whether a generation may be paid for when its reply of status %i broke off", async (status, isOpen) => {
  const { api } = await connect((_, response) => {
    // Promises nine bytes, sends one and cuts the connection, so the status arrives but the body
    // fails. A 400 is a refusal and leaves nothing to pay for; a 500 leaves that open.
    response.writeHead(status, { "Content-Length": 9 }).write("{", () => response.destroy());
    return undefined;
  });
  const error = await failure(api("/v1/images/generations", { method: "POST", body: {} }));
  expect([error.code, Boolean(error.noRetrySameRequest)]).toEqual(["NETWORK", isOpen]);
});

test("without a reply in time the user learns where to look for the result", async () => {
  const { api } = await connect(() => undefined);
  // The gateway accepts the request and never replies; 40 ms keep the test short.
  expect(await failure(api("/v1/models", { timeout: 40 }))).toMatchObject({
    code: "TIMEOUT",
    hint: expect.stringMatching(/^生图和出片耗时较长，可稍后到 127\.0\.0\.1:\d+ 查看任务结果$/),
  });
});

test("the limit is for the answer, however long reference films take to leave", async () => {
  const { config, friendlyError } = await connect(() => undefined);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Built by hand, since the sending itself has to be slowed down. The core above lends just its
  // configuration and its error texts.
  const request = createApiRequest({
    readConfig: config.readConfig,
    friendlyError,
    site: "",
    timeout: 300,
    pool: { pickKeyForGeneration: () => "k1", markKeyOk: () => undefined, markKeyFailed: () => undefined },
    requireQuota: async () => fullQuota.quota,
    chatQuota: {} as never,
    requireRoom: async () => undefined,
    async resilientFetch(_, { onSent, signal } = {}) {
      // Eight parts of 200 ms take 1600 ms, far more than the limit of 300. The request survives
      // because each `onSent` starts the limit anew, and 200 ms between two parts is less than
      // 300.
      for (let part = 0; part < 8; part += 1) {
        await new Promise((resolve) => setTimeout(resolve, 200));
        onSent?.();
      }
      signal?.throwIfAborted();
      return new Response('"task"');
    },
  });
  // An error is turned into its code, so that a timeout shows up in the comparison below instead
  // of as an unhandled rejection.
  const told = request("/v1/videos/generations", { method: "POST" }).catch((error) => error.code);
  await vi.advanceTimersByTimeAsync(1600);
  expect(await told).toBe("task");
});

test("a refused key steps back behind the healthy ones until it works again", async () => {
  let refuse = true;
  const { api, config } = await connect(
    ({ key }) => (key === "k1" && refuse ? { status: 401, body: {} } : { body: {} }),
    ["k1", "k2"],
  );
  expect(await failure(api("/v1/models"))).toMatchObject({ status: 401, message: "API Key 无效或已吊销" });
  expect(config.orderedKeysForGeneration()).toEqual(["k2", "k1"]);
  refuse = false;
  // The key is given explicitly because `k2` now stands first and would be picked. Its success
  // clears the mark, and the configured order returns.
  await api("/v1/models", { key: "k1" });
  expect(config.orderedKeysForGeneration()).toEqual(["k1", "k2"]);

  config.writeConfig({ apiKeys: [] });
  expect(await failure(api("/v1/models"))).toMatchObject({ code: "NO_KEY" });
});

test("an outside agent's request uses only its account's key and dies with its session", async () => {
  const { gateway, requests } = await connect(() => ({ body: "ok" }));
  let current = true;
  const scope: BillingScope = {
    assertCurrent: () => undefined,
    verify: async () => current,
    credential: async () => ({ baseUrl: `${gateway.url}/v1`, key: "theirs" }),
  };
  // The account's key is taken once and passed with each request. The configured `k1` must not
  // appear, neither in the quota question nor in the submission.
  const credential = (await requests.captureMcpCredential(scope))!;
  const submit = () =>
    requests.apiRequest("/v1/videos/generations", { method: "POST", body: {}, ...credential });
  await submit();
  expect(gateway.received.map(({ key }) => key)).toEqual(["theirs", "theirs"]);
  // The credential stays the same, but `verify` now denies the session. The number of submissions
  // stays at one, so the refusal comes before the sending.
  current = false;
  expect(await failure(submit())).toMatchObject({ code: "MCP_ACCESS_REVOKED" });
  expect(gateway.paths().filter((path) => path.startsWith("POST"))).toHaveLength(1);

  // A credential for another address than the gateway's is refused when it is captured, before any
  // request uses it.
  const elsewhere = { ...scope, credential: async () => ({ baseUrl: "http://other.test/v1", key: "k" }) };
  expect(await failure(requests.captureMcpCredential(elsewhere))).toMatchObject({
    code: "MCP_BILLING_UNVERIFIED",
  });
});

test("a paid model call goes only to the signed-in account's own key", async () => {
  let owns = false;
  let asked = 0;
  const session = { user: { username: "", phone: "138****0000" } };
  // `ensureKey` uses `core` before this assignment looks finished; that works because it runs only
  // when a test step calls it.
  const core = createTestCore("http://gateway.test", {
    account: () => ({ requireSignedIn: async () => session, _readState: () => session }),
    points: () => ({
      async ensureKey() {
        asked += 1;
        // The user name is empty, so the key's owner is matched by the masked phone number.
        if (owns) core.config.writeConfig({ apiKeys: ["k"], accountKeyOwner: "138****0000" });
        return { ownsKey: owns };
      },
    }),
  });
  core.config.writeConfig({ apiKeys: ["somebody's"], accountKeyOwner: "ann" });
  expect(await failure(core.requests.requireModelLogin())).toMatchObject({ code: "ACCOUNT_QUOTA_REQUIRED" });
  expect(core.requests.refuseForeignKey).toThrow("尚未核对当前账号的额度");
  owns = true;
  await core.requests.requireModelLogin();
  core.requests.refuseForeignKey();
  await core.requests.requireModelLogin();
  // The first call found a foreign key and the second fetched the own one. The third finds the
  // owner already right and does not ask again.
  expect(asked).toBe(2);
});

// The columns are status, payload, message, hint and code. Chinese text from the gateway is mostly
// kept, while `bad size` moves into the hint behind a general sentence. Several rows guard against
// reading too much into a text: `total_token=131072` and `task-0123456789abcdef01` are not keys,
// although the latter contains `sk-`, and `<图1>` is not a web page. A real page is never shown,
// whether it is the whole payload or a message inside it.
test.each([
  [
    400,
    { error: { message: "尺寸不支持" } },
    "尺寸不支持",
    "检查提示词、尺寸、时长是否在允许范围",
    "http_400",
  ],
  [
    400,
    { error: { message: "bad size", type: "invalid" } },
    "请求参数被拒绝",
    "检查提示词、尺寸、时长是否在允许范围（上游原文：bad size）",
    "invalid",
  ],
  [
    400,
    { error: { message: "密钥无效：sk-team-Ab3_dE5-gH7iJ9kL" } },
    "密钥无效：[REDACTED]",
    expect.anything(),
    "http_400",
  ],
  [
    400,
    { error: { message: "本次请求 total_token=131072，超过模型上限，请减少参考图" } },
    "本次请求 total_token=131072，超过模型上限，请减少参考图",
    expect.anything(),
    "http_400",
  ],
  [
    400,
    { error: { message: "<图1> 分辨率不支持，请换一张" } },
    "<图1> 分辨率不支持，请换一张",
    expect.anything(),
    "http_400",
  ],
  [500, "bad key sk-Ab3dE5gH7iJ9kL1mN3", "bad key [REDACTED]", "bad key [REDACTED]", "http_500"],
  [404, "no task-0123456789abcdef01", "no task-0123456789abcdef01", /^no task-0/, "http_404"],
  [400, { error: { message: "未知视频模型 x" } }, "未知视频模型 x", expect.anything(), "http_400"],
  [413, "", "上下文长度或图片体积超出模型上限", /大窗口模型$/, "CONTEXT_LENGTH_EXCEEDED"],
  [400, { error: { code: "context_length_exceeded" } }, /^上下文长度/, /./, "CONTEXT_LENGTH_EXCEEDED"],
  [402, { error: { message: "图片额度不足" } }, "图片额度不足", /./, "http_402"],
  [402, { error: { message: "积分额度不足" } }, "账户额度不足", /./, "http_402"],
  [
    401,
    { error: { code: "invalid_api_key" } },
    "API Key 无效或已吊销",
    /^到 site\.test\/keys /,
    "invalid_api_key",
  ],
  [503, { error: { message: "上游账户已经欠费" } }, "上游账户欠费，视频通道暂不可用", /充值后/, "http_503"],
  [500, null, "请求失败（HTTP 500）", "", "http_500"],
  [502, "<html><h1>Bad gateway</h1></html>", "请求失败（HTTP 502）", "", "http_502"],
  [502, { error: { message: "<html><h1>Bad gateway</h1></html>" } }, "请求失败（HTTP 502）", "", "http_502"],
])("status %i with %j is told as %s", (status, payload, message, hint, code) => {
  // `toMatchObject` would compare a pattern with the text as a value, so patterns are wrapped in a
  // matcher first.
  const matching = (value: unknown) => (value instanceof RegExp ? expect.stringMatching(value) : value);
  const error = createFriendlyError("site.test")(status, payload);
  expect(error).toMatchObject({ status, code, message: matching(message), hint: matching(hint) });
  // The original text is kept on the error too, so keys must be gone from it as well. The word
  // boundary lets `task-` pass.
  expect(error.upstream).not.toMatch(/\bsk-/);
});

// The last column tells a refusal by the gateway itself from a reply that something in between may
// have given, such as a 403 page or a missing route. The status alone does not decide: 403 appears
// with both results.
test.each([
  [403, { error: { message: "no" } }, "这把 Key 没有该能力的权限", true],
  [403, "<html><h1>403 Forbidden</h1></html>", "请求失败（HTTP 403）", false],
  [404, "default backend - 404", "default backend - 404", false],
  [404, { message: "no Route matched" }, "no Route matched", false],
])(
  "a reply of %i with %j: %s, and that is the gateway's word: %s",
  (status, reply, message, isGatewaysWord) => {
    const error = createFriendlyError("site.test")(status, reply);
    // Compared with `true`, so that an error without the mark counts as false.
    expect([error.message, error.isGatewaysWord === true]).toEqual([message, isGatewaysWord]);
  },
);
