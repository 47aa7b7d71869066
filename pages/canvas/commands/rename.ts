/*
 * Offers renaming in the node menu for a single selected node. Groups are handed to their own way
 * of renaming; other nodes are asked about in a dialog whose answer becomes one undo step.
 */
import type { Canvas } from "../core/canvas";

const MAX_TITLE = 80;

/** What was generated is named after its file; the user's own name says what it is in references and deliveries. */
export function installNodeRename(canvas: Canvas) {
  const { state } = canvas;

  // Nothing is answered for several nodes or for a label.
  function chosen() {
    const node = state.selected.size === 1 ? canvas.nodeById([...state.selected][0]) : undefined;
    return node && node.type !== "label" ? node : undefined;
  }

  async function rename(id: string, title: string) {
    // Looked up again by id, since the node may have gone while the dialog was open. An unchanged
    // name leaves no undo step.
    const node = canvas.nodeById(id);
    if (node && title !== node.title) {
      canvas.pushHistory();
      node.title = title;
      canvas.renderAll();
      canvas.hooks.changed.run(state);
    }
    return true;
  }

  canvas.menuEntries.push({
    action: "rename",
    label: "重命名",
    icon: "pencil",
    menu: "node",
    order: 145,
    when: () => !!chosen(),
    run() {
      const node = chosen();
      if (!node) return;
      if (canvas.isGroup(node)) return canvas.beginGroupRename(node.id);
      canvas.ui.askForName({
        title: "重命名节点",
        label: "节点名称",
        value: node.title ?? "",
        length: MAX_TITLE,
        save: (title) => rename(node.id, title),
      });
    },
  });
}
