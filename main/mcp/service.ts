/*
 * Runs the local endpoint through which agents reach the user's projects, and decides who gets in
 * and what they may do. `stored` is the shared state: `keep` replaces it, `applySettings` brings
 * the listener in line with it, and changes from outside run one at a time through `inTurn`. For a
 * request, `routeOf` names the token and origin that count, and `serve` gives the tools an
 * authorizer bound to that route. Requests do not wait in that queue, so settings can change under
 * them and their right is checked again as they go.
 */
import { once } from "node:events";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { join } from "node:path";
import type { McpPreferences, McpStatus } from "../../common/channels/external-mcp";
import { tryListen } from "../../host/listen";
import type { SecretStore } from "../base/secret-store";
import { createEndpoint, HOST, type Route, revoked } from "./endpoint";
import { agentPrompt, connectionRecord } from "./instructions";
import { createPreferencesFile, createToken, normalizePreferences } from "./preferences";
import type { ProjectTools } from "./project-tools";
import type { Permission } from "./tool-list";
import { type CloudAddresses, type CloudHost, type GrantContext, type MediaJobs, ToolError } from "./types";

export const SETTINGS_FILE = "kelvo-mcp-server.json";
const CLOUD_PATH = "/mcp/cloud";

export interface McpServiceOptions {
  userData: string;
  secrets: SecretStore;
  projects: ProjectTools;
  /** Gets a way to the settings as they are at any moment. */
  createMedia(getPreferences: () => McpPreferences): MediaJobs;
  createCloud(service: CloudHost): CloudAddresses;
  /** Without it requests from the cloud act for the device, on all its projects. */
  account?: {
    /** The owner key of the account that is signed in and confirmed. */
    getMcpOwnerKey(): string | null;
    /** Asks the account's site whether it still is. */
    confirmOwner(ownerKey: string): Promise<boolean>;
  };
  appVersion: string;
  log?: (line: string) => void;
}

export type McpService = ReturnType<typeof createKelvoMcpService>;

/** A request of an agent, from this computer or by way of the cloud. */
interface AgentRoute extends Route {
  ownerKey: string | null;
  fromCloud: boolean;
}

/**
 * Builds the error and tests nothing; the state itself is in `closing`.
 */
const isClosing = () => new Error("Kelvo Design 正在退出");

/** Lets agents of other programs work in the user's projects, as far as the user allows. */
export function createKelvoMcpService(options: McpServiceOptions) {
  const { projects, account, appVersion, log = () => {} } = options;
  const file = createPreferencesFile(join(options.userData, SETTINGS_FILE), options.secrets, log);
  // Replaced as a whole and never changed in place, so `switchOn` can hold on to the former object
  // and put it back.
  let stored = file.load(!account);
  // Set once the server listens and cleared before it closes. Its port is the one in use, which
  // differs from the stored one while a change is being applied.
  let listener: { server: Server; port: number } | undefined;
  let startError = "";
  let closing = false;
  let last: Promise<unknown> = Promise.resolve();

  // A copy, so that a receiver cannot change settings without `keep`.
  const getPreferences = () => structuredClone(stored.preferences);
  const media = options.createMedia(getPreferences);
  const cloud = options.createCloud({
    closing: () => closing,
    listening: () => listener !== undefined && stored.preferences.enabled,
    port: () => stored.preferences.port,
    switchOn,
    stored: {
      // The file holds just the URL and the token, so the other two fields are filled in here.
      read: () => stored.cloud && { ...stored.cloud, ownerKey: null, automatic: false },
      write: (address) => keep({ ...stored, cloud: address && { url: address.url, token: address.token } }),
    },
  });

  /** One after the other, so that each finds what the one before it left. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    // `last` never rejects, so a failed change does not block the next; the caller still gets the
    // failure through `result`. Work in a turn must not wait for another `inTurn`, since that one
    // would wait for it in return.
    const result = last.then(work);
    last = result.catch(() => undefined);
    return result;
  }

  /** Settings count from the moment in which they are on the disk. */
  function keep(next: typeof stored) {
    file.write(next);
    stored = next;
  }

  async function stopListening() {
    const { server } = listener ?? {};
    if (!server) return;
    listener = undefined;
    // Waiting begins before `close` is called, so the event cannot be missed.
    const closed = once(server, "close");
    server.close();
    // Without this, `close` would wait for connections that are still open.
    server.closeAllConnections();
    await closed;
  }

  // A listener that is already on the right port is left alone, so renewing the token or changing
  // grants cuts nobody off. A move from port 17680 to 17681 stops the first listener and then
  // opens the second. Failures to listen end up in `startError` and are not thrown.
  async function applySettings() {
    const { enabled, port } = stored.preferences;
    startError = "";
    if (listener && (!enabled || listener.port !== port)) await stopListening();
    if (closing || !enabled || listener) return;
    if (!stored.token) {
      startError = "连接令牌不可用。请重新保存设置以创建连接令牌。";
      return;
    }
    // The route is worked out from `stored` when asked for, so a new token counts without a new
    // server.
    const server = createEndpoint<AgentRoute>({ port, route: (target) => routeOf(target, port), serve, log });
    const problem = await tryListen(server, { port, host: HOST });
    if (!problem) listener = { server, port };
    else if (problem === "EADDRINUSE") startError = `端口 ${port} 已被占用，请更换端口。`;
    else startError = `无法启动本地 MCP 服务（${problem}）。`;
  }

  /** For an address from the cloud, which needs the service; put back should the address fail. */
  async function switchOn() {
    // Calls `applySettings` directly and not through `inTurn`, because `startCloud` and its like
    // already hold a turn.
    const before = stored;
    if (!before.preferences.enabled || !before.token) {
      const token = before.token || createToken();
      keep({ ...before, preferences: { ...before.preferences, enabled: true }, token });
    }
    async function putBack() {
      // A service that was on but lacked a token stays on with the new one.
      if (before.preferences.enabled) return;
      keep(before);
      await applySettings();
    }
    await applySettings();
    if (listener) return putBack;
    // Read before `putBack`, which clears `startError`.
    const reason = startError || "本机 MCP 服务未启动";
    await putBack();
    throw new Error(reason);
  }

  function routeOf(target: string | undefined, port: number): AgentRoute | undefined {
    const isOpen = () => !closing && stored.preferences.enabled;
    if (target === "/mcp") {
      // The route remembers this token, and `isCurrent` compares it with the stored one later;
      // that is how a renewal reaches requests already under way.
      const { token } = stored;
      return {
        token,
        ownerKey: null,
        fromCloud: false,
        allowedOrigin: `http://${HOST}:${port}`,
        wrongOrigin: "MCP 仅接受本地连接",
        isCurrent: () => isOpen() && stored.token === token,
      };
    }
    const address = cloud.current();
    if (target !== CLOUD_PATH || !address) return undefined;
    const { url, token, ownerKey, automatic } = address;
    return {
      token,
      ownerKey,
      fromCloud: true,
      allowedOrigin: URL.canParse(url) ? new URL(url).origin : "",
      wrongOrigin: "云端 MCP 请求来源无效",
      // Compares by value, as `current` may give a different object each time. Where accounts
      // exist, an address without an owner never counts.
      isCurrent() {
        const now = cloud.current();
        const isSame = now?.url === url && now.token === token && now.ownerKey === ownerKey;
        return (
          isOpen() && isSame && (!account || (ownerKey !== null && ownerKey === account.getMcpOwnerKey()))
        );
      },
      // The relay asks for the account itself.
      ...(!automatic && ownerKey && account && { confirm: () => account.confirmOwner(ownerKey) }),
    };
  }

  const authorizeFor =
    ({ isCurrent, ownerKey }: AgentRoute) =>
    (permission?: Permission, projectId = ""): GrantContext => {
      // Settings are read anew for each tool call. With grants `{ hill: { generate: true } }`,
      // "generate" on the hill passes, "read" on the hill fails, and another project gets `{}` and
      // fails too. A tool without a permission passes and has to respect the grants itself. The
      // returned grants are a snapshot, while `assertCurrent` looks at the present state.
      const assertCurrent = () => {
        if (!isCurrent()) throw new ToolError("MCP_ACCESS_REVOKED", "连接已失效，请重新配置");
      };
      assertCurrent();
      const { allowAllProjects, grants } = getPreferences();
      const denied = (message: string) => new ToolError("PROJECT_ACCESS_DENIED", message);
      if (!allowAllProjects && permission === "create_project") {
        throw denied(
          "当前仅开放指定画布，请在 Kelvo Design「外部 Agent」中开启「允许访问全部画布」后再新建画布",
        );
      }
      if (!allowAllProjects && permission) {
        // Inherited names such as "constructor" must not be found as grants.
        const grant = Object.hasOwn(grants, projectId) ? grants[projectId] : {};
        if (grant[permission as keyof typeof grant] !== true) {
          throw denied("该项目没有授权此操作，请在 Kelvo Design 设置中检查权限");
        }
      }
      return { allowAllProjects, grants, ownerKey, assertCurrent };
    };

  async function serve(request: IncomingMessage, response: ServerResponse, body: unknown, route: AgentRoute) {
    // Most starts of the program never see an agent.
    const { answerWithTools } = await import("./tools");
    // The address may have gone during the import, and then the whole request is refused.
    if (route.fromCloud && !route.isCurrent()) throw revoked();
    await answerWithTools({ request, response, body, version: appVersion }, authorizeFor(route), {
      projects,
      media,
    });
  }

  async function status(): Promise<McpStatus> {
    const owner = account?.getMcpOwnerKey() ?? null;
    const { preferences, token } = stored;
    const running = listener !== undefined;
    const workBuddyConfig = running ? connectionRecord(preferences.port, token) : null;
    return {
      ...getPreferences(),
      running,
      error: startError,
      projects: account && owner === null ? [] : (await projects.listProjects(owner)).projects,
      workBuddyConfig,
      agentPrompt: workBuddyConfig ? agentPrompt(workBuddyConfig, preferences.allowAllProjects) : "",
      ...cloud.status(),
      cloudAccountRequired: account !== undefined,
      cloudSignedIn: owner !== null,
    };
  }

  const change = (work: () => Promise<void>) =>
    inTurn(async () => {
      // Checked when the turn comes, so a change that was waiting when closing began is refused as
      // well.
      if (closing) throw isClosing();
      await work();
      return status();
    });

  return {
    status,
    getPreferences,
    runningJobs: () => media.activeCount(),
    invalidateCloudAccount: () => cloud.invalidate(),
    // Does not go through `change`, so after closing it does nothing instead of failing.
    start: () => inTurn(applySettings),

    save: (settings: unknown) =>
      change(async () => {
        const before = stored.preferences;
        // Throws on bad settings before `keep`, so nothing is changed by them.
        const preferences = normalizePreferences(settings);
        // An existing token survives, even when the service is switched off; a new one is made
        // when the service is on and has none.
        keep({ ...stored, preferences, token: stored.token || (preferences.enabled ? createToken() : "") });
        // The new port is already stored here, while the old listener is still open.
        if (!preferences.enabled || preferences.port !== before.port) await cloud.serviceMoved();
        await applySettings();
      }),
    rotate: () =>
      change(async () => {
        keep({ ...stored, token: createToken() });
        // Matters when the service was on without a token: the new one lets it start listening.
        await applySettings();
      }),
    startCloud: () => change(() => cloud.start()),
    saveCloud: (address: string) => change(() => cloud.save(address)),
    rotateCloud: () => change(() => cloud.rotate()),

    async close() {
      // Set outside the queue, so that open routes stop counting at once and waiting changes are
      // refused.
      closing = true;
      const disconnected = cloud.close().catch(() => undefined);
      // Waits for a change in progress, so no listener can open afterwards. The media jobs close
      // last, when requests can no longer reach them.
      await inTurn(async () => {
        await disconnected;
        await stopListening();
        await media.close();
      });
    },
  };
}
