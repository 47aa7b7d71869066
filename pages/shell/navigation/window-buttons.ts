/*
 * Wires the window buttons of the page to the desktop program. A press first tries the program; in
 * a browser tab, where there is none, it explains itself with a toast, or with a dialog for the
 * close button. The same action is put on the shell for other callers, such as the menus.
 */
import type { WindowAction } from "../../../common/channels/app";
import { modalTitle } from "../markup";
import type { Shell } from "../shell";

const ACTIONS: Record<string, WindowAction> = {
  最小化: "minimize",
  最大化: "toggle-maximize",
  关闭: "close",
};

export function installWindowButtons(shell: Shell): void {
  function windowAction(action: WindowAction): boolean {
    const desktop = window.kelvoDesktop;
    if (!desktop?.isDesktop) return false;
    // A tab outlives the program, and the reason tells so.
    desktop
      .windowAction(action)
      .catch(({ message }) => shell.showToast(message || "窗口操作未完成，请重试", "alert"));
    // True means that the request was handed over, not that it succeeded. A refusal comes later,
    // as a toast.
    return true;
  }

  function press(label: string): void {
    if (windowAction(ACTIONS[label])) return;
    if (label !== "关闭") {
      shell.showToast(`${label}属于原生窗口能力，网页预览中不会操作真实窗口`, "info");
      return;
    }
    shell.openModal(
      `${modalTitle("关闭预览", "x")}` +
        `<p>Kelvo Design 正在浏览器标签页中运行。要关闭它，请使用标签页自己的关闭按钮。</p>` +
        `<div class="modal-actions"><button class="button primary" type="button" data-close-modal>继续预览</button></div>`,
    );
  }

  for (const button of document.querySelectorAll<HTMLElement>("[data-window-action]")) {
    button.addEventListener("click", () => press(button.dataset.windowAction!));
  }
  Object.assign(shell, { windowAction });
}
