/*
 * Starts an agent whose model speaks from a script and whose canvas is a list in memory. `run`
 * sets the script, and `chat` takes one entry for each step, notes the request and wraps the entry
 * as an answer. Requests, events and canvas calls pile up over all runs of one rig, so a test can
 * look at them afterwards or start a second run on the same checkpoints.
 */
import { mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentEvent } from "../../../common/records/agent";
import type { ToolArgs, ToolResult } from "../../base/tools/record";
import * as protocol from "../protocol";
import { createToolRegistry } from "../tools";
import type { AgentGateway, AgentTool } from "../types";
import { createAgent } from "./agent";
import { createAgentRunStore } from "./run-store";
import type { AgentRunInput, AgentServices, AgentSettings } from "./state";

/** What the model says in one step: an envelope, plain words, or a failure. Words that end with "✂" are cut off there. */
export type Said = object | string | Error;
export type Script = (Said | ((request: any) => Said))[];

/**
 * `more` comes last and wins over all that is set here: with `sideEffect: "none"` the same helper
 * makes a tool that costs nothing.
 */
export const paidTool = (run: AgentTool["run"], more: Partial<AgentTool> = {}): AgentTool => ({
  name: "paint",
  title: "画一张",
  description: "画一张图片并放到画布上",
  args: { prompt: { type: "string", required: true } },
  sideEffect: "cost",
  // The same 5 that `done` reports as spent, so estimate and bill agree unless a test changes one
  // of them.
  estimateCredits: async () => 5,
  run,
  ...more,
});

/** A real agent with its real tools and checkpoints; only the model and the canvas are played. */
export function startAgent(
  options: { tools?: AgentTool[]; services?: Partial<AgentServices>; settings?: Partial<AgentSettings> } = {},
) {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-agent-"));
  const runStore = createAgentRunStore({ dir, log: () => undefined });
  const registry = createToolRegistry();
  if (options.tools) registry.setToolGroup("test", options.tools);
  const requests: any[] = [];
  /** The requests in which a reply was judged. */
  const judged: any[] = [];
  const events: AgentEvent[] = [];
  const canvasCalls: { tool: string; args: any; workspace?: string }[] = [];
  const nodes: any[] = [];
  // Shared by `say`, `run`, `chat` and `judge`. Entries are shifted out of the very array that was
  // passed in, so an array that was played is empty afterwards.
  let script: Script = [];

  /** What a reply leaves undone: nothing, where the script does not tell. */
  function judge(request: any): Said {
    judged.push(request);
    // Only looked at: an entry without `left` is the model's next step and must stay for `chat`.
    // Otherwise judging a reply would swallow it.
    const [next] = script;
    return typeof next === "object" && "left" in next ? (script.shift() as Said) : { left: "none" };
  }

  async function chat(request: any, onDelta?: (piece: string, all: string) => void) {
    // A judging request is known by how its system prompt begins. If that wording changes, these
    // requests land in `requests` and use up the script.
    const isJudging = String(request.system).startsWith("只判断助手的回复");
    if (!isJudging) requests.push(request);
    const next = isJudging ? judge(request) : script.shift();
    // One step more than the script foresees fails as a model call and does not hang.
    if (next === undefined) throw new Error("the script is over");
    // A function is called when its step comes, so it can look at the request or abort the run at
    // that moment.
    const said = typeof next === "function" ? (next as (request: any) => Said)(request) : next;
    if (said instanceof Error) throw said;
    const content = typeof said === "string" ? said : JSON.stringify(said);
    onDelta?.(content, content);
    // `说到一半✂` gives the content `说到一半` with `cutOff`. The spread stands last so that it replaces
    // the full content.
    const cutOff = content.endsWith("✂") && { content: content.slice(0, -1), cutOff: true };
    return { content, reasoning: "", model: request.model || "default", notice: "", credits: 0.1, ...cutOff };
  }

  // Services given by a test replace these whole. With a canvas of its own, `canvasCalls` and
  // `nodes` stay empty.
  const agent = createAgent(
    {
      mirabo: { chat, chatStream: chat } as unknown as AgentGateway,
      registry,
      protocol,
      runStore,
      canvas: {
        async call(tool: string, args: ToolArgs = {}, { workspace } = {}) {
          canvasCalls.push({ tool, args, workspace });
          if (tool === "canvas_list_nodes")
            return { ok: true, data: { count: nodes.length, nodes }, error: "" };
          if (tool === "canvas_get_node")
            return { ok: true, data: { id: args.id, mediaWidth: 800 }, error: "" };
          // Any call that is neither a listing nor a reading adds a node, an update too: n1, n2
          // and so on.
          const node_id = `n${nodes.length + 1}`;
          nodes.push({ id: node_id, type: args.kind ?? "text", title: args.title ?? "" });
          return { ok: true, node_id, data: { node_id }, error: "" };
        },
      },
      log: () => undefined,
      emit: (event) => void events.push(event),
      ...options.services,
    },
    options.settings,
  );
  return {
    agent,
    runStore,
    registry,
    requests,
    judged,
    events,
    canvasCalls,
    // Recursive, since the store writes into a folder of its own below `dir`.
    checkpoints: () => readdirSync(dir, { recursive: true }).filter((name) => String(name).endsWith(".json")),
    /** The model's next replies. */
    say: (replies: Script) => void (script = replies),
    // The id is the same each time, so a second run finds and overwrites the checkpoint of the
    // first, unless `input` names another.
    run(replies: Script, input: Partial<AgentRunInput> = {}) {
      script = replies;
      return agent.run({ runId: "run-1", message: "帮我写一份文案", workspace: "一号", ...input });
    },
  };
}

/** All that the model was sent, as one text. */
export const sentText = (request: any): string => JSON.stringify(request.rawMessages);
export const done = (more: Partial<ToolResult> = {}): ToolResult => ({
  ok: true,
  node_id: "n1",
  credits: 5,
  ...more,
});
