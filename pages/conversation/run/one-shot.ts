/*
 * Answers a message with a single model call and no tools. The sender takes a snapshot of the
 * chosen models and skill, asks the bridge, and gives the result to `show`, which files the reply
 * and puts its actions on the canvas. Errors go to `tellFailure`. Either way the run is released
 * and the conversation drawn again at the end.
 */
import type { ChatAttachment, ChatResult } from "../../../common/chat";
import { failureOf } from "../../../common/values";
import { canvas, miraboBridge } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import type { AssistantEntry, UserEntry } from "../records";
import { CANVAS_META } from "./ending";
import type { PreparedMessage } from "./message";
import { parseCanvasChatResponse } from "./one-shot-reply";

declare module "../../shell/shell" {
  interface Shell {
    /** Answers a message with one reply of the model, without tools. Its message is in the conversation already. */
    legacySendChatMessage(message: PreparedMessage): Promise<boolean>;
  }
}

/** So many of the last entries are sent to the model. */
const LONGEST = 40;

const said = ({ role, content }: UserEntry | AssistantEntry) => ({ role, content });

export function installOneShot(shell: Shell): void {
  const { state } = shell;

  async function show(project: string, { text }: PreparedMessage, result: ChatResult, context: object) {
    if (result.notice) shell.showToast(result.notice, "alert");
    const { reply, actions } = parseCanvasChatResponse(result.content ?? "", text);
    const model = shell.chatModelName(result.model || result.requestedModel);
    shell.chatHistoryFor(project).push({ role: "assistant", content: reply, meta: CANVAS_META, model });
    shell.renderChatSession(project);
    // The reply is already filed and drawn here, so the canvas work that follows cannot hold it
    // back.
    if (actions.length === 0) return;
    const nodes = (await canvas()?.addChatActions(actions, { projectName: project, ...context })) ?? [];
    const place = project === shell.currentChatProject() ? "无限画布" : `「${project}」画布`;
    // The canvas may add fewer nodes than there were actions, or none if it is not there, so the
    // count comes from what it returned.
    if (nodes.length > 0) shell.showToast(`已在${place}添加 ${nodes.length} 个节点`);
    else shell.showToast("模型给的画布动作缺少内容，已保留在对话里，没有建空节点", "alert");
  }

  async function tellFailure(project: string, error: unknown): Promise<void> {
    // If the shell has dealt with the error as one of model authorisation, neither an entry nor a
    // toast is added.
    if (await shell.handleModelAuthError(error)) return;
    const reason = failureOf(error).message || "未知错误";
    shell.chatHistoryFor(project).push({ role: "assistant", content: `调用失败：${reason}`, failed: true });
    // The failed entry is kept in any case; the toast is dropped when the quota handling has taken
    // over.
    if (!(await shell.handleQuotaShortfall(error))) shell.showToast(reason, "alert");
  }

  async function legacySendChatMessage(message: PreparedMessage): Promise<boolean> {
    const { runId, text, attachments, options } = message;
    // Asked anew each time, because the run's project can change or disappear while the calls are
    // awaited.
    const project = () => shell.projectOfRun(runId);
    // The message is already the last entry. The slice for the model ends before it, since it goes
    // separately as `message`: 46 entries give 39 earlier ones, of which just the plain ones
    // without a `kind` are sent.
    const history = shell.chatHistoryFor(project());
    // Read before the first await, so a change of models during the call does not affect the nodes
    // made from this message.
    const { imageModelId, videoModelId, audioModelId, thinkingLevel } = state;
    const skillId = options.skillId ?? state.skillId;
    const skill = shell.selectedSkill();
    // The selected skill may differ from the one the message carries; its name is used only if the
    // ids agree.
    const skillName = (skill?.id === skillId && skill?.name) || "";
    const context = { prompt: text, skillId, skillName, imageModelId, videoModelId, audioModelId };
    const model = shell.selectedV3Model();
    const api = miraboBridge()!;
    shell.renderChatSession(project());
    void shell.persistChatSessionSave(project(), "chat");

    let sent = false;
    try {
      const { baseUrl } = await api.config();
      const status = [model?.displayName, skillName, `正在通过 ${baseUrl} 生成…`].filter(Boolean).join(" · ");
      shell.updateAgentStatus(status, { project: project(), stoppable: false, runId });
      const result = await api.chat({
        message: text,
        attachments: attachments as ChatAttachment[],
        messages: history.slice(-LONGEST, -1).flatMap((entry) => (entry.kind ? [] : said(entry))),
        model: model?.upstreamId || model?.id,
        skillId,
        reasoningEffort: thinkingLevel,
      });
      // Set before the reply is shown, so an error while showing it is still reported but the
      // message counts as sent.
      sent = true;
      // Its conversation may have been cleared meanwhile.
      if (project()) await show(project(), message, result, context);
    } catch (error) {
      if (project()) await tellFailure(project(), error);
    }
    // The name is taken before the run is released, and the last redraw and save both use it.
    // Without a name nothing is saved.
    const name = project();
    shell.releaseRun(runId);
    shell.renderChatSession(name);
    if (name) void shell.persistChatSessionSave(name, "chat");
    return sent;
  }

  Object.assign(shell, { legacySendChatMessage });
}
