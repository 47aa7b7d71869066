import type { Canvas } from "../core/canvas";

/** What the canvas gives to the conversation beside it, and what it takes from its composer. */
export function installConversation(canvas: Canvas) {
  const { state } = canvas;
  const input = () => canvas.element<HTMLTextAreaElement>("chatInput");

  /** The selected nodes become attachments of the next message; texts and tables travel as text. */
  function cite() {
    const { ui } = canvas;
    let cited = 0;
    for (const node of state.nodes.filter((one) => state.selected.has(one.id))) {
      const media = ["image", "video", "audio"].includes(node.type) && node.src && node.status === "ready";
      if (media) {
        const title = node.title || "画布素材";
        ui.addChatMention?.({ id: node.id, title, name: title, src: node.src, kind: node.type } as never);
        cited += 1;
        continue;
      }
      const text = canvas.nodeTextPayload(node);
      if (!text) continue;
      const title = node.title || (node.type === "table" ? "表格" : "文本");
      const taken = ui.addChatMention?.({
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
    input().focus();
    ui.updateChatSuggestion?.(state.projectName);
    const messages = canvas.element("chatMessages");
    messages.scrollTop = messages.scrollHeight;
  }

  async function send() {
    const { ui } = canvas;
    const field = input();
    const typed = field.value;
    const project = state.projectName;
    const refuse = (message: string) => {
      canvas.toast(message, "alert");
      field.focus();
    };
    if (!typed.trim() && !ui.state.chatMentions?.length) return refuse("请输入创作需求或添加附件");
    if (ui.isChatBusy?.(project)) return refuse("这个对话还在生成，请稍候");
    field.value = "";
    const sent = await Promise.resolve(ui.sendChatMessage?.(typed.trim())).catch(() => false);
    if (sent || state.projectName !== project) return;
    // What was typed meanwhile is not lost either.
    field.value = [typed, field.value].filter(Boolean).join("\n");
    ui.updateChatSuggestion?.(project);
    canvas.toast("消息未发送，输入已保留", "alert");
  }

  canvas.element("chatComposer").addEventListener("submit", (event) => {
    event.preventDefault();
    void send();
  });
  canvas.menuEntries.push({
    action: "chat",
    label: "添加到对话",
    icon: "message",
    menu: "node",
    order: 150,
    when: () => !!canvas.ui?.addChatMention,
    run: cite,
  });
}
