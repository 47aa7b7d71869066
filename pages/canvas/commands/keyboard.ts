import { type Canvas, extend } from "../core/canvas";
import { inner } from "./inner";

declare module "../core/canvas" {
  interface Canvas {
    /** Closes the menus and popovers of the canvas. */
    closeMenus(): void;
  }
}

/** Where one writes. */
export const TYPING = "input, textarea, [contenteditable]:not([contenteditable='false'])";
/** With the lists of models and skills, which stand outside of it. */
const CHAT = "#canvasChat, #composerPicker";

/** The canvas's shortcuts. They never take a key away from text entry or from the conversation. */
export function installKeyboard(canvas: Canvas) {
  const { state, commands } = canvas;

  function setTool(tool: "select" | "hand") {
    state.tool = tool;
    canvas.element("canvasViewport").classList.toggle("is-hand", tool === "hand");
    for (const button of canvas.element("canvasArea").querySelectorAll<HTMLElement>("[data-canvas-tool]")) {
      button.setAttribute("aria-pressed", String(button.dataset.canvasTool === tool));
    }
  }

  function closeMenus() {
    if (!canvas.element("addNodeMenu").hidden) canvas.closeAddMenu();
    inner(canvas).closeContextMenu();
    canvas.closeZoomMenu();
    canvas.hooks.closePanels.run();
  }

  function clearSelection() {
    closeMenus();
    state.groupMenu = "";
    if (state.selected.size === 0) return;
    state.selected = new Set();
    canvas.renderSelection();
  }

  const writable = () => {
    const node = state.selected.size === 1 ? canvas.nodeById([...state.selected][0]) : undefined;
    return node && canvas.kinds.get(node.type).write ? node : undefined;
  };

  commands.add(
    { name: "select-tool", keys: ["V"], run: () => setTool("select") },
    { name: "hand-tool", keys: ["H"], run: () => setTool("hand") },
    { name: "add-node", keys: ["N"], run: () => canvas.openAddMenu() },
    {
      name: "write",
      keys: ["Enter"],
      when: () => !!writable(),
      run() {
        const node = writable();
        if (node) inner(canvas).writeIn(node);
      },
    },
    { name: "fit", keys: ["Shift+1", "Shift+!"], run: canvas.fit },
    {
      name: "zoom-in",
      keys: ["Mod+=", "Mod++", "Mod+Shift++", "Mod+Shift+="],
      run: () => canvas.zoomAt(state.zoom * 1.2),
    },
    { name: "zoom-out", keys: ["Mod+-"], run: () => canvas.zoomAt(state.zoom / 1.2) },
    {
      name: "select-all",
      keys: ["Mod+A"],
      run() {
        state.selected = new Set(state.nodes.map((node) => node.id));
        canvas.renderSelection();
      },
    },
    { name: "group", keys: ["Mod+G"], run: () => void canvas.createGroupFromSelection() },
    { name: "ungroup", keys: ["Mod+Shift+G"], run: () => canvas.ungroupNode([...state.selected][0]) },
    {
      name: "undo",
      keys: ["Mod+Z"],
      run() {
        // What the hand holds is let go first, and that is what goes back.
        canvas.gesture.abandon();
        canvas.undo();
      },
    },
    { name: "redo", keys: ["Mod+Shift+Z"], run: canvas.redo },
    {
      name: "delete",
      keys: ["", "Shift+", "Mod+"].flatMap((held) => [`${held}Delete`, `${held}Backspace`]),
      run: canvas.deleteSelected,
    },
    { name: "escape", keys: ["Escape"], run: clearSelection },
  );

  const elsewhere = () => canvas.ui.state.route !== "canvas" || canvas.ui.modalRoot.hidden === false;
  const hasSelectedText = () => !!getSelection()?.toString().trim();

  /** What the keyboard has reached: once a key is down, the browser takes a clicked button for such a one, too. */
  let reached: Element | undefined;
  document.addEventListener("focusin", ({ target }) => {
    reached = target instanceof Element && target.matches(":focus-visible") ? target : undefined;
  });

  document.addEventListener("keydown", (event) => {
    if (elsewhere() || event.defaultPrevented || event.isComposing) return;
    const target = event.target instanceof Element ? event.target : document.body;
    // The conversation's lists may have closed by now.
    const isForChat = event.composedPath().some((one) => one instanceof Element && one.matches(CHAT));
    if (target.closest(TYPING) || isForChat) return;
    // On a focused button they press the button. Space pans from one that was only clicked.
    const pressesButton = event.code === "Enter" || (event.code === "Space" && reached === target);
    if (pressesButton && target.closest("button, a, summary")) return;
    if (event.code === "Space") {
      event.preventDefault();
      canvas.setSpacePressed(!canvas.isCovered());
      return;
    }
    // The paste event that follows carries the clipboard.
    if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "v") return;
    if (hasSelectedText() && event.key !== "Escape") return;
    const command = commands.forKey(event);
    if (!command) return;
    // Also beneath a cover: the browser would select the whole page's text.
    event.preventDefault();
    if (!canvas.isCovered()) command.run();
  });
  // The keyboard has reached something in a node: the keys that follow mean this node.
  canvas.element("canvasNodes").addEventListener("focusin", (event) => {
    const target = event.target as Element;
    const node = canvas.nodeById(target.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId);
    if (node && !state.selected.has(node.id) && target.matches(":focus-visible")) canvas.selectNode(node.id);
  });

  const release = () => canvas.setSpacePressed(false);
  document.addEventListener("keyup", (event) => event.code === "Space" && release());
  // The release may happen in another window.
  window.addEventListener("blur", release);

  extend(canvas, { closeMenus });
  extend(inner(canvas), { setTool });
}
