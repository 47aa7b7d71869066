/*
 * Turns a request with a parsed body into an MCP answer by registering the entries of `TOOLS` on a
 * server. On a call the SDK checks the arguments, `authorize` gives the grant, `run` does the
 * work, and the grant is checked once more before the result leaves.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { failureOf } from "../../common/values";
import { type Permission, TOOLS, type Workers } from "./tool-list";
import type { GrantContext } from "./types";

/** Answers for whom a tool may run, or fails. */
export type Authorize = (permission?: Permission, projectId?: string) => GrantContext;

/** The record for programs, and the same as text for models. */
const answer = (record: object) => ({
  content: [{ type: "text" as const, text: JSON.stringify(record) }],
  structuredContent: { ...record },
});

/**
 * Gives a tool result and not a protocol error, so the agent can read the code. An error without
 * code or message gets the defaults.
 */
function failure(error: unknown) {
  const code = String(failureOf(error).code || "TOOL_FAILED");
  return {
    ...answer({ code, message: failureOf(error).message || "Kelvo Design 工具执行失败" }),
    isError: true,
  };
}

function createToolServer(version: string, authorize: Authorize, workers: Workers): McpServer {
  const server = new McpServer({ name: "kelvo-design", version });
  for (const { name, description, permission, readOnly = false, input, run } of TOOLS) {
    const annotations = {
      readOnlyHint: readOnly,
      destructiveHint: false,
      openWorldHint: permission === "generate",
    };
    server.registerTool(
      name,
      { description, inputSchema: input, annotations },
      async (given: { project_id?: string }) => {
        try {
          const grant = authorize(permission, given.project_id);
          const result = await run(given, grant, workers);
          // Work already done is not undone; its result is withheld.
          grant.assertCurrent();
          return answer(result);
        } catch (error) {
          return failure(error);
        }
      },
    );
  }
  return server;
}

export interface ToolCall {
  request: IncomingMessage;
  response: ServerResponse;
  body: unknown;
  /** What the server calls itself, beside its name. */
  version: string;
}

/** Every request gets a server of its own; nothing is kept between two. */
export async function answerWithTools(
  { request, response, body, version }: ToolCall,
  authorize: Authorize,
  workers: Workers,
) {
  const server = createToolServer(version, authorize, workers);
  // No session ids, and one JSON answer in place of an event stream.
  const transport = new StreamableHTTPServerTransport({
    sessionIdGenerator: undefined,
    enableJsonResponse: true,
  });
  // Set up before handling, so a caller who leaves early also frees the server.
  response.on("close", () => void server.close().catch(() => undefined));
  await server.connect(transport);
  // The body is passed along because the request's stream has already been read.
  await transport.handleRequest(request, response, body);
}
