// The desktop's own service that installs connectors. It is reached only through the binding in the environment.
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import { fieldsIn } from "../files";

export interface Binding {
  address: URL;
  headers: Record<string, string>;
}

/** The gateway's verified reply, or a failure of our own, which has a `message` and never a `state`. */
export interface ConnectorResult {
  ok: boolean;
  connectorId?: string;
  state?: string;
  startupSupported?: boolean;
  mcpConnected?: boolean;
  /**
   * The type admits nothing but false, so no result can claim that the application itself
   * responds.
   */
  hostControlVerified: false;
  packageDir?: string;
  packageVersion?: string;
  code?: string;
  message?: string;
}

/**
 * Leaves out `state`, by which `prepareConnector` tells it from a failure reported by the desktop
 * and does not retry.
 */
export const failure = (code: string, message: string): ConnectorResult => ({
  ok: false,
  code,
  message,
  hostControlVerified: false,
});

/**
 * All or nothing: one malformed value gives undefined, and no request is sent.
 */
export function binding(env: NodeJS.ProcessEnv): Binding | undefined {
  const {
    GATEWAY_URL: base = "",
    WEXO_WORKSPACE_CLAIM: claim = "",
    WEXO_WORKSPACE_INSTANCE_ID: instance = "",
    WEXO_WORKSPACE_GENERATION: generation = "",
  } = env;
  // Comes first because `new URL` throws on what it cannot parse.
  if (!URL.canParse(base)) return undefined;
  const { protocol, hostname, port, username, password, pathname, search, hash } = new URL(base);
  // Accepts plain http on this machine alone, with a port spelled out and no path, login, query or
  // fragment. URL drops port 80 as the default for http, so that one counts as missing.
  const isBound =
    protocol === "http:" &&
    ["127.0.0.1", "localhost", "[::1]"].includes(hostname) &&
    port !== "" &&
    pathname === "/" &&
    !(username || password || search || hash) &&
    /^[0-9a-f]{64}$/.test(claim) &&
    /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/.test(instance) &&
    /^[1-9]\d*$/.test(generation) &&
    Number.isSafeInteger(Number(generation));
  if (!isBound) return undefined;
  return {
    address: new URL("/api/connectors/prepare", base),
    headers: {
      "Content-Type": "application/json",
      "x-wexo-workspace": claim,
      "x-wexo-workspace-instance": instance,
      "x-wexo-workspace-generation": generation,
    },
  };
}

/** Not `fetch`: that gives up on a silent server after 300 s, half of what an installation may take. */
export async function post({ address, headers }: Binding, body: string, timeoutMs: number) {
  // The signal covers the whole exchange, reading the body included. `agent: false` gives the
  // request a connection of its own.
  const sent = request(address, {
    method: "POST",
    headers,
    agent: false,
    signal: AbortSignal.timeout(timeoutMs),
  });
  // `once` rejects on an error before the response, but then stops listening; the empty handler
  // keeps a later error event from ending the process.
  const [response] = (await once(sent.on("error", () => {}).end(body), "response")) as IncomingMessage[];
  const status = response.statusCode ?? 0;
  if (status >= 200 && status < 300) return { status, body: await text(response) };
  // Redirects land here too, as `request` does not follow them. The unread body is dropped so that
  // its socket does not stay open.
  response.destroy();
  return { status };
}

/** Built anew, so that nothing unverified is passed on. */
export function parseResult(body: string, connectorId: string): ConnectorResult | undefined {
  const reply = fieldsIn(body);
  const { ok, state, startupSupported, mcpConnected } = reply;
  // These three may be missing, but one that is present must be a string: a `code` of null rejects
  // the whole reply.
  const optional = ["packageDir", "packageVersion", "code"].filter((name) => name in reply);
  const isSound =
    reply.connectorId === connectorId &&
    reply.hostControlVerified === false &&
    typeof ok === "boolean" &&
    typeof startupSupported === "boolean" &&
    typeof mcpConnected === "boolean" &&
    typeof state === "string" &&
    ["not_installed", "installing", "installed", "failed"].includes(state) &&
    optional.every((name) => typeof reply[name] === "string");
  if (!isSound) return undefined;
  const texts = Object.fromEntries(optional.map((name) => [name, reply[name]]));
  // Fields not named here, such as a token in the reply, go no further.
  return { ok, connectorId, state, startupSupported, mcpConnected, hostControlVerified: false, ...texts };
}
