/*
 * Keeps at most one automatic and one manual address, of which the automatic one comes first. A
 * start puts its record in place at once, gets a provider, switches the service on, opens the
 * address and checks it, and marks it ready last. Much can change during those waits, so the steps
 * compare the record with `automatic`, its owner with the signed-in account and its abort signal
 * before they go on.
 */
import { failureOf } from "../../../common/values";
import type { AuthService } from "../../account/auth-service";
import { createToken } from "../preferences";
import type { CloudAddress, CloudAddresses, CloudHost } from "../types";
import { deviceAddress, normalizeCloudUrl } from "./address";
import { verifyMcpConnection } from "./check";
import type { PublicAddress, PublicAddressOrder } from "./provider";
import { startRelay } from "./relay";

export interface CloudAddressesOptions {
  host: CloudHost;
  /** Without one the addresses belong to this device, and requests on them act for no account. */
  account?: Pick<AuthService, "getMcpOwnerKey" | "issueMcpSession" | "captureMcpSession">;
  /** What gives a device its automatic address. */
  device?: { userDataDir: string; startQuickTunnel(order: PublicAddressOrder): Promise<PublicAddress> };
  /** An address at the relay's host. */
  relayUrl: string;
  /** How long a new address is tried from outside. */
  checkMs?: number;
  /**
   * Replaces the check from outside; the loopback check stays the real one.
   */
  verifyCloud?: typeof verifyMcpConnection;
}

/**
 * One attempt and the address that comes of it. Its identity matters: late callbacks compare it
 * with `automatic` to see whether they still count.
 */
interface Automatic extends CloudAddress {
  abort: AbortController;
  ready: boolean;
  publicVerified: boolean;
  relay?: PublicAddress;
}

const LOOPBACK_CHECK_MS = 2000;

const GONE = "云端中转已断开，请重新生成接入指令";
const LEFT = "Kelvo Design 账号或设备已更改，请重新生成云端接入指令";
const MOVED = "当前 Kelvo Design 账号已更改，请重新接入";

const cloudPrompt = (url: string, token: string) =>
  [
    `请创建名为 Kelvo Design 的自定义 MCP 连接器，选择 Streamable HTTP，服务地址为 ${url}，接入后调用 kelvo_list_projects 查看已授权的画布。`,
    "在连接器凭据中配置请求头：",
    `Authorization: Bearer ${token}`,
  ].join("\n");

/**
 * The one address by which agents in the cloud reach this computer: made by the relay, or the user's own. It belongs
 * to the account that was signed in, goes with it, and is never written to disk. Only a device keeps the user's own.
 */
export function createCloudAddresses(options: CloudAddressesOptions): CloudAddresses {
  const { host, account, device, relayUrl, checkMs = 12_000, verifyCloud = verifyMcpConnection } = options;
  let automatic: Automatic | undefined;
  let manual = account ? undefined : host.stored?.read();
  let cloudError = "";

  const current = (): CloudAddress | null => automatic ?? manual ?? null;
  // The null test keeps an address without an owner from matching when nobody is signed in.
  const isOwn = ({ ownerKey }: CloudAddress) =>
    !account || (ownerKey !== null && ownerKey === account.getMcpOwnerKey());

  /** It counts from the moment in which it is on the disk. */
  function setManual(address: CloudAddress | undefined) {
    // Written first: if that throws, the address in memory stays as it was.
    if (!account && address !== manual) host.stored?.write(address);
    manual = address;
  }

  async function stop(record: Automatic | undefined, reason = "云端中转已断开") {
    if (!record) return;
    // Cleared before the first await, so callers see the address gone at once, and only if no
    // newer record has taken its place.
    if (automatic === record) automatic = undefined;
    // Only the first abort sets the reason; a later stop cannot replace it.
    record.abort.abort(new Error(reason));
    await record.relay?.stop();
  }

  /** Whether agents reach the service at the new address; at least up to the relay, should this network hide it. */
  async function verify(record: Automatic, { localUrl }: PublicAddress) {
    const { url, token, abort } = record;
    const { signal } = abort;
    const seen = await verifyCloud({ url, token, signal, budgetMs: checkMs });
    record.publicVerified = seen === "verified";
    const local = { url: localUrl, token, signal, budgetMs: LOOPBACK_CHECK_MS };
    // "refused" means that something else answers there, which a working local service cannot make
    // good. "unreachable" may be this network's doing, so then the relay's local end is enough.
    const works =
      record.publicVerified ||
      (seen === "unreachable" && !signal.aborted && (await verifyMcpConnection(local)) === "verified");
    // Asked again, because the account, the host or the start itself may have changed during the
    // checks.
    if (!works || signal.aborted || host.closing() || !isOwn(record)) {
      throw new Error("云端 MCP 连接校验失败，请检查网络后重试");
    }
  }

  /** Finds out whose address it will be; answers what makes it. */
  async function providerFor(
    record: Automatic,
  ): Promise<(order: Omit<PublicAddressOrder, "userDataDir">) => Promise<PublicAddress>> {
    if (!account) {
      if (!device) throw new Error("此版本无法自动创建云端 MCP 地址");
      return (order) => device.startQuickTunnel({ ...order, userDataDir: device.userDataDir });
    }
    const { ticket, uid } = await account.issueMcpSession();
    record.ownerKey = `kelvo:${uid}`;
    // The ticket's account must still be the one signed in, as this may have changed while the
    // ticket was issued.
    if (!isOwn(record) || record.abort.signal.aborted)
      throw new Error("请登录 Kelvo Design 并确认当前设备已绑定");
    // The token is read when the order is placed, not here, where it is still empty.
    return (order) => startRelay({ ...order, relayUrl, ticket, cloudToken: record.token });
  }

  async function open(record: Automatic) {
    const { signal } = record.abort;
    const provide = await providerFor(record);
    record.token = createToken();
    // Comes after the provider is found, so a missing account or tunnel fails without touching the
    // switch.
    const putBack = await host.switchOn();
    try {
      const relay = await provide({
        port: host.port(),
        signal,
        onExit(error) {
          // A record that was stopped or replaced reports nothing more.
          if (automatic !== record) return;
          record.abort.abort(error);
          // Before it is ready, the abort makes the running start fail with this error; afterwards
          // nobody is waiting, so the address is cleared and the status tells of it.
          if (!record.ready) return;
          automatic = undefined;
          cloudError = GONE;
        },
      });
      // Stored before anything below can throw, so that the `stop` in the catch also ends the
      // relay.
      record.relay = relay;
      if (signal.aborted || host.closing()) throw new Error("云端中转已断开");
      record.url = account ? relay.url : deviceAddress(relay.url, relayUrl);
      await verify(record, relay);
    } catch (error) {
      // Read before `stop`, which aborts the signal itself and would hide the real error behind
      // its own reason.
      const reason = signal.aborted ? signal.reason : error;
      await stop(record);
      await putBack();
      throw reason;
    }
  }

  async function start() {
    // A ready address of another account is not kept but replaced.
    if (automatic?.ready && isOwn(automatic)) return;
    cloudError = "";
    const record: Automatic = {
      url: "",
      token: "",
      ownerKey: null,
      automatic: true,
      abort: new AbortController(),
      ready: false,
      publicVerified: false,
    };
    const old = automatic;
    // Set before the old one is stopped, so the status says "starting" without a gap and stopping
    // the old record leaves this one alone.
    automatic = record;
    try {
      await stop(old);
      await open(record);
      // Not before the new address works: a failed start leaves the user's own in place.
      setManual(undefined);
    } catch (error) {
      await stop(record);
      cloudError = failureOf(error).message || "无法创建云端 MCP 地址";
      throw new Error(cloudError);
    }
    record.ready = true;
  }

  async function save(address: string) {
    const url = normalizeCloudUrl(address);
    const ownerKey = url && account ? account.getMcpOwnerKey() : null;
    if (url && account) {
      const refusal = new Error("请先登录并验证当前 Kelvo Design 设备");
      if (!ownerKey) throw refusal;
      const isConfirmed = await account.captureMcpSession(ownerKey).verify();
      // The account may have changed while the device was being confirmed.
      if (isConfirmed !== true || ownerKey !== account.getMcpOwnerKey()) throw refusal;
    }
    // Saving the same URL for the same owner keeps the token, so agents already set up go on
    // working. An empty address never counts as the same and clears the setting.
    const isSame = manual?.url === url && manual.token && manual.ownerKey === ownerKey;
    if (!isSame) setManual(url ? { url, token: createToken(), ownerKey, automatic: false } : undefined);
    // After the checks, so that a refused address does not end a working automatic one.
    await stop(automatic);
    cloudError = "";
  }

  async function rotate() {
    const address = automatic ?? manual;
    if (!address) throw new Error("请先设置云端 MCP 地址");
    if (!isOwn(address)) throw new Error(MOVED);
    const token = createToken();
    if (address !== automatic) return setManual({ ...address, token });
    if (account) {
      const record = automatic;
      try {
        // The relay has to take the new token before it counts here, as it checks tokens too.
        await record.relay?.rotateToken?.(token);
        if (automatic !== record || !isOwn(record)) throw new Error(MOVED);
      } catch (error) {
        // The relay may have taken the new token or not: neither can be relied on.
        await stop(record);
        throw error;
      }
    }
    address.token = token;
  }

  function status(): ReturnType<CloudAddresses["status"]> {
    const address = current();
    const cloudStarting = automatic !== undefined && !automatic.ready;
    // `current()` answers a starting record as well; the status holds it back until it is ready.
    const shown = address && !cloudStarting && isOwn(address) ? address : undefined;
    // The URL is shown even while the service is off, but token and prompts wait until it listens.
    const ready = shown?.token && host.listening() ? shown : undefined;
    return {
      cloudUrl: shown?.url ?? "",
      cloudToken: ready?.token ?? "",
      cloudAgentPrompt: ready ? cloudPrompt(ready.url, "<令牌>（我会单独填写令牌）") : "",
      cloudAgentCopyPrompt: ready ? cloudPrompt(ready.url, ready.token) : "",
      cloudAutomatic: ready?.automatic === true,
      cloudPublicVerified: ready?.automatic === true && automatic?.publicVerified === true,
      cloudStarting,
      cloudError,
    };
  }

  return {
    current,
    status,
    start,
    save,
    rotate,
    invalidate() {
      // No message when there was nothing to lose.
      if (current()) cloudError = LEFT;
      manual = undefined;
      void stop(automatic, LEFT);
    },
    // The automatic address was opened for the old port and cannot follow; the user's own is left
    // as it is.
    async serviceMoved() {
      await stop(automatic);
      cloudError = "";
    },
    close: () => stop(automatic),
  };
}
