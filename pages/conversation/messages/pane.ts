import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";
import { readStored, store } from "../../shell/storage";
import { chatList, scrollChatToBottomIfPinned } from "./pinning";

declare module "../../shell/shell" {
  interface Shell {
    /** Marks the button that opens the conversation: something in it waits for the user. */
    callToPane(waits: boolean): void;
  }
}

const KEY = "kelvo-chat-pane";
/** Less than this is too little for the canvas and a conversation side by side. */
const ROOM = 860;

/** The pane stands beside the canvas or steps aside; in a small window it comes over the canvas when it is wanted. */
export function installPane(shell: Shell): void {
  const page = document.getElementById("canvasPage");
  const pane = document.getElementById("canvasChat");
  const toggle = document.getElementById("chatPaneToggle");
  if (!page || !pane) return;
  let beside = readStored(KEY) !== "closed";
  let over = false;
  let small = false;

  function paint(): void {
    const open = small ? over : beside;
    pane!.classList.toggle("is-aside", !open);
    pane!.classList.toggle("is-over", small);
    toggle?.setAttribute("aria-pressed", String(open));
    canvas()?.resize();
  }

  function show(open: boolean): void {
    if (small) over = open;
    else {
      beside = open;
      store(KEY, open ? "open" : "closed");
    }
    paint();
    if (open) scrollChatToBottomIfPinned(chatList());
  }

  const isOpen = () => !pane.classList.contains("is-aside");
  toggle?.addEventListener("click", () => {
    show(!isOpen());
    if (isOpen()) document.getElementById("chatInput")?.focus();
  });
  document.getElementById("chatPaneClose")?.addEventListener("click", () => {
    show(false);
    toggle?.focus();
  });
  new ResizeObserver(([{ contentRect }]) => {
    // Another page is shown.
    if (contentRect.width === 0) return;
    const now = contentRect.width < ROOM;
    if (now === small) return;
    small = now;
    over = false;
    paint();
  }).observe(page);
  paint();

  shell.replica.openChatPane = () => {
    if (!isOpen()) show(true);
  };
  shell.callToPane = (waits) => void toggle?.classList.toggle("is-calling", waits);
}
