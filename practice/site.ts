/*
 * Answers the account calls of the site by checking the input, asking `accounts`, `ledger` or
 * `relay` to do the work and shaping the reply. Signing in takes two calls: one puts a code into
 * the `codes` map, the other uses it up and returns a session cookie with the desktop key. Later
 * calls find their account through `accounts.signedIn`. A rejected call throws a Refusal with a
 * status, a code and a message. The optimiser's fee is booked as a bill in the store, where the
 * refund call looks it up again.
 */
import { randomInt } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import type { Accounts } from "./accounts";
import { Refusal, type Routes } from "./http";
import type { Ledger } from "./ledger";
import type { Relay } from "./relay";
import type { Account, Key, Store } from "./store";

/**
 * In seconds, as the reply's `validTime` gives it; the expiry needs milliseconds, so 300 becomes
 * 300,000 there.
 */
const CODE_SECONDS = 300;
/**
 * The fifth wrong guess is still answered with CODE_WRONG but removes the code, so a sixth gets
 * CODE_EXPIRED even if it is right.
 */
const WRONG_CODES = 5;

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  relay: Relay;
  say(line: string): void;
}

/** The account site: sign-in, profile, keys, usage, and the fee of the prompt optimiser. */
export function createSite({ store, accounts, ledger, relay, say }: Options) {
  /** Codes live as long as the process: nobody waits longer for one. */
  const codes = new Map<string, { code: string; expires: number; wrong: number }>();

  const avatarFile = (uid: string) => store.file(`avatar-${uid}`);
  // An account without an avatar file gets an empty string, the same as one whose avatar was
  // cleared.
  const userOf = ({ uid, phone }: Account) => ({
    username: phone,
    phone,
    role: "user",
    needsPassword: false,
    avatar: existsSync(avatarFile(uid)) ? readFileSync(avatarFile(uid), "utf8") : "",
  });
  // Carries only the first 11 characters of the secret; routes that hand out the whole secret add
  // it beside this record.
  const keyRecord = ({ id, secret, name, kind }: Key) => ({
    id,
    prefix: secret.slice(0, 11),
    name,
    kind,
    budget: null,
  });

  // Returns nothing when the code is right and throws otherwise. A code that was never sent, was
  // used or ran out gets the same answer, and success deletes the entry, so each code works once.
  function checkCode(phone: string, code: string) {
    const sent = codes.get(phone);
    if (!sent || sent.expires < Date.now())
      throw new Refusal(400, "CODE_EXPIRED", "验证码已过期，请重新获取");
    if (sent.code !== code) {
      sent.wrong += 1;
      if (sent.wrong >= WRONG_CODES) codes.delete(phone);
      throw new Refusal(400, "CODE_WRONG", "验证码不正确");
    }
    codes.delete(phone);
  }

  const routes: Routes = {
    "POST /api/image/auth/sms/send": ({ body }) => {
      const phone = String(body.phone ?? "");
      if (!/^1[3-9]\d{9}$/.test(phone)) throw new Refusal(400, "BAD_PHONE", "手机号不正确");
      // The upper bound is exclusive: 100000 to 999999, so there are six digits without padding.
      const code = String(randomInt(100_000, 1_000_000));
      // Asking again replaces the earlier code and sets the count of wrong guesses back to zero.
      codes.set(phone, { code, expires: Date.now() + CODE_SECONDS * 1000, wrong: 0 });
      say(`验证码 ${code}（${phone}）`);
      const note = "练习环境不发短信，验证码显示在启动程序的终端里。";
      return { json: { validTime: CODE_SECONDS, interval: 60, note } };
    },

    "POST /api/image/auth/sms/verify": ({ body }) => {
      const phone = String(body.phone ?? "");
      // Comes before `signIn`, so a wrong code opens no session. The phone's form needs no second
      // check, since only numbers accepted by the send route are in `codes`.
      checkCode(phone, String(body.code ?? ""));
      const { account, isNew, cookie } = accounts.signIn(phone);
      const { key } = accounts.desktopKey(account);
      return {
        headers: { "set-cookie": cookie },
        json: {
          user: userOf(account),
          credits: 0,
          isNew,
          needsPassword: false,
          imageApiKey: key.secret,
          imageKeyId: key.id,
          imageKeyBudget: null,
          imageCreditsMerged: 0,
        },
      };
    },

    "POST /api/image/auth/logout": (call) => ({
      headers: { "set-cookie": accounts.signOut(call) },
      json: { ok: true },
    }),

    "GET /api/image/me": (call) => ({ json: { user: userOf(accounts.signedIn(call)), credits: 0 } }),

    "POST /api/image/profile/avatar": (call) => {
      const account = accounts.signedIn(call);
      const avatar = String(call.body.avatar ?? "");
      // An empty string passes and clears the picture. The limit counts characters of the data
      // URL, not image bytes: base64 turns 3 bytes into 4 characters, so about 537,000 bytes fit.
      if (
        avatar &&
        (avatar.length > 716_800 || !/^data:image\/(png|jpeg|webp);base64,[\w+/=]+$/.test(avatar))
      )
        throw new Refusal(400, "BAD_AVATAR", "头像格式不支持");
      store.writeFile(`avatar-${account.uid}`, avatar);
      return { json: { user: userOf(account) } };
    },

    "GET /api/image/wallet": (call) => ({ json: { plan: accounts.signedIn(call).plan, credits: 0 } }),

    "GET /api/image/keys": (call) => ({
      json: { keys: accounts.keysOf(accounts.signedIn(call).uid).map(keyRecord) },
    }),

    "POST /api/image/keys": (call) => {
      const key = accounts.createKey(accounts.signedIn(call), String(call.body.name || "未命名"));
      return { json: { secret: key.secret, key: keyRecord(key) } };
    },

    "POST /api/image/keys/desktop": (call) => {
      const { key, created, merged } = accounts.desktopKey(accounts.signedIn(call));
      return {
        json: { secret: key.secret, key: keyRecord(key), created, movedCredits: 0, mergedKeys: merged },
      };
    },

    "GET /api/image/usage": (call) => {
      const own = accounts.keysOf(accounts.signedIn(call).uid).map((key) => key.id);
      const asked = call.query.get("keyId");
      // A key of another account is answered like one that does not exist. Without `keyId` the
      // usage covers all keys of the account.
      if (asked && !own.includes(asked)) throw new Refusal(404, "KEY_NOT_FOUND", "没有这把 Key");
      const usage = ledger.usage(asked ? [asked] : own);
      return { json: { ...(asked && { keyId: asked }), ...usage, detailSince: null } };
    },

    "POST /api/image/prompt/charge-quota": (call) => {
      accounts.signedIn(call);
      const key = accounts.keyOf(call);
      const requestId = String(call.body.requestId ?? "");
      if (!requestId) throw new Refusal(400, "BAD_REQUEST", "缺少请求编号");
      const receipt = (chargeId: string, units: number) => ({
        json: { source: "quota", paid: true, bucket: "tokens", units, chargeId, requestId },
      });
      // A repeated request id on the same key gets the receipt of the first booking and is not
      // charged again.
      const booked = Object.values(store.state.bills).find(
        (bill) => bill.keyId === key.id && bill.requestId === requestId,
      );
      if (booked) return receipt(booked.id, booked.units);
      const price = {
        bucket: "tokens",
        units: 1,
        credits: 0,
        model: "prompt-optimizer",
        kind: "prompt",
      } as const;
      // The callback puts the request id on the new bill; the search above and the refund route
      // both depend on it.
      const bill = ledger.charge(key, price, (fresh) => void (fresh.requestId = requestId));
      // Settled at once because no task follows: a bill left open without a task would be given
      // back at the next start.
      ledger.settle(bill);
      return receipt(bill.id, bill.units);
    },

    "POST /api/image/prompt/charge-quota/refund": (call) => {
      accounts.signedIn(call);
      const key = accounts.keyOf(call);
      const bill = store.state.bills[String(call.body.chargeId ?? "")];
      // The bill must carry a request id and belong to the calling key; otherwise the answer is
      // the same as for an unknown charge.
      if (!bill?.requestId || bill.keyId !== key.id)
        throw new Refusal(404, "CHARGE_NOT_FOUND", "没有这笔扣费");
      ledger.refund(bill);
      return {
        json: { source: "quota", status: "refunded", chargeId: bill.id, refundedUnits: bill.units },
      };
    },

    "GET /api/image/mcp/identity": (call) => ({
      json: { tenant: "kelvo", uid: accounts.signedIn(call).uid },
    }),

    "POST /api/image/mcp/session": (call) => {
      const { uid } = accounts.signedIn(call);
      return { json: { tenant: "kelvo", uid, ...relay.ticketFor(uid) } };
    },

    "DELETE /api/image/mcp/session": (call) => {
      relay.drop(accounts.signedIn(call).uid);
      return { json: { ok: true } };
    },
  };
  // `codeOf` reads a pending code without using it up, and gives undefined when there is none.
  return { routes, codeOf: (phone: string) => codes.get(phone)?.code };
}
