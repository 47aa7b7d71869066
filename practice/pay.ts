import type { Accounts } from "./accounts";
import { type Call, Refusal, type Routes } from "./http";
import { newId, newTicket } from "./ids";
import type { Ledger } from "./ledger";
import { BUCKETS, type Bucket, type Order, type Store } from "./store";

interface Plan {
  id: string;
  name: string;
  price: number;
  bucket: Bucket;
  units: number;
}

const PLANS: Plan[] = [
  { id: "images-100", name: "图片体验包", price: 9.9, bucket: "images", units: 100 },
  { id: "images-500", name: "图片常用包", price: 39, bucket: "images", units: 500 },
  { id: "images-2000", name: "图片工作室包", price: 129, bucket: "images", units: 2000 },
  { id: "video-300", name: "视频体验包", price: 29, bucket: "videoSeconds", units: 300 },
  { id: "video-1200", name: "视频常用包", price: 99, bucket: "videoSeconds", units: 1200 },
  { id: "video-6000", name: "视频工作室包", price: 399, bucket: "videoSeconds", units: 6000 },
  { id: "text-1000", name: "文本体验包", price: 9.9, bucket: "tokens", units: 1000 },
  { id: "text-5000", name: "文本常用包", price: 39, bucket: "tokens", units: 5000 },
  { id: "text-30000", name: "文本工作室包", price: 199, bucket: "tokens", units: 30_000 },
];
const ORDER_MINUTES = 15;

const packOf = (bucket: Bucket, units: number) =>
  Object.fromEntries(BUCKETS.map((one) => [one, one === bucket ? units : 0]));

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  say(line: string): void;
}

/** Buying quota: the order's QR leads to a page of this server where a click takes the place of the payment. */
export function createPay({ store, accounts, ledger, say }: Options) {
  const { orders } = store.state;

  const pageOf = (order: Order, origin: string) => `${origin}/pay/${order.id}?ticket=${order.ticket}`;

  const orderRecord = (order: Order, origin: string) => ({
    id: order.id,
    planId: order.planId,
    planName: order.planName,
    bucket: order.bucket,
    packQuota: packOf(order.bucket, order.units),
    amount: order.amount,
    status: statusOf(order),
    paid: order.status === "delivered",
    billingMode: "desktop-quota",
    grantedTo: order.status === "delivered" ? `quota:${order.bucket}` : "",
    grantedUnits: order.status === "delivered" ? order.units : null,
    deliveredAt: order.deliveredAt,
    note: "练习环境，不会真的扣款",
    url: pageOf(order, origin),
    qr: pageOf(order, origin),
    expireAt: new Date(order.expireAt).toISOString(),
    createdAt: new Date(order.createdAt).toISOString(),
  });

  function ownOrder(call: Call): Order {
    const { uid } = accounts.signedIn(call);
    const order = orders[call.params.id];
    if (order?.uid !== uid) throw new Refusal(404, "ORDER_NOT_FOUND", "没有这个订单");
    return order;
  }

  /** Paying twice credits once. */
  function settle(order: Order) {
    if (order.status === "delivered") return;
    const key = store.state.keys[order.keyId];
    if (!key) throw new Refusal(409, "KEY_GONE", "要充值的 Key 已不存在");
    if (statusOf(order) === "expired") throw new Refusal(410, "ORDER_EXPIRED", "订单已过期，请重新下单");
    ledger.grant(key, order.bucket, order.units);
    store.state.accounts[order.uid].plan = order.planName;
    order.status = "delivered";
    order.deliveredAt = Date.now();
    store.save();
    say(`订单 ${order.id} 已付款，${order.planName}已到账`);
  }

  function orderOfPage(call: Call): Order {
    const order = orders[call.params.id];
    if (!order || call.query.get("ticket") !== order.ticket)
      throw new Refusal(404, "ORDER_NOT_FOUND", "没有这个订单");
    return order;
  }

  const routes: Routes = {
    "GET /api/pay/plans": (call) => {
      accounts.signedIn(call);
      const plans = PLANS.map(({ id, name, price, bucket, units }) => ({
        id,
        name,
        price,
        skuId: id,
        available: true,
        reason: "",
        packQuota: packOf(bucket, units),
      }));
      return { json: { ready: true, status: "ready", productName: "Kelvo Design 额度（练习）", plans } };
    },

    "POST /api/pay/order-quota": (call) => {
      const account = accounts.signedIn(call);
      const { planId, bucket, keyId } = call.body;
      const plan = PLANS.find((one) => one.id === planId && one.bucket === bucket);
      if (!plan) throw new Refusal(400, "BAD_PLAN", "没有这个额度套餐");
      const key = keyId
        ? accounts.keysOf(account.uid).find((one) => one.id === keyId)
        : accounts.desktopKey(account).key;
      if (!key) throw new Refusal(404, "KEY_NOT_FOUND", "没有这把 Key");
      const now = Date.now();
      const order: Order = {
        id: newId("order"),
        ticket: newTicket(),
        uid: account.uid,
        keyId: key.id,
        planId: plan.id,
        planName: plan.name,
        bucket: plan.bucket,
        units: plan.units,
        amount: plan.price,
        status: "pending",
        createdAt: now,
        expireAt: now + ORDER_MINUTES * 60_000,
        deliveredAt: null,
      };
      orders[order.id] = order;
      store.save();
      say(`付款页 ${pageOf(order, call.origin)}`);
      return { json: { order: orderRecord(order, call.origin) } };
    },

    "GET /api/pay/order/:id": (call) => ({ json: { order: orderRecord(ownOrder(call), call.origin) } }),

    "GET /api/pay/qr/:id": async (call) => {
      const { toBuffer } = (await import("qrcode")).default;
      const bytes = await toBuffer(pageOf(ownOrder(call), call.origin), { width: 480, margin: 2 });
      return { bytes, type: "image/png" };
    },

    "GET /pay/:id": (call) => ({ text: payPage(orderOfPage(call)), type: "text/html; charset=utf-8" }),

    "POST /pay/:id": (call) => {
      const order = orderOfPage(call);
      settle(order);
      return { text: payPage(order), type: "text/html; charset=utf-8" };
    },
  };

  return {
    routes,
    /** Pays the newest order, or the one named. */
    payFor(id?: string) {
      const order = id ? orders[id] : Object.values(orders).at(-1);
      if (!order) throw new Refusal(404, "ORDER_NOT_FOUND", "没有这个订单");
      settle(order);
      return order.id;
    },
  };
}

const statusOf = (order: Order) =>
  order.status === "pending" && order.expireAt < Date.now() ? "expired" : order.status;

function payPage(order: Order): string {
  const paid = order.status === "delivered";
  const action = paid
    ? `<p class="done">已付款，额度已到账。可以回到 Kelvo Design 了。</p>`
    : `<form method="post"><button>确认付款 ¥${order.amount}</button></form><p>练习环境：不会真的扣款。</p>`;
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>练习付款</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #eef1f6;
    font: 16px/1.7 system-ui, "Noto Sans CJK SC", sans-serif; color: #1c2430 }
  main { background: #fff; border-radius: 20px; padding: 40px 48px; text-align: center;
    box-shadow: 0 12px 40px #1c243014 }
  h1 { font-size: 18px; margin: 0 } b { display: block; font-size: 40px; line-height: 1.5 }
  button { font: inherit; color: #fff; background: #2a63f6; border: 0; border-radius: 12px;
    padding: 12px 40px; cursor: pointer } p { color: #6b7482; font-size: 14px } .done { color: #16803c }
</style>
<main><h1>${order.planName}</h1><b>¥${order.amount}</b>${action}<p>订单号 ${order.id}</p></main>
</html>`;
}
