import type { Replica } from "../shell/replica";
import { element } from "./context";

/** The panel workbench hides the conversation by the same mark. */
const CHAT_HIDDEN = "is-workbench-hidden";

/** The room that the pane takes from the sidebar and the conversation, and gives back. */
export function createRoom(shell: Replica) {
  const chat = element("canvasChat");
  const toggle = element("browserChatToggle");
  let autoCollapsedSidebar = false;

  const isChatHidden = () => chat.matches(`.${CHAT_HIDDEN}, .is-aside`);
  const isSidebarCollapsed = () => element("appBody").classList.contains("sidebar-collapsed");

  function paintToggle() {
    toggle.setAttribute("aria-pressed", String(!isChatHidden()));
    toggle.title = toggle.ariaLabel = isChatHidden() ? "显示右侧对话栏" : "收起右侧对话栏";
  }

  function setChatHidden(hidden: boolean) {
    chat.classList.toggle(CHAT_HIDDEN, hidden);
    paintToggle();
  }

  toggle.addEventListener("click", () => {
    const hide = !isChatHidden();
    if (!hide) shell.openChatPane();
    setChatHidden(hide);
  });
  // The conversation also steps aside by a button of its own.
  new MutationObserver(paintToggle).observe(chat, { attributeFilter: ["class"] });

  return {
    showChat: () => setChatHidden(false),
    collapseSidebar() {
      if (isSidebarCollapsed()) return;
      element("sidebarToggle").click();
      autoCollapsedSidebar = true;
    },
    restoreSidebar() {
      if (autoCollapsedSidebar && isSidebarCollapsed()) element("sidebarToggle").click();
      autoCollapsedSidebar = false;
    },
  };
}
