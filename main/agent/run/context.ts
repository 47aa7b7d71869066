import { asText } from "../../../common/values";
import type { RunCanvas, ToolContext } from "../types";
import type { Run } from "./state";

const AUDIO_MODEL = "seed-audio-1.0";

/** Old choices name voices of a model that is no longer offered. */
const audioModel = (chosen = "") => (chosen && !/^speech-/i.test(chosen) ? chosen : AUDIO_MODEL);

/** The services and facts that every tool of this run gets. */
export function createToolContext(run: Omit<Run, "context">): ToolContext {
  const { input, services } = run;
  const canvas: RunCanvas = {
    call(tool, args, options = {}) {
      const named = options.workspace || options.workspaceId;
      return services.canvas.call(tool, args, named ? options : { ...options, workspace: context.workspace });
    },
  };
  const context: ToolContext = {
    ...services.toolContext,
    canvas,
    generation: services.generation as ToolContext["generation"],
    skills: services.skills,
    mirabo: services.mirabo,
    mediaDir: services.mediaDir ?? asText(services.toolContext?.mediaDir),
    knowledgeBase: knowledgeBase(services),
    emit({ type, ...event }) {
      // Long-running tools report as they do to any caller.
      run.emit({ ...event, type: type === "tool_progress" ? "agent:tool_progress" : type });
    },
    log: services.log,
    unattended: input.unattended === true,
    workspace: input.workspace ?? "",
    setWorkspace(name) {
      if (name !== context.workspace) run.auditedTable = null;
      context.workspace = name;
    },
    channelContext: input.channelContext ?? null,
    markMediaSent: input.markMediaSent ?? undefined,
    attachments: input.attachments ?? [],
    workspaceRoot: input.workspaceRoot ?? "",
    runId: run.id,
    callId: "",
    signal: input.signal,
    imageModelId: input.imageModelId ?? "",
    videoModelId: input.videoModelId ?? "",
    audioModelId: audioModel(input.audioModelId),
  };
  return context;
}

function knowledgeBase({ getKnowledgeBase }: Run["services"]) {
  try {
    return getKnowledgeBase?.() ?? null;
  } catch {
    return null;
  }
}
