import type { ModalOptions } from "../../shell/replica";
import { type Canvas, extend } from "../core/canvas";

declare module "../core/canvas" {
  interface Canvas {
    /**
     * The page's dialog about what the shown project holds. It closes when the window changes to another project, where
     * the same ids are other nodes.
     */
    openProjectDialog(content: string, options?: ModalOptions): HTMLElement | undefined;
    /** Called when the dialog that was opened last closes in that way; the user has not answered it. */
    whenDialogIsLeft(run: () => void): void;
  }
}

export function installProjectDialog(canvas: Canvas) {
  const { ui, state } = canvas;
  let open: { dialog: HTMLElement; project: string; left: (() => void)[] } | undefined;

  canvas.hooks.projectShown.add(() => {
    if (!open || canvas.resolveProjectName(open.project) === state.projectName) return;
    const { dialog, left } = open;
    open = undefined;
    if (!dialog.isConnected) return;
    ui.closeModal();
    for (const run of left) run();
  });

  extend(canvas, {
    openProjectDialog(content, options) {
      const dialog = ui.openModal(content, options);
      if (dialog) open = { dialog, project: canvas.projectMark(state.projectName), left: [] };
      return dialog;
    },
    whenDialogIsLeft: (run) => void open?.left.push(run),
  });
}
