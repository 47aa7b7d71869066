import { asText, failureOf } from "../../../common/values";
import { canvas, miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { chatList, scrollChatToBottomIfPinned } from "../messages/pinning";
import type { AssistantEntry, ChatAttachment, ChatEntry, SendOptions, UserEntry } from "../records";
import type { Outcome } from "./ending";
import type { PreparedMessage } from "./message";
import { runSettings, spokenHistory, untoldOf } from "./request";

declare module "../../shell/shell" {
  interface Shell {
    /** Tells the main process; a run that it does not know of is over. */
    stopRun(runId: string, options?: { forget: boolean }): Promise<void>;
  }
}

/** With these the run has not begun: the message is still the user's. */
const REFUSALS = new Set(["no_checkpoint", "workspace_denied", "busy"]);

const newId = (kind: string) =>
  `${kind}-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

/** Under its old name the agent would find no canvas, and make an empty one. */
function followRenames(history: ChatEntry[]) {
  for (const entry of history as AssistantEntry[]) {
    if (entry.workspace) entry.workspace = canvas()?.resolveProjectName(entry.workspace);
  }
}

/** One message becomes one run of one project. */
export function installSend(shell: Shell): void {
  const { state } = shell;

  /** Makes ready what is to be sent; rejects, with words for the user or without, when it must not go out. */
  async function prepare(runId: string, given: string, options: SendOptions): Promise<PreparedMessage> {
    if (!(await shell.requireModelLogin())) throw new Error("");
    if (!miraboBridge()) throw new Error("对话仅在 Kelvo Design 桌面版可用");
    const mentions = options.mentions ?? [];
    const attachments = shell.attachmentPayload(await shell.prepareChatAttachments(mentions));
    const project = shell.projectOfRun(runId);
    // Stopped, cleared or deleted before anything went out.
    if (!project || shell.runRecord(project)!.cancelRequested) throw new Error("");
    return { runId, text: shell.stripSkillCommand(given) || given, mentions, attachments, options };
  }

  /** Adds the user's message, unless a failed attempt has left it there. */
  function say(
    project: string,
    { text: content, mentions, attachments, options }: PreparedMessage,
  ): UserEntry {
    const history = shell.chatHistoryFor(project);
    const last = history.at(-1);
    if (last && !last.kind && last.role === "user" && last.content === content) history.pop();
    const entry: UserEntry = { role: "user", content, ...untoldOf(history, options.canvas ?? {}) };
    if (mentions.length > 0) Object.assign(entry, { mentions, attachments });
    history.push(entry);
    return entry;
  }

  async function runAgent(message: PreparedMessage): Promise<Outcome> {
    const { runId, text, attachments, options } = message;
    const { resumeRunId, stageLabel } = options;
    const project = shell.projectOfRun(runId);
    const settings = runSettings(shell, project, options);
    followRenames(shell.chatHistoryFor(project));
    const history = spokenHistory(shell.chatHistoryFor(project));
    shell.runRecord(project)!.skillId = settings.skillId;

    const entry = resumeRunId ? undefined : say(project, message);
    const added: ChatEntry[] = entry ? [entry] : [];
    added.push(shell.openLiveRun(runId).thinking);
    shell.updateAgentStatus(stageLabel || "正在思考…", { project, runId });
    shell.renderChatSession(project);
    // The run may end with the program; what was asked for is then still there.
    void shell.persistChatSessionSave(project, "chat");
    // Whoever has just written wants to see what comes of it.
    if (project === shell.currentChatProject()) {
      shell.openChatPane();
      scrollChatToBottomIfPinned(chatList());
    }

    const said = resumeRunId
      ? { resumeRunId }
      : { runId, message: text, attachments, history, pressed: entry?.pressed };
    const outcome = await miraboBridge()!
      .runAgent({ ...settings, ...said })
      .catch((error) => shell.outcomeOfLostRun(runId, error));
    if (!outcome.ok && REFUSALS.has(outcome.stopReason)) {
      shell.closeLiveRun(runId);
      const conversation = state.chatSessions[shell.projectOfRun(runId)] ?? [];
      for (const entry of added) conversation.splice(conversation.indexOf(entry), 1);
      throw new Error(outcome.error);
    }
    return outcome;
  }

  function returnAttachments({ mentions = [] }: SendOptions): void {
    for (const mention of mentions) shell.takeAttachment(mention, "chat");
  }

  /** Nothing has begun, so what was to be sent stays with the user. */
  function giveBack(runId: string, text: string, options: SendOptions, reason: string): void {
    const project = shell.projectOfRun(runId);
    shell.releaseRun(runId);
    shell.renderChatSession(project);
    // The last word: whoever sent it only says that the input is kept.
    if (reason) setTimeout(() => shell.showToast(reason, "alert"));
    if (!project || options.resumeRunId) return;
    if (project !== shell.currentChatProject()) {
      // The composer is another project's by now. The queue takes its own messages back itself.
      if (!options.fromQueue) shell.ensureRunRecord(project).queued.unshift({ text, options });
      return;
    }
    returnAttachments(options);
  }

  /** The message answers the question that waits. */
  async function answer(project: string, text: string, mentions: ChatAttachment[]): Promise<boolean> {
    const question = shell.getPendingQuestion(project);
    if (mentions.length === 0) return shell.submitAgentQuestion(question, text, project);
    try {
      const attachments = shell.attachmentPayload(await shell.prepareChatAttachments(mentions));
      const words = text || mentions.map(({ title }) => title).join("、");
      return await shell.submitAgentQuestion(question, words, project, { mentions, attachments });
    } catch (error) {
      shell.showToast(asText(failureOf(error).message), "alert");
      return false;
    }
  }

  async function sendChatMessage(text: string, given: SendOptions = {}): Promise<boolean | "queued"> {
    const project = given.projectName || shell.currentChatProject();
    if (!project) return false;
    const fromComposer = !given.mentions && !given.resumeRunId;
    const options = { ...given, mentions: fromComposer ? [...state.chatMentions] : (given.mentions ?? []) };
    // Noted now: what is written while the message waits is another one's.
    if (!given.resumeRunId) {
      options.skillId ??= shell.skillOfMessage(text);
      options.canvas ??= (project === shell.currentChatProject() && canvas()?.selection()) || {};
    }
    const takeFromComposer = () => {
      if (fromComposer && project === shell.currentChatProject()) shell.clearChatMentions(options.mentions);
    };
    if (fromComposer && shell.takesWords(project)) {
      takeFromComposer();
      const answered = await answer(project, text, options.mentions);
      if (!answered && project === shell.currentChatProject()) returnAttachments(options);
      return answered;
    }
    if (shell.isChatBusy(project)) {
      takeFromComposer();
      return shell.queueChatMessage(project, { text, options });
    }

    const withTools = shell.agentToolsMode() !== "off" || !!options.resumeRunId;
    const runId = options.resumeRunId || newId(withTools ? "run" : "legacy");
    // Filed before anything is waited for: a second Enter finds the project busy.
    shell.beginRun(project, runId, { stoppable: withTools });
    shell.syncChatBusyUi();
    let outcome: Outcome;
    try {
      const message = await prepare(runId, text, options);
      takeFromComposer();
      if (!withTools) {
        say(shell.projectOfRun(runId), message);
        const answered = await shell.legacySendChatMessage(message);
        if (!answered && project === shell.currentChatProject()) returnAttachments(options);
        return answered;
      }
      outcome = await runAgent(message);
    } catch (error) {
      giveBack(runId, text, options, asText(failureOf(error).message));
      return false;
    }
    shell.finishRun(runId, outcome);
    return true;
  }

  async function stopRun(runId: string, options?: { forget: boolean }): Promise<void> {
    await miraboBridge()
      ?.cancelAgent({ runId, ...options })
      .catch(() => {});
  }

  Object.assign(shell, { stopRun });
  Object.assign(shell.replica, { sendChatMessage });
}
