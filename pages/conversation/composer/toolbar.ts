/*
 * Paints the composer buttons from the current state and gathers that state into one selection
 * object. Nothing here watches for changes: whoever alters a model, level or skill calls
 * renderComposerControls, which repaints the buttons of both composers, the step toggle, the skill
 * chip and the mentions in one pass. Buttons are found by selector at each pass, so a missing one
 * is simply skipped.
 */
import { escapeHtml, icon } from "../../shell/markup";
import type { Shell } from "../../shell/shell";

/**
 * Keyed by the text of a boolean, so that a template string of the flag picks the tip.
 */
const STEP_TIP = {
  true: "分步执行已开启：在分镜确认、生图完成等阶段边界自动换段清理上下文（点击切换）",
  false: "分步执行已关闭：连续执行整个工作流（点击开启以防长流程卡顿）",
};

/** The buttons below both text boxes, which tell what the next message is sent with. */
export function installComposerToolbar(shell: Shell): void {
  const { state } = shell;
  const buttons = (selector: string) => document.querySelectorAll<HTMLElement>(selector);

  // Leaving out active keeps the class as it is; passing false removes it.
  function paint(selector: string, content: string, tip: string, active?: boolean): void {
    for (const button of buttons(selector)) {
      button.innerHTML = content;
      button.title = tip;
      if (active !== undefined) button.classList.toggle("active", active);
    }
  }

  function renderSelectedSkill(name: string | undefined): void {
    const chip = document.getElementById("chatSelectedSkill");
    if (!chip) return;
    // A command in the text shows itself there.
    chip.hidden = !name || state.skillFromComposer;
    // A hidden chip is emptied too, so no old skill name or remove button stays in the page.
    chip.innerHTML = chip.hidden
      ? ""
      : `${icon("skill")}<span>${escapeHtml(name)}</span>` +
        `<button type="button" data-clear-chat-skill aria-label="移除技能" title="移除技能">${icon("x")}</button>`;
  }

  function renderComposerControls(): void {
    const { type, name } = shell.chosenMediaModel();
    const skill = shell.selectedSkill()?.name;
    const level = shell.thinkingLabel();
    paint(
      "[data-home-action='model'], [data-chat-action='model']",
      `${icon("cube")}模型`,
      name ? `当前${type}模型：${name}` : "选择模型",
    );
    paint(
      "[data-home-action='version'], [data-chat-action='auto']",
      `${escapeHtml(level)}${icon("chevron-down")}`,
      `思考强度：${level}`,
    );
    const skillTip = skill ? `已选技能：${skill}` : "选择技能";
    // Only the home button takes on the skill's name. The chat button keeps its fixed word, since
    // the chip can show the name there.
    paint("[data-home-action='skill']", `${icon("skill")}${escapeHtml(skill || "技能")}`, skillTip, !!skill);
    paint("[data-chat-action='skill']", `${icon("skill")}技能`, skillTip, !!skill);

    const step = document.getElementById("chatStepToggle");
    if (step) {
      const on = shell.isStepByStepMode() ?? false;
      step.hidden = !shell.isStepToggleVisible();
      step.setAttribute("aria-pressed", String(on));
      paint("#chatStepToggle", `${icon("workflow")}${on ? "分步 · 开" : "分步"}`, STEP_TIP[`${on}`], on);
    }
    renderSelectedSkill(skill);
    shell.renderChatMentions();
  }

  function composerSelection() {
    const { activeModelType, imageModelId, videoModelId, audioModelId, v3ModelIndex, skillId } = state;
    const v3Model = shell.selectedV3Model();
    return {
      type: activeModelType,
      modelId: state[`${activeModelType}ModelId`],
      model: shell.chosenMediaModel().name,
      imageModelId,
      videoModelId,
      audioModelId,
      v3ModelIndex,
      v3Model,
      v3ModelId: v3Model?.id ?? "",
      skillId,
      skillName: shell.selectedSkill()?.name ?? "",
    };
  }

  Object.assign(shell.replica, { renderComposerControls, composerSelection } satisfies Partial<Shell>);
}
