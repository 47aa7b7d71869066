import { escapeHtml, type IconName } from "../../markup";
import { onPress } from "../../shell/dialog-parts";
import type { Canvas } from "../core/canvas";

export interface DialogAction {
  label: string;
  /** Without one the button only closes the dialog. */
  run?(dialog: HTMLElement, button: HTMLButtonElement): unknown;
  /** Else the dialog is closed first, so that a second press finds nothing. */
  staysOpen?: boolean;
}

export interface PlannerDialog {
  title: string;
  icon: IconName;
  wide?: boolean;
  /** Markup. */
  body: string;
  /** The last is the main one. */
  actions: DialogAction[];
}

export const CANCEL: DialogAction = { label: "取消" };

export const paragraph = (text: string, className = "") => `<p class="${className}">${escapeHtml(text)}</p>`;

/** What the main button will use. */
export const priceLine = (canvas: Canvas, nodes: Parameters<Canvas["quotaLabelForNodes"]>[0]) =>
  paragraph(`预计使用 ${canvas.quotaLabelForNodes(nodes)}`, "field-hint");

export function openDialog(
  canvas: Canvas,
  { title, icon, wide, body, actions }: PlannerDialog,
): HTMLElement | undefined {
  const { ui } = canvas;
  const focus = body.includes("data-autofocus") ? "" : " data-autofocus";
  const buttons = actions.map(({ label }, at) => {
    const look = at === actions.length - 1 ? `class="button primary"${focus}` : 'class="button"';
    return `<button type="button" ${look} data-dialog-action="${at}">${escapeHtml(label)}</button>`;
  });
  const dialog = canvas.openProjectDialog(
    `${ui.modalTitle(title, icon)}${body}<div class="modal-actions">${buttons.join("")}</div>`,
    {
      wide,
    },
  );
  if (!dialog) return undefined;
  onPress(dialog, "data-dialog-action", (at, button) => {
    const { run, staysOpen } = actions[Number(at)];
    if (!staysOpen) ui.closeModal();
    return run?.(dialog, button);
  });
  return dialog;
}

/** Whether something that took a while may open a dialog now: the user is still there, and busy with no other. */
export const mayInterrupt = (canvas: Canvas, project: string) =>
  canvas.projectMark() === project && canvas.ui.state.route === "canvas" && canvas.ui.modalRoot.hidden;
