import type { NodeQuestion } from "../../../common/records/node-view";
import { type CanvasOperation, operationOf } from "../../base/tools/canvas-operations";
import type { RunCanvas, ToolArgs } from "../../base/tools/record";
import { createProjectMoves } from "../../stores/project-moves";
import type { AgentContext, ToolServices } from "../types";
import { pointedAt } from "./earlier";
import { withSeenWords } from "./seen-words";
import type { Run } from "./state";

/** Nobody knows which connectors read the web. Whoever posts there reads nothing. */
const READS_WEB = /^(?:browser_(?!publish_post$)|mcp_|connector_call$)/;

/** The services and facts that every tool of this run gets. */
export function createToolContext(run: Omit<Run, "context">): AgentContext {
  const { input, services } = run;
  const names = services.projectMoves ?? createProjectMoves();
  let project = names.follow(input.workspace ?? "");
  /** Tools note down the project's name when they begin; it may have another one before they end. */
  const noted = new Map<string, () => string>();
  const canvas: RunCanvas = {
    async call(tool: CanvasOperation, args?: ToolArgs, options = {}) {
      const asked = { page: input.page, runId: run.id, ...options };
      if (options.workspaceId) return services.canvas.call(tool, args, asked);
      const named = options.workspace || context.workspace;
      const workspace = noted.get(named)?.() ?? named;
      if (named && !workspace) return { ok: false, error: `项目「${named}」已被删除` };
      // Those are no older versions of a picture that happens to be called alike.
      const isPicture = tool === "canvas_write_node" && args?.kind === "image" && run.others.length > 0;
      // A clip waits for the voices of an earlier one, unless its user does not want that listened to.
      const isOrder = tool === "canvas_get_node" && args?.with_video_input === true;
      const isLed = run.flow?.leads() === true;
      const given = {
        ...args,
        // A drama's host notes itself what its clips tell.
        ...(!isLed && operationOf(tool)?.signed && { writer: { run: run.id, wish: run.userGoal } }),
        ...(isPicture && { others: run.others }),
        ...(isOrder && ({ cuts_voices: !run.declined.get("video_extract_voices") } satisfies NodeQuestion)),
      };
      return withSeenWords(run.state.seen, tool, given, (told) =>
        services.canvas.call(tool, told, { ...asked, workspace }),
      );
    },
  };
  const context: AgentContext = {
    // A panel's own agent has none of these, nor the tools that ask for them.
    ...(services.toolContext as Omit<ToolServices, "generation">),
    canvas,
    generation: services.generation as ToolServices["generation"],
    skills: services.skills,
    mirabo: services.mirabo,
    mediaDir: services.mediaDir ?? "",
    emit({ type, ...event }) {
      // Long-running tools report as they do to any caller.
      run.emit({ ...event, type: type === "tool_progress" ? "agent:tool_progress" : type });
    },
    log: services.log,
    unattended: input.unattended === true,
    maxCredits: run.limit.maxCredits,
    channelContext: input.channelContext,
    hearNews: input.hearNews,
    films: input.films,
    sendsLater: input.sendsLater,
    markMediaSent: input.markMediaSent,
    get workspace() {
      const name = project();
      noted.set(name, project);
      return name;
    },
    setWorkspace(name) {
      if (name === project()) return;
      run.auditedTable = null;
      project = names.follow(name);
      noted.set(name, project);
    },
    get others() {
      return input.unattended && !input.channelContext ? run.others : undefined;
    },
    get hasBrowsed() {
      return run.state.toolCalls.some(({ tool }) => READS_WEB.test(tool));
    },
    attachments: input.attachments ?? [],
    selected: pointedAt(input),
    workspaceRoot: input.workspaceRoot ?? "",
    runId: run.id,
    callId: "",
    signal: input.signal,
    imageModelId: input.imageModelId ?? "",
    videoModelId: input.videoModelId ?? "",
    audioModelId: input.audioModelId ?? "",
  };
  return context;
}
