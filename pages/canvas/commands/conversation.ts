import { inReadingOrder } from "../../../common/planning/reading-order";
import type { PickerKind } from "../../shell/state";
import type { Canvas } from "../core/canvas";
import { openConversationOptions } from "./conversation-options";

/** What the canvas gives to the conversation beside it, and what it takes from its composer. */
export function installConversation(canvas: Canvas) {
  const { state } = canvas;
  const input = () => canvas.element<HTMLTextAreaElement>("chatInput");

  /**
   * The selected nodes become attachments of the next message, in the order in which they lie: the agent joins films as
   * they are listed. Texts and tables travel as text.
   */
  function cite() {
    const { ui } = canvas;
    let cited = 0;
    for (const node of inReadingOrder(state.nodes.filter((one) => state.selected.has(one.id)))) {
      const media = ["image", "video", "audio"].includes(node.type) && node.src && node.status === "ready";
      if (media) {
        const title = node.title || "画布素材";
        ui.addChatMention({ id: node.id, title, name: title, src: node.src, kind: node.type } as never);
        cited += 1;
        continue;
      }
      const text = canvas.nodeTextPayload(node);
      if (!text) continue;
      const title = node.title || (node.type === "table" ? "表格" : "文本");
      const taken = ui.addChatMention({
        id: node.id,
        title,
        name: `${title}.md`,
        kind: "text",
        text,
        size: text.length,
      } as never);
      if (taken) cited += 1;
    }
    if (cited === 0) {
      canvas.toast("选中的节点没有可引用的内容", "alert");
      return;
    }
    ui.openChatPane();
    input().focus();
    ui.updateChatSuggestion(state.projectName);
    const messages = canvas.element("chatMessages");
    messages.scrollTop = messages.scrollHeight;
  }

  let waiting = false;

  async function send() {
    const { ui } = canvas;
    const field = input();
    const project = state.projectName;
    if (waiting) return;
    if (ui.state.attachmentBusy) {
      // A file that is still being read belongs to this message.
      waiting = true;
      await ui.attachmentsRead();
      waiting = false;
      if (state.projectName !== project) return;
    }
    const typed = field.value;
    const refuse = (message: string) => {
      canvas.toast(message, "alert");
      field.focus();
    };
    if (!typed.trim() && !ui.state.chatMentions.length) return refuse("请输入创作需求或添加附件");
    if (ui.isChatBusy(project) && !ui.takesWords(project)) return refuse("这个对话还在生成，请稍候");
    field.value = "";
    const sent = await ui.sendChatMessage(typed.trim()).catch(() => false);
    if (sent || state.projectName !== project) return;
    // What was typed meanwhile is not lost either.
    field.value = [typed, field.value].filter(Boolean).join("\n");
    field.dispatchEvent(new Event("input", { bubbles: true }));
    ui.updateChatSuggestion(project);
    canvas.toast("消息未发送，输入已保留", "alert");
  }

  async function copyConversation() {
    // biome-ignore lint/performance/useDomNodeTextContent: what the user sees, with its lines
    const text = canvas.element("chatMessages").innerText;
    if (!navigator.clipboard) return canvas.toast("请手动选择演示文本复制", "alert");
    canvas.forgetOwnCopy();
    await navigator.clipboard.writeText(text).then(
      () => canvas.toast("演示对话已复制"),
      () => canvas.toast("浏览器未允许复制，请手动选择文本", "alert"),
    );
  }

  const pick = (kind: PickerKind) => (button: HTMLElement) => canvas.ui.openComposerPicker(kind, button);
  const actions: Record<string, (button: HTMLElement) => unknown> = {
    auto: pick("version"),
    model: pick("model"),
    skill: pick("skill"),
    slash: pick("skill"),
    mention: pick("mention"),
    step: () => canvas.ui.toggleStepByStepMode(),
    add: () => document.getElementById("chatFileInput")?.click(),
    copy: copyConversation,
  };

  const composer = canvas.element("chatComposer");
  composer.addEventListener("submit", (event) => {
    event.preventDefault();
    void send();
  });
  composer.addEventListener("click", (event) => {
    const button = (event.target as Element).closest<HTMLElement>("[data-chat-action]");
    if (button) actions[button.dataset.chatAction ?? ""]?.(button);
  });
  // An empty conversation counts the canvas's media and proposes what fits them, whoever brought them.
  canvas.hooks.drawn.add(() => canvas.ui.updateChatSuggestion(state.projectName));
  canvas.element("chatMoreButton").addEventListener("click", () => openConversationOptions(canvas));
  canvas.menuEntries.push({
    action: "chat",
    label: "添加到对话",
    icon: "message",
    menu: "node",
    order: 150,
    run: cite,
  });
}
