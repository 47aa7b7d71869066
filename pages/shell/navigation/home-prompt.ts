import { failureOf } from "../../../common/values";
import type { ChatAttachment, SendOptions } from "../../conversation/records";
import { canvas } from "../reach";
import type { Shell } from "../shell";

/** A wish written on the home page opens a canvas of its own and becomes its first message. */
export function installHomePrompt(shell: Shell): void {
  const { state } = shell;
  const form = document.getElementById("homeComposer") as HTMLFormElement | null;
  const prompt = document.getElementById("homePrompt") as HTMLTextAreaElement | null;
  const send = document.getElementById("homeSend") as HTMLButtonElement | null;
  if (!form || !prompt || !send) return;
  let preparing = false;

  function openNewCanvas(): string {
    void canvas()?.flushSave("home-send");
    const name = shell.autoProjectName();
    const folderId = shell.folderById(state.selectedFolderId)?.id ?? "";
    shell.registerProject(name, [], folderId);
    canvas()?.setProject(name);
    state.chatSessions[name] = [];
    shell.navigate("canvas");
    void shell.createProjectFile(name, folderId);
    return name;
  }

  async function sendFirstMessage(project: string, text: string, options: SendOptions): Promise<void> {
    canvas()?.clearDemoNodes();
    // What comes next is said in the conversation, also when it has been put aside.
    shell.openChatPane();
    document.getElementById("chatInput")?.focus();
    const sent = await shell.sendChatMessage(text, { ...options, projectName: project });
    // For a project that its user has left already the conversation keeps it.
    if (sent || canvas()?.getProjectName() !== project) return;
    canvas()?.setDraft(text);
    shell.showToast("消息未发送，输入已保留", "alert");
  }

  async function submit(): Promise<void> {
    // Preparing attachments takes a while; a second Enter must not start a second, paid run.
    if (preparing) return;
    preparing = true;
    send!.disabled = prompt!.readOnly = true;
    let text = "";
    let mentions: ChatAttachment[] = [];
    try {
      if (state.attachmentBusy) await shell.attachmentsRead();
      text = prompt!.value.trim();
      mentions = [...state.homeMentions];
      if (!text && mentions.length === 0) {
        shell.showToast("先写下想生成的内容，再按 Enter 发送", "pencil");
        return;
      }
      // What cannot be read is told here, before there is a canvas for it.
      await shell.prepareChatAttachments(mentions);
    } catch (error) {
      shell.showToast(failureOf(error).message || "附件没能准备好，请重试", "alert");
      return;
    } finally {
      preparing = false;
      send!.disabled = prompt!.readOnly = false;
      prompt!.focus();
    }
    // The new project begins without a skill, so the message takes along what the composer shows.
    const options = { mentions, skillId: shell.skillOfMessage(text, "homePrompt") };
    prompt!.value = "";
    shell.followSkillCommand(prompt!);
    // What was added meanwhile waits for the next message.
    for (const { id } of mentions) shell.removeChatMention(id, "home");
    const project = openNewCanvas();
    requestAnimationFrame(() => requestAnimationFrame(() => void sendFirstMessage(project, text, options)));
  }

  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void submit();
  });
  prompt.addEventListener("keydown", (event) => {
    // The Enter that ends a composition picks a word, it does not send.
    if (event.key !== "Enter" || event.shiftKey || event.isComposing || event.defaultPrevented) return;
    event.preventDefault();
    void submit();
  });
}
