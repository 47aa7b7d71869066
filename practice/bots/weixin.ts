/*
 * Plays the WeChat bot service over HTTP with long polling. A client fetches a QR code, waits
 * until scan confirms it, and receives a token that the signed-in routes demand. Messages said on
 * the practice side pile up in a list that getupdates reads by cursor, while files travel
 * encrypted through announce, upload and send. One emitter wakes the calls that wait, both for a
 * scan and for messages.
 */
import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { type Call, type Handler, Refusal, type Routes } from "../http";
import { type BotLog, PRACTICE_USER, type Said, type Sent } from "./log";

const TOKEN = "practice-weixin-token";
const POLL_MS = 35_000;
const CIPHER = "aes-128-ecb";
const KINDS: Record<number, string> = { 2: "image", 4: "file", 5: "video" };

interface Outgoing {
  to_user_id: string;
  context_token?: string;
  item_list: ({ type: number; text_item?: { text: string } } & Record<string, unknown>)[];
}

interface MediaItem {
  media: { encrypt_query_param: string; aes_key: string };
  file_name?: string;
}

const hash = (kind: string, bytes: Buffer) => createHash(kind).update(bytes).digest("hex");
const contextOf = (user: string) => `practice-context-${user}`;
const refusal = (ret: number, errmsg: string) => ({ json: { ret, errmsg } });

/** The WeChat bot service, with one bot. */
export function createWeixin(log: BotLog, tell: (line: string) => void) {
  // Every open poll adds a listener, so the limit that warns of too many is turned off.
  const news = new EventEmitter().setMaxListeners(0);
  /** A cursor of an earlier start means nothing here. */
  const epoch = log.newId();
  const messages: string[] = [];
  const places = new Map<string, Record<string, unknown>>();
  let code: { id: string; isConfirmed: boolean } | undefined;

  async function hold({ signal }: Call) {
    // The timer wakes all waiting calls, not just its own, and an aborted call ends the wait
    // without an error. Whoever awaits this must therefore look at the state again afterwards.
    const timer = setTimeout(() => news.emit("news"), POLL_MS);
    await once(news, "news", { signal }).catch(() => undefined);
    clearTimeout(timer);
  }

  const signedIn =
    (handler: Handler): Handler =>
    (call) => {
      const { authorization, authorizationtype, "ilink-app-id": app, "x-wechat-uin": uin } = call.headers;
      if (app !== "bot" || authorizationtype !== "ilink_bot_token" || !uin || !call.body.base_info) {
        return refusal(-1, "请求头不完整");
      }
      return authorization === `Bearer ${TOKEN}` ? handler(call) : refusal(-14, "会话已过期");
    };

  function decrypted(encrypted: Buffer, hexKey: string) {
    // ECB takes no initialisation vector, hence null. The hex key must give 16 bytes, and final()
    // throws when the padding does not fit, as it mostly does with a wrong key.
    const decipher = createDecipheriv(CIPHER, Buffer.from(hexKey, "hex"), null);
    return Buffer.concat([decipher.update(encrypted), decipher.final()]);
  }

  function fileOf(kind: string, { media, file_name = "" }: MediaItem): Sent["file"] {
    const stored = log.file(media.encrypt_query_param);
    if (!stored) throw new Refusal(400, "bad_request", "文件没有上传");
    // Here the base64 holds the hex text of the key: 44 characters decode to 32 hex digits, which
    // decrypted turns into 16 bytes. The images sent by imageItem carry the raw key in base64
    // instead.
    const bytes = decrypted(stored, Buffer.from(media.aes_key, "base64").toString());
    const address = `/bots/files/${log.keep(bytes)}`;
    return { kind, name: file_name, bytes: bytes.length, sha256: hash("sha256", bytes), address };
  }

  const routes: Routes = {
    "POST /ilink/bot/get_bot_qrcode": ({ origin }) => {
      code = { id: log.newId(), isConfirmed: false };
      tell(`在 ${origin}/bots 确认微信扫码`);
      return { json: { qrcode: code.id, qrcode_img_content: `${origin}/bots` } };
    },
    "GET /ilink/bot/get_qrcode_status": async (call) => {
      // Holds on to the code object itself. scan changes that same object, so the check after the
      // wait sees it, even if a newer code has replaced it since.
      const asked = code?.id === call.query.get("qrcode") ? code : undefined;
      if (!asked) return { json: { status: "expired" } };
      if (!asked.isConfirmed) await hold(call);
      if (!asked.isConfirmed) return { json: { status: "wait" } };
      const ids = { ilink_bot_id: "practice-bot", ilink_user_id: PRACTICE_USER };
      return { json: { status: "confirmed", bot_token: TOKEN, baseurl: call.origin, ...ids } };
    },
    "POST /ilink/bot/msg/:notice": signedIn(() => ({ json: { ret: 0 } })),
    "POST /ilink/bot/getupdates": signedIn(async (call) => {
      const [since, place] = String(call.body.get_updates_buf).split(":");
      // The cursor is the epoch and the count already read. With five messages, "epoch:3" yields
      // the fourth and fifth and returns "epoch:5". A missing or foreign cursor starts from the
      // beginning.
      const read = since === epoch ? Number(place) : 0;
      if (read >= messages.length) await hold(call);
      // Messages are stored as JSON text and joined here by the array's own commas. Parsing them
      // first would round message ids beyond 2^53.
      const text = `{"ret":0,"msgs":[${messages.slice(read)}],"get_updates_buf":"${epoch}:${messages.length}"}`;
      return { text, type: "application/json" };
    }),
    "POST /ilink/bot/getuploadurl": signedIn(({ body }) => {
      const upload_param = log.newId();
      places.set(upload_param, body);
      return { json: { upload_param } };
    }),
    "POST /c2c/upload": ({ query, bytes }) => {
      const param = query.get("encrypted_query_param") ?? "";
      const place = places.get(param);
      // Removed before the checks, so an announced place serves a single try, even a failed one.
      places.delete(param);
      // The announced size is that of the encrypted bytes, whereas the MD5 below is that of the
      // decrypted ones. This test goes first because without a place there is no key to decrypt
      // with.
      const isAnnounced = place?.filekey === query.get("filekey") && place.filesize === bytes.length;
      if (!isAnnounced || hash("md5", decrypted(bytes, String(place.aeskey))) !== place.rawfilemd5) {
        throw new Refusal(400, "bad_request", "文件和申报的不一致");
      }
      return { text: "", headers: { "x-encrypted-param": log.keep(bytes) } };
    },
    "GET /c2c/download": ({ query }) => {
      const bytes = log.file(query.get("encrypted_query_param") ?? "");
      if (!bytes) throw new Refusal(404, "not_found", "文件已过期");
      return { bytes };
    },
    "POST /ilink/bot/sendmessage": signedIn(({ body }) => {
      const { to_user_id: to, context_token: context = "", item_list } = body.msg as Outgoing;
      if (context && context !== contextOf(to)) return refusal(-2, "会话令牌不属于这个接收人");
      for (const item of item_list) {
        // Types outside KINDS are noted as text. A kind also names the field that holds its media:
        // 5 gives "video", read from video_item.
        const kind = KINDS[item.type];
        const content = kind
          ? { file: fileOf(kind, item[`${kind}_item`] as MediaItem) }
          : { text: item.text_item?.text };
        // Items are noted one by one, so those before a file that was never uploaded stay in the
        // log when fileOf throws.
        log.note({ channel: "weixin", to, context, ...content });
      }
      return { json: { ret: 0 } };
    }),
  };

  function imageItem(image: string) {
    const key = randomBytes(16);
    const cipher = createCipheriv(CIPHER, key, null);
    const stored = log.keep(Buffer.concat([cipher.update(Buffer.from(image, "base64")), cipher.final()]));
    return {
      type: 2,
      image_item: { media: { encrypt_query_param: stored, aes_key: key.toString("base64") } },
    };
  }

  return {
    routes,
    awaitsScan: () => code?.isConfirmed === false,
    scan() {
      if (!code) throw new Refusal(409, "no_code", "还没有二维码");
      code.isConfirmed = true;
      news.emit("news");
    },
    say({ from = PRACTICE_USER, text, id = log.newId(), image }: Said) {
      const item_list = [text && { type: 1, text_item: { text } }, image && imageItem(image)].filter(Boolean);
      const rest = JSON.stringify({
        from_user_id: from,
        message_type: 1,
        context_token: contextOf(from),
        item_list,
      });
      // An id of plain digits without a leading zero goes in as a bare number, keeping all its
      // digits; others become strings. slice(1) drops the opening brace of rest, since this text
      // brings its own.
      messages.push(`{"message_id":${/^[1-9]\d*$/.test(id) ? id : JSON.stringify(id)},${rest.slice(1)}`);
      news.emit("news");
    },
  };
}
