import { mkdtempSync, rmSync } from "node:fs";
import { createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { onTestFinished } from "vitest";
import type { McpPreferences } from "../../common/channels/external-mcp";
import { createSecretStore } from "../base/secret-store";
import type { CanvasAnswer, CanvasCallOptions } from "../base/tools/record";
import { createProjectStore } from "../stores/project-store";
import { createKelvoProjectTools } from "./project-tools";
import { createKelvoMcpService, type McpServiceOptions } from "./service";
import type { CloudAddress, CloudAddresses, CloudHost, GrantContext, MediaJobs } from "./types";

export const ANNA = "kelvo:anna";
export const BERT = "kelvo:bert";

export async function freePort(): Promise<number> {
  // Port 0 lets the system choose. The server is closed again before the number is returned, so
  // that the service can listen there.
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return port;
}

/** The service over real projects, with the canvas, the account, the jobs and the cloud in the test's hands. */
export async function startService(
  settings: Partial<McpPreferences> = {},
  otherwise: Partial<McpServiceOptions> = {},
) {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-"));
  const port = await freePort();
  const hands = {
    owner: null as string | null,
    /** Whether the account's site still knows the owner. */
    confirms: true,
    address: null as CloudAddress | null,
    cloudHost: undefined as unknown as CloudHost,
    // Refuses unless a test replaces it, which sends the reading of a project to its saved file.
    canvas: async (_tool: string, _args: any, _options: CanvasCallOptions): Promise<CanvasAnswer> => ({
      ok: false,
      error: "画布窗口不可用",
    }),
    /** A job that a tool runs. */
    job: async (_request: any, _grant: GrantContext): Promise<any> => ({}),
    created: [] as string[],
    log: [] as string[],
  };
  const projects = createProjectStore({ userData, accountOwner: () => hands.owner });
  // Looks up hands.job at each call; handing over the function itself would tie the service to the
  // first one.
  const job = (given: any, grant: GrantContext) => hands.job(given, grant);
  const nothing = async () => undefined;
  const media: MediaJobs = {
    submitImage: job,
    getJob: job,
    exportAsset: job,
    createVideoDraft: job,
    submitVideo: job,
    activeCount: () => 0,
    close: nothing,
  };
  function createCloud(host: CloudHost): CloudAddresses {
    // Keeps what the service gives its cloud side, so a test can act as the cloud towards it.
    hands.cloudHost = host;
    return {
      current: () => hands.address,
      status: () => ({
        cloudUrl: hands.address?.url ?? "",
        cloudToken: "",
        cloudAgentPrompt: "",
        cloudAgentCopyPrompt: "",
        cloudAutomatic: false,
        cloudPublicVerified: false,
        cloudStarting: false,
        cloudError: "",
      }),
      start: nothing,
      save: nothing,
      rotate: nothing,
      // After this current returns null, as it would for an address that was dropped; void
      // discards the value of the assignment.
      invalidate: () => void (hands.address = null),
      serviceMoved: nothing,
      close: nothing,
    };
  }
  // A function, so that a test can build another service over the same folder and see what
  // survives. Such a one must be closed by the test, since the cleanup below knows only the first.
  const create = () =>
    createKelvoMcpService({
      userData,
      secrets: createSecretStore(),
      projects: createKelvoProjectTools({
        canvas: { call: (tool, args = {}, options = {}) => hands.canvas(tool, args, options) },
        projects,
        onProjectCreated: (name) => hands.created.push(name),
      }),
      createMedia: () => media,
      createCloud,
      account: { getMcpOwnerKey: () => hands.owner, confirmOwner: async () => hands.confirms },
      appVersion: "1.2.3",
      log: (line) => hands.log.push(line),
      ...otherwise,
    });
  const service = create();
  // Registered before the save, so a failing save is cleaned up as well. The service closes first,
  // while its folder still exists.
  onTestFinished(async () => {
    await service.close();
    rmSync(userData, { recursive: true, force: true });
  });
  // The given settings come last and may override enabled and port; the port returned below
  // remains the one found free.
  const status = await service.save({ enabled: true, port, ...settings });
  return { userData, port, hands, projects, service, create, status };
}

export type Started = Awaited<ReturnType<typeof startService>>;

export interface Asked {
  path?: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | Buffer;
}

/** A request as no well-behaved client would send it. */
export const ask = (port: number, { path = "/mcp", method = "POST", headers = {}, body = "" }: Asked) =>
  new Promise<{ status: number; headers: Record<string, any>; body: any }>((resolve, reject) => {
    // Without a shared agent each request has its own connection, and none is left over for the
    // next.
    const sent = request({ host: "127.0.0.1", port, path, method, headers, agent: false }, (response) => {
      // An answer without a body stays an empty string, because parsing it as JSON would throw
      // inside the handler.
      let text = "";
      response.on("data", (chunk) => void (text += chunk));
      response.on("end", () =>
        resolve({ status: response.statusCode!, headers: response.headers, body: text && JSON.parse(text) }),
      );
    });
    // A refused or broken connection rejects the promise; an HTTP error status still resolves, for
    // the test to look at.
    sent.on("error", reject);
    sent.end(body);
  });

export interface Connection {
  url: string;
  headers: Record<string, string>;
}

export async function connectAgent({ url, headers }: Connection) {
  const client = new Client({ name: "agent", version: "1" });
  // Connecting includes the protocol's opening exchange, so a service that turns the agent away
  // makes this reject before any tool is called. The headers go with each request.
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }));
  return {
    client,
    /** What the tool answers; a refusal of the arguments is a text. */
    async call(name: string, given: object = {}): Promise<any> {
      const result = await client.callTool({ name, arguments: { ...given } });
      // Structured content is preferred; without it the first content block is taken to be text.
      return result.structuredContent ?? (result.content as any)[0].text;
    },
  };
}

/** As a user does: with the record that the settings offer. */
export const agentOf = (status: { workBuddyConfig: any }) =>
  connectAgent(status.workBuddyConfig.mcpServers["kelvo-design"]);
