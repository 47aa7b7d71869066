/*
 * Builds the options dialog of the conversation: a checkbox for each switch, the project's folder,
 * and a button that clears the chat. The state is read once, when the dialog opens; after that a
 * changed box writes straight through its switch. The buttons with a `data-option` close the
 * dialog and either clear the conversation or lead on to the folder dialog.
 */
import { escapeHtml } from "../../markup";
import type { Canvas } from "../core/canvas";

interface Switch {
  label: string;
  on: boolean;
  set(on: boolean): void;
}

/** What the conversation beside the canvas can be told; each box applies at once. */
function switchesOf({ ui }: Canvas): Switch[] {
  return [
    {
      label: "使用 Agent 工具（可读写画布、生成素材）",
      on: ui.agentToolsMode() !== "off",
      // Whichever mode other than "off" is set shows as ticked, but ticking writes "auto".
      set: (on) => ui.setAgentToolsMode(on ? "auto" : "off"),
    },
    {
      label: "显示输入框上方推荐栏",
      on: !ui.state.suggestionsDismissed,
      // The setting records dismissal, the opposite of the label, so it is negated both when read
      // and when written.
      set: (on) => ui.setChatSuggestionsDismissed(!on),
    },
    {
      label: "分步执行（阶段边界自动换段清理上下文，防卡顿）",
      on: ui.isStepByStepMode(),
      set: ui.setStepByStepMode,
    },
    {
      label: "在输入栏显示「分步」快捷按钮",
      on: ui.isStepToggleVisible(),
      set: ui.setStepToggleVisible,
    },
  ];
}

function folderMarkup({ ui, state }: Canvas): string {
  const folder = ui.activeFolderForProject(state.projectName);
  const text = folder
    ? `已绑定「${escapeHtml(folder.name)}」：<code>${escapeHtml(folder.rootPath)}</code>`
    : "当前画布属于未分组（未绑定本地文件夹）。归入文件夹后可自动加载 KELVO.md 上下文、本地素材与代码能力。";
  const label = folder ? "更换 / 移出文件夹" : "归入项目文件夹";
  return `<div class="field"><span>所属项目文件夹</span><p>${text}</p><button type="button" class="button small" data-option="folder">${label}</button></div>`;
}

export function openConversationOptions(canvas: Canvas) {
  const { ui } = canvas;
  const switches = switchesOf(canvas);
  const boxes = switches.map(
    ({ label, on }, index) =>
      `<label class="check"><input type="checkbox" value="${index}"${on ? " checked" : ""} /><span>${label}</span></label>`,
  );
  const dialog = canvas.openProjectDialog(
    `${ui.modalTitle("对话选项", "message")}<p>清空当前项目的对话记录。画布节点和项目内容不会改变。</p><div class="modal-form">${boxes.join("")}${folderMarkup(canvas)}</div><div class="modal-actions"><button type="button" class="button" data-close-modal data-autofocus>取消</button><button type="button" class="button danger" data-option="clear">清空对话</button></div>`,
  );
  dialog?.addEventListener("change", ({ target }) => {
    const { value, checked } = target as HTMLInputElement;
    // A box's value is its index in `switches`: "2" reaches the step-by-step switch. Markup and
    // handler must therefore use the same array.
    switches[Number(value)]?.set(checked);
  });
  dialog?.addEventListener("click", ({ target }) => {
    const option = (target as Element).closest<HTMLElement>("[data-option]")?.dataset.option;
    // The cancel button has no `data-option` and ends here.
    if (!option) return;
    if (option === "clear") {
      ui.clearChatSession(canvas.state.projectName);
      ui.clearChatMentions();
    }
    // Closing comes first, because the folder choice opens another modal right after it.
    ui.closeModal();
    if (option === "clear") canvas.toast("已清空当前项目对话");
    else ui.openMoveProjectModal();
  });
}
