/*
 * Puts a film into the chat as a mention, tries to switch on a skill for it, and brings the chat
 * pane forward. The mention comes first: if the film has no address or the composer refuses it,
 * nothing after that happens and the answer is false.
 */
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

const SKILL = "reference-video-recreation-workflow";

/** Hands a film to the conversation, together with the skill that makes it anew. */
export function installRecreationChatTool(canvas: Canvas) {
  function sendVideoToRecreationChat({ id, src, title, poster = "", durationSec = 0 }: CanvasNode): boolean {
    if (!src) {
      canvas.toast("这段视频还没有可复刻的成片内容", "alert");
      return false;
    }
    const { ui } = canvas;
    const label = title || "参考视频";
    const film = { id, title: label, name: label, src, kind: "video", poster, durationSec } as const;
    // The composer has said why it takes no more.
    if (ui.addChatMention(film, "chat") === false) return false;
    // The skill is optional. Without it the film is still handed over, and only the closing toast
    // is shorter.
    const hasSkill = ui.trySkillInChat(SKILL, { silent: true });
    ui.openChatPane();
    canvas.element("chatInput").focus();
    ui.updateChatSuggestion(canvas.state.projectName);
    const messages = document.getElementById("chatMessages");
    if (messages) messages.scrollTop = messages.scrollHeight;
    canvas.toast(`已将「${label}」放入对话${hasSkill ? "并启用「参考视频复刻」技能" : ""}`);
    return true;
  }

  canvas.toolbarTools.add({
    id: "recreate-chat",
    label: "对话复刻",
    desc: "把这段视频放入对话，让 Agent 照着它重做",
    icon: "message",
    on: "film",
    place: "more",
    order: 50,
    send: sendVideoToRecreationChat,
  });
}
