/*
 * Combines two sources: the account site, asked through the session, and the gateway, asked with
 * the key from the configuration. Figures are read in a loop that starts over when the account or
 * key changes midway. A remembered pair of key and gateway id, filled by the overview, a lookup or
 * key provisioning, tells usage and purchases which key they concern. A purchase checks the plan
 * list before ordering and the returned order afterwards.
 */
import type {
  PointsOrder,
  PointsOverview,
  PointsPlans,
  PointsUsage,
  QuotaBucket,
} from "../../common/channels/account";
import { at, fieldsOf, isRecord } from "../../common/values";
import { accountQuota, BUCKETS } from "../gateway/quota";
import type { GatewayConfig } from "../gateway/types";
import type { AuthService } from "./auth-service";
import { errorRecord, MiraboAuthError } from "./errors";
import { holdAccount } from "./held-account";
import { createKeyProvisioning } from "./key-provisioning";
import { grants, orderQrPath, readOrder, readPlans, readUsage } from "./points-records";
import { createPointsRequests } from "./points-requests";
import { type Fetch, givenText } from "./site";

export interface PointsServiceOptions {
  auth: Pick<AuthService, "_cookieHeader" | "_readState" | "_issuedImageKey" | "_accountEpoch">;
  config: Pick<GatewayConfig, "readConfig" | "writeConfig" | "envKeySet">;
  defaultBaseUrl: string;
  fetch?: Fetch;
  debug?: (...details: unknown[]) => void;
}

/** The account's plan, the quota of the local key, what was used, and buying more. */
export function createPointsService({
  auth,
  config,
  defaultBaseUrl,
  fetch = globalThis.fetch,
  debug = () => undefined,
}: PointsServiceOptions) {
  const baseUrl = () => config.readConfig().baseUrl;
  const requests = createPointsRequests({ auth, baseUrl, defaultBaseUrl, fetch, debug });
  const { sessionRequest, keyRequest } = requests;
  const apiKey = () => config.readConfig().apiKey;
  /** The gateway's id of a key, by which usage and purchases find it; another key makes it worthless. */
  let known = { key: "", id: "" };
  // With key "a" and id "7" remembered, a configuration that now holds "b" gives an empty id, so
  // callers ask again.
  const activeKeyId = () => (known.key === apiKey() ? known.id : "");

  /** A read that began for one account and ended in another is made again: figures never mix. */
  async function steady<T>(read: () => Promise<T>): Promise<T> {
    for (;;) {
      const epoch = auth._accountEpoch();
      const key = apiKey();
      // allSettled keeps a failure as a value, so the comparison comes first: an error from the
      // former account is dropped like its figures.
      const outcome = await Promise.allSettled([read()]);
      if (epoch !== auth._accountEpoch() || key !== apiKey()) continue;
      const [settled] = outcome;
      if (settled.status === "rejected") throw settled.reason;
      return settled.value;
    }
  }

  /** Asks the gateway for the key's id; without an answer the last one known stands. */
  async function resolveKeyId(): Promise<string> {
    // Copied before the wait, so that a received id is stored beside the key that asked for it,
    // even if the configuration has changed since.
    const key = apiKey();
    try {
      const id = givenText(at(await keyRequest("/v1/credits", key), "keyId"));
      if (id) known = { key, id };
    } catch {
      // Only needed to narrow things down.
    }
    return activeKeyId();
  }

  const overview = (): Promise<PointsOverview> =>
    steady(async () => {
      const key = apiKey();
      // The halves settle separately, so a failed wallet still leaves the key's quota to show, and
      // the reverse.
      const [wallet, credits] = await Promise.allSettled([
        sessionRequest("/api/image/wallet"),
        keyRequest("/v1/credits", key),
      ]);
      const budget = credits.status === "fulfilled" && isRecord(credits.value) ? credits.value : {};
      const failureOf = (half: PromiseSettledResult<unknown>) =>
        half.status === "rejected" ? errorRecord(half.reason, "请求失败") : null;
      // Unlike resolveKeyId, this overwrites the pair even when no id came; the next usage read
      // then asks the gateway again.
      known = { key, id: givenText(budget.keyId) };
      return {
        keyId: known.id,
        account: {
          plan: wallet.status === "fulfilled" ? (fieldsOf(wallet.value).plan ?? null) : null,
          error: failureOf(wallet),
        },
        keyBudget: {
          scopes: Array.isArray(budget.scopes) ? budget.scopes : null,
          quota: accountQuota(budget),
          error: failureOf(credits),
        },
      };
    });

  async function plans(): Promise<PointsPlans> {
    const reply = fieldsOf(await sessionRequest("/api/pay/plans"));
    return {
      ready: Boolean(reply.ready),
      status: givenText(reply.status),
      productName: givenText(reply.productName),
      plans: readPlans(reply.plans),
    };
  }

  async function createOrder(
    planId: string,
    keyId: string | undefined,
    bucket: QuotaBucket,
  ): Promise<PointsOrder> {
    // Taken before the first wait, so that the check just before the order covers the key lookup
    // and the plan list too.
    const assertHeld = holdAccount(auth);
    const plan = givenText(planId).trim();
    if (plan === "") throw new MiraboAuthError("缺少套餐编号", { code: "BAD_PLAN" });
    const wanted = givenText(bucket).trim() as QuotaBucket;
    if (!BUCKETS.includes(wanted)) throw new MiraboAuthError("请选择图片、视频或文本额度");
    // Without a key the site would credit the account's balance, which nothing here can spend.
    const credited = givenText(keyId).trim() || activeKeyId() || (await resolveKeyId());

    // Fetched anew for each purchase: one listed plan must match the id, be available and grant
    // the wanted bucket, or nothing is ordered.
    const listed = await plans();
    const onSale = listed.plans.some(
      ({ id, available, packQuota }) => id === plan && available && grants(packQuota, wanted),
    );
    if (!listed.ready || !onSale) throw new MiraboAuthError("该额度套餐暂不可购买，请刷新后重试");
    assertHeld();

    const reply = await sessionRequest("/api/pay/order-quota", {
      method: "POST",
      body: { planId: plan, ...(credited && { keyId: credited }), bucket: wanted },
    });
    const order = readOrder(fieldsOf(reply).order);
    // An order for another bucket is refused here although the site may already have made it,
    // hence the advice to refresh.
    if (!order || order.bucket !== wanted || !grants(order.packQuota, wanted)) {
      throw new MiraboAuthError("服务端未确认所选额度套餐，请刷新订单");
    }
    return order;
  }

  function checkedOrderId(orderId: string): string {
    const id = givenText(orderId).trim();
    if (id === "") throw new MiraboAuthError("缺少订单号", { code: "BAD_ORDER" });
    return id;
  }

  async function order(orderId: string): Promise<PointsOrder | null> {
    const id = checkedOrderId(orderId);
    // Encoding keeps an id such as "a/b" in one path segment, as "a%2Fb".
    return readOrder(at(await sessionRequest(`/api/pay/order/${encodeURIComponent(id)}`), "order"));
  }

  async function qrImage(orderId: string) {
    const { bytes, type } = await requests.imageRequest(orderQrPath(checkedOrderId(orderId)));
    // The count is that of the picture itself, not of its base64 text: 300 bytes make 400
    // characters.
    return { dataUrl: `data:${type};base64,${bytes.toString("base64")}`, bytes: bytes.length };
  }

  const usage = (): Promise<PointsUsage | null> =>
    steady(async () => {
      const keyId = activeKeyId() || (await resolveKeyId());
      // An empty id makes an empty query, so usage is then asked for without a key filter.
      const query = keyId && `?keyId=${encodeURIComponent(keyId)}`;
      return readUsage(await sessionRequest(`/api/image/usage${query}`, { timeout: 15_000 }), keyId);
    });

  const { ensureKey } = createKeyProvisioning({
    auth,
    config,
    sessionRequest,
    debug,
    resolveKeyId,
    /** The id of a new pool's key; empty when it must be asked for. */
    async useKeyId(keyId: string) {
      // The configuration must already hold the new key, since the id is filed under the key it
      // returns now.
      known = { key: apiKey(), id: keyId };
      return keyId || resolveKeyId();
    },
  });

  return { overview, plans, createOrder, order, qrImage, usage, ensureKey, baseUrl: requests.origin };
}

export type PointsService = ReturnType<typeof createPointsService>;
