/*
 * Runs the quota check against a gateway started by the fixture, whose replies each test dictates.
 * The first tests call `requireQuota` directly and pin down which status, message and retry flag a
 * reply leads to. The later ones go through `withGenerationKeys` and the chat quota of `requests`,
 * where failed keys and shared checks come in. What reached the gateway is counted through
 * `received` and `paths()`, which shows when no new question was sent.
 */
import { expect, test } from "vitest";
import { type Answer, createTestCore, fullQuota, startGateway } from "./gateway.fixture";
import { withGenerationKeys } from "./generation-keys";

/**
 * The core gets the gateway's address as its default one, so plain quota cells count here without
 * a billing mode.
 */
async function connect(answer: Answer) {
  const gateway = await startGateway(answer);
  return { gateway, ...createTestCore(gateway.url) };
}
/**
 * Replaces whole buckets and leaves the others full, so that a refusal can come from the changed
 * bucket alone.
 */
const cells = (change: object) => ({ body: { quota: { ...fullQuota.quota, ...change } } });

// The last column is the retry flag. It is true for the outage and for the 401 that carries a web
// page, since neither says anything about the key. The check runs without `retryTransient`, so
// each row costs one read.
test.each([
  ["a used-up bucket", cells({ images: { left: 0, total: 9 } }), 402, "图片额度已用完，请补充后再试", false],
  ["text for a number", cells({ tokens: { left: "5", total: 9 } }), 402, /支持额度结算的网关$/, false],
  ["a page instead of an answer", { body: "<html>" }, 402, "当前网关未提供可核验的账户额度", false],
  ["an invalid key", { status: 401 }, 401, "账户密钥无效，请重新登录", false],
  ["a network's own page", { status: 401, body: "<html>登录</html>" }, 503, "暂时无法核对账户额度", true],
  ["a refusal", { status: 429 }, 429, "暂时无法核对账户额度", false],
  ["a redirect", { status: 302, headers: { location: "/" } }, 503, "暂时无法核对账户额度，请稍后重试", false],
  ["an outage", { status: 503 }, 503, "暂时无法核对账户额度", true],
])("%s refuses the check", async (_, reply, status, message, retryableQuotaRead) => {
  const { requireQuota, gateway } = await connect(() => reply);
  // The base address already ends in `/v1/`. The path expected below shows that the ending is not
  // doubled.
  const check = requireQuota({ baseUrl: `${gateway.url}/v1/`, key: "k", bucket: "images" });
  await expect(check).rejects.toMatchObject({
    code: "ACCOUNT_QUOTA_REQUIRED",
    status,
    message: typeof message === "string" ? message : expect.stringMatching(message),
    retryableQuotaRead,
  });
  expect(gateway.paths()[0]).toBe("GET /v1/credits");
});

test("only a gateway that settles by quota may stand in for the default one", async () => {
  const { gateway } = await connect(({ key }) => ({
    body: { ...fullQuota, billingMode: key === "settles" ? "quota-only" : undefined },
  }));
  // A second core with another default address: this gateway now has to declare `quota-only`
  // itself, or its sound cells are refused with 402.
  const { requireQuota } = createTestCore("http://default.test");
  const ask = (key: string) => requireQuota({ baseUrl: gateway.url, key, bucket: "tokens" });
  expect(await ask("settles")).toEqual(fullQuota.quota);
  await expect(ask("other")).rejects.toMatchObject({ status: 402 });
  await expect(ask("")).rejects.toMatchObject({ status: 401, message: "请先登录并连接账户额度" });
});

test("a key that is refused before anything is sent does not keep the others from serving", async () => {
  const { config, requests } = await connect(({ key }) =>
    key === "good" ? { body: fullQuota } : { status: 401 },
  );
  // The middle key holds characters that a header cannot carry, so it is refused with 401 without
  // a request. It must still count as an ordinary failed key, or the loop would stop before it
  // reached `good`.
  config.writeConfig({ apiKeys: ["revoked", "密钥：good", "good"] });
  const keys = config.orderedKeysForGeneration();
  const tried: string[] = [];
  await withGenerationKeys({ config, keys }, (key) => {
    tried.push(key);
    return requests.apiRequest("/v1/images/generations", { method: "POST", body: {}, key });
  });
  expect(tried).toEqual(keys);
  expect(config.pickKeyForGeneration()).toBe("good");
});

test("passing failures are read again when asked for, three times at most", async () => {
  const { requireQuota, gateway, pauses } = await connect(() => ({ status: 503 }));
  const request = { baseUrl: gateway.url, key: "k", bucket: "tokens", retryTransient: true } as const;
  await expect(requireQuota(request)).rejects.toMatchObject({ retryableQuotaRead: true });
  // Two pauses lie between three reads; the third failure is thrown without another wait.
  expect(pauses).toEqual([350, 900]);
  expect(gateway.received).toHaveLength(3);
});

test("chats of one run share one check, and one of them may leave without the others noticing", async () => {
  // Each request that arrives puts its own `resolve` here, so `answer` settles the latest one. The
  // polls below wait for the arrival; before it, `answer` would still be the empty placeholder or
  // belong to an older request.
  let answer = (_: { body: unknown }) => {};
  const { requests, gateway } = await connect(() => new Promise((resolve) => (answer = resolve)));
  const ask = (signal?: AbortSignal) => requests.requireChatQuota(gateway.url, "k", signal, "run");
  const [leaving, staying] = [new AbortController(), new AbortController()];
  const first = ask(leaving.signal);
  const others = [ask(staying.signal), ask()];
  await expect.poll(() => gateway.received.length).toBe(1);
  leaving.abort();
  await expect(first).rejects.toMatchObject({ code: "CANCELLED" });
  answer({ body: fullQuota });
  expect(await Promise.all(others)).toEqual([fullQuota.quota, fullQuota.quota]);
  // The finished check is remembered for the run, so this call adds no request.
  await ask();
  expect(gateway.received).toHaveLength(1);

  requests.invalidateChatQuotaCache(gateway.url, "k", "run");
  const alone = new AbortController();
  // This time nobody else waits for the check. After the abort a new caller must not join the
  // abandoned one, so a third request is expected.
  const abandoned = ask(alone.signal);
  await expect.poll(() => gateway.received.length).toBe(2);
  alone.abort();
  await expect(abandoned).rejects.toMatchObject({ code: "CANCELLED" });
  const fresh = ask();
  await expect.poll(() => gateway.received.length).toBe(3);
  answer({ body: fullQuota });
  expect(await fresh).toEqual(fullQuota.quota);
});

test("a low balance is asked for before every chat", async () => {
  const { requests, gateway } = await connect(() => cells({ tokens: { left: 5, total: 9 } }));
  // With 5 left of 9 the check passes but is not remembered, so two rounds cost two requests.
  for (let i = 0; i < 2; i += 1) await requests.requireChatQuota(gateway.url, "k", undefined, "run");
  expect(gateway.received).toHaveLength(2);
});
