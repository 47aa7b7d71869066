import type { AgentAttachment, AgentHistoryEntry, AgentRunRequest } from "../../../common/records/agent";
import { miraboBridge } from "../../shell/neighbours";
import type { Shell } from "../../shell/shell";
import type { ChatAttachment, ChatEntry, SendOptions, UserEntry } from "../records";
import type { Outcome } from "./ending";

declare module "../../shell/shell" {
  interface Shell {
    /** Tells the main process; a run that it does not know of is over. */
    stopRun(runId: string): Promise<void>;
  }
}

/** What the agent reads of the conversation; it takes fewer. */
const HISTORY = 40;
/** The run has not begun: the message is still the user's. */
const REFUSALS = new Set(["no_checkpoint", "workspace_denied", "busy"]);

const newRunId = () => `run-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
const messageOf = (error: any, fallback: string): string => error?.message || fallback;

const spoken = (history: ChatEntry[]): AgentHistoryEntry[] =>
  history
    .filter((entry) => !entry.kind && entry.content)
    .slice(-HISTORY)
    .map((entry) => {
      const { role, content, attachments } = entry as UserEntry;
      return { role, content, ...(attachments && { attachments }) };
    });

/** One message becomes one run of one project. */
export function installSend(shell: Shell): void {
  const { state } = shell;

  /** The folder that the run's code agent may work in. */
  function workspaceRootOf(project: string): string {
    const folder = shell.activeFolderForProject(project);
    if (project === shell.currentChatProject()) return shell.agentWorkspaceRoot?.() ?? "";
    return folder?.rootPath ?? "";
  }

  function requestOf(project: string, text: string, options: SendOptions): AgentRunRequest {
    const { resumeRunId, resumeModel } = options;
    const model = resumeModel ?? (resumeRunId ? undefined : shell.selectedV3Model());
    return {
      message: text,
      model: model?.upstreamId || model?.id || options.modelId || "",
      skillId: options.skillId ?? (resumeRunId ? "" : state.skillId),
      workspace: project,
      workspaceRoot: workspaceRootOf(project),
      stream: true,
      stepByStep: shell.isStepByStepMode!(),
      reasoningEffort: state.thinkingLevel,
      imageModelId: state.imageModelId,
      videoModelId: options.videoModelId ?? state.videoModelId,
      audioModelId: state.audioModelId,
    };
  }

  /** Adds the user's message, unless a failed attempt has left it there. */
  function say(project: string, content: string, mentions: ChatAttachment[], attachments: AgentAttachment[]) {
    const history = shell.chatHistoryFor(project);
    const last = history.at(-1);
    if (last && !last.kind && last.role === "user" && last.content === content) history.pop();
    const entry: UserEntry = { role: "user", content };
    if (mentions.length > 0) Object.assign(entry, { mentions, attachments });
    history.push(entry);
    return entry;
  }

  function takeBack(project: string, entries: ChatEntry[]): void {
    const history = shell.chatHistoryFor(project);
    for (const entry of entries) {
      const index = history.indexOf(entry);
      if (index >= 0) history.splice(index, 1);
    }
    shell.renderChatSession!(project);
  }

  async function sendChatMessage(given: string, options: SendOptions = {}): Promise<boolean | "queued"> {
    const started = options.projectName || shell.currentChatProject();
    if (!started) return false;
    const own = !options.mentions && !options.fromQueue && !options.resumeRunId;
    const mentions = options.mentions ?? (own ? [...state.chatMentions] : []);
    const dropChips = () => {
      if (!own || shell.currentChatProject() !== shell.projectOfRun(runId)) return;
      for (const { id } of mentions) shell.removeChatMention?.(id, "chat");
    };
    const runId = options.resumeRunId || newRunId();
    if (shell.isChatBusy(started)) {
      // They belong to this message, not to what is written until its turn comes.
      if (own) for (const { id } of mentions) shell.removeChatMention?.(id, "chat");
      return shell.queueChatMessage(started, { text: given, options: { ...options, mentions } });
    }

    // Filed before anything is waited for: a second Enter finds the project busy.
    shell.beginRun(started, runId);
    shell.syncChatBusyUi!();
    const project = () => shell.projectOfRun(runId);

    /** Nothing has begun, so what was to be sent stays with the user. */
    function keep(message = ""): false {
      const name = project();
      shell.releaseRun(runId);
      if (message) shell.showToast(message, "alert");
      if (!name || options.resumeRunId) return false;
      if (name !== shell.currentChatProject()) {
        // Its composer is another project's by now.
        const item = { text: given, options: { ...options, mentions } };
        shell.ensureRunRecord(name).queued.unshift(item);
        return false;
      }
      const waiting = new Set(state.chatMentions.map(({ id }) => id));
      state.chatMentions.push(...mentions.filter(({ id }) => !waiting.has(id)));
      shell.renderChatMentions?.();
      return false;
    }

    if (!(await shell.requireModelLogin())) return keep();
    const api = miraboBridge();
    if (!api) return keep("对话仅在 Kelvo Design 桌面版可用");

    const text = shell.stripSkillCommand?.(given) || given;
    let attachments: AgentAttachment[] = [];
    try {
      const prepared = (await shell.prepareChatAttachments?.(mentions)) ?? mentions;
      attachments = shell.attachmentPayload?.(prepared) ?? [];
    } catch (error) {
      return keep(messageOf(error, "附件没能准备好，请重试"));
    }
    // Stopped, cleared or deleted before anything went out.
    if (!project() || shell.runRecord(project())!.cancelRequested) return keep();

    const history = spoken(shell.chatHistoryFor(project()));
    const request = requestOf(project(), text, options);
    shell.runRecord(project())!.skillId = request.skillId;
    const said = options.resumeRunId ? [] : [say(project(), text, mentions, attachments)];
    const { thinking } = shell.openLiveRun(runId);
    dropChips();
    shell.renderChatSession!(project());
    shell.updateAgentStatus(options.stageLabel || "正在思考…", { project: project(), runId });

    const resumed = { resumeRunId: options.resumeRunId };
    const outcome: Outcome = await api
      .runAgent({ ...request, ...(options.resumeRunId ? resumed : { runId, history, attachments }) })
      .catch((error) => ({ ok: false, error: messageOf(error, "未知错误"), stopReason: "error" }));
    if (!outcome.ok && REFUSALS.has(outcome.stopReason)) {
      const name = project();
      shell.closeLiveRun(runId);
      if (name) takeBack(name, [...said, thinking]);
      return keep(outcome.error);
    }
    shell.finishRun(runId, outcome);
    return true;
  }

  async function stopRun(runId: string): Promise<void> {
    await miraboBridge()
      ?.cancelAgent({ runId })
      .catch(() => {});
  }

  Object.assign(shell, { stopRun });
  Object.assign(shell.replica, { sendChatMessage });
}
